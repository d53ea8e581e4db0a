// What the user has selected to calculate with.
#pragma once

#include <vector>

#include "client/grid/axis.h"
#include "client/page/actions/action.h"
#include "client/windows/dialogs/placelist.h"

namespace windows {

// Categories, calculations and ranks; never forecasts, "Other", or the place of an empty subset.
bool isOperand(const grid::Axis& axis, grid::MemberId member);
bool canBeOperand(const grid::Axis& axis, grid::Position position);  // the innermost heading there
grid::Position firstOperand(const grid::Axis& axis);                 // NoPosition when there is none
inline constexpr PlaceChoice Operands{canBeOperand, "category can't be used in calculations"};

inline constexpr std::size_t LongestLabel = 255;  // of what is made of them, in characters

// The axis on which all of the selection stands; nothing where there is none.
std::optional<grid::AxisId> selectedAxis(const actions::Scene& scene);
// In the order in which they stand there, without selected blank lines; none when one of them is no operand.
std::vector<grid::MemberRef> selectedOperands(const actions::Scene& scene);
// The last place of these, behind which what is made of them goes.
grid::Place placeOf(const grid::Axis& axis, const grid::MemberRef& member);

}  // namespace windows
