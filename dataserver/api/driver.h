// What a driver is to the data-server API: tables of functions, bound by name from the driver's library. The tables,
// the names and the binding loop come from the one list in driveroperations.def.
#pragma once

#include <array>
#include <cstddef>
#include <string_view>

#include "dataserver/api/queries.h"
#include "dataserver/api/records.h"

// The operations of every driver. An optional one that the driver lacks is null.
struct QmdsDriverOps {
#define QUERY(name, need, result, ...) result (*name)(__VA_ARGS__) = nullptr;
#include "dataserver/api/driveroperations.def"
};

// The operations of drivers that write cubes, all of them present.
struct QmdsDriverUpdateOps {
#define UPDATE(name, result, ...) result (*name)(__VA_ARGS__) = nullptr;
#include "dataserver/api/driveroperations.def"
};

// Those for many records at once. One that the driver lacks is null.
struct QmdsDriverManyOps {
#define MANY(name, result, ...) result (*name)(__VA_ARGS__) = nullptr;
#include "dataserver/api/driveroperations.def"
};

namespace qmds {

enum class Need : std::uint8_t { Required, Optional, Never };

struct DriverOperation {
    std::string_view name;
    Need need;
};

// In the order of the tables: entry n describes the n-th function pointer.
inline constexpr DriverOperation queryOperations[] = {
#define QUERY(name, need, ...) {#name, Need::need},
#include "dataserver/api/driveroperations.def"
};
inline constexpr DriverOperation updateOperations[] = {
#define UPDATE(name, ...) {#name, Need::Required},
#include "dataserver/api/driveroperations.def"
};
inline constexpr DriverOperation manyOperations[] = {
#define MANY(name, ...) {#name, Need::Optional},
#include "dataserver/api/driveroperations.def"
};

static_assert(std::size(queryOperations) == 112 && sizeof(QmdsDriverOps) == 112 * sizeof(void*));
static_assert(std::size(updateOperations) == 67 && sizeof(QmdsDriverUpdateOps) == 67 * sizeof(void*));

}  // namespace qmds
