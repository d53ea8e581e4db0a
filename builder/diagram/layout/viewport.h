// Which part of a diagram a window shows, and how large.
//
// A diagram lies on a plane of its own units. A scale says how many of them a pixel stands for, so a larger scale shows
// more. Scales are whole numbers, one for each axis; the largest is the one that shows all.
#pragma once

#include <cstdint>

namespace diagram {

struct Point {
    std::int64_t x = 0, y = 0;
    friend bool operator==(const Point&, const Point&) = default;
};

// With all of its edges.
struct Area {
    std::int64_t left = 0, top = 0, right = 0, bottom = 0;
    std::int64_t width() const { return right - left; }
    std::int64_t height() const { return bottom - top; }
    bool contains(Point point) const {
        return point.x >= left && point.x <= right && point.y >= top && point.y <= bottom;
    }
    bool meets(const Area& other) const {
        return left <= other.right && other.left <= right && top <= other.bottom && other.top <= bottom;
    }
    friend bool operator==(const Area&, const Area&) = default;
};

struct Viewport {
    Area extents{};       // of the whole diagram
    Point size{};         // of the window, in pixels
    Point origin{};       // what its upper left corner shows
    Point scale{10, 10};  // units for each pixel

    Point toWindow(Point world) const {
        return {world.x / scale.x - origin.x / scale.x, world.y / scale.y - origin.y / scale.y};
    }
    Point toWorld(Point pixel) const {
        return {(origin.x / scale.x + pixel.x) * scale.x, (origin.y / scale.y + pixel.y) * scale.y};
    }
    Area shown() const;
    Point fittingScale() const;  // that shows all

    void fit();
    // What lies below this pixel stays there.
    void zoomIn(Point pixel);
    void zoomOut(Point pixel);
    void centre(Point world);
    void moveBy(Point world);
    // Back to where there is something to see.
    void clamp();
};

}  // namespace diagram
