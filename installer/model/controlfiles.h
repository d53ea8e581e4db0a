// Files that come out of archives and say what else is to be done; none of them stays.
//
//     filelist.orphan     files of older versions that aren't needed any more, one a line; "//" begins a comment
//     *.shortcut          an ini file with a section for each shortcut: 1, 2, 3...
//     *.dynatoc           a block for the list of the installed documentation
#pragma once

#include <string>
#include <vector>

#include "installer/model/package.h"

namespace installer {

// Deletes what a list names, as long as it lies below `folder`. What `backUp` can't keep stays. False: a file is left
// that should have gone.
bool removeOrphans(Package& package, const std::string& listFile, const std::string& folder,
                   const std::function<bool(const std::string&)>& backUp);
std::vector<ShortcutStep> readShortcuts(Package& package, const std::string& file);
// False when it can't be added. `undo` gets what takes it back; a block without an id stays.
bool addToContents(Package& package, const std::string& fragment, std::optional<SystemStep>& undo);

}  // namespace installer
