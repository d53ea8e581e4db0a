// Where everything stands in one window or page of a crosstab. Painting, hits, selection and drops read it; nothing
// works out a place again.
//
//                headings     members            total
//     headings   (corner)     column headings    heading of the last column
//     members    row headings cells              cells of the last column
//     total      heading      cells              the corner of both totals
//
// The headings of the rows may also stand between two columns; they are then scrolled with these.
//
// Rows and columns are two Sides of one kind. "Along" a side is down for rows and to the right for columns; "across" it
// stand its headings, one band for each level.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "client/grid/axisview.h"
#include "client/page/crosstab/axissizes.h"
#include "client/page/geometry.h"

namespace page {

struct Band {
    int begin = 0, end = 0;

    int size() const { return end - begin; }
    bool has(int place) const { return place >= begin && place < end; }
    bool operator==(const Band&) const = default;
    friend Band operator&(Band a, Band b) { return {std::max(a.begin, b.begin), std::min(a.end, b.end)}; }
};

enum class Part : std::uint8_t { Headings, Members, Total };
inline constexpr Part cellParts[] = {Part::Members, Part::Total};

// A row or column in sight; the first and the last one may be cut.
struct Line {
    Band along;
    grid::Position index = grid::NoPosition;  // in the crosstab's view of the axis
    grid::Position cells = grid::NoPosition;  // whose cells stand there; none for headings and blanks
    int level = 0;                            // as in Piece
    int blank = 0;
    Part part = Part::Members;
    int ends = 0;  // the outermost level that ends behind it
    bool isGap = false;

    bool operator==(const Line&) const = default;
};

// A heading as large as all that it stands over, so it may reach out of sight.
struct Heading {
    Band along, across;
    Band seen;  // the part in sight
    grid::Position index = grid::NoPosition;
    int level = 0;
    int blank = 0;
    Part part = Part::Members;

    // Whether it is the one that stands over a position on a level.
    bool has(const grid::AxisView& view, grid::Position position, int onLevel) const;
    bool operator==(const Heading&) const = default;
};

struct Side {
    grid::AxisId axis = grid::AxisId::Rows;
    std::array<Band, 3> bands;  // along it, by Part; the first one holds the other side's headings
    std::vector<Band> levels;   // across it, the innermost first
    std::vector<Line> lines;    // those of the members, then the total's
    std::vector<Heading> headings;
    int depth = 1;                        // levels of headings
    std::int64_t scrolled = 0, most = 0;  // how much lies before what is in sight

    const Band& band(Part part) const { return bands[static_cast<std::size_t>(part)]; }
    const Line* lineAt(int along) const;
    bool isOneLine(const Heading& heading) const;  // it stands over no more than one line
    const Line* find(grid::Position index) const;  // the line with its cells, if that is in sight
};

struct Layout {
    Rect room;
    Side rows, columns;

    const Side& side(grid::AxisId axis) const { return axis == grid::AxisId::Columns ? columns : rows; }
    Rect section(Part across, Part down) const;
    // Null where there is none.
    const Heading* headingAt(const Side& side, Point point) const;
    Rect area(const Side& side, Band along, Band across) const;
    Rect behind(const Side& side) const;  // what its headings leave free, up to the end of the room
    Rect area(const Line& row, const Line& column) const;
};

// What a side is laid out from.
struct SideWish {
    const grid::AxisView* view = nullptr;
    const AxisSizes* sizes = nullptr;
    std::vector<int> levels;  // how much room the headings of each level take, the innermost first
    bool isIndented = false;  // all of them share the room of one, and have lines of their own
    int depth = 1;
    bool hasGap = false;      // one of its pieces is where the headings of the rows stand
    bool keepsTotal = false;  // the last position stays in sight
    std::int64_t scrolled = 0;
    std::optional<grid::Span> only;  // on paper: these positions
};

Layout layOut(Rect room, const SideWish& rows, const SideWish& columns);

}  // namespace page
