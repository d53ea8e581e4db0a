// What the data server knows of cubes elsewhere: which types of data sources there are, their servers and cubes, and
// whether a connection works.
//
//     Session session(prompt);
//     const auto cubes = session.cubes(connection);
//     if (!cubes) return tell(cubes.error().text);
//     for (const Connection& each : *cubes) ...
//
// Belongs to the thread that made it. Each call waits for the server, as long as the connection's time-out allows.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "connections/connection.h"
#include "platform/directory/directory.h"
#include "platform/result.h"

namespace connections {

struct SignOn {
    std::string user, password;
};

struct Tested {
    bool answers = false;
    std::string text;  // for the user
};

class Session {
  public:
    // prompt: asks for sign-ons where a server wants one before it names its cubes; none: nobody can be asked.
    explicit Session(platform::SignOnPrompt prompt = {});
    ~Session();
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;

    // Why the data server didn't start; empty: it runs.
    const std::string& failure() const { return failure_; }

    // Names of the types of data sources, in the data server's order.
    std::vector<std::string> types() const;
    platform::Result<std::vector<Connection>> servers(std::string_view type) const;
    platform::Result<std::vector<Connection>> cubes(const Connection& server) const;
    // "Products.Line": all levels of the cube that users see.
    platform::Result<std::vector<std::string>> levels(const Connection& cube) const;
    // Where a cube really lies, or why that can't be told; for the user, without passwords.
    std::string explain(const Connection& cube) const;
    Tested test(const Connection& cube, const SignOn& signOn = {}) const;

  private:
    template <class Call>
    platform::Result<std::string> list(Call&& call) const;
    std::uint32_t open(const Connection& cube, unsigned mode, const SignOn& signOn) const;
    void* argument() const;

    platform::SignOnPrompt prompt_;
    std::uint32_t client_ = 0;
    std::string failure_;
};

}  // namespace connections
