// The formats of archives that older programs wrote.
//
//   list     16 bits | formats | styles | the default format
//   format   name | what it sets (16 bits) | two sizes (64 bits each) | patterns of headings and figures | fonts, the
//            same | alignment | number formats | exceptions
//   style    number format | font | alignment | pattern | name | whether each of them is set, and a kind (16 bits each)
//   |
//            sample
//
// Lists are a count and objects.
#pragma once

#include <optional>
#include <vector>

#include "client/formats/formatlist.h"
#include "client/support/archive.h"

namespace formats {

// What became of a format that members have by its old number.
struct OldFormat {
    grid::FormatId format = grid::NoFormat;
    std::optional<int> rowExtent, columnExtent;  // such formats held sizes, too
};

// Adds them to a report's list and gives them by their old numbers. Throws support::BytesError; the list may then hold
// a part of them.
std::vector<OldFormat> readOldFormats(support::ArchiveReader& archive, const grid::NamePool& pool, FormatList& formats);

}  // namespace formats
