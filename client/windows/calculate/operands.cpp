/*
 * Turns the user's selection into operands for calculations and finds where on an axis they stand.
 * Menus and dialogs share the same test of what may be calculated with, so that a command and its
 * category fields agree. An unsuitable selection gives an empty result, not an error.
 */
#include "client/windows/calculate/operands.h"

#include <algorithm>

#include "client/page/actions/edits.h"
#include "client/page/page.h"

namespace windows {

bool isOperand(const grid::Axis& axis, grid::MemberId member) {
    const grid::MemberKind kind = axis.kind(member);
    return member != 0 && kind != grid::MemberKind::Other && kind != grid::MemberKind::Forecast &&
           kind != grid::MemberKind::Placeholder;
}
bool canBeOperand(const grid::Axis& axis, grid::Position position) {
    return isOperand(axis, axis.at(position, 0));
}
// Used both to see whether an axis has any operand and to propose a base for percentages.
grid::Position firstOperand(const grid::Axis& axis) {
    for (grid::Position position = 0; position < axis.count(); ++position)
        if (canBeOperand(axis, position)) return position;
    return grid::NoPosition;
}

std::optional<grid::AxisId> selectedAxis(const actions::Scene& scene) {
    const grid::Selection& selection = scene.page.selection();
    const std::int64_t count = selection.count();
    for (const grid::AxisId id : grid::allAxes)
        if (count > 0 && selection.count(id) == count) return id;
    return {};
}

std::vector<grid::MemberRef> selectedOperands(const actions::Scene& scene) {
    const auto id = selectedAxis(scene);
    if (!id) return {};
    const grid::Axis& axis = actions::axis(scene, *id);
    std::vector<std::pair<grid::Position, grid::MemberRef>> placed;
    for (const grid::MemberRef& each : scene.page.selection().members(*id)) {
        if (each.blank != 0) continue;
        // One unsuitable member empties the whole result, so that nothing is calculated from just
        // a part of the selection.
        if (!isOperand(axis, each.member)) return {};
        placed.emplace_back(axis.next(each.member), each);
    }
    // Compares positions alone; members at the same position, such as nested headings, keep the
    // order of the selection.
    std::ranges::stable_sort(placed, {}, &std::pair<grid::Position, grid::MemberRef>::first);
    std::vector<grid::MemberRef> members;
    for (const auto& [position, member] : placed) members.push_back(member);
    return members;
}

// The position is NoPosition when no level there holds the member, which callers have to check
// for.
grid::Place placeOf(const grid::Axis& axis, const grid::MemberRef& member) {
    const grid::Position position = axis.next(member.member);
    for (int level = 0; level < axis.levels(position); ++level)
        if (axis.at(position, level) == member.member) return {axis.id(), position, level};
    return {axis.id(), grid::NoPosition, 0};
}

}  // namespace windows
