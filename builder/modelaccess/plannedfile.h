// Where a cube will be written while its user still edits it.
#pragma once

#include "builder/modelaccess/edit.h"

namespace modelaccess {

// The whole path: of a group that isn't partitioned by time its members' folder.
std::string plannedFile(const Edit<LwCube>& cube);

}  // namespace modelaccess
