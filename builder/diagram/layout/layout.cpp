/*
 * Works out where boxes, lines and frames lie, in fixed units and from the diagram's rows alone. A
 * walk starts at the base and goes down only into branches whose rows reach the wanted area, so
 * the work follows what is seen and not the size of the tree. Single boxes are found by going down
 * a path of ids with the same placing functions, so both ways give the same places. Boxes in a
 * picture point to their parents by index, from which their names are built.
 */
#include "builder/diagram/layout/layout.h"

#include <algorithm>

namespace diagram {

// Both the walk and find() stop where this is false, so nothing below a collapsed node is drawn or
// found.
bool showsChildren(const DiagramNode& node) {
    return node.place != 0 && node.canUnfold &&
           (node.kind == NodeKind::Plain || node.kind == NodeKind::WithLevel || node.kind == NodeKind::Suppressed);
}

namespace {

// Rows that reach into an area.
struct Rows {
    // `end` is the first row no longer in the area.
    std::int64_t first, end;
    bool meet(std::int64_t row, std::int64_t count) const { return row < end && row + count > first; }
};

Rows rowsIn(const Area& area) {
    // Rounds down, also below zero, where plain division would round towards zero: -1 and -208
    // give row -1, -209 gives -2. Half a row is added by the callers because row 0 is centred on y
    // = 0 and so reaches from -104 to 103.
    const auto rowAt = [](std::int64_t y) { return y < 0 ? (y + 1) / RowHeight - 1 : y / RowHeight; };
    return {rowAt(area.top + RowHeight / 2), rowAt(area.bottom + RowHeight / 2) + 1};
}

// Half a row lower where the names of levels stand above the children.
Point centreOf(const DiagramNode& node, std::int64_t x, std::int64_t row) {
    // Three rows from row 2 on have their middle in row 3: 2 * 208 + 2 * 104 = 624. With a level
    // row nothing is subtracted, which makes it 728.
    return {x, row * RowHeight + (static_cast<std::int64_t>(node.breadth) - !node.levelRow) * RowHeight / 2};
}

Box baseOf(const LwDiagram& diagram) {
    const DiagramNode base = diagram.base();
    return {.centre = centreOf(base, 0, 0), .node = base};
}

Box childOf(const Box& parent, const DiagramNode& child) {
    // firstRow counts from the parent's first child row, which is one lower when a level row
    // stands above: parent row 5, level row and firstRow 2 give row 8.
    const std::int64_t row = parent.row + parent.node.levelRow + child.firstRow;
    return {.centre = centreOf(child, parent.centre.x + child.column * ColumnWidth, row), .row = row, .node = child};
}

Box headOf(const Box& owner, const DiagramLevel& level) {
    return {.kind = BoxKind::Level,
            .centre = {owner.centre.x + level.column * ColumnWidth, owner.row * RowHeight},
            .row = owner.row,
            .level = level};
}

std::vector<Box> parentsOf(const Box& base) {
    std::vector<Box> parents;
    for (const LwCategory& category : base.node.row.category.parents()) {
        Box& box = parents.emplace_back(Box{.kind = BoxKind::Parent, .parent = 0});
        box.node.row.category = category;
        box.node.row.kind = category.categoryKind();
    }
    // Spreads the parents evenly about the base's height: three of them start 208 above it, two
    // start 104 above.
    std::int64_t y = base.centre.y - (static_cast<std::int64_t>(parents.size()) - 1) * RowHeight / 2;
    for (Box& box : parents) {
        box.centre = {base.centre.x - ColumnWidth, y};
        y += RowHeight;
    }
    return parents;
}

}  // namespace

// ---- The walk from the base down to all that reaches into an area

class DiagramLayout::Walk {
  public:
    Walk(const LwDiagram& diagram, const Area& area, std::int64_t pixel, Lines lines)
        : diagram_(diagram),
          area_(area),
          lines_(lines),
          rows_(rowsIn(area)),
          step_(static_cast<std::uint32_t>(std::max<std::int64_t>(pixel / RowHeight / 2, 1))),
          right_((diagram.columns() + 1) * ColumnWidth - ColumnWidth / 2) {}

    Picture run() {
        const Box base = baseOf(diagram_);
        // The base must be the first box: parentsOf() points to index 0, and below() tells the
        // base by it. The base and its parents are added even when they lie outside the area.
        picture_.boxes.push_back(base);
        for (const Box& parent : parentsOf(base)) {
            picture_.boxes.push_back(parent);
            const Point edge{parent.centre.x + HalfWidth, parent.centre.y};
            picture_.lines.push_back({{base.centre.x - HalfWidth, base.centre.y}, edge, edge});
        }
        below(0);
        return std::move(picture_);
    }

  private:
    void below(int index) {
        // A copy, not a reference: the boxes added further down can move the vector's storage.
        const Box parent = picture_.boxes[static_cast<std::size_t>(index)];
        const DiagramNode& node = parent.node;
        if (!rows_.meet(parent.row, node.breadth)) return;
        if (node.levelRow) heads(parent, index);
        if (!showsChildren(node)) return;
        if (node.levelRow || (index != 0 && node.row.kind == CategoryKind::Root)) frame(parent);
        // Children and their lines start to the right of this edge, so nothing below can be seen
        // any more.
        if (parent.centre.x + HalfWidth > area_.right) return;
        const std::int64_t first = parent.row + node.levelRow, last = first + node.breadth;
        // One more on each side: its line crosses the area.
        const auto from = static_cast<std::uint32_t>(std::max<std::int64_t>(rows_.first - first - 1, 0));
        // Both are counted from the first child row. With rows 10 to 19 in sight and children in
        // rows 4 to 33, `from` is 5 and `to` is 17, that is rows 9 to 20.
        const auto to = static_cast<std::uint32_t>(std::clamp<std::int64_t>(rows_.end + 1, first, last) - first);
        for (const DiagramNode& child : diagram_.children(node, from, to, step_)) {
            Box box = childOf(parent, child);
            box.parent = index;
            picture_.lines.push_back(lineTo(parent, box));
            picture_.boxes.push_back(box);
            below(static_cast<int>(picture_.boxes.size()) - 1);
        }
        if (lines_ == Lines::Near) return;
        farLines(parent, 0, from);
        farLines(parent, to, static_cast<std::uint32_t>(last - first));
    }

    // More than these can't be told apart in the narrow space that they cross.
    void farLines(const Box& parent, std::uint32_t from, std::uint32_t to) {
        constexpr std::uint32_t Most = 1000;
        if (from >= to) return;
        // 2500 rows give a step of 3. Only lines are added, no boxes.
        for (const DiagramNode& child : diagram_.children(parent.node, from, to, (to - from) / Most + 1))
            picture_.lines.push_back(lineTo(parent, childOf(parent, child)));
    }

    // The elbow stands at the left edge of the next column, so a child two columns away gets a
    // level piece across the column it skips.
    static Line lineTo(const Box& parent, const Box& child) {
        return {{parent.centre.x + HalfWidth, parent.centre.y},
                {parent.centre.x + ColumnWidth - HalfWidth, child.centre.y},
                {child.centre.x - HalfWidth, child.centre.y},
                parent.node.sumsOverTime};
    }

    void heads(const Box& owner, int index) {
        for (const DiagramLevel& level : diagram_.levels(owner.node)) {
            picture_.boxes.push_back(headOf(owner, level));
            picture_.boxes.back().parent = index;
        }
    }

    void frame(const Box& owner) {
        const std::int64_t top = owner.row * RowHeight - RowHeight / 2;
        picture_.frames.push_back(
            {owner.centre.x - ColumnWidth / 2, top, right_, top + owner.node.breadth * RowHeight});
    }

    const LwDiagram& diagram_;
    const Area area_;
    const Lines lines_;
    const Rows rows_;
    const std::uint32_t step_;  // rows in half a pixel: a whole one would leave some pixels empty
    const std::int64_t right_;  // edge of all frames
    Picture picture_;
};

// Climbs by the parent indices, so the box must come from this picture; one from find() has no
// parent set.
BoxName Picture::nameOf(const Box& box) const {
    BoxName name{box.kind, {}};
    for (const Box* one = &box; one; one = one->parent < 0 ? nullptr : &boxes[static_cast<std::size_t>(one->parent)])
        name.path.push_back(one->object().id());
    std::ranges::reverse(name.path);
    return name;
}

Picture DiagramLayout::picture(const Area& area, std::int64_t pixel, Lines lines) const {
    return Walk(diagram_, area, pixel, lines).run();
}

// Parents can reach beyond the tree at both ends. With 5 parents and a breadth of 2, `above` is 3,
// the top is -416 and the bottom 520 + 80 = 600.
Area DiagramLayout::extents() const {
    const DiagramNode base = diagram_.base();
    const auto parents = static_cast<std::int64_t>(base.row.category.parents().count());
    const std::int64_t breadth = base.breadth, above = std::max<std::int64_t>(parents - breadth, 0);
    return {.left = parents != 0 ? -3 * ColumnWidth / 2 : -ColumnWidth / 2,
            .top = -(above + 1) * RowHeight / 2,
            .right = (diagram_.columns() + 1) * ColumnWidth + HalfWidth,
            .bottom = std::max(breadth * RowHeight, (breadth + parents - 2) * RowHeight / 2) + HalfHeight};
}

std::vector<Box> DiagramLayout::heads() const {
    std::vector<Box> heads;
    // Left at height 0; whoever paints the strip sets the height, as DiagramPrint does.
    const Box base{.node = diagram_.base()};
    if (const CategoryKind kind = base.node.row.kind; kind == CategoryKind::Special || kind == CategoryKind::Root)
        return heads;
    for (const DiagramLevel& level : diagram_.levels()) heads.push_back(headOf(base, level));
    return heads;
}

std::vector<Box> DiagramLayout::headsOf(const Box& path) const {
    std::vector<Box> heads;
    for (const DiagramLevel& level : diagram_.levels(path.node)) heads.push_back(headOf(path, level));
    return heads;
}

// ---- Single boxes

std::optional<Box> DiagramLayout::at(Point point, Point scale, BoxName& name) const {
    // Boxes thinner than two pixels are hit from beside them.
    Area hit{point.x, point.y, point.x, point.y};
    // At 200 units per pixel a box of 160 is less than a pixel high, so the hit area grows to y -
    // 100 up to y + 300.
    if (scale.x >= 2 * HalfWidth || 2 * HalfHeight < scale.y)
        hit = {point.x - scale.x / 2, point.y - scale.y / 2, point.x + 3 * scale.x / 2, point.y + 3 * scale.y / 2};
    const Picture picture = this->picture(hit, scale.y);
    // The picture also holds the base, its parents and neighbours outside the area, so each box is
    // tested again. `name` is set only on a hit.
    const auto found = std::ranges::find_if(picture.boxes, [&](const Box& box) { return box.area().meets(hit); });
    if (found == picture.boxes.end()) return {};
    name = picture.nameOf(*found);
    return *found;
}

std::optional<Box> DiagramLayout::find(const BoxName& name) const {
    Box box = baseOf(diagram_);
    if (!name || name.path.front() != box.object().id()) return {};
    for (std::size_t i = 1; i < name.path.size(); ++i) {
        const bool last = i + 1 == name.path.size();
        const auto isIt = [id = name.path[i]](const Box& one) { return one.object().id() == id; };
        // Only the last id can be a parent or a level. Levels come from the node's own level row
        // if it has one, else from the strip, and that only directly below the base.
        if (last && name.kind != BoxKind::Category) {
            std::vector<Box> beside;
            if (name.kind == BoxKind::Parent)
                beside = parentsOf(box);
            else
                beside = box.node.levelRow ? headsOf(box) : i == 1 ? heads() : beside;
            const auto found = std::ranges::find_if(beside, isIt);
            return found == beside.end() ? std::optional<Box>() : *found;
        }
        if (!showsChildren(box.node)) return {};
        const DiagramNode child = diagram_.child(box.node, name.path[i]);
        if (!child.row.category) return {};
        box = childOf(box, child);
    }
    return box;
}

// The ids are added on the way back, so the base comes first: 9 below 5 below base 1 gives {1, 5,
// 9}. Folding isn't looked at, so find() may still give nothing for this name.
BoxName DiagramLayout::pathTo(const LwCategory& category) const {
    const LwCategory base = diagram_.base().row.category;
    // Depth first through all parents: the first way up may lead past the base.
    const auto climb = [&](const auto& self, const LwCategory& from) -> std::vector<std::uint32_t> {
        if (from == base) return {from.id()};
        for (const LwCategory& parent : from.parents())
            if (std::vector<std::uint32_t> path = self(self, parent); !path.empty()) {
                path.push_back(from.id());
                return path;
            }
        return {};
    };
    return {BoxKind::Category, climb(climb, category)};
}

}  // namespace diagram
