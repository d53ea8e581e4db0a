// How numbers are written.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "client/formats/numbermask.h"

namespace formats {

struct NumberFormat {
    enum Blank : std::uint8_t { WhenZero = 1, WhenDividedByZero = 2, WhenMissing = 4 };
    static constexpr int MostDecimals = 9;

    NumberMask mask = NumberMask::General;
    int decimals = 0;
    std::uint8_t blank = 0;  // bits of Blank: values that aren't shown

    auto operator<=>(const NumberFormat&) const = default;
};

// A measure's format as cubes tell it: "#,##0~2" has two decimals, and so has "#,##0.00". Nothing for a text that names
// no format.
std::optional<NumberFormat> parseCubeFormat(std::string_view text);

// How many decimals a value has, in 15 digits; 9 at most.
int countDecimals(double value);

}  // namespace formats
