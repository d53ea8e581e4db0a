/*
 * Decides what a drop at a place of the map would change, and where its outline stands. dropFor()
 * sorts by the kind of thing dragged and the zone under the pointer; a level that moves goes
 * through moveOf(), which refuses moves without effect, and besideBox() turns the zone of a box
 * into a level, a side and a path. outlineOf() translates the result back into a rectangle.
 * Nothing is kept between calls, so contents, place and layout must belong to the same state of
 * the map.
 */
#include "builder/windows/views/map/mapdrop.h"

#include <algorithm>

namespace windows {
namespace {

constexpr int BarWidth = 3, Corner = 30, CornerHeight = 10;

// Whether `upper` stands right above `lower` already, on every path of either.
bool followsOn(const MapColumn& column, int upper, int lower) {
    // A path with neither level agrees. With paths {0, 1, 2} and {3, 1, 2}, 2 follows on 1, but 1
    // doesn't follow on 0, since the second path has 1 without 0.
    return std::ranges::all_of(column.paths, [&](const MapPath& path) {
        const auto at = std::ranges::find(path.levels, upper);
        const bool both = at != path.levels.end() && at + 1 != path.levels.end() && at[1] == lower;
        return both || (at == path.levels.end() && std::ranges::count(path.levels, lower) == 0);
    });
}

std::optional<MapDrop> besideBox(const MapPlace& place) {
    MapDrop drop{.column = place.column, .level = place.level};
    switch (place.zone) {
        case MapPlace::Inside:
            // Only a path without levels of its own has room there.
            if (place.level >= 0) return {};
            // The level goes above the one where this path joins the others, and on this path
            // alone.
            drop.level = place.next;
            drop.path = place.path;
            return drop;
        case MapPlace::TopLeft:
        case MapPlace::TopRight:
            drop.own = place.zone == MapPlace::TopLeft ? MapDrop::Path::First : MapDrop::Path::Last;
            return drop;
        case MapPlace::Left:
        case MapPlace::Right:
            // A path beside this box joins below it, at the next level. The lowest box has none,
            // so the path meets the box's own level.
            if (place.next >= 0) drop.level = place.next;
            drop.own = place.zone == MapPlace::Left ? MapDrop::Path::First : MapDrop::Path::Last;
            return drop;
        case MapPlace::Bottom:
            drop.behind = true;
            return drop;
        default:
            return drop;
    }
}

std::optional<MapDrop> moveOf(const MapContents& contents, const MapPlace& place, std::uint32_t id) {
    const MapColumn& column = contents.columns[place.column];
    const auto found = std::ranges::find(column.levels, id, &MapLevel::id);
    if (found == column.levels.end()) return {};  // of another dimension
    const int level = static_cast<int>(found - column.levels.begin());
    if (place.zone == MapPlace::Space) {
        // Space stands for the end of the first path, so a column with levels needs at least one
        // path. A level that is last there already stays where it is.
        const std::vector<int>& first = column.paths.front().levels;
        if (!first.empty() && first.back() == level) return {};
        return MapDrop{.column = place.column};
    }
    const auto drop = besideBox(place);
    // The second comparison refuses a level as its own neighbour: dropped at the side of the box
    // right above it, it would have to meet itself.
    if (!drop || level == place.level || level == drop->level) return {};
    // Only a move on all paths can turn out to change nothing. In a path {0, 1, 2}, 1 dropped at
    // the bottom of 0 is refused, but 2 dropped there is a change.
    if (drop->own == MapDrop::Path::Given && drop->path < 0) {
        const int upper = drop->behind ? drop->level : level, lower = drop->behind ? level : drop->level;
        if (followsOn(column, upper, lower)) return {};
    }
    return drop;
}

}  // namespace

std::optional<MapDrop> dropFor(const MapContents& contents, const MapPlace& place, const Dragged& dragged) {
    const int count = static_cast<int>(contents.columns.size());
    if (dragged.kind == Dragged::Offered) return MapDrop{.dimension = true, .column = count};
    if (place.zone == MapPlace::Outside) return {};
    if (place.zone == MapPlace::Heading || place.zone == MapPlace::BehindHeadings) {
        // Behind the headings there is no column, so the place is the one after the last.
        MapDrop drop{.dimension = true, .column = place.column < 0 ? count : place.column};
        if (dragged.kind == Dragged::Column &&
            std::ranges::count(contents.columns, dragged.name, &MapColumn::name) == 0)
            return drop;
        if (dragged.kind != Dragged::Dimension || place.zone != MapPlace::Heading) return {};
        const auto from = std::ranges::find(contents.columns, dragged.id, &MapColumn::id) - contents.columns.begin();
        if (from == place.column) return {};
        // One from the left lands behind the heading that it is dropped on, one from the right
        // before it. Of A, B and C, A dropped on C comes last, and C dropped on A comes first.
        drop.behind = from < place.column;
        return drop;
    }
    if (dragged.kind == Dragged::Dimension) return {};
    if (dragged.kind == Dragged::Level) return moveOf(contents, place, dragged.id);
    return place.zone == MapPlace::Space ? MapDrop{.column = place.column} : besideBox(place);
}

MapOutline outlineOf(const MapLayout& layout, const MapDrop& drop) {
    const auto bar = [](int x, int y, int width, int height) { return MapOutline{{x, y, width, height}, true}; };
    if (drop.dimension) {
        const bool last = drop.column == static_cast<int>(layout.columns.size());
        const int x = last          ? layout.width
                      : drop.behind ? layout.heading(drop.column).right() + 1
                                    : layout.columns[drop.column].left;
        // The bar is centred on the edge between two columns: for x = 120 it covers 118 to 120. At
        // the left end it would begin at -2, so it is moved to 0.
        return bar(std::max(0, x - BarWidth / 2 - 1), -layout.headings, BarWidth, layout.headings);
    }
    const MapLayout::Column& column = layout.columns[drop.column];
    if (drop.level < 0) return {{column.left, column.bottom, column.width - 1, layout.row}};
    // The level must have a box, which it has only if a path passes it. Levels that come from
    // placeAt() on the same layout do.
    const QRect beside = column.boxOf(drop.level)->place;
    if (drop.path >= 0) {
        const auto begin = std::ranges::find_if(
            column.boxes, [&](const MapBox& box) { return box.level < 0 && box.path == drop.path; });
        return {begin->place};
    }
    if (drop.own == MapDrop::Path::Given)
        return bar(beside.left(), (drop.behind ? beside.bottom() + 1 : beside.top()) - BarWidth / 2, beside.width(),
                   BarWidth);
    // The new path stands above the level that it meets.
    const int width = std::min(beside.width() / 5, layout.scaled(Corner));
    // The frame fills the room from the top of the map down to the level that is met. Where that
    // level is at the top itself there is no such room, and a bar in the corner stands for the
    // path.
    const int height = beside.top() > 0 ? beside.top() : layout.scaled(CornerHeight);
    const bool corner = beside.top() == 0;
    const int left = drop.own == MapDrop::Path::First ? column.left : column.left + column.width - 1 - width;
    return {{left, 0, width, height}, corner};
}

}  // namespace windows
