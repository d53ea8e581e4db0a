// The exported operations that put rows into a cube, commit or drop a build, and keep the cube's status and password.
#include <algorithm>
#include <cstring>
#include <string>

#include "dataserver/local/build/buildcommit.h"
#include "dataserver/local/build/insertion.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/session/cubes.h"
#include "dataserver/util/hex.h"
#include "dataserver/util/sourcetype.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

// The password goes in and out as a block of this fixed size, whatever the length of its text: Set
// reads all 255 bytes from the caller, and Get clears and fills as many, so both need a buffer
// that large.
constexpr std::size_t PasswordBytes = 255;
constexpr std::uint32_t HasPassword = qmds::textFlag(static_cast<unsigned>(TextKind::Password));

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

// ---- Rows

QmdsStatus qmdsmvInsertData(void* driver, QmdsConnection connection, const QmdsId* categories,
                            const QmdsValue* values) {
    // Changes run through update and name the place under which a refusal is reported; calls that
    // just read or end a build use operation.
    return failedIfNotFound(update(driver, connection, Location::InsertData, [&](CubeConnection& cube) -> Result<> {
        if (!categories) return fail(Error::InvalidArgument, Location::InsertData);
        return cube.state<Insertion>().insert(categories, values);
    }));
}

QmdsStatus qmdsmvInsertPartitionData(void* driver, QmdsConnection connection, std::uint16_t height, QmdsId head,
                                     const QmdsId* categories, const QmdsValue* values) {
    // Callers know the refusal of a cube that isn't open for changes by this place.
    return failedIfNotFound(update(driver, connection, Location::Text, [&](CubeConnection& cube) -> Result<> {
        // Null ids are refused before the insertion is asked for, so such a call begins no
        // insertion.
        if (!categories) return fail(Error::InvalidArgument, Location::InsertData);
        return cube.state<Insertion>().insert(height, head, categories, values);
    }));
}

QmdsStatus qmdsmvInsertPartitionRows(void* driver, QmdsConnection connection, std::uint16_t height, QmdsId head,
                                     const QmdsRows* rows) {
    return failedIfNotFound(update(driver, connection, Location::Text, [&](CubeConnection& cube) -> Result<> {
        return cube.state<Insertion>().insert(height, head, *rows);
    }));
}

// ---- The end of a build

QmdsStatus qmdsmvCommit(void* driver, QmdsConnection connection) {
    return failedIfNotFound(operation(driver, connection, Location::General, commitBuild));
}

// Storage alone would make half a build permanent: a local cube waits for its commit.
QmdsStatus qmdsmvCommitRDBMSOnly(void* driver, QmdsConnection connection) {
    return operation(driver, connection, Location::Commit, [](CubeConnection& cube) -> Result<> {
        // A dynamic cube has no storage behind it, so the call succeeds without doing anything.
        if (cube.isDynamic()) return {};
        const std::string& type = cube.file.session()->typeName;
        // An unnamed type and a built-in local file both return early with success. A name that
        // findBuiltinType doesn't know gives null and goes on to the storage commit, as does a
        // built-in type that isn't a local file.
        const qmds::SourceType* known = qmds::findBuiltinType(type);
        if (type.empty() || (known && known->isLocalFile())) return {};
        return cube.file.call(&cubestore::StorageOps::Commit, Location::Commit);
    });
}

QmdsStatus qmdsmvRollback(void* driver, QmdsConnection connection) {
    return failedIfNotFound(operation(driver, connection, Location::General, rollbackBuild));
}

// ---- Status and password

QmdsStatus qmdsmvGetStatus(void* driver, QmdsConnection connection, QmdsCubeStatus* status) {
    return operation(driver, connection, Location::Dimension, [&](CubeConnection& cube) -> Result<> {
        // The size is that of the cube's own field, so the caller's struct must be at least as
        // large.
        std::memcpy(status, cube.main.status, sizeof cube.main.status);
        return {};
    });
}

QmdsStatus qmdsmvSetStatus(void* driver, QmdsConnection connection, const QmdsCubeStatus* status) {
    return update(driver, connection, Location::Dimension, [&](CubeConnection& cube) -> Result<> {
        std::memcpy(cube.main.status, status, sizeof cube.main.status);
        cube.main.format |= Format::HasStatus;
        return {};
    });
}

QmdsStatus qmdsmvGetPassword(void* driver, QmdsConnection connection, char* buffer) {
    return operation(driver, connection, Location::UserClass, [&](CubeConnection& cube) -> Result<> {
        if (!buffer) return fail(Error::InvalidArgument, Location::UserClass);
        // Cleared before the lookup, so a cube without a password gives 255 zero bytes and
        // success.
        std::fill_n(buffer, PasswordBytes, '\0');
        const auto text = TRY(ifPresent(cube.texts.get(CubeObject, TextKind::Password)));
        if (!text) return {};
        const auto bytes = qmds::fromHex(*text);
        if (!bytes) return fail(Error::WrongRecord, Location::UserClass);
        // A shorter password leaves zeros behind it, and a longer record is cut. One that uses the
        // full 255 bytes has no terminating zero.
        std::copy_n(bytes->begin(), std::min(bytes->size(), PasswordBytes), buffer);
        return {};
    });
}

QmdsStatus qmdsmvSetPassword(void* driver, QmdsConnection connection, QmdsClient, const char* password) {
    return update(driver, connection, Location::UserClass, [&](CubeConnection& cube) -> Result<> {
        if (password) {
            const auto* bytes = reinterpret_cast<const std::uint8_t*>(password);
            // The text is stored first, so a failure leaves the flag as it was. The 255 bytes
            // become 510 hex digits, which qmdsmvGetPassword turns back.
            TRY(cube.texts.set(CubeObject, TextKind::Password, qmds::toHex({bytes, PasswordBytes}, qmds::UpperDigits)));
            cube.main.content |= HasPassword;
            return {};
        }
        // Null takes the password away; where there is none, ifPresent makes that a success too.
        cube.main.content &= ~HasPassword;
        return ifPresent(cube.texts.remove(CubeObject, TextKind::Password));
    });
}

// ---- Helpers on the caller's memory

void qmdsmvSetCapability(std::uint16_t number, std::uint8_t on, std::uint8_t* bits) {
    // Number 10 is bit 2 of byte 1, so the mask is 4; the array must reach byte number / 8. A
    // value of `on` other than 0 sets the bit.
    const auto bit = static_cast<std::uint8_t>(1 << number % 8);
    bits[number / 8] = static_cast<std::uint8_t>(on ? bits[number / 8] | bit : bits[number / 8] & ~bit);
}

// Here the lowest bit of `on` decides: 1 and 3 set the flag, 0 and 2 clear it.
void qmdsmvSetTextFlag(std::uint16_t textKind, std::uint8_t on, std::uint32_t* flags) {
    const std::uint32_t bit = qmds::textFlag(textKind);
    *flags = on & 1 ? *flags | bit : *flags & ~bit;
}

}  // extern "C"
