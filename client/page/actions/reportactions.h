// All that the menus do to a report, by the menu in which it stands. Numbers are those of the program's commands.
#pragma once

#include <span>

#include "client/page/actions/action.h"

namespace actions {

// Only the first entry of each group has its number written; the others count on from it, so
// SwapRowsAndColumns is 52 and HideSelected 56. An entry put in the middle moves all behind it in
// its group to other numbers. Edit ends at 18, Explore at 82 and Display at 162.
enum ReportAction : int {
    // ---- Edit
    Undo = 1,
    Redo,
    DeleteMembers,
    DeleteRank,
    DeleteCalculation,
    DeleteLevel,
    DeleteCurrentLayer,
    DeleteAllLayers,
    InsertBlanks,
    SelectRows,
    SelectColumns,
    SelectLayers,
    SelectReport,
    SelectNothing,
    EditLabel,
    // The test of all actions leaves out 16 to 18 as a range, so these three have to stay
    // together.
    SelectSubset,
    BreakSubset,
    DeleteSubset,

    // ---- Explore
    DrillDown = 50,
    DrillUp,
    SwapRowsAndColumns,
    SwapRowsAndLayers,
    SwapColumnsAndLayers,
    SortAgain,
    HideSelected,
    HideUnselected,
    HideAboveLowest,
    Unhide,
    SuppressBoth,
    SuppressRows,
    SuppressColumns,
    SharesOfBoth,
    SharesOfRows,
    SharesOfColumns,
    SummaryOfRows,
    SummaryOfColumns,
    SummaryOfLayers,
    SummariesAtLevel,
    ShowValues,
    ShowRowTotals,
    ShowColumnTotals,
    ShowLayerTotals,
    ShowGrandTotals,
    ShowRowSubtotals,
    ShowColumnSubtotals,
    PreviousLayer,
    NextLayer,
    OverridePrecedence,
    ChangeMode,
    GetDataNow,
    GetDataAutomatically,

    // ---- Display
    DeleteDisplay = 151,
    TileBestFit,
    TileBelow,
    TileBeside,
    StandardLayout,
    OutlineLayout,
    IndentedLayout,
    HighlightSubsets,
    // This one up to SendToBack, 159 to 162, is a range for the same test.
    NextDisplay,
    PreviousDisplay,
    BringToFront,
    SendToBack,
};

std::span<const Action> editActions();
std::span<const Action> exploreActions();
std::span<const Action> displayActions();

}  // namespace actions
