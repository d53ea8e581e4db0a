// Finds cubes, reports and pictures that aren't where their name says: they were moved, or come from another machine.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace support {

struct Located {
    std::string path;        // absolute
    bool elsewhere = false;  // not where it was expected
};

// Where to look for a file that is missing, in this order.
struct LocateOptions {
    std::vector<std::string> folders;
    bool currentFolder = false;
    // Asks the user for the file, if there is one to ask. Empty: he gives up.
    std::function<std::string(const std::string& missing)> ask;
};

std::optional<Located> locate(const std::string& path, const LocateOptions& options = {});

}  // namespace support
