// What cubes and user classes show of the model: between the settings of this library and the engine's subsets. Only
// this library includes it.
#pragma once

#include "builder/engine/model/subset.h"
#include "builder/modelaccess/fields.h"

namespace modelaccess {

Subset readSubset(engine::Ref<engine::Subset> stored);

// The view of a dimension that a part names; refused when dimension and view don't belong to the open model.
Outcome viewOf(const Subset::Part& part, engine::Ref<engine::View>& view);

// Takes over the measures: what an included one needs stays in, however indirectly.
void writeMeasures(engine::Ref<engine::Subset> stored, const std::vector<LwMeasure>& excluded);
// Takes over a cube's whole subset.
Outcome writeSubset(engine::Ref<engine::Subset> stored, const Subset& wanted);

}  // namespace modelaccess
