// What lies below the pointer in a crosstab.
#include <algorithm>
#include <cmath>

#include "client/grid/grid.h"
#include "client/page/crosstab/crosstab.h"
#include "client/page/crosstab/drawing.h"

namespace page {

using grid::AxisId;
using grid::NoPosition;
using grid::Position;

namespace {

constexpr int EdgeWidth = 5;  // as stored: so close before its end a row or column can be sized

// The help of each part.
constexpr int HelpElsewhere = 57671, HelpCells = 503, HelpColumns = 504, HelpRows = 508;
constexpr int HelpColumnTotal = 513, HelpRowTotal = 516, HelpBothTotals = 505;

// The result points into the static array, so it stays valid after the call; it is null where no
// band has the place.
const Part* partAt(const Side& side, int along) {
    static constexpr Part parts[] = {Part::Headings, Part::Members, Part::Total};
    const Part* found = std::ranges::find_if(parts, [&](Part part) { return side.band(part).has(along); });
    return found == std::end(parts) ? nullptr : found;
}

int helpOf(Part across, Part down) {
    // Totals are tested before headings, so the heading of a total gets the help of the total.
    if (across == Part::Total) return down == Part::Total ? HelpBothTotals : HelpColumnTotal;
    if (down == Part::Total) return HelpRowTotal;
    if (across == Part::Headings) return down == Part::Headings ? HelpElsewhere : HelpRows;
    return down == Part::Headings ? HelpColumns : HelpCells;
}

}  // namespace

// Finds the part in each direction, then what lies there, and lets an edge close by replace it.
// Edges of heading levels come before those of rows and columns. A point in the room but in no
// part still gets the crosstab as its frame; one outside the room gets an empty hit.
Hit CrosstabDrawing::hit(Point point) const {
    Hit hit;
    if (!layout_.room.has(point)) return hit;
    const Part *across = partAt(layout_.columns, point.x), *down = partAt(layout_.rows, point.y);
    if (across != nullptr && down != nullptr) {
        const bool onRowHeadings = *across == Part::Headings, onColumnHeadings = *down == Part::Headings;
        std::optional<Hit> edge;
        // The levels of the column headings are stacked downwards and those of the row headings
        // lie side by side, hence y for the one and x for the other. In the corner both are tried.
        if (onColumnHeadings) edge = levelEdgeAt(layout_.columns, point.y);
        if (onRowHeadings && !edge) edge = levelEdgeAt(layout_.rows, point.x);
        if (onRowHeadings && onColumnHeadings)
            hit = {.what = Hit::What::Corner, .area = layout_.section(*across, *down)};
        else if (onColumnHeadings)
            hit = headingAt(layout_.columns, point);
        else if (onRowHeadings)
            hit = headingAt(layout_.rows, point);
        else
            hit = cellAt(point);
        // Needs the hit found above, as the heading's level decides which line ends count. Over
        // cells level 0 is used.
        if (!edge && !onColumnHeadings) edge = edgeAt(layout_.rows, point.y, onRowHeadings ? hit.place.level : 0);
        if (!edge && !onRowHeadings) edge = edgeAt(layout_.columns, point.x, onColumnHeadings ? hit.place.level : 0);
        if (edge) hit = *edge;
        hit.help = hit ? helpOf(*across, *down) : HelpElsewhere;
    }
    hit.frame = &crosstab_;
    return hit;
}

std::optional<Hit> CrosstabDrawing::edgeAt(const Side& side, int along, int level) const {
    const Line* line = side.lineAt(along);
    // At 96 dots an inch a row that ends at 200 can be grabbed from 195 to 199. A line that ends
    // only at a lower level than asked is refused, since the outer heading continues past it.
    if (line == nullptr || line->along.end - along > scale_(EdgeWidth) || line->ends < level) return std::nullopt;
    const Position position = crosstab_.view(side.axis).position(line->index);
    Hit hit{.what = Hit::What::Edge, .place = {side.axis, position, line->level}, .blank = line->blank};
    const Side& other = layout_.side(grid::crossing(side.axis));
    // Covers the whole row or column, from its outermost heading through the total of the other
    // axis.
    hit.area = layout_.area(side, line->along, {side.levels.back().begin, other.band(Part::Total).end});
    hit.cursor = side.axis == AxisId::Rows ? Cursor::RowHeight : Cursor::ColumnWidth;
    return hit;
}

std::optional<Hit> CrosstabDrawing::levelEdgeAt(const Side& side, int across) const {
    for (int level = 0; level < static_cast<int>(side.levels.size()); ++level) {
        const Band& band = side.levels[static_cast<std::size_t>(level)];
        if (!band.has(across) || band.end - across > scale_(EdgeWidth)) continue;
        // A level has no single member, so the place carries NoPosition, and isLevelEdge tells it
        // apart from the edge of a line.
        Hit hit{.what = Hit::What::Edge, .place = {side.axis, NoPosition, level}, .isLevelEdge = true};
        hit.area = layout_.area(side, {side.bands[0].begin, side.bands[2].end}, band);
        // The cursors are swapped compared with edgeAt: a level of row headings is a vertical
        // strip, so dragging its end changes a width.
        hit.cursor = side.axis == AxisId::Rows ? Cursor::ColumnWidth : Cursor::RowHeight;
        return hit;
    }
    return std::nullopt;
}

Hit CrosstabDrawing::headingAt(const Side& side, Point point) const {
    const Heading* heading = layout_.headingAt(side, point);
    if (heading == nullptr) return {};
    const grid::AxisView& view = crosstab_.view(side.axis);
    const Line* line = side.lineAt(side.axis == AxisId::Rows ? point.y : point.x);
    // The place is that below the pointer, so that a range ends there.
    const Position position = view.position(line != nullptr ? line->index : heading->index);
    Hit hit{.what = Hit::What::Heading, .place = {side.axis, position, heading->level}, .blank = heading->blank};
    (side.axis == AxisId::Rows ? hit.row : hit.column) = position;
    hit.area = layout_.area(side, heading->seen, heading->across);
    if (heading->blank == 0) hit.cursor = page::drillCursor(crosstab_.report(), {hit.place});
    return hit;
}

Hit CrosstabDrawing::cellAt(Point point) const {
    const Line *row = layout_.rows.lineAt(point.y), *column = layout_.columns.lineAt(point.x);
    // A line can exist without cells of its own; its `cells` is then NoPosition and the point hits
    // nothing.
    if (row == nullptr || column == nullptr || row->cells == NoPosition || column->cells == NoPosition) return {};
    Hit hit{.what = Hit::What::Cell, .area = layout_.area(*row, *column)};
    hit.row = crosstab_.view(AxisId::Rows).position(row->cells);
    hit.column = crosstab_.view(AxisId::Columns).position(column->cells);
    // The cursor depends on the row and the column together, each taken at its innermost level.
    hit.cursor = page::drillCursor(crosstab_.report(), {{AxisId::Rows, hit.row, 0}, {AxisId::Columns, hit.column, 0}});
    return hit;
}

}  // namespace page
