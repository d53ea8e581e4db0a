// The exported operations that begin and end the life of a cube file: Create, Alter, Drop and LockCube.
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <string>
#include <string_view>

#include "dataserver/cubestore/storageerror.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/session/cubes.h"
#include "dataserver/util/sourcetype.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

constexpr int MostFiles = 32;
constexpr int ServerFields = 3;  // that the name of a cube in a database has at least

std::string textOf(const char* text) {
    return text ? text : "";
}

bool isLocalFile(const std::string& source) {
    const qmds::SourceType* type = qmds::findBuiltinType(source);
    return Source::of(source).type.empty() || (type && type->isLocalFile());
}

// A name of a cube in a database says type, database and cube.
Result<> checkServerName(const std::string& source) {
    int fields = 0;
    bool empty = true;
    for (const char character : source + ";") {
        if (character == ';' && !empty) ++fields;
        empty = character == ';';
    }
    return fields >= ServerFields ? Result<>() : fail(Error::SourceIncomplete, Location::General);
}

// Cuts ";MultiFile=n" out of a cube's name and gives n, from 1 to 32.
int takeFileCount(std::string& source) {
    constexpr std::string_view Option = ";MultiFile";
    const std::size_t start = source.find(Option);
    if (start == std::string::npos) return 1;
    const std::size_t equals = source.find('=', start);
    if (equals == std::string::npos) return 1;
    int files = MostFiles;  // as many as there are when the number is too large to be read
    const char* end = source.data() + source.size();
    const auto [rest, error] = std::from_chars(source.data() + equals + 1, end, files);
    if (rest == source.data() + equals + 1) return 1;
    if (error != std::errc()) files = MostFiles;
    source.erase(start, static_cast<std::size_t>(rest - source.data()) - start);
    return std::clamp(files, 1, MostFiles);
}

// The connection that `open` makes, ready to be built in; 0 when something fails.
template <class Open>
QmdsConnection openForBuild(void* driver, const char* workFolder, std::uint32_t flags, const Open& open) {
    QmdsConnection connection = 0;
    driverOperation(driver, Location::General, [&](DriverContext& context) -> Result<> {
        if (!context.cubes.empty()) return fail(Error::CubeStillOpen, Location::General);
        auto cube = TRY(open(context));
        MainRecord& main = cube->main;
        main.format = (main.format & Format::HasStatus) | flags | Format::Always;
        context.workFolder = textOf(workFolder);
        context.clearError();
        connection = cube->number;
        return {};
    });
    return connection;
}

// A cube in a database has a small file beside the others that leads to it.
Result<> checkHeader(void* driver, const std::string& path, const std::string& source) {
    if (::access(path.c_str(), F_OK) != 0) {
        if (qmdsmvCreateHeader(driver, path.c_str(), source.c_str(), "") == qmds::StatusOk) return {};
        return tl::unexpected(static_cast<DriverContext*>(driver)->error);
    }
    return ::access(path.c_str(), W_OK) == 0 ? Result<>() : fail(Error::NotVisible, Location::General);
}

// The cube to lock or unlock. One that doesn't exist yet is made, locked.
Result<CubeConnection*> openToLock(DriverContext& context, const Login& login, const std::string& path, bool lock,
                                   bool& made) {
    auto cube = openCube(context, login, {.mode = CubeMode::Update});
    if (cube) return cube;
    const bool isThere = ::access(path.c_str(), F_OK) == 0;
    if (isLocalFile(login.source)) {
        // Somebody has it, unless it is no cube or can't be read at all.
        const Error number = cube.error().number;
        if (isThere && number == Error::DriverFailed && cube.error().detail != cubestore::InUse) return cube;
        if (isThere) return fail(Error::CubeLocked, Location::General, 0, path);
        if (!lock) return fail(Error::NothingToUnlock, Location::General);
    } else if (!lock || cube.error().number != Error::NotFound || cube.error().location != Location::Header) {
        return cube;
    }
    made = true;
    return createCube(context, login, 1, true);
}

bool isLocked(const CubeConnection& cube) {
    return (cube.main.content & Content::BeingUpdated) != 0;
}
void setLock(CubeConnection& cube, bool lock) {
    cube.main.content =
        (cube.main.content & ~std::uint32_t{Content::BeingUpdated}) | (lock ? Content::BeingUpdated : 0u);
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

QmdsConnection qmdsmvCreate(void* driver, void*, QmdsClient client, const char* source, const char* workFolder,
                            std::uint32_t flags, const char* user, const char* password) {
    return openForBuild(driver, workFolder, flags, [&](DriverContext& context) -> Result<CubeConnection*> {
        Login login{client, textOf(source), textOf(user), textOf(password)};
        const int files = takeFileCount(login.source);
        if (files > 1 && !Source::of(login.source).type.empty()) {
            const qmds::SourceType* type = qmds::findBuiltinType(login.source);
            if (!type) return fail(Error::SourceIncomplete, Location::CreateCube);
            if (!(type->flags & qmds::SourceSplitsFiles)) return fail(Error::SingleFileOnly, Location::CreateCube);
        }
        if (!isLocalFile(login.source)) TRY(checkServerName(login.source));
        return createCube(context, login, static_cast<std::uint16_t>(files));
    });
}

QmdsConnection qmdsmvAlter(void* driver, void*, QmdsClient client, const char* source, const char* workFolder,
                           std::uint32_t flags, const char* user, const char* password, const char*, const char*,
                           const char*) {
    return openForBuild(driver, workFolder, flags, [&](DriverContext& context) {
        return openCube(context, {client, textOf(source), textOf(user), textOf(password)}, {.mode = CubeMode::Update});
    });
}

QmdsStatus qmdsmvDrop(void* driver, QmdsClient client, const char* source, const char* user, const char* password,
                      const char*, const char*, const char*) {
    return failedIfNotFound(
        driverOperation(driver, Location::General, [&](DriverContext& context) -> Result<qmds::Status> {
            const Login login{client, textOf(source), textOf(user), textOf(password)};
            // A cube that has lost a partition file can still be removed.
            auto cube = openCube(context, login, {.onlyCheck = true});
            if (!cube && removeRemains(context, login)) return qmds::StatusOk;
            if (!cube) return failed(cube);
            TRY(destroyCube(**cube));
            return qmds::StatusOk;
        }));
}

QmdsStatus qmdsmvLockCube(void* driver, QmdsClient client, const char* path, const char* source, const char* user,
                          const char* password, const char*, QmdsConnection connection, std::uint8_t lock,
                          std::uint8_t* previous) {
    bool before = false;
    const auto change = [&](CubeConnection& cube) {
        before = isLocked(cube);
        setLock(cube, lock != 0);
    };
    // In an open cube the next commit writes it.
    if (connection != 0) {
        const QmdsStatus status = update(driver, connection, Location::General, [&](CubeConnection& cube) -> Result<> {
            change(cube);
            return {};
        });
        if (status == qmds::StatusOk && previous) *previous = before;
        return status;
    }
    return driverOperation(driver, Location::General, [&](DriverContext& context) -> Result<> {
        const Login login{client, textOf(source), textOf(user), textOf(password)};
        if (!isLocalFile(login.source)) TRY(checkServerName(login.source));
        if (!context.cubes.empty()) return fail(Error::CubeStillOpen, Location::General);
        bool made = false;
        auto cube = TRY(openToLock(context, login, textOf(path), lock != 0, made));
        auto done = isLocalFile(login.source) ? Result<>() : checkHeader(driver, textOf(path), login.source);
        if (done && !made) {
            change(*cube);
            if (before != (lock != 0)) done = commitStorage(*cube);
        }
        const auto closed = closeCube(*cube);
        if (!done) return done;
        if (!closed) return closed;
        if (previous) *previous = before;
        return {};
    });
}

}  // extern "C"
