/*
 * Divides a heading into zones, one for each kind of drop, and computes the bar that shows where
 * the drop would land. zoneOf turns a kind into a rectangle, choose goes the other way by testing
 * the zones in a fixed order, and markOf works from the same target but doesn't ask whether the
 * kind is allowed. Nothing is kept between calls. Neighbouring zones may overlap, so the order in
 * choose is part of the geometry.
 */
#include "client/page/crosstab/dropzones.h"

namespace page {

using grid::Insert;

namespace {

Rect columnZone(const DropTarget& target, Insert how) {
    const auto [left, top, right, bottom] = target.area;
    const grid::Inserts allowed = target.allowed;
    const int width = right - left, height = bottom - top;
    // Where Before or After isn't allowed, the middle zones take over its strip. For an area from
    // 0 to 120, begin is 21 with Before and 0 without.
    const int begin = allowed.has(Insert::Before) ? left + width / 6 + 1 : left;
    const int end = allowed.has(Insert::After) ? right - width / 6 : right;
    switch (how) {
        case Insert::Before:
            return {left, top, begin, bottom + 1};
        case Insert::After:
            return {right - width / 6, top, right + 1, bottom + 1};
        case Insert::OutsideAll:
            return {begin, top, end + 1, top + height / (allowed.has(Insert::OutsideHere) ? 4 : 8) + 1};
        case Insert::OutsideHere:
            return {begin, top, end + 1, top + height / 8 + 1};
        case Insert::InsideHere:
            return {begin, bottom - height / 4, end + 1, bottom + 1};
        case Insert::InsideAll:
            // At a height of 80 InsideHere begins at 60. If both are allowed InsideAll begins at
            // 70 and, being tested first, wins there; alone it gets the whole quarter from 60.
            return {begin, bottom - height / (allowed.has(Insert::InsideHere) ? 8 : 4), end + 1, bottom + 1};
        case Insert::Replace:
            return {begin, top + height / 8 + 1, end, bottom - height / 4 + 1};
    }
    return {};
}

Rect rowZone(const DropTarget& target, Insert how) {
    const auto [left, top, right, bottom] = target.area;
    const grid::Inserts allowed = target.allowed;
    const int width = right - left, height = bottom - top;
    const int begin = left + width / 6 + 1, end = right - width / 6;
    // In Explorer a row 40 high has Before down to 11 and After from 30, with Replace between
    // them. In other modes the halves meet, and Replace is left with an empty zone if both are
    // allowed.
    const int part = height / (target.mode == grid::Mode::Explorer ? 4 : 2);
    switch (how) {
        case Insert::Before:
            return {begin, top, end + 1, top + part + 1};
        case Insert::After:
            return {begin, bottom - part, end + 1, bottom + 1};
        case Insert::OutsideAll:
            // With a width of 120, OutsideAll ends at 11 if OutsideHere is allowed too, which then
            // keeps the rest up to 21; otherwise it takes all 21.
            return {left, top, allowed.has(Insert::OutsideHere) ? left + width / 12 + 1 : begin, bottom + 1};
        case Insert::OutsideHere:
            return {left, top, begin, bottom + 1};
        case Insert::InsideHere:
            return {end, top, right + 1, bottom + 1};
        case Insert::InsideAll:
            return {allowed.has(Insert::InsideHere) ? right - width / 12 : end, top, right + 1, bottom + 1};
        case Insert::Replace:
            return {begin, allowed.has(Insert::Before) ? top + part + 1 : top, end + 1,
                    (allowed.has(Insert::After) ? bottom - part : bottom) + 1};
    }
    return {};
}

}  // namespace

Rect zoneOf(const DropTarget& target, Insert how) {
    if (!target.allowed.has(how)) return {};
    // Every allowed kind gets the same area here, so choose returns the first allowed one in its
    // order.
    if (target.isWhole) return target.area;
    return target.axis == grid::AxisId::Columns ? columnZone(target, how) : rowZone(target, how);
}

std::optional<Insert> choose(const DropTarget& target, Point point) {
    for (const Insert how : {Insert::Before, Insert::After, Insert::OutsideAll, Insert::OutsideHere, Insert::InsideAll,
                             Insert::InsideHere, Insert::Replace})
        if (zoneOf(target, how).has(point)) return how;
    return std::nullopt;
}

Rect markOf(const DropTarget& target, Insert how, int width) {
    const bool isRow = target.axis == grid::AxisId::Rows;
    const bool isOutside = how == Insert::OutsideHere || how == Insert::OutsideAll;
    const bool isInside = how == Insert::InsideHere || how == Insert::InsideAll;
    Rect mark = target.area;
    // In Explorer reports a level always reaches over the whole axis.
    const bool isReplaced = how == Insert::Replace;
    const bool isLong = how == Insert::OutsideAll || how == Insert::InsideAll ||
                        ((isOutside || isInside || isReplaced) && target.mode == grid::Mode::Explorer);
    if (isLong && isRow) mark.top = target.level.top, mark.bottom = target.level.bottom;
    if (isLong && !isRow) mark.left = target.level.left, mark.right = target.level.right;
    if (isReplaced) return mark;
    // Members of a row axis lie below each other, so a bar between them is horizontal and one for
    // a new level vertical. For columns it is the other way round.
    const bool isVertical = isRow == (isOutside || isInside);
    const bool isAtBegin = isOutside || how == Insert::Before;
    // The bar lies within the area: for a column from 100 to 160 and a width of 3, Before gives
    // 100 to 103 and After 157 to 160.
    if (isVertical && isAtBegin) mark.right = mark.left + width;
    if (isVertical && !isAtBegin) mark.left = mark.right - width;
    if (!isVertical && isAtBegin) mark.bottom = mark.top + width;
    if (!isVertical && !isAtBegin) mark.top = mark.bottom - width;
    return mark;
}

}  // namespace page
