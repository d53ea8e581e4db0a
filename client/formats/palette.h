// Sixteen colours each, for charts to choose from. Neighbours differ in lightness, too, so that they can be told apart
// on grey paper and by colour-blind people.
#pragma once

#include <array>

#include "client/formats/color.h"

namespace formats {

inline constexpr int PaletteCount = 10;
using Palette = std::array<Color, 16>;

// Number 0 is that of new reports. A number that doesn't exist is as 0.
const Palette& palette(int number);

// The twin that one of palette 0 has on dark grounds; any other colour is its own.
Color onDark(Color color);

}  // namespace formats
