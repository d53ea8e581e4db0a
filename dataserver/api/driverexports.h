// For a driver's own source: declares all operations under the driver's names and with their types, so that an export
// with other arguments doesn't compile. Define the prefix first and the operations inside extern "C", where names can't
// be overloaded; DRIVER_EXPORT(Open) is the name qmds..Open.
//
//     #define QMDS_DRIVER_PREFIX qmdsmv
//     #include "dataserver/api/driverexports.h"
//     extern "C" QmdsStatus DRIVER_EXPORT(Close)(void* driver, QmdsConnection connection) { ... }
#ifndef QMDS_DRIVER_PREFIX
#error "Define QMDS_DRIVER_PREFIX before this header."
#endif

#include "dataserver/api/driver.h"

#define DRIVER_EXPORT_JOINED(prefix, name) prefix##name
#define DRIVER_EXPORT_NAME(prefix, name) DRIVER_EXPORT_JOINED(prefix, name)
#define DRIVER_EXPORT(name) DRIVER_EXPORT_NAME(QMDS_DRIVER_PREFIX, name)

extern "C" {
#define QUERY(name, need, result, ...) result DRIVER_EXPORT(name)(__VA_ARGS__);
#define UPDATE(name, result, ...) result DRIVER_EXPORT(name)(__VA_ARGS__);
#define MANY(name, result, ...) result DRIVER_EXPORT(name)(__VA_ARGS__);
#include "dataserver/api/driveroperations.def"
}
