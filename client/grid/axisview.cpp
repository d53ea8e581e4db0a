/*
 * Translates between display indexes and the positions of an axis, by way of a set of bits with
 * one bit for each current position. shown() builds the bits when they are first needed and again
 * when the axis has another version; the other methods go through it or through position().
 * Questions about headings are then passed on to the axis.
 */
#include "client/grid/axisview.h"

#include <algorithm>

namespace grid {

void AxisView::setFilter(Filter filter) {
    // shown() compares versions only and would go on using the bits of the old filter.
    if (filter != filter_) version_ = 0;
    filter_ = filter;
}

const RankedBits* AxisView::shown() const {
    if (!filter_) return nullptr;
    if (version_ == axis_.version()) return &shown_;
    std::vector<Axis::Home> leaves;
    shown_ = RankedBits(static_cast<std::size_t>(axis_.count()), [&](std::size_t place) {
        const auto position = static_cast<Position>(place);
        if (filter_.withoutRanks && axis_.isRank(axis_.toActual(position))) return false;
        axis_.leavesAt(position, List::Current, leaves);
        if (leaves.empty()) return true;  // "Other"
        const auto isSummary = [&](const Axis::Home& leaf) { return axis_.isSummary(leaf); };
        if (filter_.withoutSummaries && isSummary(leaves.back())) return false;
        if (filter_.withoutNestedSummaries && std::any_of(leaves.begin(), leaves.end() - 1, isSummary)) return false;
        int level = 0;
        while (axis_.joined(position, level)) ++level;
        // Here level is the first that isn't joined. With withoutLevels at 2, a position that
        // stops at level 1 is dropped and one that stops at 0 stays.
        return (filter_.withoutLevels >> level & 1) == 0;
    });
    version_ = axis_.version();
    return &shown_;
}

Position AxisView::count() const {
    const RankedBits* shown = this->shown();
    return shown == nullptr ? axis_.count() : static_cast<Position>(shown->count());
}

Position AxisView::position(Position index) const {
    if (index < 0 || index >= count()) return NoPosition;
    const RankedBits* shown = this->shown();
    return shown == nullptr ? index : static_cast<Position>(shown->find(static_cast<std::size_t>(index)));
}

Position AxisView::index(Position position) const {
    if (position < 0 || position >= axis_.count()) return NoPosition;
    const RankedBits* shown = this->shown();
    if (shown == nullptr) return position;
    const auto place = static_cast<std::size_t>(position);
    return (*shown)[place] ? static_cast<Position>(shown->before(place)) : NoPosition;
}

int AxisView::starts(Position index) const {
    const Position here = position(index);
    if (here == NoPosition) return -1;
    // Compares with the position displayed before, which need not be the neighbour on the axis.
    return std::min(axis_.startsAfter(position(index - 1), here), axis_.outermost(here));
}

int AxisView::ends(Position index) const {
    const Position here = position(index);
    if (here == NoPosition) return -1;
    return std::min(axis_.endsBefore(here, position(index + 1)), axis_.outermost(here));
}

Span AxisView::span(Position index, int level) const {
    const Position here = position(index);
    if (here == NoPosition) return {};
    const Span span = axis_.span(here, level);
    const RankedBits* shown = this->shown();
    if (shown == nullptr) return span;
    // Counts the bits before each end. With bits 1, 0, 1, 1, 0 a span of 1 to 4 becomes 1 to 2.
    return {static_cast<Position>(shown->before(static_cast<std::size_t>(span.first))),
            static_cast<Position>(shown->before(static_cast<std::size_t>(span.last) + 1)) - 1};
}

}  // namespace grid
