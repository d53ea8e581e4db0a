// Fonts, patterns, alignments and number formats in archives:
//
//   font           height, width, 0, 0, weight (32 bits each) | slanted, underlined, struck out, character set and four
//                  times 0 (8 bits each) | face (32 bytes) | colour, lines (32 bits each)
//   pattern        style (16 bits) | foreground, background (32 bits each)
//   alignment      rows, columns, numbers (16 bits each)
//   number format  mask (16 bits) | 0 (32 bits) | decimals (16 bits) | what is left blank (8 bits)
#pragma once

#include "client/formats/alignment.h"
#include "client/formats/font.h"
#include "client/formats/numberformat.h"
#include "client/formats/pattern.h"
#include "client/support/archive.h"

namespace formats {

void put(support::ArchiveWriter& archive, const Font& font);
void put(support::ArchiveWriter& archive, const Pattern& pattern);
void put(support::ArchiveWriter& archive, const Alignment& alignment);
void put(support::ArchiveWriter& archive, const NumberFormat& number);

void get(support::ArchiveReader& archive, Font& font);
void get(support::ArchiveReader& archive, Pattern& pattern);
void get(support::ArchiveReader& archive, Alignment& alignment);
void get(support::ArchiveReader& archive, NumberFormat& number);

}  // namespace formats
