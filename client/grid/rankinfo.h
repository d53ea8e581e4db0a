// How the positions of one axis are ranked by the values of a member of the other.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "client/grid/terms.h"

namespace grid {

// Ordinals that stay as they are when the cube's values change, with what the dimension line and the layer showed when
// they were given. They hold only while both show it.
struct FixedRanks {
    std::map<std::vector<PoolNumber>, int> ordinals;  // by the position's members, the outermost first
    std::vector<PoolNumber> filter;                   // the category of each dimension
    PoolNumber layer = 0;
    bool operator==(const FixedRanks&) const = default;
};

struct RankInfo {
    bool top = true;                             // else the bottom, where a count is set
    SortOrder sortOrder = SortOrder::Ascending;  // of the ordinals, on an axis of one level
    int count = -1;                              // how many ordinals are given; -1: all
    bool highestGetsOne = true;
    bool repeats = true;   // whenever values change
    bool governs = false;  // the last ranking that was applied to its axis
    bool ofSummary = false;
    SortOrder orderBefore = SortOrder::None;
    std::string label = {};
    std::optional<FixedRanks> fixed = {};  // only of rankings that aren't repeated

    bool operator==(const RankInfo&) const = default;
};

}  // namespace grid
