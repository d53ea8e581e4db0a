/*
 * Works out new selections from old ones without changing the old. The keyboard steps move the end
 * of the selection or begin a new one there, and may switch its kind; they know nothing of the
 * table's size, so their result can lie outside until it is clamped.
 */
#include "desktop/lists/gridselection.h"

namespace desktop {

GridSelection GridSelection::extended(Kind to, int row, int column) const {
    GridSelection selection = *this;
    if (kind != to) return selection;
    // For columns the rows stay 0, and for rows the columns do, so that equal selections compare
    // equal.
    if (kind != Columns) selection.lastRow = row;
    if (kind != Rows) selection.lastColumn = column;
    return selection;
}

GridSelection GridSelection::movedTo(int row, bool extend) const {
    switch (kind) {
        case None:
            return cell(0, 0);
        // A step up or down leaves whole columns for a cell in the top row, even when extending.
        case Columns:
            return cell(0, lastColumn);
        case Rows:
            return extend ? extended(Rows, row, 0) : GridSelection::row(row);
        default:
            return extend ? extended(Cells, row, lastColumn) : cell(row, lastColumn);
    }
}

GridSelection GridSelection::movedAcross(int column, bool extend) const {
    switch (kind) {
        case None:
            return cell(0, 0);
        case Columns:
            return extend ? extended(Columns, 0, column) : GridSelection::column(column);
        case Rows:
            return cell(lastRow, 0);
        default:
            return extend ? extended(Cells, lastRow, column) : cell(lastRow, column);
    }
}

GridSelection GridSelection::clamped(int rows, int columns) const {
    GridSelection selection = *this;
    if (rows <= 0 || columns <= 0) return {};
    // With 7 rows, a selection from 5 to 9 becomes 5 to 6, and one from 9 to 5 becomes 6 to 5: its
    // direction stays.
    for (int* row : {&selection.firstRow, &selection.lastRow}) *row = std::clamp(*row, 0, rows - 1);
    for (int* column : {&selection.firstColumn, &selection.lastColumn}) *column = std::clamp(*column, 0, columns - 1);
    return selection;
}

}  // namespace desktop
