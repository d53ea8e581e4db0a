/*
 * Centres a page across its window, shrinking it to fit whole or scaling it to the window's width.
 */
#include "client/page/pageplace.h"

#include <algorithm>

namespace page {
namespace {

constexpr int Side = 30, Top = 15;

int scaled(int length, int part, int whole) {
    return std::max(1, static_cast<int>(static_cast<std::int64_t>(length) * part / std::max(whole, 1)));
}

}  // namespace

Rect placePage(Size window, Size paper, Fit fit) {
    const int room = std::max(1, window.width - 2 * Side);
    if (fit == Fit::Width) return {Side, Top, Side + room, Top + scaled(paper.height, room, paper.width)};
    // Whole never enlarges: paper 850 by 1100 in a window of 800 by 600 first gets 740 by 957,
    // then, too high, 440 by 570, at left 180.
    int width = std::min(paper.width, room), height = scaled(paper.height, width, paper.width);
    if (height + 2 * Top > window.height) {
        height = std::max(1, window.height - 2 * Top);
        width = scaled(paper.width, height, paper.height);
    }
    const int left = std::max(Side, (window.width - width) / 2);
    return {left, Top, std::max(left + 1, window.width - left), Top + height};
}

}  // namespace page
