/*
 * Works out from a cube's definition which dimensions and measures it holds, how a record is laid
 * out and by which rules records merge. make() must run first; it gives each dimension it takes in
 * a word of the cell, places the extra words and gives stored measures their slots. findPlace()
 * then turns the number of a category into that of the category its values are written to, using
 * the CategoryNumbers that the plans of one build share. CellMerger works by the resulting layout
 * and rules, so slots, rule indexes and word order have to agree.
 */
#include "builder/engine/port/cubeplan.h"

#include <algorithm>

#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/level.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/subset.h"
#include "builder/engine/session/message.h"

namespace engine {
namespace {

constexpr unsigned OmitIndex = 1, FirstCustomIndex = 2;

MergeWay wayOf(Rollup rollup) {
    switch (rollup) {
        case Rollup::Minimum:
        case Rollup::External:
            return MergeWay::Minimum;
        case Rollup::Maximum:
        case Rollup::Any:
            return MergeWay::Maximum;
        case Rollup::Average:
            return MergeWay::Average;
        default:
            return MergeWay::Add;
    }
}

MergeWay wayOf(DuplicatesRollup rollup, MergeWay otherwise) {
    switch (rollup) {
        case DuplicatesRollup::Sum:
            return MergeWay::Add;
        case DuplicatesRollup::Minimum:
            return MergeWay::Minimum;
        case DuplicatesRollup::Maximum:
            return MergeWay::Maximum;
        case DuplicatesRollup::Average:
            return MergeWay::Average;
        case DuplicatesRollup::First:
            return MergeWay::First;
        case DuplicatesRollup::Last:
            return MergeWay::Last;
        default:
            return otherwise;
    }
}

MergeWay wayOf(TimeRollup rollup, MergeWay otherwise) {
    switch (rollup) {
        case TimeRollup::Minimum:
            return MergeWay::Minimum;
        case TimeRollup::Maximum:
            return MergeWay::Maximum;
        case TimeRollup::First:
            return MergeWay::First;
        case TimeRollup::Last:
            return MergeWay::Last;
        case TimeRollup::Current:
            return MergeWay::Current;
        case TimeRollup::Average:
            return MergeWay::Average;
        case TimeRollup::Summary:
            return MergeWay::Add;
        default:
            return otherwise;
    }
}

bool counts(Rollup rollup) {
    return rollup == Rollup::Count || rollup == Rollup::CountAll || rollup == Rollup::Any ||
           rollup == Rollup::CategoryCount;
}

}  // namespace

// Plans that share a BuildCategories use the same numbers for a dimension. CubePlan::make() keeps
// the address of the result, so elements must stay where they are when others are added.
CategoryNumbers& BuildCategories::of(Ref<Dimension> dimension) {
    const auto known = std::ranges::find(dimensions_, dimension, &CategoryNumbers::dimension);
    return known != dimensions_.end() ? *known : dimensions_.emplace_back(dimension);
}

CubePlace CubePlan::DimensionPlan::placeOf(Ref<Category> category) const {
    if (CategoryClipped(category)) return CubePlace::Out;
    // In a cube of a group, categories below the member go down to the detail level and those
    // elsewhere to the summary level, or drop out when there is none. With the lowest level at a
    // distance of 2, a category at 3 goes with its parent. Ancestors of the member skip this test
    // and are left to the view.
    if (member.category && category->level && !CategoryIsDescendentOf(member.category, category)) {
        const bool own = CategoryIsDescendentOf(category, member.category);
        const Ref<Level> lowest = own ? member.detail : member.summary;
        if (!own && !lowest) return CubePlace::Out;
        if (lowest && LevelDistance(category->level) > LevelDistance(lowest)) return CubePlace::WithParent;
    }
    switch (CategoryViewStatus(category, viewIndex)) {
        case ViewStatus::Excluded:
        case ViewStatus::Filtered:
            return CubePlace::Out;
        case ViewStatus::Hidden:
        case ViewStatus::Suppressed:
        case ViewStatus::Cloaked:
            return CubePlace::WithParent;
        default:
            return CategorySuppressed(category) ? CubePlace::WithParent : CubePlace::Written;
    }
}

MessageId CubePlan::make(Ref<CubeDefinition> cube, BuildCategories& categories) {
    cube_ = cube;
    isGroup_ = bool(as<CubeGroup>(cube));
    const Ref<Subset> scope = as<Cube>(cube) ? CubeScope(as<Cube>(cube)) : CubyScope(cube);
    for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));) {
        const Ref<View> view = SubsetView(scope, dimension);
        const unsigned index = view ? ViewIndex(view) : 0;
        // An omitted dimension gets no plan and no word, so the main dimension can't be one.
        if (index == OmitIndex) {
            if (dimension != BorgMainDim(cube)) continue;
            language::Message_SetSubstitutionParameters(CubyGetName(cube));
            return MessageId::MainDimensionNeeded;
        }
        const Ref<Category> apex = index >= FirstCustomIndex ? ViewApex(view) : Ref<Category>();
        DimensionPlan& plan = dimensions_.emplace_back();
        plan.categories = &categories.of(dimension);
        plan.viewIndex = index;
        plan.root = apex ? apex : DimensionRoot(dimension);
        ++layout_.cell;
        plan.rootOnly = isGroup_ && dimension != BorgMainDim(cube);
        const Ref<Cube> member = as<Cube>(cube);
        if (member && member->group && member->group->mainDimension == dimension)
            plan.member = {member->category, BorgDetailLevel(member->group), BorgSummaryLevel(member->group)};
    }
    if (dimensions_.empty()) {
        language::Message_SetSubstitutionParameters(CubyGetName(cube));
        return MessageId::CubeWithoutDimensions;
    }
    // Time words stand before all others.
    for (const bool time : {true, false})
        for (DimensionPlan& dimension : dimensions_) {
            // A custom view or a group's member can put rows of different categories under one
            // parent; the extra word lets merging tell such rows from duplicates.
            const bool summarizes = dimension.viewIndex >= FirstCustomIndex || dimension.member.category;
            if (!summarizes || isGroup_ || DimensionTime(dimension.categories->dimension()) != time) continue;
            // Read before the count goes up, so it is the index of the new word. With three
            // dimensions, of which a time one and one other summarize, words 0 to 2 are the cell,
            // 3 is the time and 4 the own word. CellMerger compares these stretches as blocks, so
            // the order matters.
            const auto word = static_cast<int>(layout_.words());
            time ? (dimension.time = word, ++layout_.time) : (dimension.own = word, ++layout_.own);
        }

    for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));) {
        const MeasureInclusion inclusion = SubsetMeasureInclude(scope, measure);
        if (inclusion == MeasureInclusion::No || MeasureIsFolder(measure)) continue;
        addMeasure(measure, inclusion, false);
        if (measure->averageCompanion) addMeasure(measure->averageCompanion, MeasureInclusion::Indirect, true);
    }
    const auto slotOf = [this](Ref<Measure> measure) {
        const auto found = std::ranges::find(measures_, measure, &MeasurePlan::measure);
        return measure && found != measures_.end() ? found->slot : -1;
    };
    // Slots are looked up after all measures are added, since a weight may come later in the model
    // than the measure it weighs.
    for (MeasurePlan& plan : measures_) {
        if (plan.slot < 0) continue;
        const Ref<Measure> measure = plan.measure;
        MeasureRule& rule = rules_.measures[static_cast<std::size_t>(plan.slot)];
        const Ref<Measure> companion = measure->averageCompanion;
        plan.weight = slotOf(companion ? companion : measure->weight);
        rule.weights = {slotOf(measure->duplicatesWeight), plan.weight, slotOf(measure->timeWeight)};
        // Where the way falls back to that of Rows, so does the weight. A weight that differed
        // would be enough to make CellMerger run a step for duplicates.
        if (MeasureDuplicateConsolidation(measure) <= DuplicatesRollup::Default || counts(MeasureRollup(measure)))
            rule.weights[0] = plan.weight;
        if (MeasureTimeRollup(measure) <= TimeRollup::Default) rule.weights[2] = plan.weight;
        // The weight must have a slot, as CellMerger uses it as an index.
        rule.keepsApart = MeasureRollup(measure) == Rollup::Average && !companion && plan.weight >= 0;
    }
    const auto time = std::ranges::find_if(
        dimensions_, [](const DimensionPlan& plan) { return DimensionTime(plan.categories->dimension()); });
    if (time != dimensions_.end())
        if (const Ref<Category> current = DimensionCurrentPeriod(time->categories->dimension()))
            rules_.currentPeriod = current->date;
    const Consolidate consolidate = as<Cube>(cube) ? cubeEffectiveConsolidate(as<Cube>(cube)) : CubyConsolidate(cube);
    rules_.merges = consolidate != Consolidate::No;
    return MessageId::None;
}

void CubePlan::addMeasure(Ref<Measure> measure, MeasureInclusion inclusion, bool hidden) {
    MeasurePlan plan{.measure = measure, .inclusion = inclusion, .hidden = hidden};
    const Rollup rollup = MeasureRollup(measure);
    if (hidden || (!MeasureIsCalculated(measure) && (MeasureIsRegular(measure) || counts(rollup)))) {
        // A rule is added for each slot, so a slot is also the index into rules_.measures.
        // Measures without one still enter measures_, so positions there can differ from slots.
        plan.slot = static_cast<int>(layout_.values++);
        const MergeWay rows = hidden ? MergeWay::Add : wayOf(rollup);
        const MergeWay duplicates =
            hidden || counts(rollup) ? rows : wayOf(MeasureDuplicateConsolidation(measure), rows);
        MeasureRule rule{.ways = {duplicates, rows, wayOf(MeasureTimeRollup(measure), rows)},
                         .ignoreMissing = MeasureIgnoreMissingValue(measure)};
        // Sums wrap at the limits of a signed 16-bit or 32-bit number. Averages have no limit, as
        // they can have fractions.
        if (hasWholeNumbers(measure) && !hidden && !MeasureIsCategoryCount(measure))
            rule.limit = MeasureStoreType(measure) == MeasureStorage::Int16 ? 0x1p15 : 0x1p31;
        rules_.measures.push_back(rule);
    }
    measures_.push_back(plan);
}

// With equal ways and weights for duplicates and rows, CellMerger merges both in one step.
MergeRules CubePlan::rulesOfSums() const {
    MergeRules rules = rules_;
    for (MeasureRule& rule : rules.measures) {
        rule.ways[0] = rule.ways[1];
        rule.weights[0] = rule.weights[1];
    }
    return rules;
}

static bool isAveraged(Ref<Measure> measure) {
    return MeasureRollup(measure) == Rollup::Average || MeasureTimeRollup(measure) == TimeRollup::Average ||
           MeasureDuplicateConsolidation(measure) == DuplicatesRollup::Average;
}

bool hasWholeNumbers(Ref<Measure> measure) {
    return MeasureStoreType(measure) != MeasureStorage::Float64 && !isAveraged(measure);
}

unsigned storedDecimals(Ref<Measure> measure) {
    const unsigned shown = std::max(MeasureDecimals(measure), MeasureScale(measure));
    constexpr unsigned Guard = 3, Enough = 6;
    // Averages get extra decimals up to 6: 2 shown become 5, 5 become 6, and 8 stay 8.
    return isAveraged(measure) ? std::max(shown, std::min(shown + Guard, Enough)) : shown;
}

std::uint32_t CubePlan::periodOf(const DimensionPlan& dimension, CategoryNumber number) {
    const Ref<Category> period = (*dimension.categories)[number];
    return period ? period->date : 0;
}

// Climbs from the category until one is written, and falls back to the root. A hidden category
// under a written parent yields the parent's number; one that is out on the way there drops the
// row, while those above the first written one aren't asked. The result, DroppedRow included, is
// kept in `places`. A group takes numbers as they are.
CategoryNumber CubePlan::findPlace(DimensionPlan& dimension, CategoryNumber number) {
    CategoryNumbers& categories = *dimension.categories;
    if (isGroup_) return number;
    const auto place = [&]() -> CategoryNumber {
        Ref<Category> category = categories[number];
        for (; category && category != dimension.root; category = CategoryMom(category)) {
            if (category->kind == CategoryKind::Drill) continue;
            const CubePlace found = dimension.placeOf(category);
            if (found == CubePlace::Out) return DroppedRow;
            if (found == CubePlace::Written) break;
        }
        return categories.numberOf(category ? category : dimension.root);
    }();
    // Room for all known numbers at once spares growing the table for each new one; NoCategory
    // marks those not looked up yet.
    if (dimension.places.size() <= number) dimension.places.resize(std::max(categories.size(), number + 1), NoCategory);
    return dimension.places[number] = place;
}

}  // namespace engine
