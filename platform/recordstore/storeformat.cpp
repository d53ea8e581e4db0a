/*
 * Compares a file's first 16 bytes with SQLite's header; a missing or empty file leaves the zeroed
 * buffer, which doesn't match.
 */
#include "platform/recordstore/storeformat.h"

#include <array>
#include <fstream>
#include <string_view>

namespace recordstore {

bool isStore(const std::string& path) {
    // The length is given so that the closing zero byte counts too.
    constexpr std::string_view Begin("SQLite format 3\0", 16);
    std::array<char, Begin.size()> found{};
    std::ifstream(path, std::ios::binary).read(found.data(), found.size());
    return std::string_view(found.data(), found.size()) == Begin;
}

}  // namespace recordstore
