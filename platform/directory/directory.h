// The security directory: who the users are, and which cubes, databases and sign-ons they may use.
//
// The directory is a file that an administrator keeps (directoryfile.h). A SecurityDirectory is one program's session
// with one of its namespaces. It sees the directory as it was when the session began, last signed on or refreshed, so a
// tree that is being read never changes underneath. Without the file every call answers NotPresent.
//
// What a user may use hangs on his classes: an entry that is given to a class is given to all classes below it too.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/directory/entries.h"
#include "platform/result.h"

namespace platform {

// Programs show, store and compare these numbers.
enum class DirectoryStatus : std::int32_t {
    Ok = 0,
    Unreadable = -1,  // the file is damaged, or this user may not read it
    Cancelled = -2,
    NotSignedOn = -3,
    NotPermitted = -6,
    SignOnRefused = -7,  // an unknown user or a wrong password: nobody learns which
    NotFound = -9,
    NotPresent = -11,
    NoSignOn = -37,       // the user has none for this database
    TicketRefused = -38,  // too old, or from somewhere else
    UnknownClass = -40,
    UnknownNamespace = -53,
    NoDefaultNamespace = -55,
    MustChangePassword = -129,
};

struct DirectoryFailure {
    DirectoryStatus status = DirectoryStatus::Ok;
    std::string text;
};

template <class T>
using DirectoryResult = Result<T, DirectoryFailure>;

struct SignedOnUser {
    std::uint32_t id = 0;
    std::string name;
    std::string nameSpace;
    // The one class that he works in; 0 and "": all of his.
    std::uint32_t userClass = 0;
    std::string userClassName;
};

// Asks a person to sign on. Nothing: he cancelled.
struct SignOnQuestion {
    std::string what;  // the namespace, cube or database
    std::string user;  // what he entered last
    unsigned attempt = 1;
};
struct SignOnAnswer {
    std::string user, password;
    std::string userClass;  // by name; empty: all of his
};
using SignOnPrompt = std::function<std::optional<SignOnAnswer>(const SignOnQuestion&)>;

class SecurityDirectory {
  public:
    static constexpr unsigned SignOnAttempts = 3;
    static constexpr std::string_view DefaultNamespace = "<Default>";

    // Empty or "<Default>": the directory's default namespace.
    explicit SecurityDirectory(std::string_view nameSpace = {});

    // Whether there is a directory that can be used, with this namespace in it.
    DirectoryResult<void> check() const;
    // Reads the file again. The user stays signed on if the directory still has him.
    DirectoryResult<void> refresh();

    DirectoryResult<std::vector<std::string>> namespaces() const;
    DirectoryResult<std::string> defaultNamespace() const;
    DirectoryResult<std::vector<DirectoryServer>> servers() const;
    // How many entries the directory has for a cube of this name, whoever may use them.
    DirectoryResult<std::size_t> cubeCount(std::string_view name) const;

    // Each way to sign on replaces the present user; a refusal leaves nobody signed on.
    DirectoryResult<SignedOnUser> signOn(std::string_view user, std::string_view password,
                                         std::string_view userClass = {});
    DirectoryResult<SignedOnUser> signOnWithTicket(std::string_view ticket);
    DirectoryResult<SignedOnUser> signOnWithCertificate(std::string_view certificate, std::uint32_t userClass = 0);
    // Asks a person, up to three times; who is signed on already isn't asked again. Without a prompt it's refused.
    DirectoryResult<SignedOnUser> signOn(const SignOnPrompt& prompt);
    void signOff() { user_.reset(); }
    const std::optional<SignedOnUser>& user() const { return user_; }
    // Lets another program of this machine sign on as the present user, for some hours.
    DirectoryResult<std::string> ticket() const;

    // The tree of user classes. Its generation changes in the upper 16 bits with the tree, in the lower ones with names
    // and descriptions.
    DirectoryResult<DirectoryClass> rootClass() const;
    DirectoryResult<std::uint32_t> generation() const;
    DirectoryResult<DirectoryClass> userClass(std::uint32_t id) const;
    DirectoryResult<DirectoryClass> userClass(std::string_view name) const;
    DirectoryResult<std::vector<DirectoryClass>> childClasses(std::uint32_t id) const;
    DirectoryResult<std::vector<DirectoryClass>> ancestry(std::uint32_t id) const;  // from the root down to the class

    // What the present user may use. Secrets come in the clear: wipe them after use. One that can't be deciphered is
    // empty, and the sign-on says that the user must be asked.
    DirectoryResult<std::vector<DirectoryClass>> userClasses() const;
    DirectoryResult<std::vector<DirectoryCube>> cubes() const;
    DirectoryResult<DirectoryCube> cube(std::uint32_t id) const;
    DirectoryResult<DirectoryCube> cube(std::string_view name) const;
    DirectoryResult<std::vector<DirectoryDatabase>> databases() const;
    DirectoryResult<DirectoryDatabase> database(std::uint32_t id) const;
    DirectoryResult<DirectoryDatabase> database(std::string_view name) const;
    DirectoryResult<std::vector<DirectorySignOn>> signOns() const;
    // The one to use for a database: the first that is made for it, else, when the database takes basic sign-ons, the
    // first that is made for none.
    DirectoryResult<DirectorySignOn> signOnFor(std::uint32_t database) const;
    DirectoryResult<std::vector<DirectoryObject>> metadataObjects() const;

    // A sign-on to the database of this name, from the directory or else from the person. Callers that were refused
    // with it ask again with a higher `attempt`: then only the person is asked.
    DirectoryResult<SignOnAnswer> databaseSignOn(std::string_view database, const SignOnPrompt& prompt,
                                                 unsigned attempt = 1) const;
    // The same for the password of a cube.
    DirectoryResult<std::string> cubePassword(std::string_view cube, const SignOnPrompt& prompt,
                                              unsigned attempt = 1) const;

  private:
    DirectoryResult<const DirectoryNamespace*> space() const;
    DirectoryResult<const DirectoryNamespace*> ownSpace() const;
    DirectoryResult<SignedOnUser> admit(const DirectoryUser& user, std::uint32_t userClass);
    // All entries of one kind that the present user may use, or one of them.
    template <class Entry>
    DirectoryResult<std::vector<Entry>> allowed(std::vector<Entry> DirectoryNamespace::*entries) const;
    template <class Entry, class Key>
    DirectoryResult<Entry> allowed(std::vector<Entry> DirectoryNamespace::*entries, const char* kind, Key key) const;

    std::string nameSpace_;
    DirectoryResult<std::shared_ptr<const DirectoryContent>> content_;
    std::optional<SignedOnUser> user_;
};

}  // namespace platform
