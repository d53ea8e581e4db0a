// Measures: what is counted, and how it is rolled up, stored and shown.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

struct Association;
struct Dimension;
struct ItemObject;
struct SubsetMeasure;
struct Level;
struct Query;
struct Source;
struct Visual;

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
    std::uint32_t weighs = 0;  // measures that have this one as a weight
    Tag label;
    Tag format;
    Ref<Measure> weight;
    Ref<Measure> timeWeight;
    Ref<Measure> duplicatesWeight;
    Ref<Measure> allocateBy;
    Ref<Measure> averageCompanion;
    Ref<Measure> twin;
    Ref<Measure> parent;  // the folder that holds this measure
    Ref<Calculation> calculation;
    Ref<Level> countedLevel;  // whose categories a category count counts
    Ref<LeafLevel> leafLevels;
    Ref<SubsetMeasure> inSubsets;
    Links<Measure> links;
    RECORD(Measure, Object, rollup, timeRollup, timing, storage, duplicatesRollup, missingValue, ignoreMissing,
           external, folder, reverseSign, drillThrough, isCurrency, decimals, scale, companionKind, group, uses, weighs,
           label, format, weight, timeWeight, duplicatesWeight, allocateBy, averageCompanion, twin, parent, calculation,
           countedLevel, leafLevels, inSubsets, links)
};
inline constexpr List leafLevelsOf{&Measure::leafLevels, &LeafLevel::links};
// Those in the model's list: companions of averages have no name to be found by.
inline const Index<Measure> measuresByName([](Ref<Measure> measure) {
    return measure->links.next ? Key(measure->name) : Key();
});

// ---- Finding. Null gives the first, the last gives null.

Ref<Measure> MeasureNextMeasure(Ref<Measure> previous);
Ref<Measure> MeasureFindByRpName(std::string_view name);
bool MeasureIsRegular(Ref<Object> measure);  // it has source columns of its own
bool MeasureIsFlarelMeasure(Ref<Measure> measure);
bool MeasureIsCalculated(Ref<Measure> measure);
bool MeasureIsCategoryCount(Ref<Measure> measure);
bool MeasureReferencedByCalc(Ref<Measure> measure, Ref<Calculation> calculation);  // directly or through others

// ---- Settings. A null measure has the defaults.

std::string MeasureGetName(Ref<Measure> measure);
std::string MeasureGetLabel(Ref<Measure> measure);
std::string MeasureGetFormat(Ref<Measure> measure);
std::string MeasureGetTag(Ref<Measure> measure);     // short name
std::string MeasureGetWeight(Ref<Measure> measure);  // the names of its weights
std::string MeasureGetTimeWeight(Ref<Measure> measure);
std::string MeasureGetDupWeight(Ref<Measure> measure);
Rollup MeasureRollup(Ref<Measure> measure);
TimeRollup MeasureTimeRollup(Ref<Measure> measure);
Timing MeasureTiming(Ref<Measure> measure);
MeasureStorage MeasureStoreType(Ref<Measure> measure);
DuplicatesRollup MeasureDuplicateConsolidation(Ref<Measure> measure);
DuplicatesRollup MeasureDuplicateAggregant(Ref<Measure> measure);
MissingValue MeasureMissingValue(Ref<Measure> measure);
std::uint8_t MeasureDecimals(Ref<Measure> measure);
std::uint8_t MeasureScale(Ref<Measure> measure);
bool MeasureSign(Ref<Measure> measure);
bool MeasureIsCurrency(Ref<Measure> measure);
bool MeasureIgnoreMissingValue(Ref<Measure> measure);
bool MeasureIgnoreMissingValueAllowed(TimeRollup rollup);
bool MeasureDrillThrough(Ref<Measure> measure);
void MeasureSetDrillThrough(Ref<Measure> measure, bool on);
Ref<Calculation> MeasureExpVal(Ref<Measure> measure);
Ref<ItemObject> MeasureGetItmObj(Ref<Measure> measure);
Ref<Level> MeasureCategoryCountLevel(Ref<Measure> measure);
void MeasureSetCategoryCountLevel(Ref<Measure> measure, Ref<Level> level);

// Folders group other measures.
bool MeasureIsFolder(Ref<Measure> measure);
void MeasureSetIsFolder(Ref<Measure> measure, bool folder);
Ref<Measure> MeasureGetParentId(Ref<Measure> measure);
void MeasureSetParentId(Ref<Measure> measure, Ref<Measure> folder);
bool MeasureGetFolderHasChildren(Ref<Measure> folder);  // measures, at any depth

// ---- Where its values come from

Ref<Association> MeasureNextAssociation(Ref<Measure> measure, Ref<Association> previous,
                                        AssociationType type = AssociationType{}, AssociationRole role = {});
Outcome MeasureAddAssociation(Ref<Measure> measure, Ref<Association> association, AssociationType type,
                              AssociationRole role);
Outcome MeasureAddSourceAssociation(Ref<Measure> measure, Ref<Association> association, AssociationType type);
void MeasureRemoveAssociation(Ref<Measure> measure, Ref<Association> association);
Ref<Association> MeasureGetAssociationforDataSource(Ref<Measure> measure, Ref<Source> source, AssociationRole role);
Ref<Query> MeasureNextQuery(Ref<Measure> measure, Ref<Query> previous);  // that gives its values

// The level at which its values arrive in a dimension. Derived from the sources, unless the user gave one.
Ref<Level> MeasureLeafLevel(Ref<Measure> measure, Ref<Dimension> dimension);
Ref<Level> MeasureGetOverrideLevel(Ref<Measure> measure, Ref<Dimension> dimension);
bool MeasureLeafLevelOverridden(Ref<Measure> measure, Ref<Dimension> dimension);
void MeasureSetOverrideLevel(Ref<Measure> measure, Ref<Level> level);
void MeasureResetOverrideLevel(Ref<Measure> measure, Ref<Dimension> dimension);
void MeasureSetLeafLevel(Ref<Measure> measure, Ref<Level> level);
// After its associations changed, or for all measures after levels or columns did: leaf levels are derived anew when
// the operation ends.
void leafLevelsChanged(Ref<Measure> measure = {});

// ---- Reports for drill-through

Ref<Report> MeasureAddReport(Ref<Measure> measure, std::string_view name, std::string_view description);
void MeasureAddDefaultReport(Ref<Measure> measure, Ref<Report> report);  // with drill-through on
void MeasureRemoveReport(Ref<Measure> measure, Ref<Report> report);
Ref<Report> MeasureFindReportByName(Ref<Measure> measure, std::string_view name);
Ref<Report> MeasureNextReport(Ref<Measure> measure, Ref<Report> previous);
std::string MeasureReportGetReportName(Ref<Report> report);
std::string MeasureReportGetDescription(Ref<Report> report);

Ref<Visual> MeasurePSCreate();
Ref<Visual> MeasureLWCreate();
void MeasureLWDelete(Ref<Visual> list);

// ---- Life cycle

// The new measure is in no list yet. `id` is the one to give, 0 draws one. Null with the session's error.
Ref<Measure> MeasureCreate(ObjectId id = 0);
void MeasureListLink(Ref<Measure> measure, unsigned position = LastPosition);
void MeasureListMove(Ref<Measure> measure, unsigned position);
// `checkCalculations`: refused while a calculated measure refers to it.
Outcome MeasureDelete(Ref<Measure> measure, bool checkCalculations = true);

struct MeasureSettings {
    std::string name, label;
    std::string format;  // none: made from the decimals
    std::string shortName;
    Ref<Calculation> calculation;  // belongs to the measure once Update has stored it
    Rollup rollup = Rollup::Default;
    TimeRollup timeRollup = TimeRollup::Default;
    DuplicatesRollup duplicatesRollup = DuplicatesRollup::Default;
    std::string weight, timeWeight, duplicatesWeight;  // names of measures
    Timing timing = Timing::AfterRollup;
    MeasureStorage storage = MeasureStorage::Default;
    std::uint32_t decimals = 0;
    std::uint32_t scale = 0;
    MissingValue missingValue = MissingValue::Default;
    bool ignoreMissing = false;
    bool folder = false;
    Ref<Measure> parent;  // the folder it lies in
    bool reverseSign = false;
    bool isCurrency = false;
    Ref<Level> countedLevel;
    bool averageCompanion = true;  // an unweighted average gets a hidden measure that counts its values
    ObjectId companionId = 0;      // to give; 0 draws one
    ObjectId twinId = 0;           // an average gets a hidden copy of itself; 0: none
    bool relaxed = false;          // a text model is read: what it names may come later
    bool stored = false;           // the measure was so when its model was saved
};
MeasureSettings measureSettings(Ref<Measure> measure);
// Null for a measure that isn't made yet.
Outcome MeasureVerify(Ref<Measure> measure, const MeasureSettings& settings);
Outcome MeasureUpdate(Ref<Measure> measure, const MeasureSettings& settings);
Outcome MeasureOk(Ref<Measure> measure, const MeasureSettings& settings);  // verifies, then updates

}  // namespace engine
