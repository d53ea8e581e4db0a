// Changes to a group's members as an indented list. Places are indexes into the outline.
#pragma once

#include <cstddef>

#include "client/grid/group.h"
#include "client/grid/membertree.h"

namespace grid {

using Outline = MemberTree::Outline;

// Behind the last entry below one.
std::size_t subtreeEnd(const Outline& outline, std::size_t place);
// Puts entries, whose depths count from 1, in front of a place, the top ones at `depth`.
void insertEntries(Outline& outline, std::size_t place, std::uint32_t depth, const Outline& entries);
// A member's subtree as an outline of its own.
Outline subtree(const Outline& outline, std::size_t place);
void removeSubtree(Outline& outline, std::size_t place);

// Which of a group's levels goes or comes when its tree gets another depth.
enum class LevelSide : std::uint8_t { Innermost, Outermost };
// Gives a Reporter group its new members. One that only repeats the member over it, without neighbours, goes.
void setOutline(Group& group, Outline outline, LevelSide side = LevelSide::Innermost);

// After members went: groups and blocks without any go, too.
void dropEmptyGroups(AxisContent& content);

}  // namespace grid
