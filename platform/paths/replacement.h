// Several files that take the places of others at once. Since they can't be renamed at once, the new ones lie in a
// folder beside their main file, where a mark tells that all are whole:
//
//     sales.mdc  sales1.mdp  sales2.mdp     what is there
//     sales.mdc.new/                        what takes its place: files of the same names
//     sales.mdc.new/complete                the mark, while they move
//
// The main file moves last. Who finds others beside it than it names calls finishReplacement(), which moves what is
// left when a process or the machine stopped in between. Any number of processes may do so at a time.
#pragma once

#include <string>

#include "platform/result.h"

namespace platform {

// Where the new files of `main` are made.
std::string replacementFolder(const std::string& main);
// Moves them all. When it fails nothing has moved, unless isReplacing() says so.
Result<void> replaceFiles(const std::string& main);
bool isReplacing(const std::string& main);
// False: nothing was left to move, or it can't be moved.
bool finishReplacement(const std::string& main);

}  // namespace platform
