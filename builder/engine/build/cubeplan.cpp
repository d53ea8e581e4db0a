/*
 * Plans the records of a cube: which words and values they have, how these merge, and which
 * category a source row counts for. make settles dimensions first, then measures, then weights and
 * extra words, as later passes need the counts and slots of earlier ones. findPlace then maps a
 * row's category to the one that its cell gets, climbing while placeOf says that the parent takes
 * it. orderPeriods turns period numbers into places in time, and weighCell and eachRow reconcile
 * averages with the measures that weigh them.
 */
#include "builder/engine/build/cubeplan.h"

#include <algorithm>

#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/level.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/source.h"
#include "builder/engine/model/subset.h"
#include "builder/engine/session/message.h"
#include "platform/result.h"

namespace engine {
namespace {

// Index 1 takes a dimension out of the cube. Only views from 2 on have an apex that replaces the
// root, and 0 stands for no view.
constexpr unsigned OmitIndex = 1, FirstCustomIndex = 2;

// Counts have no case of their own and are added, except Any, which takes the maximum.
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

// TimeRollup::Current comes out as `otherwise`: orderPeriods blanks the values of other periods
// beforehand, so the way of the rows meets only what is left.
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
        case TimeRollup::Average:
            return MergeWay::Average;
        case TimeRollup::Summary:
            return MergeWay::Add;
        default:
            return otherwise;
    }
}

// The weight of an average's values. Where duplicates become one value they weigh what their measure says, or once; of
// periods only those weigh that give the value.
MeasureRule ruleOfWeight(Ref<Measure> average) {
    MeasureRule rule;
    // Three duplicates that weigh 1 each stay at 1 by the maximum, where a sum would make them 3.
    if (average->weight)
        rule.ways[0] = wayOf(MeasureDuplicateConsolidation(average->weight), MergeWay::Add);
    else if (MeasureDuplicateConsolidation(average) > DuplicatesRollup::Default)
        rule.ways[0] = MergeWay::Maximum;
    const MergeWay ofPeriods = wayOf(MeasureTimeRollup(average), MergeWay::Add);
    if (ofPeriods == MergeWay::First || ofPeriods == MergeWay::Last) rule.ways[2] = ofPeriods;
    return rule;
}

bool counts(Rollup rollup) {
    return rollup == Rollup::Count || rollup == Rollup::CountAll || rollup == Rollup::Any ||
           rollup == Rollup::CategoryCount;
}

}  // namespace

// Empty if the query has no source column for the measure.
Ref<Column> columnOf(Ref<Measure> measure, Ref<Query> query) {
    const Ref<Association> source = MeasureGetAssociationforDataSource(measure, query, AssociationRole::Source);
    return source ? SourceFindElementByAssociation(query, source) : Ref<Column>();
}

// Plans keep the address of the result, so entries must stay where they are when others are added.
CategoryNumbers& BuildCategories::of(Ref<Dimension> dimension) {
    const auto known = std::ranges::find(dimensions_, dimension, &CategoryNumbers::dimension);
    return known != dimensions_.end() ? *known : dimensions_.emplace_back(dimension);
}

CubePlace CubePlan::DimensionPlan::placeOf(Ref<Category> category) const {
    const CubePlace place = ownPlaceOf(category);
    // A category that would go into its parent keeps a cell of its own, as Unseen, if folding it
    // would spoil another parent's sum, a class's view or a category count.
    const bool isAlone =
        place == CubePlace::WithParent && (countsBeside(category) || isClosed(category) || isCounted(category));
    return isAlone ? CubePlace::Unseen : place;
}

bool CubePlan::DimensionPlan::isCounted(Ref<Category> category) const {
    return category->level && std::ranges::find(counted, category->level) != counted.end();
}

bool CubePlan::DimensionPlan::isClosed(Ref<Category> category) const {
    const Ref<Category> parent = CategoryParent(category);
    // Only the topmost category that a class doesn't see matters. If the class sees the month but
    // not one of its days, that day must not vanish into the month; what lies below the day can go
    // into the day.
    return std::ranges::any_of(
        classes, [&](const ClassView& one) { return one.leavesOut(category) && !(parent && one.leavesOut(parent)); });
}

bool CubePlan::DimensionPlan::countsBeside(Ref<Category> category) const {
    // Folding goes to the first parent. A category must stay apart if the way up from another
    // parent meets one with a cell of its own before it reaches the first parent or the root,
    // since that one would lose these rows.
    const Ref<Category> first = CategoryMom(category);
    for (Ref<CategoryLink> link : parentsOf.of(category))
        for (Ref<Category> at = link->parent; at && at != first && at->kind != CategoryKind::Root;
             at = CategoryMom(at)) {
            if (at->kind == CategoryKind::Special) break;
            const CubePlace place = placeOf(at);
            // What is out of the cube has no sum to spoil, nor do the categories above it on this
            // way.
            if (place == CubePlace::Out) break;
            if (place != CubePlace::WithParent) return true;
        }
    return false;
}

CubePlace CubePlan::DimensionPlan::ownPlaceOf(Ref<Category> category) const {
    if (CategoryClipped(category)) return CubePlace::Out;
    // Applies to a cube that is a member of a group, and not to categories above the member's own.
    // Those below the member go down to the detail level, all others to the summary level; without
    // a summary level the others are out. With a lowest level at distance 2, a category at
    // distance 3 goes into its parent.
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

Outcome CubePlan::make(Ref<CubeDefinition> cube, BuildCategories& categories) {
    cube_ = cube;
    isGroup_ = bool(as<CubeGroup>(cube));
    const Ref<Subset> scope = as<Cube>(cube) ? CubeScope(as<Cube>(cube)) : CubyScope(cube);
    for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));) {
        const Ref<View> view = SubsetView(scope, dimension);
        const unsigned index = view ? ViewIndex(view) : 0;
        if (index == OmitIndex) {
            // A cube can do without an omitted dimension, unless it is the main one.
            if (dimension != BorgMainDim(cube)) continue;
            return Outcome(MessageId::MainDimensionNeeded, CubyGetName(cube));
        }
        const Ref<Category> apex = index >= FirstCustomIndex ? ViewApex(view) : Ref<Category>();
        DimensionPlan& plan = dimensions_.emplace_back();
        plan.categories = &categories.of(dimension);
        plan.viewIndex = index;
        plan.root = apex ? apex : DimensionRoot(dimension);
        for (const Ref<UserClass> user : userClassesOf(cube)) plan.classes.emplace_back(user, dimension);
        // One word for each planned dimension, in the order of dimensions_. orderPeriods relies on
        // it when it takes a dimension's index as its cell word.
        ++layout_.cell;
        plan.rootOnly = isGroup_ && dimension != BorgMainDim(cube);
        // Set only for the dimension by which the cube's group is divided; elsewhere `member`
        // stays empty and ownPlaceOf skips its levels.
        const Ref<Cube> member = as<Cube>(cube);
        if (member && member->group && member->group->mainDimension == dimension)
            plan.member = {member->category, BorgDetailLevel(member->group), BorgSummaryLevel(member->group)};
    }
    if (dimensions_.empty()) {
        return Outcome(MessageId::CubeWithoutDimensions, CubyGetName(cube));
    }
    bool foldsPeriods = false;
    for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));) {
        const MeasureInclusion inclusion = SubsetMeasureInclude(scope, measure);
        if (inclusion == MeasureInclusion::No || MeasureIsFolder(measure)) continue;
        foldsPeriods |= MeasureTimeRollup(measure) > TimeRollup::Default;
        calculatesRows_ |= MeasureIsCalculated(measure) && MeasureTiming(measure) == Timing::BeforeRollup;
        addMeasure(measure, inclusion);
        if (measure->averageCompanion) addCompanion(measure);
    }
    for (DimensionPlan& dimension : dimensions_) {
        const Ref<Dimension> its = dimension.categories->dimension();
        // Hidden leaves would be periods of their own, in everybody's averages.
        const bool keepsPeriods = foldsPeriods && DimensionTime(its);
        // Without classes isClosed is false for every category, so hidden periods are folded;
        // foldsClosed remembers that there were some. Counted levels are left out for the same
        // reason.
        if (keepsPeriods) {
            dimension.foldsClosed = !dimension.classes.empty();
            dimension.classes.clear();
        }
        for (const MeasurePlan& plan : measures_)
            if (const Ref<Level> level = MeasureCategoryCountLevel(plan.measure);
                level && level->dimension == its && !keepsPeriods)
                dimension.counted.push_back(level);
    }
    // Needs the complete list: a weight may come after the measure that it weighs, and findWeights
    // computes indexes from addresses in measures_.
    for (MeasurePlan& plan : measures_) findWeights(plan);
    // Time words stand before all others.
    for (const bool time : {true, false})
        for (DimensionPlan& dimension : dimensions_) {
            // A custom view or group membership can put several categories into one cell. The
            // extra word keeps them apart, so that only true duplicates merge as such. A group
            // folds nothing here and gets no extra words.
            const bool summarizes = dimension.viewIndex >= FirstCustomIndex || dimension.member.category;
            if (isGroup_ || DimensionTime(dimension.categories->dimension()) != time) continue;
            if (!summarizes && !(time && foldsPeriods)) continue;
            // Read before the count goes up, so it is the index of the new word: after three cell
            // words the time word is 3 and the next own word 4.
            const auto word = static_cast<int>(layout_.words());
            time ? (dimension.time = word, ++layout_.time) : (dimension.own = word, ++layout_.own);
        }
    const Consolidate consolidate = as<Cube>(cube) ? cubeEffectiveConsolidate(as<Cube>(cube)) : CubyConsolidate(cube);
    // Records whose averages have an unknown weight can't be merged correctly, so each one remains
    // a cell.
    rules_.merges = consolidate != Consolidate::No && knowsWeights();
    return MessageId::None;
}

void CubePlan::addMeasure(Ref<Measure> measure, MeasureInclusion inclusion) {
    MeasurePlan plan{.measure = measure, .inclusion = inclusion};
    const Rollup rollup = MeasureRollup(measure);
    if (!MeasureIsCalculated(measure) && (MeasureIsRegular(measure) || counts(rollup))) {
        // Each slot taken from layout_.values goes with one rule pushed to rules_.measures, so
        // that a slot is also the index of its rule. Both must grow together, here and in
        // addCompanion.
        plan.slot = static_cast<int>(layout_.values++);
        const MergeWay rows = wayOf(rollup);
        const DuplicatesRollup ofDuplicates = MeasureDuplicateConsolidation(measure);
        // Duplicates that are made one are also counted as one.
        const bool countOnce = counts(rollup) && ofDuplicates > DuplicatesRollup::Default;
        MeasureRule rule{.ways = {countOnce ? MergeWay::Maximum : wayOf(ofDuplicates, rows), rows,
                                  wayOf(MeasureTimeRollup(measure), rows)},
                         .ignoreMissing = MeasureIgnoreMissingValue(measure)};
        // Int16 wraps from 32768 on, other whole numbers from 2147483648 on. Averaged measures are
        // not whole numbers and have no limit.
        if (hasWholeNumbers(measure) && !MeasureIsCategoryCount(measure))
            rule.limit = MeasureStoreType(measure) == MeasureStorage::Int16 ? 0x1p15 : 0x1p31;
        rules_.measures.push_back(rule);
        if (rollup == Rollup::Average && measure->weight) {
            // A value of its own for the sum of weights: the weighing measure may also have rows
            // in which the average is missing, and these must not count for it.
            plan.ownWeight = static_cast<int>(layout_.values++);
            rules_.measures.push_back(ruleOfWeight(measure));
        }
    }
    measures_.push_back(plan);
}

void CubePlan::addCompanion(Ref<Measure> average) {
    // The companion is an ordinary value of the record, but hidden, so findWeights and
    // orderPeriods don't treat it as a measure with rules of its own.
    measures_.push_back({.measure = average->averageCompanion,
                         .inclusion = MeasureInclusion::Indirect,
                         .slot = static_cast<int>(layout_.values++),
                         .hidden = true});
    rules_.measures.push_back(ruleOfWeight(average));
}

void CubePlan::findWeights(MeasurePlan& plan) {
    if (plan.slot < 0 || plan.hidden) return;
    const auto slotOf = [this](Ref<Measure> measure) {
        const auto found = std::ranges::find(measures_, measure, &MeasurePlan::measure);
        // -1 both for no measure and for one that this cube doesn't have or keeps no value of.
        return measure && found != measures_.end() ? found->slot : -1;
    };
    const Ref<Measure> measure = plan.measure, companion = measure->averageCompanion;
    // A companion takes precedence over the weight measure and also serves as the average's own
    // weight.
    plan.weight = slotOf(companion ? companion : measure->weight);
    if (companion) plan.ownWeight = plan.weight;
    std::array<int, MergeSteps>& weights = rules_.measures[static_cast<std::size_t>(plan.slot)].weights;
    const bool duplicatesLikeRows = MeasureDuplicateConsolidation(measure) <= DuplicatesRollup::Default;
    const bool periodsLikeRows = MeasureTimeRollup(measure) <= TimeRollup::Default;
    // In the order of MergeStep. Duplicates and periods with a rollup of their own may be weighed
    // by another measure; otherwise they use the weight of the rows.
    weights = {duplicatesLikeRows ? plan.ownWeight : slotOf(measure->duplicatesWeight), plan.ownWeight,
               periodsLikeRows ? plan.ownWeight : slotOf(measure->timeWeight)};
    if (companion || plan.ownWeight < 0) return;
    // The own weight merges duplicates as the weight measure does, which may be an average that
    // needs a weight in turn.
    rules_.measures[static_cast<std::size_t>(plan.ownWeight)].weights[0] = slotOf(measure->weight->duplicatesWeight);
    weighted_.push_back(static_cast<std::size_t>(&plan - measures_.data()));
    // If no query has columns for both the average and its weight, no row can bring them together.
    // The weight is then taken from the whole cell by weighCell.
    plan.weighedByCell = true;
    for (Ref<Query> query; (query = QueryNextQuery(query));)
        if (columnOf(measure, query) && columnOf(measure->weight, query)) plan.weighedByCell = false;
}

// ---- Averages with a measure as their weight

void CubePlan::weighCell(const RecordView& cell) const {
    for (const std::size_t i : weighted_) {
        const MeasurePlan& plan = measures_[i];
        if (!plan.weighedByCell || plan.weight < 0) continue;
        double &value = cell.value(plan.slot), &weight = cell.value(plan.ownWeight);
        // A missing average weighs nothing, and an average without a weight is dropped, so that
        // value and weight are either both there or both missing.
        weight = std::isnan(value) ? NoValue : cell.value(plan.weight);
        if (std::isnan(weight)) value = NoValue;
    }
}

// Whether the cell has the average's own weight as the value of the measure that weighs it.
bool CubePlan::isWeighed(const MeasurePlan& plan, const RecordView& cell) const {
    return plan.weight < 0 || std::isnan(cell.value(plan.slot)) ||
           cell.value(plan.ownWeight) == cell.value(plan.weight);
}

bool CubePlan::knowsWeights() const {
    // True as well if no average is weighed by a measure.
    return std::ranges::all_of(weighted_, [this](std::size_t i) { return measures_[i].weight >= 0; });
}

Outcome CubePlan::eachRow(std::byte* cell, const Row& row) const {
    const RecordView record(cell, layout_);
    // The usual case: the cell goes out as a single row, without copies.
    if (std::ranges::all_of(weighted_, [&](std::size_t i) { return isWeighed(measures_[i], record); }))
        return row(cell);
    // The cube weighs an average by the weight measure of the same row. So each average gets a row
    // with just its own weight, and the rest follows without averages. With a weight measure of 10
    // and an own weight of 7, the rows have 7 and 3, which still add up to 10.
    std::vector<std::byte> rest(cell, cell + layout_.size()), own(rest);
    const RecordView others(rest.data(), layout_), average(own.data(), layout_);
    for (std::size_t slot = 0; slot < layout_.values; ++slot) average.value(slot) = NoValue;
    for (const std::size_t i : weighted_) {
        const MeasurePlan& plan = measures_[i];
        if (plan.weight < 0 || std::isnan(record.value(plan.slot))) continue;
        // Rounded as the cube does it, so that both parts make the sum.
        const double unit = std::pow(10, storedDecimals(plan.measure->weight));
        const double weight = std::round(record.value(plan.ownWeight) * unit) / unit;
        average.value(plan.slot) = record.value(plan.slot);
        average.value(plan.weight) = weight;
        TRY(row(own.data()));
        average.value(plan.slot) = average.value(plan.weight) = others.value(plan.slot) = NoValue;
        // Measures calculated by row need the weight measure unchanged in the rest. A row of its
        // own takes the weight back instead: 7 - 7 + 10 is again 10.
        if (calculatesRows_) {
            average.value(plan.weight) = -weight;
            TRY(row(own.data()));
            average.value(plan.weight) = NoValue;
            continue;
        }
        double& left = others.value(plan.weight);
        // A missing weight counts as 0, so the rest gets -7 and the sum stays 0.
        left = (std::isnan(left) ? 0 : left) - weight;
    }
    return row(rest.data());
}

Outcome CubePlan::overflowed(Ref<Measure> measure, std::uint32_t times) const {
    const auto storage = static_cast<std::size_t>(MeasureStoreType(measure));
    return Outcome(MessageId::IntegerOverflows, std::int64_t{times}, MeasureGetName(measure), CubeGetOutputName(cube_),
                   language::listEntry(MessageId::ListMeasureStorage, storage - 1));
}

MergeRules CubePlan::rulesOfSums() const {
    MergeRules rules = rules_;
    rules.ofCells = true;
    for (MeasureRule& rule : rules.measures) {
        // With duplicates treated like rows, CellMerger needs no group for them: equal cells are
        // parts of a total, not repeated records.
        rule.ways[0] = rule.ways[1];
        rule.weights[0] = rule.weights[1];
        rule.limit = 0;  // a total may be larger than any value
    }
    return rules;
}

static bool isAveraged(Ref<Measure> measure) {
    return MeasureRollup(measure) == Rollup::Average || MeasureTimeRollup(measure) == TimeRollup::Average ||
           MeasureDuplicateConsolidation(measure) == DuplicatesRollup::Average;
}

bool hasWholeNumbers(Ref<Measure> measure) {
    // An average has fractions even if its measure is stored as an integer.
    return MeasureStoreType(measure) != MeasureStorage::Float64 && !isAveraged(measure);
}

unsigned storedDecimals(Ref<Measure> measure) {
    const unsigned shown = std::max(MeasureDecimals(measure), MeasureScale(measure));
    // The cube keeps value x weight in 64 bits, with the decimals of both.
    constexpr unsigned Guard = 3, GuardOfWeighed = 2, OfWeights = 3, Enough = 6;
    if (isAveraged(measure)) {
        const bool byFractions = measure->weight && !hasWholeNumbers(measure->weight);
        // Two shown decimals become 5, or 4 if the weight has fractions. Four become 6, where the
        // guard ends, and 8 remain 8.
        return std::max(shown, std::min(shown + (byFractions ? GuardOfWeighed : Guard), Enough));
    }
    const bool weighs = measure->weighs != 0 && MeasureStoreType(measure) == MeasureStorage::Float64;
    return weighs ? std::max(shown, OfWeights) : shown;
}

// Periods can only be brought into their order when all are known: the records have had their categories until now. Of
// several periods in a cell only the current one counts for measures that ask for it.
void CubePlan::orderPeriods(WorkSet& records) const {
    // Has to run once, before the records are sorted for merging: it overwrites category numbers
    // with places, which a second run would take for numbers. Without a time word there is nothing
    // to order.
    const auto time = std::ranges::find_if(dimensions_, [](const DimensionPlan& plan) { return plan.time >= 0; });
    if (time == dimensions_.end()) return;
    CategoryNumbers& categories = *time->categories;
    std::vector<std::uint32_t> places(categories.size());
    std::vector<bool> isCurrent(categories.size());
    const Ref<Category> current = DimensionCurrentPeriod(categories.dimension());
    std::uint32_t place = 0;
    const Ref<Category> root = DimensionRoot(categories.dimension());
    // The primary drill comes first and sets the order. The walk from the root then gives later
    // places to periods found only in other drills.
    for (const Ref<Category> top : {RootPrimaryDrill(root), root}) {
        TreeWalk walk(top);
        while (const Ref<Category> category = walk.next()) {
            const CategoryNumber number = categories.numberOf(category);
            if (number >= places.size() || places[number] != 0) continue;  // no record has it, or it was met before
            // Places begin at 1, so 0 means not met yet.
            places[number] = ++place;
            isCurrent[number] = current && CategoryIsDescendentOf(category, current);
        }
    }
    std::vector<int> ofCurrent;
    for (const MeasurePlan& plan : measures_)
        if (plan.slot >= 0 && !plan.hidden && MeasureTimeRollup(plan.measure) == TimeRollup::Current) {
            ofCurrent.push_back(plan.slot);
            // The weight goes with its value; otherwise periods that were blanked would still
            // weigh in the average.
            if (plan.ownWeight >= 0) ofCurrent.push_back(plan.ownWeight);
        }
    const auto word = static_cast<std::size_t>(time->time), cell = static_cast<std::size_t>(time - dimensions_.begin());
    records.change([&](const RecordView& record) {
        const CategoryNumber number = record.word(word);
        // Where the cell's category is the period itself, nothing was folded and the value stays,
        // current or not.
        if (record.word(cell) != number && !isCurrent[number])
            for (const int slot : ofCurrent) record.value(slot) = NoValue;
        record.word(word) = places[number];
    });
}

CategoryNumber CubePlan::findPlace(DimensionPlan& dimension, CategoryNumber number) {
    CategoryNumbers& categories = *dimension.categories;
    // A group keeps the row's own category.
    if (isGroup_) return number;
    const auto place = [&]() -> CategoryNumber {
        Ref<Category> category = categories[number];
        // Climbs until a category has a cell of its own, Written or Unseen. A row of a hidden day
        // in a written month gets the month; if all below the root go into their parents, it gets
        // the root. Drills are passed over, and a category that is out on the way drops the row.
        for (; category && category != dimension.root; category = CategoryMom(category)) {
            if (category->kind == CategoryKind::Drill) continue;
            const CubePlace found = dimension.placeOf(category);
            if (found == CubePlace::Out) return DroppedRow;
            if (found != CubePlace::WithParent) break;
        }
        return categories.numberOf(category ? category : dimension.root);
    }();
    // The result is kept by category number, with NoCategory for those not looked up yet.
    // Categories may have been added since the last call, so the list grows to the current count
    // at once.
    if (dimension.places.size() <= number) dimension.places.resize(std::max(categories.size(), number + 1), NoCategory);
    return dimension.places[number] = place;
}

}  // namespace engine
