// What names a position's cells: its categories, the rollup behind "Other", and what stands for a total.
#pragma once

#include <optional>
#include <vector>

#include "client/grid/axis.h"
#include "client/grid/coordinates.h"

namespace grid {

struct GridState;

// Adds the categories of a group's leaf. False where it is a calculation.
bool addCoordinates(const GridState& state, const Axis& axis, const Axis::Home& leaf, std::vector<QmdsId>& ids);

// Of all groups at a position of the current list; nothing where one of them is a calculation, nor for "Other".
std::optional<std::vector<QmdsId>> coordinatesAt(const GridState& state, AxisId axis, Position position);

// All that 80/20 gathered on an axis.
Tuple gatheredTuple(const Axis& axis);

enum class TotalOf : std::uint8_t { WholeAxis, InnermostGroup };

// The coordinates of a position with its groups replaced by their totals: an Explorer group's owner, or the rollup of a
// Reporter group's top members without calculations. Measures have no total, so their group stays as it is.
Tuple totalAt(const GridState& state, const Axis& axis, Position position, List list, TotalOf which);

// The leaf that shows a member's own figures: itself, or the total below it; NoNode when there is none.
MemberTree::Node ownLeaf(const MemberTree& tree, MemberTree::Node node);

}  // namespace grid
