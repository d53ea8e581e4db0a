/*
 * Describes the builder's commands as fixed data and lays out its menus and its toolbar; nothing
 * here carries a command out. One table gives an id its label and, where there are any, its help,
 * key and icon. The layouts name commands by id alone and need no labels of their own. A menu is
 * an id as well: where it stands in the list of another menu, it is a submenu there. The functions
 * take nothing and change nothing, so they can be called in any order.
 */
#include "builder/windows/shell/commands.h"

namespace windows {

using desktop::Command;
using desktop::Separator;

namespace {

// The fields go by position: id, label, help, key, icon. Those at the end may be left out, but an
// icon without a key needs an empty string before it, as in ModelProperties; otherwise the icon's
// name would land in the place of the key. The & stands before the letter that picks an entry by
// keyboard. Some help texts have a short second line after \n, such as "New model". The keys given
// here all differ, and a new one should too: Qt treats a key that two active shortcuts share as
// ambiguous. Ctrl+W, for one, belongs to the source viewer.
constexpr Command Table[] = {
    {FileMenu, "&File"},
    {EditMenu, "&Edit"},
    {ViewMenu, "&View"},
    {DiagramMenu, "&Diagram"},
    {RunMenu, "&Run"},
    {ServerMenu, "Ser&ver"},
    {ToolsMenu, "&Tools"},
    {ProgramsMenu, "Other &Programs"},
    {DocumentsMenu, "&Books"},
    {WindowMenu, "&Window"},
    {HelpMenu, "&Help"},
    {RecentModels, "Recent Models"},
    {ToolbarList, "&Toolbars"},
    {WindowList, "Windows"},

    {NewModel, "&New...", "Begins a new model.\nNew model", "Ctrl+N", "document-new"},
    {OpenModel, "&Open...", "Opens a model.\nOpen model", "Ctrl+O", "document-open"},
    {SaveModel, "&Save", "Saves the model.\nSave", "Ctrl+S", "document-save"},
    {SaveModelAs, "Save &As...", "Saves the model under another name.", "Ctrl+Shift+S", "document-save-as"},
    {ModelProperties, "Mo&del Properties...", "Shows the properties of the model.", "", "document-properties"},
    {ViewSuspendedModels, "&View Suspended Models...", "Lists models whose program ended before they were saved."},
    {Print, "&Print...", "Prints the active view.\nPrint", "Ctrl+P", "document-print"},
    {Quit, "&Quit", "Ends the program.", "Ctrl+Q", "application-exit"},

    {Undo, "&Undo", "Takes the last step back.\nUndo", "Ctrl+Z", "edit-undo"},
    {InsertItem, "&Insert Item...", "Inserts an object beside or below the selected one.\nInsert", "Ins", "list-add"},
    {DeleteItem, "&Delete Item", "Deletes the selected object.\nDelete", "Del", "edit-delete"},
    {Properties, "Proper&ties...", "Shows the properties of the selected object.\nProperties", "Alt+Return",
     "document-properties"},
    {Copy, "&Copy", "Copies what is selected.", "Ctrl+C", "edit-copy"},
    {SelectAll, "Select &All", "Selects all that is shown here.", "Ctrl+A", "edit-select-all"},
    {FindCategory, "&Find Category...", "Looks for categories by name.\nFind category", "Ctrl+F", "edit-find"},
    {Preferences, "Pr&eferences...", "Changes how the builder works.", "", "configure"},

    {CategoriesView, "Sho&w Diagram", "Shows the categories of the selected dimension.", "Ctrl+D", "category"},
    {DimensionMapView, "&Dimension Map", "Shows all dimensions with their levels.", "", "dimension"},
    {CubesView, "Dim&vaults", "Shows the Dimvaults that the model makes.", "", "cube"},
    {MeasuresView, "&Measures", "Shows the measures.", "", "measure"},
    {SourcesView, "Data &Sources", "Shows the data sources with their columns.", "", "data-source"},
    {UserClassesView, "&User Classes", "Shows who may open the Dimvaults.", "", "system-users"},
    {SignOnsView, "S&ignons", "Shows the signons of databases.", "", "object-locked"},
    {ExplorerView, "Metadata &Explorer", "Shows what a metadata package offers.", "", "folder-open"},
    {DefaultViews, "De&fault View", "Opens the views that a model has at first."},
    {SourceViewer, "Data Source Vie&wer", "Shows the rows of the selected data source.\nData source viewer", "Ctrl+W",
     "source-viewer"},
    {ShowScope, "S&how Scope", "Marks what the selected object belongs to."},
    {ShowStatusLine, "&Status Line", "Shows or hides the line at the bottom."},
    {CustomizeToolbars, "&Customize...", "Arranges menus and toolbars."},

    {GenerateCategories, "&Generate Categories", "Makes the categories that are in the data.\nGenerate categories",
     "F8", "generate-categories"},
    {CreateCubes, "&Create Dimvaults", "Reads all data and makes the Dimvaults.\nCreate Dimvaults", "F9",
     "create-cubes"},
    {UpdateCubes, "&Update Dimvaults...", "Brings changes of the model into Dimvaults, without their data."},
    {TestBuild, "Test &Build...", "Makes Dimvaults from the first rows."},
    {CheckModel, "Check &Model...", "Says what is wrong with the model."},
    {CheckColumns, "Check Col&umns", "Compares the columns with those of their sources."},
    {CheckLocalCubes, "Check &Local Dimvaults", "Looks whether the files of all Dimvaults are there."},
    {ServerSetup, "S&erver Setup...", "Chooses the build server."},
    {ServerStatus, "Server S&tatus...", "Shows what the build server does."},
    {ServerSynchronize, "&Synchronize", "Makes the models here and on the server the same."},
    {ServerGenerate, "&Generate Server Categories", "Makes the categories on the server."},
    {ServerGenerateSelected, "Generate Categories from Se&lected Source", "Does so from one source only."},
    {ServerCreate, "&Create Server Dimvaults", "Makes the Dimvaults on the server."},
    {ServerCreateSelected, "C&reate Selected Server Dimvault", "Makes one Dimvault on the server."},
    {ServerUpdate, "&Update Server Dimvaults", "Brings changes into the server's Dimvaults."},
    {ServerUpdateSelected, "Up&date Selected Server Dimvault", "Brings changes into one of them."},
    {ServerCheck, "C&heck Server Dimvaults", "Looks whether their files are there."},
    {ServerRestoreClient, "Restore Cl&ient Model From Server", "Replaces the model here."},
    {ServerRestoreServer, "Restore Ser&ver Model From Client", "Replaces the server's model."},

    {AutoDesign, "Run Auto&Design", "Proposes dimensions and measures from the data sources."},
    {DateWizard, "Date &Wizard...", "Makes a time dimension step by step."},
    {GenerateDateCategories, "Generate &Date Categories...", "Makes the categories of a time dimension."},
    {CleanHouse, "C&lean House...", "Deletes categories that the data no longer has."},
    {ResetPartitions, "&Reset Partitions", "Forgets the partitions that were set by hand."},
    {CurrencyTables, "C&urrency Table...", "Shows currencies and their rates."},
    {RemoveCurrencyTable, "Remove Currenc&y Table", "Removes all currencies from the model."},
    {UserClassBrowser, "U&ser Class Browser...", "Chooses user classes of the security directory."},
    {UpdateFromDirectory, "Update Ward&hold Information...", "Takes over what the security directory has by now."},
    {TestConnection, "&Test Connection", "Starts the program that tests connections."},
    {StartQueryTool, "&Ravelin", "Starts the query tool."},
    {StartClient, "&Quellmark", "Shows the first Dimvault of the model.", "", "cube"},
    {StartCronwell, "&Cronwell", "Starts Cronwell."},
    {StartDirectoryTool, "&Wardhold", "Starts the administration of the security directory."},

    {NewWindow, "&New Window", "Opens another window of the active view."},
    {ArrangeWindows, "Arrange by &Default", "Puts all windows back to their places.", "", "view-grid"},

    {HelpContents, "&Help", "Opens the help.", "", "help-contents"},
    {UserGuide, "&User Guide", "Opens the guide for modellers."},
    {StepByStep, "&Step by Step", "Opens the guide that builds a first model."},
    {AdministrationGuide, "&Administration Guide", "Opens the guide for administrators."},
    {NewFeatures, "&New Features", "Says what this version has that others hadn't."},
    {ModelTextGuide, "&Model Text Reference", "Opens the description of models as text."},
    {InstallationGuide, "&Installation Guide", "Opens the guide for installing the suite."},
    {DocumentationRoadmap, "&Documentation Roadmap", "Says what there is to read."},
    {ReleaseNotes, "&Release Notes", "Says what is new."},
    {WebLink, "On the &Web", "Opens the page of the suite."},
    {AboutModel, "About &Model...", "Says what the model consists of."},
    {About, "&About Loomwright", "Says which version this is.", "", "help-about"},

    // In context menus
    {CreateSelectedCube, "&Create Selected Dimvault", "Makes this Dimvault.", "", "create-cubes"},
    {UpdateSelectedCube, "Upd&ate Selected Dimvault...", "Brings changes of the model into this Dimvault."},
    {ViewCube, "&View Dimvault", "Opens this Dimvault in Quellmark."},
    {PartitionStatus, "Dimvault Partition &Status...", "Shows how this Dimvault is divided."},
    {CompressCube, "Compress Dimvault &Now", "Packs the file of this Dimvault."},
    {CreateDrillDown, "C&reate Drill-Down", "Begins another drill path here."},
    {DeleteDrillDown, "D&elete Drill-Down", "Deletes this drill path."},
    {InsertLevel, "Insert &Level...", "Inserts a level below."},
    {AddView, "&Add New View...", "Adds a view of this dimension."},
    {OmitDimension, "&Omit Dimension", "Hides this dimension from the user class."},
    {ResetView, "&Reset View From Parent", "Shows the user class what the class above it sees."},
    {UseCustomView, "Use &Custom View", "Gives the user class a view of its own, in which categories can be left out."},
    {GenerateFromSource, "&Generate Categories from Data Source", "Makes the categories that this source has.", "",
     "generate-categories"},
    {ModifyColumns, "&Modify Columns...", "Compares and changes the columns of this source."},
    {InsertColumn, "I&nsert Column...", "Inserts a column."},
    {ShowReference, "Show &Reference...", "Shows where this column is used."},
    {SynchronizeQuery, "S&ynchronize Query", "Takes over what the package has by now."},
    {ImportSecurity, "I&mport Security", "Takes user classes over from the package."},
    {InsertPackageQuery, "Insert &Framewell Query", "Inserts a query of this package."},
};

}  // namespace

// A view of the constant array. Nothing is copied, and as the array lives as long as the program,
// the span and pointers into it stay valid. The entries come in the order in which they are
// written, menus and lists first, so whoever needs a certain id has to look for it.
std::span<const Command> commandTable() {
    return Table;
}

// Gives the entries of each menu in the order in which they are shown. Three of the eleven menus
// stand inside others: ServerMenu in RunMenu, ProgramsMenu in ToolsMenu and DocumentsMenu in
// HelpMenu. RecentModels, ToolbarList and WindowList have a label in the table but no list here.
// Views such as MeasuresView aren't listed either; the Separator at the start of ViewMenu divides
// them from DefaultViews. The commands that the table has for context menus are in none of these
// lists, so a command missing here isn't necessarily forgotten.
const std::vector<Menu>& menus() {
    static const std::vector<Menu> all{
        {FileMenu,
         {NewModel, OpenModel, SaveModel, SaveModelAs, Separator, ModelProperties, ViewSuspendedModels, Separator,
          Print, Separator, RecentModels, Separator, Quit}},
        {EditMenu,
         {Undo, Separator, InsertItem, DeleteItem, Properties, Separator, Copy, SelectAll, Separator, FindCategory,
          Separator, Preferences}},
        {ViewMenu,  // begins with all kinds of views
         {Separator, DefaultViews, SourceViewer, ShowScope, Separator, ToolbarList, ShowStatusLine, CustomizeToolbars}},
        {DiagramMenu, {}},  // there while a diagram is the active view
        {RunMenu,
         {GenerateCategories, CreateCubes, UpdateCubes, TestBuild, Separator, CheckModel, CheckColumns, CheckLocalCubes,
          Separator, ServerMenu}},
        {ServerMenu,
         {ServerSetup, ServerStatus, ServerSynchronize, Separator, ServerGenerate, ServerGenerateSelected, ServerCreate,
          ServerCreateSelected, ServerUpdate, ServerUpdateSelected, ServerCheck, Separator, ServerRestoreClient,
          ServerRestoreServer}},
        {ToolsMenu,
         {AutoDesign, DateWizard, GenerateDateCategories, Separator, CleanHouse, ResetPartitions, Separator,
          CurrencyTables, RemoveCurrencyTable, Separator, UserClassBrowser, UpdateFromDirectory, Separator,
          TestConnection, ProgramsMenu}},
        {ProgramsMenu, {StartQueryTool, StartClient, StartCronwell, StartDirectoryTool}},
        {WindowMenu, {NewWindow, ArrangeWindows, Separator, WindowList}},
        {DocumentsMenu, {UserGuide, StepByStep, AdministrationGuide, NewFeatures, ModelTextGuide, InstallationGuide}},
        {HelpMenu,
         {HelpContents, DocumentsMenu, DocumentationRoadmap, ReleaseNotes, WebLink, Separator, AboutModel, About}},
    };
    // The list is made at the first call and kept to the end of the program, so the reference
    // stays valid. C++ makes such a static only once, even if several threads come here together.
    return all;
}

// The menus of the bar, in their order, which is independent of the order in menus(). Eight of the
// eleven stand here; the others are reached through Run, Tools and Help. A new menu has to be
// named either here or in the list of another menu, or neither of the two layouts leads to it.
std::vector<int> topMenus() {
    // DiagramMenu is named although its list in menus() is empty, which keeps its place between
    // View and Run.
    return {FileMenu, EditMenu, ViewMenu, DiagramMenu, RunMenu, ToolsMenu, WindowMenu, HelpMenu};
}

// Eleven commands in five groups, with a Separator between each two. All of them have an icon in
// the table and a short second line in their help: GenerateCategories has "generate-categories"
// and "Generate categories". Give a command both before adding it here; TestBuild, for example,
// has neither and would come without a picture.
std::vector<int> standardToolbar() {
    // Each call makes a new vector, so a caller may rearrange what it gets and still find the
    // standard order at the next call.
    return {NewModel,   OpenModel, SaveModel,          Separator,   Undo,      Separator,    InsertItem,  DeleteItem,
            Properties, Separator, GenerateCategories, CreateCubes, Separator, FindCategory, SourceViewer};
}

}  // namespace windows
