// Where the values of columns stand in the rows of a source.
#pragma once

#include <vector>

#include "builder/engine/expr/calc/columns.h"

namespace engine {

struct SlotPlace {
    int slot = -1;             // below 0: no column, all its values are null
    std::uint32_t width = 0;   // in rows with fixed places
    int scale = 0;             // numbers are multiplied by 10 to this power
    std::uint32_t stride = 0;  // above 0: one of a time array, that many places from the next
    DateInput format = DateInput::Predefined;
};

// The calculated columns of a source, and where their inputs stand. Their own slots follow those of the source.
struct CalculatedColumns {
    calc::ColumnSet set;
    std::vector<SlotPlace> inputs;
};

}  // namespace engine
