// Questions to a portal's web server, and its answers: a header and data, each a tree.
#pragma once

#include <chrono>
#include <cstdint>
#include <iosfwd>
#include <string>

#include "client/support/portal/socket.h"
#include "client/support/portal/tree.h"

namespace support {

struct Message {
    static constexpr std::int32_t Request = 4;

    std::int32_t type = 0;
    std::int32_t errorCode = 0;  // 0 in answers: done
    std::int32_t protocolVersion = 1;
    std::string securityDescriptor = {};
    std::string agent = {};
    Tree data = {};
};

// onlyMarked: of the data, leaves out numbers and texts without a mark.
void appendMessage(std::vector<std::uint8_t>& stream, const Message& message, bool onlyMarked = false);
// Throws StreamError, also when the header lacks one of its fields.
Message readMessage(TreeReader& reader);

// For logs. Secrets are left out.
void trace(std::ostream& log, const Message& message);

// A talk with a web server. All of it ends within the limit.
class WebServer {
  public:
    static constexpr std::chrono::seconds UsualLimit{30};

    explicit WebServer(const ServerAddress& server, std::chrono::milliseconds limit = UsualLimit);
    void traceTo(std::ostream& log) { log_ = &log; }

    Message exchange(const Message& question);
    // Asks for what lies at a path of the server.
    Message request(const std::string& agent, const std::string& object);

  private:
    Socket socket_;
    TreeReader reader_;
    std::ostream* log_ = nullptr;
};

}  // namespace support
