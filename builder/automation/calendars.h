// What scripts write of weekdays and periods.
#pragma once

#include "builder/automation/session.h"

namespace loomauto {

// Scripts name a weekday by a flag: 1 is Sunday, 2 Monday, 4 Tuesday. Of several the first counts.
unsigned weekdayOf(int flag, const char* detail);
void setWeekday(std::uint32_t& days, unsigned weekday, bool works);

// Which period a level holds: years 0, quarters 1, months 2, weeks 3, days 4.
std::size_t periodOf(DateFunction function);
// Of a new time dimension.
DateGeneration defaultGeneration(std::size_t period);

Object dateWizard(const Object& model);  // a new one

}  // namespace loomauto
