/*
 * Tells which positions of the other axis can decide a ranking and whether the ranked axis can be
 * cut or ordered, then limits the user's preferences to that.
 */
#include "client/grid/rankchoices.h"

#include "client/grid/grid.h"
#include "client/grid/gridstate.h"
#include "client/grid/ordering.h"

namespace grid {

RankChoices rankChoices(const Grid& grid, AxisId ranked) {
    const Axis &axis = grid.axis(ranked), &other = grid.axis(crossing(ranked));
    RankChoices choices;
    for (Position position = 0; position < other.count(); ++position)
        choices.deciders.push_back(other.canRank(other.at(position, 0)) ? position : NoPosition);
    choices.most = axis.count();
    choices.canCut = !covers(grid.settings().shares, ranked);
    choices.canOrder = hasOneLevel(axis);
    return choices;
}

RankInfo newRanking(const RankPreferences& preferences, const RankChoices& choices) {
    using Shows = RankPreferences::Shows;
    RankInfo info;
    info.top = preferences.shows != Shows::Bottom;
    // Otherwise the count stays at -1, which gives ordinals to all. A preferred 10 on an axis of 6
    // positions becomes 6.
    if (preferences.shows != Shows::All && choices.canCut) info.count = std::min(preferences.count, choices.most);
    info.sortOrder = info.orderBefore = choices.canOrder ? preferences.order : SortOrder::None;
    info.highestGetsOne = preferences.highestGetsOne;
    info.repeats = preferences.repeats;
    return info;
}

int rankCount(int typed, const RankChoices& choices) {
    // With 40 positions, both 0 and 41 become 40.
    return typed < 1 || typed > choices.most ? choices.most : typed;
}

}  // namespace grid
