/*
 * Answers and changes how measures are allocated at a dimension, level or category. Each question
 * first turns the handle into a place that holds a category or a level, then picks the matching
 * one of two engine functions. Lists come from a walk over the measures that keeps those which a
 * yes-or-no question accepts. Writing compares with the present state first, changes just the
 * differences within one operation and reads the result back.
 */
#include "builder/modelaccess/allocation.h"

#include <algorithm>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/model/measure.h"
#include "builder/modelaccess/operation.h"

namespace modelaccess {
namespace {

using engine::as;
using engine::Category;
using engine::Level;
using engine::Measure;
using engine::Ref;

// A dimension allocates at its root.
struct Place {
    Ref<Category> category;
    Ref<Level> level;

    explicit Place(const LwObject& handle) {
        const Ref<engine::Object> object = Record::of(handle);
        const Ref<engine::Dimension> dimension = as<engine::Dimension>(object);
        category = dimension ? dimension->root : as<Category>(object);
        level = as<Level>(object);
        // After this at least one of the two is set, so ask needs no third branch.
        if (!category && !level) raise(MessageId::OperationNotAllowed);
    }
    // Both functions get the same further arguments, and their results need a common type, as one
    // conditional expression returns either.
    template <class OfCategory, class OfLevel, class... Rest>
    auto ask(OfCategory ofCategory, OfLevel ofLevel, Rest... rest) const {
        return category ? ofCategory(category, rest...) : ofLevel(level, rest...);
    }
};

std::vector<LwMeasure> measuresThat(const LwObject& place, bool (*fits)(const LwObject&, const LwMeasure&)) {
    std::vector<LwMeasure> measures;
    // The walk begins with an empty reference and ends when the engine hands one back.
    for (Ref<Measure> each; (each = engine::MeasureNextMeasure(each));)
        if (const LwMeasure measure = handleOf<LwMeasure>(each); fits(place, measure)) measures.push_back(measure);
    return measures;
}

}  // namespace

bool canAllocate(const LwObject& place) {
    return Place(place).ask(engine::CategoryCanAllocate, engine::LevelCanAllocate);
}
bool canAllocate(const LwObject& place, const LwMeasure& measure) {
    return Place(place).ask(engine::CategoryCanAllocateMeasure, engine::LevelCanAllocateMeasure,
                            recordOf<Measure>(measure));
}
bool canAllocateBy(const LwObject& place, const LwMeasure& measure) {
    const Place at(place);
    const Ref<Measure> record = recordOf<Measure>(measure);
    if (at.ask(engine::CategoryCanAllocateByMeasure, engine::LevelCanAllocateByMeasure, record)) return true;
    // One that is allocated from the root down has values at the level, too.
    return at.level && engine::CategoryAllocationType(at.level->dimension->root, record) != AllocationType::None;
}

Allocation allocation(const LwObject& place, const LwMeasure& measure) {
    const Place at(place);
    const Ref<Measure> record = recordOf<Measure>(measure);
    return {.measure = measure,
            .type = at.ask(engine::CategoryAllocationType, engine::LevelAllocationType, record),
            .by = handleOf<LwMeasure>(
                at.ask(engine::CategoryAllocationAlloMeasure, engine::LevelAllocationAlloMeasure, record))};
}

std::vector<Allocation> allocations(const LwObject& place) {
    std::vector<Allocation> found;
    // canAllocate is overloaded; the pointer type in measuresThat selects the version that takes a
    // measure.
    for (const LwMeasure& measure : measuresThat(place, canAllocate)) found.push_back(allocation(place, measure));
    return found;
}

std::vector<LwMeasure> allocationChoices(const LwObject& place, const LwMeasure& measure) {
    std::vector<LwMeasure> choices = measuresThat(place, canAllocateBy);
    // A measure isn't offered as the basis for its own proportions.
    std::erase(choices, measure);
    return choices;
}

std::string allocationText(const LwObject& place, const Allocation& allocation) {
    const Place at(place);
    const bool root = CategoryType(at.category) == CategoryKind::Root && !engine::CategoryParent(at.category);
    switch (allocation.type) {
        // What Default means depends on the place. The level is asked about first, because root
        // says something about categories only.
        case AllocationType::Default:
            return language::LoadStringT(at.level ? MessageId::AllocationNotAvailable
                                         : root   ? MessageId::AllocationConstantDefault
                                                  : MessageId::AllocationFromLevel);
        case AllocationType::None:
            return language::LoadStringT(MessageId::AllocationNone);
        case AllocationType::Constant:
            return language::LoadStringT(MessageId::AllocationConstant);
        case AllocationType::Allocate:
            return allocation.by.name();
        default:
            return {};
    }
}

void setAllocation(const LwObject& place, const Allocation& allocation) {
    setAllocations(place, {allocation});
}

void setAllocations(const LwObject& place, const std::vector<Allocation>& wanted) {
    const Place at(place);
    // The other measure counts with type Allocate alone. A wanted Constant that still carries a
    // measure in by equals a stored Constant without one, and isn't written again.
    const auto isSet = [&](const Allocation& each) {
        const Allocation now = allocation(place, each.measure);
        return now.type == each.type && (each.type != AllocationType::Allocate || now.by == each.by);
    };
    std::vector<Allocation> different;
    std::ranges::remove_copy_if(wanted, std::back_inserter(different), isSet);
    // With nothing to change, no operation begins.
    if (different.empty()) return;
    // Reads the written settings back at the end, and a single one that didn't take turns the
    // whole outcome into OperationNotAllowed. List a measure once, therefore: of two different new
    // settings for it only one can be found afterwards, and the other fails this check.
    const auto write = [&]() -> Outcome {
        for (const Allocation& each : different)
            TRY(at.ask(engine::CategorySetAllocation, engine::LevelSetAllocation, recordOf<Measure>(each.measure),
                       recordOrNone<Measure>(each.by), each.type));
        // The engine passes over what can't be allocated here.
        return std::ranges::all_of(different, isSet) ? MessageId::None : MessageId::OperationNotAllowed;
    };
    operate(write, Touches::Categories);
}

}  // namespace modelaccess
