// The modes in which the program makes media, or tells of them. Each does one thing with a definition and ends.
//
//     suitesetup -nogui -c             gathers the files that collect.msp names, and writes setup.msp
//     suitesetup -nogui -zip           packs them
#pragma once

#include "installer/run/options.h"
#include "installer/services/machine.h"

namespace installer {

Result<int> runTool(Machine& machine, const Options& options);

}  // namespace installer
