#include "builder/engine/dimension/diagram.h"

#include "builder/engine/model/application.h"
#include "builder/engine/session/session.h"

namespace engine {

void deleteDiagrams() {
    const Ref<Application> model = session().application;
    for (Ref<Level> level : modelLevels.of(model))
        if (level->nodes) edit(level).nodes = nullptr;
    recordstore::forEach<LevelNode>([](Ref<LevelNode> node) { drop(node); });
    recordstore::forEach<CategoryNode>([](Ref<CategoryNode> node) { drop(node); });
    for (Ref<Visual> visual : modelVisuals.of(model)) {
        if (visual->kind != VisualKind::Diagram) continue;
        modelVisuals.remove(model, visual);
        drop(visual);
    }
}

void DiagramObserver::categoryAdded(Ref<CategoryLink>) {}
void DiagramObserver::categoryRemoved(Ref<CategoryLink>) {}
void DiagramObserver::categoryDeleted(Ref<Category>) {}
void DiagramObserver::categoryChanged(Ref<Category>) {}
void DiagramObserver::childrenSorted(Ref<Category>) {}
void DiagramObserver::levelsChanged(Ref<Dimension>) {}
void DiagramObserver::levelDeleted(Ref<Level>) {}

}  // namespace engine
