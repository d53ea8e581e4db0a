// Menus and commands of charts: which displays a report has, nested charts, and 3-D bars that let others through.
#pragma once

#include "client/windows/registry.h"

namespace windows {

enum ChartCommand : int {
    AddDisplayMenu = 8000,
    ChangeDisplayMenu,
    BarsMenu,
    ShowNestedCharts,
    MakeBarsTransparent,
    MakeBarsOpaque,
    RemoveTransparency,
    AddDisplay = 8020,     // and one for each display behind it
    ChangeDisplay = 8040,  // likewise
};

void addCharts(Registry& registry);

}  // namespace windows
