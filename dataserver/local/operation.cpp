/*
 * Keeps a failed operation's error in the driver context, picks the status that tells of it, and
 * makes the checks that come before a body runs.
 */
#include "dataserver/local/operation.h"

namespace local::detail {

QmdsStatus recordFailure(DriverContext& context, DriverFailure&& failure) {
    // Stored first, as the status is chosen from the stored error.
    context.error = std::move(failure);
    if (context.error.notFound()) return qmds::StatusNotFound;
    return context.error.number == Error::NotSupported ? qmds::StatusNotSupported : qmds::StatusFailed;
}

Result<CubeConnection*> findCube(DriverContext& context, std::uint16_t connection) {
    if (CubeConnection* cube = context.find(connection)) return cube;
    return fail(Error::NoSuchConnection, Location::SelectCube);
}

Result<> askForUpdate(const CubeConnection& cube, Location location) {
    if (cube.isUpdatable()) return {};
    return fail(Error::NotOpenForUpdate, location);
}

}  // namespace local::detail
