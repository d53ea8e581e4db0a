// What lies behind a cell: reports and files that show its detail.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace cube {

struct DrillTarget {
    enum Type : std::uint16_t {
        QueryReport = 1,
        Report = 2,
        CubeFile = 3,
        Macro = 4,
        LinkedPartition = 6,
        OtherFile = 7,
        OtherReport = 8,
    };

    Type type = OtherFile;
    bool ofOneMeasure = false;  // else of the whole cube
    std::string file, description;
    std::vector<std::pair<std::string, std::string>> options;
};

// What to hand to a target, so that it shows the rows of one cell.
struct DrillLink {
    std::string file;
    std::string extra;   // stood behind the file, after a tab
    std::string filter;  // a context for reports and cubes (Cube::decodeContext), else conditions for a database
    std::string note;
};

}  // namespace cube
