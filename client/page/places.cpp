/*
 * Divides a page into places for its frames, and finds what a drag takes hold of and where it
 * leaves the frame. handleAt() turns a point into a Handle, and dragged() applies that handle to
 * the place and brings the result to its bound. Nothing is stored between calls.
 */
#include "client/page/places.h"

#include <cmath>
#include <cstdlib>
#include <limits>

namespace page {

namespace {

constexpr int LeastSize = 10;  // below it nobody could find the frame again

// Where part `index` of `count` begins, when a length is divided into whole pixels.
int partOf(int length, int index, int count) {
    // Rounding each beginning rather than a width leaves no pixel over: 100 in 3 parts begins at
    // 0, 33 and 66, and ends at 100. The product is taken in 64 bits.
    return static_cast<int>(static_cast<std::int64_t>(length) * index / count);
}

// How many columns bring the cells nearest to a square.
int squareColumns(Rect area, int count) {
    int best = 1;
    double least = std::numeric_limits<double>::max();
    for (int columns = 1; columns <= count; ++columns) {
        const int rows = (count + columns - 1) / columns;
        const double width = static_cast<double>(area.width()) / columns,
                     height = static_cast<double>(area.height()) / rows;
        // The logarithm rates twice as wide and twice as high alike. On a tie the smaller number
        // of columns stays.
        const double stretch = std::abs(std::log(std::max(width, 1.0) / std::max(height, 1.0)));
        if (stretch < least) least = stretch, best = columns;
    }
    return best;
}

}  // namespace

std::vector<Rect> tile(Rect area, int count, Tiling tiling, int gap) {
    std::vector<Rect> places;
    const int most = tiling == Tiling::Below ? 1 : tiling == Tiling::Beside ? count : squareColumns(area, count);
    // Beside with no displays makes the divisor 0, so the division is left out then.
    const int rows = count == 0 ? 0 : (count + most - 1) / most;
    for (int i = 0; i < count; ++i) {
        const int row = i / most, column = i % most;
        const int columns = row == rows - 1 ? count - row * most : most;  // the last row is filled, too
        // With one gap added, each cell carries its own gap, which is then taken off: two columns
        // in 100 with a gap of 10 share 110, and lie at 0 to 45 and 55 to 100.
        const int width = area.width() + gap, height = area.height() + gap;
        places.push_back({area.left + partOf(width, column, columns), area.top + partOf(height, row, rows),
                          area.left + partOf(width, column + 1, columns) - gap,
                          area.top + partOf(height, row + 1, rows) - gap});
    }
    return places;
}

bool BoundRectSizeToRect(Rect& place, const Rect& bound) {
    const Rect before = place;
    place.top = std::max(place.top, bound.top);
    place.bottom = std::min(place.bottom, bound.bottom);
    place.left = std::max(place.left, bound.left);
    place.right = std::min(place.right, bound.right);
    return place != before;
}

bool BoundRectToRect(Rect& place, const Rect& bound) {
    const Rect before = place;
    if (place.top < bound.top) place = place.moved(0, bound.top - place.top);
    if (place.bottom > bound.bottom) place = place.moved(0, bound.bottom - place.bottom);
    if (place.left < bound.left) place = place.moved(bound.left - place.left, 0);
    if (place.right > bound.right) place = place.moved(bound.right - place.right, 0);
    return place != before;
}

std::optional<Handle> handleAt(const Rect& place, Point point, int width) {
    if (!place.inset(-width).has(point) || place.inset(width).has(point)) return std::nullopt;
    constexpr int None = 2;
    const auto side = [width](int at, int begin, int end) {
        if (at < begin + width) return -1;
        if (at >= end - width) return 1;
        return std::abs(at - (begin + end) / 2) < width ? 0 : None;
    };
    const Handle handle{side(point.x, place.left, place.right), side(point.y, place.top, place.bottom)};
    // A point that meets no handle along one side moves the frame. On a place 100 by 100 with
    // width 5, the point (3, 20) gives a move, (3, 52) the left edge.
    return handle.across == None || handle.down == None ? Handle() : handle;
}

std::vector<Point> handlesOf(const Rect& place) {
    const int xs[] = {place.left, (place.left + place.right) / 2, place.right};
    const int ys[] = {place.top, (place.top + place.bottom) / 2, place.bottom};
    std::vector<Point> handles;
    for (const int y : ys)
        for (const int x : xs)
            if (x != xs[1] || y != ys[1]) handles.push_back({x, y});
    return handles;
}

Rect dragged(Rect place, Handle handle, Point by, const Rect& bound, std::optional<double> aspect) {
    if (handle.isMove()) {
        place = place.moved(by.x, by.y);
        BoundRectToRect(place, bound);
        return place;
    }
    // The opposite edge stays, and the dragged one stops LeastSize short of it: with the right
    // edge at 100, the left one goes no further than 90.
    if (handle.across < 0) place.left = std::min(place.left + by.x, place.right - LeastSize);
    if (handle.across > 0) place.right = std::max(place.right + by.x, place.left + LeastSize);
    if (handle.down < 0) place.top = std::min(place.top + by.y, place.bottom - LeastSize);
    if (handle.down > 0) place.bottom = std::max(place.bottom + by.y, place.top + LeastSize);
    if (aspect && handle.across != 0 && handle.down != 0) {
        // The height follows from the new width, whatever the vertical drag was: 200 wide with an
        // aspect of 0.5 becomes 100 high.
        const int height = static_cast<int>(place.width() * *aspect);
        (handle.down > 0 ? place.bottom : place.top) = handle.down > 0 ? place.top + height : place.bottom - height;
    }
    BoundRectSizeToRect(place, bound);
    return place;
}

}  // namespace page
