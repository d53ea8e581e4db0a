/*
 * Gives access to a dimension: its roots, levels, views, specials and calculation definitions one
 * after another, its settings, its associations and its windows. The DimensionNext functions take
 * the previous item and return the following one, with null to begin and null at the end, so
 * callers loop without holding an iterator. Levels are filtered out of the model's common list,
 * and counts and name searches build on that walk. Renaming is the widest change, as drill labels
 * and level object names depend on the name and several kinds of window show it.
 */
#include "builder/engine/dimension/dimension.h"

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/calculationdefinition.h"

namespace engine {
namespace {

// Null reads as the zero value of the field's type, so the getters below need no check of their
// own.
template <class Value>
Value get(Ref<Dimension> dimension, Value Dimension::*field) {
    return dimension ? (*dimension).*field : Value{};
}

}  // namespace

Ref<Dimension> DimensionNextDimension(Ref<Dimension> previous) {
    const Ref<Application> model = session().application;
    return model ? modelDimensions.next(model, previous) : Ref<Dimension>();
}
Ref<Dimension> DimensionLastDimension() {
    return session().application ? modelDimensions.last(session().application) : Ref<Dimension>();
}
// The list links root parts, not categories, so the previous category is turned into its part and
// the result back into its category.
Ref<Category> DimensionNextRoot(Ref<Dimension> dimension, Ref<Category> previous) {
    if (!dimension) return {};
    const Ref<RootPart> next = rootsOf.next(dimension, rootPart(previous));
    return next ? next->category : Ref<Category>();
}
Ref<Level> DimensionNextLevel(Ref<Dimension> dimension, Ref<Level> previous) {
    // Steps at least once, so that `previous` itself isn't returned again, then passes over the
    // levels of other dimensions.
    do previous = ApplicationNextLevel(previous);
    while (previous && previous->dimension != dimension);
    return previous;
}
Ref<View> DimensionNextView(Ref<Dimension> dimension, Ref<View> previous) {
    return dimension ? viewsOf.next(dimension, previous) : Ref<View>();
}
Ref<View> DimensionFindViewByIndex(Ref<Dimension> dimension, std::size_t index) {
    if (dimension)
        for (Ref<View> view : viewsOf.of(dimension))
            if (index-- == 0) return view;
    return {};
}
Ref<CalculationDefinition> DimensionNextCalcDef(Ref<Dimension> dimension, Ref<CalculationDefinition> previous) {
    return dimension ? definitionsOf.next(dimension, previous) : Ref<CalculationDefinition>();
}

Ref<Category> DimensionNextSpecial(Ref<Dimension> dimension, Ref<Category> previous) {
    // Tells ParentNextSpecial whether `previous` has been passed already. It is false only in the
    // root that holds `previous`, where the search must first get to it.
    bool found = !previous;
    for (Ref<Category> root = previous ? CategoryRoot(previous) : DimensionRoot(dimension); root;
         root = DimensionNextRoot(dimension, root)) {
        if (const Ref<Category> special = ParentNextSpecial(root, previous, found)) return special;
        // Later roots are searched from their start: with special B last under the first root, the
        // next call goes on with the first special of the second root.
        found = true;
        previous = {};
    }
    return {};
}

Ref<Dimension> DimensionFindByName(std::string_view name) {
    return ApplicationFindDimensionByName(name);
}

// On a given drill path either the effective or the qualified name will do. Across the whole
// dimension only the qualified one is accepted.
Ref<Level> DimensionFindLevelByName(Ref<Dimension> dimension, std::string_view name, Ref<Category> drillPath) {
    if (drillPath) {
        for (Ref<Level> level; (level = DrillNextLevel(drillPath, level));)
            if (LevelGetEffectiveName(level) == name || LevelGetQualifiedName(level) == name) return level;
        return {};
    }
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));)
        if (LevelGetQualifiedName(level) == name) return level;
    return {};
}

Ref<Category> DimensionFindCategoryByCatCode(Ref<Dimension> dimension, std::string_view code) {
    // The key joins dimension and code, so the same code in another dimension isn't found.
    return dimension ? categoriesByCode.find({dimension, findTag(code)}) : Ref<Category>();
}
Ref<Category> DimensionRoot(Ref<Dimension> dimension) {
    return get(dimension, &Dimension::root);
}
Ref<Category> DimensionCurrentPeriod(Ref<Dimension> dimension) {
    return get(dimension, &Dimension::currentPeriod);
}
Ref<Category> DimensionDefaultCategory(Ref<Dimension> dimension) {
    // The field holds a unique id, not a reference; it is resolved at each call, and an object
    // that isn't a category gives null.
    return as<Category>(UniqueObject(get(dimension, &Dimension::defaultCategory)));
}

// ---- Settings

Tag DimensionName(Ref<Dimension> dimension) {
    return dimension ? dimension->name : Tag();
}
std::string DimensionGetName(Ref<Dimension> dimension) {
    return DimensionName(dimension).str();
}
bool DimensionTime(Ref<Dimension> dimension) {
    return get(dimension, &Dimension::time);
}
bool DimensionManualPeriod(Ref<Dimension> dimension) {
    return get(dimension, &Dimension::manualPeriods);
}
bool DimensionNewCategoriesLocked(Ref<Dimension> dimension) {
    return get(dimension, &Dimension::newCategoriesLocked);
}
bool DimensionExcludeAutoPartition(Ref<Dimension> dimension) {
    return get(dimension, &Dimension::excludeAutoPartition);
}
std::uint32_t DimensionLowValue(Ref<Dimension> dimension) {
    return get(dimension, &Dimension::earliestDate);
}
std::uint32_t DimensionHighValue(Ref<Dimension> dimension) {
    return get(dimension, &Dimension::latestDate);
}
std::uint32_t DimWeekDays(Ref<Dimension> dimension) {
    return get(dimension, &Dimension::workDays);
}
void DimSetWeekDays(Ref<Dimension> dimension, std::uint32_t days) {
    if (dimension) change(dimension, &Dimension::workDays, days);
}
// One bit for each day from 0 to 6. With 62, binary 0111110, days 1 to 5 are work days and 0 and 6
// are not.
bool DimIsWorkDay(Ref<Dimension> dimension, unsigned day) {
    return day < 7 && (DimWeekDays(dimension) >> day & 1) != 0;
}
// Returns the state before the change. Switching day 6 on in 62 stores 126 and returns false; a
// day above 6 also returns false and changes nothing.
bool DimSetWeekDay(Ref<Dimension> dimension, unsigned day, bool on) {
    if (!dimension || day > 6) return false;
    const bool before = DimIsWorkDay(dimension, day);
    const std::uint32_t bit = 1u << day;
    DimSetWeekDays(dimension, on ? dimension->workDays | bit : dimension->workDays & ~bit);
    return before;
}

// The code is looked up now and the id of the category found is what gets stored.
void DimensionSetDefaultCategory(Ref<Dimension> dimension, std::string_view code) {
    if (dimension)
        change(dimension, &Dimension::defaultCategory, ObjectUniqueId(DimensionFindCategoryByCatCode(dimension, code)));
}

bool DimensionExcludedFromReport(Ref<Dimension> dimension, Ref<Report> report) {
    return dimension && ObjectReportFindDrillThruLimit(report, dimension);
}
// Looks at levels alone, so special categories don't count.
bool DimensionHasCategories(Ref<Dimension> dimension) {
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));)
        if (level->categories) return true;
    return false;
}
bool DimensionHasCalcDef(Ref<Dimension> dimension) {
    return bool(get(dimension, &Dimension::calculationDefinitions));
}

// A number is in use if a partition record has it or a level carries it. 0 is never reported as
// one.
bool DimensionHasManualPartitions(std::uint16_t number) {
    if (!session().application || number == 0) return false;
    for (Ref<Partition> partition : modelPartitions.of(session().application))
        if (partition->number == number) return true;
    for (Ref<Level> level : modelLevels.of(session().application))
        if (level->partition == number) return true;
    return false;
}

// Counts only levels whose drill path lies under the dimension's main root. With 40 categories
// there, 10 under another root and 3 specials this gives 40, and DimensionCategoryFullCount gives
// 53.
std::uint32_t DimensionCategoryCount(Ref<Dimension> dimension) {
    std::uint32_t count = 0;
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));)
        if (CategoryRoot(LevelDrill(level)) == dimension->root) count += level->categoryCount;
    return count;
}
std::uint32_t DimensionCategoryFullCount(Ref<Dimension> dimension) {
    if (!dimension) return 0;
    std::uint32_t count = static_cast<std::uint32_t>(dimension->specialCount);
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));) count += level->categoryCount;
    return count;
}

// Decided by the first level of the first drill path alone; without one the answer is false.
bool DimensionCanAllocate(Ref<Dimension> dimension) {
    const Ref<Level> first = DrillFirstLevel(RootFirstDrill(DimensionRoot(dimension)));
    return first && LevelCanAllocate(first);
}

// ---- Associations

void DimensionAddAssociation(Ref<Dimension> dimension, Ref<Association> association) {
    if (!dimension || !association) return;
    // An association belongs to one owner at a time, so it leaves the former owner's list before
    // it is linked here. If it is already this dimension's own, nothing is noted as changed.
    if (associationsOf.contains(association)) {
        if (association->owner == dimension->id) return;
        UniqueRemoveAssociation(association->owner, association);
    }
    UniqueLinkAssociation(dimension->id, association);
    noteChanged(dimension);
}
Ref<Association> DimensionNextAssociation(Ref<Dimension> dimension, Ref<Association> previous) {
    return dimension ? UniqueNextAssociationFiltered(dimension->id, previous) : Ref<Association>();
}
void DimensionRemoveAssociation(Ref<Dimension> dimension, Ref<Association> association) {
    if (!dimension) return;
    UniqueRemoveAssociation(dimension->id, association);
    noteChanged(dimension);
}

// Finds the dimension's association of the given role that matches an element of the source, or
// null.
Ref<Association> DimensionGetAssociationforDataSource(Ref<Dimension> dimension, Ref<Source> source,
                                                      AssociationRole role) {
    if (!dimension || !source) return {};
    const Ref<Query> query = as<Query>(source);
    // A query below a parent is treated like a package: both look for package items instead of
    // columns.
    const bool package = source->kind == SourceKind::Package || (query && query->parent);
    const AssociationType type = package ? AssociationType::PackageItem : AssociationType::Column;
    // For this source type the first association of the right role and type is taken without
    // looking for its element.
    const bool any = source->sourceType == SourceType::Package;
    for (Ref<Association> column; (column = UniqueNextAssociationFiltered(dimension->id, column, role, type));)
        if (any || SourceFindElementByAssociation(source, column)) return column;
    return {};
}

// ---- Windows

Ref<Visual> DimensionPSCreate() {
    return windowOf(VisualKind::DimensionSheet);
}
Ref<Visual> DimensionLWCreate() {
    return addWindow(VisualKind::DimensionList);
}
void DimensionLWDelete(Ref<Visual> list) {
    removeWindow(list);
}

// ---- Names

void FDDimensionRefreshDrillNames(Ref<Dimension> dimension) {
    const Ref<Category> first = RootFirstDrill(DimensionRoot(dimension));
    if (!first) return;
    // The first drill path is named after the dimension, or after the root's label or code while
    // the dimension has no name.
    const std::string name = DimensionGetName(dimension);
    CategorySetLabel(first,
                     Message(MessageId::ByName, name.empty() ? CategoryGetLabelOrCode(dimension->root) : name).text);
}

void DimensionSetName(Ref<Dimension> dimension, std::string_view name) {
    if (!dimension) return;
    // Compared in normalized form, so a name that differs only in what normalizing removes changes
    // and repaints nothing.
    if (dimension->name.view() == NormalizeName(name)) return;
    // Has to be made before the name changes and followed up after it, as it stands on both sides
    // of the change.
    DrillLabels labels(dimension);
    changeName(dimension, &Dimension::name, name);
    labels.follow();
    // Needs the new name in place, so it comes after changeName().
    DimensionMakeLevelItmObjNames(dimension);
    for (const VisualKind kind :
         {VisualKind::CategorySheet, VisualKind::CubeSheet, VisualKind::Diagram, VisualKind::DiagramList,
          VisualKind::DimensionList, VisualKind::DimensionMap, VisualKind::LevelSheet, VisualKind::ViewList})
        ChangeScope::repaint(kind, Paint::NameChanged);
}

}  // namespace engine
