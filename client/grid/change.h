// The bracket round everything that changes a report.
//
//     Change change(grid, UndoText::DrillDown);
//     if (grid.edit().drillDown(place) != Outcome::Done) return;   // nothing recorded
//     change.done();
//
// Changes nest. done() of the outermost one works out what follows from the edits (order, ranks, what is hidden), tells
// the views, and lets the document take its snapshot. It throws what the cube throws. A change that ends in any other
// way leaves the grid as it was.
#pragma once

#include "client/grid/undotext.h"

namespace grid {

class Grid;

class Change {
  public:
    explicit Change(Grid& grid, UndoText text = UndoText::None);
    ~Change();
    Change(const Change&) = delete;
    Change& operator=(const Change&) = delete;

    // For a change that knows what it is only at its end.
    void setText(UndoText text) { text_ = text; }
    void done();

  private:
    Grid& grid_;
    UndoText text_;
    bool isOpen_ = true;
};

}  // namespace grid
