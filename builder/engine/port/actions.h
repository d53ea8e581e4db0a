// What hosts and the text model start: builds, and the housekeeping around them.
#pragma once

#include "builder/engine/model/cube.h"

namespace engine {

// Builds every cube of the model, or one.
MessageId ILActBuildCubes(Ref<CubeDefinition> cube = {});

}  // namespace engine
