// Puts what an archive holds into a folder.
//
// Nothing outside the folder changes, whatever the archive says: each name is followed step by step from the folder on,
// and one with ".." or a link on its way is skipped. A file is written beside the one that it replaces.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "installer/services/archive/message.h"
#include "installer/services/archive/reader.h"

namespace installer::archive {

struct Extracting {
    std::string name = ".";  // of one entry, or "." for all
    std::string below{};     // only what this folder holds, without its own name
    bool restoresTimes = true, restoresModes = false;
    // Keeps the file that is about to be replaced. False: it can't, so nothing more is replaced.
    std::function<bool(const std::string& path)> backUp{};
};

struct Outcome {
    bool isWhole = true;                // nothing failed, and no name led outside
    std::vector<std::string> made;      // names below the folder
    std::vector<std::string> leftOver;  // what was asked for, but is neither made nor was there as a folder
};

Outcome extract(const std::string& archive, const std::string& folder, const Extracting& how, const Tell& tell);

}  // namespace installer::archive
