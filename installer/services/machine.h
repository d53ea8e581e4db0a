// The machine as this run of the installer sees it. Made in main(), given to all else by reference.
//
//     Console console;
//     Machine machine(console);
//     TRY(machine.files.copy(source, target));
#pragma once

#include "installer/services/archives.h"
#include "installer/services/files.h"
#include "installer/services/inifiles.h"
#include "installer/services/log.h"
#include "installer/services/macros.h"
#include "installer/services/programs.h"
#include "installer/services/runfacts.h"
#include "installer/services/settings.h"
#include "installer/services/texts.h"
#include "installer/services/userinterface.h"

namespace installer {

struct Machine {
    explicit Machine(UserInterface& user)
        : log(*this),
          texts(*this),
          macros(*this),
          files(*this),
          ini(*this),
          settings(*this),
          programs(*this),
          archives(*this),
          user(user) {}
    Machine(const Machine&) = delete;

    RunFacts run;
    Log log;
    Texts texts;
    Macros macros;
    Files files;
    IniFiles ini;
    Settings settings;
    Programs programs;
    Archives archives;
    UserInterface& user;
};

}  // namespace installer
