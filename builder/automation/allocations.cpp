/*
 * Builds the rows through which scripts ask whether a measure can be allocated to an object, read
 * how it is allocated, and change that. Each call of allocation() makes the rows afresh, for a
 * class to join with its own. Type and measure are both read from the result of
 * modelaccess::allocation, while writing goes through allocate.
 */
#include "builder/automation/allocations.h"

#include "builder/modelaccess/allocation.h"

namespace loomauto {
namespace {

void allocate(const LwObject& place, const LwMeasure& measure, AllocationType type, const Optional& by) {
    // The argument `by` is read for the type Allocate alone. With another type it is ignored and
    // the measure stands in for it, so scripts can leave it out there.
    const LwMeasure other =
        type == AllocationType::Allocate ? objectIn<LwMeasure>(by, "SetAllocation:AllocationMeasure") : measure;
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
