// Captions, keys and icons of what is done to a report, and the menus in which they stand.
#pragma once

#include "client/windows/registry.h"

namespace windows {

// Numbers of menus, of lists in them, and of what the window itself does; those of actions lie below.
enum WindowCommand : int {
    // ---- The menu bar. One without entries isn't shown.
    FileMenu = 1000,
    EditMenu,
    ViewMenu,
    ExploreMenu,
    CalculateMenu,
    FormatMenu,
    DisplayMenu,
    WindowMenu,
    HelpMenu,

    // ---- Menus in these
    DeleteMenu = 1020,
    SelectMenu,
    SwapMenu,
    HideMenu,
    SuppressMenu,
    SharesMenu,
    SummariesMenu,
    ValuesMenu,
    LayersMenu,
    DataMenu,
    TileMenu,
    CrosstabMenu,
    DrillUpMenu,
    DrillDownMenu,
    DrillUpList,
    DrillDownList,
    ToolbarMenu,
    ToolbarList,
    OrderMenu,

    // ---- File
    NewReport = 1100,
    OpenReport,
    CloseReport,
    CloseAll,
    SaveReport,
    SaveReportAs,
    SendReport,
    RecentReports,
    Quit,
    PrintReport,
    SetUpPage,

    // ---- Window and view
    ViewNormal = 1140,
    ViewPageWidth,
    ViewPageLayout,
    NewExplorerReport = 1150,
    NewReporterReport,
    ShowStatusLine,
    CustomizeToolbars,
    NextPane,
    Cascade,
    TileWindows,
    WindowList,
    AboutProgram,
    ShowHelp,
    TakeTour,
    ShowRoadmap,
    BooksMenu,
    BookList,
    MoreHelpList,
    QueryToolList,

    // ---- Reports, with dialogs or the clipboard
    Cut = 1200,
    Copy,
    Paste,
    RenameLabel,
    FindInReport,
    FindInCube,
    FindNext,
    FindPrevious,
    SortReport,
    SortBySelection,
    GoToLayer,
    ShowForecast,
    ShowExplanation,
    ShowPreferences,
    DeleteHidden,
    ShowCalculatedCategories,
    SetSubsetPattern,
    SetBackground,

    // ---- In context menus, where no menu round them says what they do
    HideHere = 1250,
    DeleteHere,
};

void addReportCommands(Registry& registry);

}  // namespace windows
