// The tiles of charts: the members of one outer group stand together in a tile, which is never parted. Headings of a
// chart and its legend walk an axis tile by tile, and give each the room that the user set for groups of its depth.
//
//     for (std::optional<Tile> tile = tileAt(view, 0); tile; tile = tileAt(view, tile->last + 1)) ...
#pragma once

#include <functional>
#include <optional>

#include "client/grid/axisview.h"
#include "client/page/tileextents.h"

namespace page {

struct Tile {
    grid::Position first = 0, last = 0;
    grid::Position count() const { return last - first + 1; }
    bool operator==(const Tile&) const = default;
};

// The one with a member; never from before `from`, the first one in sight. None behind the last.
std::optional<Tile> tileAt(const grid::AxisView& view, grid::Position index, grid::Position from = 0);

// By which the room of groups of this depth is kept.
std::uint32_t tileKey(const grid::AxisView& view, const Tile& tile);

// All in coordinates as stored: at 96 dots an inch.
struct HeaderTiles {
    const TileExtents::Extents& extents;
    bool isTiled = false;       // a chart for each member
    bool hasAxisTitles = true;  // which take room, too

    int size(const grid::AxisView& view, const Tile& tile) const;
    // What is kept when the tile has been dragged to a size.
    int kept(const grid::AxisView& view, const Tile& tile, int size) const;
};

struct LegendTiles {
    const TileExtents::Extents& extents;
    std::function<int(grid::Position, int level)> memberSize;

    int size(const grid::AxisView& view, const Tile& tile) const;
};

}  // namespace page
