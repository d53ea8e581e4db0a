// The exported operations that start and end the driver, open, describe and close cubes, and tell of errors.
#include <algorithm>
#include <cstring>

#include "dataserver/local/build/buildcommit.h"
#include "dataserver/local/build/dynamiccube.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/session/cubes.h"

// Puts a C interface in front of the local cube code: exported functions take raw pointers and
// numbers, and most run a lambda through driverOperation or operation on a DriverContext or one of
// its cubes. qmdsmvInitial makes the context that the later calls are given, and qmdsmvFinal ends
// it with whatever is still open. A cube is known to callers by its number, and an open that fails
// answers 0. The context keeps one error for all its cubes, which an open clears first and
// qmdsmvGetError and qmdsmvExplain turn into a number or a text.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

constexpr std::uint32_t ApiVersion[4] = {1, 0, 8014, 0};
constexpr QmdsStatus NoDriver = static_cast<QmdsStatus>(Error::BadConnection);

// An operation that answers with a connection: 0 when it fails.
template <class Body>
QmdsConnection opening(void* driver, Body&& body) {
    // Set only once body has succeeded, since TRY leaves the lambda before the assignment; a
    // failed open therefore still answers 0.
    QmdsConnection connection = 0;
    driverOperation(driver, Location::OpenCube, [&](DriverContext& context) -> Result<> {
        context.clearError();
        auto cube = TRY(body(context));
        connection = cube->number;
        return {};
    });
    return connection;
}

// Null pointers become empty texts, so openCube needn't test for them. An empty password that
// isn't null still counts as given.
Login loginOf(QmdsClient client, const char* source, const char* user, const char* password) {
    // A name without its password signs nobody on.
    const bool both = user && password;
    return {client, source ? source : "", both ? user : "", both ? password : ""};
}

// Ends cubes without committing them.
void closeCubes(DriverContext& context, const auto& fits) {
    // Numbers are gathered first because closeCube erases from context.cubes, which would break a
    // loop over that list.
    std::vector<std::uint16_t> closing;
    for (const auto& cube : context.cubes)
        if (fits(*cube)) closing.push_back(cube->number);
    for (const std::uint16_t number : closing) {
        // Members go with their virtual cube.
        CubeConnection* const cube = context.find(number);
        // closeCube returns before its own erase when a file won't close. The entry is dropped
        // here all the same, so no cube that fits stays in the list.
        if (cube && !closeCube(*cube))
            std::erase_if(context.cubes, [&](const auto& open) { return open->number == number; });
    }
}

template <std::size_t Size>
void copyText(char (&field)[Size], const std::string& text) {
    // string::copy writes no end mark. Zeroing the field and copying at most Size - 1 characters
    // leaves one: a field of 8 holds up to 7 characters, and longer text is cut.
    std::memset(field, 0, Size);
    text.copy(field, Size - 1);
}

// What the driver's last error says to users.
std::string messageOf(const DriverFailure& error, CubeConnection* cube) {
    const bool isOwnText = error.location == Location::OwnText || error.number == Error::DriverFailed;
    if (isOwnText && !error.text.empty()) return error.text;
    std::string message(qmds::messageText(error.number));
    // The error's text takes the place of the first '@': "No file @" with "a.mdc" gives "No file
    // a.mdc". A message without '@' gets it in brackets at the end.
    if (const auto place = message.find('@'); place != message.npos)
        message.replace(place, 1, error.text);
    else if (!error.text.empty())
        message += " (" + error.text + ")";
    // For an object, detail is its id. The cube's label for it is shown if there is one;
    // otherwise, or when no cube was found, id 12 appears as "(#12)".
    if (error.location != Location::Object) return message;
    if (cube)
        if (const auto label = cube->texts.get(error.detail, TextKind::Label)) return message + " (" + *label + ")";
    return message + " (#" + std::to_string(error.detail) + ")";
}

// Where it happened; empty when the message says it all.
std::string_view placeOf(const DriverFailure& error) {
    const bool isTold = error.location == Location::OwnText || error.location == Location::Object ||
                        (error.number == Error::DriverFailed && !error.text.empty());
    return isTold ? std::string_view() : qmds::messageText(error.location);
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

// ---- The driver

void* qmdsmvInitial(const char*) {
    // Running out of memory gives null instead of an exception in a C caller. qmdsmvGetError and
    // qmdsmvExplain have answers for a null driver.
    return new (std::nothrow) DriverContext;
}

QmdsStatus qmdsmvFinal(void* driver) {
    if (auto* context = static_cast<DriverContext*>(driver)) {
        // Cubes must close before the context is deleted, because closeCube still works on the
        // context's list.
        closeCubes(*context, [](const CubeConnection&) { return true; });
        delete context;
    }
    return qmds::StatusOk;
}

QmdsStatus qmdsmvTerminateClient(void* driver, QmdsClient client) {
    if (driver)
        closeCubes(*static_cast<DriverContext*>(driver),
                   [client](const CubeConnection& cube) { return cube.file && cube.file.session()->client == client; });
    return qmds::StatusOk;
}

// The new value replaces the earlier options as a whole. Opening a cube consults them, so what
// should count there must be set before.
QmdsStatus qmdsmvSetOptions(void* driver, void*, std::uint32_t options) {
    return driverOperation(driver, Location::General, [options](DriverContext& context) -> Result<> {
        context.options = options;
        return {};
    });
}

QmdsStatus qmdsmvGetDriverAPIVersion(void*, std::uint32_t* version) {
    if (!version) return qmds::StatusFailed;
    // The caller must provide room for four 32-bit numbers.
    std::copy(std::begin(ApiVersion), std::end(ApiVersion), version);
    return qmds::StatusOk;
}

// ---- Opening and closing

QmdsConnection qmdsmvOpen(void* driver, void*, QmdsClient client, const char* source, const char* user,
                          const char* password, const char*, const char*, const char*, char*, char*,
                          std::uint32_t cacheKilobytes) {
    return opening(driver, [&](DriverContext& context) {
        // The cache size counts only while the context has no other cube open, since the cache is
        // in use after that; 0 takes the size from the settings.
        return openCube(context, loginOf(client, source, user, password), {.cacheKilobytes = cacheKilobytes});
    });
}

QmdsConnection qmdsmvCheckMDCStatus(void* driver, QmdsClient client, void*, const char* source, const char* user,
                                    const char* password) {
    return opening(driver, [&](DriverContext& context) {
        // A check reads the main file and the tables but leaves out partition files, cache
        // settings and the members of a virtual cube. The cube still joins the context's list and
        // has to be closed like another.
        return openCube(context, loginOf(client, source, user, password), {.onlyCheck = true});
    });
}

QmdsStatus qmdsmvClose(void* driver, QmdsConnection connection) {
    return failedIfNotFound(operation(driver, connection, Location::CloseCube, [](CubeConnection& cube) -> Result<> {
        if (cube.isStored()) {
            // When this fails the cube stays open, to be committed again or rolled back.
            TRY(commitBuild(cube));
            (void)removeSurplusFiles(cube);  // all is stored: a cube with a file too many is whole
        }
        // Saving comes before closeCube, which destroys the cube, and a failed save leaves it
        // open.
        if (cube.isDynamic()) TRY(saveDynamicCube(cube));
        return closeCube(cube);
    }));
}

// ---- What a cube is

QmdsStatus qmdsmvGetInfo(void* driver, QmdsConnection connection, QmdsCubeInfo* info) {
    return operation(driver, connection, Location::SelectCube, [info](CubeConnection& cube) -> Result<> {
        if (!info) return fail(Error::InvalidArgument, Location::SelectCube);
        if (cube.file) {
            copyText(info->path, cube.file.session()->path);
            copyText(info->type, cube.file.session()->typeName);
        }
        copyText(info->user, cube.user);
        copyText(info->userClass, cube.userClass);
        // Copies bytes as they lie, so QmdsCubeInfo from one onward must match the start of
        // MainRecord in layout. A change to either needs the same change in the other.
        std::memcpy(&info->one, &cube.main, sizeof *info - offsetof(QmdsCubeInfo, one));
        // Whoever may update the cube keeps the stored counts, hidden entries included.
        if (cube.isUpdatable()) return {};

        // Readers get only what they may see.
        const auto visible = [](const auto& entry) { return entry.visible; };
        info->dimensions = static_cast<std::uint16_t>(std::ranges::count_if(cube.dimensions, visible));
        info->measures = static_cast<std::uint16_t>(std::ranges::count_if(cube.measures, visible));
        if (std::ranges::any_of(cube.measures, [](const auto& entry) {
                return entry.visible && (entry.flags & qmds::FlagMeasure) != 0;
            }))
            info->content = info->content | qmds::FlagMeasure;
        return {};
    });
}

QmdsStatus qmdsmvGetPartitionInfo(void* driver, QmdsConnection connection, std::uint16_t partition,
                                  std::uint16_t* level, QmdsId* headCategory, std::uint32_t* rows) {
    return operation(driver, connection, Location::Partition, [&](CubeConnection& cube) -> Result<qmds::Status> {
        // Partitions count from 0: with three of them, 0 to 2 are answered and 3 gives
        // StatusNotFound. Null out pointers are skipped.
        if (partition >= cube.partitions.size()) return qmds::StatusNotFound;
        const auto& found = cube.partitions[partition];
        if (level) *level = found.level;
        if (headCategory) *headCategory = found.head;
        if (rows) *rows = found.rows;
        return qmds::StatusOk;
    });
}

// ---- Callbacks

QmdsStatus qmdsmvRegisterCallback(void* driver, QmdsConnection connection, QmdsCallback callback) {
    return operation(driver, connection, Location::General, [callback](CubeConnection& cube) -> Result<> {
        cube.callbacks.push_back(callback);
        return {};
    });
}

QmdsStatus qmdsmvDeregisterCallback(void* driver, QmdsConnection connection) {
    return operation(driver, connection, Location::General, [](CubeConnection& cube) -> Result<qmds::Status> {
        if (cube.callbacks.empty()) return qmds::StatusFailed;
        // Takes off the callback registered last, so callers have to deregister in reverse order.
        cube.callbacks.pop_back();
        return qmds::StatusOk;
    });
}

// ---- Errors

std::uint32_t qmdsmvGetError(void* driver, QmdsConnection) {
    // The connection isn't looked at: the error belongs to the driver, whichever cube it came
    // from.
    if (!driver) return NoDriver;
    const DriverFailure& error = static_cast<DriverContext*>(driver)->error;
    // A storage library's own number says more.
    if (error.number == Error::DriverFailed && error.detail != 0) return error.detail;
    return static_cast<std::uint32_t>(error.number);
}

QmdsStatus qmdsmvExplain(void* driver, QmdsConnection connection, char* buffer, std::uint16_t size) {
    if (!buffer || size == 0) return qmds::StatusOk;
    std::string text = "Could not start QMDS service";
    if (const auto* context = static_cast<DriverContext*>(driver)) {
        constexpr std::size_t leastRoom = 9;  // for the place to say something
        text = messageOf(context->error, context->find(connection));
        const auto place = placeOf(context->error);
        // With size 40, a text of 25 characters gets its place, as 25 + 1 + 9 is 35; one of 31
        // would need 41 and goes without.
        if (!place.empty() && text.size() + 1 + leastRoom <= size) text.append(1, ' ').append(place);
    }
    // copy returns how many characters it wrote, at most size - 1, so the closing zero lands
    // inside the buffer even when the text is cut.
    buffer[text.copy(buffer, size - 1u)] = 0;
    return qmds::StatusOk;
}

// ---- Questions that a driver for files has no more to say about

QmdsStatus qmdsmvFlushQueries(void*, QmdsConnection) {
    return qmds::StatusOk;
}

QmdsStatus qmdsmvIsCustomSubsetSupported(void*, QmdsConnection, std::uint8_t* answer) {
    if (answer) *answer = 1;
    return qmds::StatusOk;
}

void qmdsmvSetExternalSecurity(void*, void*) {}

QmdsStatus qmdsmvGetDLLList(void*, void*, char*, std::uint16_t) {
    return qmds::StatusFailed;
}

// Answers OK without touching the buffer, as do the two functions after it, so a caller finds
// there what it put in itself.
QmdsStatus qmdsmvGetServerList(void*, void*, const char*, char*, std::uint16_t) {
    return qmds::StatusOk;
}

QmdsStatus qmdsmvGetDBMSList(void*, void*, const char*, const char*, char*, std::uint16_t) {
    return qmds::StatusOk;
}

QmdsStatus qmdsmvGetDBInfo(void*, void*, const char*, const char*, const char*, char*, std::uint16_t, char*,
                           std::uint16_t) {
    return qmds::StatusOk;
}
}
