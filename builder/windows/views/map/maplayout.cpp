/*
 * Turns the contents of a map into rectangles, and points on it back into places and items.
 * layOut() sets one column after the other from left to right; a Column first builds its tree of
 * boxes from the paths, then finds depths and widths, and last divides the room. placeAt() goes
 * from a point to a box, and zoneAt() to the part of it that was hit. Spots and boxes are places
 * in vectors, so they hold only for the contents and layout that they were made from, while items
 * hold ids and outlast a new layout.
 */
#include "builder/windows/views/map/maplayout.h"

#include <algorithm>
#include <numeric>

namespace windows {
namespace {

// Told sizes, for lines of 17 pixels.
constexpr int RowGap = 8, HeadingGap = 6, LevelRoom = 26, HeadingRoom = 21, Corner = 30, Band = 10;
constexpr int Icon = 16 + 5;  // doesn't follow the font

// The boxes of one column. Paths join on their way down, so each box has one below it and any number above: a tree that
// stands on its lowest level.
class Column {
  public:
    // All paths must be in before anything is measured, since a later path can still put boxes
    // above those of an earlier one.
    Column(const MapColumn& column, const MapMeasures& measures) : column_(column), measures_(measures) {
        boxOf_.assign(column.levels.size(), -1);
        for (int path = 0; path < static_cast<int>(column.paths.size()); ++path) addPath(path);
        depths_.assign(boxes_.size(), 0);
        widths_.assign(boxes_.size(), 0);
        for (int box = 0; box < static_cast<int>(boxes_.size()); ++box) {
            depth(box);
            width(box);
            if (boxes_[box].below < 0) lowest_.push_back(box);
        }
    }

    // Can be called once only, as it moves the boxes out. A width that the user has chosen counts
    // even if it is less than what fits.
    MapLayout::Column layOut(int left, int row) {
        const int fitting = std::max(headingWidth(), sum(widths_, lowest_) + 1);
        const int chosen = measures_.columnWidth ? measures_.columnWidth(column_.id) : 0;
        MapLayout::Column layout{.left = left, .width = chosen ? chosen : fitting};
        // The boxes leave the last pixel of the column free, which is why the fitting width has
        // one more than their sum.
        share(lowest_, left, layout.width - 1);
        for (int box = 0; box < static_cast<int>(boxes_.size()); ++box) {
            MapBox& made = boxes_[box];
            // A box reaches down to the one below it, so a short path is stretched. With paths {0,
            // 1, 2} and {3, 2} and rows of 25 pixels, level 2 has depth 3, and the box of 3 goes
            // from 0 to 50, beside both 0 and 1.
            const int end = made.below < 0 ? depths_[box] : depths_[made.below] - 1;
            made.place.setTop((depths_[box] - 1) * row);
            // Has to follow setTop(), which leaves the bottom edge where it was and so changes the
            // height.
            made.place.setHeight((end - depths_[box] + 1) * row);
            layout.bottom = std::max(layout.bottom, end * row);
        }
        layout.boxes = std::move(boxes_);
        return layout;
    }

  private:
    // One that begins at a level of other paths gets a box of its own there, so that it can be seen and used.
    void addPath(int path) {
        const std::vector<int>& levels = column_.paths[path].levels;
        if (levels.empty()) return;
        int above = -1;
        // The box without a level is the top here, and the level below it is not.
        if (isShared(levels.front())) above = add({.path = path, .top = true});
        for (const int level : levels) {
            const bool met = boxOf_[level] >= 0;
            if (!met) boxOf_[level] = add({.level = level, .path = path, .top = above < 0});
            if (above >= 0) {
                boxes_[above].below = boxOf_[level];
                above_[boxOf_[level]].push_back(above);
            }
            // From here on the earlier path has made the boxes and their links. Going on would
            // enter the same boxes above each other twice and count their widths double.
            if (met) return;
            above = boxOf_[level];
        }
    }
    bool isShared(int level) const {
        // The path that is being added counts too, hence more than one.
        const auto passes = [level](const MapPath& path) { return std::ranges::count(path.levels, level) > 0; };
        return std::ranges::count_if(column_.paths, passes) > 1;
    }
    // Boxes refer to each other by number, as the vector may move them when it grows. above_ grows
    // along, so that both have the same places.
    int add(MapBox box) {
        boxes_.push_back(box);
        above_.emplace_back();
        return static_cast<int>(boxes_.size()) - 1;
    }

    // Below the longest way that leads there.
    int depth(int box) {
        // 0 means not yet known, as depths begin at 1. The recursion ends because no path leads
        // back up.
        if (!depths_[box]) {
            int deepest = 0;
            for (const int above : above_[box]) deepest = std::max(deepest, depth(above));
            depths_[box] = deepest + 1;
        }
        return depths_[box];
    }
    // With all that stands above it.
    int width(int box) {
        if (!widths_[box]) {
            // The widths above must be known before they are added up. A box of 80 under two of 60
            // and 70 becomes 130 wide.
            for (const int above : above_[box]) width(above);
            widths_[box] = std::max(ownWidth(boxes_[box]), sum(widths_, above_[box]));
        }
        return widths_[box];
    }
    int ownWidth(const MapBox& box) const {
        if (box.level < 0) return measures_.scaled(LevelRoom);
        const MapLevel& level = column_.levels[box.level];
        const auto font = level.italic ? MapMeasures::Text::Italic : MapMeasures::Text::Level;
        // The added letter leaves some room behind the text. Each mark that is shown adds one
        // icon: a level that is locked and has a tick gets 42 pixels more.
        return measures_.width(level.name + level.suffix + "W", font) + measures_.scaled(LevelRoom) +
               (level.locked + level.manual + (level.tick != MapTick::None)) * Icon;
    }
    int headingWidth() const {
        int widest = 0;
        const std::string text = column_.name + column_.suffix;
        // Each line is measured by itself, and the widest counts. As begin may equal the size, an
        // empty text still counts as one line.
        for (std::size_t begin = 0; begin <= text.size();) {
            const std::size_t end = std::min(text.find('\n', begin), text.size());
            widest =
                std::max(widest, measures_.width(text.substr(begin, end - begin) + "W", MapMeasures::Text::Heading));
            begin = end + 1;
        }
        return widest + measures_.scaled(HeadingRoom) +
               (column_.time + column_.locked + (column_.tick != MapTick::None)) * Icon;
    }
    static int sum(const std::vector<int>& widths, const std::vector<int>& boxes) {
        return std::accumulate(boxes.begin(), boxes.end(), 0, [&](int all, int box) { return all + widths[box]; });
    }

    // Boxes side by side get their parts of the room, and give them on upwards. No pixel is left over.
    void share(const std::vector<int>& boxes, int left, int room) {
        // Both edges are rounded from the running sum, so each box begins where the last one
        // ended: three equal boxes in 100 pixels get 33, 33 and 34. 64 bits keep the product from
        // overflowing.
        std::int64_t before = 0;
        const int whole = std::max(1, sum(widths_, boxes));
        for (const int box : boxes) {
            const int from = static_cast<int>(before * room / whole);
            before += widths_[box];
            const int to = static_cast<int>(before * room / whole);
            boxes_[box].place = QRect(left + from, 0, to - from, 0);
            share(above_[box], left + from, to - from);
        }
    }

    // Only references: the contents and measures must outlive this object.
    const MapColumn& column_;
    const MapMeasures& measures_;
    std::vector<MapBox> boxes_;
    // For each box, those that stand right on it.
    std::vector<std::vector<int>> above_;
    // boxOf_ goes by level, with -1 for one not met yet; depths_ and widths_ go by box; lowest_
    // lists the boxes with nothing below.
    std::vector<int> boxOf_, depths_, widths_, lowest_;
};

}  // namespace

// Null if no path passes the level. -1 would find the beginning of a path, so ask only for real
// levels.
const MapBox* MapLayout::Column::boxOf(int level) const {
    const auto found = std::ranges::find(boxes, level, &MapBox::level);
    return found == boxes.end() ? nullptr : &*found;
}

MapLayout layOut(const MapContents& contents, const MapMeasures& measures) {
    MapLayout layout{.line = measures.line, .row = measures.line + measures.scaled(RowGap)};
    std::ptrdiff_t lines = 1;
    for (const MapColumn& column : contents.columns) {
        layout.columns.push_back(Column(column, measures).layOut(layout.width, layout.row));
        layout.width += layout.columns.back().width;
        layout.height = std::max(layout.height, layout.columns.back().bottom);
        lines = std::max(lines, 1 + std::ranges::count(column.name + column.suffix, '\n'));
    }
    // All headings are as high as the one with the most lines: three lines of 17 pixels give 57.
    layout.headings = static_cast<int>(lines) * measures.line + measures.scaled(HeadingGap);
    return layout;
}

// ---- Places

static MapPlace::Zone zoneAt(const MapLayout& layout, const MapLayout::Column& column, const MapBox& box, QPoint at) {
    if (box.level < 0) return MapPlace::Inside;
    const QRect& place = box.place;
    // In a box 200 wide and 25 high, with lines of 17 pixels, the sides take 30 each. Of the
    // height, 0 to 9 is the top, 10 to 14 the inside and 15 to 24 the bottom.
    const int side = std::min(place.width() / 5, layout.scaled(Corner)), band = layout.scaled(Band);
    // Sides count only at the edges of the column, since a new path goes beside all others. At the
    // right, the pixel that the boxes leave free is allowed for.
    const bool atLeft = place.left() == column.left && at.x() < place.left() + side;
    const bool atRight = place.right() + 1 >= column.left + column.width - 1 && at.x() > place.right() - side;
    const bool atTop = at.y() < place.top() + band;
    // Corners come before sides, and sides before top and bottom, as these areas overlap. A box
    // that is alone on its path has corners but no sides.
    if (box.top && atTop && (atLeft || atRight)) return atLeft ? MapPlace::TopLeft : MapPlace::TopRight;
    if ((box.below >= 0 || !box.top) && (atLeft || atRight)) return atLeft ? MapPlace::Left : MapPlace::Right;
    if (atTop) return MapPlace::Top;
    return at.y() > place.bottom() - band ? MapPlace::Bottom : MapPlace::Inside;
}

MapPlace placeAt(const MapLayout& layout, QPoint where) {
    if (where.x() < 0 || where.y() < -layout.headings) return {};
    // The first column that begins beyond the point; the one before it holds the point. With
    // columns at 0, 120 and 300, x = 150 finds the third, and so the second is meant.
    const auto behind = std::ranges::upper_bound(layout.columns, where.x(), {}, &MapLayout::Column::left);
    const bool beside = where.x() >= layout.width;
    // Also catches a map without columns, whose width is 0, before a column is looked up.
    if (beside) return {.zone = where.y() < 0 ? MapPlace::BehindHeadings : MapPlace::Outside};
    MapPlace place{.zone = MapPlace::Heading, .column = static_cast<int>(behind - layout.columns.begin()) - 1};
    if (where.y() < 0) return place;
    place.zone = MapPlace::Space;
    const MapLayout::Column& column = layout.columns[place.column];
    const auto box = std::ranges::find_if(column.boxes, [&](const MapBox& box) { return box.place.contains(where); });
    if (box == column.boxes.end()) return place;
    place.zone = zoneAt(layout, column, *box, where);
    place.box = static_cast<int>(box - column.boxes.begin());
    place.level = box->level;
    place.path = box->path;
    // The box below always has a level, as beginnings of paths stand only at the top.
    if (box->below >= 0) place.next = column.boxes[box->below].level;
    return place;
}

MapSpot spotOf(const MapContents& contents, const MapLayout& layout, const MapItem& item) {
    const auto column = std::ranges::find(contents.columns, item.dimension, &MapColumn::id);
    if (!item || column == contents.columns.end()) return {};
    const int place = static_cast<int>(column - contents.columns.begin());
    if (item.isHeading()) return {place, -1};
    const std::vector<MapBox>& boxes = layout.columns[place].boxes;
    // Comparing through itemAt() keeps the two functions each other's reverse. An item that has
    // left the map gives an empty spot.
    for (int box = 0; box < static_cast<int>(boxes.size()); ++box)
        if (itemAt(contents, layout, {place, box}) == item) return {place, box};
    return {};
}

// The spot must fit this layout, as its places aren't checked. A level's item leaves the path at
// 0, so it is found again whichever path comes first.
MapItem itemAt(const MapContents& contents, const MapLayout& layout, MapSpot spot) {
    if (!spot) return {};
    const MapColumn& column = contents.columns[spot.column];
    MapItem item{.dimension = column.id};
    if (spot.box < 0) return item;
    const MapBox& box = layout.columns[spot.column].boxes[spot.box];
    if (box.level >= 0)
        item.level = column.levels[box.level].id;
    else
        item.path = column.paths[box.path].id;
    return item;
}

QRect rectOf(const MapLayout& layout, MapSpot spot) {
    if (!spot) return {};
    return spot.box < 0 ? layout.heading(spot.column) : layout.columns[spot.column].boxes[spot.box].place;
}

}  // namespace windows
