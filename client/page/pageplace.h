// Where a page is shown in a window that is larger or smaller than it.
#pragma once

#include <cstdint>

#include "client/page/geometry.h"

namespace page {

enum class Fit : std::uint8_t { Whole, Width };

// The paper's size is compared with the window's as plain numbers. A margin stays round the page, which may reach below
// the window when only its width fits.
Rect placePage(Size window, Size paper, Fit fit);

}  // namespace page
