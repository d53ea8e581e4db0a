// Fonts, patterns, alignments and number formats in report files. Only what isn't as usual is written.
#pragma once

#include <pugixml.hpp>

#include "client/formats/alignment.h"
#include "client/formats/font.h"
#include "client/formats/numberformat.h"
#include "client/formats/pattern.h"

namespace formats {

void write(pugi::xml_node element, const Font& font);
void write(pugi::xml_node element, const Pattern& pattern);
void write(pugi::xml_node element, const Alignment& alignment);
void write(pugi::xml_node element, const NumberFormat& number);

// Throws support::ReadError. What the element doesn't tell stays as it is.
void read(pugi::xml_node element, Font& font);
void read(pugi::xml_node element, Pattern& pattern);
void read(pugi::xml_node element, Alignment& alignment);
void read(pugi::xml_node element, NumberFormat& number);

}  // namespace formats
