// The frame of every exported operation. It finds the connection, asks for the right to change the cube, runs the body,
// and turns what comes out into a status, with the error kept in the driver context:
//
//     extern "C" QmdsStatus qmdsmvGetLevel(void* driver, QmdsConnection connection, QmdsId id, QmdsLevel* level) {
//         return operation(driver, connection, Location::Level, [&](CubeConnection& cube) -> Result<> {
//             ...
//         });
//     }
//
// A body returns Result<>, whose error NotFound becomes status 2 and any other 3, or a Result<qmds::Status>, when it
// has more to say.
#pragma once

#include <cstdint>
#include <new>
#include <type_traits>
#include <utility>

#include "dataserver/api/records.h"
#include "dataserver/local/context.h"

namespace local {

namespace detail {

QmdsStatus recordFailure(DriverContext& context, DriverFailure&& failure);
Result<CubeConnection*> findCube(DriverContext& context, std::uint16_t connection);
Result<> askForUpdate(const CubeConnection& cube, Location location);

template <class Body, class... Arguments>
QmdsStatus run(DriverContext& context, Location location, Body&& body, Arguments&... arguments) {
    try {
        auto result = std::forward<Body>(body)(arguments...);
        if (!result) return recordFailure(context, std::move(result.error()));
        if constexpr (std::is_same_v<decltype(result), Result<>>)
            return qmds::StatusOk;
        else
            return *result;
    } catch (const std::bad_alloc&) {
        return recordFailure(context, DriverFailure{Error::OutOfMemory, location, 0, {}});
    }
}

}  // namespace detail

// On the driver itself, without a cube: body(DriverContext&).
template <class Body>
QmdsStatus driverOperation(void* driver, Location location, Body&& body) {
    if (!driver) return qmds::StatusFailed;
    auto& context = *static_cast<DriverContext*>(driver);
    return detail::run(context, location, std::forward<Body>(body), context);
}

// On an open cube: body(CubeConnection&).
template <class Body>
QmdsStatus operation(void* driver, std::uint16_t connection, Location location, Body&& body) {
    if (!driver) return qmds::StatusFailed;
    auto& context = *static_cast<DriverContext*>(driver);
    auto cube = detail::findCube(context, connection);
    if (!cube) return detail::recordFailure(context, std::move(cube.error()));
    return detail::run(context, location, std::forward<Body>(body), **cube);
}

// As operation(), and refused unless the cube is open for update or dynamic.
template <class Body>
QmdsStatus update(void* driver, std::uint16_t connection, Location location, Body&& body) {
    return operation(driver, connection, location, [&](CubeConnection& cube) {
        using Answer = std::invoke_result_t<Body, CubeConnection&>;
        if (auto allowed = detail::askForUpdate(cube, location); !allowed) return Answer(failed(allowed));
        return std::forward<Body>(body)(cube);
    });
}

// For operations that use status 2 for something else, such as the end of a search, or don't know it: what they were
// asked for and isn't there is a failure like any other.
inline QmdsStatus failedIfNotFound(QmdsStatus status) {
    return status == qmds::StatusNotFound ? QmdsStatus{qmds::StatusFailed} : status;
}

}  // namespace local
