// The kinds of charts in one table: whoever needs to know something about a kind adds a column here.
#pragma once

#include <span>
#include <string_view>

#include "client/charts/chartsettings.h"
#include "client/page/frame.h"
#include "client/support/texts/texts.h"

namespace charts {

struct ChartKind {
    Kind kind;
    const char* name;  // in files
    Shape shape;
    bool isSingle;        // shows the current row alone
    const char* rowsAre;  // of such a chart, for who leads from one to the next
    support::TextId noRows, noColumns;
    bool canBeNested = true;

    bool hasTwoMeasures() const { return kind == Kind::Correlation || kind == Kind::Scatter; }
    bool scrolls() const { return shape != Shape::Slices && shape != Shape::Points && shape != Shape::Field; }
};

std::span<const ChartKind> allKinds();
const ChartKind& kindOf(Kind kind);

// Adds them to page::kinds(): for each program that shows or prints reports.
void registerKinds();

}  // namespace charts
