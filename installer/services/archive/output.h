// Where a writer's bytes go.
#pragma once

#include <memory>
#include <string>

#include "installer/services/archive/writer.h"

namespace installer::archive {

// The end of a packed archive: two empty blocks, packed on their own.
const std::string& packedEnd();

Result<std::unique_ptr<Output>> newArchive(const std::string& path);
// Behind the last entry of an archive.
Result<std::unique_ptr<Output>> behindArchive(const std::string& path, bool packed);

}  // namespace installer::archive
