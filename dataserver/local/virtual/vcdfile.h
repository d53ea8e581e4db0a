// The definition file of a virtual cube (.vcd), which lies beside its control cube. It names the member cubes, and may
// add categories and links that no cube file holds. A line is a command:
//
//   cube "2024" ./sales2024.mdc
//   category 0 "BEST" "Best sellers" level=12 format="0.0" calc='"Chairs" + "Tables"'
//   children "BEST" rollup "CHAIRS" "TABLES"
//   // a remark
//
// Paths are relative to the file's folder. Children of a `norollup` line don't count into their parent. Members may
// stand for categories that the file adds, once a `children` line has put these into the time dimension.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "dataserver/local/errors.h"

namespace local {

struct VcdFile {
    static constexpr std::size_t LongestLine = 1024, LongestCalculation = 260;

    struct Cube {
        std::string category;  // by code, else by label
        std::string source;    // as openCube takes it
        std::string line;      // as it stands in the file, for messages
    };
    struct Category {
        std::uint32_t id = 0;  // 0: the next free one
        std::string code, name;
        std::uint32_t level = 0;
        std::optional<std::string> format, calculation;
        std::string line;
    };
    struct Children {
        std::string parent;
        bool rollup = true;
        std::vector<std::string> children;
        std::string line;
    };
    std::vector<Cube> cubes;
    std::vector<Category> categories;
    std::vector<Children> children;

    // `folder`: where the file lies.
    static Result<VcdFile> parse(std::string_view text, std::string_view folder);
    // Nothing when there is no such file.
    static Result<std::optional<VcdFile>> read(const std::string& path);

    // The path of a member as it stands in a definition, made fit to be opened.
    static std::string sourceOf(std::string_view path, std::string_view folder);
    // Every failure over a line: what is wrong, and the line.
    static tl::unexpected<DriverFailure> wrong(std::string_view what, std::string_view line);
};

}  // namespace local
