// Packing and unpacking of cube files, by path.
#include "dataserver/local/operation.h"
#include "dataserver/local/session/storage.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

// The session is opened for the path, but the cube file itself is not opened here. Any earlier
// error is cleared first, and a null path is passed on as an empty one.
QmdsStatus onFile(void* driver, const char* path, cubestore::PathOperation* operation) {
    return driverOperation(driver, Location::HeaderFile, [=](DriverContext& context) -> Result<> {
        context.clearError();
        auto session = TRY(openLocalSession(context, path ? path : ""));
        const int done = operation(session->library->instance, session->database, session->path.c_str());
        // The operation returns a plain number, which the session turns into a result.
        return session->outcome(done, Location::HeaderFile);
    });
}

}  // namespace
}  // namespace local

extern "C" {

QmdsStatus qmdsmvPackMDC(void* driver, const char* path) {
    return local::onFile(driver, path, cubestore::qmdbctPackMDC);
}

QmdsStatus qmdsmvUnpackMDC(void* driver, const char* path) {
    return local::onFile(driver, path, cubestore::qmdbctUnpackMDC);
}
}
