// A TCP connection to a server, with an end to all waiting: whatever the server does, each call returns or throws by
// the deadline.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

namespace support {

// What went wrong while talking to a server, by the numbers that logs have always had.
enum class StreamFault {
    NotConnected = 1020,  // no such host, or none of its addresses answers
    Closed = 1055,        // the server ended the connection while more was expected
    DataEnded = 1057,     // the same for bytes in memory
    NotReceived = 1071,
    NotSent = 1072,
    Malformed = 1074,  // what came is no tree, or too large
    NoBuffers = 1093,
};

class StreamError : public std::runtime_error {
  public:
    // systemError: an errno, 0 for none.
    StreamError(StreamFault fault, const std::string& what, int systemError = 0);
    StreamFault fault() const { return fault_; }
    int systemError() const { return systemError_; }

  private:
    StreamFault fault_;
    int systemError_;
};

struct ServerAddress {
    std::string host;
    std::uint16_t port = 0;
};
// "host", "host:port", "[address]" or "[address]:port"; nothing for all else.
std::optional<ServerAddress> parseAddress(std::string_view text, std::uint16_t usualPort);

class Socket {
  public:
    using Clock = std::chrono::steady_clock;

    // Tries the addresses of the host, those of IPv6 first. They share the time until the deadline.
    Socket(const ServerAddress& server, Clock::time_point deadline);
    ~Socket();
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;

    // Called again and again while reading has to wait.
    void whileIdle(std::chrono::milliseconds interval, std::function<void()> callback);

    // At least one byte, at most as many as there is room for.
    std::size_t read(std::span<std::uint8_t> buffer);
    void write(std::span<const std::uint8_t> bytes);

  private:
    std::string server_;
    Clock::time_point deadline_;
    std::chrono::milliseconds idleInterval_{0};
    std::function<void()> idle_;
    int handle_ = -1;
};

}  // namespace support
