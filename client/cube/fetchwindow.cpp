/*
 * Grows a rectangle of cells step by step until the limits, the budget or cells that aren't
 * missing stop it. The edges are inclusive while a CellArea has exclusive ends, hence the + 1
 * wherever one is made. fitBudget() tightens just the limits that growDown() and growRight() obey,
 * so it has to run before grow(). The summary methods compare the finished window with the true
 * ends of the axes, which fitBudget() leaves alone.
 */
#include "client/cube/fetchwindow.h"

#include <algorithm>

namespace cube {

FetchWindow::FetchWindow(Range rows, Range columns, std::int64_t rowCount, std::int64_t columnCount,
                         std::int64_t budget)
    : rows_(rows),
      columns_(columns),
      lastRow_(rowCount - 1),
      lastColumn_(columnCount - 1),
      rowLimit_(rowCount),
      columnLimit_(columnCount),
      budget_(budget) {}

void FetchWindow::fitBudget() {
    if (budget_ >= (rowLimit_ - rows_.first) * (columnLimit_ - columns_.first)) return;
    constexpr std::int64_t mostColumns = 11;
    const std::int64_t columns = std::min(columnLimit_, mostColumns);
    // With 1000 rows, 50 columns, budget 1200 and a window from row 100 and column 0, columns is
    // 11 and rowLimit_ becomes 100 + 1200 / 12 - 1 = 199. Growing down ends at row 198: 99 rows of
    // 11 columns, 1089 cells.
    rowLimit_ = std::min(rowLimit_, rows_.first + budget_ / (columns + 1) - 1);
    columnLimit_ = std::min(columnLimit_, columns_.first + columns);
}

// `row` and `column` name the cell at the moved edge: one of them is the edge itself.
bool FetchWindow::move(std::int64_t& edge, std::int64_t by, const std::int64_t& row, const std::int64_t& column,
                       const IsMissing& isMissing) {
    // `row` or `column` refers to this very edge, so isMissing() is asked about the moved
    // position; passed by value, they would name the old one.
    edge += by;
    if (area().cells() <= budget_ && isMissing(row, column)) return true;
    edge -= by;
    return false;
}

bool FetchWindow::growUp(std::int64_t rows, const IsMissing& isMissing) {
    return rows_.first - rows >= 0 && move(rows_.first, -rows, rows_.first, columns_.first, isMissing);
}
bool FetchWindow::growDown(std::int64_t rows, const IsMissing& isMissing) {
    return rows_.last + rows < rowLimit_ && move(rows_.last, rows, rows_.last, columns_.first, isMissing);
}
bool FetchWindow::growLeft(std::int64_t columns, const IsMissing& isMissing) {
    return columns_.first - columns >= 0 && move(columns_.first, -columns, rows_.first, columns_.first, isMissing);
}
bool FetchWindow::growRight(std::int64_t columns, const IsMissing& isMissing) {
    return columns_.last + columns < columnLimit_ &&
           move(columns_.last, columns, rows_.first, columns_.last, isMissing);
}

void FetchWindow::grow(std::int64_t rows, std::int64_t columns, const IsMissing& isMissing) {
    // A step of zero could succeed forever without moving an edge, and the loop would not end.
    if (rows <= 0 || columns <= 0) return;
    for (bool grew = true; grew;) {
        grew = growDown(rows, isMissing);
        // |= doesn't short-circuit, so each edge gets its turn even when an earlier one has moved.
        grew |= growRight(columns, isMissing);
        grew |= growUp(rows, isMissing);
        grew |= growLeft(columns, isMissing);
    }
}

CellArea FetchWindow::summaryRow(Summaries summaries, const IsMissing& isMissing) const {
    if (!summaries.row || rows_.last >= lastRow_ || !isMissing(lastRow_, columns_.first)) return {};
    return {columns_.first, lastRow_, columns_.last + 1, lastRow_ + 1};
}

CellArea FetchWindow::summaryColumn(Summaries summaries, const IsMissing& isMissing) const {
    if (!summaries.column || columns_.last >= lastColumn_ || !isMissing(rows_.last, lastColumn_)) return {};
    return {lastColumn_, rows_.first, lastColumn_ + 1, rows_.last + 1};
}

// Where the window reaches the end of one axis, the summary of the other one holds the corner.
CellArea FetchWindow::summaryCorner(Summaries summaries, const IsMissing& isMissing) const {
    if (!summaries.row || !summaries.column || rows_.last >= lastRow_ || columns_.last >= lastColumn_ ||
        !isMissing(lastRow_, lastColumn_))
        return {};
    return {lastColumn_, lastRow_, lastColumn_ + 1, lastRow_ + 1};
}

}  // namespace cube
