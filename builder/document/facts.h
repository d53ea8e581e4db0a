// What the commands on the whole model depend on, such as whether a cube can be updated. It is worked out once after a
// change, so that menus cost nothing.
#pragma once

#include "builder/modelaccess/error.h"
#include "builder/modelaccess/model.h"

namespace document {

using namespace modelaccess;

struct Facts {
    // Data sources
    bool source = false, localSource = false, serverSource = false;  // the last two: what reads them
    bool designable = false;                                         // one from which a model can be proposed
    bool checkableColumns = false;                                   // one whose columns can differ from the model's
    // Cubes
    bool cube = false, localCube = false;  // localCube: one that is made here
    bool updatableCube = false;            // made here before, and not switched off
    bool checkableCube = false;            // whose file should be there
    bool serverCube = false, updatableServerCube = false;
    bool partitionedByTime = false;
    // The rest
    bool dateDimension = false, category = false;
    bool currencyTable = false;
    bool server = false;     // a build server and a place on it are set
    bool directory = false;  // users come from the security directory
    bool classBrowser = false;
};

// A part that can't be read leaves its facts false; `failed` hears why.
Facts factsOf(const LwModel& model, const std::function<void(const LwError&)>& failed);

}  // namespace document
