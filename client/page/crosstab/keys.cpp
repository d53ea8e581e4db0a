// The crosstab by keyboard. Arrows move the current cell; before the first row and column lie the headings, level by
// level outwards, so that each of them is reached.
#include <algorithm>
#include <limits>

#include "client/page/crosstab/crosstab.h"
#include "client/page/page.h"

namespace page {

using grid::AxisId;
using grid::NoPosition;
using grid::Position;

namespace {

// Half of the largest number, so that index + by in step() doesn't overflow before it is clamped.
constexpr Position ToTheEnd = std::numeric_limits<Position>::max() / 2;

struct Steps {
    Position rows = 0, columns = 0;
};

// How far a key goes from the current cell; none for keys that don't go anywhere.
std::optional<Steps> stepsOf(const Key& key, Steps page) {
    const bool isControl = key.keys & Qt::ControlModifier, isAlt = key.keys & Qt::AltModifier;
    switch (key.key) {
        case Qt::Key_Up:
            return Steps{-1, 0};
        case Qt::Key_Down:
            return Steps{1, 0};
        case Qt::Key_Left:
            return Steps{0, -1};
        case Qt::Key_Right:
            return Steps{0, 1};
        case Qt::Key_PageUp:
            return isAlt ? Steps{0, -page.columns} : Steps{-page.rows, 0};
        case Qt::Key_PageDown:
            return isAlt ? Steps{0, page.columns} : Steps{page.rows, 0};
        case Qt::Key_Home:
            // Zero rows leave the row as it is, since key() skips an axis without steps; with
            // Control both axes go to their ends.
            return Steps{isControl ? -ToTheEnd : 0, -ToTheEnd};
        case Qt::Key_End:
            return Steps{isControl ? ToTheEnd : 0, ToTheEnd};
        default:
            return {};
    }
}

}  // namespace

bool Crosstab::key(const Key& key) {
    // A page is what stands in sight, less a line that stays in view: 20 lines give a step of 19.
    // It is at least 1, as with 0 the key would do nothing; step() then takes it for an arrow, not
    // for a jump.
    const auto inSight = [&](AxisId axis) {  // less one
        const auto& lines = layout_.side(axis).lines;
        return std::max(1, static_cast<Position>(std::ranges::count(lines, Part::Members, &Line::part)) - 1);
    };
    const std::optional<Steps> by = stepsOf(key, {inSight(AxisId::Rows), inSight(AxisId::Columns)});
    if (!by) return keyInPlace(key);
    const bool isToEnds = key.key == Qt::Key_Home || key.key == Qt::Key_End;
    // While a heading is current, one axis has no position, and step() would go from heading to
    // heading. So both axes are first put on a cell, from which the steps below reach the first or
    // the last one.
    if (isToEnds && key.keys & Qt::ControlModifier) {  // also from a heading
        report().setCurrent({AxisId::Rows, view(AxisId::Rows).position(0), 0});
        report().setCurrent({AxisId::Columns, view(AxisId::Columns).position(0), 0});
    }
    if (by->rows != 0) step(AxisId::Rows, by->rows);
    if (by->columns != 0) step(AxisId::Columns, by->columns);
    // The last one may be a total that stays in sight; who goes to the end wants to see what stands before it.
    if (by->rows == ToTheEnd) page().scrollTo(Direction::Down, scrolling(Direction::Down).most);
    if (by->columns == ToTheEnd) page().scrollTo(Direction::Across, scrolling(Direction::Across).most);
    handling_.follow(key);
    return true;
}

bool Crosstab::keyInPlace(const Key& key) {
    if (key.key != Qt::Key_Escape) return handling_.keyInPlace(key);
    if (!handling_.isActive() && !sizing_) return false;
    giveUp();
    return true;
}

// A cell gives its whole area, even if an edge cuts it; a heading gives just the part in sight.
// What is scrolled away has no place.
std::optional<Rect> Crosstab::currentPlace() const {
    const Hit hit = current();
    if (hit.what == Hit::What::Cell) {
        // The hit counts in positions of the report, the lines in indexes of the view.
        const Line* row = layout_.rows.find(view(AxisId::Rows).index(hit.row));
        const Line* column = layout_.columns.find(view(AxisId::Columns).index(hit.column));
        return row && column ? std::optional(layout_.area(*row, *column)) : std::nullopt;
    }
    if (hit.what != Hit::What::Heading) return std::nullopt;
    const grid::AxisView& along = view(hit.place.axis);
    const Side& side = layout_.side(hit.place.axis);
    for (const Heading& heading : side.headings)
        if (heading.blank == 0 && heading.has(along, along.index(hit.place.position), hit.place.level))
            return layout_.area(side, heading.seen, heading.across);
    return std::nullopt;
}

bool Crosstab::editLabel(const std::string& typed) {
    const Hit hit = current();
    const std::optional<Rect> place = currentPlace();
    if (hit.what != Hit::What::Heading || !place) return false;
    const grid::Axis& axis = report().axis(hit.place.axis);
    const grid::MemberRef member{axis.id(), axis.at(hit.place.position, hit.place.level)};
    // The crosstab may be gone by then.
    const auto rename = [&grid = report(), member](const std::string& label) {
        grid::Change change(grid, grid::UndoText::RenameLabel);
        if (grid.edit().rename(member, label) == grid::Outcome::Done) change.done();
    };
    const bool isBegun = !typed.empty();
    page().host().editLabel(*place, isBegun ? typed : axis.label(member.member), isBegun, rename);
    return true;
}

// Each axis has a current place of its own: with a position on both a cell is current, with one
// alone a heading, with none nothing. The branches tell these apart and change the pair, which is
// set at the end.
void Crosstab::step(AxisId axis, Position by) {
    const grid::AxisView &along = view(axis), &across = view(grid::crossing(axis));
    const Position count = along.count();
    if (count == 0) return;
    grid::Place place = report().current(axis), other = report().current(across.axis().id());
    const Position index = along.index(place.position);
    // The heading belongs to the other axis, so this key crosses its levels: Right on the heading
    // of a row goes inwards.
    if (index == NoPosition && other.position != NoPosition) return stepAcross(across.axis().id(), by);

    const bool isFirst = index <= 0, isJump = by < -1 || by > 1;
    if (index == NoPosition) {  // nothing was current
        place = {axis, along.position(0), 0};
        other = {other.axis, across.position(0), 0};
    } else if (other.position == NoPosition) {  // from heading to heading
        // A single step leaves the whole span: from a heading over 3 to 5, down leads to 6 and up
        // to 2. A jump counts from the index and stops at the ends, while a single step beyond
        // them does nothing.
        const grid::Span span = along.span(index, place.level);
        const Position next = isJump ? std::clamp(index + by, 0, count - 1) : by < 0 ? span.first - 1 : span.last + 1;
        if (next < 0 || next >= count) return;
        // The next position may have fewer levels: level 2 becomes 1 where there are two. Joined
        // levels share one heading, which goes by the outermost of them.
        place.level = std::min(place.level, along.levels(next) - 1);
        while (along.joined(next, place.level)) ++place.level;
        place.position = along.position(along.span(next, place.level).first);
    } else if (isFirst && by == -1) {  // out of the cells, onto the innermost heading
        // Without a position here, the other axis alone is current, and that makes it a heading.
        // Longer steps don't come this way; they stop at the first cell.
        place.position = NoPosition;
        const Position here = across.index(other.position);
        other.level = 0;
        while (across.joined(here, other.level)) ++other.level;
    } else {
        place = {axis, along.position(std::clamp(index + by, 0, count - 1)), 0};
    }
    report().setCurrent(place);
    report().setCurrent(other);
}

// From a heading outwards, inwards, or to the first cell.
void Crosstab::stepAcross(AxisId headings, int by) {
    const grid::AxisView &along = view(headings), &cells = view(grid::crossing(headings));
    grid::Place place = report().current(headings);
    const Position index = along.index(place.position);
    if (by < -1) return;
    if (by < 0) {
        // Joined levels are one heading and are passed together; on the outermost one the key has
        // no effect.
        int level = place.level + 1;
        while (along.joined(index, level)) ++level;
        if (level >= along.levels(index)) return;
        place.level = level;
        return report().setCurrent(place);
    }
    // First down to the innermost of the joined levels, as the next heading inwards lies below
    // that one.
    int level = place.level;
    while (level > 0 && along.joined(index, level - 1)) --level;
    if (level > 0 && by == 1) {
        place.level = level - 1;
        return report().setCurrent(place);
    }
    // The cell lies in the heading's own position. A step of 1 leads to the first cell across, 19
    // to the one with index 18, and a jump to the end is cut to the last.
    place.level = 0;
    report().setCurrent(place);
    report().setCurrent({cells.axis().id(), cells.position(std::min(by, cells.count()) - 1), 0});
}

}  // namespace page
