// Cubes as files: made, reopened for changes, removed, locked, packed, and the headers that tell what a file stands
// for.
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <sstream>

#include "dataserver/api/call.h"
#include "dataserver/api/opening.h"
#include "dataserver/api/qmds.h"
#include "dataserver/api/secured/cubepassword.h"
#include "dataserver/util/configuration.h"
#include "dataserver/util/value.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace {

using namespace qmds;
using namespace qmds::api;
using platform::fail;
using platform::Result;

// A std::string or string_view must not be built from null, so optional texts pass through here
// first. After that a missing path or name and an empty one are treated alike.
const char* orEmpty(const char* text) {
    return text == nullptr ? "" : text;
}

// Asks the default driver, which works on cube files by their path.
template <class Status, class... Parameters, class... Arguments>
QmdsStatus askDefault(Process& process, Status (*QmdsDriverUpdateOps::*operation)(void*, Parameters...),
                      Arguments... arguments) {
    // The default driver serves here because these operations get a path and not a data source
    // from which a driver could be chosen.
    auto* driver = process.drivers.defaultDriver();
    // The update table is used only after this check. No default driver and a default driver that
    // can't write cubes give the caller the same error.
    if (driver == nullptr || !driver->writesCubes) return process.fail(Error::RemoteOnly);
    // The operation points to a table entry that is itself a function pointer, so one template
    // serves entries with different parameters. The driver's own context goes first, then the
    // arguments unchanged.
    const QmdsStatus status = (driver->update.*operation)(driver->context, arguments...);
    // "Not there" and "not for this kind of file" are answers, no failures.
    if (status == StatusOk || status == StatusNotFound) return status;
    // The driver's error is recorded for both outcomes, but the result of fail is not used:
    // StatusNotSupported has to reach the caller as it is, while other codes become StatusFailed.
    process.fail(CallFailure::of(*driver));
    return status == StatusNotSupported ? status : QmdsStatus{StatusFailed};
}

// Runs one driver operation as a complete API call. The same arguments go to the driver and to
// callProcess, so this suits operations whose arguments need no check or conversion first; the
// others call callProcess and askDefault themselves.
template <class... Parameters, class... Arguments>
QmdsStatus workOnFile(Operation operation, QmdsStatus (*QmdsDriverUpdateOps::*driverOperation)(void*, Parameters...),
                      Arguments... arguments) {
    return callProcess(
        operation, QmdsStatus{StatusFailed},
        [&](Process& process) { return askDefault(process, driverOperation, arguments...); }, arguments...);
}

// Cubes named in the file of the setting "Average Allocation Map" share out values by averages; all others in detail.
Result<std::uint32_t, Error> withAllocation(std::uint32_t flags, std::string_view cubeName) {
    // Without a name there is nothing to look up, and the caller's flags stay as they are,
    // CreateAverageAllocation included. For a named cube that bit is cleared first, so the map
    // alone decides: a caller who sets it for a cube that is not listed gets it back cleared.
    if (cubeName.empty()) return flags;
    flags &= ~std::uint32_t{CreateAverageAllocation};
    const auto path = iniFile().get(DataServerSection, "Average Allocation Map");
    if (!path || path->empty()) return flags;
    // A map that is not configured is normal and means allocation in detail. One that is
    // configured but can't be read stops the call, because the cube would otherwise silently get
    // the wrong kind of allocation.
    const auto map = platform::readFile(*path);
    if (!map) return fail(Error::MapFileMissing);
    std::istringstream lines(*map);
    for (std::string line; std::getline(lines, line);) {
        // Cuts blanks and the carriage return of files with CRLF line ends. For a line of blanks
        // only, find_last_not_of gives npos, and npos + 1 wraps to 0, so the whole line goes.
        // Leading blanks stay, so an indented name does not match.
        line.erase(line.find_last_not_of(" \t\r") + 1);
        if (platform::equalIgnoringCase(line, cubeName)) return flags | CreateAverageAllocation;
    }
    return flags;
}

// Hands the client's options to the driver before it opens or creates a cube for that client. The
// driver entry is optional, and an unknown client counts as one with options 0.
void setOptions(Process& process, Driver& driver, QmdsClient id, void* argument) {
    const auto* client = process.client(id);
    if (driver.query.SetOptions != nullptr)
        driver.query.SetOptions(driver.context, argument, client == nullptr ? 0 : client->options);
}

// The connection that a driver has just opened for update; always number 1.
Connection& addExclusive(Process& process, Driver& driver, QmdsClient client, QmdsConnection number,
                         std::string source) {
    auto connection = std::make_unique<Connection>(process, driver, number);
    connection->client = client;
    connection->exclusive = true;
    connection->sourceId = SourceLocal;
    connection->source = std::move(source);
    // The process owns the connection from here on. The reference is good until process.close is
    // called for it.
    return process.add(std::move(connection));
}

// A driver that writes cubes, for the data source that a cube file stands for.
struct WritableCube {
    Header header;
    // Not owned; it comes from the process's drivers.
    Driver* driver;
};
// Callers choose the errors for a header that can't be read and a driver that can't be loaded, and
// these replace the original ones. A driver that can't write cubes gives NotSupported in either
// case, which qmdsGetMDCStatus relies on to tell it apart.
Result<WritableCube, Error> findWritable(Process& process, const char* path, Error noHeader, Error noDriver) {
    const auto header = readHeader(process, orEmpty(path));
    if (!header) return fail(noHeader);
    const auto driver = process.drivers.load(header->source);
    if (!driver) return fail(noDriver);
    if (!(*driver)->writesCubes) return fail(Error::NotSupported);
    return WritableCube{*header, *driver};
}

// The source is held here, while name and security only point to the caller's texts and may be
// null.
struct CubeTexts {
    std::string source;
    const char* name;
    const char* security;
};

// Stores the texts on the cube's own object, number 1, and stops at the first one the driver
// refuses. Texts written before that are not taken back here; qmdsCreate discards the whole cube
// instead.
QmdsStatus writeTexts(Connection& connection, const CubeTexts& texts) {
    constexpr QmdsId cubeItself = 1;
    const std::pair<TextKind, const char*> all[] = {{TextKind::Database, texts.source.c_str()},
                                                    {TextKind::Label, texts.name},
                                                    {TextKind::Security, texts.security}};
    for (const auto& [kind, text] : all) {
        // An absent text is left out and is no failure.
        if (text == nullptr || *text == 0) continue;
        const auto status =
            connection.forward(&QmdsDriverUpdateOps::InsertText, static_cast<std::uint16_t>(ObjectKind::Application),
                               cubeItself, static_cast<std::uint16_t>(kind), text);
        if (status != StatusOk) return status;
    }
    return StatusOk;
}

// A cube that was begun and can't be finished: nothing of it stays.
void discard(Process& process, Connection& connection, QmdsClient client, const char* path) {
    // The order matters: the update is rolled back while the connection still exists, then the
    // connection is closed, and only then is the cube dropped by its source.
    auto& driver = *connection.driver;
    // A copy, because the connection and its source are gone after process.close, while Drop still
    // needs the text.
    const std::string source = connection.source;
    connection.forward(&QmdsDriverUpdateOps::Rollback);
    process.close(connection);
    // If the driver can't drop the cube, the file at the path is removed directly.
    if (driver.update.Drop(driver.context, client, source.c_str(), nullptr, nullptr, nullptr, nullptr, nullptr) !=
        StatusOk)
        unlink(path);
}

// Who may not open a cube may not remove it either.
Result<void, CallFailure> checkPasswordOf(Process& process, const WritableCube& cube, QmdsClient client,
                                          const char* user, const char* password) {
    // Opens the cube through CheckMDCStatus, checks the password on that connection and closes it
    // again. A result of 0 means that the driver did not open it, so there is nothing to close.
    auto& driver = *cube.driver;
    const auto number =
        driver.update.CheckMDCStatus(driver.context, client, nullptr, cube.header.source.c_str(), user, password);
    if (number == 0) return fail(CallFailure::of(driver));
    // A local object that is not added to the process, so the number the driver opened has to be
    // closed by hand below, whether the password was right or not.
    Connection connection(process, driver, number);
    connection.error = checkCubePassword(connection, password);
    // Taken while the driver's connection is still open; it is used only if the check failed.
    const auto failure = connection.failure();
    driver.query.Close(driver.context, number);
    return connection.error == Error::None ? Result<void, CallFailure>() : fail(failure);
}

// Removes what is left of a cube whose creation was killed. It has no header and no password yet.
bool dropRemains(Process& process, QmdsClient client, std::string_view file) {
    // Called when no writable cube was found for the file. It acts only on a file that is missing
    // or empty, so a file with contents is never dropped here without a password check.
    const std::string path = pathIn(file);
    // The overloads with an error code don't throw. If the size can't be read, file_size gives the
    // largest number, so the file counts as having contents and is left alone.
    std::error_code ignored;
    const bool isThere = std::filesystem::exists(path, ignored) && std::filesystem::file_size(path, ignored) > 0;
    auto* driver = process.drivers.defaultDriver();
    if (path.empty() || isThere || driver == nullptr || !driver->writesCubes) return false;
    // There is no header to read the data source from, so it is built from the path:
    // "/cubes/a.mdc" becomes "Local;/cubes/a.mdc".
    return driver->update.Drop(driver->context, client, ("Local;" + path).c_str(), nullptr, nullptr, nullptr, nullptr,
                               nullptr) == StatusOk;
}

}  // namespace

extern "C" {

// Returns the number of the new exclusive connection, or 0 with the error recorded in the process.
// The inner function leaves at the first failure; once the driver has begun the cube, a failure
// must also go through discard, or a half-made cube and an open connection would remain.
QmdsConnection qmdsCreate(QmdsClient client, const char* path, const char* source, const char* cubeName,
                          const char* workFolder, std::uint32_t flags, const char* security, void* argument,
                          const char* user, const char* password) {
    const auto create = [&](Process& process) -> Result<QmdsConnection, CallFailure> {
        if (path == nullptr || source == nullptr) return fail(Error::InvalidArgument);
        // The new cube needs the process to itself, since its connection takes number 1.
        if (process.anyOpen()) return fail(Error::ConnectionsOpen);
        const std::uint32_t allFlags = TRY(withAllocation(flags, orEmpty(cubeName)));
        auto* driver = process.drivers.defaultDriver();
        if (driver == nullptr || !driver->writesCubes) return fail(Error::DriverFailed);
        // Before Create, so that the options are in place when the driver begins the cube.
        setOptions(process, *driver, client, argument);
        const auto number =
            driver->update.Create(driver->context, argument, client, source, workFolder, allFlags, user, password);
        if (number == 0) return fail(CallFailure::of(*driver));

        // The number of files is no part of the cube's name.
        const std::string_view given(source);
        // The driver was given the full source above; the stored text and the connection get the
        // short one. "Local;/cubes/a.mdc;MultiFile=3" becomes "Local;/cubes/a.mdc". Without that
        // part find gives npos and substr keeps everything.
        const std::string plain(given.substr(0, given.find(";MultiFile")));
        auto& connection = addExclusive(process, *driver, client, number, plain);
        const auto* type = findBuiltinType(plain);
        // A cube that is no local file needs a separate header file at the path, which qmdsNew
        // writes below, so that it can be found by path later. A source of unknown type is treated
        // the same way.
        const bool isLocal = type != nullptr && type->isLocalFile();
        if (writeTexts(connection, {plain, cubeName, security}) != StatusOk ||
            (!isLocal && qmdsNew(path, plain.c_str(), orEmpty(cubeName)) != StatusOk)) {
            // Read before discard, which makes further driver calls and closes the connection this
            // failure belongs to.
            const auto failure = CallFailure::of(*driver, number);
            discard(process, connection, client, path);
            return fail(failure);
        }
        return connection.number;
    };
    // The entry point returns a number and not a status, so the failure is recorded separately and
    // 0 is returned.
    return callProcess(
        Operation::Create, QmdsConnection{0},
        [&](Process& process) -> QmdsConnection {
            const auto created = create(process);
            if (created) return *created;
            process.fail(created.error());
            return 0;
        },
        path, Source{source}, cubeName, flags, Labelled{"USER", user}, Secret{"PASSWORD", password});
}

// Reopens a cube for changes. Source and cube name come from the header at the path and not from
// the caller, and the driver is chosen by that source, whereas qmdsCreate takes the default one.
QmdsConnection qmdsAlter(QmdsClient client, const char* path, const char* workFolder, std::uint32_t flags,
                         void* argument, const char* user, const char* password, const char* text1, const char* text2,
                         const char* text3) {
    const auto alter = [&](Process& process) -> Result<QmdsConnection, CallFailure> {
        if (process.anyOpen()) return fail(Error::ConnectionsOpen);
        const Header header = TRY(readHeader(process, orEmpty(path)));
        // The name in the header decides about averages, so the caller's own
        // CreateAverageAllocation counts only for a header without a name.
        const std::uint32_t allFlags = TRY(withAllocation(flags, header.cubeName));
        Driver& driver = *TRY(process.drivers.load(header.source));
        if (!driver.writesCubes) return fail(Error::NotSupported);
        setOptions(process, driver, client, argument);
        const auto number = driver.update.Alter(driver.context, argument, client, header.source.c_str(), workFolder,
                                                allFlags, user, password, text1, text2, text3);
        if (number == 0) return fail(CallFailure::of(driver));
        auto& connection = addExclusive(process, driver, client, number, header.source);
        // The password can be checked only on an open connection, so this comes after Alter. On
        // failure the update is rolled back and closed; a connection left open would make later
        // calls fail with ConnectionsOpen.
        if (connection.error = checkCubePassword(connection, password); connection.error != Error::None) {
            // Copied before the connection is closed and gone.
            const auto failure = connection.failure();
            connection.forward(&QmdsDriverUpdateOps::Rollback);
            process.close(connection);
            return fail(failure);
        }
        return connection.number;
    };
    return callProcess(
        Operation::Alter, QmdsConnection{0},
        [&](Process& process) -> QmdsConnection {
            const auto altered = alter(process);
            if (altered) return *altered;
            process.fail(altered.error());
            return 0;
        },
        path, flags, Labelled{"USER", user}, Secret{"PASSWORD", password});
}

// Removes a cube after the password check. The user and password are used twice, once to open the
// cube for the check and once for the removal itself.
QmdsStatus qmdsDrop(QmdsClient client, const char* path, const char* user, const char* password, const char* text1,
                    const char* text2, const char* text3) {
    return callProcess(
        Operation::Drop, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            const auto cube = findWritable(process, path, Error::FileNotOpen, Error::LibraryMissing);
            // Without a usable header the file may be the rest of a killed creation. If it is not,
            // the error of findWritable is reported.
            if (!cube && dropRemains(process, client, orEmpty(path))) return StatusOk;
            if (!cube) return process.fail(cube.error());
            auto& driver = *cube->driver;
            setOptions(process, driver, client, nullptr);
            // This has to stay before Drop, which can't be undone.
            if (const auto allowed = checkPasswordOf(process, *cube, client, user, password); !allowed)
                return process.fail(allowed.error());
            const auto status = driver.update.Drop(driver.context, client, cube->header.source.c_str(), user, password,
                                                   text1, text2, text3);
            return status == StatusOk ? status : process.fail(CallFailure::of(driver));
        },
        path, Labelled{"USER", user}, Secret{"PASSWORD", password});
}

// Opens the cube just long enough to ask the driver for its status, so no connection stays behind
// in the process.
QmdsStatus qmdsGetMDCStatus(QmdsClient client, const char* path, const char* user, const char* password,
                            QmdsCubeStatus* status) {
    return callProcess(
        Operation::GetMDCStatus, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            // The result is cleared right after this check, so that the caller finds zeros and no
            // leftovers when a later step fails.
            if (status == nullptr) return process.fail(Error::InvalidArgument);
            *status = {};
            const auto cube = findWritable(process, path, Error::FileNotOpen, Error::DriverFailed);
            if (!cube) {
                process.fail(cube.error());
                // Callers can tell a kind of cube that has no such status from one that could not
                // be read.
                return cube.error() == Error::NotSupported ? StatusNotSupported : StatusFailed;
            }
            auto& driver = *cube->driver;
            const auto number = driver.update.CheckMDCStatus(driver.context, client, nullptr,
                                                             cube->header.source.c_str(), user, password);
            if (number == 0) return process.fail(Error::FileNotOpen);
            // GetStatus is optional. Without it, a cube that could be opened gives StatusOk and a
            // status of zeros.
            const QmdsStatus read = driver.query.GetStatus == nullptr
                                        ? QmdsStatus{StatusOk}
                                        : driver.query.GetStatus(driver.context, number, status);
            driver.query.Close(driver.context, number);
            return read == StatusOk ? read : process.fail(CallFailure::of(driver));
        },
        path, Labelled{"USER", user}, Secret{"PASSWORD", password});
}

// Locks or unlocks a cube, either through the exclusive connection that is already open or with
// nothing open at all. The two ways exclude each other, and useOpenConnection chooses between
// them.
QmdsStatus qmdsLockCube(QmdsClient client, const char* path, const char* source, const char* user, const char* password,
                        const char* text, std::uint8_t useOpenConnection, std::uint8_t lock, std::uint8_t* previous) {
    return callProcess(
        Operation::LockCube, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            // Set before the checks, so that it is defined for failed calls too.
            if (previous != nullptr) *previous = 0;
            if (path == nullptr || source == nullptr) return process.fail(Error::InvalidArgument);
            // Exclusive connections have number 1, so no other number needs to be looked up.
            const auto* connection = useOpenConnection != 0 ? process.connection(1) : nullptr;
            if (useOpenConnection != 0 && connection == nullptr) return process.fail(Error::BadConnection);
            if (useOpenConnection == 0 && process.anyOpen()) return process.fail(Error::ConnectionsOpen);
            Driver* driver = nullptr;
            if (connection != nullptr) {
                // The driver that opened the cube must be the one to lock it, because the driver
                // number passed below means something only to that driver.
                driver = connection->driver;
            } else {
                const auto loaded = process.drivers.load(source);
                if (!loaded) return process.fail(loaded.error());
                driver = *loaded;
            }
            if (!driver->writesCubes) return process.fail(Error::NotSupported);
            // Driver number 0 tells that no open connection is used; drivers return 0 when opening
            // fails, so it can't be a real one.
            const auto status =
                driver->update.LockCube(driver->context, client, path, source, user, password, text,
                                        connection == nullptr ? 0 : connection->driverNumber, lock, previous);
            return status == StatusOk ? status : process.fail(CallFailure::of(*driver));
        },
        path, Source{source}, Labelled{"USER", user}, Secret{"PASSWORD", password}, lock != 0 ? "LOCK" : "UNLOCK");
}

// Reads the header without opening the cube.
QmdsStatus qmdsGetHeader(const char* path, char* source, char* name) {
    return callProcess(
        Operation::GetHeader, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            if (path == nullptr || source == nullptr || name == nullptr) return process.fail(Error::InvalidArgument);
            const auto header = readHeader(process, path);
            if (!header) return process.fail(header.error());
            // The source buffer must have SourceSize bytes. The longest source that fits is one
            // character shorter, which leaves room for the ending zero.
            if (header->source.size() >= SourceSize) return process.fail(Error::NoSourceType);
            std::strcpy(source, header->source.c_str());
            std::strcpy(name, header->cubeName.c_str());
            return StatusOk;
        },
        path);
}

QmdsStatus qmdsUpdateHeader(const char* path, const char* source, const char* name) {
    return workOnFile(Operation::UpdateHeader, &QmdsDriverUpdateOps::UpdateHeader, path, source, name);
}

// Writes a header file for a data source. qmdsCreate calls it too, from inside its own
// callProcess, so the calls nest there.
QmdsStatus qmdsNew(const char* path, const char* source, const char* description) {
    return workOnFile(Operation::New, &QmdsDriverUpdateOps::CreateHeader, path, source, description);
}

QmdsStatus qmdsPackMDC(const char* path) {
    return workOnFile(Operation::PackMDC, &QmdsDriverUpdateOps::PackMDC, path);
}

QmdsStatus qmdsUnpackMDC(const char* path) {
    return workOnFile(Operation::UnpackMDC, &QmdsDriverUpdateOps::UnpackMDC, path);
}

QmdsStatus qmdsCheckCubeMetaData(const char* cube) {
    return callProcess(
        Operation::CheckCubeMetaData, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            // These checks go through the default driver by path and are refused while a
            // connection is open.
            if (process.anyOpen()) return process.fail(Error::ConnectionsOpen);
            return askDefault(process, &QmdsDriverUpdateOps::CheckCubeMetaData, cube);
        },
        cube);
}

// Works like qmdsCheckCubeMetaData, with a callback for the driver. The description of the call
// tells only whether a callback was given.
QmdsStatus qmdsFetchCubeMetaData(const char* cube, QmdsReport report) {
    return callProcess(
        Operation::FetchCubeMetaData, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            if (process.anyOpen()) return process.fail(Error::ConnectionsOpen);
            return askDefault(process, &QmdsDriverUpdateOps::FetchCubeMetaData, cube, report);
        },
        cube, report == nullptr ? "No_Call_Back" : "Call_Back");
}

// May be called without a buffer to learn the length first, as DrillThrough::pointerFileTargets
// does; the length pointer is required.
QmdsStatus qmdsGetDrillTargets(const char* path, char* buffer, std::uint16_t* length) {
    return callProcess(
        Operation::GetDrillTargets, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            if (path == nullptr || length == nullptr) return process.fail(Error::InvalidArgument);
            // The driver takes the address of the buffer pointer. That is the local copy, so the
            // caller's own pointer can't change.
            return askDefault(process, &QmdsDriverUpdateOps::GetDrillTargets, path, &buffer, length);
        },
        path);
}

QmdsStatus qmdsUpdateDrillTargets(const char* path, const char* text, std::uint32_t length) {
    return callProcess(
        Operation::UpdateDrillTargets, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            // The driver takes 16 bits for the length. Without this check 65536 would be cut to 0
            // and 65537 to 1.
            if (path == nullptr || length > UINT16_MAX) return process.fail(Error::InvalidArgument);
            return askDefault(process, &QmdsDriverUpdateOps::UpdateDrillTargets, path, text,
                              static_cast<std::uint16_t>(length));
        },
        path, length);
}

// Has no status to return: without a process, a writing driver or a target, the bits simply stay
// as they were. It uses the current process directly and not callProcess, so no error is recorded
// either.
void qmdsSetCapability(std::uint16_t number, std::uint8_t on, std::uint8_t* bits) {
    Process* process = Process::current();
    auto* driver = process == nullptr ? nullptr : process->drivers.defaultDriver();
    if (driver != nullptr && driver->writesCubes && bits != nullptr) driver->update.SetCapability(number, on, bits);
}

// Follows the same rules as qmdsSetCapability, for a set of 32 flags.
void qmdsSetTextFlag(std::uint16_t kind, std::uint8_t on, std::uint32_t* flags) {
    Process* process = Process::current();
    auto* driver = process == nullptr ? nullptr : process->drivers.defaultDriver();
    if (driver != nullptr && driver->writesCubes && flags != nullptr) driver->update.SetTextFlag(kind, on, flags);
}

}  // extern "C"
