/*
 * Asks the data server for types, servers, cubes and levels, and opens cubes to see whether they
 * answer. The constructor starts the library and then a client; client_ stays 0 unless both
 * worked, and every query checks it, either itself or through list. Lists arrive as one text with
 * tabs between the entries, which split cuts and the callers turn into connections. test and
 * levels share open, which packs source, mode and sign-on into one request. A failed call only
 * gives a status, so its number and text are fetched by lastFailure right after it.
 */
#include "connections/session.h"

#include <algorithm>
#include <limits>

#include "dataserver/api/qmds.h"
#include "dataserver/util/sourcetype.h"
#include "dataserver/util/value.h"
#include "platform/cipher/cipher.h"
#include "platform/stream/stream.h"

namespace connections {

namespace {

using enum Field;
using platform::fail;
using platform::Failure;
using platform::Result;
using qmds::Error;
using qmds::Message;

constexpr char Program[] = "qmcanoe";
constexpr std::string_view RemoteType = "QMDSRemote", CatalogKey = "CATALOG=", CubeKey = "CUBE=";
constexpr std::uint16_t ListSize = std::numeric_limits<std::uint16_t>::max();

// ToUse and ToRead are what callers hand to open as its mode; it puts them into the request as a
// token without a value.
enum OpenToken : unsigned { SourceToken = 10, SignOnToken = 31, ToUse = 74, ToRead = 76 };

Failure lastFailure(std::uint32_t connection = 0) {
    Failure failure{static_cast<int>(qmdsGetError(connection)), {}};
    char text[1024] = "";
    if (qmdsExplain(connection, text, sizeof text) == qmds::StatusOk) failure.text = text;
    return failure;
}

// Leaves out empty items: "a,,b" cut at "," gives "a" and "b". Where no separator is left, find
// gives npos, which the first min turns into the rest's length; the second min keeps remove_prefix
// within the text after the last item.
std::vector<std::string> split(std::string_view list, char at) {
    std::vector<std::string> items;
    while (!list.empty()) {
        const std::size_t end = std::min(list.find(at), list.size());
        if (end > 0) items.emplace_back(list.substr(0, end));
        list.remove_prefix(std::min(end + 1, list.size()));
    }
    return items;
}

// An entry of a server's list: a cube, a database with its cube, or for providers the cubes of all catalogs in one.
void addCubes(const Connection& server, const std::string& entry, std::vector<Connection>& cubes) {
    Connection cube = server;
    if (!server[Provider].empty()) {
        // The same cube is filled again and again, so a catalog holds for all cubes behind it:
        // "CATALOG=Shop;CUBE=Sales;CUBE=Costs" gives Sales and Costs, both in Shop. Items with
        // other keys are passed over.
        for (const std::string& item : split(entry, ';')) {
            if (item.starts_with(CatalogKey)) cube[Catalog] = item.substr(CatalogKey.size());
            if (!item.starts_with(CubeKey)) continue;
            cube[Cube] = item.substr(CubeKey.size());
            cubes.push_back(cube);
        }
        return;
    }
    const std::size_t end = entry.find(';');
    const auto& fields = server.row().fields;
    // Only a type whose second field is the database has its entries cut, and only at the first
    // ";": "Sample;Basic" becomes database Sample and cube Basic. For other types the whole entry
    // is the cube's name, even with a ";" in it.
    const bool hasDatabase = end != entry.npos && fields.size() > 1 && fields[1].field == Database;
    if (hasDatabase) cube[Database] = entry.substr(0, end);
    cube[Cube] = hasDatabase ? entry.substr(end + 1) : entry;
    cubes.push_back(cube);
}

std::string textOf(QmdsConnection cube, QmdsId object) {
    constexpr std::uint16_t size = 512;
    // One byte longer than the call is told, so a text that fills all 512 still ends in a zero.
    char text[size + 1] = "";
    const auto label = static_cast<std::uint16_t>(qmds::TextKind::Label);
    return qmdsGetText(cube, object, label, text, size) == qmds::StatusOk ? text : "";
}

std::string filledIn(std::string_view text, std::initializer_list<std::string_view> values) {
    std::string result(text);
    std::size_t from = 0;
    for (const std::string_view value : values)
        if (const std::size_t place = result.find("%s", from); place != result.npos) {
            result.replace(place, 2, value);
            // Goes on behind the inserted value, so a "%s" within a server's name is not taken for
            // the next place to fill.
            from = place + value.size();
        }
    return result;
}

// Remote servers are those of the security directory. Where there is none, there are none.
Result<std::vector<Connection>> directoryServers(QmdsClient client) {
    std::uint32_t count = 0;
    std::vector<QmdsServerEntry> entries;
    // The first call, without room for entries, only counts them; the second fills the vector.
    if (qmdsGetQuellmarkServerList(client, nullptr, 0, &count) == qmds::StatusOk) {
        entries.resize(count);
        if (qmdsGetQuellmarkServerList(client, entries.data(), count, &count) != qmds::StatusOk)
            return fail(lastFailure());
    } else if (const Failure failure = lastFailure(); Error(failure.number) != Error::DirectoryUnreadable &&
                                                      Error(failure.number) != Error::DirectoryNoNamespace) {
        return fail(failure);
    }
    std::vector<Connection> servers;
    for (const QmdsServerEntry& entry : entries) {
        Connection server(RemoteType);
        server.name = server[Server] = entry.name;
        // A zero leaves in place what the constructor of Connection has set for the type.
        if (entry.numbers[0] != 0) server[Port] = std::to_string(entry.numbers[0]);
        if (entry.numbers[1] != 0) server[TimeOut] = std::to_string(entry.numbers[1]);
        servers.push_back(std::move(server));
    }
    return servers;
}

}  // namespace

Session::Session(platform::SignOnPrompt prompt) : prompt_(std::move(prompt)) {
    if (qmdsProcessInitialize(Program) == qmds::StatusOk) {
        client_ = qmdsInitial();
        if (client_ != 0) return;
        failure_ = lastFailure().text;
        // The destructor does nothing while client_ is 0, so the library has to be ended here when
        // only the client failed.
        qmdsProcessTerminate(Program);
    } else {
        failure_ = lastFailure().text;
    }
    // An empty failure_ means that the data server runs, so a failure without a text needs one.
    if (failure_.empty()) failure_ = "The data server can't be started.";
}

Session::~Session() {
    if (client_ == 0) return;
    // In the reverse order of the start: first the client, then the library.
    qmdsFinal(client_);
    qmdsProcessTerminate(Program);
}

// The pointer leads to this session's own prompt_, so it is good only as long as the session
// lives. Without a prompt the calls get null.
void* Session::argument() const {
    return prompt_ ? const_cast<platform::SignOnPrompt*>(&prompt_) : nullptr;
}

// ---- Lists

template <class Call>
Result<std::string> Session::list(Call&& call) const {
    // The buffer has the largest size that the calls' 16-bit length can express, 65535 bytes. What
    // comes back is the text up to its first zero.
    if (client_ == 0) return fail(Failure{0, failure_});
    std::string buffer(ListSize, '\0');
    if (call(buffer.data(), ListSize) != qmds::StatusOk) return fail(lastFailure());
    return std::string(buffer.c_str());
}

std::vector<std::string> Session::types() const {
    const auto names = list([&](char* buffer, std::uint16_t size) { return qmdsGetDLLList(client_, buffer, size); });
    auto types = names ? split(*names, '\t') : std::vector<std::string>();
    // The remote type is offered even if the list fails or lacks it, so the result is never empty.
    // If the data server names it, it keeps its place there.
    if (std::ranges::find(types, RemoteType) == types.end()) types.emplace(types.begin(), RemoteType);
    return types;
}

Result<std::vector<Connection>> Session::servers(std::string_view type) const {
    // list makes the same check, but directoryServers doesn't pass through it.
    if (client_ == 0) return fail(Failure{0, failure_});
    if (type == RemoteType) return directoryServers(client_);
    const std::string name(type);
    const std::string names = TRY(list(
        [&](char* buffer, std::uint16_t size) { return qmdsGetServerList(argument(), name.c_str(), buffer, size); }));
    std::vector<Connection> servers;
    for (const std::string& each : split(names, '\t')) {
        Connection server(type);
        server.name = server[Server] = each;
        servers.push_back(std::move(server));
    }
    return servers;
}

Result<std::vector<Connection>> Session::cubes(const Connection& server) const {
    const std::string address = server.address();
    const std::string names = TRY(list([&](char* buffer, std::uint16_t size) {
        return qmdsGetDBMSList(argument(), server.type().c_str(), address.c_str(), buffer, size);
    }));
    std::vector<Connection> cubes;
    for (const std::string& entry : split(names, '\t')) addCubes(server, entry, cubes);
    return cubes;
}

std::string Session::explain(const Connection& cube) const {
    if (client_ == 0) return failure_;
    constexpr std::uint16_t sourceSize = 4097, descriptionSize = 1024;
    std::string source(sourceSize, '\0'), description(descriptionSize, '\0');
    // The same form in which servers list their cubes and which addCubes takes apart:
    // "Sample;Basic" with a database, otherwise the cube's name alone.
    const std::string entry = cube[Database].empty() ? cube[Cube] : cube[Database] + ';' + cube[Cube];
    const auto status = cube.isFile()
                            ? qmdsGetHeader(cube[Cube].c_str(), source.data(), description.data())
                            : qmdsGetDBInfo(argument(), cube.type().c_str(), cube.address().c_str(), entry.c_str(),
                                            source.data(), sourceSize - 1, description.data(), descriptionSize - 1);
    if (status != qmds::StatusOk) return lastFailure().text;
    const std::string shown = qmds::SourceText::withoutSecrets(source.c_str());
    return description.front() == 0 ? shown : std::string(description.c_str()) + '\n' + shown;
}

// ---- Opening

std::uint32_t Session::open(const Connection& cube, unsigned mode, const SignOn& signOn) const {
    std::string source = cube.text();
    // Goes into the request only; the connection and its text() stay as they are.
    if (!cube[Provider].empty()) source = "NoOverrideConnectionString=1;" + source;
    constexpr std::uint8_t grammar = 7;
    platform::StreamWriter request(grammar, 1);
    request.putToken(SourceToken);
    request.putString(source);
    request.putToken(mode);
    // A sign-on is sent only when it is whole: a user without a password, or the reverse, is left
    // out without a failure.
    if (!signOn.user.empty() && !signOn.password.empty()) {
        request.putToken(SignOnToken);
        request.putString(signOn.user);
        request.putString(signOn.password);
    }
    request.close();
    return qmdsOpenEx2(client_, request.bytes().data(), nullptr);
}

Tested Session::test(const Connection& cube, const SignOn& signOn) const {
    if (client_ == 0) return {false, failure_};
    // Incomplete connections are never opened. The text tells apart one with neither server nor
    // cube from one that lacks something else.
    if (!cube.isComplete()) {
        const bool isEmpty = cube[Server].empty() && cube[Cube].empty();
        return {false, std::string(qmds::messageText(isEmpty ? Message::NothingToTest : Message::TestFailed))};
    }
    if (const QmdsConnection opened = open(cube, ToUse, signOn); opened != 0) {
        qmdsClose(opened);
        return {true, std::string(qmds::messageText(Message::TestSucceeded))};
    }
    const Failure failure = lastFailure();
    // The server was reached and merely lacks the cube, so the connection counts as working. For a
    // file, NotFound means that nothing is there, and the test fails.
    if (Error(failure.number) == Error::NotFound && !cube.isFile())
        return {true, filledIn(qmds::messageText(Message::TestFoundNoCube), {cube[Server], cube[Cube]})};
    return {false, std::string(qmds::messageText(Message::TestFailed)) + failure.text};
}

Result<std::vector<std::string>> Session::levels(const Connection& cube) const {
    if (client_ == 0) return fail(Failure{0, failure_});
    const QmdsConnection opened = open(cube, ToRead, {});
    if (opened == 0) return fail(lastFailure());
    // Closes the cube on every way out. A return makes its value first, so lastFailure(opened)
    // still asks an open connection.
    struct Closing {
        QmdsConnection opened;
        ~Closing() { qmdsClose(opened); }
    } closing{opened};

    QmdsCubeInfo info{};
    std::uint16_t count = 0;
    if (qmdsGetInfo(opened, &info) != qmds::StatusOk) return fail(lastFailure(opened));
    std::vector<QmdsId> ids(info.levels + 1u);
    if (qmdsGetLevelList(opened, ids.data(), static_cast<std::uint16_t>(ids.size()), &count) != qmds::StatusOk)
        return fail(lastFailure(opened));
    // Drops the unused places at the end; the min keeps resize from adding ids that were never
    // filled, should count exceed the room.
    ids.resize(std::min<std::size_t>(count, ids.size()));

    constexpr std::uint32_t isHidden = 0x8000;
    std::vector<std::string> names;
    for (const QmdsId id : ids) {
        QmdsLevel level{};
        if (qmdsGetLevel(opened, id, &level) != qmds::StatusOk) return fail(lastFailure(opened));
        // textOf gives an empty text for a label that can't be read, so such a level keeps its
        // place in the list with half a name.
        if ((level.flags & isHidden) == 0) names.push_back(textOf(opened, level.dimension) + "." + textOf(opened, id));
    }
    return names;
}

}  // namespace connections
