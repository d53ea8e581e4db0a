// What a start of the program is asked to do. A switch begins with "-" and is a whole argument; each other argument is
// one file, blanks and all.
#pragma once

#include <span>
#include <string>
#include <vector>

namespace windows {

struct StartOptions {
    bool registers = false, unregisters = false;  // "-regserver", "-unregserver": menu entry and file types
    bool showsSplash = true;                      // not with "-nologo" or "-dde"
    bool handsOver = false;                       // "-dde": to the copy that runs already
    bool isTest = false;                          // "-AutomatedTesting": nothing is asked at the start
    std::vector<std::string> files;               // a report, a cube, or "/E=CUBE" and "/R=CUBE"

    static StartOptions parse(std::span<char* const> arguments);
};

}  // namespace windows
