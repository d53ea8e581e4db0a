/*
 * Pairs the number of each report action with a function that runs it and one that says whether it
 * can run. The edits go through change, which hands the grid's editor to a lambda and completes
 * the undo step only when the outcome is Done. Undo and redo go to the report instead, as one
 * template for both ways. The state functions only read the scene.
 */
#include "client/page/actions/reportactions.h"

#include "client/grid/grid.h"
#include "client/page/page.h"
#include "client/report/report.h"

namespace actions {
namespace {

using grid::AxisId;
using report::UndoHistory;

template <UndoHistory::Way way>
void go(const Scene& scene) {
    scene.report.go(way);
}

template <UndoHistory::Way way>
ActionState canGo(const Scene& scene) {
    ActionState state(scene.report.history().can(way));
    const std::string_view label = scene.report.history().label(way);
    // Without a tab, find gives npos and substr keeps the whole label.
    state.caption = label.substr(0, label.find('\t'));  // the key stands in the table of commands
    return state;
}

// One edit as one step. What can't be done leaves no trace.
template <class Edit>
void change(const Scene& scene, grid::UndoText text, Edit&& edit) {
    grid::Change change(scene.report.grid(), text);
    if (edit(scene.report.grid().edit()) == grid::Outcome::Done) change.done();
}

void swapRowsAndColumns(const Scene& scene) {
    change(scene, grid::UndoText::Swap,
           [](grid::Editor& edit) { return edit.swapAxes(AxisId::Rows, AxisId::Columns); });
}

ActionState hasRowsAndColumns(const Scene& scene) {
    const grid::Grid& grid = scene.report.grid();
    return grid.axis(AxisId::Rows).count() > 0 && grid.axis(AxisId::Columns).count() > 0;
}

void hideSelected(const Scene& scene) {
    change(scene, grid::UndoText::HideCategories,
           [&](grid::Editor& edit) { return edit.hide(scene.page.selection().members()); });
}

ActionState hasSelection(const Scene& scene) {
    return !scene.page.selection().isEmpty();
}

void unhideAll(const Scene& scene) {
    change(scene, grid::UndoText::UnhideCategories, [](grid::Editor& edit) {
        bool wasHidden = false;
        // The |= has no short cut, so each axis is tried even after one has given Done. One axis
        // with something hidden is enough to keep the step.
        for (const AxisId axis : {AxisId::Rows, AxisId::Columns, AxisId::Layers})
            wasHidden |= edit.unhide(axis) == grid::Outcome::Done;
        return wasHidden ? grid::Outcome::Done : grid::Outcome::NoMember;
    });
}

ActionState always(const Scene&) {
    return true;
}

constexpr Action actions[] = {
    {Undo, go<UndoHistory::Way::Undo>, canGo<UndoHistory::Way::Undo>},
    {Redo, go<UndoHistory::Way::Redo>, canGo<UndoHistory::Way::Redo>},
    {SwapRowsAndColumns, swapRowsAndColumns, hasRowsAndColumns},
    {HideSelected, hideSelected, hasSelection},
    {UnhideAll, unhideAll, always},
};

}  // namespace

// The table is a constant of the program, so the span stays valid.
std::span<const Action> reportActions() {
    return actions;
}

}  // namespace actions
