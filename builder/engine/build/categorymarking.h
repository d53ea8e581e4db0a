// Which categories a build has used: before its first source none, afterwards those that rows named and all above them.
// Cubes take in what is in use.
#pragma once

#include "builder/engine/build/cubeplan.h"

namespace engine {

void forgetUse(Ref<Dimension> dimension);
// After all sources. Also lets the current period and the relative times follow the data.
Outcome markUse(CategoryNumbers& categories);
// Removes key orphanages that nothing hangs on any more.
Outcome removeEmptyOrphanages(Ref<Dimension> dimension);
// Warns of a category with very many children.
void reportManyChildren();

// Whether a cube has the category because of its data, or because the model wants it always.
bool isInUse(Ref<Category> category);

}  // namespace engine
