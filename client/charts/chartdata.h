// From the report to the description of a chart: which rows and columns it shows, their values, names and looks.
//
//     ChartData data(page, kind);
//     data.update(settings);                              // after a change: reads the cells, in one request
//     const ChartPart part = data.describe(data.inSight(settings), {});
//     const Scene scene = layOut(part.chart, surface, room);
//
// Scale and statistics come from all columns, also those out of sight, so they stay while one scrolls.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "client/charts/chartkinds.h"
#include "client/charts/chartsettings.h"
#include "client/grid/axisview.h"

namespace page {
class Page;
}

namespace charts {

// A description with the positions of what it names.
struct ChartPart {
    ChartSpec chart;
    std::vector<grid::Position> rows, columns;  // of each series, of each group
};

// What of the report one chart shows, by index of the views.
struct ChartRange {
    grid::Span rows, columns;
    bool hasTotal = false;  // the last column, too, although it is out of sight
    bool isTile = false;    // one of several charts of a display
};

class ChartData {
  public:
    ChartData(page::Page& page, const ChartKind& kind);

    const grid::AxisView& rows() const { return rows_; }
    const grid::AxisView& columns() const { return columns_; }

    // Throws what the cube throws. Nothing is read while nothing has changed.
    void update(const ChartSettings& settings, bool isNested);
    void forget() { isOld_ = true; }

    grid::Position currentRow() const;  // index of the one that a chart of one row shows
    // As it is scrolled, or all that may be shown.
    ChartRange inSight(bool isPaper) const;
    bool scrolls() const;
    bool isCut() const { return isCut_; }  // it lacks rows or columns that can't be scrolled to either

    // `row`: the one that a sheet shows in place of the current one.
    ChartPart describe(ChartRange range, const page::PagePart& on) const;
    std::string valueText(grid::Position row, grid::Position column, int measure) const;

  private:
    // Values by index of the views, row by row.
    struct Block {
        grid::Span rows, columns;
        std::vector<QmdsValue> values;
        const QmdsValue* find(grid::Position row, grid::Position column) const;
    };
    struct Versions {
        std::uint64_t rows = 0, columns = 0;
        std::uint32_t line = 0;
        grid::Position row = grid::NoPosition;
        bool operator==(const Versions&) const = default;
    };

    int limit() const;
    int measures() const { return kind_.hasTwoMeasures() ? 2 : 1; }
    std::size_t measurePlace(int measure) const;
    Block read(grid::Span rows, grid::Span columns, int measure) const;
    double number(grid::Position row, grid::Position column, int measure) const;  // by index
    void findScales();
    bool isTotal(grid::Position column) const;

    void addSeries(ChartPart& part, const ChartRange& range) const;
    void addHeadings(ChartPart& part) const;
    void addExceptions(ChartPart& part) const;
    void addTitles(ChartPart& part, const page::PagePart& on) const;
    void addScales(ChartPart& part, const page::PagePart& on) const;
    void addStatistics(ChartPart& part) const;
    void addGround(ChartSpec& chart) const;
    SeriesLook lookOf(std::size_t number, bool isOther) const;
    std::vector<grid::Position> shownColumns(const ChartRange& range) const;

    page::Page& page_;
    const ChartKind& kind_;
    ChartSettings settings_;
    grid::AxisView rows_, columns_;
    std::array<Block, 2> blocks_;  // of each measure
    std::array<AxisScale, 2> scales_;
    Versions versions_;
    bool isOld_ = true, isCut_ = false, isNested_ = false;
};

}  // namespace charts
