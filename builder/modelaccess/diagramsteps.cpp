/*
 * Both steps run a single engine call inside operate(), declared as touching categories.
 */
#include "builder/modelaccess/diagramsteps.h"

#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/model/cube.h"
#include "builder/modelaccess/model.h"
#include "builder/modelaccess/operation.h"

namespace modelaccess {

using engine::Category;
using engine::Ref;

LwDrillDown addDrillDown(const LwLevel& meeting, const LwDrillDown& before) {
    const Ref<engine::Level> level = recordOf<engine::Level>(meeting);
    const Ref<Category> next = recordOrNone<Category>(before);
    Ref<Category> made;
    operate(
        [&]() -> Outcome {
            // The path starts at the root above the level's own drill, so a level in a
            // subdimension gets its path there. A null Ref means failure, and the reason is then
            // in the session's error.
            made = engine::DrillCreate(0, engine::CategoryRoot(engine::LevelDrill(level)), level, next);
            return made ? MessageId::None : engine::session().error;
        },
        Touches::Categories);
    return handleOf<LwDrillDown>(made);
}

void updateCubeGroups(const LwModel& model) {
    Record::of(model);
    operate([] { return engine::ApplicationUpdateBorgs(); }, Touches::Categories);
}

}  // namespace modelaccess
