// The version that a program or library carries: its section ".mirvane.version" holds four numbers of 16 bits, the
// lowest byte first. Whoever makes a package adds it:
//
//     printf '\7\0\5\0\330\7\1\0' >version && objcopy --add-section .mirvane.version=version quellmark
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace installer {

using ElfVersion = std::array<std::uint16_t, 4>;
std::optional<ElfVersion> elfVersion(const std::string& path);

}  // namespace installer
