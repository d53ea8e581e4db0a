/*
 * Parts an axis into tiles and works out how much room each one takes. tileAt() finds the bounds
 * of a tile, tileKey() turns its depth into the key under which the user's size is kept, and the
 * two size() methods look that key up and fall back on fixed sizes. HeaderTiles::kept() goes the
 * other way, from a dragged size to the number to be stored.
 */
#include "client/page/tiles.h"

#include <algorithm>

namespace page {

using grid::NoPosition;
using grid::Position;

namespace {

constexpr int TiledSize = 330, MemberSize = 60;        // where nobody set any
constexpr int RoundMembers = 170, AxisTitleSize = 70;  // what a header's tile needs besides its members
constexpr int LeastLegend = 300;
constexpr std::uint32_t InnermostKey = 0xFFFFFFFF;

bool isSummary(const grid::AxisView& view, Position index) {
    const grid::Axis::Home home = view.axis().home(view.position(index), 0);
    return home && view.axis().isSummary(home);
}
// The total of a group, of which the group itself is the heading.
bool isJoinedSummary(const grid::AxisView& view, Position index) {
    return view.joined(index, 0) && isSummary(view, index);
}

int around(bool hasAxisTitles) {
    return RoundMembers - (hasAxisTitles ? 0 : AxisTitleSize);
}

// The total of an axis with one level has no chart of its own.
int membersOf(const grid::AxisView& view, const Tile& tile) {
    // A tile that is nothing but the total still counts as one member.
    const bool endsInTotal = view.levels(tile.last) == 1 && isSummary(view, tile.last) && tile.count() > 1;
    return tile.count() - (endsInTotal ? 1 : 0);
}

}  // namespace

std::optional<Tile> tileAt(const grid::AxisView& view, Position index, Position from) {
    // Joined totals are stepped over first, so the tile may begin behind the index asked for.
    Tile tile{index, index};
    while (tile.first > 0 && tile.first < view.count() && isJoinedSummary(view, tile.first)) ++tile.first;
    if (tile.first >= view.count()) return std::nullopt;
    while (tile.first > 0 && view.starts(tile.first) == 0) --tile.first;
    // Cuts off the members before `from`, so a group partly out of sight gives a shorter tile.
    tile.first = std::max(tile.first, from);
    tile.last = tile.first;
    while (tile.last + 1 < view.count() && view.ends(tile.last) == 0 && !isJoinedSummary(view, tile.last)) ++tile.last;
    return tile.last < index ? std::nullopt : std::optional(tile);
}

std::uint32_t tileKey(const grid::AxisView& view, const Tile& tile) {
    const int levels = view.levels(tile.first);
    int own = 0;  // levels with headings of their own
    for (int level = 0; level < levels; ++level) own += view.joined(tile.first, level) ? 0 : 1;
    // With three levels, one of them joined, the key is 2; with none joined it is InnermostKey,
    // however many levels there are.
    return own >= levels ? InnermostKey : static_cast<std::uint32_t>(own);
}

int HeaderTiles::size(const grid::AxisView& view, const Tile& tile) const {
    const auto kept = extents.find(tileKey(view, tile));
    const bool isKept = kept != extents.end();
    if (isTiled) return isKept ? static_cast<int>(kept->second) : TiledSize;
    // Five members with nothing kept take 5 * 60 + 170 = 470, or 400 without axis titles.
    return membersOf(view, tile) * (isKept ? static_cast<int>(kept->second) : MemberSize) + around(hasAxisTitles);
}

int HeaderTiles::kept(const grid::AxisView& view, const Tile& tile, int size) const {
    if (isTiled) return std::max(size, 1);
    // The inverse of size(): 470 gives back 60 for five members. The division drops the rest, so
    // 474 gives 60 as well.
    return std::max((size - around(hasAxisTitles)) / std::max(membersOf(view, tile), 1), 1);
}

int LegendTiles::size(const grid::AxisView& view, const Tile& tile) const {
    int members = 0;
    for (Position index = tile.first; index <= tile.last; ++index)
        for (int level = std::max(view.starts(index), 0); level >= 0; --level)
            if (!view.joined(index, level)) members += memberSize(index, level);
    // Without a heading there is no legend, not even the least one.
    if (members == 0) return 0;
    const auto kept = extents.find(tileKey(view, tile));
    return std::max(members, kept != extents.end() ? static_cast<int>(kept->second) : LeastLegend);
}

}  // namespace page
