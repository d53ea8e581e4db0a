// What a cube asks of the program round it, or tells it. Each function has a body that answers for a run without a
// user: nobody can be asked, nothing is shown, and nothing waits.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace cube {

// What an open needs when the cube, or the directory of users, is protected. The texts are wiped with the object.
struct SignOn {
    std::string user, password;
    std::string directoryUser, directoryPassword, directoryClass;
    // What programs use beside, or in place of, a user's name.
    std::string nameSpace, ticket, certificate;  // of the directory
    std::uint32_t certificateClass = 0;          // that the certificate stands for; 0: all of its user's
    std::string cubePassword;                    // where `password` is that of a database

    SignOn() = default;
    SignOn(const SignOn&) = default;
    SignOn(SignOn&&) = default;
    SignOn& operator=(const SignOn&) = default;
    SignOn& operator=(SignOn&&) = default;
    ~SignOn();

    bool isOfProgram() const {
        return !(nameSpace.empty() && ticket.empty() && certificate.empty() && cubePassword.empty());
    }
    bool empty() const {
        return user.empty() && password.empty() && directoryUser.empty() && directoryClass.empty() && !isOfProgram();
    }
};

// Which part of a sign-on an open lacks.
struct SignOnQuestion {
    enum class Wanted : std::uint8_t {
        CubePassword,   // `password`
        DirectoryUser,  // `directoryUser` and `directoryPassword`: who may see what
        SourceUser,     // `user` and `password`: of the database or server that the cube lies on
    };

    std::string key;  // of the cube, as for CubeHost::signOn
    Wanted wanted = Wanted::CubePassword;
    bool wasRefused = false;  // what the sign-on holds already
};

// Why a cube must be chosen, so that the dialog can begin there. The user has been told already.
struct CubeChoice {
    std::string missing;  // what couldn't be found, without passwords; empty: none was named
    bool isRemote = false;
    bool serverFailed = false;  // the server didn't answer, so its other cubes aren't there either
};

class CubeHost {
  public:
    enum class Answer { Nobody, No, Yes };

    virtual ~CubeHost() = default;

    virtual Answer ask(const std::string& /*question*/) { return Answer::Nobody; }
    // False: nobody is there to read it.
    virtual bool tell(const std::string& /*message*/) { return false; }
    // A path or connection string; an empty one when the user gives up; nothing when nobody can be asked.
    virtual std::optional<std::string> chooseCube(const CubeChoice&) { return std::nullopt; }
    // Saved texts for a cube: `key` is a file's name or a remote cube's, then "*" for all cubes. Empty: none.
    virtual SignOn signOn(const std::string& /*key*/) { return {}; }
    // Yes: the sign-on holds now what the user entered. No: he gave up.
    virtual Answer askSignOn(const SignOnQuestion&, SignOn&) { return Answer::Nobody; }

    // Long work begins, with a text to show; an empty one tells its end.
    virtual void busy(const std::string& /*text*/) {}
    // Whether the user pressed Escape. Asked again and again while a query runs.
    virtual bool cancelled() { return false; }
    // The server went away, and with it all that this cube can answer. Told once.
    virtual void connectionLost(const std::string& /*message*/) {}
};

}  // namespace cube
