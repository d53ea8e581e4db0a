// What fills a cell: a pattern of dots in two colours. Nothing is filled without one.
#pragma once

#include <array>
#include <cstdint>

#include "client/formats/color.h"

namespace formats {

struct Pattern {
    static constexpr int None = 0, Last = 19;

    int style = None;
    Color foreground = Black;
    Color background = White;

    bool isVisible() const { return style > None && style <= Last; }
    auto operator<=>(const Pattern&) const = default;
};

// Eight rows of eight dots, the left one in the highest bit. Set dots have the foreground's colour.
using PatternDots = std::array<std::uint8_t, 8>;
// Paper has smaller dots, so its patterns are finer. A style that doesn't exist is as the first one.
const PatternDots& dotsOf(int style, bool onPaper);

}  // namespace formats
