// Places on a page, in the coordinates of the surface that is drawn on.
#pragma once

#include <algorithm>

namespace page {

struct Point {
    int x = 0, y = 0;
    bool operator==(const Point&) const = default;
};

struct Size {
    int width = 0, height = 0;
    bool operator==(const Size&) const = default;
};

// Right and bottom lie outside.
struct Rect {
    int left = 0, top = 0, right = 0, bottom = 0;

    constexpr int width() const { return right - left; }
    constexpr int height() const { return bottom - top; }
    constexpr bool isEmpty() const { return right <= left || bottom <= top; }
    constexpr bool has(Point point) const {
        return point.x >= left && point.x < right && point.y >= top && point.y < bottom;
    }
    constexpr Rect moved(int x, int y) const { return {left + x, top + y, right + x, bottom + y}; }
    constexpr Rect inset(int across, int down) const {
        return {left + across, top + down, right - across, bottom - down};
    }
    constexpr Rect inset(int by) const { return inset(by, by); }
    bool operator==(const Rect&) const = default;

    // What both cover; empty when they don't meet.
    friend constexpr Rect operator&(const Rect& a, const Rect& b) {
        return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                std::min(a.bottom, b.bottom)};
    }
};

}  // namespace page
