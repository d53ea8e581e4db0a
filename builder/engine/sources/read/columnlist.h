// A database's column as the process that reads it tells the engine: 19 numbers (i32), then those of its name, label
// and third text that are there, each with a zero at its end.
//
//   0  columns of the source       7  storage          11  0               14  1: the name follows
//   1  0                           8  data class       12  0               15  1: the label follows
//   2  SQL type                    9  input scale      13  0               16  0: no third text
//   3  size                       10  offset                               17, 18  0
//   4  scale
//   5  nullable
//   6  0
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "builder/engine/sources/read/reader.h"

namespace engine {

std::string packDescription(const FieldDescription& field, std::size_t count);
// Nothing for bytes that are no description.
std::optional<FieldDescription> unpackDescription(const std::vector<char>& bytes);

}  // namespace engine
