// How sources, measures, cubes and subsets take part in the engine.
#include "builder/engine/dimension/level.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/model/measureedit.h"
#include "builder/engine/session/family.h"

namespace engine {
namespace {

// ---- What refers to a dimension or level goes, or lets go

void forgetDimension(Ref<Dimension> dimension) {
    for (Ref<Cube> cube; (cube = CubeNextCube(cube));)
        if (cube->mainDimension == dimension) edit(cube).mainDimension = nullptr;
    for (Ref<Subset> subset : modelSubsets.of(session().application)) SubsetRemoveDimension(subset, dimension);
    for (Ref<Measure> measure : modelMeasures.of(session().application))
        if (const Ref<LeafLevel> leaf = leafLevels.find({measure, dimension->id})) dropLeafLevel(leaf);
}

void forgetLevel(Ref<Level> level) {
    for (Ref<CubeGroup> group; (group = BorgNextBorg(group));)
        for (const auto field : {&CubeGroup::groupLevel, &CubeGroup::summaryLevel, &CubeGroup::detailLevel})
            if ((*group).*field == level) edit(group).*field = nullptr;
    for (Ref<Measure> measure : modelMeasures.of(session().application)) {
        if (const Ref<LeafLevel> leaf = leafLevels.find({measure, level->dimension->id})) {
            if (leaf->level == level) edit(leaf).level = nullptr;
            if (leaf->given == level) edit(leaf).given = nullptr;
            if (!leaf->level && !leaf->given) dropLeafLevel(leaf);
        }
        if (measure->countedLevel == level) edit(measure).countedLevel = nullptr;
    }
    leafLevelsChanged();
}

const FamilyRow queries{{
    .types = {ObjectType::Query},
    .setName =
        [](Ref<Object> object, std::string_view name) {
            QuerySettings settings = querySettings(as<Query>(object));
            settings.name = name;
            QueryOk(as<Query>(object), settings);
        },
    .checkName =
        [](Ref<Object>, Ref<Object> object, std::string_view name) {
            QuerySettings settings = querySettings(as<Query>(object));
            settings.name = name;
            return QueryVerify(as<Query>(object), settings);
        },
}};

const FamilyRow columns{{
    .types = {ObjectType::Column},
    .setName = [](Ref<Object> object, std::string_view name) { ColumnSetName(as<Column>(object), name); },
    .checkName =
        [](Ref<Object>, Ref<Object> object, std::string_view name) {
            ColumnSettings settings = columnSettings(as<Column>(object));
            settings.name = name;
            return ColumnVerify(as<Column>(object), settings);
        },
}};

const FamilyRow cubes{{
    .types = {ObjectType::CubeDefinition},
    .setName = [](Ref<Object> object, std::string_view name) { CubySetName(as<CubeDefinition>(object), name); },
    .checkName =
        [](Ref<Object>, Ref<Object> object, std::string_view name) {
            CubySettings settings;
            settings.name = name;
            return CubyVerify(as<CubeDefinition>(object), settings);
        },
}};

const FamilyRow measures{{
    .types = {ObjectType::Measure},
    .setName =
        [](Ref<Object> object, std::string_view name) {
            MeasureSettings settings = measureSettings(as<Measure>(object));
            settings.name = name;
            MeasureUpdate(as<Measure>(object), settings);
        },
    .checkName =
        [](Ref<Object>, Ref<Object> object, std::string_view name) {
            MeasureSettings settings = measureSettings(as<Measure>(object));
            settings.name = name;
            return MeasureVerify(as<Measure>(object), settings);
        },
    .removeAssociation = [](Ref<Object> owner,
                            Ref<Association> column) { MeasureRemoveAssociation(as<Measure>(owner), column); },
    .checkSource = [](Ref<Object> owner) { return checkSources(as<Measure>(owner)); },
    .associationChanged =
        [](Ref<Object> owner, Ref<Association> column) {
            if (column->role == AssociationRole::Source) leafLevelsChanged(as<Measure>(owner));
        },
    .objectLeaves =
        [](Ref<Object> object) {
            if (const Ref<Dimension> dimension = as<Dimension>(object)) forgetDimension(dimension);
            if (const Ref<Level> level = as<Level>(object)) forgetLevel(level);
            if (const Ref<Measure> measure = as<Measure>(object)) dropFromSubsets(measure);
        },
    .levelsChanged =
        [](Ref<Object>) {
            leafLevelsChanged();
            return MessageId::None;
        },
}};

}  // namespace
}  // namespace engine
