// Measures: what they are, and their place in the model.
#include "builder/engine/expr/calculation.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/fields.h"

namespace engine {
namespace {

const auto WindowsOfMeasures = {VisualKind::CubeSheet, VisualKind::LevelSheet, VisualKind::MeasureList,
                                VisualKind::MeasureSheet, VisualKind::UserClassSheet};

std::string weightName(Ref<Measure> measure, Ref<Measure> Measure::*weight) {
    return MeasureGetName(fieldOf(measure, weight));
}

}  // namespace

Ref<Measure> MeasureNextMeasure(Ref<Measure> previous) {
    return nextIn(modelMeasures, session().application, previous);
}
Ref<Measure> MeasureFindByRpName(std::string_view name) {
    return name.empty() ? Ref<Measure>() : measuresByName.find(Key(findTag(name)));
}
bool MeasureIsCalculated(Ref<Measure> measure) {
    return bool(MeasureExpVal(measure));
}
bool MeasureIsCategoryCount(Ref<Measure> measure) {
    return bool(MeasureCategoryCountLevel(measure));
}
bool MeasureReferencedByCalc(Ref<Measure> measure, Ref<Calculation> calculation) {
    return refersTo(calculation, measure);
}

std::string MeasureGetName(Ref<Measure> measure) {
    return textOf(measure, &Measure::name);
}
std::string MeasureGetLabel(Ref<Measure> measure) {
    return textOf(measure, &Measure::label);
}
std::string MeasureGetFormat(Ref<Measure> measure) {
    return textOf(measure, &Measure::format);
}
std::string MeasureGetTag(Ref<Measure> measure) {
    return UniqueGetTag(ObjectUniqueId(measure));
}
std::string MeasureGetWeight(Ref<Measure> measure) {
    return weightName(measure, &Measure::weight);
}
std::string MeasureGetTimeWeight(Ref<Measure> measure) {
    return weightName(measure, &Measure::timeWeight);
}
std::string MeasureGetDupWeight(Ref<Measure> measure) {
    return weightName(measure, &Measure::duplicatesWeight);
}
Rollup MeasureRollup(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::rollup, Rollup::Default);
}
TimeRollup MeasureTimeRollup(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::timeRollup, TimeRollup::Default);
}
Timing MeasureTiming(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::timing, Timing::Default);
}
MeasureStorage MeasureStoreType(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::storage, MeasureStorage::Default);
}
DuplicatesRollup MeasureDuplicateConsolidation(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::duplicatesRollup, DuplicatesRollup::Default);
}
DuplicatesRollup MeasureDuplicateAggregant(Ref<Measure> measure) {
    return MeasureDuplicateConsolidation(measure);
}
MissingValue MeasureMissingValue(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::missingValue, MissingValue::Default);
}
std::uint8_t MeasureDecimals(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::decimals);
}
std::uint8_t MeasureScale(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::scale);
}
bool MeasureSign(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::reverseSign);
}
bool MeasureIsCurrency(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::isCurrency);
}
bool MeasureIgnoreMissingValue(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::ignoreMissing);
}
bool MeasureIgnoreMissingValueAllowed(TimeRollup rollup) {
    return rollup == TimeRollup::Minimum || rollup == TimeRollup::Maximum || rollup == TimeRollup::Average;
}
bool MeasureDrillThrough(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::drillThrough);
}
void MeasureSetDrillThrough(Ref<Measure> measure, bool on) {
    change(measure, &Measure::drillThrough, on);
}
Ref<Calculation> MeasureExpVal(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::calculation);
}
Ref<ItemObject> MeasureGetItmObj(Ref<Measure> measure) {
    return itemOf(measure);
}
Ref<Level> MeasureCategoryCountLevel(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::countedLevel);
}
void MeasureSetCategoryCountLevel(Ref<Measure> measure, Ref<Level> level) {
    change(measure, &Measure::countedLevel, level);
}

// ---- Folders

bool MeasureIsFolder(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::folder);
}
void MeasureSetIsFolder(Ref<Measure> measure, bool folder) {
    if (measure->folder != folder) edit(measure).folder = folder;
}
Ref<Measure> MeasureGetParentId(Ref<Measure> measure) {
    return fieldOf(measure, &Measure::parent);
}
void MeasureSetParentId(Ref<Measure> measure, Ref<Measure> folder) {
    // A folder that lies in itself would never end.
    for (Ref<Measure> above = folder; above; above = above->parent)
        if (above == measure) return;
    change(measure, &Measure::parent, folder);
}
bool MeasureGetFolderHasChildren(Ref<Measure> folder) {
    for (Ref<Measure> measure : modelMeasures.of(session().application)) {
        if (measure->folder) continue;
        for (Ref<Measure> above = measure->parent; above; above = above->parent)
            if (above == folder) return true;
    }
    return false;
}

// ---- Reports

Ref<Report> MeasureAddReport(Ref<Measure> measure, std::string_view name, std::string_view description) {
    return ObjectAddReport(measure, name, description);
}
void MeasureAddDefaultReport(Ref<Measure> measure, Ref<Report> report) {
    if (!report || !report->name) return;
    ObjectAddReport(measure, report->name.str(), report->description.str());
    MeasureSetDrillThrough(measure, true);
}
void MeasureRemoveReport(Ref<Measure>, Ref<Report> report) {
    ObjectRemoveReport(report);
}
Ref<Report> MeasureFindReportByName(Ref<Measure> measure, std::string_view name) {
    return ObjectFindReportByName(measure, name);
}
Ref<Report> MeasureNextReport(Ref<Measure> measure, Ref<Report> previous) {
    return ObjectNextReport(measure, previous);
}
std::string MeasureReportGetReportName(Ref<Report> report) {
    return ObjectReportGetReportName(report);
}
std::string MeasureReportGetDescription(Ref<Report> report) {
    return ObjectReportGetDescription(report);
}

// ---- Lists and windows

void MeasureListLink(Ref<Measure> measure, unsigned position) {
    addAt(modelMeasures, session().application, measure, position);
    measuresByName.add(measure);
    repaint(WindowsOfMeasures);
}
void MeasureListMove(Ref<Measure> measure, unsigned position) {
    moveTo(modelMeasures, session().application, measure, position);
    repaint({VisualKind::MeasureList});
    ObjectNoteUpdate(measure, UpdateAction::MeasureList);
}
Ref<Visual> MeasurePSCreate() {
    return windowOf(VisualKind::MeasureSheet);
}
Ref<Visual> MeasureLWCreate() {
    return addWindow(VisualKind::MeasureList);
}
void MeasureLWDelete(Ref<Visual> list) {
    removeWindow(list);
}

}  // namespace engine
