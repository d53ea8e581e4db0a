/*
 * Checks a selection against what Explorer calculations accept and names the message for the first
 * rule it breaks. The checks go from the selection as a whole, over the places of its members, to
 * the limits of the wanted operation. Later checks build on earlier ones: the members are read
 * from the one axis that was found to hold them all. Nothing is changed here.
 */
#include "client/page/calculating.h"

#include <algorithm>
#include <array>
#include <limits>

namespace page {

using grid::AxisId;
using support::TextId;
using Operation = grid::CalculationRequest::Operation;

namespace {

constexpr std::int64_t Any = std::numeric_limits<std::int64_t>::max();

struct Operands {
    Operation operation;
    std::int64_t least, most;
};
// Both bounds are inclusive, so Growth takes exactly two. An operation that is not listed, such as
// Add, has no limits. A least of 0 does not let an empty selection through, as refusal() turns
// that away before it looks here.
constexpr Operands operands[] = {
    {Operation::Divide, 0, 2},     {Operation::Percent, 0, 2},       {Operation::Power, 0, 2},
    {Operation::Accumulate, 0, 1}, {Operation::PercentOfBase, 0, 1}, {Operation::CumulativePercent, 0, 1},
    {Operation::Rollup, 2, Any},   {Operation::Growth, 2, 2},
};

// All in one group, on one level of it.
bool areOnOneLevel(const grid::Axis& axis, const std::vector<grid::MemberRef>& members) {
    // Without a home there is no tree to ask, so the depth counts as 0.
    const auto placeOf = [&](const grid::MemberRef& each) {
        const grid::Axis::Home home = axis.home(each.member);
        return std::array{home.block, home.group, home ? axis.group(home).tree->depthOf(home.node) : 0};
    };
    return std::ranges::all_of(members, [&](const auto& each) { return placeOf(each) == placeOf(members.front()); });
}

}  // namespace

std::optional<TextId> refusal(const grid::Grid& report, const grid::Selection& selection, const Calculating& wanted) {
    if (report.mode() != grid::Mode::Explorer) return std::nullopt;  // no such limits there
    const std::int64_t count = selection.count();
    // An axis holds the whole selection when its own count equals the total. With nothing selected
    // 0 equals 0 and the first axis is taken; the test for no members then refuses.
    const AxisId* on = std::ranges::find_if(grid::allAxes, [&](AxisId axis) { return selection.count(axis) == count; });
    if (on == std::end(grid::allAxes)) return TextId::OperandsOfSeveralDimensions;
    if (wanted.overGroup && count > 1) return TextId::GroupCalculationInExplorer;

    const grid::Axis& axis = report.axis(*on);
    const std::vector<grid::MemberRef> members = selection.members(*on);
    if (members.empty() || !areOnOneLevel(axis, members)) return TextId::OperandsOfSeveralLevels;
    const auto isOther = [&](const auto& each) { return axis.kind(each.member) == grid::MemberKind::Other; };
    if (std::ranges::any_of(members, isOther)) return TextId::OperandIsOther;

    const Operands* limits = std::ranges::find(operands, wanted.operation, &Operands::operation);
    if (limits == std::end(operands)) return std::nullopt;
    if (count < limits->least) return TextId::RollupNeedsOperands;
    if (count > limits->most) return TextId::TooManyOperands;
    const bool isGrowth = wanted.operation == Operation::Growth;
    const auto isPlain = [&](const auto& each) { return axis.kind(each.member) == grid::MemberKind::Plain; };
    // For Growth two operands are not enough: both must be plain members, and not on Layers.
    if (isGrowth && (*on == AxisId::Layers || !std::ranges::all_of(members, isPlain)))
        return TextId::OperandsOfSeveralLevels;
    return std::nullopt;
}

}  // namespace page
