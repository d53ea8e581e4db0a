// Where texts stand in their cells.
#pragma once

#include <cstdint>

namespace formats {

enum class Align : std::uint8_t { Left, Center, Right, Default };

struct Alignment {
    Align rows = Align::Left;       // headings of rows
    Align columns = Align::Center;  // headings of columns
    Align numbers = Align::Right;

    auto operator<=>(const Alignment&) const = default;
};

}  // namespace formats
