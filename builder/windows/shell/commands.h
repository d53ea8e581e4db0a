// All commands of the builder by number, and where they stand in menus and toolbar. The numbers are kept in users'
// toolbars, so they never change.
#pragma once

#include <span>
#include <vector>

#include "desktop/commands/command.h"

namespace windows {

enum CommandId : int {
    // Menus
    FileMenu = 1,
    EditMenu,
    ViewMenu,
    DiagramMenu,
    RunMenu,
    ServerMenu,
    ToolsMenu,
    ProgramsMenu,
    DocumentsMenu,
    WindowMenu,
    HelpMenu,
    // Entries that are made while a menu opens
    RecentModels = 101,
    ToolbarList,
    WindowList,

    NewModel = 57600,
    OpenModel = 57601,
    SaveModel = 57603,
    SaveModelAs = 57604,
    Print = 57607,
    Copy = 57634,
    SelectAll = 57642,
    Undo = 57643,
    Quit = 57665,
    About = 57664,
    HelpContents = 57666,
    NewWindow = 57648,
    ShowStatusLine = 59393,

    // The selected object
    CreateSelectedCube = 7205,
    Properties = 7211,
    InsertItem = 7212,
    DeleteItem = 7213,
    CreateDrillDown = 7214,
    DeleteDrillDown = 7215,
    ShowScope = 7217,
    GenerateFromSource = 7220,
    ModifyColumns = 7260,
    ShowReference = 7326,
    InsertColumn = 7328,
    UpdateSelectedCube = 7339,
    ViewCube = 7341,
    PartitionStatus = 7343,
    CompressCube = 7345,
    AddView = 7400,
    OmitDimension = 7359,
    ResetView = 7361,
    UseCustomView = 7363,
    InsertLevel = 7523,
    SynchronizeQuery = 7549,
    ImportSecurity = 7551,
    InsertPackageQuery = 7574,

    // The model
    ViewSuspendedModels = 7206,
    ModelProperties = 7207,
    CurrencyTables = 7208,
    RemoveCurrencyTable = 7209,
    Preferences = 7210,
    GenerateCategories = 7219,
    CreateCubes = 7221,
    GenerateDateCategories = 7223,
    TestBuild = 7224,
    UpdateCubes = 7409,
    AutoDesign = 7256,
    ResetPartitions = 7257,
    DateWizard = 7258,
    CheckColumns = 7259,
    CheckModel = 7261,
    CleanHouse = 7262,
    CheckLocalCubes = 7264,
    UpdateFromDirectory = 7284,
    FindCategory = 7407,
    TestConnection = 7408,
    UserClassBrowser = 7589,

    // The build server
    ServerStatus = 7225,
    ServerSynchronize = 7226,
    ServerGenerate = 7227,
    ServerGenerateSelected = 7228,
    ServerCreate = 7229,
    ServerCreateSelected = 7230,
    ServerUpdate = 7231,
    ServerUpdateSelected = 7232,
    ServerSetup = 7233,
    ServerCheck = 7234,
    ServerRestoreClient = 7235,
    ServerRestoreServer = 7236,

    // Views; also the numbers of their kinds
    CategoriesView = 7237,
    DimensionMapView = 7265,
    CubesView = 7266,
    MeasuresView = 7267,
    SourcesView = 7268,
    UserClassesView = 7269,
    SignOnsView = 7270,
    ExplorerView = 7272,
    DefaultViews = 7271,
    SourceViewer = 7570,
    ArrangeWindows = 7557,
    CustomizeToolbars = 7580,

    // Other programs and documents
    StartQueryTool = 7252,
    StartClient = 7253,
    StartCronwell = 7254,
    StartDirectoryTool = 7255,
    UserGuide = 7274,
    StepByStep = 7275,
    AdministrationGuide = 7276,
    NewFeatures = 7278,
    ModelTextGuide = 7279,
    InstallationGuide = 7280,
    ReleaseNotes = 7588,
    DocumentationRoadmap = 7412,
    WebLink = 7540,
    AboutModel = 7282,

    OwnCommands = 10000,  // from here on those of folders that add a table of their own
};

std::span<const desktop::Command> commandTable();

struct Menu {
    int id;
    std::vector<int> entries;
};
const std::vector<Menu>& menus();  // with those below others
std::vector<int> topMenus();
std::vector<int> standardToolbar();

}  // namespace windows
