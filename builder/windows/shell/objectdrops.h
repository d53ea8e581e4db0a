// What is done with a model object that is dropped on another one in a tree: it takes the other's place in their list,
// or goes into it. Each kind of object answers for itself (ObjectKind::takes), by these rules unless it has its own.
#pragma once

#include "builder/modelaccess/model.h"

namespace windows {

using namespace modelaccess;

// Asked while the pointer moves. The model as the target means the end of its list of measures.
bool takesDrop(const LwObject& target, const LwObject& dragged);
// Changes the model; throws LwError when it is refused. What there is to be selected then.
LwObject carryOutDrop(const LwModel& model, const LwObject& target, const LwObject& dragged);

}  // namespace windows
