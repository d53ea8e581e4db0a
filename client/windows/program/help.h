// The client's help: one document that lies beside the program, or where the administrator put the documentation. It
// opens in the browser. Beside it stand the online books, release notes and web pages that an installation may have.
#pragma once

#include <vector>

#include "desktop/commands/command.h"

namespace windows {

// The parts of it that menus lead to; all others are those of dialogs, by their own numbers.
enum HelpPage : int { HelpContents = 0, HelpRoadmap = 1632, HelpTour = 1585 };

// False: there is none here.
bool hasHelp();
void showHelp(int page);

// Entries for what is there.
std::vector<desktop::MenuEntry> bookEntries();
std::vector<desktop::MenuEntry> moreHelpEntries();
std::vector<desktop::MenuEntry> queryToolEntries();

}  // namespace windows
