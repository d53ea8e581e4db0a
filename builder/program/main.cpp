// The builder. A batch run happens here; for all else this process becomes `loomwright-windows`, which lies beside it.
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "builder/document/batchrun.h"
#include "platform/paths/paths.h"

namespace {

bool hasDisplay() {
    // A variable that is set but empty counts as missing. QT_QPA_PLATFORM is accepted too, since
    // Qt can be told to use a platform that needs no display server.
    for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY", "QT_QPA_PLATFORM"})
        if (const char* value = std::getenv(name); value && *value) return true;
    return false;
}

int openWindow(int count, char** arguments) {
    if (!hasDisplay()) {
        std::fprintf(stderr,
                     "loomwright: There is no display for the window. “loomwright -n MODEL” builds without one.\n");
        return 1;
    }
    const std::string program = platform::joinPath(platform::programDirectory(), "loomwright-windows");
    // execv() wants an array that ends with a null pointer. The arguments go on unchanged, so the
    // other program reads the same command line.
    std::vector<char*> passed(arguments, arguments + count);
    passed.push_back(nullptr);
    ::execv(program.c_str(), passed.data());
    // A successful execv() never returns, so getting here means that it failed and errno says why.
    std::fprintf(stderr, "loomwright: %s can't be started: %s\n", program.c_str(), std::strerror(errno));
    return 1;
}

}  // namespace

int main(int count, char** arguments) {
    try {
        const document::CommandLine line = document::CommandLine::read(count, arguments);
        if (!line.interactive) return document::runBatch(line);
        // This only warns: the window opens all the same, with the switches still among its
        // arguments.
        if (!line.signOns.empty() || !line.currentPeriod.empty())
            std::fprintf(stderr, "loomwright: The switches -k and -t only count without a window (-n).\n");
        return openWindow(count, arguments);
    } catch (const document::CommandLineError& error) {
        std::fprintf(stderr, "loomwright: %s\n", error.what());
        return 1;
    }
}
