// Cell queries, and what decides their answers: context, user classes, callbacks.
#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"

namespace {

using namespace qmds;
using namespace qmds::api;

// What a connection has read may look different from now on: its records in the cache get no more hits, and age away.
void forgetCached(Connection& connection) {
    // The serial is part of the key under which records are kept. The counter belongs to the
    // process, so two connections that change their view draw different numbers.
    connection.serial = ++connection.process.opens;
    // Dropped state is built afresh when state() is next asked for it.
    connection.forget(Feature::CategoryTree);
    connection.forget(Feature::Relations);
}

// Forgets first and asks the driver second, so a call that fails also costs the connection its
// cached records. That is the cautious order: nothing read under the former view can be served
// after the driver has changed it.
template <class DriverOperation, class... Arguments>
QmdsStatus changeView(Operation operation, DriverOperation driverOperation, QmdsConnection number,
                      Arguments... arguments) {
    return call(
        operation, number,
        [&](Connection& connection) {
            forgetCached(connection);
            return connection.forward(driverOperation, arguments...);
        },
        arguments...);
}

// Checks that the cube can be extracted before the driver is asked to do it. Additional arguments
// go to the driver behind the path, but the trace shows only the categories and the path.
template <class DriverOperation, class... Arguments>
QmdsStatus extract(Operation operation, DriverOperation driverOperation, QmdsConnection number,
                   const QmdsId* categories, const char* path, Arguments... arguments) {
    return call(
        operation, number,
        [&](Connection& connection) {
            if (path == nullptr) return connection.fail(Error::InvalidArgument);
            QmdsCubeInfo info{};
            // Any status other than zero ends the call here, so this test relies on StatusOk being
            // zero.
            if (const auto status = connection.forward(&QmdsDriverOps::GetInfo, &info)) return status;
            if ((info.format & CapabilitySubcube) == 0) return connection.fail(Error::ExtractionRefused);
            return connection.forward(driverOperation, categories, path, arguments...);
        },
        IdList{categories}, path);
}

}  // namespace

extern "C" {

// The extension may answer in place of the driver. Whichever of them accepts the context, the
// connection then keeps its own copy of the list.
QmdsStatus qmdsSetQueryContext(QmdsConnection number, const QmdsId* categories) {
    return call(
        Operation::SetQueryContext, number,
        [&](Connection& connection) {
            const auto set = [&] {
                if (connection.extension)
                    if (const auto answer = connection.extension->setQueryContext(categories)) return *answer;
                return connection.forward(&QmdsDriverOps::SetQueryContext, categories);
            };
            const auto status = set();
            if (status != StatusOk) return status;
            // Reached only after success, so a refused context leaves the former copy in place.
            connection.queryContext.clear();
            // Id 0 ends the list and isn't stored: 5, 9, 0 leaves 5 and 9. A null list leaves the
            // copy empty.
            for (; categories != nullptr && *categories != 0; ++categories)
                connection.queryContext.push_back(*categories);
            return status;
        },
        IdList{categories});
}

QmdsStatus qmdsQuery(QmdsConnection number, const QmdsId* categories, QmdsValue* value) {
    return call(
        Operation::Query, number,
        [&](Connection& connection) {
            // Must come before the extension is asked, since that gets the value by reference.
            if (value == nullptr) return connection.fail(Error::InvalidArgument);
            if (connection.extension)
                if (const auto answer = connection.extension->query(categories, *value)) return *answer;
            return connection.forward(&QmdsDriverOps::Query, categories, value);
        },
        IdList{categories});
}

QmdsStatus qmdsGetCellFormatID(QmdsConnection number, const QmdsId* context, const QmdsId* cell, QmdsId* format) {
    return call(
        Operation::GetCellFormatID, number,
        [&](Connection& connection) {
            if (connection.extension)
                if (const auto answer = connection.extension->getCellFormat(context, cell, format)) return *answer;
            return connection.forward(&QmdsDriverOps::GetCellFormatID, context, cell, format);
        },
        IdList{context}, IdList{cell});
}

// Uses ask instead of forward, because forward would turn a driver's own StatusNotSupported into
// StatusFailed. Here the caller can tell an operation that isn't available from one that went
// wrong.
QmdsStatus qmdsGetRankedDescendants(QmdsConnection number, std::uint16_t count, const QmdsId* categories,
                                    const std::uint16_t* depths, std::int32_t ranking, std::uint8_t skipMissing,
                                    const QmdsValue* threshold, std::uint8_t percent, QmdsId* tuples, QmdsValue* values,
                                    std::uint8_t* ties, std::uint32_t capacity, std::uint32_t* found,
                                    std::uint32_t* total) {
    return call(
        Operation::GetRankedDescendants, number,
        [&](Connection& connection) -> QmdsStatus {
            const auto status =
                connection.ask(&QmdsDriverOps::GetRankedDescendants, count, categories, depths, ranking, skipMissing,
                               threshold, percent, tuples, values, ties, capacity, found, total);
            if (status == StatusOk) return status;
            if (status != StatusNotSupported) return StatusFailed;
            // When the driver has the operation but declines it, ask has left DriverFailed behind.
            // This replaces it, so that both cases explain themselves alike.
            connection.error = Error::NotSupported;
            return status;
        },
        count, ranking, percent);
}

QmdsStatus qmdsExtractSubcube(QmdsConnection number, const QmdsId* categories, const char* path) {
    return extract(Operation::ExtractSubcube, &QmdsDriverOps::ExtractSubcube, number, categories, path);
}

QmdsStatus qmdsExtractSubcubeEx(QmdsConnection number, const QmdsId* categories, const char* path,
                                const std::uint8_t* options) {
    return extract(Operation::ExtractSubcubeEx, &QmdsDriverOps::ExtractSubcubeEx, number, categories, path, options);
}

QmdsStatus qmdsSetUserClass(QmdsConnection number, const char* name, QmdsId userClass) {
    return changeView(Operation::SetUserClass, &QmdsDriverOps::SetUserClass, number, name, userClass);
}

QmdsStatus qmdsSetUserClassUnion(QmdsConnection number, const QmdsClassUnion* classes) {
    return changeView(Operation::SetUserClassUnion, &QmdsDriverOps::SetUserClassUnion, number, classes);
}

QmdsStatus qmdsSetCategoryClass(QmdsConnection number, std::uint32_t classMask) {
    return changeView(Operation::SetCategoryClass, &QmdsDriverOps::SetCategoryClass, number, classMask);
}

// The connection keeps the callback even when the driver has no use for it; only a real failure of
// the driver keeps it off the list.
QmdsStatus qmdsRegisterCallback(QmdsConnection number, QmdsCallback callback) {
    return call(Operation::RegisterCallback, number, [&](Connection& connection) -> QmdsStatus {
        // An offer without an answer means that the driver lacks the operation or declines it,
        // which counts as success here. The error that it left is cleared by call when the body
        // returns StatusOk.
        if (const auto status = connection.offer(&QmdsDriverOps::RegisterCallback, callback).value_or(StatusOk))
            return status;
        connection.callbacks.push_back(callback);
        return StatusOk;
    });
}

// Takes back the callback that was registered last, and fails when there is none. The entry is
// gone before the driver is asked, so it stays removed even if the driver then reports a failure.
QmdsStatus qmdsDeregisterCallback(QmdsConnection number) {
    return call(Operation::DeregisterCallback, number, [&](Connection& connection) -> QmdsStatus {
        if (connection.callbacks.empty()) return StatusFailed;
        connection.callbacks.pop_back();
        return connection.offer(&QmdsDriverOps::DeregisterCallback).value_or(StatusOk);
    });
}

}  // extern "C"
