/*
 * Keeps what each subset has of the model: its dimensions, each with a chosen view, and its
 * measures, each with an inclusion. A measure entry lies in two lists, that of its subset and that
 * of its measure, and both must change together. Inclusions set one by one are later settled
 * against the needs of the whole model: a Needs object collects which measure uses which, then
 * sorts a subset's entries and marks excluded measures that included ones still need as Indirect.
 * That settling is put off through ChangeScope, or run directly for one subset or for all.
 */
#include "builder/engine/model/subset.h"

#include <algorithm>
#include <optional>
#include <unordered_map>

#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/calculation.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/model/measureedit.h"

namespace engine {
namespace {

// The other list that an entry lies in: through it the subsets of a measure are found without
// walking all subsets.
constexpr List subsetsWith{&Measure::inSubsets, &SubsetMeasure::ofMeasure};

// Both lists are found through the entry's own fields, so it must leave them before it is dropped.
void dropEntry(Ref<SubsetMeasure> entry) {
    subsetsWith.remove(entry->measure, entry);
    subsetMeasures.remove(entry->subset, entry);
    drop(entry);
}
// The dimension is read from the entry, so the change is noted before the entry goes.
void dropEntry(Ref<Subset> subset, Ref<SubsetDimension> entry) {
    noteChanged(entry->dimension);
    subsetDimensions.remove(subset, entry);
    drop(entry);
}

// What the measures of the model need of each other, whatever a subset makes of it.
class Needs {
  public:
    // Takes a snapshot: the place of each measure in the model's list, and a pair for each use of
    // one measure by another. It doesn't follow later changes, so make a new one after the model's
    // measures change.
    Needs() {
        for (Ref<Measure> measure : modelMeasures.of(root())) {
            // The right side of an assignment is evaluated first, so the size is taken before the
            // new key goes in: the first measure gets 0, the second 1.
            places_[measure.number] = places_.size();
            for (const Ref<Measure> needed : {measure->weight, measure->timeWeight, measure->duplicatesWeight,
                                              measure->allocateBy, measure->parent})
                add(measure, needed);
            anyOperand(measure->calculation, [this, measure](Ref<Object> operand) {
                add(measure, as<Measure>(operand));
                return false;
            });
        }
        // An allocated measure needs the one by which it is allocated. These pairs come from the
        // allocation blocks, not from the measures' own fields.
        recordstore::forEach<AllocationBlock>([this](Ref<AllocationBlock> block) {
            for (Ref<Allocation> allocation : allocationsOf.of(block))
                add(as<Measure>(UniqueObject(allocation->measure)), as<Measure>(UniqueObject(allocation->by)));
        });
    }

    // Puts the entries in the order of the model's measures.
    void order(Ref<Subset> subset) const {
        std::vector<Ref<SubsetMeasure>> entries;
        for (Ref<SubsetMeasure> entry : subsetMeasures.of(subset)) entries.push_back(entry);
        // Throws std::out_of_range for a measure that isn't in the model's list, so a measure's
        // entries must go before it leaves that list.
        const auto place = [this](Ref<SubsetMeasure> entry) { return places_.at(entry->measure.number); };
        if (std::ranges::is_sorted(entries, {}, place)) return;
        std::ranges::stable_sort(entries, {}, place);
        subsetMeasures.arrange(subset, entries);
    }

    // Repeats passes over the pairs until one moves nothing. Say A is included and needs B, B
    // needs C, and B and C are excluded. With the pairs in the order (B, C), (A, B), the first
    // pass skips B's need, since B is still excluded, and moves B; the second moves C. Both end as
    // Indirect.
    void include(Ref<Subset> subset) const {
        std::unordered_map<Number, Ref<SubsetMeasure>> excluded;
        // Entries that are Indirect from an earlier run start as excluded again, so one that
        // nothing included needs any longer falls back to No. Entries with Yes are left alone.
        for (Ref<SubsetMeasure> entry : subsetMeasures.of(subset))
            if (entry->inclusion != MeasureInclusion::Yes) excluded[entry->measure.number] = entry;
        std::unordered_map<Number, Ref<SubsetMeasure>> indirect;
        // The largest possible size can't equal the real one, so the first pass runs whenever
        // something is excluded.
        for (std::size_t before = ~std::size_t{0}; !excluded.empty() && before != excluded.size();) {
            before = excluded.size();
            // A user without an entry in the subset isn't among the excluded and so counts as
            // included.
            for (const auto& [user, needed] : edges_)
                if (!excluded.contains(user.number))
                    if (const auto found = excluded.extract(needed.number))
                        indirect.insert({found.key(), found.mapped()});
        }
        // Edits only entries whose inclusion differs, so a run that settles nothing new changes no
        // record.
        const auto set = [](Ref<SubsetMeasure> entry, MeasureInclusion inclusion) {
            if (entry->inclusion != inclusion) edit(entry).inclusion = inclusion;
        };
        for (const auto& [number, entry] : excluded) set(entry, MeasureInclusion::No);
        for (const auto& [number, entry] : indirect) set(entry, MeasureInclusion::Indirect);
    }

  private:
    // Callers pass unset fields and failed casts as they are: null on either side makes no pair,
    // nor does a measure that refers to itself.
    void add(Ref<Measure> measure, Ref<Measure> needed) {
        if (measure && needed && measure != needed) edges_.emplace_back(measure, needed);
    }

    std::unordered_map<Number, std::size_t> places_;
    std::vector<std::pair<Ref<Measure>, Ref<Measure>>> edges_;
};

}  // namespace

Ref<Subset> SubsetNextSubset(Ref<Subset> previous) {
    return nextIn(modelSubsets, root(), previous);
}
Ref<SubsetDimension> SubsetNextDimension(Ref<Subset> subset, Ref<SubsetDimension> previous) {
    return nextIn(subsetDimensions, subset, previous);
}
Ref<SubsetMeasure> SubsetNextMeasure(Ref<Subset> subset, Ref<SubsetMeasure> previous) {
    return nextIn(subsetMeasures, subset, previous);
}
Ref<Dimension> SubsetGetDimension(Ref<SubsetDimension> entry) {
    return fieldOf(entry, &SubsetDimension::dimension);
}
Ref<Measure> SubsetGetMeasure(Ref<SubsetMeasure> entry) {
    return fieldOf(entry, &SubsetMeasure::measure);
}

// The owner must not be null; the subset keeps its id, not a reference.
Ref<Subset> makeSubset(Ref<Object> owner) {
    const Ref<Subset> subset = make<Subset>();
    edit(subset).owner = owner->id;
    modelSubsets.addLast(root(), subset);
    return subset;
}
// The entries go first, while the subset whose lists hold them still exists.
void deleteSubset(Ref<Subset> subset) {
    if (!subset) return;
    SubsetDimensionDelete(subset);
    SubsetMeasureDelete(subset);
    modelSubsets.remove(root(), subset);
    drop(subset);
}

// ---- Dimensions

Ref<SubsetDimension> SubsetAddDimension(Ref<Subset> subset, Ref<Dimension> dimension) {
    // Doesn't look for an entry that is there already; callers check first, as SubsetSetView does.
    // The view starts as the dimension's first.
    const Ref<SubsetDimension> entry = make<SubsetDimension>();
    edit(entry).dimension = dimension;
    edit(entry).view = viewsOf.first(dimension);
    subsetDimensions.addLast(subset, entry);
    noteChanged(dimension);
    return entry;
}
Ref<SubsetDimension> SubsetFindDimension(Ref<Subset> subset, Ref<Dimension> dimension) {
    if (subset)
        for (Ref<SubsetDimension> entry : subsetDimensions.of(subset))
            if (entry->dimension == dimension) return entry;
    return {};
}
void SubsetRemoveDimension(Ref<Subset> subset, Ref<Dimension> dimension) {
    if (const Ref<SubsetDimension> entry = SubsetFindDimension(subset, dimension)) dropEntry(subset, entry);
}
// Ends because dropEntry takes the first entry out of the list each time.
void SubsetDimensionDelete(Ref<Subset> subset) {
    while (const Ref<SubsetDimension> entry = subsetDimensions.first(subset)) dropEntry(subset, entry);
}
Ref<View> SubsetView(Ref<Subset> subset, Ref<Dimension> dimension) {
    return fieldOf(SubsetFindDimension(subset, dimension), &SubsetDimension::view);
}
// The view must not be null, as it tells the dimension. A new entry has the dimension's first
// view; if that is the one wanted, the early return leaves the change that SubsetAddDimension
// noted.
void SubsetSetView(Ref<Subset> subset, Ref<View> view) {
    Ref<SubsetDimension> entry = SubsetFindDimension(subset, view->dimension);
    if (!entry) entry = SubsetAddDimension(subset, view->dimension);
    if (entry->view == view) return;
    edit(entry).view = view;
    repaint({VisualKind::DiagramList});
    noteChanged(view->dimension);
}

// ---- Measures

Ref<SubsetMeasure> SubsetAddMeasure(Ref<Subset> subset, Ref<Measure> measure) {
    const Ref<SubsetMeasure> entry = make<SubsetMeasure>();
    edit(entry).subset = subset;
    edit(entry).measure = measure;
    subsetMeasures.addLast(subset, entry);
    subsetsWith.addLast(measure, entry);
    return entry;
}
// Searches the measure's own list, which has its entries in the various subsets, rather than all
// measures of the subset.
Ref<SubsetMeasure> SubsetFindMeasure(Ref<Subset> subset, Ref<Measure> measure) {
    if (subset && measure)
        for (Ref<SubsetMeasure> entry : subsetsWith.of(measure))
            if (entry->subset == subset) return entry;
    return {};
}
void SubsetRemoveMeasure(Ref<Subset> subset, Ref<Measure> measure) {
    if (const Ref<SubsetMeasure> entry = SubsetFindMeasure(subset, measure)) dropEntry(entry);
}
void SubsetMeasureDelete(Ref<Subset> subset) {
    while (const Ref<SubsetMeasure> entry = subsetMeasures.first(subset)) {
        noteChanged(entry->measure);
        dropEntry(entry);
    }
}
void dropFromSubsets(Ref<Measure> measure) {
    while (const Ref<SubsetMeasure> entry = subsetsWith.first(measure)) dropEntry(entry);
}

// No entry means Yes: a subset has the whole of the measures except where an entry says otherwise.
MeasureInclusion SubsetMeasureInclude(Ref<Subset> subset, Ref<Measure> measure) {
    return fieldOf(SubsetFindMeasure(subset, measure), &SubsetMeasure::inclusion, MeasureInclusion::Yes);
}
void SubsetSetMeasureInclude(Ref<Subset> subset, Ref<Measure> measure, MeasureInclusion inclusion) {
    Ref<SubsetMeasure> entry = SubsetFindMeasure(subset, measure);
    // Yes is already what a missing entry stands for, so none is made. An existing entry is set to
    // Yes and stays.
    if (!entry && inclusion == MeasureInclusion::Yes) return;
    if (!entry) entry = SubsetAddMeasure(subset, measure);
    if (entry->inclusion == inclusion) return;
    edit(entry).inclusion = inclusion;
    noteChanged(measure);
}

void SubsetOrderMeasures(Ref<Subset> subset) {
    Needs().order(subset);
}
void SubsetSetReferencedMeasures(Ref<Subset> subset) {
    const Needs needs;
    needs.order(subset);
    needs.include(subset);
}
void SubsetSetSubsets() {
    // Made only when the first subset with measure entries turns up, and then shared: settling a
    // subset changes its entries, not the measure fields from which the needs were read.
    std::optional<Needs> needs;
    for (Ref<Subset> subset : modelSubsets.of(root())) {
        if (subsetMeasures.empty(subset)) continue;
        if (!needs) needs.emplace();
        needs->order(subset);
        needs->include(subset);
    }
}
// The work captures nothing and collects the needs when it runs, so it sees the measures as they
// are then, not as they were at this call.
void referencedMeasuresChanged() {
    ChangeScope::later(ReferencedMeasuresRank, "referenced measures", 0, [] {
        SubsetSetSubsets();
        return MessageId::None;
    });
}

}  // namespace engine
