// One build of cubes: from the rows of all sources to cube files.
#pragma once

#include "builder/engine/port/sourcepass.h"

namespace engine {

class CubeWriter;

class Build {
  public:
    // Null: all cubes of the model.
    explicit Build(Ref<CubeDefinition> cube) : only_(cube) {}

    MessageId run();

  private:
    MessageId planCubes();
    MessageId populate();
    MessageId markCategories();
    MessageId write(CubeWork& work);
    MessageId writeCells(CubeWork& work, CubeWriter& writer);

    Ref<CubeDefinition> only_;
    BuildState state_;
};

}  // namespace engine
