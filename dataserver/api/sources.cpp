// What there is to open: types of data sources, servers and databases. And the search patterns of the callers.
#include <cstring>
#include <set>

#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/util/configuration.h"
#include "platform/pattern/pattern.h"
#include "platform/stream/stream.h"
#include "platform/text/text.h"

namespace {

using namespace qmds;
using namespace qmds::api;

constexpr const char* ServerList = "Quellmark Server List";

const char* orEmpty(const char* text) {
    return text == nullptr ? "" : text;
}

// Built-in types are known without a process, too.
const SourceType* findType(const char* source) {
    Process* process = Process::current();
    return process == nullptr ? findBuiltinType(source) : process->drivers.findType(source);
}

// A type can write if its own flags say so or if its update setting is a number other than 0. A
// missing setting counts as "0", and an unknown type can't write.
bool canWriteCubes(const std::string& type) {
    const auto* row = findType(type.c_str());
    return row != nullptr &&
           (row->isUpdatable() || std::atoi(row->setting(Message::UpdateKey).value_or("0").c_str()) != 0);
}

// The remote type and all that the settings offer. Names that don't fit are left out.
template <class Wanted>
QmdsStatus listTypes(Process& process, char* buffer, std::uint16_t size, Wanted&& wanted) {
    // A size of 0 has no room even for the final zero byte, so it is refused like a missing
    // buffer.
    if (buffer == nullptr || size == 0) return process.fail(Error::InvalidArgument);
    const auto settings = iniFile();
    // The remote type is always first and does not depend on the settings. An entry of the same
    // name in the settings is left out below, whatever its case, so it can't appear twice.
    std::vector<std::string> names{"QMDSRemote"};
    for (auto& key : settings.keys(ServerList))
        if (settings.number(ServerList, key) != 0 && !platform::equalIgnoringCase(key, names.front()))
            names.push_back(std::move(key));
    std::string list;
    for (const auto& name : names) {
        // The tab belongs to the item, so it is counted with it. Because it depends on the list
        // and not on the position, a first name that is left out leaves no tab at the start.
        const std::string item = (list.empty() ? "" : "\t") + name;
        // Less than, not equal, keeps a byte for the final zero. With size 14, "QMDSRemote" takes
        // 10 and a tab with two letters makes 13, which fits; three letters would make 14 and are
        // left out. A shorter name after it may still be taken.
        if (wanted(name) && list.size() + item.size() < size) list += item;
    }
    std::strcpy(buffer, list.c_str());
    return StatusOk;
}

// Hands a question about servers and databases to the driver of the named type.
template <class... Parameters, class... Arguments>
QmdsStatus askType(Operation operation, QmdsStatus (*QmdsDriverOps::*driverOperation)(void*, void*, Parameters...),
                   void* argument, const char* type, Arguments... arguments) {
    return callProcess(
        operation, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            // A null type is looked up as an empty name, while the driver further down gets the
            // pointer as the caller gave it.
            const auto driver = process.drivers.load(orEmpty(type));
            if (!driver) return process.fail(driver.error());
            const auto function = (*driver)->query.*driverOperation;
            // Drivers may leave an entry of the table empty. The caller then gets
            // StatusNotSupported and can tell this from a question that failed, though an error is
            // recorded as well.
            if (function == nullptr) {
                process.fail(Error::NotSupported);
                return StatusNotSupported;
            }
            const auto status = function((*driver)->context, argument, type, arguments...);
            // Every status other than OK becomes a failure of the process, with the details taken
            // from the driver.
            return status == StatusOk ? status : process.fail(CallFailure::of(**driver));
        },
        type, arguments...);
}

// One entry of an open dialog: a kind of file, or a server.
void putEntry(platform::StreamWriter& stream, const SourceType& type) {
    constexpr unsigned fileKind = 4, serverKind = 5, offered = 9;
    const bool isServer = (type.flags & SourceIsServer) != 0;
    const std::string label(messageText(type.message));
    stream.putToken(isServer ? serverKind : fileKind);
    if (!isServer) stream.putToken(offered);
    stream.putString(label);
    stream.putSigned(type.id);
    stream.putString(type.name);
    stream.putString(isServer ? label : label + (type.id == SourceLocal ? "|*.mdc" : "|*.cub"));
}

}  // namespace

extern "C" {

// An empty source means the local type, the same rule as in qmdsIsLocalMDC. An unknown source
// gives SourceNone, not an error.
std::uint16_t qmdsGetDBType(const char* source) {
    if (source == nullptr || *source == 0) return SourceLocal;
    const auto* type = findType(source);
    return type == nullptr ? std::uint16_t{SourceNone} : type->id;
}

std::uint8_t qmdsIsLocalMDC(const char* source) {
    if (source == nullptr || *source == 0) return 1;
    const auto* type = findType(source);
    return type != nullptr && type->isLocalFile();
}

// The source decides if there is one, and the type number is then ignored: it needs a semicolon as
// well as a relational type. The number counts only when source is null.
std::uint8_t iqmdsIs_In_Db(std::uint16_t type, const char* source) {
    if (source != nullptr) return std::strchr(source, ';') != nullptr && isRelational(source);
    constexpr std::uint16_t relational[] = {1, 2, 10, 8, 11, 0};
    return std::find(std::begin(relational), std::end(relational), type) != std::end(relational);
}

// Gives the number that stands beside the type in the server list; listTypes offers the types
// where it is not 0.
std::int32_t iqmdsTypeGetLibrary(const char* type) {
    return static_cast<std::int32_t>(iniFile().number(ServerList, orEmpty(type)));
}

QmdsStatus qmdsGetDLLList(QmdsClient client, char* buffer, std::uint16_t size) {
    return callProcess(
        Operation::GetDLLList, QmdsStatus{StatusFailed},
        [&](Process& process) { return listTypes(process, buffer, size, [](const std::string&) { return true; }); },
        client);
}

// The same list as above without the types that can't write. This holds for the remote type too,
// so the list can be empty and the call still succeeds.
QmdsStatus qmdsGetUpdateDLLList(void*, QmdsClient client, char* buffer, std::uint16_t size) {
    return callProcess(
        Operation::GetUpdateDLLList, QmdsStatus{StatusFailed},
        [&](Process& process) { return listTypes(process, buffer, size, canWriteCubes); }, client);
}

QmdsStatus qmdsGetServerList(void* argument, const char* type, char* buffer, std::uint16_t size) {
    return askType(Operation::GetServerList, &QmdsDriverOps::GetServerList, argument, type, buffer, size);
}

QmdsStatus qmdsGetDBMSList(void* argument, const char* type, const char* server, char* buffer, std::uint16_t size) {
    return askType(Operation::GetDBMSList, &QmdsDriverOps::GetDBMSList, argument, type, server, buffer, size);
}

QmdsStatus qmdsGetDBMSListEx(void* argument, const char* type, const char* server, const char* filter,
                             std::uint8_t** answer) {
    return askType(Operation::GetDBMSListEx, &QmdsDriverOps::GetDBMSListEx, argument, type, server, filter, answer);
}

QmdsStatus qmdsGetDBInfo(void* argument, const char* type, const char* server, const char* entry, char* source,
                         std::uint16_t sourceSize, char* description, std::uint16_t descriptionSize) {
    return askType(Operation::GetDBInfo, &QmdsDriverOps::GetDBInfo, argument, type, server, entry, source, sourceSize,
                   description, descriptionSize);
}

QmdsStatus qmdsGetFileTypes(const char* wanted, std::uint8_t** block) {
    return callProcess(
        Operation::GetFileTypes, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            if (block == nullptr) return process.fail(Error::InvalidArgument);
            constexpr std::uint8_t grammar = 9;
            constexpr unsigned groupBegins = 0, groupEnds = 1;
            platform::StreamWriter stream(grammar, 1);
            stream.putToken(groupBegins);
            std::set<std::uint16_t> listed;  // types with one description are one entry
            for (const auto& type : builtinTypes()) {
                // Several built-in names can share the id of the local type; only the one that is
                // a local file gets an entry.
                const bool isOtherNameOfLocal = type.id == SourceLocal && !type.isLocalFile();
                if ((type.flags & SourceHasFileType) == 0 || type.message == 0 || isOtherNameOfLocal) continue;
                if (wanted != nullptr && !platform::equalIgnoringCase(type.name, wanted)) continue;
                // Opening the library is only a test whether the type is installed; the handle is
                // dropped at once.
                if (listed.contains(type.message) || !platform::Library::open(type.libraryName())) continue;
                // Noted only after the library was found, so a type that is not installed can't
                // hide another one with the same description.
                listed.insert(type.message);
                putEntry(stream, type);
            }
            // If nothing matched, the block is still complete, just with no entries between the
            // two group tokens.
            stream.putToken(groupEnds);
            stream.close();
            *block = stream.release();
            return StatusOk;
        },
        wanted);
}

// The context belongs to the driver and is only lent. The result is null both without a process
// and for an unknown connection, and driverNumber is then left as it was.
void* qmdsGetServerContext(QmdsConnection number, QmdsConnection* driverNumber) {
    Process* process = Process::current();
    const auto* connection = process == nullptr ? nullptr : process->connection(number);
    if (connection == nullptr) return nullptr;
    if (driverNumber != nullptr) *driverNumber = connection->driverNumber;
    return connection->driver->context;
}

// A compiled pattern is one digit for its options and the pattern's text: the compiled form itself is cached below.

std::uint16_t qmdsCompileRegExpEx(const char* pattern, char* compiled, std::uint16_t size, std::uint16_t* needed,
                                  std::uint32_t options) {
    constexpr std::uint32_t allOptions = 15;
    // Two more than the text: one character for the options in front and the zero byte at the end.
    // The pattern "ab*" needs 5.
    const std::size_t length = std::strlen(orEmpty(pattern)) + 2;
    if (pattern == nullptr || options > allOptions || length > UINT16_MAX)
        return static_cast<std::uint16_t>(Error::InvalidArgument);
    // Tried out here so that a wrong pattern is reported now and not at the first use; the result
    // itself is dropped.
    if (!platform::Pattern::compile(pattern, options)) return static_cast<std::uint16_t>(Error::PatternWrong);
    // Told before the buffer is checked. A caller can pass a null buffer, read the size from here
    // and call again, and must expect BufferTooSmall from that first call.
    if (needed != nullptr) *needed = static_cast<std::uint16_t>(length);
    if (compiled == nullptr || length > size) return static_cast<std::uint16_t>(Error::BufferTooSmall);
    *compiled = static_cast<char>('A' + options);
    std::strcpy(compiled + 1, pattern);
    return StatusOk;
}

std::uint16_t qmdsEvaluateRegExp(const char* text, const char* compiled, std::uint8_t* match) {
    // The first character must be at least 'A', which turns away an empty text and keeps the
    // subtraction below from going negative.
    if (text == nullptr || compiled == nullptr || *compiled < 'A' || match == nullptr)
        return static_cast<std::uint16_t>(Error::InvalidArgument);
    // Takes the options back out of the first character. Options 5 were stored as 'F', and 'F'
    // minus 'A' is 5 again; the pattern's own text starts right after it.
    const auto pattern = platform::Pattern::compile(compiled + 1, static_cast<std::uint32_t>(*compiled - 'A'));
    if (!pattern) return static_cast<std::uint16_t>(Error::PatternWrong);
    *match = pattern->matches(text);
    return StatusOk;
}

// The two calls above return plain error numbers without recording anything in a process, so the
// text is looked up by number alone.
QmdsStatus qmdsExplainRegExpError(std::uint16_t error, char* buffer, std::uint16_t size) {
    if (buffer == nullptr || size == 0) return StatusFailed;
    qmdsGetMessage(error, buffer, size);
    return StatusOk;
}

}  // extern "C"
