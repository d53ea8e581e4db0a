// Levels: the steps of a drill path. A level lists its categories and lies on one or more drill paths of its dimension.
#pragma once

#include <array>

#include "builder/engine/dimension/category.h"

namespace engine {

struct LevelNode;

enum class DateFunction : std::uint8_t {
    Undefined,
    None,
    Year,
    LunarYear,
    Quarter,
    LunarQuarter,
    Month,
    LunarMonth,
    LunarMonth445,
    LunarMonth454,
    LunarMonth544,
    Week,
    Day,
};
enum class DateGeneration : std::uint8_t { Undefined, Default, All, Need, None };
enum class LevelStatus : std::uint8_t { None, Shown, Clipped, Suppressed };

// One for each drill path that a level lies on.
struct LevelDrill {
    Ref<Category> drillPath;
    bool ordered = false;
    std::uint8_t storage = 5;  // how order values compare on this path; 5: no order is set
    std::uint8_t direction = 0;
    bool reorderPending = false;
    Links<LevelDrill> links;
    ROOT_RECORD(LevelDrill, drillPath, ordered, storage, direction, reorderPending, links)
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
    bool usedByMeasure = false;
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
    Ref<LevelDrill> drillPaths;
    Ref<ViewStatusSet> statuses;
    Links<Level> links;
    RECORD(Level, Object, retention, dateFunction, dateGeneration, status, refreshLabels, refreshShortNames,
           refreshDescriptions, unique, uniqueMove, orderingPending, newCategoriesLocked, usedByMeasure, mark,
           refreshPending, distance, timeRank, partition, dateFormat, blankSubstitute, text, dimension, next, nodes,
           categories, categoryCount, drillPaths, statuses, links)
};
inline constexpr List categoriesOf{&Level::categories, &Category::inLevel};
inline constexpr List levelDrills{&Level::drillPaths, &LevelDrill::links};

}  // namespace engine
