// What pointer and keys do in a chart, and what is dropped on it.
#include <algorithm>
#include <limits>

#include "client/charts/chartframe.h"
#include "client/grid/grid.h"
#include "client/page/crosstab/dropzones.h"
#include "client/page/page.h"

namespace charts {

using grid::AxisId;
using grid::NoPosition;
using grid::Position;
using page::Hit;
using page::Rect;

namespace {

// As stored: at 96 dots an inch.
constexpr int DragDistance = 10, MarkWidth = 3;
// How far a wheel turns for one column, before scaling; scrollBy saves up smaller turns.
constexpr int WheelForColumn = 60;
// Of what is no member: the titles and numbers of the scales, with the axis added.
constexpr int ScalePart = 1;

bool isScale(const Hit& hit) {
    return hit.what == Hit::What::Content && hit.part >= ScalePart;
}

}  // namespace

// ---- What lies where

Hit ChartFrame::hitOf(const Tile& tile, const Node& node) const {
    // The drawing asks from const code, while a hit carries a frame that can be changed, hence the
    // cast.
    Hit hit{.what = Hit::What::Content, .frame = const_cast<ChartFrame*>(this), .area = tile.scene.outline(node)};
    const auto at = [](const std::vector<Position>& positions, int index) {
        const auto place = static_cast<std::size_t>(index);
        // An index outside the tile gives NoPosition instead of reading past the end. name() then
        // leaves the hit as plain content.
        return index >= 0 && place < positions.size() ? positions[place] : NoPosition;
    };
    // A chart of one row has its row at index 0, whatever series the node has; in Correlation and
    // Scatter the series can't be looked up as a row.
    const Position row = at(tile.rows, kind_.isSingle ? 0 : node.series), column = at(tile.columns, node.group);
    const auto name = [&](AxisId axis, Position position, int level) {
        if (position == NoPosition) return;
        hit.what = Hit::What::Heading;
        hit.place = {axis, position, level};
        (axis == AxisId::Rows ? hit.row : hit.column) = position;
    };
    grid::Grid& report = page().report();
    switch (node.element) {
        case Element::Figure:
            // A slice or a point is its column; the whole chart is the row.
            if (kind_.shape == Shape::Slices || kind_.shape == Shape::Points) {
                name(AxisId::Columns, column, 0);
            } else if (row != NoPosition && column != NoPosition) {
                hit.what = Hit::What::Cell;
                hit.row = row;
                hit.column = column;
            }
            break;
        case Element::GroupLabel: {
            const grid::Axis& axis = report.axis(AxisId::Columns);
            // Only a node of level 0 is moved, and by one level at most, because the loop stops
            // once level is no longer 0. A node that already names an outer level is taken as it
            // is.
            int level = node.level;
            while (level == 0 && axis.joined(column, level)) ++level;  // the heading that has the name
            name(AxisId::Columns, column, level);
            break;
        }
        case Element::Line:
        case Element::SeriesLabel:
        case Element::RowTitle:
            name(AxisId::Rows, row, 0);
            break;
        case Element::ScaleTitle:
        case Element::Scale:
            // The first scale gets part 1 and the second part 2. isScale tells them from other
            // content by this, and a double-click takes the 1 off again to find the dimension.
            hit.part = ScalePart + std::max(node.series, 0);
            break;
        default:
            // Whatever has no place of its own, such as the empty plot, stands for the whole tile.
            hit.area = tile.place;
    }
    if (hit.what == Hit::What::Heading) hit.cursor = page::drillCursor(report, {hit.place});
    // A figure drills by both its row and its column, so the cursor is chosen for the two
    // together.
    if (hit.what == Hit::What::Cell)
        hit.cursor = page::drillCursor(report, {{AxisId::Rows, row, 0}, {AxisId::Columns, column, 0}});
    return hit;
}

// Where rows and columns are both selected, the figures that they have in common, as in a crosstab.
Marks ChartFrame::marks(const Tile& tile) const {
    const grid::Grid& report = page().report();
    const grid::Selection& selection = page().selection();
    Marks marks;
    const auto isSelected = [&](AxisId axis, Position position) {
        // One selected level is enough: selecting an outer heading marks each group below it.
        for (int level = 0; level < report.axis(axis).levels(position); ++level)
            if (selection.has(grid::Place{axis, position, level})) return true;
        return false;
    };
    // The lists stay empty while nothing on their axis is selected, which differs from a list full
    // of false. With both filled, each figure has a mark for its series and one for its group.
    if (selection.count(AxisId::Rows) > 0)
        for (const Position row : tile.rows) marks.series.push_back(isSelected(AxisId::Rows, row));
    if (selection.count(AxisId::Columns) > 0)
        for (const Position column : tile.columns) marks.groups.push_back(isSelected(AxisId::Columns, column));
    // Names of groups are marked only when no row narrows the selection down to single figures.
    for (std::size_t i = 0; i < marks.groups.size() && marks.series.empty(); ++i)
        if (marks.groups[i]) marks.labels.push_back({Element::GroupLabel, None, static_cast<int>(i)});

    const auto indexOf = [&](AxisId axis, const std::vector<Position>& positions) {
        // None where the current member isn't in this tile, as in most tiles of nested charts or
        // when it is out of sight.
        const auto found = std::ranges::find(positions, report.current(axis).position);
        return found == positions.end() ? None : static_cast<int>(found - positions.begin());
    };
    marks.currentSeries = indexOf(AxisId::Rows, tile.rows);
    marks.currentGroup = indexOf(AxisId::Columns, tile.columns);
    if (marks.currentGroup != None) marks.current.push_back({Element::GroupLabel, None, marks.currentGroup});
    return marks;
}

// The figure or the name that is current.
std::optional<Rect> ChartFrame::currentPlace() const {
    if (window_ == nullptr) return std::nullopt;
    for (const Tile& tile : window_->tiles) {
        const Marks marks = this->marks(tile);
        const Node figure{Element::Figure, kind_.isSingle ? 0 : marks.currentSeries, marks.currentGroup};
        const Node name = marks.currentGroup != None ? Node{Element::GroupLabel, None, marks.currentGroup}
                                                     : Node{kind_.isSingle ? Element::RowTitle : Element::SeriesLabel,
                                                            kind_.isSingle ? None : marks.currentSeries};
        // The figure is preferred; its name serves where the figure has no outline. The first tile
        // that has either one decides.
        for (const Node& node : {figure, name})
            if (const Rect place = tile.scene.outline(node); !place.isEmpty()) return place;
    }
    return std::nullopt;
}

// A figure bears the name of its column.
bool ChartFrame::editLabel(const std::string& typed) {
    if (window_ == nullptr) return false;
    const grid::Grid& report = page().report();
    const grid::Place column = report.current(AxisId::Columns), row = report.current(AxisId::Rows);
    // The column comes first, and the row is renamed only when no column is current.
    const grid::Place place = column.position != NoPosition ? column : row;
    if (place.position == NoPosition) return false;
    const grid::Axis& axis = report.axis(place.axis);
    // Goes outwards past joined headings to the one that bears the name, so that this one is
    // renamed and not an unnamed heading below it.
    int level = place.level;
    while (axis.joined(place.position, level)) ++level;
    const grid::MemberRef member{axis.id(), axis.at(place.position, level)};
    std::optional<Rect> where;
    for (const Tile& tile : window_->tiles) {
        const int group = marks(tile).currentGroup;
        const Node node =
            place.axis == AxisId::Columns ? Node{Element::GroupLabel, None, group} : Node{Element::RowTitle};
        // No stop at the first find, so the last tile that shows the name gets the field. Where
        // none does, the place of the current figure or name has to do.
        if (const Rect found = tile.scene.outline(node); !found.isEmpty()) where = found;
    }
    if (!where) where = currentPlace();
    if (!where) return false;
    // The chart may be gone by then.
    const auto rename = [&grid = page().report(), member](const std::string& label) {
        grid::Change change(grid, grid::UndoText::RenameLabel);
        if (grid.edit().rename(member, label) == grid::Outcome::Done) change.done();
    };
    // Typed text begins the new name; without it, the present label is offered for editing.
    const bool isBegun = !typed.empty();
    page().host().editLabel(*where, isBegun ? typed : axis.label(member.member), isBegun, rename);
    return true;
}

// Also where a name is cut or had no room.
std::string ChartFrame::tip(const Hit& hit) const {
    const grid::Grid& report = page().report();
    const auto label = [&](AxisId axis, Position position) { return report.axis(axis).fullLabel(position); };
    const auto valueAt = [&](Position row, Position column) {
        std::string text;
        // With two measures both values appear, parted by a comma, such as "12, 3".
        for (std::size_t i = 0; i < measures(); ++i)
            text += (i > 0 ? ", " : "") + data_.valueText(row, column, static_cast<int>(i));
        return text;
    };
    // For a value of 12 this gives "12  (North.Q1)", the row before the column.
    if (hit.what == Hit::What::Cell)
        return valueAt(hit.row, hit.column) + "  (" + label(AxisId::Rows, hit.row) + "." +
               label(AxisId::Columns, hit.column) + ")";
    if (hit.what == Hit::What::Heading) {
        const bool isColumn = hit.place.axis == AxisId::Columns;
        const std::string name =
            report.axis(hit.place.axis).label(report.axis(hit.place.axis).at(hit.place.position, hit.place.level));
        const Position row = data_.rows().position(data_.currentRow());
        // A column's name has one value only if one row is shown, so pies and the like put it
        // before the name, as in "12  (Q1)". Nested charts show several rows at once and give the
        // name alone.
        const bool hasValue = isColumn && kind_.isSingle && row != NoPosition && !isNested();
        return hasValue ? valueAt(row, hit.place.position) + "  (" + name + ")" : name;
    }
    return {};
}

// ---- Pointer

bool ChartFrame::pointer(const page::Pointer& pointer) {
    using Act = page::Pointer::Act;
    switch (pointer.act) {
        case Act::Press:
            // A press on a scale selects nothing, yet it counts as handled.
            if (!isScale(pointer.hit)) handling_.press(pointer);
            return true;
        case Act::Move: {
            // Taken before the move, which may change it: the answer tells whether a gesture was
            // already under way.
            const bool wasActive = handling_.isActive();
            // While selecting, a pointer beyond the plot scrolls by one column. pointAgain() has
            // the pointer looked at anew after that, so the selection can go on though the mouse
            // rests.
            if (handling_.isSelecting() && scrollNear(pointer.at, 0)) page().host().pointAgain();
            handling_.move(pointer, scale_(DragDistance));
            return wasActive;
        }
        case Act::Release:
            handling_.release(pointer);
            return true;
        case Act::Menu:
            handling_.menu(pointer);
            return true;
        case Act::DoubleClick: {
            // The first press of the double-click has already reached handling_, and what it began
            // must end before drilling.
            handling_.giveUp();
            if (!isScale(pointer.hit)) return handling_.drill(pointer.hit);
            const cube::DimensionLine& line = page().report().cube().line();
            // With two measures, the part of the hit counts on from the first measure's dimension.
            // With one, the active measure is the one shown, and the part adds nothing.
            const std::size_t first = measures() > 1 ? line.firstMeasurePlace() : line.activeMeasurePlace();
            page().host().openDimension(first + static_cast<std::size_t>(pointer.hit.part - ScalePart),
                                        pointer.hit.area);
            return true;
        }
    }
    return false;
}

// ---- Keys

namespace {

// Half the largest number, so adding it to an index can't overflow before step() clamps the sum.
constexpr Position ToTheEnd = std::numeric_limits<Position>::max() / 2;

struct Steps {
    AxisId axis;
    Position by;
};
// `page` is the number of groups in sight. Up and down walk along the rows, the other keys along
// the columns; any other key gives nothing and is left to the caller.
std::optional<Steps> stepsOf(const page::Key& key, Position page) {
    switch (key.key) {
        case Qt::Key_Left:
            return Steps{AxisId::Columns, -1};
        case Qt::Key_Right:
            return Steps{AxisId::Columns, 1};
        case Qt::Key_Up:
            return Steps{AxisId::Rows, -1};
        case Qt::Key_Down:
            return Steps{AxisId::Rows, 1};
        case Qt::Key_PageUp:
            return Steps{AxisId::Columns, -page};
        case Qt::Key_PageDown:
            return Steps{AxisId::Columns, page};
        case Qt::Key_Home:
            return Steps{AxisId::Columns, -ToTheEnd};
        case Qt::Key_End:
            return Steps{AxisId::Columns, ToTheEnd};
        default:
            return {};
    }
}

}  // namespace

// What isn't shown, such as totals, is passed over.
void ChartFrame::step(AxisId axis, Position by) {
    const grid::AxisView& view = axis == AxisId::Rows ? data_.rows() : data_.columns();
    // Also guards the clamp below, whose upper end would be -1, less than its lower one.
    if (view.count() == 0) return;
    const bool isShown = axis == AxisId::Rows && kind_.isSingle && !isNested();
    // A chart of one row starts from the row it shows, which data_ already gives as an index;
    // otherwise the current position is looked up in the view.
    const Position now = isShown ? data_.currentRow() : view.index(page().report().current(axis).position);
    // Something current that isn't shown leads to the first member, whichever way the key points.
    // With 10 members, a step of 8 from index 5 ends at 9.
    const Position next = now == NoPosition ? 0 : std::clamp(now + by, 0, view.count() - 1);
    page().report().setCurrent({axis, view.position(next), 0});
    // A figure is where both meet.
    const AxisId other = grid::crossing(axis);
    const grid::AxisView& across = other == AxisId::Rows ? data_.rows() : data_.columns();
    // If the other axis has its current member out of the view, it moves to the first one shown,
    // or there would be no figure to stand on.
    if (across.index(page().report().current(other).position) == NoPosition && across.count() > 0)
        page().report().setCurrent({other, across.position(0), 0});
}

bool ChartFrame::key(const page::Key& key) {
    // At least 1, so page keys still move in charts that don't scroll.
    const Position inSight = std::max(scrolling(page::Direction::Across).page, 1);
    if (const std::optional<Steps> steps = stepsOf(key, inSight)) {
        step(steps->axis, steps->by);
        // Must be set before the new layout, which brings the column into sight when it finds the
        // flag.
        mustShow_ = true;
        page().layOutAgain();
        handling_.follow(key);
        return true;
    }
    if (key.key == Qt::Key_Escape && handling_.isActive()) return handling_.giveUp(), true;
    return handling_.keyInPlace(key);
}

// ---- Scrolling: by whole columns, or by whole charts of nested ones

page::Scrolling ChartFrame::scrolling(page::Direction direction) const {
    const bool isDown = direction == page::Direction::Down;
    if (isNested())
        return {.place = isDown ? nestedScroll_.rows : nestedScroll_.columns,
                .most = isDown ? nestedScroll_.mostRows : nestedScroll_.mostColumns,
                .page = 1};
    if (isDown || !data_.scrolls()) return {};
    const ChartRange range = data_.inSight(false);
    // A total that stays in sight is no place to scroll to. With 20 columns, the last a kept
    // total, and 8 in the range, 19 remain and the furthest start is 11, which shows 11 to 18
    // beside the total.
    const Position behind = data_.columns().count() - (range.hasTotal ? 1 : 0);
    return {.place = range.columns.first, .most = behind - range.columns.count(), .page = range.columns.count()};
}

void ChartFrame::scrollTo(page::Direction direction, std::int64_t place) {
    // Clamped against the present limits, so callers may pass places beyond either end. Only the
    // place is stored here; a plain chart ignores the direction down.
    const auto wanted = static_cast<int>(std::clamp<std::int64_t>(place, 0, scrolling(direction).most));
    if (isNested())
        (direction == page::Direction::Down ? nestedScroll_.rows : nestedScroll_.columns) = wanted;
    else if (direction == page::Direction::Across)
        settings_.scrolling.first = wanted;
}

// A wheel that turns down goes on to the right, as there is nothing below.
void ChartFrame::scrollBy(page::Direction direction, int distance) {
    if (!isNested()) direction = page::Direction::Across;
    // Turns add up over calls. At a width of 60, two of 40 make 80: one column, with 20 kept for
    // next time. Division and remainder both round towards zero, so turning back works the same
    // way.
    turned_ += distance;
    const int width = std::max(1, scale_(WheelForColumn)), columns = turned_ / width;
    turned_ %= width;
    if (columns != 0) scrollTo(direction, scrolling(direction).place + columns);
}

void ChartFrame::bringIntoSight() {
    // Called before picture() updates the data, so it has to do so itself, or it would look for
    // the column in old views.
    data_.update(settings_, isNested());
    if (!data_.scrolls()) return;
    const ChartRange range = data_.inSight(false);
    const Position column = data_.columns().index(page().report().current(AxisId::Columns).position);
    // Nothing moves if the column is gone, in the range, or the total that is in sight anyway.
    if (column == NoPosition || range.columns.has(column) || (range.hasTotal && column == data_.columns().count() - 1))
        return;
    // Scrolls no further than needed. With 3 to 10 in sight, column 1 becomes the first; column 12
    // gives 3 + 12 - 10 = 5, so it stands last in 5 to 12.
    settings_.scrolling.first =
        column < range.columns.first ? column : range.columns.first + column - range.columns.last;
}

bool ChartFrame::scrollNear(page::Point point, int close) {
    const page::Scrolling across = scrolling(page::Direction::Across);
    if (window_ == nullptr || across.most == 0) return false;
    const Rect& plot = window_->tiles.front().scene.plot();
    // A `close` of 0 means outside the plot, a larger one also a strip within its edges. At either
    // end of the scrolling that side no longer counts, which stops the repetition.
    const bool back = point.x < plot.left + close && across.place > 0;
    const bool forth = point.x >= plot.right - close && across.place < across.most;
    if (!back && !forth) return false;
    scrollTo(page::Direction::Across, across.place + (back ? -1 : 1));
    page().layOutAgain();
    return true;
}

// ---- Drops

// On a figure or line they go to its row, on names and beside figures to the column. An empty chart begins with them.
std::vector<page::DropOffer> ChartFrame::offersOn(const Tile& tile, const Node& node,
                                                  const page::Dragged& dragged) const {
    // Judged by what the tile shows, so it also holds where the report has members but none of
    // them are in sight.
    const bool isEmpty = tile.rows.empty() || tile.columns.empty();
    const Hit hit = hitOf(tile, node);
    page::DropTarget target{.area = hit.area, .level = tile.place, .mode = page().report().mode()};
    grid::Place place = hit.place;
    if (isEmpty) {
        const bool lacksRows = page().report().axis(AxisId::Rows).count() == 0;
        // Rows are asked for first, then columns. The position is the number of members there, one
        // behind the last: 0 on an empty axis.
        place = {lacksRows ? AxisId::Rows : AxisId::Columns, NoPosition, 0};
        place.position = page().report().axis(place.axis).count();
        target.area = tile.place;
        target.isWhole = true;
    } else if (hit.what == Hit::What::Cell) {
        // A figure has both a row and a column; the row is taken, as columns can be reached by
        // their names.
        place = {AxisId::Rows, hit.row, 0};
    } else if (hit.what != Hit::What::Heading) {
        // Scales take nothing.
        return {};
    }
    target.axis = place.axis;
    target.allowed = page().allowed(place, dragged);
    if (node.element == Element::GroupLabel)
        target.level = {tile.scene.plot().left, hit.area.top, tile.scene.plot().right, hit.area.bottom};
    std::vector<page::DropOffer> offers;
    // The order matters: drop() falls back on the first of these that is allowed.
    for (const grid::Insert how : {grid::Insert::Before, grid::Insert::Replace, grid::Insert::After,
                                   grid::Insert::OutsideAll, grid::Insert::InsideAll})
        if (target.allowed.has(how))
            offers.push_back({place, how, page::markOf(target, how, scale_(MarkWidth)),
                              [&page = page(), place, how, dragged] { return page.insert(place, how, dragged); }});
    return offers;
}

page::DropOffer ChartFrame::drop(page::Point point, const page::Dragged& dragged) {
    if (window_ == nullptr) return {};
    for (const Tile& tile : window_->tiles) {
        // The first tile under the point decides alone, even if it has nothing to offer.
        if (!tile.place.has(point)) continue;
        Node node = tile.scene.at(point);
        // Above the names, too, each group has its place.
        if (node.element == Element::Plot)
            for (int group = 0; group < static_cast<int>(tile.columns.size()); ++group) {
                const Rect name = tile.scene.outline({Element::GroupLabel, None, group});
                // Only the horizontal place is compared, so the whole height of the plot above a
                // name belongs to its group.
                if (point.x >= name.left && point.x < name.right) node = {Element::GroupLabel, None, group};
            }
        const std::vector<page::DropOffer> offers = offersOn(tile, node, dragged);
        if (offers.empty()) return {};
        // The first and last quarter mean before and after it, if that can be.
        const Rect area = hitOf(tile, node).area;
        const bool isAcross = offers.front().place.axis == AxisId::Columns;
        // Columns are divided from left to right, rows from top to bottom. The size is at least 1,
        // as it is divided by.
        const int begin = isAcross ? area.left : area.top, size = std::max(isAcross ? area.width() : area.height(), 1);
        // For a name from 100 to 180, x = 115 gives 4 * 15 / 80 = 0, before; 140 gives 2, replace;
        // 165 gives 3, after. Clamped, because the point may lie outside the area.
        const int quarter = std::clamp(4 * ((isAcross ? point.x : point.y) - begin) / size, 0, 3);
        const grid::Insert wanted = quarter == 0   ? grid::Insert::Before
                                    : quarter == 3 ? grid::Insert::After
                                                   : grid::Insert::Replace;
        const auto found = std::ranges::find(offers, wanted, &page::DropOffer::how);
        return found != offers.end() ? *found : offers.front();
    }
    return {};
}

std::vector<page::DropOffer> ChartFrame::offers(const page::Dragged& dragged) {
    std::vector<page::DropOffer> all;
    if (window_ == nullptr) return all;
    const auto add = [&](const Tile& tile, const Node& node) {
        for (page::DropOffer& each : offersOn(tile, node, dragged)) all.push_back(std::move(each));
    };
    for (const Tile& tile : window_->tiles) {
        // Needed because the loops below find no groups or no series in an empty tile.
        if (tile.rows.empty() || tile.columns.empty()) add(tile, {Element::Plot});
        for (int group = 0; group < static_cast<int>(tile.columns.size()); ++group)
            add(tile,
                {kind_.shape == Shape::Slices || kind_.shape == Shape::Points ? Element::Figure : Element::GroupLabel,
                 kind_.shape == Shape::Slices || kind_.shape == Shape::Points ? 0 : None, group});
        // The title stands for the only row. In other charts the figure in the first group stands
        // for its series, since offersOn turns a figure into its row.
        if (kind_.isSingle) add(tile, {Element::RowTitle});
        for (int series = 0; series < static_cast<int>(tile.rows.size()) && !kind_.isSingle; ++series)
            add(tile, {Element::Figure, series, 0});
    }
    return all;
}

}  // namespace charts
