// Asks a web server which kind of portal it is, before a report is published there.
#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>

#include "client/support/portal/message.h"

namespace support {

struct PortalAnswer {
    enum Status : std::int32_t { Done = 0, NoServer = 3, NotReached = 4 };  // others are the server's own

    std::int32_t status = Done;
    std::int32_t type = 0;  // only when done
};

// server: a form of parseAddress(); the usual port is 8010.
PortalAnswer portalType(std::string_view server, std::chrono::milliseconds limit = WebServer::UsualLimit);

}  // namespace support
