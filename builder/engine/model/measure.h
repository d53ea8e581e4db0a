// Measures: what is counted, and how it is rolled up, stored and shown.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

struct Dimension;
struct ItemObject;
struct Level;

enum class Rollup : std::uint8_t {
    None,
    Default,
    Sum,
    Minimum,
    Maximum,
    Average,
    Count,
    CountAll,
    Any,
    External,
    CategoryCount,
};
enum class TimeRollup : std::uint8_t { None, Default, Minimum, Maximum, First, Last, Current, Average, Summary };
enum class Timing : std::uint8_t { None, Default, BeforeRollup, AfterRollup };
enum class MeasureStorage : std::uint8_t { None, Default, Int16, Int32, Float64 };
enum class DuplicatesRollup : std::uint8_t { None, Default, Sum, Minimum, Maximum, Average, First, Last };
enum class MissingValue : std::uint8_t { None, Default, Zero, NotAvailable };

struct Measure;

// The level at which a measure's values arrive in a dimension.
struct LeafLevel {
    ObjectId dimension = 0;
    Ref<Measure> measure;
    Ref<Level> level;
    Ref<Level> given;  // set by the user, goes before `level`
    Links<LeafLevel> links;
    ROOT_RECORD(LeafLevel, dimension, measure, level, given, links)
};
inline const Index<LeafLevel> leafLevels([](Ref<LeafLevel> leaf) { return Key(leaf->measure, leaf->dimension); });

struct Measure : Object {
    Rollup rollup = Rollup::Default;
    TimeRollup timeRollup = TimeRollup::Default;
    Timing timing = Timing::AfterRollup;
    MeasureStorage storage = MeasureStorage::Default;
    DuplicatesRollup duplicatesRollup = DuplicatesRollup::Default;
    MissingValue missingValue = MissingValue::Default;
    bool ignoreMissing = false;
    bool external = true;
    bool folder = false;
    bool reverseSign = false;
    bool drillThrough = false;
    bool isCurrency = false;
    std::uint8_t decimals = 0;
    std::uint8_t scale = 0;
    std::uint16_t companionKind = 0;  // 9 in the companion of an average
    std::uint16_t group = 0;          // of package measures; 0: none
    std::uint32_t uses = 0;
    Tag label;
    Tag format;
    Ref<Measure> weight;
    Ref<Measure> timeWeight;
    Ref<Measure> duplicatesWeight;
    Ref<Measure> allocateBy;
    Ref<Measure> averageCompanion;
    Ref<Measure> twin;
    Ref<Measure> parent;  // the folder that holds this measure
    Ref<ItemObject> item;
    Ref<Calculation> calculation;
    Ref<Level> countedLevel;  // whose categories a category count counts
    Ref<LeafLevel> leafLevels;
    Links<Measure> links;
    RECORD(Measure, Object, rollup, timeRollup, timing, storage, duplicatesRollup, missingValue, ignoreMissing,
           external, folder, reverseSign, drillThrough, isCurrency, decimals, scale, companionKind, group, uses, label,
           format, weight, timeWeight, duplicatesWeight, allocateBy, averageCompanion, twin, parent, item, calculation,
           countedLevel, leafLevels, links)
};
inline constexpr List leafLevelsOf{&Measure::leafLevels, &LeafLevel::links};

}  // namespace engine
