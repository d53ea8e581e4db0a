// The block of cells that one query fetches. It begins as what a view is about to draw and grows, edge by edge, over
// neighbours that are missing, too, so that the next scrolling needs no query. It knows neither cube nor cache.
//
//     FetchWindow window({firstRow, lastRow}, {firstColumn, lastColumn}, {rowCount, columnCount}, budget);
//     window.fitBudget();
//     window.grow(page.rows / 2, page.columns / 2, isMissing);
//     fetch(window.area());
#pragma once

#include <cstdint>
#include <functional>

namespace cube {

// Rows and columns from the first ones up to, but without, the last ones.
struct CellArea {
    std::int64_t left = 0, top = 0, right = 0, bottom = 0;

    std::int64_t cells() const { return (right - left) * (bottom - top); }
    bool operator==(const CellArea&) const = default;
};

class FetchWindow {
  public:
    using IsMissing = std::function<bool(std::int64_t row, std::int64_t column)>;
    struct Range {
        std::int64_t first, last;
    };

    // `rowCount` and `columnCount`: the lengths of the axes. budget: the most cells that the window may cover by
    // growing; one that begins larger stays as it is.
    FetchWindow(Range rows, Range columns, std::int64_t rowCount, std::int64_t columnCount, std::int64_t budget);
    FetchWindow(std::int64_t row, std::int64_t column, std::int64_t rowCount, std::int64_t columnCount,
                std::int64_t budget)
        : FetchWindow(Range{row, row}, Range{column, column}, rowCount, columnCount, budget) {}

    CellArea area() const { return {columns_.first, rows_.first, columns_.last + 1, rows_.last + 1}; }

    // When not everything down to the ends of both axes fits the budget: grow over a few columns only, and over as many
    // rows as then fit.
    void fitBudget();

    // Moves an edge by so many rows or columns. It stays where it is, and the answer is no, when it would leave the
    // axis, the budget wouldn't do, or the cell at the new edge is there already.
    bool growUp(std::int64_t rows, const IsMissing& isMissing);
    bool growDown(std::int64_t rows, const IsMissing& isMissing);
    bool growLeft(std::int64_t columns, const IsMissing& isMissing);
    bool growRight(std::int64_t columns, const IsMissing& isMissing);
    // All four in turn until none gives way.
    void grow(std::int64_t rows, std::int64_t columns, const IsMissing& isMissing);

    // The last row and column of an axis may be a summary that is always in sight: the parts of them that belong to the
    // window and lie outside of it. Empty when there is nothing to fetch.
    struct Summaries {
        bool row, column;  // whether the axis ends with one
    };
    CellArea summaryRow(Summaries summaries, const IsMissing& isMissing) const;
    CellArea summaryColumn(Summaries summaries, const IsMissing& isMissing) const;
    CellArea summaryCorner(Summaries summaries, const IsMissing& isMissing) const;

  private:
    bool move(std::int64_t& edge, std::int64_t by, const std::int64_t& row, const std::int64_t& column,
              const IsMissing& isMissing);

    Range rows_, columns_;
    std::int64_t lastRow_, lastColumn_;
    std::int64_t rowLimit_, columnLimit_;  // growing stops before them
    std::int64_t budget_;
};

}  // namespace cube
