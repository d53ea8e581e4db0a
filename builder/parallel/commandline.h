// What the engine says when it starts the process:
//
//   loomda /r=5 /w=8 /l="de_DE.UTF-8" /hidewindow
//
// "/" may be "-", and letters may be of either case.
#pragma once

#include <optional>
#include <string>

namespace parallel {

struct CommandLine {
    int input = -1, output = -1;  // its ends of the pipes
    std::string locale;
    bool hidden = false;
};
// Nothing when there is a word that is no such switch.
std::optional<CommandLine> parseCommandLine(int count, char** words);

}  // namespace parallel
