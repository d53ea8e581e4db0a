/*
 * Holds the fixed table of chart kinds and hands it out whole, by kind, or as entries of
 * page::kinds() that make a ChartFrame. A new frame takes its first settings from newSettings,
 * which looks the kind up in the same table. Since frames and makers keep references into it, the
 * table must stay static.
 */
#include "client/charts/chartkinds.h"

#include <algorithm>

#include "client/charts/chartframe.h"
#include "client/page/page.h"

namespace charts {

namespace {

using support::TextId;

constexpr ChartKind table[] = {
    {Kind::Pie, "Pie", Shape::Slices, true, "Display", TextId::DropDisplaysOnPie, TextId::DropSlicesOnPie},
    {Kind::Bar3D, "Bar3D", Shape::Field, false, nullptr, TextId::DropRowsOnChart, TextId::DropColumnsOnChart},
    {Kind::SimpleBar, "SimpleBar", Shape::Bars, true, "Display", TextId::DropDisplaysOnBars, TextId::DropBarsOnBars},
    {Kind::Clustered, "Clustered", Shape::Bars, false, nullptr, TextId::DropBarsOnClusters, TextId::DropClusters},
    {Kind::Stacked, "Stacked", Shape::Stack, false, nullptr, TextId::DropSegments, TextId::DropBarsOnStacks},
    {Kind::SimpleLine, "SimpleLine", Shape::Lines, true, "Display", TextId::DropDisplaysOnLine,
     TextId::DropColumnsOnLine},
    {Kind::MultiLine, "MultiLine", Shape::Lines, false, nullptr, TextId::DropRowsOnLines, TextId::DropColumnsOnLines},
    {Kind::Correlation, "Correlation", Shape::BarsAndLine, true, "Display", TextId::DropDisplaysOnLine,
     TextId::DropColumnsOnLine},
    {Kind::Scatter, "Scatter", Shape::Points, true, "Row", TextId::DropRowsOnPoints, TextId::DropColumnsOnPoints,
     false},
};

}  // namespace

std::span<const ChartKind> allKinds() {
    return table;
}

const ChartKind& kindOf(Kind kind) {
    // The result is used without a check, so each value of Kind needs its row in the table.
    return *std::ranges::find(table, kind, &ChartKind::kind);
}

void registerKinds() {
    // The maker captures the entry by reference, which holds because the table lives as long as
    // the program.
    for (const ChartKind& kind : table)
        page::kinds().add({.name = kind.name, .role = page::Role::Display, .make = [&kind](page::Page& page) {
                               return std::make_unique<ChartFrame>(page, kind);
                           }});
}

ChartSettings newSettings(Kind kind) {
    ChartSettings settings;
    // Totals beside their parts would leave nothing of these to be seen.
    settings.showsRowSummary = settings.showsColumnSummary = false;
    if (kind == Kind::Correlation) settings.grids[1].style = 4;  // no lines
    // The second scale stands opposite the first, except for Scatter, where both have side 0.
    settings.scales[1].side = kind == Kind::Scatter ? 0 : 1;
    if (kind == Kind::Pie) settings.showsValues = true;
    // Concerns pies, points and 3-D bars, going by their shape.
    if (!kindOf(kind).scrolls()) settings.scrolling.scrolls = false;
    return settings;
}

}  // namespace charts
