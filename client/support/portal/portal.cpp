#include "client/support/portal/portal.h"

namespace support {

PortalAnswer portalType(std::string_view server, std::chrono::milliseconds limit) {
    constexpr std::uint16_t usualPort = 8010;
    if (server.empty()) return {PortalAnswer::NoServer};
    const auto address = parseAddress(server, usualPort);
    if (!address) return {PortalAnswer::NotReached};
    try {
        const Message answer = WebServer(*address, limit).request("QMWebServer", "/");
        if (answer.errorCode != 0) return {answer.errorCode};
        return {PortalAnswer::Done, answer.data.number("SRV.Publish.PortalType", 0)};
    } catch (const StreamError&) {
        return {PortalAnswer::NotReached};
    }
}

}  // namespace support
