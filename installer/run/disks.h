// Media on several disks. The first one has the program, which can't stay open there while others are put in; so it
// goes on as a copy of itself.
#pragma once

#include <string>

#include "installer/model/definition.h"

namespace installer {

// Lays the media out for disks of this size. The exit code.
Result<int> makeDisks(Definition& definition, const std::string& megabytes);

Result<int> startFromMedia(Machine& machine);
// Of a copy that has done its work.
void removeCopy(Machine& machine);

}  // namespace installer
