// The installer, and, under the name "uninst", the removal. What needs no window happens here; for all else this
// process becomes `suitesetup-windows`, which lies beside it.
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <string_view>
#include <vector>

#include "installer/run/console.h"
#include "installer/run/setup.h"
#include "platform/paths/paths.h"

namespace {

bool hasDisplay() {
    for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY", "QT_QPA_PLATFORM"})
        if (const char* value = std::getenv(name); value && *value) return true;
    return false;
}

}  // namespace

int main(int count, char** arguments) {
    const std::span<char* const> line(arguments, count);
    const bool withoutWindows = std::ranges::count(line, std::string_view("-nogui")) > 0;
    if (!withoutWindows && hasDisplay()) {
        std::vector<char*> passed(line.begin(), line.end());
        passed.push_back(nullptr);
        ::execv(platform::joinPath(platform::programDirectory(), "suitesetup-windows").c_str(), passed.data());
        // Without its windows the installer still works.
    }
    installer::Console console;
    installer::Machine machine(console);
    return installer::runSetup(machine, line);
}
