// Time dimensions whose dates aren't in a column of a source, but in an item of the metadata package.
#pragma once

#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/settings.h"

namespace modelaccess {

// Like the one in calendar.h; `dates` takes the place of the plan's column.
LwDimension createDateDimension(const LwModel& model, const DateDimensionPlan& plan, const Association& dates);

}  // namespace modelaccess
