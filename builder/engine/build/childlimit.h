// A Dimvault keeps at most 65,535 categories right below another one. Who has more learns it while the sources are read
// if no cube can be made any more, and else before the cube gets its first row.
#pragma once

#include <deque>

#include "builder/engine/build/cubeplan.h"

namespace engine {

struct CubeWork;

inline constexpr std::size_t MostChildren = 65535;

Outcome tooManyChildren(Ref<Category> parent);

class ChildLimit {
  public:
    // Looks at the categories that rows have come for so far.
    Outcome check(std::deque<CubeWork>& cubes);

  private:
    std::size_t next_ = MostChildren + 1;  // so many categories of a dimension are worth the next look
};

}  // namespace engine
