#include "dataserver/api/opening.h"

#include <unistd.h>

#include <cstring>

#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "platform/stream/stream.h"
#include "platform/text/text.h"

namespace qmds::api {

using platform::fail;
using platform::Result;

namespace {

bool isFile(std::string_view path) {
    return access(std::string(path).c_str(), R_OK) == 0;
}

// A local cube file of another maker's is opened by the driver that knows them.
std::string withProvider(std::string_view source) {
    constexpr std::string_view ending = ".cub";
    const auto place = platform::toLower(source).find(ending);
    if (place == source.npos || place + ending.size() != source.size() || !isFile(source)) return std::string(source);
    return "MS SSOS ODBO;" + std::string(source) + ";MSOLAP;LOCATION=" + std::string(source);
}

// The one number that the parameters of an open may hold, for drivers that take no message.
Result<std::uint32_t, CallFailure> openValue(const std::uint8_t* parameters) {
    constexpr std::uint8_t grammar = 24;
    constexpr unsigned valueFollows = 96;
    std::uint32_t value = 0;
    if (parameters == nullptr) return value;
    auto stream = platform::StreamReader::fromPointer(parameters);
    if (stream.checkHeader(grammar, 1) != platform::StreamStatus::Ok) return fail(Error::StreamDamaged);
    for (;;) {
        const unsigned token = stream.getToken();
        if (token == static_cast<unsigned>(platform::StreamTag::End)) return value;
        if (token != valueFollows || stream.getUnsigned(value) != platform::StreamStatus::Ok)
            return fail(Error::StreamDamaged);
    }
}

// Tells the driver what this API understands: three marks, in this order.
bool sendDriverOptions(Connection& connection) {
    const auto& driver = *connection.driver;
    if (driver.query.SetDriverOptions == nullptr) return true;
    constexpr std::uint8_t grammar = 16;
    platform::StreamWriter options(grammar, 1);
    for (const unsigned mark : {0u, 3u, 1u}) options.putToken(mark);
    options.close();
    const auto status =
        driver.query.SetDriverOptions(driver.context, connection.number, options.bytes().data(), nullptr);
    return status == StatusOk || status == StatusNotSupported;
}

Error refusedOptions(Driver& driver, void* argument, std::uint32_t options) {
    constexpr std::uint32_t localOrRemote = 0x3;
    const bool refused = driver.query.SetOptions == nullptr ||
                         driver.query.SetOptions(driver.context, argument, options) == StatusFailed;
    return refused && (options & localOrRemote) != 0 ? Error::OptionsRefused : Error::None;
}

}  // namespace

std::string pathIn(std::string_view source) {
    if (source.find(';') == source.npos || isFile(source)) return std::string(source);
    const auto* type = findBuiltinType(source);
    return type != nullptr && type->isLocalFile() ? std::string(source.substr(source.find(';') + 1)) : std::string();
}

Result<Header, CallFailure> readHeader(Process& process, std::string_view file) {
    const std::string path = pathIn(file);
    if (path.empty()) return fail(Error::InvalidArgument);
    auto* driver = process.drivers.defaultDriver();
    if (driver == nullptr || !driver->writesCubes) return fail(Error::RemoteOnly);
    char source[SourceSize] = "";
    char cubeName[CubeNameSize] = "";
    if (driver->update.GetHeader(driver->context, path.c_str(), source, cubeName) != StatusOk)
        return fail(CallFailure::of(*driver));
    Header header{source, cubeName};
    // A cube that lies in the file itself, which may have been moved since its header was written.
    const std::string name(typeName(header.source));
    const auto* type = findBuiltinType(name.empty() ? "Local" : name);
    if (type != nullptr && type->isLocalFile()) header.source = (name.empty() ? type->name : name) + ";" + path;
    return header;
}

namespace {

// What a cube file says of itself; any other source is what it says.
Result<Header, CallFailure> headerOf(Process& process, const std::string& source) {
    auto header = readHeader(process, source);
    if (header) return header;
    // A file that isn't there, or is packed; any other failure means that the string names no file.
    const auto& failure = header.error();
    const auto number = Error(failure.driverError & 0xFFFF);
    if (failure.detail == Error::RemoteOnly || number == Error::HeaderDriverFailed || number == Error::CubePacked)
        return header;
    const bool isDamaged = isFile(source) && !SourceText::fromTypeOn(source);
    return isDamaged ? header : Header{source, {}};
}

// Puts into the answer what the driver makes of the source. 0: it can't be opened.
QmdsConnection openDriver(Driver& driver, const OpenRequest& request, const std::string& openText, std::uint32_t value,
                          OpenAnswer& answer) {
    char cubeName[CubeNameSize] = "";
    char resolved[SourceSize] = "";
    answer.header.cubeName.copy(cubeName, sizeof cubeName - 1);
    const auto number =
        driver.query.OpenEx != nullptr
            ? driver.query.OpenEx(driver.context, request.argument, request.client, openText.c_str(), request.user,
                                  request.password, nullptr, nullptr, nullptr, cubeName, resolved, request.parameters,
                                  request.wantsOpenInformation ? &answer.openInformation : nullptr)
            : driver.query.Open(driver.context, request.argument, request.client, openText.c_str(), request.user,
                                request.password, nullptr, nullptr, nullptr, cubeName, resolved, value);
    answer.header.cubeName = cubeName;
    answer.header.source = *resolved != 0 ? std::string(resolved) : openText;
    return number;
}

}  // namespace

Result<OpenAnswer, CallFailure> openBasic(Process& process, const OpenRequest& request) {
    if (process.exclusivelyOpen()) return fail(Error::ExclusiveConnection);
    const std::uint32_t value = TRY(openValue(request.parameters));

    OpenAnswer answer;
    const std::string source = withProvider(request.source);
    answer.header = TRY(headerOf(process, source));
    const auto typed = SourceText::fromTypeOn(answer.header.source);
    if (!typed) return fail(Error::NoSourceType);
    const std::string openText(*typed);

    const auto* type = process.drivers.findType(openText);
    if (type == nullptr) return fail(Error::NoSourceType);
    if (process.drivers.defaultKind() == DefaultDriver::Remote && type->id != SourceRemote)
        return fail(Error::RemoteOnly);
    Driver& driver = *TRY(process.drivers.load(openText));

    const auto* client = process.client(request.client);
    const auto refused = refusedOptions(driver, request.argument, client == nullptr ? 0 : client->options);
    if (refused != Error::None) return fail(refused);

    const QmdsConnection number = openDriver(driver, request, openText, value, answer);
    if (number == 0) return fail(CallFailure::of(driver));

    auto connection = std::make_unique<Connection>(process, driver, number);
    connection->client = request.client;
    connection->sourceId = type->id;
    connection->source = source;
    if (!type->isLocalFile() && isFile(source)) connection->pointerFile = source;
    answer.connection = &process.add(std::move(connection));
    if (!sendDriverOptions(*answer.connection)) {
        process.close(*answer.connection);
        std::free(answer.openInformation);
        return fail(Error::DriverOptionsRefused);
    }
    return answer;
}

Connection* openDynamicCube(Process& process, QmdsClient client, const char* path, std::uint16_t mode,
                            std::uint16_t flags) {
    auto* driver = process.drivers.defaultDriver();
    const auto number = driver == nullptr || driver->query.OpenDynamicCube == nullptr
                            ? QmdsConnection{0}
                            : driver->query.OpenDynamicCube(driver->context, path, mode, flags);
    if (number == 0) {
        process.fail(driver == nullptr ? CallFailure(Error::DriverFailed) : CallFailure::of(*driver));
        return nullptr;
    }
    auto connection = std::make_unique<Connection>(process, *driver, number);
    connection->client = client;
    connection->sourceId = SourceLocal;
    connection->noCache = true;
    return &process.add(std::move(connection));
}

}  // namespace qmds::api

namespace {

using namespace qmds;
using namespace qmds::api;

// False when the text doesn't fit.
bool copyWhole(const std::string& text, char* buffer, std::size_t size) {
    if (buffer == nullptr) return true;
    if (text.size() >= size) return false;
    std::memcpy(buffer, text.c_str(), text.size() + 1);
    return true;
}

}  // namespace

extern "C" {

QmdsConnection qmdsOpenBasicEx(QmdsClient client, const char* source, void* argument, const char* user,
                               const char* password, char* cubeName, char* openText, const std::uint8_t* parameters,
                               std::uint8_t** openInformation) {
    return callProcess(
        Operation::OpenBasicEx, QmdsConnection{0},
        [&](Process& process) -> QmdsConnection {
            OpenRequest request{client,     source == nullptr ? "" : source, argument, user, password,
                                parameters, openInformation != nullptr};
            const auto opened = openBasic(process, request);
            if (!opened) {
                process.fail(opened.error());
                return 0;
            }
            if (!copyWhole(opened->header.cubeName, cubeName, CubeNameSize) ||
                !copyWhole(opened->header.source, openText, SourceSize)) {
                process.close(*opened->connection);
                std::free(opened->openInformation);
                process.fail(Error::NoSourceType);
                return 0;
            }
            if (openInformation != nullptr) *openInformation = opened->openInformation;
            return opened->connection->number;
        },
        Source{source}, Labelled{"USER", user}, Secret{"PASSWORD", password});
}

QmdsConnection qmdsOpenBasic(QmdsClient client, const char* source, void* argument, const char* user,
                             const char* password, char* cubeName, char* openText) {
    return qmdsOpenBasicEx(client, source, argument, user, password, cubeName, openText, nullptr, nullptr);
}

QmdsConnection qmdsOpenDynamicCube(QmdsClient client, const char* path, std::uint16_t mode, std::uint16_t flags) {
    if (path == nullptr) return 0;
    if (mode == 0 && flags != 0) return unlink(path) == 0 ? 1 : 0;
    return callProcess(
        Operation::OpenDynamicCube, QmdsConnection{0},
        [&](Process& process) -> QmdsConnection {
            const auto* connection = openDynamicCube(process, client, path, mode, flags);
            return connection == nullptr ? 0 : connection->number;
        },
        path, mode, flags);
}

QmdsStatus qmdsClose(QmdsConnection number) {
    return callProcess(
        Operation::Close, QmdsStatus{StatusFailed},
        [&](Process& process) {
            auto* connection = process.connection(number);
            return connection == nullptr ? process.fail(Error::BadConnection) : process.close(*connection);
        },
        number);
}

}  // extern "C"
