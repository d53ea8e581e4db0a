#include "client/support/portal/message.h"

#include <ostream>

namespace support {

namespace {

// Sent once on each connection, before the first message.
constexpr std::uint8_t Greeting[] = {0, 0, 0, 9};

Tree headerOf(const Message& message) {
    Tree header;
    header["MessageType"] = message.type;
    header["ErrorCode"] = message.errorCode;
    header["ProtocolVersion"] = message.protocolVersion;
    header["SecurityDescriptor"] = message.securityDescriptor;
    header["Agent"] = message.agent;
    return header;
}

template <class Kind>
Kind field(const Tree& header, const char* name) {
    if (const auto* value = header.get<Kind>(name)) return *value;
    throw StreamError(StreamFault::Malformed, std::string("The server's answer has no ") + name);
}

}  // namespace

void appendMessage(std::vector<std::uint8_t>& stream, const Message& message, bool onlyMarked) {
    appendTree(stream, headerOf(message));
    appendTree(stream, message.data, onlyMarked);
}

Message readMessage(TreeReader& reader) {
    const Tree header = reader.read();
    return {.type = field<std::int32_t>(header, "MessageType"),
            .errorCode = field<std::int32_t>(header, "ErrorCode"),
            .protocolVersion = field<std::int32_t>(header, "ProtocolVersion"),
            .securityDescriptor = field<std::string>(header, "SecurityDescriptor"),
            .agent = field<std::string>(header, "Agent"),
            .data = reader.read()};
}

void trace(std::ostream& log, const Message& message) {
    Tree tree;
    tree["header"] = headerOf(message);
    tree.remove("header.SecurityDescriptor");
    tree["data"] = message.data;
    log << "\n--Message Tree--\n" << treeText(tree) << "\nEnd Message\n" << std::flush;
}

WebServer::WebServer(const ServerAddress& server, std::chrono::milliseconds limit)
    : socket_(server, Socket::Clock::now() + limit),
      reader_([this](std::span<std::uint8_t> buffer) { return socket_.read(buffer); }) {
    socket_.write(Greeting);
}

Message WebServer::exchange(const Message& question) {
    std::vector<std::uint8_t> stream;
    appendMessage(stream, question);
    socket_.write(stream);
    if (log_ != nullptr) trace(*log_, question);
    Message answer = readMessage(reader_);
    if (log_ != nullptr) trace(*log_, answer);
    return answer;
}

Message WebServer::request(const std::string& agent, const std::string& object) {
    constexpr std::int32_t objectRequest = 100;
    Message question{.type = Message::Request, .agent = agent};
    question.data["type"] = objectRequest;
    question.data["object"] = object;
    question.data["version"] = 1;
    for (const char* name : {"depth", "thumbnail", "filter"}) question.data[name] = 0;
    return exchange(question);
}

}  // namespace support
