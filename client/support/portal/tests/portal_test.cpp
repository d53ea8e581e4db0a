// Servers in processes of their own, from well-behaved to hostile.
#include "client/support/portal/portal.h"
#include "platform/threads/tests/quietfork.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>
#include <csignal>
#include <sstream>

#include <gmock/gmock.h>

namespace support {
namespace {

using Bytes = Tree::Bytes;

// Runs `serve(connection)` for the first client, in another process.
class Server {
  public:
    template <class Serve>
    explicit Server(Serve&& serve, int family = AF_INET) : family_(family) {
        const int listener = socket(family, SOCK_STREAM, 0);
        sockaddr_in6 address{};
        address.sin6_family = static_cast<sa_family_t>(family);
        if (family == AF_INET6) address.sin6_addr = in6addr_loopback;
        socklen_t size = family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
        EXPECT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
        EXPECT_EQ(listen(listener, 1), 0);
        EXPECT_EQ(getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size), 0);
        port = ntohs(address.sin6_port);
        process_ = ::testing::quietFork();
        if (process_ == 0) {
            std::signal(SIGPIPE, SIG_IGN);
            const int connection = accept(listener, nullptr, nullptr);
            serve(connection);
            close(connection);
            _exit(0);
        }
        close(listener);
    }
    ~Server() {
        kill(process_, SIGKILL);
        waitpid(process_, nullptr, 0);
    }
    std::string address() const { return (family_ == AF_INET6 ? "[::1]:" : "127.0.0.1:") + std::to_string(port); }

    std::uint16_t port = 0;

  private:
    int family_;
    pid_t process_;
};

void sendAll(int connection, const Bytes& bytes) {
    for (std::size_t sent = 0; sent < bytes.size();) {
        const ssize_t count = send(connection, &bytes[sent], bytes.size() - sent, 0);
        if (count <= 0) _exit(1);
        sent += static_cast<std::size_t>(count);
    }
}

Bytes answer(std::int32_t errorCode = 0) {
    Message message{.errorCode = errorCode};
    message.data["SRV.Publish.PortalType"] = 2;
    Bytes stream;
    appendMessage(stream, message);
    return stream;
}

// What a client sends: the greeting, then a header and its question, in the order of their names.
std::string expectedRequest() {
    const auto number = [](std::string name, char value) {
        return std::string("\0\3\0", 3) + static_cast<char>(name.size()) + name + std::string("\0\0\0", 3) + value +
               std::string(4, '\0');
    };
    const auto text = [](std::string name, std::string value) {
        return std::string("\0\4\0", 3) + static_cast<char>(name.size()) + name + '\0' +
               static_cast<char>(value.size()) + value + std::string(4, '\0');
    };
    const std::string begin(
        "\0\x09"
        "ATFormat2\0\1\0\0",
        15);
    const std::string end("\0\2\0\0\0\6", 6);
    return std::string("\0\0\0\x09", 4) + begin + text("Agent", "QMWebServer") + number("ErrorCode", 0) +
           number("MessageType", 4) + number("ProtocolVersion", 1) + text("SecurityDescriptor", "") + end + begin +
           number("depth", 0) + number("filter", 0) + text("object", "/") + number("thumbnail", 0) +
           number("type", 100) + number("version", 1) + end;
}

TEST(Portal, IsAskedByteForByteAndUnderstood) {
    const std::string expected = expectedRequest();
    const auto serve = [&](int connection) {
        std::string request(expected.size(), '\0');
        const bool same =
            recv(connection, request.data(), request.size(), MSG_WAITALL) == static_cast<ssize_t>(request.size()) &&
            request == expected;
        sendAll(connection, answer(same ? 0 : 99));
    };
    for (const int family : {AF_INET, AF_INET6}) {
        const Server server(serve, family);
        const PortalAnswer found = portalType(server.address());
        EXPECT_EQ(found.status, PortalAnswer::Done);
        EXPECT_EQ(found.type, 2);
    }
}

TEST(Portal, EveryOtherServerEndsWithAStatusInTime) {
    const std::pair<const char*, std::function<void(int)>> servers[] = {
        {"silent", [](int) { pause(); }},
        {"gone", [](int) {}},
        {"cut",
         [](int connection) {
             Bytes half = answer();
             half.resize(half.size() / 2);
             sendAll(connection, half);
         }},
        {"endless text",
         [](int connection) {
             sendAll(connection, {0, 9, 'A', 'T', 'F', 'o', 'r', 'm',  'a',  't', '2',  0,    1,
                                  0, 0, 0,   4,   0,   1,   'a', 0xFF, 0xFF, 0,   0xFF, 0xFF, 0xFF});
             for (;;) sendAll(connection, Bytes(1 << 16, 'x'));
         }},
        {"endless depth",
         [](int connection) {
             sendAll(connection, {0, 9, 'A', 'T', 'F', 'o', 'r', 'm', 'a', 't', '2', 0, 1, 0, 0});
             for (;;) sendAll(connection, {0, 1, 0, 1, 'a'});
         }},
        {"dripping",
         [](int connection) {
             for (const std::uint8_t byte : answer()) {
                 sendAll(connection, {byte});
                 usleep(50'000);
             }
         }},
        {"another protocol", [](int connection) { sendAll(connection, Bytes(100, 'H')); }},
    };
    using namespace std::chrono;
    for (const auto& [name, serve] : servers) {
        const Server server(serve);
        const auto start = steady_clock::now();
        EXPECT_EQ(portalType(server.address(), milliseconds(300)).status, PortalAnswer::NotReached) << name;
        EXPECT_LT(steady_clock::now() - start, seconds(3)) << name;
    }
    std::uint16_t closedPort = 0;
    {
        const Server server([](int) {});
        closedPort = server.port;
    }
    EXPECT_EQ(portalType("127.0.0.1:" + std::to_string(closedPort)).status, PortalAnswer::NotReached);
    const Server refusing([](int connection) {
        std::string request(expectedRequest().size(),
                            '\0');  // a server that closes with unread data cuts its answer off
        recv(connection, request.data(), request.size(), MSG_WAITALL);
        sendAll(connection, answer(17));
    });
    EXPECT_EQ(portalType(refusing.address()).status, 17);
    EXPECT_EQ(portalType("").status, PortalAnswer::NoServer);
}

TEST(Portal, LogsWithoutSecrets) {
    Message message{.securityDescriptor = "ticket-4711", .agent = "QM"};
    message.data["x"] = 1;
    std::ostringstream log;
    trace(log, message);
    EXPECT_THAT(log.str(), testing::HasSubstr("Agent=TX,QM(A)"));
    EXPECT_THAT(log.str(), testing::Not(testing::HasSubstr("4711")));
}

TEST(Socket, CallsBackWhileItWaits) {
    const Server server([](int) { pause(); });
    const auto now = Socket::Clock::now();
    Socket socket({"localhost", server.port}, now + std::chrono::milliseconds(200));
    int calls = 0;
    socket.whileIdle(std::chrono::milliseconds(20), [&] { ++calls; });
    Bytes buffer(1);
    try {
        socket.read(buffer);
        FAIL();
    } catch (const StreamError& error) {
        EXPECT_EQ(error.fault(), StreamFault::NotReceived);
        EXPECT_EQ(error.systemError(), ETIMEDOUT);
    }
    EXPECT_GT(calls, 0);
}

TEST(ServerAddress, HasFourForms) {
    const std::tuple<const char*, const char*, int> forms[] = {{"host", "host", 8010},
                                                               {"10.0.0.1:80", "10.0.0.1", 80},
                                                               {"[::1]", "::1", 8010},
                                                               {"[fe80::1]:65535", "fe80::1", 65535}};
    for (const auto& [text, host, port] : forms) {
        const auto address = parseAddress(text, 8010);
        ASSERT_TRUE(address) << text;
        EXPECT_EQ(address->host, host);
        EXPECT_EQ(address->port, port);
    }
    for (const char* text : {"", ":80", "host:", "host:8a", "host:65536", "host:-1", "host:0", "::1", "a:1:2", "[::1",
                             "[]", "[::1]80", "[::1]:", "a[::1]", "[[::1]]"})
        EXPECT_FALSE(parseAddress(text, 8010)) << text;
}

}  // namespace
}  // namespace support
