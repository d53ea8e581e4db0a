/*
 * Sorts the command line into switches and files, in a single pass where order doesn't matter to
 * the switches. Unknown switches and empty arguments are passed over. The span must start after
 * the program's own path, which would otherwise count as a file.
 */
#include "client/windows/program/startoptions.h"

#include <string_view>

namespace windows {

StartOptions StartOptions::parse(std::span<char* const> arguments) {
    StartOptions options;
    for (const std::string_view argument : arguments) {
        if (argument == "-regserver" || argument == "-regserv")
            options.registers = true;
        else if (argument == "-unregserver" || argument == "-unregserv")
            options.unregisters = true;
        else if (argument == "-nologo")
            options.showsSplash = false;
        else if (argument == "-dde")
            options.handsOver = true, options.showsSplash = false;
        else if (argument == "-AutomatedTesting" || argument == "-AutomatedTestingLog")
            options.isTest = true;
        else if (!argument.starts_with('-') && !argument.empty())
            options.files.emplace_back(argument);
    }
    return options;
}

}  // namespace windows
