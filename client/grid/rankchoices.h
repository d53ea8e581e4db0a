// What a user can choose when he ranks an axis, and what a new ranking begins with.
#pragma once

#include <vector>

#include "client/grid/rankinfo.h"

namespace grid {

class Grid;

struct RankChoices {
    std::vector<Position> deciders;  // of the other axis; -1 for those that can't decide
    int most = 0;                    // ordinals: one for each position of the ranked axis
    bool canCut = false;             // to the top or bottom ones
    bool canOrder = false;
};
RankChoices rankChoices(const Grid& grid, AxisId ranked);

// The user's preferences for new rankings.
struct RankPreferences {
    enum class Shows : std::uint8_t { All, Top, Bottom };

    Shows shows = Shows::All;
    int count = 10;
    SortOrder order = SortOrder::None;
    bool highestGetsOne = true;
    bool repeats = true;
};
RankInfo newRanking(const RankPreferences& preferences, const RankChoices& choices);
// A count as it was typed in: whatever lies outside becomes the largest one.
int rankCount(int typed, const RankChoices& choices);

}  // namespace grid
