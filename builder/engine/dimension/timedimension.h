// Time dimensions: date levels made from a pattern, their categories, and the relative times that follow the current
// period.
#pragma once

#include <array>

#include "builder/engine/dimension/level.h"

namespace engine {

struct DatePattern {
    std::array<DateGeneration, DateSlots> generation{};
    std::array<DateFunction, DateSlots> functions{};
};

// Makes the levels of the pattern, which `column` feeds, and the relative times of the dimension.
Outcome DimensionDateLevels(Ref<Dimension> dimension, Ref<Association> column, std::uint32_t from, std::uint32_t to,
                            const DatePattern& pattern, Ref<Category> drillPath, bool generate);
// Dates are YYYYMMDD; 0: the dimension's own.
Outcome DimensionGenerateDates(Ref<Dimension> dimension, std::uint32_t from, std::uint32_t to);
Outcome DimensionGenerateTimeSpecials(Ref<Dimension> dimension, Ref<Category> drillPath, Ref<Level> firstLevel,
                                      bool& completed);

// The level of the current period.
Ref<Level> DimensionCurrentTimeLevel(Ref<Dimension> dimension);
// Brings the members of all relative times in step with the current period.
Outcome DimensionSetRelativeTimes(Ref<Dimension> dimension);
// The same once, when the operation ends.
Outcome setRelativeTimesLater(Ref<Dimension> dimension);
// The same after categories came, went or got other dates, where the dimension has relative times at all.
Outcome periodsChanged(Ref<Dimension> dimension);
// Writes the labels of a level's categories anew, after its date format changed.
void relabelDates(Ref<Level> level);
// After a build: `latest` is the latest date category that a row used.
Outcome followCurrentPeriod(Ref<Dimension> dimension, Ref<Category> latest);

}  // namespace engine
