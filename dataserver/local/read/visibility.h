// What the user classes in force may see of a cube that is open to be read.
//
// An object is open to a class unless its access record says no; of several classes one that may see it is enough. A
// dimension is visible when it and any of its categories are open. Readers then enter it at its effective root, the
// lowest category that has all open ones at or below it; that one is visible in any case. Without a class, and to
// whoever may change the cube, everything is visible.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "dataserver/local/errors.h"
#include "dataserver/local/records/storedrecords.h"

namespace local {

class CubeConnection;
struct DimensionEntry;

Result<bool> isVisible(CubeConnection& cube, const CategoryRecord& category);
// Whether readers find it; they don't find what only holds rows, nor measures that only others need.
Result<bool> isShown(CubeConnection& cube, const CategoryRecord& category);
// Whether readers without a class surely find all categories of a dimension.
bool findsAll(const CubeConnection& cube, std::uint32_t dimension);
// Of any object with an id. Those that have no access records are visible.
Result<bool> isObjectVisible(CubeConnection& cube, std::uint32_t id);

// Empty: no class, all is visible.
std::span<const ClassRecord> classesInForce(CubeConnection& cube);
// Which categories of a dimension a class sees, whoever reads the cube now.
Result<std::vector<bool>> seenBy(CubeConnection& cube, const ClassRecord& userClass, const DimensionEntry& dimension,
                                 std::span<const CategoryRecord> categories);
// Puts classes in the place of those in force; none: lifts all restrictions. Nothing changes when it fails, or when the
// cube has no classes or may be changed.
Result<> useClasses(CubeConnection& cube, std::span<const std::uint32_t> ids, std::string name);

// Hides the rows that classes leave out, or all, and nothing else: for a member of a virtual cube, which sees to the
// rest.
Result<> maskRows(CubeConnection& cube, std::span<const std::uint32_t> ids, bool all);

}  // namespace local
