// Every change of a report's axes. Each call first looks whether it can be done, and either does it whole or leaves all
// as it was. Calls are made inside a Change.
#pragma once

#include <vector>

#include "client/grid/terms.h"

namespace grid {

struct GridState;
struct AxisContent;

class Editor {
  public:
    explicit Editor(GridState& state) : state_(state) {}

    // ---- Drilling. The dimension line follows.
    bool canDrillDown(Place place, Path path = Path::Main) const;
    bool canDrillUp(Place place) const;
    std::vector<QmdsId> targets(Place place) const;  // the parents to choose from
    Outcome drillDown(Place place, Path path = Path::Main);
    Outcome drillUp(Place place, QmdsId target = 0);  // 0: the parent on the current path

  private:
    Outcome setOwner(Place place, QmdsId owner, Path path);

    GridState& state_;
};

}  // namespace grid
