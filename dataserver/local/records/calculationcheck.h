// Calculated categories and measures refer to others by their ids; none may need itself.
#pragma once

#include <cstdint>
#include <vector>

#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;

// The categories and measures that a calculation refers to, by its compiled form; none when the object isn't
// calculated.
Result<std::vector<std::uint32_t>> operandsOf(CubeConnection& cube, std::uint32_t object);

// Follows the compiled calculation of a category or measure through all that it refers to. Cycle at Object with the
// category that leads back to itself; InvalidInstruction when a program can't be read.
Result<> checkCalculation(CubeConnection& cube, std::uint32_t object);

}  // namespace local
