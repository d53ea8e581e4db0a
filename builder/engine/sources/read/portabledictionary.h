// The dictionary of a portable subfile: a text file beside it that describes the fields of its records.
//
//   Element "REVENUE"                             a field's name
//     Input Scale -2  Output Scale 0  Decimal 2   powers of ten and decimals
//     Heading "Net^revenue"                       the name that the user reads, up to "&" or the line's end; "^" is a
//                                                 blank
//   Record                                        types and sizes follow, in the order of the elements
//     Datatype Portable Zoned Size 8              or Float, or Date; any other type is text
//     Datatype Character Size 20
//
// Keywords stand anywhere, in any case; other words are passed over.
#pragma once

#include "builder/engine/sources/read/reader.h"

namespace engine {

std::string dictionaryPath(const std::string& sourcePath);
Outcome readPortableDictionary(const std::string& path, std::vector<FieldDescription>& elements);

}  // namespace engine
