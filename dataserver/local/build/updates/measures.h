// What other changes of a cube's objects need of measures.
#pragma once

#include <cstdint>

#include "dataserver/local/context.h"

namespace local {

// Removes a measure with its category, its columns and its rows' values.
Result<> deleteMeasure(CubeConnection& cube, std::uint32_t measure);

// Whether a measure's rows, as far as there are any, can be rolled up in another way: CategoryCountRefused if not.
Result<> checkRollupChange(CubeConnection& cube, const MeasureEntry& measure, std::uint16_t rollup,
                           std::uint32_t weight);

}  // namespace local
