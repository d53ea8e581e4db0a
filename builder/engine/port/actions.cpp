/*
 * Starts a build inside guarded and passes on the message it ends with.
 */
#include "builder/engine/port/actions.h"

#include "builder/engine/port/build.h"
#include "builder/engine/session/session.h"

namespace engine {

MessageId ILActBuildCubes(Ref<CubeDefinition> cube) {
    return guarded([cube] { return Build(cube).run(); });
}

}  // namespace engine
