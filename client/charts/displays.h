// The displays that a report can have, as menus list them: the crosstab and each kind of chart, flat, with depth or
// lying.
//
//     if (canShow(page, display) && fits(page, display)) change(page, *page.active(), display);
//
// None of these is a step for undo by itself; whoever changes a page does that.
#pragma once

#include <span>

#include "client/charts/chartkinds.h"

namespace page {
class Page;
}

namespace charts {

struct Display {
    const char* kind;  // of its frame
    bool hasDepth = false, isUpright = true;
    const char* caption;
    const char* icon;
};
std::span<const Display> allDisplays();

// The one that a frame shows; null for what is none of them, such as a text.
const Display* displayOf(const page::Frame& frame);

// The plainest one of a kind, by its number in files; the crosstab for any other number.
const Display& displayOf(int kind);

// Correlations and scatters need two measures, and some kinds can't be nested.
bool canShow(const page::Page& page, const Display& display);
// Whether it can show all rows and columns, or scroll to them.
bool fits(const page::Page& page, const Display& display);

page::Frame& add(page::Page& page, const Display& display);
// At the same place. It stays the same object when only its look is another one.
page::Frame& change(page::Page& page, page::Frame& frame, const Display& display);

}  // namespace charts
