// The one range that is selected in a grid: columns, rows or cells, from where it began to where it was extended.
#pragma once

#include <algorithm>

namespace desktop {

struct GridSelection {
    enum Kind { None, Columns, Rows, Cells };

    Kind kind = None;
    int firstRow = 0, lastRow = 0;  // `first` is where it began, also when that is below
    int firstColumn = 0, lastColumn = 0;

    static GridSelection row(int row) { return {Rows, row, row, 0, 0}; }
    static GridSelection column(int column) { return {Columns, 0, 0, column, column}; }
    static GridSelection cell(int row, int column) { return {Cells, row, row, column, column}; }

    // Its end goes there. A selection of another kind stays.
    GridSelection extended(Kind to, int row, int column) const;
    // One step of the keyboard from its end.
    GridSelection movedTo(int row, bool extend) const;
    GridSelection movedAcross(int column, bool extend) const;

    // Within a table of this size. Row selections span all columns, column selections all rows.
    GridSelection clamped(int rows, int columns) const;
    int top() const { return std::min(firstRow, lastRow); }
    int bottom() const { return std::max(firstRow, lastRow); }
    int left() const { return std::min(firstColumn, lastColumn); }
    int right() const { return std::max(firstColumn, lastColumn); }

    bool operator==(const GridSelection&) const = default;
};

}  // namespace desktop
