// Relative times: what period a special category of a time dimension stands for.
#pragma once

#include "builder/engine/dimension/category.h"

namespace engine {

enum class TimeAggregate : std::uint8_t { Undefined, None, Single, ToDate, ToDateGroup, Running, RunningGroup };

struct RelativeTime {
    ObjectId special = 0;
    TimeAggregate aggregate = TimeAggregate::None;
    std::int16_t targetOffset = 0;  // in periods from the current one, which is 0
    std::int16_t contextOffset = 0;
    std::uint16_t runningPeriods = 0;
    Ref<Level> targetLevel;
    Ref<Level> contextLevel;  // only with a context offset
    Ref<Level> toDateLevel;   // none: all time
    Ref<Category> drillPath;
    Links<RelativeTime> links;
    ROOT_RECORD(RelativeTime, special, aggregate, targetOffset, contextOffset, runningPeriods, targetLevel,
                contextLevel, toDateLevel, drillPath, links)
};
inline constexpr List relativeTimesOf{&Dimension::relativeTimes, &RelativeTime::links};
inline const Index<RelativeTime> relativeTimes([](Ref<RelativeTime> time) { return Key(0, time->special); });

}  // namespace engine
