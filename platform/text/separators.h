// The signs before decimals and between the items of lists: what the suite writes, and what the user's region does.
#pragma once

#include <string>
#include <string_view>

namespace platform {

struct Separators {
    std::string decimal = ".", list = ",";
};

// Those that the suite's settings have (section "LocaleUsage").
Separators suiteSeparators();
// Those of the user's region.
Separators regionSeparators();

// Regions part thousands by several blanks and apostrophes. The sign that a text begins with, as ' ' or '\'' if it is
// one of them, and how many bytes it has there.
struct PlainSign {
    char sign = '\0';
    std::size_t bytes = 0;
};
PlainSign plainSign(std::string_view text);

// The number at the start of a text in which this sign stands before the decimals, whatever the process's locale is;
// 0 when there is none.
double numberFrom(std::string_view text, std::string_view decimal);
// A number as C writes it, with this sign before its decimals.
std::string withDecimalSign(std::string_view number, std::string_view decimal);

}  // namespace platform
