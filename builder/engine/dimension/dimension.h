// Dimensions: a dimension owns its roots, levels, views, relative times and calculation definitions.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

struct Association;
struct CalculationDefinition;
struct Category;
struct Level;
struct Report;
struct RelativeTime;
struct RootPart;
struct Source;
struct View;
struct Visual;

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

// ---- Finding. Null gives the first, the last gives null.

Ref<Dimension> DimensionNextDimension(Ref<Dimension> previous);
Ref<Dimension> DimensionLastDimension();
Ref<Category> DimensionNextRoot(Ref<Dimension> dimension, Ref<Category> previous);  // with those of sub-dimensions
Ref<Level> DimensionNextLevel(Ref<Dimension> dimension, Ref<Level> previous);
Ref<View> DimensionNextView(Ref<Dimension> dimension, Ref<View> previous);
Ref<View> DimensionFindViewByIndex(Ref<Dimension> dimension, std::size_t index);
Ref<CalculationDefinition> DimensionNextCalcDef(Ref<Dimension> dimension, Ref<CalculationDefinition> previous);
Ref<Category> DimensionNextSpecial(Ref<Dimension> dimension, Ref<Category> previous);
Ref<Dimension> DimensionFindByName(std::string_view name);
// By name or qualified name on a drill path; without one by qualified name in the whole dimension.
Ref<Level> DimensionFindLevelByName(Ref<Dimension> dimension, std::string_view name, Ref<Category> drillPath = {});
Ref<Category> DimensionFindCategoryByCatCode(Ref<Dimension> dimension, std::string_view code);
Ref<Category> DimensionRoot(Ref<Dimension> dimension);
Ref<Category> DimensionCurrentPeriod(Ref<Dimension> dimension);
Ref<Category> DimensionDefaultCategory(Ref<Dimension> dimension);

// ---- Settings

Tag DimensionName(Ref<Dimension> dimension);
std::string DimensionGetName(Ref<Dimension> dimension);
bool DimensionTime(Ref<Dimension> dimension);
bool DimensionManualPeriod(Ref<Dimension> dimension);
bool DimensionNewCategoriesLocked(Ref<Dimension> dimension);
bool DimensionExcludeAutoPartition(Ref<Dimension> dimension);
std::uint32_t DimensionLowValue(Ref<Dimension> dimension);   // earliest date
std::uint32_t DimensionHighValue(Ref<Dimension> dimension);  // latest date
std::uint32_t DimWeekDays(Ref<Dimension> dimension);
void DimSetWeekDays(Ref<Dimension> dimension, std::uint32_t days);
bool DimIsWorkDay(Ref<Dimension> dimension, unsigned day);
bool DimSetWeekDay(Ref<Dimension> dimension, unsigned day, bool on);  // gives what it was; false for no weekday
void DimensionSetDefaultCategory(Ref<Dimension> dimension, std::string_view code);  // cleared when none has it
void DimensionSetName(Ref<Dimension> dimension, std::string_view name);
bool DimensionExcludedFromReport(Ref<Dimension> dimension, Ref<Report> report);
bool DimensionHasCategories(Ref<Dimension> dimension);
bool DimensionHasCalcDef(Ref<Dimension> dimension);
bool DimensionHasManualPartitions(std::uint16_t partition);          // anywhere in the model
std::uint32_t DimensionCategoryCount(Ref<Dimension> dimension);      // in the levels of the main hierarchy
std::uint32_t DimensionCategoryFullCount(Ref<Dimension> dimension);  // with sub-dimensions, roots and specials
bool DimensionCanAllocate(Ref<Dimension> dimension);

// Associations of the dimension with source columns.
void DimensionAddAssociation(Ref<Dimension> dimension, Ref<Association> association);
Ref<Association> DimensionNextAssociation(Ref<Dimension> dimension, Ref<Association> previous);
void DimensionRemoveAssociation(Ref<Dimension> dimension, Ref<Association> association);
Ref<Association> DimensionGetAssociationforDataSource(Ref<Dimension> dimension, Ref<Source> source,
                                                      AssociationRole role);

Ref<Visual> DimensionPSCreate();
Ref<Visual> DimensionLWCreate();
void DimensionLWDelete(Ref<Visual> list);

// ---- Life cycle

// The new dimension is in no list and has no root yet. `id` is the one to give, 0 draws one. Null with the session's
// error when it can't be made.
Ref<Dimension> DimensionCreate(ObjectId id = 0);
// `withRoot`: makes the root, its first drill path and the two predefined views.
Outcome DimensionListLink(Ref<Dimension> dimension, unsigned position = LastPosition, bool withRoot = true);
Outcome DimensionListMove(Ref<Dimension> dimension, unsigned position);
Outcome DimensionEditName(Ref<Dimension> dimension, std::string_view name);
Outcome DimensionDelete(Ref<Dimension> dimension);

struct DimensionSettings {
    std::string name;
    bool time = false;
    bool manualPeriods = false;
    bool newCategoriesLocked = false;
    bool excludeAutoPartition = false;
    std::uint32_t earliestDate = 19000101;
    std::uint32_t latestDate = 99991231;
    std::string defaultCategory;  // its code
    bool deleteDates = false;     // set by Verify when the user agreed that date categories go
};
DimensionSettings dimensionSettings(Ref<Dimension> dimension);
Outcome DimensionVerify(Ref<Dimension> dimension, DimensionSettings& settings);
Outcome DimensionUpdate(Ref<Dimension> dimension, const DimensionSettings& settings);
Outcome DimensionOk(Ref<Dimension> dimension, DimensionSettings settings);  // verifies, then updates

Outcome DimensionSetCurrentPeriod(Ref<Dimension> dimension, Ref<Category> period);
// Gives the first level of the dimension its leaves back after its levels went; `column` feeds it.
Outcome DimensionAlignLeaves(Ref<Dimension> dimension, std::string_view column);
// A passing mark on all levels of a dimension, or of the model; LevelMark reads it.
void DimensionSetLevelMarks(Ref<Dimension> dimension, std::uint8_t mark);
// Rebuilds the names under which expressions know the levels; without a dimension, of all.
void DimensionMakeLevelItmObjNames(Ref<Dimension> dimension);
void FDDimensionRefreshDrillNames(Ref<Dimension> dimension);

// ---- Calculation definitions

Ref<CalculationDefinition> DimensionAddCalcDef(ObjectId id, Ref<Dimension> dimension);
Outcome DimensionRemoveCalcDef(Ref<CalculationDefinition> definition);
Outcome DimensionRemoveCalcDefAll(Ref<Dimension> dimension);
// Makes the calculated categories of a definition, or of all.
Outcome DimensionApplyCalcDef(Ref<Dimension> dimension, Ref<CalculationDefinition> definition = {});
Outcome DimensionGenerateCalculations(Ref<Dimension> dimension, Ref<CalculationDefinition> definition);

}  // namespace engine
