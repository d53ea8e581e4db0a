/*
 * Writes the structure of a cube, its dimensions, levels, categories and measures, through the
 * qmds insert calls, without data. For each dimension writeDimension() first has collect() list
 * the categories to keep in members_, parents ahead of their children, and then writeCategory()
 * inserts them with the link to their parent. Measures follow as a dimension of their own. A
 * result of false means that a call returned something other than 0, and the work stops there.
 */
#include "builder/engine/port/metadatawriter.h"

#include <algorithm>

#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/port/categorymarking.h"

namespace engine {
namespace {

using qmds::ObjectKind;
using qmds::RollupKind;
using qmds::TextKind;

// A stored count already holds numbers, so the cube adds them up; a calculated one gets a rollup
// that counts. An average is weighted unless it is calculated and has no weight.
RollupKind rollupOf(Ref<Measure> measure) {
    const bool calculated = MeasureIsCalculated(measure);
    switch (MeasureRollup(measure)) {
        case Rollup::Minimum:
            return RollupKind::Minimum;
        case Rollup::Maximum:
            return RollupKind::Maximum;
        case Rollup::Average:
            return calculated && !measure->weight ? RollupKind::Average : RollupKind::WeightedAverage;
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

}  // namespace

// Empty texts are left out and count as success. The copy gives the text the closing zero that a
// string_view needn't have.
bool MetadataWriter::writeText(ObjectKind kind, QmdsId id, TextKind text, std::string_view value) {
    return value.empty() || qmdsInsertText(cube_, static_cast<std::uint16_t>(kind), id,
                                           static_cast<std::uint16_t>(text), std::string(value).c_str()) == 0;
}

bool MetadataWriter::write() {
    for (const CubePlan::DimensionPlan& dimension : plan_.dimensions())
        if (!writeDimension(dimension)) return false;
    return writeMeasures();
}

bool MetadataWriter::writeDimension(const CubePlan::DimensionPlan& plan) {
    const Ref<Dimension> dimension = plan.categories->dimension();
    const std::string name = DimensionGetName(dimension);
    const QmdsDimension record{dimension->id, DimensionTime(dimension) ? qmds::FlagTimeDimension : 0u, plan.root->id,
                               0};
    if (qmdsInsertDimension(cube_, &record) != 0 ||
        !writeText(ObjectKind::Dimension, dimension->id, TextKind::Code, name) ||
        !writeText(ObjectKind::Dimension, dimension->id, TextKind::Label, name) || !writeLevels(dimension))
        return false;
    // The root has no parent and so gets no link. The list starts anew for each dimension, while
    // written_ keeps the numbers of earlier ones.
    members_ = {{plan.root, {}}};
    written_.insert(plan.root.number);
    collect(plan, plan.root, plan.root, false);
    // Writing waits until the list is complete, since collect() can take a category back.
    return std::ranges::all_of(members_, [this](const Member& member) { return writeCategory(member); });
}

bool MetadataWriter::writeLevels(Ref<Dimension> dimension) {
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));) {
        const QmdsLevel record{level->id, dimension->id, LevelUnique(level) ? qmds::FlagUnique : 0u};
        if (qmdsInsertLevel(cube_, &record) != 0 ||
            !writeText(ObjectKind::Level, level->id, TextKind::Code, LevelGetQualifiedName(level)) ||
            !writeText(ObjectKind::Level, level->id, TextKind::Label, LevelGetEffectiveName(level)))
            return false;
    }
    return true;
}

// Lists what of the categories below `above` goes into the cube: those in use, and what holds them. `parent` is the
// nearest one above that does.
void MetadataWriter::collect(const CubePlan::DimensionPlan& plan, Ref<Category> above, Ref<Category> parent,
                             bool alternate) {
    if (!above->part) return;
    for (Ref<CategoryLink> link : childrenOf.of(above->part)) {
        const Ref<Category> category = link->child;
        // A primary drill isn't written: its children go to the parent it stands under.
        if (category->kind == CategoryKind::Drill && DrillPrimary(category)) {
            collect(plan, category, parent, false);
            continue;
        }
        // Reached again by another way, a category gets a further link and nothing else; what lies
        // below it was listed the first time.
        if (written_.contains(category.number)) {
            members_.push_back({category, parent, alternate, true});
            continue;
        }
        // Out leaves out all that lies below on this path too, while WithParent drops the category
        // alone and its children move up to `parent`.
        const CubePlace place = placeInCube(category, plan.viewIndex);
        if (place == CubePlace::Out) continue;
        if (place == CubePlace::WithParent) {
            collect(plan, category, parent, alternate);
            continue;
        }
        const std::size_t before = members_.size();
        // Further ways down from the root add nothing to its total.
        const bool beside = above->kind == CategoryKind::Root &&
                            (category->kind == CategoryKind::Drill || category->kind == CategoryKind::Special);
        members_.push_back({category, parent, alternate || beside});
        written_.insert(category.number);
        // Directly below a special category without rollup, links count as alternate.
        collect(plan, category, category, category->kind == CategoryKind::Special && !SpecialRollup(category));
        // With 5 members before, the category is the sixth, so a size above 6 means that something
        // below it was kept. If not, and it isn't in use itself, it is the last entry and can be
        // popped; erasing its number lets another way down try it again.
        if (members_.size() > before + 1 || isInUse(category)) continue;
        members_.pop_back();
        written_.erase(category.number);
    }
}

bool MetadataWriter::writeCategory(const Member& member) {
    const Ref<Category> category = member.category;
    const QmdsId id = category->id;
    // A known member has its record and texts already and needs just the link.
    if (!member.known) {
        const Ref<Dimension> dimension = category->dimension;
        std::uint32_t flags = 0;
        if (CategorySign(category)) flags |= qmds::FlagDebit;
        if (CategoryHideValue(category)) flags |= qmds::FlagHidden;
        if (DimensionCurrentPeriod(dimension) == category) flags |= qmds::FlagCurrentPeriod;
        if (LevelKeyLevel(category->level)) flags |= qmds::FlagUnique;
        const QmdsCategory record{id, ObjectUniqueId(category->level), dimension->id, flags, 0, 0, 0, 0, 0};
        if (qmdsInsertCategory(cube_, &record) != 0 ||
            !writeText(ObjectKind::Category, id, TextKind::Code, CategoryGetCode(category)) ||
            !writeText(ObjectKind::Category, id, TextKind::Label, CategoryGetLabelOrCode(category)) ||
            !writeText(ObjectKind::Category, id, TextKind::Alias, CategoryGetTag(category)) ||
            !writeText(ObjectKind::Category, id, TextKind::Description, UniqueDescription(id)))
            return false;
    }
    return !member.parent || qmdsInsertDrill(cube_, member.parent->id, id, member.alternate) == 0;
}

bool MetadataWriter::writeMeasures() {
    std::string name = CubyGetMeasureName(plan_.cube());
    if (name.empty()) name = "MEASURES";
    const QmdsDimension dimension{MeasureDimension, qmds::FlagMeasure, AllMeasures, 0};
    const QmdsCategory root{AllMeasures, 0, MeasureDimension, 0, 0, 0, 0, 0, 0};
    if (qmdsInsertDimension(cube_, &dimension) != 0 || qmdsInsertCategory(cube_, &root) != 0) return false;
    for (const TextKind text : {TextKind::Code, TextKind::Label})
        if (!writeText(ObjectKind::Dimension, MeasureDimension, text, name) ||
            !writeText(ObjectKind::Category, AllMeasures, text, name))
            return false;
    return std::ranges::all_of(plan_.measures(), [this](const CubePlan::MeasurePlan& plan) {
        const Ref<Measure> measure = plan.measure;
        const QmdsId id = measure->id;
        std::uint32_t flags = 0;
        // Companions of averages are added as indirect, so they are hidden too.
        if (plan.inclusion == MeasureInclusion::Indirect) flags |= qmds::FlagHidden;
        if (MeasureSign(measure)) flags |= qmds::FlagDebit;
        if (MeasureMissingValue(measure) == MissingValue::NotAvailable) flags |= qmds::FlagMissing;
        // A weight is kept as a slot, but the record takes the id of the measure in it. A search
        // for a negative slot could match a measure that has none, so it is skipped and the id is
        // 0.
        const auto weight = plan.weight < 0
                                ? plan_.measures().end()
                                : std::ranges::find(plan_.measures(), plan.weight, &CubePlan::MeasurePlan::slot);
        // Decimals are at least the scale: a value stored as 125 with a scale of 2 needs both to
        // show 1.25.
        const QmdsMeasure record{id,
                                 flags,
                                 std::max(MeasureDecimals(measure), MeasureScale(measure)),
                                 MeasureScale(measure),
                                 static_cast<std::uint16_t>(plan.hidden ? RollupKind::Sum : rollupOf(measure)),
                                 static_cast<std::uint16_t>(RollupKind::LikeMeasure),
                                 weight == plan_.measures().end() ? 0 : weight->measure->id};
        // A measure without a name takes its id as code, and an empty label falls back to the
        // code, so neither text is left out.
        const std::string code = MeasureGetName(measure).empty() ? std::to_string(id) : MeasureGetName(measure);
        const std::string label = MeasureGetLabel(measure);
        return qmdsInsertMeasure(cube_, &record) == 0 && qmdsInsertDrill(cube_, AllMeasures, id, 0) == 0 &&
               writeText(ObjectKind::Measure, id, TextKind::Code, code) &&
               writeText(ObjectKind::Measure, id, TextKind::Label, label.empty() ? code : label);
    });
}

}  // namespace engine
