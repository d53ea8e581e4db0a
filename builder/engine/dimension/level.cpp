#include "builder/engine/dimension/level.h"

#include <set>

#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/expr/expression.h"
#include "platform/result.h"

namespace engine {
namespace {

template <class Value, class Base>
Value get(Ref<Level> level, Value Base::*field, std::type_identity_t<Value> otherwise = {}) {
    return level ? (*level).*field : otherwise;
}

Ref<Association> firstColumn(Ref<Level> level) {
    const Ref<Association> column = LevelNextAssociation(level, {}, AssociationType::Column, AssociationRole::Source);
    return column ? column : LevelNextAssociation(level, {}, AssociationType::PackageItem, AssociationRole::Source);
}

}  // namespace

Inclusion LevelRetention(Ref<Level> level) {
    return get(level, &Level::retention, Inclusion::Default);
}
DateFunction LevelSpecialFunction(Ref<Level> level) {
    return get(level, &Level::dateFunction, DateFunction::None);
}
DateGeneration LevelDateValueOption(Ref<Level> level) {
    return get(level, &Level::dateGeneration);
}
std::uint16_t LevelTimeRank(Ref<Level> level) {
    return get(level, &Level::timeRank);
}
void LevelSetTimeRank(Ref<Level> level, std::uint16_t rank) {
    if (level && rank != 0) change(level, &Level::timeRank, rank);
}
std::uint16_t LevelPartition(Ref<Level> level) {
    return get(level, &Level::partition);
}
bool LevelUnique(Ref<Level> level) {
    return get(level, &Level::unique);
}
bool LevelUniqueMove(Ref<Level> level) {
    return get(level, &Level::uniqueMove);
}
bool LevelNewCategoriesLocked(Ref<Level> level) {
    return get(level, &Level::newCategoriesLocked);
}
bool LevelRefreshLabels(Ref<Level> level) {
    return get(level, &Level::refreshLabels);
}
bool LevelRefreshTags(Ref<Level> level) {
    return get(level, &Level::refreshShortNames);
}
bool LevelRefreshDescriptions(Ref<Level> level) {
    return get(level, &Level::refreshDescriptions);
}
LevelStatus LevelCategoryStatus(Ref<Level> level) {
    return get(level, &Level::status, LevelStatus::Shown);
}
std::uint32_t LevelCategoryCount(Ref<Level> level) {
    return get(level, &Level::categoryCount);
}
std::uint32_t LevelDistance(Ref<Level> level) {
    return get(level, &Level::distance);
}
std::uint8_t LevelMark(Ref<Level> level) {
    return get(level, &Level::mark);
}
void DimensionSetLevelMarks(Ref<Dimension> dimension, std::uint8_t mark) {
    for (Ref<Level> level : modelLevels.of(session().application))
        if (!dimension || level->dimension == dimension) change(level, &Level::mark, mark);
}
Ref<Dimension> LevelDimension(Ref<Level> level) {
    return get(level, &Level::dimension);
}
Ref<Level> LevelNextLevel(Ref<Level> level) {
    return get(level, &Level::next);
}
Ref<Category> LevelNextCategory(Ref<Level> level, Ref<Category> previous) {
    return level ? categoriesOf.next(level, previous) : Ref<Category>();
}
bool LevelExcludedFromReport(Ref<Level> level, Ref<Report> report) {
    return level && ObjectReportFindDrillThruLimit(report, level);
}
std::string LevelGetFormat(Ref<Level> level) {
    return get(level, &Level::text).str();
}
std::string LevelGetCatLabFormat(Ref<Level> level) {
    return get(level, &Level::dateFormat).str();
}
std::string LevelGetBlankSubstitute(Ref<Level> level) {
    const Tag own = get(level, &Level::blankSubstitute);
    return own ? own.str() : language::LoadStringT(MessageId::BlankSubstitute);
}
ObjectId LevelShareUniqueId(Ref<Level> level) {
    const Ref<Share> share = level ? sideRecordOf<Share>(level->id) : Ref<Share>();
    return share ? share->with : 0;
}
Ref<Visual> LevelPSCreate() {
    return windowOf(VisualKind::LevelSheet);
}

// ---- Names

std::string LevelGetName(Ref<Level> level) {
    return get(level, &Level::name).str();
}

void LevelSetName(Ref<Level> level, std::string_view name) {
    if (!level) return;
    if (!changeName(level, &Level::name, name)) return;
    ChangeScope::repaint(VisualKind::DimensionMap, Paint::NameChanged);
    ChangeScope::repaint(VisualKind::Diagram, Paint::StructureChanged);
    DimensionMakeLevelItmObjNames(level->dimension);
}

std::string LevelGetEffectiveName(Ref<Level> level) {
    if (!level) return {};
    return level->name ? level->name.str() : AssociationGetObjectReferenceName(firstColumn(level));
}

std::string LevelGetNonBlankName(Ref<Level> level) {
    const std::string name = LevelGetEffectiveName(level);
    return name.empty() ? language::LoadStringT(MessageId::BlankSubstituteShown) : name;
}

std::string LevelGetQualifiedName(Ref<Level> level) {
    if (!level) return {};
    const std::string name = LevelGetNonBlankName(level);
    const Ref<Category> own = LevelDrill(level);
    if (LevelOnDrill(level, RootNextMapDrill(level->dimension->root, {}))) return name;
    for (Ref<Level> other; (other = DimensionNextLevel(level->dimension, other));) {
        if (other == level || LevelGetNonBlankName(other) != name) continue;
        return Message(MessageId::LevelOfDrillPath, name, CategoryGetLabelOrCode(own)).text;
    }
    return name;
}

namespace {

// Expressions name a level by it, so it is given once in a dimension. Levels with equal names are numbered path by
// path, from top to bottom; two paths can have the same name, too.
std::string itemName(Ref<Level> level) {
    const std::string name = LevelGetQualifiedName(level);
    std::set<Ref<Level>> same;
    for (Ref<RootPart> root : rootsOf.of(level->dimension))
        for (Ref<DrillPart> path : drillPathsOf.of(root))
            for (Ref<Level> other = path->firstLevel; other; other = other->next) {
                if (other == level) return same.empty() ? name : name + " (" + std::to_string(same.size() + 1) + ")";
                if (LevelGetQualifiedName(other) == name) same.insert(other);
            }
    return name;
}

std::string withoutQuotes(std::string name) {
    return name.size() >= 2 && name.front() == '"' && name.back() == '"' ? name.substr(1, name.size() - 2) : name;
}

}  // namespace

Ref<ItemObject> LevelGetItmObj(Ref<Level> level) {
    const Ref<ItemObject> item = itemOf(level);
    if (item && !item->name) ItemSetIdent(item, itemName(level));
    return item;
}

std::string LevelGetItmObjName(Ref<Level> level) {
    const Ref<ItemObject> item = level ? itemObjects.find({0, level->id}) : Ref<ItemObject>();
    return level ? withoutQuotes(item ? item->name.str() : itemName(level)) : std::string();
}

Ref<Level> LevelFindByItmObjName(Ref<Dimension> dimension, std::string_view name, Ref<Level> except) {
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));)
        if (level != except && LevelGetItmObjName(level) == name) return level;
    return {};
}

void DimensionMakeLevelItmObjNames(Ref<Dimension> dimension) {
    for (Ref<Level> level : modelLevels.of(session().application)) {
        if (dimension && level->dimension != dimension) continue;
        if (const Ref<ItemObject> item = itemObjects.find({0, level->id})) ItemSetIdent(item, itemName(level));
    }
}

// ---- Its place on the drill paths

Ref<DrillMembership> membershipOf(Ref<Level> level, Ref<Category> drillPath) {
    if (level)
        for (Ref<DrillMembership> place : membershipsOf.of(level))
            if (place->drillPath == drillPath) return place;
    return {};
}

Ref<Level> levelBelow(Ref<Category> parent) {
    // Below a root there are drill paths only.
    if (parent->kind == CategoryKind::Root) return {};
    return parent->level ? parent->level->next : DrillFirstLevel(parent);
}

bool isFrom(Ref<Level> highest, Ref<Level> level) {
    while (highest && highest != level) highest = highest->next;
    return bool(highest);
}

Ref<Category> LevelNextDrill(Ref<Level> level, Ref<Category> previous) {
    if (!level) return {};
    const Ref<DrillMembership> next =
        membershipsOf.next(level, previous ? membershipOf(level, previous) : Ref<DrillMembership>());
    return next ? next->drillPath : Ref<Category>();
}
Ref<Category> LevelDrill(Ref<Level> level) {
    return LevelNextDrill(level, {});
}
std::uint32_t LevelDrillCount(Ref<Level> level) {
    std::uint32_t count = 0;
    if (level)
        for ([[maybe_unused]] Ref<DrillMembership> place : membershipsOf.of(level)) ++count;
    return count;
}
bool LevelOnDrill(Ref<Level> level, Ref<Category> drillPath) {
    return drillPath && membershipOf(level, drillPath);
}
bool LevelInPrimaryDrill(Ref<Level> level) {
    if (level)
        for (Ref<DrillMembership> place : membershipsOf.of(level))
            if (DrillPrimary(place->drillPath)) return true;
    return false;
}

Ref<Level> LevelPreviousLevel(Ref<Level> level, Ref<Category> drillPath) {
    Ref<Level> above = DrillFirstLevel(drillPath ? drillPath : LevelDrill(level));
    if (above == level) return {};
    while (above && above->next != level) above = above->next;
    return above;
}
Ref<Level> LevelHigherLevel(Ref<Level> level, Ref<Category> drillPath) {
    if (!drillPath) drillPath = LevelDrill(level);
    const Ref<Level> above = LevelPreviousLevel(level, drillPath);
    return above ? above : CategoryLevel(CategoryParent(drillPath));
}

bool LevelJoiningLevel(Ref<Level> level) {
    const std::uint32_t paths = LevelDrillCount(level);
    const Ref<Level> above = LevelPreviousLevel(level);
    return paths > 1 && (!above || LevelDrillCount(above) < paths);
}
bool LevelKeyLevel(Ref<Level> level) {
    return level && (level->fromSource || !level->drillPaths);
}

std::uint32_t LevelDepth(Ref<Level> level, Ref<Category> drillPath) {
    if (!drillPath) drillPath = LevelDrill(level);
    if (CategoryType(drillPath) == CategoryKind::Root) return 0;
    std::uint32_t depth = 2;
    for (Ref<Level> above = DrillFirstLevel(drillPath); above && above != level; above = above->next) ++depth;
    return depth;
}

bool LevelHasSubdimension(Ref<Level> level) {
    if (level)
        for (Ref<RootPart> root : rootsOf.of(level->dimension))
            if (root->category->level == level) return true;
    return false;
}
bool LevelBelowSubDim(Ref<Level> level) {
    const Ref<Category> root = CategoryRoot(LevelDrill(level));
    return root && root->level;
}

// ---- Associations

Ref<Association> LevelNextAssociation(Ref<Level> level, Ref<Association> previous, AssociationType type,
                                      AssociationRole role) {
    return level ? UniqueNextAssociationFiltered(level->id, previous, role, type) : Ref<Association>();
}

Outcome LevelAddAssociation(Ref<Level> level, Ref<Association> association, AssociationType type,
                            AssociationRole role) {
    if (!level || !association) return MessageId::None;
    if (association->owner != level->id || !associationsOf.contains(association)) {
        if (associationsOf.contains(association)) UniqueRemoveAssociation(association->owner, association);
        UniqueLinkAssociation(level->id, association);
    }
    AssociationSetType(association, type);
    AssociationSetRole(association, role);
    noteChanged(level);
    return MessageId::None;
}

Outcome LevelAddSourceAssociation(Ref<Level> level, Ref<Association> association, AssociationType type, bool check) {
    if (!level || !association) return MessageId::None;
    return allOrNothing([=] {
        Ref<Association> other = LevelNextAssociation(level, {}, AssociationType::None, AssociationRole::Source);
        if (other == association)
            other = LevelNextAssociation(level, other, AssociationType::None, AssociationRole::Source);
        const bool first = !other;
        if (first && check && level->categories) {
            TRY(LevelPurge(level, false));
            // What had the same source value as one of those can be found now.
            KeysAside keys;
            keys.takeLevels(level->dimension);
            TRY(keys.restore());
        }
        ChangeScope::repaint(VisualKind::Diagram, Paint::StructureChanged);
        return LevelAddAssociation(level, association, type, AssociationRole::Source);
    });
}
Outcome LevelAddLabelAssociation(Ref<Level> level, Ref<Association> association, AssociationType type) {
    return LevelAddAssociation(level, association, type, AssociationRole::Label);
}
Outcome LevelAddDescriptionAssociation(Ref<Level> level, Ref<Association> association, AssociationType type) {
    return LevelAddAssociation(level, association, type, AssociationRole::Description);
}
Outcome LevelAddTagAssociation(Ref<Level> level, Ref<Association> association, AssociationType type) {
    return LevelAddAssociation(level, association, type, AssociationRole::Tag);
}

void LevelRemoveAssociation(Ref<Level> level, Ref<Association> association) {
    if (!level) return;
    UniqueRemoveAssociation(level->id, association);
    noteChanged(level);
}

Tag LevelOrderByColumnName(Ref<Level> level, Ref<Category> drillPath) {
    if (!drillPath) drillPath = LevelDrill(level);
    for (Ref<Association> order;
         (order = LevelNextAssociation(level, order, AssociationType::None, AssociationRole::OrderBy));)
        if (AssociationCorrectOrderByContext(order, AssociationContext(order)) == Ref<Object>(drillPath))
            return order->reference;
    return {};
}
std::string LevelGetOrderByColumnName(Ref<Level> level, Ref<Category> drillPath) {
    return LevelOrderByColumnName(level, drillPath).str();
}

void levelAssociationChanged(Ref<Level> level, Ref<Association> association) {
    const bool fromSource{LevelNextAssociation(level, {}, AssociationType::None, AssociationRole::Source)};
    if (level->fromSource != fromSource) {
        // Categories below are known under their nearest source level.
        KeysAside keys;
        if (level->categories) keys.takeLevels(level->dimension);
        edit(level).fromSource = fromSource;
        keys.restore();
    }
    const auto role = static_cast<std::size_t>(association->role);
    if (role < level->refreshPending.size() && !level->refreshPending[role]) edit(level).refreshPending[role] = true;
    if (association->role == AssociationRole::OrderBy || association->role == AssociationRole::Source)
        refreshOrdering(level);
    if (association->kind == AssociationType::PackageItem) packageQueriesChanged(level->dimension, association);
}

}  // namespace engine
