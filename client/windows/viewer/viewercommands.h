// Commands of the viewer: its buttons and context menus.
#pragma once

#include <span>
#include <vector>

#include "client/grid/terms.h"

namespace windows {

enum ViewerCommand : int {
    ShowViewer = 3100,
    LongNames,
    EditSubset,
    RenameSubset,
    RemoveSubset,
    RunSubset,
    ExplainChosen
};

std::span<const int> buttons(grid::Mode mode);
std::vector<int> categoryMenu(grid::Mode mode);
std::span<const int> subsetMenu();

}  // namespace windows
