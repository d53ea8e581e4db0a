// The measures of a cube, with what depends on them.
#include <algorithm>

#include "builder/engine/build/metadatawriter.h"
#include "builder/engine/dimension/calculated.h"
#include "builder/engine/expr/calculation.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/session/session.h"

namespace engine {
namespace {

using qmds::ObjectKind;
using qmds::RollupKind;
using qmds::TextKind;

// What weighs an average in the cube.
Ref<Measure> weightOf(Ref<Measure> measure) {
    // The companion goes before the plain weight. Null means that neither is there, and both
    // rollupOf and writeMeasureCalculation take that as an unweighted average, so the two must go
    // on asking here to agree.
    return measure->averageCompanion ? measure->averageCompanion : measure->weight;
}

// A hidden plan is summed whatever the rollup of its measure, so that test comes before the
// switch. The two counts depend on where the values come from: a calculated measure is counted in
// the cube, while for others the stored values are added up, so that 2 and 3 below give 5 above
// rather than a count of 2.
RollupKind rollupOf(const CubePlan::MeasurePlan& plan) {
    const Ref<Measure> measure = plan.measure;
    const bool calculated = MeasureIsCalculated(measure);
    if (plan.hidden) return RollupKind::Sum;
    switch (MeasureRollup(measure)) {
        case Rollup::Minimum:
            return RollupKind::Minimum;
        case Rollup::Maximum:
            return RollupKind::Maximum;
        case Rollup::Average:
            return weightOf(measure) ? RollupKind::WeightedAverage : RollupKind::Average;
        case Rollup::Count:
            return calculated ? RollupKind::CountNonZero : RollupKind::Sum;
        case Rollup::CountAll:
            return calculated ? RollupKind::Count : RollupKind::Sum;
        case Rollup::Any:
            return RollupKind::Any;
        case Rollup::External:
            return RollupKind::None;
        case Rollup::CategoryCount:
            return RollupKind::CategoryCount;
        default:
            return RollupKind::Sum;
    }
}

// The weight here is timeWeight alone; the weight that rollupOf uses has no say. A measure without
// a time rollup of its own ends in the default, where a category count keeps its kind and the
// others follow the measure's normal rollup.
RollupKind timeRollupOf(const CubePlan::MeasurePlan& plan) {
    if (plan.hidden) return RollupKind::LikeMeasure;
    switch (MeasureTimeRollup(plan.measure)) {
        case TimeRollup::Minimum:
            return RollupKind::Minimum;
        case TimeRollup::Maximum:
            return RollupKind::Maximum;
        case TimeRollup::First:
            return RollupKind::FirstPeriod;
        case TimeRollup::Last:
            return RollupKind::LastPeriod;
        case TimeRollup::Current:
            return RollupKind::CurrentPeriod;
        case TimeRollup::Average:
            return plan.measure->timeWeight ? RollupKind::WeightedAverage : RollupKind::Average;
        case TimeRollup::Summary:
            return RollupKind::Sum;
        default:
            return MeasureIsCategoryCount(plan.measure) ? RollupKind::CategoryCount : RollupKind::LikeMeasure;
    }
}

// Whether a source tells both the measure and a level of the dimension. Without the levels above, its categories hang
// on orphanages, but they have values of their own.
bool hasRowsBelow(Ref<Dimension> dimension, Ref<Measure> measure) {
    // Both must come from the same query: one query with the measure and another with the level
    // don't count. The loops start from a null reference, which asks for the first item, and end
    // when the next one is null.
    for (Ref<Query> query; (query = QueryNextQuery(query));) {
        if (!columnOf(measure, query)) continue;
        for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));)
            if (LevelGetAssociationforDataSource(level, query, AssociationRole::Source)) return true;
    }
    return false;
}

}  // namespace

// An unnamed measure with id 417 gets the code "417". Calculations print their operands through
// this function too, so a change here keeps the stored codes and the references to them in step.
std::string measureCode(Ref<Measure> measure) {
    const std::string name = MeasureGetName(measure);
    return name.empty() ? std::to_string(measure->id) : name;
}

// A measure or folder without a parent hangs on AllMeasures, the root category that
// writeMeasureDimension puts before any of them.
QmdsId MetadataWriter::folderOf(Ref<Measure> measure) const {
    const Ref<Measure> folder = MeasureGetParentId(measure);
    return folder ? folder->id : QmdsId{AllMeasures};
}

bool MetadataWriter::writeMeasureDimension() {
    std::string name = CubyGetMeasureName(plan_.cube());
    // For a Cube the effective name replaces the first one even when it is empty, and the fixed
    // name below then fills in.
    if (const Ref<Cube> cube = as<Cube>(plan_.cube())) name = cubeEffectiveMeasureName(cube);
    if (name.empty()) name = "MEASURES";
    // The dimension record names AllMeasures as its root, so the two records go in together,
    // before the folders and measures that hang on that root.
    if (!file_.put(QmdsDimension{MeasureDimension, qmds::FlagMeasure, AllMeasures, 0}) ||
        !file_.put(QmdsCategory{AllMeasures, 0, MeasureDimension, 0, 0, 0, 0, 0, 0}))
        return false;
    for (const TextKind kind : {TextKind::Code, TextKind::Label})
        if (!text(ObjectKind::Dimension, MeasureDimension, kind, name) ||
            !text(ObjectKind::Category, AllMeasures, kind, name))
            return false;
    const auto& measures = plan_.measures();
    // When no structure is written, measures that the file lacks are passed over. They count as
    // success, because all_of would otherwise stop at the first of them and leave the texts of the
    // rest as they were.
    if (!addsNew_)
        return std::ranges::all_of(measures, [this](const CubePlan::MeasurePlan& plan) {
            return !file_.hasMeasure(plan.measure->id) || writeMeasureTexts(plan.measure);
        });
    // Calculations name other measures by their codes, so these come first.
    return writeFolders() && std::ranges::all_of(measures, [this](const auto& plan) { return writeMeasure(plan); }) &&
           std::ranges::all_of(measures, [this](const auto& plan) { return writeMeasureCalculation(plan); });
}

// Folders that hold a measure of the cube.
bool MetadataWriter::writeFolders() {
    // The way up is followed from each measure to the top, so a folder that holds nothing but
    // other folders is listed as well. The search keeps a folder shared by several measures from
    // being listed twice.
    std::vector<Ref<Measure>> folders;
    for (const CubePlan::MeasurePlan& plan : plan_.measures())
        for (Ref<Measure> folder = MeasureGetParentId(plan.measure); folder; folder = MeasureGetParentId(folder))
            if (std::ranges::find(folders, folder) == folders.end()) folders.push_back(folder);
    for (const Ref<Measure> folder : folders) {
        const std::string label = MeasureGetLabel(folder);
        if (!file_.put(QmdsCategory{folder->id, 0, MeasureDimension, 0, 0, 0, 0, 0, 0}) ||
            !text(ObjectKind::Category, folder->id, TextKind::Code, measureCode(folder)) ||
            !text(ObjectKind::Category, folder->id, TextKind::Label, label.empty() ? measureCode(folder) : label))
            return false;
    }
    // An inner folder is listed before the one around it. Parents are therefore set in a second
    // pass, when each folder has its category.
    return std::ranges::all_of(folders, [this](Ref<Measure> folder) {
        return file_.putParents(folder->id, {{folderOf(folder), false}});
    });
}

// Puts the record first, then its place among the folders, its texts and what each class may see
// of it. The calculation is left to writeMeasureCalculation, which runs when all measures have
// been through here.
bool MetadataWriter::writeMeasure(const CubePlan::MeasurePlan& plan) {
    const Ref<Measure> measure = plan.measure;
    const QmdsId id = measure->id;
    std::uint32_t flags = 0;
    // This flag comes from the inclusion. plan.hidden is a separate matter that changes the
    // rollups and not the flags.
    if (plan.inclusion == MeasureInclusion::Indirect) flags |= qmds::FlagHidden;
    if (MeasureSign(measure)) flags |= qmds::FlagDebit;
    if (MeasureMissingValue(measure) == MissingValue::NotAvailable) flags |= qmds::FlagMissing;
    // The flag has its own sense for measures: it is set on those that are not currencies. Levels
    // and categories use the same flag for other conditions.
    if (!MeasureIsCurrency(measure)) flags |= qmds::FlagUnique;
    constexpr std::uint32_t FlagIgnoreMissing = 0x8000;
    if (MeasureIgnoreMissingValue(measure)) flags |= FlagIgnoreMissing;
    if (MeasureIsCalculated(measure)) {
        flags |= qmds::FlagCalculated;
        if (MeasureTiming(measure) == Timing::BeforeRollup) flags |= qmds::FlagRollupBefore;
    }
    // The record has room for one id, and the last assignment that applies wins: the counted level
    // before the time weight, and that before the weight. With a companion of id 12 and a time
    // weight of id 15, 15 is stored.
    QmdsId counted = ObjectUniqueId(weightOf(measure));
    if (measure->timeWeight) counted = measure->timeWeight->id;
    if (MeasureIsCategoryCount(measure)) counted = ObjectUniqueId(MeasureCategoryCountLevel(measure));
    const QmdsMeasure record{id,
                             flags,
                             static_cast<std::uint16_t>(storedDecimals(measure)),
                             MeasureScale(measure),
                             static_cast<std::uint16_t>(rollupOf(plan)),
                             static_cast<std::uint16_t>(timeRollupOf(plan)),
                             counted};
    if (!file_.put(record) || !file_.putParents(id, {{folderOf(measure), false}}) || !writeMeasureTexts(measure))
        return false;
    return std::ranges::all_of(classes_, [&](const Class& one) {
        // What is only needed by another measure stays hidden from the class.
        const bool visible = SubsetMeasureInclude(one.user->scope, measure) == MeasureInclusion::Yes;
        // A new file needs no grant for a visible measure. An existing one may hold an earlier
        // denial, so there the access is set either way.
        return (visible && file_.isNew()) || file_.setAccess(one.id, ObjectKind::Measure, id, visible);
    });
}

// Both ways through writeMeasureDimension end up here, so what is added is also refreshed in cubes
// whose structure stays. Except for the reports, text() decides whether a value already there is
// replaced.
bool MetadataWriter::writeMeasureTexts(Ref<Measure> measure) {
    const QmdsId id = measure->id;
    const std::string label = MeasureGetLabel(measure);
    return text(ObjectKind::Measure, id, TextKind::Code, measureCode(measure)) &&
           text(ObjectKind::Measure, id, TextKind::Label, label.empty() ? measureCode(measure) : label) &&
           text(ObjectKind::Measure, id, TextKind::Tag, MeasureGetTag(measure)) &&
           text(ObjectKind::Measure, id, TextKind::Format, MeasureGetFormat(measure)) &&
           text(ObjectKind::Measure, id, TextKind::Description, UniqueDescription(id)) &&
           writeReports(ObjectKind::Measure, measure, id);
}

// Must run after writeMeasure has stored the codes of all measures, since the text of a
// calculation refers to them.
bool MetadataWriter::writeMeasureCalculation(const CubePlan::MeasurePlan& plan) {
    const Ref<Measure> measure = plan.measure;
    const QmdsId id = measure->id;
    if (MeasureIsCalculated(measure))
        return file_.putCalculation(ObjectKind::Measure, id,
                                    calculationText(MeasureExpVal(measure), ObjectType::Measure));
    // A hidden average is stored as a sum by rollupOf, so it gets no expression. Other averages
    // get one that matches the kind chosen there, with a weight or without.
    if (plan.hidden || MeasureRollup(measure) != Rollup::Average) return true;
    const Ref<Measure> weight = weightOf(measure);
    // These expressions name measures by id and not by code: measure 31 weighted by 40 gives
    // WT_AVG_ROLLUP( "31" , "40" ), and without a weight AVG_ROLLUP( "31" ).
    const std::string itself = '"' + std::to_string(id) + '"';
    return file_.putCalculation(ObjectKind::Measure, id,
                                weight ? "WT_AVG_ROLLUP( " + itself + " , \"" + std::to_string(weight->id) + "\" )"
                                       : "AVG_ROLLUP( " + itself + " )");
}

// How categories pass a measure's values on to those below them.
bool MetadataWriter::writeAllocations() {
    // writeCategory fills allocated_ while the dimensions are written, so this has to come after
    // them. It adds nothing when only texts are refreshed, and the list is then empty.
    for (const Ref<Category> category : allocated_)
        for (const CubePlan::MeasurePlan& plan : plan_.measures()) {
            if (!MeasureIsRegular(plan.measure)) continue;  // what is counted arrives at all levels
            AllocationType type = CategoryAllocationType(category, plan.measure);
            Ref<Measure> by = CategoryAllocationAlloMeasure(category, plan.measure);
            // The category's own setting has precedence. Its level is asked only if that setting
            // is the default, the category is no leaf and the level has something to say; type and
            // measure are then taken over together.
            if (type == AllocationType::Default && category->level && category->kind != CategoryKind::Leaf &&
                LevelAllocationType(category->level, plan.measure) > AllocationType::None) {
                type = LevelAllocationType(category->level, plan.measure);
                by = LevelAllocationAlloMeasure(category->level, plan.measure);
            }
            if (type <= AllocationType::Default) continue;
            // A constant at the root would cover categories that get their own values from a
            // source, so it is written only where no source has such rows.
            if (type == AllocationType::Constant && category->kind == CategoryKind::Root &&
                hasRowsBelow(category->dimension, plan.measure))
                continue;
            // The file counts the kinds from the default on, so the type that directly follows
            // Default is stored as 1. The check above keeps this difference from falling to zero
            // or below, which matters because it is unsigned.
            const auto kind = static_cast<std::uint32_t>(type) - static_cast<std::uint32_t>(AllocationType::Default);
            if (!file_.putLeaf(category->id, plan.measure->id, kind, ObjectUniqueId(by))) return false;
        }
    return true;
}

// The reports that readers can drill through to, with the dimensions and levels that they leave out.
bool MetadataWriter::writeReports(ObjectKind kind, Ref<Object> object, QmdsId id) {
    // Without drill-through the stored list is left as it is. With it, the list is written even
    // when empty, and past text(), so it replaces an older one whatever the setting for texts.
    if (!parts_.drillThrough) return true;
    std::string list;
    for (Ref<Report> report; (report = ObjectNextReport(object, report));) {
        if (!list.empty()) list += ',';
        // Each entry ends in a comma and the next one starts with another, so two commas part the
        // reports: "Sales","By month",D12,34,,"Stock","By site", is a list of two, the first of
        // which leaves out dimension 12 and level 34.
        list += '"' + ObjectReportGetReportName(report) + "\",\"" + ObjectReportGetDescription(report) + "\",";
        // The limits are kept together for the whole application, so those of other reports have
        // to be skipped.
        for (Ref<DrillThroughLimit> limit : modelDrillThroughLimits.of(session().application)) {
            if (limit->report != report) continue;
            const bool dimension = bool(as<Dimension>(UniqueObject(limit->object)));
            list += (dimension ? "D" : "") + std::to_string(limit->object) + ",";
        }
    }
    return file_.putText(kind, id, TextKind::Query, list);
}

}  // namespace engine
