// How actions change a report.
#pragma once

#include "client/grid/grid.h"
#include "client/page/actions/action.h"
#include "client/report/report.h"

namespace actions {

// One edit as one step for undo. What can't be done leaves no trace.
template <class Edit>
bool change(const Scene& scene, grid::UndoText text, Edit&& edit) {
    grid::Change change(scene.report.grid(), text);
    if (edit(scene.report.grid().edit()) != grid::Outcome::Done) return false;
    change.done();
    return true;
}

// The same for what a report keeps as settings.
template <class Edit>
void changeSettings(const Scene& scene, grid::UndoText text, Edit&& edit) {
    grid::Grid& grid = scene.report.grid();
    grid::Settings settings = grid.settings();
    edit(settings);
    if (settings == grid.settings()) return;
    grid::Change change(grid, text);
    grid.set(settings);
    change.done();
}

inline bool isExplorer(const Scene& scene) {
    return scene.report.grid().mode() == grid::Mode::Explorer;
}
inline const grid::Axis& axis(const Scene& scene, grid::AxisId id) {
    return scene.report.grid().axis(id);
}

// A tick, and whether it can be changed.
inline ActionState ticked(bool isChecked, bool isEnabled = true) {
    ActionState state(isEnabled);
    state.isChecked = isChecked;
    return state;
}
inline ActionState always(const Scene&) {
    return true;
}

}  // namespace actions
