// What the suite consists of: each file, the component that it belongs to, and what is done beside copying it. Who
// brings a new program, library or help file gives it a row in suite.cpp.
#pragma once

#include <string>

#include "installer/model/definition.h"

namespace installer {

struct BuildFolders {
    std::string programs;  // where a preset puts all that it builds
    std::string examples;  // of the source
    std::string pictures;
};

// Fails with a text that names the file which the build lacks.
Result<Definition> makeSuite(Machine& machine, const BuildFolders& build);

// Names are how the run finds records and what takes them back. The first one that is wrong.
Result<void> checkNames(const Definition& definition);

}  // namespace installer
