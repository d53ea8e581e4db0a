// How measures whose data ends at a higher level are spread over what lies below a dimension, level or category.
#pragma once

#include "builder/modelaccess/category.h"
#include "builder/modelaccess/measure.h"

namespace modelaccess {

struct Allocation {
    LwMeasure measure{};
    AllocationType type = AllocationType::Default;
    LwMeasure by{};  // with type Allocate: in the proportions of this measure
    friend bool operator==(const Allocation&, const Allocation&) = default;
};

// `place` is a dimension, level or category.
bool canAllocate(const LwObject& place);
bool canAllocate(const LwObject& place, const LwMeasure& measure);
bool canAllocateBy(const LwObject& place, const LwMeasure& measure);

Allocation allocation(const LwObject& place, const LwMeasure& measure);
std::vector<Allocation> allocations(const LwObject& place);  // of all measures that can be allocated there
std::vector<LwMeasure> allocationChoices(const LwObject& place, const LwMeasure& measure);  // what it can go by
std::string allocationText(const LwObject& place, const Allocation& allocation);            // "Constant"

// Writes only what differs.
void setAllocation(const LwObject& place, const Allocation& allocation);
void setAllocations(const LwObject& place, const std::vector<Allocation>& allocations);

}  // namespace modelaccess
