// What callers ask of a secured open, and what they learn about it. Both travel as messages.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "dataserver/api/records.h"
#include "platform/directory/directory.h"

namespace qmds::api {

enum class OpenMode { Normal, OpenOnly, WithoutClasses, WithOpenText };

// How a user proves to the security directory who he is.
struct Credential {
    enum class Kind { None, SignOn, Ticket, Certificate };

    Kind kind = Kind::None;
    std::string name;  // the user, the ticket or the certificate
    std::string password;
    std::uint32_t userClass = 0;  // that a certificate is used for; 0: all of the user's
};

struct SecuredRequest {
    QmdsClient client = 0;
    std::string source;
    void* argument = nullptr;
    std::string nameSpace;  // of the directory; empty: the default one
    Credential credential;
    std::string userClass;  // by name; empty: all that the user has in the cube
    std::optional<std::string> databaseUser, databasePassword;
    std::optional<std::string> cubePassword;
    OpenMode mode = OpenMode::Normal;
    std::uint32_t openValue = 0;
    bool forgetsDirectory = false;  // signs on anew

    SecuredRequest() = default;
    SecuredRequest(SecuredRequest&&) = default;
    SecuredRequest& operator=(SecuredRequest&&) = default;
    ~SecuredRequest();
};

// A message of grammar 7. Nothing when it is damaged or names no source.
std::optional<SecuredRequest> readRequest(const std::uint8_t* message);
// For traces.
std::string withoutSecrets(const std::uint8_t* message);

struct OpenReport {
    bool inDirectory = false;  // it knows the cube
    bool signOnRefused = false, passwordRefused = false;
    bool databaseSignOn = false;  // the directory was asked for one
    std::vector<QmdsId> classes;  // of the cube
    std::vector<platform::DirectoryClass> chosen;
    std::optional<platform::SignedOnUser> user;
    std::string defaultNamespace, cubeNamespace;
    std::string openText, databaseUser, databasePassword;

    ~OpenReport();
};

// A message of grammar 8, to be freed by the caller.
std::uint8_t* writeReport(const OpenReport& report, OpenMode mode);

}  // namespace qmds::api
