// Changes that do more than go to the driver. All others stand in forwards.cpp.
#include <cstring>

#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"
#include "platform/cipher/cipher.h"

namespace {

using namespace qmds;
using namespace qmds::api;

// Passwords are stored as texts, too; these are not shown.
template <class DriverOperation>
QmdsStatus writeText(Operation operation, DriverOperation driverOperation, QmdsConnection number,
                     std::uint16_t objectKind, QmdsId object, std::uint16_t kind, const char* text) {
    // Only the log gets the stars. The lambda hands the driver the real text, while the arguments
    // after it are the ones that the trace shows.
    const bool secret = kind == static_cast<std::uint16_t>(TextKind::Password);
    return call(
        operation, number,
        [&](Connection& connection) { return connection.forward(driverOperation, objectKind, object, kind, text); },
        objectKind, object, kind, secret ? "*****" : text);
}

// Driver operations on the one definition file that a driver can have open.
template <class... Parameters, class... Arguments>
QmdsStatus askForDefinition(Operation operation, QmdsStatus (*QmdsDriverOps::*driverOperation)(void*, Parameters...),
                            QmdsConnection number, Arguments... arguments) {
    // Runs one function from the driver's query table, chosen by a pointer to member. It gets the
    // driver's own context, so calls that work on the same definition file need connections of the
    // same driver.
    return call(
        operation, number,
        [&](Connection& connection) -> QmdsStatus {
            const auto function = connection.driver->query.*driverOperation;
            // A driver may leave the entry empty. The error is then set by hand so that the caller
            // gets StatusNotSupported and can tell this from a driver that tried and failed.
            if (function == nullptr) {
                connection.error = Error::NotSupported;
                return StatusNotSupported;
            }
            const auto status = function(connection.driver->context, arguments...);
            return status == StatusOk ? status : connection.fail(Error::DriverFailed);
        },
        arguments...);
}

// Does without call(), so nothing is traced and the connection has to be looked up here. Without a
// process there is no place to record an error, and the plain status has to do; an unknown
// connection number is recorded in the process.
template <class DriverOperation>
QmdsStatus askUntraced(DriverOperation operation, QmdsConnection number, std::uint32_t value1, std::uint32_t value2) {
    Process* process = Process::current();
    if (process == nullptr) return StatusFailed;
    auto* connection = process->connection(number);
    return connection == nullptr ? process->fail(Error::BadConnection) : connection->ask(operation, value1, value2);
}

}  // namespace

extern "C" {

QmdsStatus qmdsInsertText(QmdsConnection number, std::uint16_t objectKind, QmdsId object, std::uint16_t kind,
                          const char* text) {
    return writeText(Operation::InsertText, &QmdsDriverUpdateOps::InsertText, number, objectKind, object, kind, text);
}

QmdsStatus qmdsUpdateText(QmdsConnection number, std::uint16_t objectKind, QmdsId object, std::uint16_t kind,
                          const char* text) {
    return writeText(Operation::UpdateText, &QmdsDriverUpdateOps::UpdateText, number, objectKind, object, kind, text);
}

// What the driver stores is a salted hash, which nobody can turn back into the password.
QmdsStatus qmdsSetPassword(QmdsConnection number, QmdsClient client, const char* password) {
    // Hashes the password before the driver sees it. A null password isn't hashed but goes on as
    // null, and the trace shows a password only as stars.
    return call(
        Operation::SetPassword, number,
        [&](Connection& connection) {
            constexpr std::size_t longest = 255;
            // The initializer fills the whole array with zeros. A hash of up to 255 characters is
            // copied without a closing 0, so the last byte has to be 0 already.
            char stored[256] = "";
            if (password == nullptr) return connection.forward(&QmdsDriverUpdateOps::SetPassword, client, nullptr);
            // 255 characters are accepted and 256 are refused, before any time is spent on
            // hashing.
            if (std::strlen(password) > longest) return connection.fail(Error::InvalidArgument);
            const auto hash = platform::hashPassword(password);
            // A hash that could not be made and one too long for the buffer end in the same error.
            // Nothing is cut off, as a shortened hash would match no password.
            if (!hash || hash->size() > longest) return connection.fail(Error::OutOfMemory);
            hash->copy(stored, longest);
            return connection.forward(&QmdsDriverUpdateOps::SetPassword, client, stored);
        },
        Secret{"PASSWORD", password});
}

// Null is tested first because strlen can't take it. The code has to fit into the field of
// QmdsCurrency together with its closing 0, so a length equal to the size of the field is already
// too long.
QmdsStatus qmdsDeleteCurrency(QmdsConnection number, const char* code) {
    return call(
        Operation::DeleteCurrency, number,
        [&](Connection& connection) {
            if (code == nullptr) return connection.fail(Error::InvalidArgument);
            if (std::strlen(code) >= sizeof QmdsCurrency::code) return connection.fail(Error::CurrencyCodeTooLong);
            return connection.forward(&QmdsDriverUpdateOps::DeleteCurrency, code);
        },
        code);
}

// Offers all rows to the driver at once and falls back to one call for each row if it doesn't take
// them. In the log this is one call of InsertPartitionData with the number of rows, not their
// contents.
QmdsStatus qmdsInsertPartitionRows(QmdsConnection number, std::uint16_t height, QmdsId head, const QmdsRows* rows) {
    return call(
        Operation::InsertPartitionData, number,
        [&](Connection& connection) -> QmdsStatus {
            if (rows == nullptr) return connection.fail(Error::InvalidArgument);
            // An empty result means that the driver didn't take the offer. Any status, a failure
            // included, is final, so the rows aren't sent a second time.
            if (const auto done = connection.offer(&QmdsDriverManyOps::InsertPartitionRows, height, head, rows))
                return *done;
            QmdsStatus status = StatusOk;
            // Rows lie one after another in two flat arrays: with 4 categories to a row, row 2
            // starts at index 8. The loop ends at the first failure, and the rows before it have
            // already gone to the driver. With no rows the result is StatusOk.
            for (std::size_t row = 0; row < rows->count && status == StatusOk; ++row)
                status = connection.forward(&QmdsDriverUpdateOps::InsertPartitionData, height, head,
                                            rows->categories + row * rows->categoriesOfRow,
                                            rows->values + row * rows->valuesOfRow);
            return status;
        },
        height, head, rows ? rows->count : 0);
}

// Only the partition is traced; the three pointers are for results that don't exist yet when the
// arguments are written down.
QmdsStatus qmdsGetPartitionInfo(QmdsConnection number, std::uint16_t partition, std::uint16_t* level,
                                QmdsId* headCategory, std::uint32_t* rows) {
    return call(
        Operation::GetPartitionInfo, number,
        [&](Connection& connection) {
            return connection.ask(&QmdsDriverUpdateOps::GetPartitionInfo, partition, level, headCategory, rows);
        },
        partition);
}

// Goes past the trace, so the call leaves no line in the log even when it fails. The two values
// are handed on unchanged.
QmdsStatus qmdsAnalyseCube(QmdsConnection number, std::uint32_t value1, std::uint32_t value2) {
    return askUntraced(&QmdsDriverUpdateOps::AnalyseCube, number, value1, value2);
}

QmdsStatus qmdsUpdateHexarray(QmdsConnection number, std::uint32_t value1, std::uint32_t value2) {
    return askUntraced(&QmdsDriverUpdateOps::UpdateHexarray, number, value1, value2);
}

// Needs an open connection although it is about a file of its own, because the connection's driver
// does the work. The calls that add cubes and close the file have to reach the same driver.
QmdsStatus qmdsCreateVCD(QmdsConnection number, const char* path) {
    return askForDefinition(Operation::CreateVCD, &QmdsDriverOps::CreateVCD, number, path);
}

QmdsStatus qmdsInsertCubeRecordToVCD(QmdsConnection number, const char* cube, const char* options) {
    return askForDefinition(Operation::InsertCubeRecordToVCD, &QmdsDriverOps::InsertCubeRecordToVCD, number, cube,
                            options);
}

QmdsStatus qmdsCloseVCD(QmdsConnection number) {
    return askForDefinition(Operation::CloseVCD, &QmdsDriverOps::CloseVCD, number);
}

// Fails whatever it is given. It takes no connection number, so no error is recorded and no line
// is traced.
QmdsStatus qmdsConsolidateVDV(void*, void*, void*, void*, void*, void*) {
    return StatusFailed;
}

}  // extern "C"
