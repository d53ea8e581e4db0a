// Fills a group of an Explorer report from the cube: its owner's children, each with its own ones below it as far as
// the group has levels, and the total behind them.
#pragma once

#include "client/grid/gridstate.h"
#include "client/grid/group.h"

namespace grid {

// A new group that shows a category with its children.
Group explorerGroup(QmdsId dimension, QmdsId owner);

// The categories of a group that have something of their own, shown now or not; by category.
std::vector<Remembered> rememberedOf(const Group& group, const MemberTable& members);

// Works out the tree anew. Members that were there, or had something of their own, keep their numbers.
void fill(Group& group, const GridState& state, AxisId axis);

}  // namespace grid
