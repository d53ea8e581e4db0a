// A font as the `Style` of a `Span` has it, in the words of style sheets:
//
//     font-family:'Times New Roman';font-size:12pt;color:#ff0000;font-style:italic;text-decoration:underline
#pragma once

#include <string>
#include <string_view>

#include "client/formats/font.h"

namespace texts {

// Bold isn't in it: that is an element of its own.
std::string styleOf(const formats::Font& font);
// Changes what the style names, also the weight, and passes over what it doesn't know.
void applyStyle(std::string_view style, formats::Font& font);

}  // namespace texts
