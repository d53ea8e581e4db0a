#include "client/support/portal/socket.h"

#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <future>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

namespace support {

namespace {

using Clock = Socket::Clock;

struct Candidate {
    sockaddr_storage address{};
    socklen_t length = 0;
};

std::vector<Candidate> lookUp(const ServerAddress& server) {
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = AI_NUMERICSERV;
    addrinfo* first = nullptr;
    if (getaddrinfo(server.host.c_str(), std::to_string(server.port).c_str(), &hints, &first) != 0) return {};
    std::vector<Candidate> candidates;
    for (const addrinfo* each = first; each != nullptr; each = each->ai_next) {
        if (each->ai_family != AF_INET && each->ai_family != AF_INET6) continue;
        Candidate candidate;
        std::copy_n(reinterpret_cast<const char*>(each->ai_addr), each->ai_addrlen,
                    reinterpret_cast<char*>(&candidate.address));
        candidate.length = each->ai_addrlen;
        candidates.insert(each->ai_family == AF_INET6 ? candidates.begin() : candidates.end(), candidate);
    }
    freeaddrinfo(first);
    return candidates;
}

// A look-up has no limit of its own. One that takes too long is left to end by itself.
std::vector<Candidate> lookUp(const ServerAddress& server, Clock::time_point deadline) {
    std::packaged_task<std::vector<Candidate>()> task([server] { return lookUp(server); });
    auto candidates = task.get_future();
    std::thread(std::move(task)).detach();
    if (candidates.wait_until(deadline) != std::future_status::ready) return {};
    return candidates.get();
}

// 0 when the socket is ready for the events, ETIMEDOUT, or what else went wrong.
int waitFor(int handle, short events, Clock::time_point until) {
    for (;;) {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(until - Clock::now()).count();
        if (left <= 0) return ETIMEDOUT;
        pollfd waiting{handle, events, 0};
        const int ready = poll(&waiting, 1, static_cast<int>(std::min<std::int64_t>(left, 1'000'000)));
        if (ready > 0) return 0;
        if (ready < 0 && errno != EINTR) return errno;
    }
}

// The connected socket; -1 with errno set when there is none.
int connectTo(const Candidate& candidate, Clock::time_point until) {
    const int handle = socket(candidate.address.ss_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (handle < 0) return -1;
    int error = 0;
    if (connect(handle, reinterpret_cast<const sockaddr*>(&candidate.address), candidate.length) != 0) error = errno;
    if (error == EINPROGRESS || error == EINTR) {
        error = waitFor(handle, POLLOUT, until);
        // A refused connection is ready, too.
        socklen_t size = sizeof error;
        if (error == 0 && getsockopt(handle, SOL_SOCKET, SO_ERROR, &error, &size) != 0) error = errno;
    }
    if (error == 0) return handle;
    close(handle);
    errno = error;
    return -1;
}

}  // namespace

StreamError::StreamError(StreamFault fault, const std::string& what, int systemError)
    : std::runtime_error(what + (systemError == 0 ? "" : ": " + std::generic_category().message(systemError)) + " (" +
                         std::to_string(static_cast<int>(fault)) + ")"),
      fault_(fault),
      systemError_(systemError) {}

std::optional<ServerAddress> parseAddress(std::string_view text, std::uint16_t usualPort) {
    std::string_view host = text, rest;
    if (text.starts_with('[')) {
        const std::size_t end = text.find(']');
        if (end == std::string_view::npos) return std::nullopt;
        host = text.substr(1, end - 1);
        rest = text.substr(end + 1);
    } else if (const std::size_t colon = text.find(':'); colon != std::string_view::npos) {
        host = text.substr(0, colon);
        rest = text.substr(colon);
    }
    ServerAddress address{std::string(host), usualPort};
    if (host.empty() || host.find_first_of("[]") != std::string_view::npos) return std::nullopt;
    if (rest.empty()) return address;
    const auto* const end = rest.data() + rest.size();
    const auto [read, error] = std::from_chars(rest.data() + 1, end, address.port);
    const bool isPort = rest.front() == ':' && error == std::errc() && read == end && address.port != 0;
    return isPort ? std::optional(address) : std::nullopt;
}

Socket::Socket(const ServerAddress& server, Clock::time_point deadline)
    : server_(server.host + " (port " + std::to_string(server.port) + ")"), deadline_(deadline) {
    const auto candidates = lookUp(server, deadline);
    if (candidates.empty())
        throw StreamError(StreamFault::NotConnected, "There is no server " + server.host + "; check its name");
    for (std::size_t i = 0; i < candidates.size() && handle_ < 0; ++i) {
        const auto now = Clock::now();
        const auto share = (deadline - now) / static_cast<std::int64_t>(candidates.size() - i);
        handle_ = connectTo(candidates[i], now + share);
    }
    if (handle_ < 0) throw StreamError(StreamFault::NotConnected, "Can't connect to " + server_, errno);
}

Socket::~Socket() {
    close(handle_);
}

void Socket::whileIdle(std::chrono::milliseconds interval, std::function<void()> callback) {
    idleInterval_ = interval;
    idle_ = std::move(callback);
}

std::size_t Socket::read(std::span<std::uint8_t> buffer) {
    const auto failed = [this](StreamFault fault, int error) {
        return StreamError(fault, "Can't read from " + server_, error);
    };
    for (bool again = true;;) {
        const auto until = idle_ ? std::min(deadline_, Clock::now() + idleInterval_) : deadline_;
        const int waited = waitFor(handle_, POLLIN, until);
        if (waited == ETIMEDOUT && until < deadline_) {
            idle_();
            continue;
        }
        if (waited != 0) throw failed(StreamFault::NotReceived, waited);
        const ssize_t count = recv(handle_, buffer.data(), buffer.size(), 0);
        if (count > 0) return static_cast<std::size_t>(count);
        if (count == 0) throw StreamError(StreamFault::Closed, server_ + " ended the connection too early");
        if (errno == EINTR || errno == EAGAIN) continue;
        if (errno != ENOBUFS) throw failed(StreamFault::NotReceived, errno);
        if (!std::exchange(again, false)) throw failed(StreamFault::NoBuffers, errno);
    }
}

void Socket::write(std::span<const std::uint8_t> bytes) {
    while (!bytes.empty()) {
        // Writing to a closed connection is a failure, never a signal.
        const ssize_t count = send(handle_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        int error = count < 0 ? errno : 0;
        if (error == EAGAIN) error = waitFor(handle_, POLLOUT, deadline_);
        if (error != 0 && error != EINTR) throw StreamError(StreamFault::NotSent, "Can't write to " + server_, error);
        if (count > 0) bytes = bytes.subspan(static_cast<std::size_t>(count));
    }
}

}  // namespace support
