#include "builder/automation/allocations.h"

#include "builder/modelaccess/allocation.h"

namespace loomauto {
namespace {

void allocate(const LwObject& place, const LwMeasure& measure, AllocationType type, const Optional& by) {
    LwMeasure other = measure;
    if (type == AllocationType::Allocate) {
        const Object* given = by.as<Object>();
        const auto handle = given && *given ? sessionOf(*given).record(*given) : std::nullopt;
        if (handle) other = handle->as<LwMeasure>();
        if (!handle || !other) throw Trouble(Problem::UnexpectedObject, "SetAllocation:AllocationMeasure");
    }
    setAllocation(place, {.measure = measure, .type = type, .by = other});
}

}  // namespace

Members allocation() {
    const auto detail = [](const char* text) { return Details{.arguments = {text}}; };
    Members rows;
    join(rows, reads("CanAllocate", [](const LwObject& place) { return canAllocate(place); }));
    join(rows, calls(
                   "CanAllocateMeasure",
                   [](const LwObject& place, const LwMeasure& measure) { return canAllocate(place, measure); },
                   detail("CanAllocateByMeasure::Measure")));
    join(rows, calls("CanAllocateByMeasure", canAllocateBy, detail("CanAllocateByMeasure::Measure")));
    join(rows, calls(
                   "AllocationType",
                   [](const LwObject& place, const LwMeasure& measure) {
                       return modelaccess::allocation(place, measure).type;
                   },
                   detail("AllocationType:Measure")));
    join(rows,
         calls(
             "AllocationMeasure",
             [](const LwObject& place, const LwMeasure& measure) { return modelaccess::allocation(place, measure).by; },
             detail("AllocationMeasure::Measure")));
    join(rows, calls("SetAllocation", allocate, detail("SetAllocation:Measure")));
    return rows;
}

}  // namespace loomauto
