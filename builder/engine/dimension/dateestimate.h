// How many date categories a dimension would get, roughly. Only the question before the work rests on it.
#pragma once

#include "builder/engine/dimension/timedimension.h"

namespace engine {

using GenerationBySlot = std::array<DateGeneration, DateSlots>;

struct DateEstimate {
    std::uint32_t categories = 0;
    std::uint32_t generated = 0;  // by levels that want all dates
};
DateEstimate estimateDates(const GenerationBySlot& generation, std::uint32_t from, std::uint32_t to);

}  // namespace engine
