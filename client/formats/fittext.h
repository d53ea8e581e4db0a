// Breaks texts into lines.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "client/formats/textsurface.h"

namespace formats {

struct FittedLine {
    std::size_t skipped = 0;  // blanks in front that no line shows
    std::size_t size = 0;     // bytes behind them; at least one character while there is any
};

// How much of a text fits on a line in the surface's current font. A line ends behind its last blank, else where the
// language lets it end, else between two characters. Only the first line of a text keeps the blanks in front.
enum class LeadingBlanks : bool { Skipped, Kept };
FittedLine fitText(const TextSurface& surface, std::string_view text, int width, LeadingBlanks blanks);

// A text in one line: whole, or cut with "…" behind it.
std::string elided(const TextSurface& surface, std::string_view text, int width);

}  // namespace formats
