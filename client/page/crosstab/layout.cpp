/*
 * Works out where rows, columns and their headings stand in a room, and answers questions about
 * the result. Each side is built by itself: first its bands, then line after line from the first
 * position in sight until the band is full, with the headings that stand over them. Places are
 * counted in 64 bits from where position 0 would begin and are narrowed when they are stored. The
 * sides meet just in the room that the headings of one take from the other, which decides the
 * order in which they are built when the headings of the rows stand among the columns.
 */
#include "client/page/crosstab/layout.h"

#include <algorithm>
#include <numeric>

namespace page {

using grid::AxisId;
using grid::NoPosition;
using grid::Position;

namespace {

constexpr int FarAway = 1 << 24;  // headings that reach further end there

// The limit keeps a place within int and leaves room for differences of two places, as in
// Band::size(). A heading that begins 50 million before the room begins at -16777216 instead,
// which changes nothing in sight.
int near(std::int64_t place) {
    return static_cast<int>(std::clamp<std::int64_t>(place, -FarAway, FarAway));
}

// One side, from where its members begin.
class SideBuilder {
  public:
    // The wish is kept by reference and has to outlive the builder.
    SideBuilder(const SideWish& wish, AxisId axis, int across) : wish_(wish), view_(*wish.view), sizes_(*wish.sizes) {
        side_.axis = axis;
        side_.depth = wish.depth;
        side_.levels.resize(wish.levels.size());
        // From the outermost level inwards, so that the innermost ends next to the members. Levels
        // of {30, 20} from 0 on give 0 to 20 for level 1 and 20 to 50 for level 0.
        for (std::size_t level = wish.levels.size(); level-- > 0;) {
            side_.levels[level] = {across, across + wish.levels[level]};
            across = side_.levels[level].end;
        }
    }

    // Can be called once for each builder, as the side is moved out at the end. The room is what
    // the headings of the other side have left.
    Side build(Band headings, Band room) {
        side_.bands[0] = headings;
        const Position count = view_.count();
        Position members = count;
        int total = wish_.keepsTotal && count > 0 ? sizes_.size(count - 1) : 0;
        // In a room of 100, a total of 60 is given up and scrolls with the others as an ordinary
        // last position. On paper it stays, whatever its size.
        if (2 * total > room.size() && !wish_.only) total = 0;  // it would hide the others
        if (total > 0) --members;
        const Position last = wish_.only ? std::min(wish_.only->last, members - 1) : members - 1;

        const std::int64_t whole = sizes_.begin(members);
        // With members of 1000, a total of 50 and a room of 300 this is 750; scrolled so far, the
        // last member ends just where the total begins.
        side_.most = std::max<std::int64_t>(0, whole + total - room.size());
        // On paper the first position begins exactly at the room. Elsewhere the wish is clamped,
        // since it may come from a time when there was more to scroll.
        side_.scrolled =
            wish_.only ? sizes_.begin(wish_.only->first) : std::clamp<std::int64_t>(wish_.scrolled, 0, side_.most);
        origin_ = room.begin - side_.scrolled;
        const std::int64_t end = origin_ + sizes_.begin(last + 1);
        // The members end with the last of them or where the total has to begin, whichever comes
        // first. So a total follows short members directly instead of standing at the far end of
        // the room.
        Band& band = side_.bands[1] = {room.begin, near(std::min<std::int64_t>(end, room.end - total))};
        // A room smaller than the total would otherwise give a band that ends before it begins.
        band.end = std::max(band.end, band.begin);
        side_.bands[2] = {band.end, band.end + total};

        for (Position index = wish_.only ? wish_.only->first : sizes_.at(side_.scrolled); index <= last; ++index)
            if (!add(index, Part::Members)) break;
        if (total > 0) {
            // Moves the origin so that the last position begins at the end of the members' band.
            // Places of members can't be worked out after this, so their lines have to be
            // complete.
            origin_ = band.end - sizes_.begin(count - 1);
            add(count - 1, Part::Total);
        }
        return std::move(side_);
    }

  private:
    // False when the next position lies out of sight.
    bool add(Position index, Part part) {
        const Band& band = side_.band(part);
        std::int64_t place = origin_ + sizes_.begin(index);
        if (place >= band.end) return false;
        const std::vector<Piece> pieces = sizes_.pieces(index);
        // Has to be asked before lines are added. Over the first position of a part, headings of
        // all levels are needed, also those that began out of sight; further on, just those that
        // start there.
        const bool isFirst = side_.lines.empty() || side_.lines.back().part != part;
        for (const Piece& piece : pieces) {
            const Band along{near(place), near(place + piece.size)};
            place += piece.size;
            // The place has moved on already, so pieces out of sight still push the later ones to
            // where they belong.
            if ((along & band).size() <= 0) continue;
            side_.lines.push_back({along, index, piece.cells, piece.level, piece.blank, part, 0, piece.isGap});
            if (piece.blank != 0 || (wish_.isIndented && !piece.isGap)) addOfLine(side_.lines.back(), band);
        }
        // A total without a line of its own ends its group, too.
        if (!side_.lines.empty() && (side_.lines.back().index == index || pieces.empty()))
            side_.lines.back().ends = part == Part::Total ? 0 : view_.ends(index);
        if (!wish_.isIndented) addHeadings(index, part, isFirst ? view_.levels(index) - 1 : view_.starts(index));
        return place < band.end;
    }

    // That of a blank, or of any line in an indented layout.
    void addOfLine(const Line& line, const Band& band) {
        // An indented layout has a single band, which then serves all levels.
        const std::size_t level = std::min(static_cast<std::size_t>(line.level), side_.levels.size() - 1);
        const Band across{side_.levels[level].begin, side_.levels.front().end};
        side_.headings.push_back(
            {line.along, across, line.along & band, line.index, line.level, line.blank, line.part});
    }

    void addHeadings(Position index, Part part, int starts) {
        const int outermost = view_.levels(index) - 1;
        // Joined levels give one heading, made at the outermost of them: with levels 0 and 1
        // joined, level 1 makes one that reaches down to the band of level 0, and level 0 is
        // passed over.
        for (int level = std::min(starts, outermost); level >= 0; --level) {
            if (view_.joined(index, level)) continue;  // the one outside stands here, too
            int innermost = level;
            while (innermost > 0 && view_.joined(index, innermost - 1)) --innermost;
            // The total stands for itself alone; the moved origin doesn't fit the positions before
            // it.
            const grid::Span span = part == Part::Total ? grid::Span{index, index} : view_.span(index, level);
            const Band along{near(beginOf(span.first)), near(endOf(span.last, level))};
            // Where others have more levels, the outermost heading reaches over them.
            const std::size_t outer = level == outermost ? side_.levels.size() - 1 : static_cast<std::size_t>(level);
            const Band across{side_.levels[outer].begin, side_.levels[static_cast<std::size_t>(innermost)].end};
            const Band seen = along & side_.band(part);
            if (seen.size() > 0) side_.headings.push_back({along, across, seen, index, level, 0, part});
        }
    }

    // A gap before the first position holds the headings of the rows, so the heading begins behind
    // it.
    std::int64_t beginOf(Position first) const {
        const std::int64_t begin = origin_ + sizes_.begin(first);
        if (!wish_.hasGap) return begin;
        const Piece piece = sizes_.pieces(first).front();
        return begin + (piece.isGap ? piece.size : 0);
    }

    // Of a heading that ends with a position: the blanks behind it, and behind those around it, are not its own.
    std::int64_t endOf(Position last, int level) const {
        // Take a last position with 20 of cells, a blank of 10 on level 0 and one of 10 on level
        // 1. A heading on level 0 ends after 20, one on level 1 after 30, as the inner blank
        // belongs to what it stands over.
        std::int64_t end = origin_ + sizes_.begin(last);
        for (const Piece& piece : sizes_.pieces(last))  // a gap before it counts, too
            if (piece.blank == 0 || piece.level < level) end += piece.size;
        return end;
    }

    const SideWish& wish_;
    const grid::AxisView& view_;
    const AxisSizes& sizes_;
    Side side_;
    std::int64_t origin_ = 0;  // where position 0 begins
};

int depthOf(const SideWish& wish) {
    return std::accumulate(wish.levels.begin(), wish.levels.end(), 0);
}

// The headings of the rows stand where the columns leave them room.
Layout layOutWithGap(Rect room, Band above, const SideWish& rows, const SideWish& columns) {
    Layout layout;
    layout.room = room;
    // The columns come first and get the whole width, because their lines tell where the gap has
    // come to stand.
    layout.columns = SideBuilder(columns, AxisId::Columns, room.top).build({}, {room.left, room.right});
    const auto gap = std::ranges::find_if(layout.columns.lines, &Line::isGap);
    const Band outOfSight{room.left - depthOf(rows), room.left};
    // With the gap out of sight, the headings of the rows are laid out just left of the room,
    // where none of them can be seen.
    const Band before = gap == layout.columns.lines.end() ? outOfSight : gap->along;
    // Only this band is cut to the members. The rows start from the uncut gap, so that their
    // headings slide out of sight with it.
    Band& seen = layout.columns.bands[0] = before & layout.columns.band(Part::Members);
    seen.end = std::max(seen.begin, seen.end);
    layout.rows = SideBuilder(rows, AxisId::Rows, before.begin).build(above, {above.end, room.bottom});
    return layout;
}

}  // namespace

Layout layOut(Rect room, const SideWish& rows, const SideWish& columns) {
    Layout layout;
    layout.room = room;
    // Headings of rows stand before the columns, and the other way round.
    const Band before{room.left, std::min(room.left + depthOf(rows), room.right)};
    // Headings take no more than the room has; in a small window the members are left with an
    // empty band.
    const Band above{room.top, std::min(room.top + depthOf(columns), room.bottom)};
    if (columns.hasGap) return layOutWithGap(room, above, rows, columns);
    layout.rows = SideBuilder(rows, AxisId::Rows, room.left).build(above, {above.end, room.bottom});
    layout.columns = SideBuilder(columns, AxisId::Columns, room.top).build(before, {before.end, room.right});
    return layout;
}

// Goes outwards over joined levels first, since the outermost one has the heading. If levels 0 and
// 1 are joined, a question for level 0 is answered by the heading on level 1.
bool Heading::has(const grid::AxisView& view, Position position, int onLevel) const {
    while (view.joined(position, onLevel)) ++onLevel;
    return level == onLevel && view.span(index, level).has(position);
}

const Line* Side::lineAt(int along) const {
    // A cut line is tested within its band, or it would also claim points on the total that stands
    // over its rest.
    for (const Line& line : lines)
        if ((line.along & band(line.part)).has(along)) return &line;
    return nullptr;
}

bool Side::isOneLine(const Heading& heading) const {
    return std::ranges::any_of(
        lines, [&](const Line& line) { return line.index == heading.index && line.along == heading.along; });
}

// Lines of headings and blanks have no cells, so a search for NoPosition finds nothing.
const Line* Side::find(Position index) const {
    const auto found = std::ranges::find_if(
        lines, [index](const Line& line) { return line.cells == index && line.cells != NoPosition; });
    return found == lines.end() ? nullptr : &*found;
}

// The pointer leads into the side's own headings and holds as long as these aren't changed.
const Heading* Layout::headingAt(const Side& side, Point point) const {
    const auto found = std::ranges::find_if(
        side.headings, [&](const Heading& each) { return area(side, each.seen, each.across).has(point); });
    return found == side.headings.end() ? nullptr : &*found;
}

Rect Layout::section(Part across, Part down) const {
    const Band& x = columns.band(across);
    const Band& y = rows.band(down);
    return {x.begin, y.begin, x.end, y.end};
}

Rect Layout::area(const Side& side, Band along, Band across) const {
    if (side.axis == AxisId::Rows) return {across.begin, along.begin, across.end, along.end};
    return {along.begin, across.begin, along.end, across.end};
}

// Without a total its band is empty and ends where the members do, so the free part begins there.
Rect Layout::behind(const Side& side) const {
    const Band along{side.band(Part::Total).end, side.axis == AxisId::Rows ? room.bottom : room.right};
    return area(side, along, {side.levels.back().begin, side.levels.front().end});
}

Rect Layout::area(const Line& row, const Line& column) const {
    return {column.along.begin, row.along.begin, column.along.end, row.along.end};
}

}  // namespace page
