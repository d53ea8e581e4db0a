// How dimensions, levels, categories and views take part in the engine.
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/session/family.h"

namespace engine {
namespace {

const FamilyRow dimensions{{
    .types = {ObjectType::Dimension},
    .setName = [](Ref<Object> object, std::string_view name) { DimensionSetName(as<Dimension>(object), name); },
    .checkName = [](Ref<Object>, Ref<Object> object,
                    std::string_view name) { return DimensionEditName(as<Dimension>(object), name); },
    .removeAssociation = [](Ref<Object> owner,
                            Ref<Association> column) { DimensionRemoveAssociation(as<Dimension>(owner), column); },
}};

const FamilyRow levels{{
    .types = {ObjectType::Level},
    .name = [](Ref<Object> object) { return LevelGetEffectiveName(as<Level>(object)); },
    .setName = [](Ref<Object> object, std::string_view name) { LevelSetName(as<Level>(object), name); },
    .removeAssociation = [](Ref<Object> owner,
                            Ref<Association> column) { LevelRemoveAssociation(as<Level>(owner), column); },
    .checkSource =
        [](Ref<Object> owner) {
            const Ref<Level> level = as<Level>(owner);
            return LevelOk(level, levelSettings(level));
        },
    .associationChanged = [](Ref<Object> owner,
                             Ref<Association> column) { levelAssociationChanged(as<Level>(owner), column); },
}};

bool isOrphanageOf(Ref<Object> orphans, ObjectId parent) {
    const Ref<Category> orphanage = as<Category>(orphans);
    if (!orphanage || !orphanage->flags.keyOrphanage) return false;
    for (Ref<CategoryLink> link : parentsOf.of(orphanage))
        if (link->parent->id == parent) return true;
    return false;
}

// Older programs deleted key orphanages and left the notes of them. Their places can have other records by now.
Outcome dropNotesOfLostOrphanages() {
    std::vector<ObjectId> parents;
    recordstore::forEach<OrphanReference>([&parents](Ref<OrphanReference> note) {
        if (!isOrphanageOf(note->orphans, note->object)) parents.push_back(note->object);
    });
    for (const ObjectId parent : parents) dropSideRecord<OrphanReference>(parent);
    return MessageId::None;
}

const FamilyRow categories{{
    .types = {ObjectType::Category},
    .name = [](Ref<Object> object) { return CategoryGetLabelOrCode(as<Category>(object)); },
    .setName = [](Ref<Object> object, std::string_view name) { CategorySetLabel(as<Category>(object), name); },
    .afterLoad = dropNotesOfLostOrphanages,
}};

const FamilyRow views{{
    .types = {ObjectType::View},
    .setName = [](Ref<Object> object, std::string_view name) { ViewSetName(as<View>(object), name); },
}};

}  // namespace

}  // namespace engine
