// How measures are spread over the categories below the level at which their data arrives.
#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/treeedit.h"

namespace engine {
namespace {

// Finds the entry by the measure's id. A null owner or measure has no entry, so callers may pass
// either on unchecked.
Ref<Allocation> entryOf(Ref<Object> owner, Ref<Measure> measure) {
    if (!owner || !measure) return {};
    if (const Ref<AllocationBlock> block = sideRecordOf<AllocationBlock>(owner->id))
        for (Ref<Allocation> allocation : allocationsOf.of(block))
            if (allocation->measure == measure->id) return allocation;
    return {};
}

// Expects an entry that entryOf found for this same owner, so the block is known to exist. Without
// an entry nothing happens, not even a change note.
void removeEntry(Ref<Object> owner, Ref<Allocation> allocation) {
    if (!allocation) return;
    const Ref<AllocationBlock> block = sideRecordOf<AllocationBlock>(owner->id);
    allocationsOf.remove(block, allocation);
    drop(allocation);
    // An owner keeps its block just as long as it has entries.
    if (!block->allocations) dropSideRecord<AllocationBlock>(owner->id);
    noteChanged(owner);
    repaintCategories();
}

AllocationType typeOf(Ref<Allocation> allocation) {
    return static_cast<AllocationType>(allocation->kind);
}
Ref<Measure> byMeasureOf(Ref<Allocation> allocation) {
    return as<Measure>(UniqueObject(allocation->by));
}

// What the caller asks for; `by` counts only for the type Allocate.
struct Wanted {
    Ref<Measure> measure, by;
    AllocationType type;
};

// `canAllocate` and `canAllocateBy` answer for the owner.
template <class CanAllocate, class CanAllocateBy>
Outcome setEntry(Ref<Object> owner, const Wanted& wanted, CanAllocate canAllocate, CanAllocateBy canAllocateBy) {
    const bool byMeasure = wanted.type == AllocationType::Allocate;
    if (byMeasure && !wanted.by) return fail(MessageId::AllocationMeasureNeeded);
    // While a model is read, the sources that decide may still be missing.
    if (!session().batchSpecifications && (!canAllocate(wanted.measure) || (byMeasure && !canAllocateBy(wanted.by)))) {
        // An allocation that the data doesn't permit is reported to the user but not treated as a
        // failure. The caller gets None, nothing is stored, and an entry that was there before
        // stays as it was.
        Message_PutMessage(MessageId::ObsoleteAllocationRemoved, owner);
        return MessageId::None;
    }
    return allOrNothing([&] {
        // An existing entry is reused, which keeps one entry for a measure in the block, as
        // entryOf expects when it returns the first match.
        Ref<Allocation> allocation = entryOf(owner, wanted.measure);
        if (!allocation) {
            allocation = make<Allocation>();
            allocationsOf.addLast(makeSideRecord<AllocationBlock>(owner->id), allocation);
        }
        Allocation& fields = edit(allocation);
        fields.object = owner->id;
        fields.measure = wanted.measure->id;
        fields.kind = static_cast<std::uint8_t>(wanted.type);
        // For types other than Allocate the id is cleared, so a measure left from an earlier
        // Allocate doesn't linger in a reused entry.
        fields.by = byMeasure ? wanted.by->id : 0;
        noteChanged(owner);
        repaintCategories();
        return MessageId::None;
    });
}

// Calculated measures and folders get no data of their own, so there is nothing to spread.
bool hasOwnValues(Ref<Measure> measure) {
    return measure && !measure->calculation && !measure->folder;
}

enum Hilite { Outside = 0, DataEnters = 2, BelowData = 4 };

bool anyMeasure(const std::function<bool(Ref<Measure>)>& test) {
    for (Ref<Measure> measure : modelMeasures.of(session().application))
        if (test(measure)) return true;
    return false;
}

}  // namespace

// Unlike removeEntry, notes no change and repaints nothing.
void removeAllocations(ObjectId object) {
    if (const Ref<AllocationBlock> block = sideRecordOf<AllocationBlock>(object)) {
        for (Ref<Allocation> allocation : allocationsOf.of(block)) {
            allocationsOf.remove(block, allocation);
            drop(allocation);
        }
        dropSideRecord<AllocationBlock>(object);
    }
}

// ---- Levels

int LevelDomainHilite(Ref<Level> level, Ref<Measure> measure) {
    // With levels Year, Quarter and Month from the top down and data arriving at Quarter, Year and
    // Quarter give DataEnters and Month gives BelowData. A level that can't be reached from
    // Quarter by following `next`, in either direction, is Outside.
    if (!level || !hasOwnValues(measure)) return Outside;
    const Ref<Level> leaf = MeasureLeafLevel(measure, level->dimension);
    // Searched downward from the level first, so the leaf itself counts as DataEnters and not as
    // BelowData.
    for (Ref<Level> at = level; at; at = at->next)
        if (at == leaf) return DataEnters;  // here or by the rollup from below
    for (Ref<Level> at = leaf; at; at = at->next)
        if (at == level) return BelowData;
    return leaf ? Outside : BelowData;  // without a level the data arrives at the root
}

// True just for the lowest level that still has data, provided a level follows it. When data
// arrives at Quarter, between Year and Month, Year fails because Quarter also has data, and Month
// fails because nothing follows it.
bool LevelCanAllocateMeasure(Ref<Level> level, Ref<Measure> measure) {
    return level && level->next && LevelDomainHilite(level, measure) == DataEnters &&
           LevelDomainHilite(level->next, measure) != DataEnters;
}

// The measure to allocate by must reach some level below this one, be it with its own data or by
// allocation. A calculated measure or a folder doesn't qualify, since LevelDomainHilite places it
// Outside.
bool LevelCanAllocateByMeasure(Ref<Level> level, Ref<Measure> measure) {
    if (!level) return false;
    for (Ref<Level> below = level->next; below; below = below->next)
        if (LevelDomainHilite(below, measure) != Outside) return true;
    return false;
}

bool LevelCanAllocate(Ref<Level> level) {
    return anyMeasure([level](Ref<Measure> measure) { return LevelCanAllocateMeasure(level, measure); });
}

// None means that there is no entry; a level has no further default to fall back on.
AllocationType LevelAllocationType(Ref<Level> level, Ref<Measure> measure) {
    const Ref<Allocation> allocation = entryOf(level, measure);
    return allocation ? typeOf(allocation) : AllocationType::None;
}

Ref<Measure> LevelAllocationAlloMeasure(Ref<Level> level, Ref<Measure> measure) {
    const Ref<Allocation> allocation = entryOf(level, measure);
    return allocation ? byMeasureOf(allocation) : Ref<Measure>();
}

Outcome LevelSetAllocation(Ref<Level> level, Ref<Measure> measure, Ref<Measure> by, AllocationType type) {
    // None is not stored as a type but expressed by the absence of an entry, and taking an entry
    // away needs no check.
    if (type == AllocationType::None) {
        removeEntry(level, entryOf(level, measure));
        return MessageId::None;
    }
    return setEntry(
        level, {measure, by, type}, [level](Ref<Measure> one) { return LevelCanAllocateMeasure(level, one); },
        [level](Ref<Measure> one) { return LevelCanAllocateByMeasure(level, one); });
}

// ---- Categories

namespace {

// The kind alone doesn't tell, because a category of kind Root can also have parents and sit
// further down.
bool isTop(Ref<Category> category) {
    return category->kind == CategoryKind::Root && !category->parents;
}

// The type in effect without an entry of the category's own. At the top, a measure that has no
// leaf level in the dimension, isn't calculated and isn't rolled up externally is Constant. Drills
// and lower roots follow the measure's allocateBy, other categories their level.
AllocationType defaultType(Ref<Category> category, Ref<Measure> measure) {
    if (isTop(category)) {
        const bool everywhere = MeasureLeafLevel(measure, category->dimension) || measure->calculation ||
                                measure->rollup == Rollup::External;
        return everywhere ? AllocationType::Default : AllocationType::Constant;
    }
    if (category->kind == CategoryKind::Drill || category->kind == CategoryKind::Root)
        return measure->allocateBy ? AllocationType::Allocate : AllocationType::Default;
    return LevelAllocationType(category->level, measure);
}

// Must choose its source by the same cases as defaultType, so that type and measure agree.
Ref<Measure> defaultByMeasure(Ref<Category> category, Ref<Measure> measure) {
    if (isTop(category)) return {};
    if (category->kind == CategoryKind::Drill || category->kind == CategoryKind::Root) return measure->allocateBy;
    return LevelAllocationAlloMeasure(category->level, measure);
}

}  // namespace

bool CategoryCanAllocateMeasure(Ref<Category> category, Ref<Measure> measure) {
    // Ordinary categories follow their level, while roots are judged by the drill below them.
    // Kinds other than Parent and Root can't allocate.
    if (!category || !hasOwnValues(measure)) return false;
    if (category->kind == CategoryKind::Parent) return LevelCanAllocateMeasure(category->level, measure);
    if (category->kind != CategoryKind::Root || measure->rollup == Rollup::External) return false;
    // The top root receives data in each case; a lower root does so only if data enters at its
    // level.
    const bool arrives = !category->parents || LevelDomainHilite(category->level, measure) == DataEnters;
    // The root allocates when the first level below it gets no data itself. A measure with no leaf
    // level in the dimension passes for the top root, since its levels are BelowData. One that
    // arrives at the second level doesn't, as the first level then has data by rollup.
    return arrives && LevelDomainHilite(DrillFirstLevel(RootPrimaryDrill(category)), measure) != DataEnters;
}

// Same cases as CategoryCanAllocateMeasure, but it is enough that the measure reaches some level
// of the primary drill, not just the first.
bool CategoryCanAllocateByMeasure(Ref<Category> category, Ref<Measure> measure) {
    if (!category || !measure) return false;
    if (category->kind == CategoryKind::Parent) return LevelCanAllocateByMeasure(category->level, measure);
    if (category->kind != CategoryKind::Root) return false;
    if (category->parents && LevelDomainHilite(category->level, measure) != DataEnters) return false;
    for (Ref<Level> level = DrillFirstLevel(RootPrimaryDrill(category)); level; level = level->next)
        if (LevelDomainHilite(level, measure) != Outside) return true;
    return false;
}

bool CategoryCanAllocate(Ref<Category> category) {
    // The test of the kind spares a walk through the measures of the model, which would be refused
    // one by one anyway.
    return category && (category->kind == CategoryKind::Parent || category->kind == CategoryKind::Root) &&
           anyMeasure([category](Ref<Measure> measure) { return CategoryCanAllocateMeasure(category, measure); });
}

AllocationType CategoryAllocationType(Ref<Category> category, Ref<Measure> measure) {
    if (!category || !measure) return AllocationType::Default;
    // The category's own entry outranks the defaults. The flag avoids looking up side records for
    // categories that have none.
    const Ref<Allocation> allocation = category->flags.hasSideData ? entryOf(category, measure) : Ref<Allocation>();
    if (allocation) return typeOf(allocation);
    // Below a primary parent, a category without an entry reports Default and leaves the type of
    // its level to LevelAllocationType.
    if (CategoryPrimaryParent(category) || measure->calculation) return AllocationType::Default;
    const Ref<Level> first = DrillFirstLevel(RootPrimaryDrill(category));
    // If data enters at the first level there is nothing to allocate from here, so the default is
    // not consulted.
    return first && LevelDomainHilite(first, measure) != DataEnters ? defaultType(category, measure)
                                                                    : AllocationType::Default;
}

Ref<Measure> CategoryAllocationAlloMeasure(Ref<Category> category, Ref<Measure> measure) {
    if (!category || !measure) return {};
    const Ref<Allocation> allocation = category->flags.hasSideData ? entryOf(category, measure) : Ref<Allocation>();
    // Without an entry, a category of a level gets the level's measure here, even where
    // CategoryAllocationType reports Default for it.
    return allocation ? byMeasureOf(allocation) : defaultByMeasure(category, measure);
}

Outcome CategorySetAllocation(Ref<Category> category, Ref<Measure> measure, Ref<Measure> by, AllocationType type) {
    // The default is Constant for a category without parents and Default for the others. Choosing
    // it removes the entry, so the category follows later changes of its surroundings again.
    const bool isDefault = type == (category->parents ? AllocationType::Default : AllocationType::Constant);
    if (isDefault && entryOf(category, measure)) {
        CategoryRemoveAllocation(category, measure);
        return MessageId::None;
    }
    // Storing the type already in effect would only pin it. Allocate goes on regardless, because
    // the measure to allocate by may differ while the type stays the same.
    if (type == CategoryAllocationType(category, measure) && type != AllocationType::Allocate) return MessageId::None;
    return setEntry(
        category, {measure, by, type},
        [category](Ref<Measure> one) { return CategoryCanAllocateMeasure(category, one); },
        [category](Ref<Measure> one) { return CategoryCanAllocateByMeasure(category, one); });
}

void CategoryRemoveAllocation(Ref<Category> category, Ref<Measure> measure) {
    removeEntry(category, entryOf(category, measure));
}

}  // namespace engine
