// Folders and names of the files that the engine writes.
#pragma once

#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

#include "builder/engine/session/session.h"

namespace engine {

// Makes every missing folder of a path; 35870 names the one that can't be.
Outcome CreatePathOnly(std::string_view path);

struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using OpenFile = std::unique_ptr<std::FILE, CloseFile>;
// Opens a file for writing, with the folders above it.
Outcome openForWriting(const std::string& path, const char* mode, OpenFile& file);

// A folder of this process alone below `base`, made when it is missing.
Outcome processWorkFolder(std::string_view base, std::string& folder);

// Without the characters that no file name may have.
std::string cleanFileName(std::string_view name);

}  // namespace engine
