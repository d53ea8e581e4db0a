// Puts the members of an axis in order: siblings below their parent. Totals and forecasts keep their places, and so do
// calculations in Reporter reports; in Explorer reports those go with the member that they follow. Ties keep the order
// that they had.
#pragma once

#include <functional>
#include <vector>

#include "client/grid/gridstate.h"

namespace grid {

// The members of a tree in a new order.
using NodeOrder = std::vector<MemberTree::Node>;
using ComesBefore = std::function<bool(MemberTree::Node, MemberTree::Node)>;

NodeOrder orderSiblings(const GridState& state, const Axis& axis, int block, int group, const ComesBefore& comesBefore);
// Gives a group that order; true when it is another one than before.
bool reorder(Group& group, const NodeOrder& order);

// One block of one group with one level: such an axis can be ordered by values, and by ranks.
bool hasOneLevel(const Axis& axis);

// Sorts an axis as its settings say. Without sorting, Explorer groups return to the cube's order.
void sortAxis(GridState& state, AxisId axis);

}  // namespace grid
