// The compound file of an archive report: the stream "Contents", and beside it a property set that tells what the
// report is about:
//
//     FFFE | 0 | system 0x20105 | 16 zeros | 1 section: its format, its place
//     size | 4 properties: number, place | 0: the names of 2 and 3 | 1: code page 65001 | 2: cube | 3: Explorer or not
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace report {

struct Summary {
    std::string cube;
    bool isExplorer = true;
    bool operator==(const Summary&) const = default;
};

std::string makeCompoundFile(std::span<const std::uint8_t> contents, const Summary& summary);

// Nothing when the file is damaged or has no such stream.
std::optional<std::vector<std::uint8_t>> readContents(std::string_view file);
std::optional<Summary> readSummary(std::string_view file);

}  // namespace report
