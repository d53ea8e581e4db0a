// How the rows of a large cube are divided, so that totals are read from few of them.
//
// A pass takes one dimension and heads in it, which together hold all of its rows. Each row goes to the partition of
// its head. A copy with the head in place of its category goes on to the next pass, where equal ones become one. What
// is left after the last pass is the partition of the whole cube.
#pragma once

#include "builder/engine/build/workset.h"

namespace engine {

class CubePlan;

struct PartitionPass {
    std::size_t dimension = 0;
    std::vector<CategoryNumber> heads;  // by number of the category
};

// The passes for the records of a cube: none when they are few enough for one partition. Partition numbers that the
// user gave decide; without any, `automatic` chooses.
std::vector<PartitionPass> planPartitions(CubePlan& plan, const WorkSet& records, bool automatic);

}  // namespace engine
