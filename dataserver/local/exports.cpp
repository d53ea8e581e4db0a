// The API binds no driver that lacks a required operation. So each has a weak default here that answers "not
// supported"; the definition of an operation, in whatever file it lies, takes its place.
#include "dataserver/api/records.h"

extern "C" QmdsStatus qmdsmvNotSupported() {
    return qmds::StatusNotSupported;
}

#pragma GCC diagnostic ignored "-Wattribute-alias"  // the defaults take no arguments
#define DEFAULT(name) __attribute__((weak, alias("qmdsmvNotSupported"))) qmdsmv##name
#define DEFAULT_Required(name, result, ...) result DEFAULT(name)(__VA_ARGS__);
#define DEFAULT_Optional(...)
#define DEFAULT_Never(...)

#include "dataserver/api/driver.h"

extern "C" {
#define QUERY(name, need, ...) DEFAULT_##need(name, __VA_ARGS__)
#define UPDATE(name, ...) DEFAULT_Required(name, __VA_ARGS__)
#include "dataserver/api/driveroperations.def"
}
