// The cubes that a build works on, each once, with the files that it has reserved for them. A group comes before its
// members. The list is empty while nobody builds.
#pragma once

#include <string>

#include "builder/engine/model/cube.h"

namespace engine {

void BuildListAdd(Ref<CubeDefinition> cube);  // of a group also the members
bool BuildListFind(Ref<CubeDefinition> cube);
void BuildListRemove(Ref<CubeDefinition> cube);
void BuildListFree();
// The first one, null in an empty list.
Ref<CubeDefinition> BuildListFirst();

std::string BuildListGetPath(Ref<CubeDefinition> cube);  // "" while none is reserved
void BuildListSetPath(Ref<CubeDefinition> cube, std::string path);

// Keeps everybody else from writing a cube's file. A file that is in use is asked about: the cube can then get its
// other name, or one made from it, but never that of another file. `force`: the file may not have another name.
Outcome ReserveCubeOutputFile(Ref<CubeDefinition> cube, bool force);
void ReleaseCubeOutputFile(Ref<CubeDefinition> cube);
Outcome BuildListReserveAll(bool force);
void BuildListReleaseAll();

// Whether a cube lies under the name that is reserved for it.
bool isWritten(Ref<CubeDefinition> cube);
// Whether somebody else has the file of a cube.
bool TestMDCInUse(Ref<CubeDefinition> cube);
// Whether there is a file to be written: for each cube, and for a group only when it is partitioned by time.
bool hasFile(Ref<CubeDefinition> cube);
// Whether new rows are added to the file that is there.
bool isUpdatedInPlace(Ref<CubeDefinition> cube);

}  // namespace engine
