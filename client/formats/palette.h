// Sixteen colours each, for charts and lists to choose from. Neighbours differ in lightness, too, so that they can be
// told apart on grey paper and by colour-blind people.
#pragma once

#include <array>

#include "client/formats/color.h"

namespace formats {

inline constexpr int PaletteCount = 10;
using Palette = std::array<Color, 16>;

// Number 0 has the standard colours, from black to white. A number that doesn't exist is as 0.
const Palette& palette(int number);

}  // namespace formats
