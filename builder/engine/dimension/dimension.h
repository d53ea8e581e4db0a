// Dimensions: a dimension owns its roots, levels, views, relative times and calculation definitions.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

struct CalculationDefinition;
struct Category;
struct RelativeTime;
struct RootPart;
struct View;

struct Dimension : Object {
    bool time = false;
    bool newCategoriesLocked = false;
    bool manualPeriods = false;  // the current period is set by hand
    bool excludeAutoPartition = false;
    Ref<Category> root;   // of the main hierarchy
    Ref<RootPart> roots;  // with those of the sub-dimensions
    Ref<View> views;
    Ref<RelativeTime> relativeTimes;
    Ref<CalculationDefinition> calculationDefinitions;
    Ref<Category> currentPeriod;
    ObjectId defaultCategory = 0;
    std::uint32_t workDays = 0x7F;  // bit d: weekday d, 0 is Sunday
    std::uint32_t earliestDate = 19000101;
    std::uint32_t latestDate = 99991231;
    std::int32_t specialCount = 0;  // categories outside the levels
    Links<Dimension> links;
    RECORD(Dimension, Object, time, newCategoriesLocked, manualPeriods, excludeAutoPartition, root, roots, views,
           relativeTimes, calculationDefinitions, currentPeriod, defaultCategory, workDays, earliestDate, latestDate,
           specialCount, links)
};

}  // namespace engine
