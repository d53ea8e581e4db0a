// What the user prefers, for all reports, from one run to the next: in quellmark.ini, sections "Preferences\...".
//
//     Preferences preferences = Preferences::read();
//     Report report({server, user, reports, optionsOf(preferences)}, "/cubes/sales.mdc");
//
// Missing, foreign and damaged entries give the defaults below. What this program has no use for is kept as it was.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "client/formats/formatlist.h"
#include "client/report/reportoptions.h"

namespace report {

struct Preferences {
    // ---- Start, and new reports
    int keptDisplayOption = 0;
    bool maximizesProgram = false, maximizesReports = false;
    bool startsInExplorer = false;
    bool showsWelcome = true;

    // ---- Displays
    int displayType = 0;  // the place in the list of them
    bool showsLegend = false, showsPreview = false, showsTips = true;
    std::string legendFont;
    std::vector<std::uint32_t> colors, patterns;  // 16 each; empty: the program's own
    bool showsPatterns = false;                   // in place of colours
    int chartLimit = 500;  // rows or columns of a chart that doesn't scroll; only read, as the next one
    bool asksAboutLargeCharts = true;
    std::array<int, 13> crosstab = {1, 1, 1, 1, 0, 7, 1, 1, 1, 1, 0, 1, 0};
    std::string rowSummary, columnSummary;  // "1,Total"
    std::string rowSummaryFont, columnSummaryFont;

    formats::Defaults looks;

    // ---- Work
    bool getsDataAutomatically = true;
    int keptSwitches[2] = {0, 0};
    int recentFiles = 4;
    int undoSteps = 50;
    int whenUndoIsFull = 0;  // as WhenFull
    int sensitivity = 5;     // of automatic exceptions, 1 to 10
    bool refreshesSubcubes = true;
    bool sheetForEachLayer = false;  // of spreadsheets
    std::string cubeFolder, reportFolder, macroFolder, otherReportFolder;

    // ---- Dimension line and viewer
    int dimensionLinePlace = 1;  // 1 above the report, 2 below
    int dimensionFolders = 100;
    bool scrollsToEnds = false;
    bool showsDimensionLine = true, sharesDimensionLine = false;
    std::string dimensionLineFont, treeFont;

    PreferredTexts texts;

    // ---- What dialogs propose
    int rankedOrdinals = 0;  // 0 all, 1 top, 2 bottom
    int rankedCount = 10;
    int rankOrder = 2;  // of the ordinals: 0 none, 1 descending, 2 ascending
    int rankHighestIs1 = 1;
    bool ranksAgain = true;
    std::array<int, 3> sortOrders = {2, 2, 2};  // of rows, columns, layers; as grid::SortOrder
    std::array<int, 3> sortsAgain = {1, 1, 1};
    bool zeroIsEmpty = true, divisionByZeroIsEmpty = true, missingIsEmpty = true, overflowIsEmpty = true;
    int drillThroughTarget = 0;  // 1: another application
    bool replacesReportPlace = false, deletesMacro = false;
    std::string drillPath, drillMacro;

    static Preferences read();
    // False: something couldn't be written; all else was.
    bool write() const;

    bool operator==(const Preferences&) const = default;
};

ReportOptions optionsOf(const Preferences& preferences);

}  // namespace report
