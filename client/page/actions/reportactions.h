// What the menus Edit and Explore do to a report.
#pragma once

#include <span>

#include "client/page/actions/action.h"

namespace actions {

enum ReportAction : int {
    Undo = 1,
    Redo,
    SwapRowsAndColumns,
    HideSelected,
    UnhideAll,
};

std::span<const Action> reportActions();

}  // namespace actions
