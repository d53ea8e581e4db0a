// Proposes a first model from the rows of the model's queries: measures, dimensions with their levels, and dates.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

Outcome ILAutoDesign();

}  // namespace engine
