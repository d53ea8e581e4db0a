// What is dragged over a crosstab, and what becomes of it.
#include <algorithm>

#include "client/page/crosstab/crosstab.h"
#include "client/page/crosstab/dropzones.h"
#include "client/page/page.h"

namespace page {

using grid::AxisId;
using grid::Insert;
using grid::Inserts;
using grid::NoPosition;
using grid::Position;

namespace {

constexpr int MarkWidth = 3;  // as stored: at 96 dots an inch

}  // namespace

// Starts from the overload for a whole area, then overwrites what differs for a single heading: it
// has zones of its own, its own level, and an innermost level for what goes inside. Level 0 is the
// innermost. The loop walks down while the view joins the heading with the level below, so one at
// level 2 that is joined down to level 0 ends with innermost 0.
Crosstab::Landing Crosstab::targetOf(const Side& side, const Heading& heading, const Dragged& dragged) const {
    const grid::AxisView& view = this->view(side.axis);
    Landing target =
        targetOf(side, layout_.area(side, heading.seen, heading.across), view.position(heading.index), dragged);
    target.zones.isWhole = false;
    target.place.level = heading.level;
    target.innermost = heading.level;
    while (target.innermost > 0 && view.joined(heading.index, target.innermost - 1)) --target.innermost;
    // The allowed kinds that the overload asked the page for are replaced here, so a blank heading
    // takes After and nothing else.
    if (heading.blank != 0) {
        target.zones.allowed = Insert::After;
        return target;
    }
    // The innermost level that it spans takes what goes inside.
    const grid::Place inner{side.axis, target.place.position, target.innermost};
    // The mask lets the inner place add only the two inside kinds. Before, After, Replace and the
    // outside kinds are still judged at the heading's own level, and offer() makes the same split
    // when it picks the level.
    const Inserts inside = Inserts(Insert::InsideHere) | Insert::InsideAll;
    target.zones.allowed = page().allowed(target.place, dragged);
    if (target.innermost < heading.level) target.zones.allowed |= page().allowed(inner, dragged) & inside;
    return target;
}

// All of an area that means one place: behind the last member, or an empty axis.
Crosstab::Landing Crosstab::targetOf(const Side& side, Rect area, Position position, const Dragged& dragged) const {
    // Along the axis the band runs from the first member through the total, so a bar for a new
    // level leaves out the corner.
    const Band level{side.band(Part::Members).begin, side.band(Part::Total).end};
    Landing target;
    target.place = {side.axis, position, 0};
    target.zones = {.area = area,
                    .level = layout_.area(side, level, {side.levels.back().begin, side.levels.front().end}),
                    .axis = side.axis,
                    .mode = report().mode(),
                    .allowed = page().allowed(target.place, dragged),
                    .isWhole = true};
    return target;
}

// Picks the side first, then the heading below the point, and failing that the room behind the
// last member. The corner belongs to neither side, so it gives nothing unless both axes are empty.
std::optional<Crosstab::Landing> Crosstab::targetAt(Point point, const Dragged& dragged) const {
    if (!layout_.room.has(point)) return std::nullopt;
    const bool isBelowCorner = layout_.columns.band(Part::Headings).has(point.x);
    const bool isBesideCorner = layout_.rows.band(Part::Headings).has(point.y);
    const bool onRows = isBelowCorner && !isBesideCorner, onColumns = isBesideCorner && !isBelowCorner;
    const bool isEmpty = view(AxisId::Rows).count() == 0 && view(AxisId::Columns).count() == 0;
    if (!onRows && !onColumns && !isEmpty) return std::nullopt;

    // Elsewhere over an empty report its sides begin the columns, all else the rows.
    const int sixth = layout_.room.width() / 6;
    // With a room from 0 to 600, x below 100 or from 500 on counts as beside and leads to the
    // columns; 100 to 499 leads to the rows.
    const bool isBeside = point.x < layout_.room.left + sixth || point.x >= layout_.room.right - sixth;
    const Side& side = onRows || (!onColumns && !isBeside) ? layout_.rows : layout_.columns;
    if (const Heading* heading = layout_.headingAt(side, point)) return targetOf(side, *heading, dragged);
    return targetOf(side, layout_.behind(side), view(side.axis).axis().count(), dragged);
}

// In Reporter reports members are also put where rows and columns meet: above the first row, before the first column,
// or at the left even before the headings of the rows.
DropOffer Crosstab::dropOnCorner(Point point, const Dragged& dragged) {
    // The corner's outer sixths stand for the columns and its middle for the rows.
    const Rect corner = layout_.section(Part::Headings, Part::Headings);
    const int sixth = corner.width() / 6;
    const bool isLeft = point.x < corner.left + sixth, isRight = point.x >= corner.right - sixth;
    const AxisId axis = isLeft || isRight ? AxisId::Columns : AxisId::Rows;
    const grid::AxisView& view = this->view(axis);
    // A negative floating column means the first position, 0.
    const Position first = axis == AxisId::Columns ? std::max(floatingColumn(), 0) : 0;

    Landing landing = targetOf(layout_.side(axis), corner, view.position(first), dragged);
    // Takes the outermost level of the first member; the lower bound keeps the level from becoming
    // -1 where there are no levels.
    landing.place.level = std::max(view.levels(first) - 1, 0);
    DropOffer offer = this->offer(landing, view.count() > 0 ? Insert::Before : Insert::After, dragged);
    // Replaces the mark that offer() made. For the rows, After gives a bar along the corner's
    // bottom, just above the first row; for the columns the bar stands at the corner's left or
    // right end.
    offer.mark = markOf(landing.zones, isLeft ? Insert::Before : Insert::After, scale_(MarkWidth));
    if (isLeft)
        offer.drop = [this, drop = offer.drop] {
            // The flag holds only while the wrapped drop runs, so an offer that is merely shown
            // leaves it untouched. The inner drop is a copy, because offer.drop itself is being
            // overwritten.
            floatsNext_ = true;
            const grid::Outcome outcome = drop();
            floatsNext_ = false;
            return outcome;
        };
    return offer;
}

DropOffer Crosstab::drop(Point point, const Dragged& dragged) {
    const bool isReporter = report().mode() == grid::Mode::Reporter;
    if (isReporter && layout_.section(Part::Headings, Part::Headings).has(point)) return dropOnCorner(point, dragged);
    const std::optional<Landing> target = targetAt(point, dragged);
    if (!target) return {};
    DropTarget zones = target->zones;
    // Only the copy used for choosing is widened. The mark is still drawn from the target's own
    // area.
    if (zones.isWhole) zones.area = layout_.room;  // wherever the pointer is
    const std::optional<Insert> how = choose(zones, point);
    return how ? offer(*target, *how, dragged) : DropOffer();
}

DropOffer Crosstab::offer(const Landing& target, Insert how, const Dragged& dragged) {
    grid::Place place = target.place;
    if (how == Insert::InsideHere || how == Insert::InsideAll) place.level = target.innermost;
    // The place, with its level already adjusted, and what is dragged are captured by value, since
    // the drop runs after this call has returned. The crosstab itself is captured by pointer and
    // must outlive the offer.
    const auto drop = [this, place, how, dragged] { return page().insert(place, how, dragged); };
    // Behind the last member is where the free room begins.
    const Insert marked = target.zones.isWhole && how == Insert::After ? Insert::Before : how;
    return {place, how, markOf(target.zones, marked, scale_(MarkWidth)), drop};
}

std::vector<DropOffer> Crosstab::offers(const Dragged& dragged) {
    std::vector<DropOffer> offers;
    const auto add = [&](const Landing& target) {
        for (const Insert how : {Insert::OutsideAll, Insert::OutsideHere, Insert::Before, Insert::Replace,
                                 Insert::After, Insert::InsideHere, Insert::InsideAll}) {
            if (!target.zones.allowed.has(how)) continue;
            DropOffer each = offer(target, how, dragged);
            // Several headings can yield the same bar, for example OutsideAll on neighbours of one
            // level, where it reaches over the whole axis. The first one found stays.
            const auto isSame = [&](const DropOffer& other) { return other.mark == each.mark && other.how == how; };
            if (std::ranges::none_of(offers, isSame)) offers.push_back(std::move(each));
        }
    };
    for (const Side* side : {&layout_.columns, &layout_.rows}) {
        for (const Heading& heading : side->headings) add(targetOf(*side, heading, dragged));
        if (view(side->axis).count() == 0) add(targetOf(*side, layout_.behind(*side), 0, dragged));
    }
    return offers;
}

}  // namespace page
