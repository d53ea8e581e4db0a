/*
 * Describes the commands for editing, exploring and arranging displays, and the menus that hold
 * them. The tables give each number its words, keys and picture, while the actions behind the
 * numbers come from the functions of the actions folder. One function registers both together and
 * then adds the menus, which refer to commands and submenus by number alone. Some numbers in the
 * menus belong to tables of other folders, such as those for sorting, ranking and finding.
 */
#include "client/windows/report/reportcommands.h"

#include "client/page/actions/reportactions.h"
#include "client/windows/calculate/calculationcommands.h"
#include "client/windows/charts/chartcommands.h"

namespace windows {
namespace {

using desktop::Command;
using desktop::Separator;
using namespace actions;

// The values of a row go by position: number, caption, help text, keys, picture. A row with a
// picture but no keys therefore needs an empty string between, as DeleteHere has. In the caption
// "&" marks the key, and in the help text a line break parts the sentence from a short name.
// Several keys are parted by a semicolon, as for Redo. HideHere and DeleteHere serve the context
// menu, where captions must make sense without a parent menu. DeleteHere names no key, since "Del"
// already belongs to DeleteMembers and Qt treats a key used twice as ambiguous.
constexpr Command editCommands[] = {
    {Undo, "&Undo", "Takes back the last change.\nUndo", "Ctrl+Z", "edit-undo"},
    {Redo, "&Redo", "Does again what was taken back.\nRedo", "Ctrl+Y; Ctrl+Shift+Z", "edit-redo"},
    {DeleteMenu, "&Delete"},
    {DeleteMembers, "&Category(s)", "Deletes the selected categories.\nDelete", "Del", "edit-delete"},
    {DeleteRank, "Delete Ra&nk", "Deletes the selected rank.\nDelete rank"},
    {DeleteCalculation, "Delete Ca&lculation", "Deletes the selected calculation.\nDelete calculation"},
    {DeleteLevel, "&Level", "Deletes the level of the current heading.\nDelete level"},
    {DeleteCurrentLayer, "Curre&nt Layer", "Deletes the layer in sight.\nDelete current layer"},
    {DeleteAllLayers, "All Lay&ers", "Deletes all layers.\nDelete all layers"},
    {InsertBlanks, "Insert &Blank(s)", "Inserts a blank behind each selected category.\nInsert blanks"},
    {SelectMenu, "&Select"},
    {SelectRows, "&Rows", "Selects all rows of the active report.\nSelect rows"},
    {SelectColumns, "&Columns", "Selects all columns of the active report.\nSelect columns"},
    {SelectLayers, "&Layers", "Selects all layers of the active report.\nSelect layers"},
    {SelectReport, "Entire Re&port", "Selects the entire report.\nSelect all", "Ctrl+A"},
    {SelectNothing, "&Nothing", "Takes all selections back.\nSelect nothing"},
    {SelectSubset, "Select S&ubset", "Selects the categories of the current subset.\nSelect subset"},
    {BreakSubset, "Brea&k Subset", "Turns the current subset into plain categories.\nBreak subset"},
    {DeleteSubset, "&Subset", "Deletes the current subset.\nDelete subset"},
    {HideHere, "&Hide", "Hides all selected categories.\nHide"},
    {DeleteHere, "&Delete", "Deletes the selected categories.\nDelete", "", "edit-delete"},
    {EditLabel, "Edit Label in Place", "Edits the label of the current heading where it stands.\nEdit label"},
};

// Rows with just a number and a caption, such as SwapMenu or DataMenu, are submenus; what they
// hold is listed in addReportCommands. Captions there are read after that of the submenu, so
// "&Rows Only" occurs below both suppressions, and the help text has to say which one is meant.
// Marked keys need to differ within one menu: the entries for both axes mark the "a" of "and",
// because "R" and "C" are taken by the entries for one axis. DrillUp and DrillDown are commands
// with keys, while DrillUpMenu and DrillDownMenu open lists of categories.
constexpr Command exploreCommands[] = {
    {DrillDown, "Drill &Down", "Drills down on current category.\nDrill Down", "Alt+Down", "drill-down"},
    {DrillUp, "Drill &Up", "Drills up on current category.\nDrill Up", "Alt+Up", "drill-up"},
    {SwapMenu, "S&wap"},
    {SwapRowsAndColumns, "&Rows and Columns", "Exchanges the positions of rows and columns.\nSwap Rows and Columns", "",
     "swap-axes"},
    {SwapRowsAndLayers, "Rows and &Layers", "Exchanges the positions of rows and layers.\nSwap rows and layers"},
    {SwapColumnsAndLayers, "&Columns and Layers",
     "Exchanges the positions of columns and layers.\nSwap columns and layers"},
    {SortAgain, "Re-S&ort", "Sorts the report again as it was sorted last.\nRe-Sort"},
    {HideMenu, "&Hide"},
    {HideSelected, "&Selected Categories", "Hides all selected categories.\nHide"},
    {HideUnselected, "&Unselected Categories", "Hides all unselected categories.\nHide unselected"},
    {HideAboveLowest, "&Above Lowest Categories",
     "Hides all information above the lowest category level selected.\nHide above lowest"},
    {Unhide, "U&nhide", "Unhides all hidden categories.\nUnhide"},
    {SuppressMenu, "&Zero Suppression"},
    {SuppressBoth, "Rows &and Columns", "Hides rows and columns without values.\nSuppress zeros", "", "suppress-zeros"},
    {SuppressRows, "&Rows Only", "Hides rows without values.\nSuppress zeros in rows"},
    {SuppressColumns, "&Columns Only", "Hides columns without values.\nSuppress zeros in columns"},
    {SharesMenu, "80/&20 Suppression"},
    {SharesOfBoth, "Rows &and Columns", "Shows what makes up 80% and gathers the rest.\n80/20 suppression", "",
     "eighty-twenty"},
    {SharesOfRows, "&Rows Only", "Shows the rows that make up 80% and gathers the rest.\n80/20 suppression of rows"},
    {SharesOfColumns, "&Columns Only",
     "Shows the columns that make up 80% and gathers the rest.\n80/20 suppression of columns"},
    {SummariesMenu, "Show Su&mmary"},
    {SummaryOfRows, "&Rows", "Show Summary for Rows.\nSummary of rows"},
    {SummaryOfColumns, "&Columns", "Show Summary for Columns.\nSummary of columns"},
    {SummaryOfLayers, "&Layers", "Show Summary for Layers.\nSummary of layers"},
    {SummariesAtLevel, "Hide &Summaries at this Level",
     "Shows or hides the summaries on the level of the current heading.\nSummaries at this level"},
    {ValuesMenu, "Show &Values As"},
    {ShowValues, "&Value", "Shows values as numbers.\nValues"},
    {ShowRowTotals, "% of &Row Total", "Shows values as a percentage of each row's total.\n% of row total"},
    {ShowColumnTotals, "% of &Column Total", "Shows values as a percentage of each column's total.\n% of column total"},
    {ShowLayerTotals, "% of &Layer Total", "Shows values as a percentage of each layer's total.\n% of layer total"},
    {ShowGrandTotals, "% of &Grand Total", "Shows values as a percentage of the grand total.\n% of grand total"},
    {ShowRowSubtotals, "% of Ro&w Subtotal", "Shows values as a percentage of each row's subtotal.\n% of row subtotal"},
    {ShowColumnSubtotals, "% of Colum&n Subtotal",
     "Shows values as a percentage of each column's subtotal.\n% of column subtotal"},
    {LayersMenu, "&Layers"},
    {PreviousLayer, "&Previous Layer", "Shows the previous layer.\nPrevious layer"},
    {NextLayer, "&Next Layer", "Shows the next layer.\nNext layer"},
    {OverridePrecedence, "Override &Precedence",
     "Works this calculation out last where it meets others.\nOverride precedence"},
    {ChangeMode, "Change to Re&porter", "Changes between Explorer and Reporter mode.\nChange mode"},
    {DataMenu, "&Get Data"},
    {GetDataNow, "&Now", "Updates data in a report on request.\nGet data now", "F9"},
    {GetDataAutomatically, "&Automatically", "Updates data in a report automatically.\nGet data automatically"},
    {DrillUpMenu, "Drill &Up"},
    {DrillDownMenu, "Drill &Down"},
};

// NextDisplay and PreviousDisplay turn the whole stack and undo each other: with A in front of B
// and C, the first gives C, A, B, and the second leads back to A, B, C. BringToFront and
// SendToBack move the active display instead. The numbers for tiling are named after the
// arrangement, not after the caption: TileBelow is "Horizontally", one above another. Likewise
// OutlineLayout is "Indented 1", with rows below their total, and IndentedLayout is "Indented 2",
// with rows above it.
constexpr Command displayCommands[] = {
    {DeleteDisplay, "&Delete Display", "Deletes the active display.\nDelete display"},
    {OrderMenu, "&Order"},
    {NextDisplay, "&Next Display to Front", "Brings the display at the back to the front.\nNext display"},
    {PreviousDisplay, "&Previous Display to Front", "Sends the display in front to the back.\nPrevious display"},
    {BringToFront, "Bring to &Front", "Brings the active display to the front.\nBring to front", "Ctrl+PgUp"},
    {SendToBack, "Send to &Back", "Sends the active display to the back.\nSend to back", "Ctrl+PgDown"},
    {TileMenu, "T&ile Displays"},
    {TileBestFit, "&Best Fit", "Tiles the displays so that each has much room.\nBest fit"},
    {TileBelow, "&Horizontally", "Tiles the displays one above another.\nTile horizontally"},
    {TileBeside, "&Vertically", "Tiles the displays side by side.\nTile vertically"},
    {CrosstabMenu, "&Crosstab Layout"},
    {StandardLayout, "&Standard", "Gives each level of rows a column of its own.\nStandard layout"},
    {OutlineLayout, "Indented &1", "Indents rows below their total.\nIndented 1"},
    {IndentedLayout, "Indented &2", "Indents rows above their total.\nIndented 2"},
    {HighlightSubsets, "&Highlight Subsets", "Marks the categories that subsets brought.\nHighlight subsets"},
};

// One menu with its entries in the order shown; the vector lets the lists differ in length.
struct MenuOf {
    int menu;
    std::vector<int> entries;
};

}  // namespace

void addReportCommands(Registry& registry) {
    // Actions and rows go in together because they share their numbers. A number that an earlier
    // call has registered makes the registry throw, so a new command needs one that is free in the
    // whole program.
    registry.add(editActions(), editCommands);
    registry.add(exploreActions(), exploreCommands);
    registry.add(displayActions(), displayCommands);
    // Submenus stand among the entries by their own number and have a row of their own further
    // down, as DeleteMenu does within EditMenu. The registry does not check entries against the
    // commands, so a menu may name one that another folder registers later. The drill menus hold
    // one number each in place of fixed commands, because the categories on offer depend on what
    // is current.
    const MenuOf menus[] = {
        {EditMenu,
         {Undo, Redo, Separator, Cut, Copy, Paste, DeleteMenu, Separator, InsertBlanks, BreakSubset, SelectMenu,
          RenameLabel, Separator, FindInReport, FindNext, FindPrevious, FindInCube, Separator, ShowPreferences}},
        {DeleteMenu,
         {DeleteMembers, DeleteLevel, DeleteSubset, Separator, DeleteCurrentLayer, DeleteAllLayers, DeleteHidden}},
        {SelectMenu, {SelectRows, SelectColumns, SelectLayers, SelectReport, SelectSubset, Separator, SelectNothing}},
        {ExploreMenu,
         {DrillDown,
          DrillUp,
          Separator,
          SwapMenu,
          SortReport,
          SortAgain,
          RankReport,
          RankAgain,
          Separator,
          HideMenu,
          Unhide,
          SuppressMenu,
          SharesMenu,
          Separator,
          SummariesMenu,
          ValuesMenu,
          LayersMenu,
          Separator,
          ShowCalculatedCategories,
          ChangeMode,
          DataMenu}},
        {SwapMenu, {SwapRowsAndColumns, SwapRowsAndLayers, SwapColumnsAndLayers}},
        {HideMenu, {HideSelected, HideUnselected, HideAboveLowest}},
        {SuppressMenu, {SuppressBoth, SuppressRows, SuppressColumns}},
        {SharesMenu, {SharesOfBoth, SharesOfRows, SharesOfColumns}},
        {SummariesMenu, {SummaryOfRows, SummaryOfColumns, SummaryOfLayers, Separator, SummariesAtLevel}},
        {ValuesMenu,
         {ShowValues, Separator, ShowRowTotals, ShowColumnTotals, ShowLayerTotals, ShowGrandTotals, Separator,
          ShowRowSubtotals, ShowColumnSubtotals}},
        {LayersMenu, {PreviousLayer, NextLayer, GoToLayer}},
        {DataMenu, {GetDataNow, GetDataAutomatically}},
        {DisplayMenu,
         {AddDisplayMenu, ChangeDisplayMenu, DeleteDisplay, TileMenu, OrderMenu, Separator, ShowNestedCharts, BarsMenu,
          CrosstabMenu, HighlightSubsets}},
        {OrderMenu, {NextDisplay, PreviousDisplay, Separator, BringToFront, SendToBack}},
        {TileMenu, {TileBestFit, TileBelow, TileBeside}},
        {CrosstabMenu, {StandardLayout, OutlineLayout, IndentedLayout}},
        {DrillUpMenu, {DrillUpList}},
        {DrillDownMenu, {DrillDownList}},
    };
    // Entries are appended and copied, so the table may end with this function. If another folder
    // has filled one of these menus before, its entries stay in front.
    for (const auto& [menu, entries] : menus) registry.add(menu, entries);
}

}  // namespace windows
