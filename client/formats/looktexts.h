// Parts of looks as short texts, for settings files: "Arial, 700, 0, 10, ...". Reading keeps what came before a field
// that can't be.
#pragma once

#include <string>
#include <string_view>

#include "client/formats/alignment.h"
#include "client/formats/exceptionrule.h"
#include "client/formats/font.h"
#include "client/formats/numberformat.h"
#include "client/formats/pattern.h"

namespace formats {

// Face, weight, slanted, points, underlined, struck out, character set, 0, 0, 0, 0, lines, red, green, blue.
std::string textOf(const Font& font);
// Style, red, green, blue of the foreground, then of the background.
std::string textOf(const Pattern& pattern);
std::string textOf(const Alignment& alignment);  // rows, columns, numbers
std::string textOf(const NumberFormat& number);  // mask, decimals
// Texts with commas or quotes stand between quotes, in which each quote is written twice.
std::string textOf(const ExceptionRule& rule);    // name, driven, where applied, 0, 0, macro, its style
std::string textOf(const ExceptionRange& range);  // style, high, low

void parse(std::string_view text, Font& font);
void parse(std::string_view text, Pattern& pattern);
void parse(std::string_view text, Alignment& alignment);
void parse(std::string_view text, NumberFormat& number);
void parse(std::string_view text, ExceptionRule& rule);
void parse(std::string_view text, ExceptionRange& range);

}  // namespace formats
