/*
 * Computes which part of a diagram a window shows, and at which scale. Zooming changes the scale
 * by one step, sets the origin so that the point under the pixel keeps its place, and ends with
 * clamp(), as centre() and moveBy() do; near an edge clamp() can shift that point.
 */
#include "builder/diagram/layout/viewport.h"

#include <algorithm>

namespace diagram {
namespace {

std::int64_t fitting(std::int64_t world, std::int64_t pixels) {
    // Rounded up, so that the last units still fit: 1001 units on 100 pixels need scale 11.
    return pixels <= 0 ? 1 : std::max<std::int64_t>((world + pixels - 1) / pixels, 1);
}
std::int64_t larger(std::int64_t scale) {
    // From 1 this climbs to 2, 3, 4, 5, 10 and 20, and smaller() takes the same steps back.
    return scale > 4 ? scale * 2 : scale + 1;
}
std::int64_t smaller(std::int64_t scale) {
    return std::max<std::int64_t>(scale > 5 ? scale / 2 : scale - 1, 1);
}
// The beginning wins when the diagram is smaller than the window.
std::int64_t clamped(std::int64_t origin, std::int64_t from, std::int64_t to, std::int64_t shown) {
    return std::max(std::min(origin, to - shown), from);
}

}  // namespace

Area Viewport::shown() const {
    const Point from = toWorld({0, 0}), to = toWorld(size);
    return {from.x, from.y, to.x, to.y};
}

Point Viewport::fittingScale() const {
    return {fitting(extents.width(), size.x), fitting(extents.height(), size.y)};
}

void Viewport::fit() {
    scale = fittingScale();
    origin = {extents.left, extents.top};
}

void Viewport::zoomIn(Point pixel) {
    // Has to be read before the scale changes, since toWorld() uses it.
    const Point below = toWorld(pixel), fits = fittingScale();
    scale = {smaller(scale.x), smaller(scale.y)};
    // After fit() the height is shown much smaller than the width: that stays fitted until the height has caught up.
    if (scale.x != scale.y) scale.x = std::max(scale.x, fits.x);
    origin = {below.x - pixel.x * scale.x, below.y - pixel.y * scale.y};
    clamp();
}

void Viewport::zoomOut(Point pixel) {
    const Point below = toWorld(pixel), fits = fittingScale();
    scale = {std::min(larger(scale.x), fits.x), std::min(larger(scale.y), fits.y)};
    origin = {below.x - pixel.x * scale.x, below.y - pixel.y * scale.y};
    clamp();
}

void Viewport::centre(Point world) {
    origin = {world.x - size.x / 2 * scale.x, world.y - size.y / 2 * scale.y};
    clamp();
}

void Viewport::moveBy(Point world) {
    origin = {origin.x + world.x, origin.y + world.y};
    clamp();
}

void Viewport::clamp() {
    // Without a size there is no shown part to keep inside, so the origin stays as it is.
    if (size.x <= 0 || size.y <= 0) return;
    origin.x = clamped(origin.x, extents.left, extents.right, size.x * scale.x);
    origin.y = clamped(origin.y, extents.top, extents.bottom, size.y * scale.y);
}

}  // namespace diagram
