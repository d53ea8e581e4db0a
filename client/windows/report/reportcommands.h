// Captions, keys and icons of what is done to a report, and the menus in which they stand.
#pragma once

#include "client/windows/registry.h"

namespace windows {

// Numbers of menus and of what the window itself does; those of actions lie below.
enum WindowCommand : int {
    FileMenu = 1000,
    EditMenu,
    ViewMenu,
    ExploreMenu,
    WindowMenu,

    OpenReport,
    CloseReport,
    SaveReport,
    SaveReportAs,
    RecentReports,
    Quit,
    ShowStatusLine,
    CustomizeToolbars,
    WindowList,
};

void addReportCommands(Registry& registry);

}  // namespace windows
