// Text files beside a cube that show what it is made of, for whoever looks for the reason of a figure. Off until
// somebody switches them on.
//
//     sales.L0.4-write  the sorted records of a pass that divides the cube, "3-write" of the last one: the numbers of
//                       their categories, then each value, with 1 behind it when it is missing
//     sales.s601        the categories: number, id, the one above it in the cube, depth, partition number of the user
#pragma once

#include "builder/engine/build/cubeplan.h"

namespace engine {

struct PartitionPass;

void TurnWorkFileDebugOn();
void turnWorkFileDebugOff();
bool isWorkFileDebugOn();

void traceCategories(CubePlan& plan);
// Reads all records of a sorted set. `divided`: null in the last pass.
void traceRecords(const CubePlan& plan, WorkSet& records, std::size_t pass, const PartitionPass* divided);

}  // namespace engine
