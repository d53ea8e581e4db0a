// Explorer and Reporter reports: from one to the other, and duplicates in either mode.
#include <algorithm>

#include "client/cube/cube.h"
#include "client/grid/grid.h"
#include "client/grid/gridstate.h"
#include "client/report/report.h"

namespace report {

namespace {

using grid::AxisId;
using grid::Mode;
using support::TextId;

// An axis without places is enough to rule out the Explorer mode.
bool holdsMembers(const grid::Grid& grid) {
    return grid.axis(AxisId::Rows).count() > 0 && grid.axis(AxisId::Columns).count() > 0;
}

// What no Explorer report can show.
bool holdsMore(const grid::Grid& grid) {
    if (!grid.state().sets.empty()) return true;
    return std::ranges::any_of(grid::allAxes, [&](AxisId id) {
        const grid::Axis& axis = grid.axis(id);
        bool found = axis.content().blocks.size() > 1;
        // The walk can't be ended from inside, so `found` gathers the answer over all members. A
        // calculated expression or blanks on a single one are enough.
        axis.forEachMember([&](const grid::Axis::Home& home) {
            const grid::Member& own = axis.own(home);
            found = found || own.expression != 0 || !own.blanks.empty();
        });
        return found;
    });
}

}  // namespace

bool Report::canSetMode(Mode mode) const {
    // The way to Reporter is always open, and so is staying in the present mode. Only a real
    // change to Explorer needs members on both axes.
    return mode == Mode::Reporter || grid().mode() == mode || holdsMembers(grid());
}

bool Report::setMode(Mode mode) {
    if (grid().mode() == mode) return true;
    if (!canSetMode(mode)) return false;
    if (mode == Mode::Explorer) {
        Question question(TextId::ModeLosesInformation);
        question.isYesNo = false;
        // The user is asked only where something would be lost. His refusal comes before any
        // change to the grid.
        if (holdsMore(grid()) && !program_.user.confirm(question)) return false;
        tell(grid::Hint::ForgetAnchors, {});
    }
    grid::Change change(grid(), mode == Mode::Explorer ? grid::UndoText::ToExplorer : grid::UndoText::ToReporter);
    if (grid().edit().setMode(mode) != grid::Outcome::Done) return false;
    change.done();
    tell(grid::Hint::SelectionCleared, {});
    return true;
}

std::unique_ptr<Report> Report::duplicate(Mode mode) const {
    // The constructor for copies is private, where std::make_unique can't reach it.
    std::unique_ptr<Report> copy(new Report(program_, *this));
    if (copy->grid().mode() == mode) return copy;
    // Only needed before a change of mode; a copy in the same mode has already been returned and
    // keeps its places as they are.
    copy->findCurrentPlaces();
    // Nothing is lost, as this report stays.
    grid::Change change(copy->grid());
    if (copy->grid().edit().setMode(mode) != grid::Outcome::Done) return nullptr;
    change.done();
    // The change of mode belongs to making the copy, so the new report begins without steps back.
    copy->history_.forget();
    return copy;
}

void Report::findCurrentPlaces() {
    for (const AxisId id : grid::allAxes) {
        const grid::Axis& axis = grid().axis(id);
        const grid::Place current = grid().current(id);
        // Zero means that no member is there. With five places on the axis and none at the current
        // one, the current place becomes position 0 on level 0; on an empty axis it becomes
        // NoPosition.
        if (axis.at(current.position, current.level) != 0) continue;
        const grid::Position first = axis.count() > 0 ? 0 : grid::NoPosition;
        if (current.position != first) grid().setCurrent({id, first, 0});
    }
}

}  // namespace report
