// Where on a heading which kind of drop happens, and the mark that shows it. Functions of rectangles; they know no
// crosstab.
//
//     a column's heading                      a row's heading
//     +--------+----------------+-------+     +---------+----------------+--------+
//     |        | a level outside|       |     | a level |     before     | a level|
//     | before |    replace     | after |     | outside |     replace    | inside |
//     |        | a level inside |       |     |         |     after      |        |
//     +--------+----------------+-------+     +---------+----------------+--------+
#pragma once

#include <optional>

#include "client/grid/terms.h"
#include "client/page/geometry.h"

namespace page {

struct DropTarget {
    Rect area{};   // of the heading
    Rect level{};  // all headings of its axis, over which a new level would reach
    grid::AxisId axis = grid::AxisId::Rows;
    grid::Mode mode = grid::Mode::Explorer;
    grid::Inserts allowed{};
    bool isWhole = false;  // behind the last member, or an empty axis: all of it means the same
};

// The zone of one kind of drop; empty when that isn't allowed.
Rect zoneOf(const DropTarget& target, grid::Insert how);
std::optional<grid::Insert> choose(const DropTarget& target, Point point);

// A bar where the members would come to stand, `width` wide; for Replace all that would go.
Rect markOf(const DropTarget& target, grid::Insert how, int width);

}  // namespace page
