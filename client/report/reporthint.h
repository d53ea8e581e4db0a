// What a report tells its parts beside the hints of its grid.
#pragma once

#include <cstdint>

namespace report {

enum class ReportHint : std::int32_t {
    CubeReopened = -1,  // its ids are new: whoever kept some forgets them at once
};

}  // namespace report
