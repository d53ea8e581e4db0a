// What follows from a change, step by step: order, ranks, what is hidden, and where the current places are. A step runs
// only when something that it reads has changed.
#pragma once

namespace grid {

struct GridState;

// Throws what the cube throws, and when the user pressed Escape; whoever calls it then takes the change back. True:
// cells that were fetched before may be wrong.
bool refresh(GridState& state);

}  // namespace grid
