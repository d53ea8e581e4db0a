/*
 * Cuts the extents of a layout, with some room round the boxes, into a grid of equally large
 * pages. The constructor measures the whole area and begins with one page across. setAcross() and
 * setDown() each fix the count in one direction, take the page size from it and from the shape of
 * the paper, and derive the other count. Neither side of the paper may be zero, since both are
 * divided by.
 */
#include "builder/diagram/layout/pages.h"

#include <algorithm>

namespace diagram {
namespace {

constexpr std::int64_t Above = 65, Right = 451;  // kept free round the boxes

// With unit 8, 17 becomes 24. Left and top are passed negated, so that these edges move outwards.
std::int64_t upTo(std::int64_t value, std::int64_t unit) {
    return (value + unit - 1) / unit * unit;
}
int pagesFor(std::int64_t whole, std::int64_t page) {
    return static_cast<int>(std::clamp<std::int64_t>((whole + page - 1) / page, 1, Pages::Most));
}

}  // namespace

Pages::Pages(const DiagramLayout& layout, std::int64_t unit, Point paper) : paper_(paper), unit_(unit) {
    const Area extents = layout.extents();
    const bool heads = !layout.heads().empty();
    all_.left = extents.left + ColumnWidth / 2 - HalfWidth;
    all_.top = extents.top + RowHeight / 2 - HalfHeight - (heads ? RowHeight : Above);
    // Right of the last column the window keeps one free, for new categories.
    all_.right = extents.right - ColumnWidth + Right;
    all_.bottom = extents.bottom;
    all_.left = -upTo(-all_.left, unit);
    all_.top = -upTo(-all_.top, unit);
    setAcross(1);
}

std::int64_t Pages::rounded(std::int64_t size) const {
    return std::max(upTo(size, unit_), unit_);
}

void Pages::setAcross(int pages) {
    across_ = std::clamp(pages, 1, Most);
    width_ = rounded((all_.width() + across_ - 1) / across_);
    height_ = rounded(paper_.y * width_ / paper_.x);
    down_ = pagesFor(all_.height(), height_);
    // Matters when pagesFor() stops at `Most`: the pages then grow beyond the shape of the paper
    // until they reach the bottom.
    height_ = std::max(height_, rounded((all_.height() + down_ - 1) / down_));
}

void Pages::setDown(int pages) {
    down_ = std::clamp(pages, 1, Most);
    height_ = rounded((all_.height() + down_ - 1) / down_);
    width_ = rounded(paper_.x * height_ / paper_.y);
    across_ = pagesFor(all_.width(), width_);
    width_ = std::max(width_, rounded((all_.width() + across_ - 1) / across_));
}

Area Pages::page(int number) const {
    // Pages run down a column first: with 3 down, page 5 is the second of the second column.
    const int column = (number - 1) / down_, row = (number - 1) % down_;
    const std::int64_t left = all_.left + column * width_, top = all_.top + row * height_;
    return {left, top, left + width_, top + height_};
}

}  // namespace diagram
