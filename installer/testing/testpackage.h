// A small package to install: EDITOR and VIEWER, which users see, and COMMON, which both require.
//
//     ScratchMachine scratch;
//     Definition definition = TestPackage{.registered = true}.write(scratch);       // with its media
//     Package& package = definition.package;
//     package.applyInstallType(InstallType::Default);
//     package.transfer(package.location, Transfer::Install);
//
// Below the location it has programs, help and a file that all share; beside them an ini file, a shortcut, and, for a
// registered package, settings. The wizard gets each common page.
#pragma once

#include <string>

#include "installer/model/definition.h"
#include "installer/testing/scratchmachine.h"

namespace installer {

struct TestPackage {
    bool registered = false;                   // needs rights to the machine's settings; a scratch machine has them
    bool packed = true;                        // into archives, as most media are
    std::string version = "7.5.2008.1";        // of COMMON and VIEWER
    std::string editorVersion = "7.5.2008.1";  // stands in its files, too

    // Into the setup folder. The location is "opt/test" of the scratch machine, which the macro APPPATH has, too.
    Definition write(ScratchMachine& scratch) const;
    // Without media.
    Definition definition(Machine& machine) const;
};

// As a new run of the installer, or of the removal: what the last one knew is forgotten.
Definition readAgain(ScratchMachine& scratch);

}  // namespace installer
