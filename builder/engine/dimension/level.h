// Levels: the steps of a drill path. A level lists its categories and lies on one or more drill paths of its dimension.
#pragma once

#include <array>

#include "builder/engine/dimension/category.h"
#include "builder/engine/expr/calc/datekinds.h"

namespace engine {

struct LevelNode;

// Where the order values of a level's categories come from on a drill path.
enum class OrderFrom : std::uint8_t {
    Nothing,
    Label,  // by the model's default; the source value when there is none
    SourceValue,
    Column,  // an order-by column, read with the data
};

struct Measure;
struct Query;

// One for each drill path that a level lies on.
struct DrillMembership {
    Ref<Category> drillPath;
    OrderFrom orderFrom = OrderFrom::Nothing;
    std::uint8_t storage = 5;  // how order values compare on this path: 2 to 4 as numbers, else as texts
    SortDirection direction = SortDirection::None;
    bool reorderPending = false;
    Links<DrillMembership> links;
    ROOT_RECORD(DrillMembership, drillPath, orderFrom, storage, direction, reorderPending, links)
};

struct Level : Object {
    Inclusion retention = Inclusion::Default;  // what happens to categories that are no longer in the data
    DateFunction dateFunction = DateFunction::None;
    DateGeneration dateGeneration = DateGeneration::Need;
    LevelStatus status = LevelStatus::Shown;
    bool refreshLabels = false;
    bool refreshShortNames = false;
    bool refreshDescriptions = false;
    bool unique = false;      // its source values are unique across the level
    bool uniqueMove = false;  // a category whose value shows up below another parent moves there
    bool orderingPending = false;
    bool newCategoriesLocked = false;
    bool fromSource = false;               // a source column makes its categories
    std::uint8_t mark = 0;                 // a passing mark of one operation
    std::array<bool, 7> refreshPending{};  // by AssociationRole, Source to OrderBy
    std::uint16_t distance = 0;            // deepest place below the root
    std::uint16_t timeRank = 0;            // 10 year, 20 quarter, 30 month, 40 week, 50 day
    std::uint16_t partition = 0;
    Tag dateFormat;
    Tag blankSubstitute;
    Tag text;
    Ref<Dimension> dimension;
    Ref<Level> next;  // the level below
    Ref<LevelNode> nodes;
    Ref<Category> categories;
    std::uint32_t categoryCount = 0;
    Ref<DrillMembership> drillPaths;
    Tag statuses;  // in the custom views, see view.h
    Links<Level> links;
    RECORD(Level, Object, retention, dateFunction, dateGeneration, status, refreshLabels, refreshShortNames,
           refreshDescriptions, unique, uniqueMove, orderingPending, newCategoriesLocked, fromSource, mark,
           refreshPending, distance, timeRank, partition, dateFormat, blankSubstitute, text, dimension, next, nodes,
           categories, categoryCount, drillPaths, statuses, links)
};
inline constexpr List categoriesOf{&Level::categories, &Category::inLevel};
inline constexpr List membershipsOf{&Level::drillPaths, &DrillMembership::links};

// ---- What a level is. All take null, which has nothing.

std::string LevelGetName(Ref<Level> level);
void LevelSetName(Ref<Level> level, std::string_view name);
std::string LevelGetEffectiveName(Ref<Level> level);  // the source column's name when it has none
std::string LevelGetNonBlankName(Ref<Level> level);
std::string LevelGetQualifiedName(Ref<Level> level);  // with the drill path when another level has the same name
std::string LevelGetBlankSubstitute(Ref<Level> level);
std::string LevelGetFormat(Ref<Level> level);        // the level text
std::string LevelGetCatLabFormat(Ref<Level> level);  // the date format
Ref<Dimension> LevelDimension(Ref<Level> level);
Inclusion LevelRetention(Ref<Level> level);
DateFunction LevelSpecialFunction(Ref<Level> level);
DateGeneration LevelDateValueOption(Ref<Level> level);
std::uint16_t LevelTimeRank(Ref<Level> level);
void LevelSetTimeRank(Ref<Level> level, std::uint16_t rank);  // 0 changes nothing
std::uint16_t LevelPartition(Ref<Level> level);
bool LevelUnique(Ref<Level> level);
bool LevelUniqueMove(Ref<Level> level);
bool LevelNewCategoriesLocked(Ref<Level> level);
bool LevelRefreshLabels(Ref<Level> level);
bool LevelRefreshTags(Ref<Level> level);
bool LevelRefreshDescriptions(Ref<Level> level);
LevelStatus LevelCategoryStatus(Ref<Level> level);
std::uint32_t LevelCategoryCount(Ref<Level> level);
std::uint32_t LevelDistance(Ref<Level> level);
std::uint8_t LevelMark(Ref<Level> level);
Ref<Category> LevelNextCategory(Ref<Level> level, Ref<Category> previous);
bool LevelExcludedFromReport(Ref<Level> level, Ref<Report> report);
Ref<ItemObject> LevelGetItmObj(Ref<Level> level);
std::string LevelGetItmObjName(Ref<Level> level);
Ref<Level> LevelFindByItmObjName(Ref<Dimension> dimension, std::string_view name, Ref<Level> except = {});

// ---- Its place on the drill paths

Ref<Category> LevelNextDrill(Ref<Level> level, Ref<Category> previous);
Ref<Category> LevelDrill(Ref<Level> level);  // the first
std::uint32_t LevelDrillCount(Ref<Level> level);
bool LevelOnDrill(Ref<Level> level, Ref<Category> drillPath);
bool LevelInPrimaryDrill(Ref<Level> level);
bool LevelJoiningLevel(Ref<Level> level);  // where drill paths meet
bool LevelKeyLevel(Ref<Level> level);      // its categories are known by their source values
Ref<Level> LevelNextLevel(Ref<Level> level);
Ref<Level> LevelPreviousLevel(Ref<Level> level, Ref<Category> drillPath = {});
Ref<Level> LevelHigherLevel(Ref<Level> level, Ref<Category> drillPath = {});
std::uint32_t LevelDepth(Ref<Level> level, Ref<Category> drillPath = {});
bool LevelHasSubdimension(Ref<Level> level);
bool LevelBelowSubDim(Ref<Level> level);

// ---- Its associations with source columns

Ref<Association> LevelNextAssociation(Ref<Level> level, Ref<Association> previous, AssociationType type,
                                      AssociationRole role);
Outcome LevelAddAssociation(Ref<Level> level, Ref<Association> association, AssociationType type, AssociationRole role);
// With `check`, a level's first source column replaces the categories that it had.
Outcome LevelAddSourceAssociation(Ref<Level> level, Ref<Association> association, AssociationType type, bool check);
Outcome LevelAddLabelAssociation(Ref<Level> level, Ref<Association> association, AssociationType type);
Outcome LevelAddDescriptionAssociation(Ref<Level> level, Ref<Association> association, AssociationType type);
Outcome LevelAddTagAssociation(Ref<Level> level, Ref<Association> association, AssociationType type);
void LevelRemoveAssociation(Ref<Level> level, Ref<Association> association);
Ref<Association> LevelGetAssociationforDataSource(Ref<Level> level, Ref<Source> source, AssociationRole role);
// 2: the query feeds the level, 1: a unique level below it, 0: neither.
int LevelInSource(Ref<Level> level, Ref<Query> query);
Tag LevelOrderByColumnName(Ref<Level> level, Ref<Category> drillPath = {});
std::string LevelGetOrderByColumnName(Ref<Level> level, Ref<Category> drillPath = {});

// ---- Rules for all of its categories

Outcome LevelSetUnique(Ref<Level> level, bool unique);
SortDirection LevelSortFlag(Ref<Level> level, Ref<Category> drillPath);  // None without an order-by column
Outcome LevelSetSortFlag(Ref<Level> level, Ref<Category> drillPath, SortDirection direction);
std::uint8_t LevelStoreType(Ref<Level> level, Ref<Category> drillPath);  // 1 and 5 compare texts, 2 to 4 numbers
void LevelSetStoreType(Ref<Level> level, Ref<Category> drillPath, std::uint8_t type);
void LevelSetDefaultOrdering();  // of all levels, after the model's setting changed
Outcome LevelSetCategoryStatus(Ref<Level> level, LevelStatus status);
void LevelSetRetention(Ref<Level> level, Inclusion retention);
// Whether a time rank fits between the levels around it; a rank of 0 is chosen first.
Outcome LevelCheckTimeRank(Ref<Level> level, std::uint16_t& rank, DateFunction function, std::string_view name);
ObjectId LevelShareUniqueId(Ref<Level> level);

// ---- Life cycle. A new or moved level lies on all drill paths of its neighbour, or on the one given.

// Null with the session's error when it can't be made.
Ref<Level> LevelCreateBefore(ObjectId id, Ref<Level> target);
Ref<Level> LevelCreateAfter(ObjectId id, Ref<Level> target);
// Without a neighbour it is the first or the last of the path.
Ref<Level> LevelCreateBeforeInDrill(ObjectId id, Ref<Category> drillPath, Ref<Level> target = {});
Ref<Level> LevelCreateAfterInDrill(ObjectId id, Ref<Category> drillPath, Ref<Level> target = {});
Outcome LevelInsert(Ref<Level> level, Ref<Category> drillPath, unsigned position = LastPosition);
Outcome LevelMoveBefore(Ref<Level> level, Ref<Level> target);
Outcome LevelMoveAfter(Ref<Level> level, Ref<Level> target);
Outcome LevelMoveBeforeInDrill(Ref<Level> level, Ref<Level> target, Ref<Category> drillPath);
Outcome LevelMoveAfterInDrill(Ref<Level> level, Ref<Level> target, Ref<Category> drillPath);
// Makes a new drill path that begins with this level and meets the others at `below`.
Ref<Category> LevelMovetoNewDrill(Ref<Level> level, Ref<Level> below);
Outcome LevelAddToDrill(Ref<Level> level, Ref<Category> drillPath);
Outcome LevelDelete(Ref<Level> level);
// Deletes the categories of a level with what hangs below them. `keepKeyKids`: unless no source feeds the level, so
// that they only group what is below; that moves up.
Outcome LevelPurge(Ref<Level> level, bool keepKeyKids);
// Date levels lose their categories when the calendar changes.
Outcome LevelDeleteDates(Ref<Level> level);

struct LevelSettings {
    std::string name;
    DateFunction dateFunction = DateFunction::None;
    DateGeneration dateGeneration = DateGeneration::Need;
    std::string dateFormat;
    std::uint16_t timeRank = 0;  // 0: chosen by Verify
    std::uint16_t partition = 0;
    ObjectId share = 0;  // a category or a level above
    Inclusion retention = Inclusion::Default;
    std::string blankSubstitute;
    std::string text;
    bool unique = false;
    bool uniqueMove = false;
    bool newCategoriesLocked = false;
    bool refreshLabels = false;
    bool refreshShortNames = false;
    bool refreshDescriptions = false;
    bool keepPackageQueries = false;
};
LevelSettings levelSettings(Ref<Level> level);
// Without a level: whether one with these settings can be made.
Outcome LevelVerify(Ref<Level> level, Ref<Dimension> dimension, LevelSettings& settings);
Outcome LevelUpdate(Ref<Level> level, const LevelSettings& settings);
Outcome LevelOk(Ref<Level> level, LevelSettings settings);

Ref<Visual> LevelPSCreate();

}  // namespace engine
