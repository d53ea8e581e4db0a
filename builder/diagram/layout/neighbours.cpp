// Where arrow keys lead from a box.
#include <algorithm>

#include "builder/diagram/layout/layout.h"

namespace diagram {

// Empty when no child stands on this row.
BoxName DiagramLayout::childOn(const BoxName& parent, std::int64_t row) const {
    // A child of several rows is found on each of them, which sibling() counts on. Rows start at
    // the first child, below the row for names of levels.
    const std::optional<Box> box = find(parent);
    // Negative rows have to go before the cast: sibling() asks for row -1 above a first child, and
    // that would turn into 4294967295.
    if (!box || row < 0 || box->kind != BoxKind::Category || !showsChildren(box->node)) return {};
    const auto at = static_cast<std::uint32_t>(row);
    const std::vector<DiagramNode> children = diagram_.children(box->node, at, at + 1);
    if (children.empty()) return {};
    BoxName name = parent;
    name.path.push_back(children.front().row.category.id());
    return name;
}

// A folded box, or one without children, leads to itself, so the key stays where it is.
BoxName DiagramLayout::firstChild(const BoxName& name) const {
    const BoxName child = childOn(name, 0);
    return child ? child : name;
}

BoxName DiagramLayout::childAt(const BoxName& parent, std::int64_t y) const {
    const std::optional<Box> box = find(parent);
    if (!box) return {};
    // The middle of a row lies at a multiple of RowHeight, so adding half a row finds the row
    // nearest to y. For a box whose rows begin at 7, with one row of level names, first is 8, and
    // a y on row 10 gives row 2.
    const std::int64_t first = box->row + box->node.levelRow, row = (y + RowHeight / 2) / RowHeight - first;
    if (row < 0) return childOn(parent, 0);
    return childOn(parent, std::min<std::int64_t>(row, std::int64_t{box->node.breadth} - box->node.levelRow - 1));
}

BoxName DiagramLayout::sibling(const BoxName& name, int step) const {
    const std::optional<Box> box = find(name);
    if (!box || name.path.size() < 2) return {};
    // The neighbour above is reached by its last row and the one below by its first: with firstRow
    // 3 and breadth 2 these are rows 2 and 5.
    const std::int64_t first = box->node.firstRow;
    return childOn({BoxKind::Category, {name.path.begin(), name.path.end() - 1}},
                   step > 0 ? first + box->node.breadth : first - 1);
}

std::vector<Box> DiagramLayout::headsBeside(const BoxName& head) const {
    const std::optional<Box> owner = find({BoxKind::Category, {head.path.begin(), head.path.end() - 1}});
    return owner && owner->node.levelRow ? headsOf(*owner) : heads();
}

std::vector<Box> DiagramLayout::headsNear(std::int64_t y) const {
    std::vector<Box> near = heads();
    for (const Box& box : picture({-ColumnWidth, y - RowHeight, extents().right, y + RowHeight}).boxes)
        if (box.kind == BoxKind::Level && std::abs(box.centre.y - y) <= RowHeight) near.push_back(box);
    return near;
}

std::optional<Box> DiagramLayout::parentAt(Point point, std::span<const BoxName> but, BoxName& name) const {
    const Picture picture = this->picture({0, point.y, point.x, point.y});
    std::optional<Box> parent;
    // The first category left of the point is taken even if its rows don't reach this height, so a
    // point above or below the children still finds a parent. Later ones replace it only when they
    // hold the height and stand further right.
    for (const Box& box : picture.boxes) {
        const std::int64_t top = box.row * RowHeight - RowHeight / 2;
        const bool holds = point.y >= top && point.y <= top + box.node.breadth * RowHeight;
        if (box.kind != BoxKind::Category || box.centre.x >= point.x || (parent && !holds)) continue;
        const BoxName its = picture.nameOf(box);
        if (std::ranges::find(but, its) != but.end()) continue;
        if (parent && box.centre.x <= parent->centre.x) continue;
        parent = box;
        name = its;
    }
    return parent;
}

BoxName DiagramLayout::headAbove(const BoxName& name) const {
    const std::optional<Box> box = find(name);
    std::vector<Box> heads = this->heads();
    BoxName owner{BoxKind::Level, {name.path.front()}};
    // Goes from the nearest owner outwards: a path of four ids tries its first three, then two,
    // then one, and stops at the first that has heads.
    for (std::size_t length = name.path.size() - 1; heads.empty() && length > 0; --length) {
        owner.path.assign(name.path.begin(), name.path.begin() + static_cast<std::ptrdiff_t>(length));
        const std::optional<Box> above = find({BoxKind::Category, owner.path});
        if (above && above->node.levelRow) heads = headsOf(*above);
    }
    for (const Box& head : heads)
        if (box && head.centre.x == box->centre.x) {
            owner.path.push_back(head.object().id());
            return owner;
        }
    return name;
}

BoxName DiagramLayout::beside(const BoxName& name, int step) const {
    if (name.kind == BoxKind::Level) {
        // Down to the first category of the level.
        const std::optional<Box> head = find(name);
        BoxName below{BoxKind::Category, {name.path.begin(), name.path.end() - 1}};
        // Follows first children until one stands in the column of the head or beyond it. If they
        // end before that, the key stays on the head.
        for (BoxName child = childOn(below, 0); step > 0 && head && child; child = childOn(below, 0)) {
            below = child;
            if (find(below)->centre.x >= head->centre.x) return below;
        }
        return name;
    }
    if (name.kind == BoxKind::Parent) return name;
    // When a box has no neighbour below its own parent, the search goes on beside the parent and
    // then descends to the old depth, by first children on the way down and by last ones on the
    // way up. A box that shows no children ends the descent early.
    for (BoxName own = name; own.path.size() > 1; own.path.pop_back()) {
        BoxName next = sibling(own, step);
        if (!next) continue;
        while (next.path.size() < name.path.size()) {
            const BoxName child =
                childOn(next, step > 0 ? 0 : std::int64_t{find(next)->node.breadth} - 1 - find(next)->node.levelRow);
            if (!child) break;
            next = child;
        }
        return next;
    }
    return step < 0 ? headAbove(name) : name;
}

}  // namespace diagram
