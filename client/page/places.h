// How frames share a page, and how they are moved and sized on it. Functions of rectangles.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "client/page/geometry.h"

namespace page {

enum class Tiling : std::uint8_t {
    Below = 1,   // one above another
    Beside = 2,  // side by side
    Square = 3,  // in rows and columns, so that each comes nearest to a square
};
// One place for each of `count` displays, from the top left on, `gap` apart; together they fill the area.
std::vector<Rect> tile(Rect area, int count, Tiling tiling, int gap);

// Moves each edge that lies outside a bound onto it. These two answer whether anything moved.
bool BoundRectSizeToRect(Rect& place, const Rect& bound);
// Moves all of it inside, without changing its size. What is too large sticks out at the top and left.
bool BoundRectToRect(Rect& place, const Rect& bound);

// What of a frame is dragged: it as a whole, an edge, or a corner.
struct Handle {
    int across = 0, down = 0;  // -1: the left or top edge, 1: the right or bottom one
    bool isMove() const { return across == 0 && down == 0; }
    bool operator==(const Handle&) const = default;
};
// The handle under a point. Corners and the middles of edges size a frame, the rest of its border, `width` wide to both
// sides, moves it.
std::optional<Handle> handleAt(const Rect& place, Point point, int width);
std::vector<Point> handlesOf(const Rect& place);  // where they are seen
// Where the frame is after a drag. With an aspect, height by width, its corners keep that.
Rect dragged(Rect place, Handle handle, Point by, const Rect& bound, std::optional<double> aspect = std::nullopt);

}  // namespace page
