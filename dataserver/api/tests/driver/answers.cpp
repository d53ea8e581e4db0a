// A driver that has every operation of both tables and does nothing. Built once whole and once for each operation that
// a driver may not lack, under another name there: see CMakeLists.txt.
#include "dataserver/api/driverexports.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace {

template <class Result>
Result nothing() {
    static int context;
    if constexpr (std::is_same_v<Result, void*>)
        return &context;
    else
        return Result();
}

}  // namespace

extern "C" {
#define QUERY(name, need, result, ...)        \
    result DRIVER_EXPORT(name)(__VA_ARGS__) { \
        return nothing<result>();             \
    }
#define UPDATE(name, result, ...)             \
    result DRIVER_EXPORT(name)(__VA_ARGS__) { \
        return nothing<result>();             \
    }
#include "dataserver/api/driveroperations.def"
}
