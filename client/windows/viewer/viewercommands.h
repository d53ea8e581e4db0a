// Commands of the viewer: its buttons and context menus.
#pragma once

#include <span>

namespace windows {

enum ViewerCommand : int {
    ShowViewer = 3100,
    LongNames,
    EditSubset,
    RenameSubset,
    RemoveSubset,
    RunSubset,
    ExplainChosen,
    ExplorerButtons,  // menus
    ReporterButtons,
    ButtonPlaces,
    ButtonsAbove,  // from here on in the order of ButtonSide
    ButtonsBelow,
    ButtonsLeft,
    ButtonsRight
};

std::span<const int> subsetMenu();

}  // namespace windows
