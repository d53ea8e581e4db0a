// makesuite PROGRAMS COLLECT.msp
//
// Writes the definition from which the media of the suite are made. PROGRAMS is the folder of the built programs.
#include <iostream>

#include "installer/definition/suite.h"
#include "installer/run/console.h"

int main(int count, char** arguments) {
    if (count != 3) {
        std::cerr << "makesuite PROGRAMS COLLECT.msp\n";
        return 1;
    }
    installer::Console console;
    installer::Machine machine(console);
    const auto full = [&](const std::string& path) { return machine.files.fullPath(path).value_or(path); };
    const auto definition = installer::makeSuite(
        machine, {.programs = full(arguments[1]), .examples = MIRVANE_EXAMPLES, .pictures = MIRVANE_PICTURES});
    if (!definition) {
        std::cerr << "makesuite: " << definition.error().text;
        return 1;
    }
    if (definition->write(machine, full(arguments[2]))) return 0;
    std::cerr << "makesuite: Can't write \"" << arguments[2] << "\".\n";
    return 1;
}
