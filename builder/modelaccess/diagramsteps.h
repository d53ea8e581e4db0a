// Steps that only a dimension's diagram offers.
#pragma once

#include "builder/modelaccess/dimension.h"

namespace modelaccess {

class LwModel;

// A new drill path that meets the others at a level, in the dimension or subdimension that has it; without `before`
// behind all others.
LwDrillDown addDrillDown(const LwLevel& meeting, const LwDrillDown& before = {});
// Gives each cube group a cube for every category that it shows by now.
void updateCubeGroups(const LwModel& model);

}  // namespace modelaccess
