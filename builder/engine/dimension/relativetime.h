// The relative time of a special category as the engine works with it.
#pragma once

#include "builder/engine/dimension/level.h"
#include "builder/engine/dimension/special.h"

namespace engine {

Ref<RelativeTime> relativeTimeOf(Ref<Category> special);  // most have none
RelativeTimeSettings relativeTimeSettings(Ref<Category> special);
bool hasRelativeTime(const RelativeTimeSettings& settings);  // any but the defaults

// The settings with their levels found.
struct TimeSpan {
    TimeAggregate aggregate = TimeAggregate::None;
    std::uint16_t runningPeriods = 0;
    std::int16_t targetOffset = 0, contextOffset = 0;
    Ref<Level> target, context, toDate;
    Ref<Category> drillPath;
    friend bool operator==(const TimeSpan&, const TimeSpan&) = default;
};
TimeSpan spanOf(Ref<RelativeTime> time);
void setSpan(Ref<RelativeTime> time, const TimeSpan& span);
// Before a level goes: the specials that count in its periods are left without members.
Outcome endRelativeTimes(Ref<Level> level);

}  // namespace engine
