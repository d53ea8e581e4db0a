// Folders that an answer file names for a package, with the checks of the pages that ask for them.
#pragma once

#include <string>

#include "installer/model/package.h"

namespace installer {

// Each sets the macro `key`, and what the package itself keeps of it.
Result<void> takeLocation(Package& package, const DialogEntry& page, const std::string& key, const std::string& answer);
Result<void> takeSecondLocation(Package& package, const DialogEntry& page, const std::string& key,
                                const std::string& answer);
// `usual`: its name below the location, for an answer that leaves it open.
Result<void> takeFolder(Package& package, const std::string& key, const std::string& answer, std::string& folder,
                        const std::string& usual);

// Only what is replaced can be backed up.
bool mayBackUp(Package& package);
// What the installed package has noted; "" when it isn't there.
std::string shortcutFolder(Package& package);
std::string installedLanguage(const Package& package);
std::string productFile(const Package& package);

}  // namespace installer
