// What categories become when they are added to a Reporter report.
#pragma once

#include <span>

#include "client/grid/gridstate.h"
#include "client/grid/outlineedits.h"

namespace grid {

// Their members, the top ones at depth 1; empty when there is nothing to add, or nobody who could calculate it.
Outline makeMembers(GridState& state, std::span<const QmdsId> categories, AddOptions options);

}  // namespace grid
