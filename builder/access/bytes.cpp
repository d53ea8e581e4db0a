/*
 * Loads a whole file with a single read, after comparing its size with the limit, so that no
 * memory is taken for one too large.
 */
#include "builder/access/bytes.h"

#include <filesystem>
#include <fstream>

namespace tables {

bool readFile(const std::string& path, std::string& content, std::size_t longest) {
    std::error_code error;
    const auto size = std::filesystem::file_size(path, error);
    if (error || size > longest) return false;
    content.resize(size);
    std::ifstream file(path, std::ios::binary);
    return static_cast<bool>(file.read(content.data(), static_cast<std::streamsize>(size)));
}

}  // namespace tables
