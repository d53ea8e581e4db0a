// A block of rows as bytes, for the way from the process that reads a source to the engine.
//
//   row         next u32          bytes from this row's start to the next one's, a multiple of 4; 0 ends the chain
//               fields u16
//               descriptors u16   at least as many
//               descriptors       for each field: u16 offset from the start of the texts, u16 length with the zero at
//                                 its end (0: the field is missing), u16 1 when blanks were cut from its end, and 2
//                                 when it begins with a quote that nothing closes
//               texts             each with a zero at its end
//
// Values of databases travel as texts; the list of columns tells what they are.
#pragma once

#include <span>
#include <vector>

#include "builder/engine/sources/read/rowblock.h"

namespace engine {

// False when a row is too long for its descriptors.
bool packRows(const RowBlock& block, std::vector<char>& bytes);
// The rows refer to the bytes. `kinds`: those of a database's columns, none for a text file. False for bytes that are
// no such block.
bool unpackRows(std::span<const char> bytes, std::span<const FieldKind> kinds, RowBlock& block);

}  // namespace engine
