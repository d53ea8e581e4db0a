// What the security directory holds. Ids are unique within a namespace and a kind, and never 0.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace platform {

struct DirectoryClass {
    std::uint32_t id = 0;
    std::string name, description;
    std::uint32_t parent = 0;  // 0: the root; there is one
};

struct DirectoryUser {
    std::uint32_t id = 0;
    std::string name;
    std::string password;     // hashed
    std::string certificate;  // hashed; a long secret that programs without a person sign on with
    bool mustChangePassword = false;
    std::vector<std::uint32_t> classes;
};

struct DirectoryCube {
    std::uint32_t id = 0;
    std::string name, description;
    std::string location;   // the data source that opens it; empty: the one that the caller named
    std::string container;  // where builders put it, such as "Local;"
    std::string password;   // enciphered
    std::uint32_t database = 0;
    std::vector<std::uint32_t> classes;
};

enum class SignOnKind { Named = 1, Basic = 2 };

struct DirectoryDatabase {
    std::uint32_t id = 0;
    std::string name, description;
    std::string connection;
    SignOnKind signOnKind = SignOnKind::Named;
    std::vector<std::uint32_t> classes;
};

// Belongs to users, to classes or to both.
struct DirectorySignOn {
    std::uint32_t id = 0;
    std::string name, description;
    std::uint32_t database = 0;  // 0: for all that take basic sign-ons
    std::string userId;
    std::string password;  // enciphered
    bool prompt = false;   // ask the user for the password
    std::vector<std::uint32_t> users, classes;
};

struct DirectoryServer {
    std::string name, location;
    std::array<std::uint32_t, 2> numbers{};  // as clients of the server expect them
};

struct DirectoryObject {
    std::uint32_t id = 0;
    std::string name, type;
    std::vector<std::uint32_t> classes;
};

struct DirectoryNamespace {
    std::string name;
    std::vector<DirectoryClass> classes;
    std::vector<DirectoryUser> users;
    std::vector<DirectoryCube> cubes;
    std::vector<DirectoryDatabase> databases;
    std::vector<DirectorySignOn> signOns;
    std::vector<DirectoryObject> objects;
};

struct DirectoryContent {
    std::string defaultNamespace;
    std::vector<DirectoryServer> servers;
    std::vector<DirectoryNamespace> namespaces;
};

}  // namespace platform
