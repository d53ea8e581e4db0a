// Colours as reports keep them.
#pragma once

#include <cstdint>

namespace formats {

// Red in the lowest byte, then green and blue.
using Color = std::uint32_t;

constexpr Color rgb(unsigned red, unsigned green, unsigned blue) {
    return red | green << 8 | blue << 16;
}
constexpr std::uint8_t redOf(Color color) {
    return static_cast<std::uint8_t>(color);
}
constexpr std::uint8_t greenOf(Color color) {
    return static_cast<std::uint8_t>(color >> 8);
}
constexpr std::uint8_t blueOf(Color color) {
    return static_cast<std::uint8_t>(color >> 16);
}

inline constexpr Color Black = rgb(0, 0, 0), White = rgb(255, 255, 255);

}  // namespace formats
