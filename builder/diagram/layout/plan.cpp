/*
 * Works out what a drawn line or a drop would do and hands it back as a Plan. planLine() first
 * looks for a box under the point: with one it connects, without one it plans a new level or
 * category. planDrop() moves the point to a box or to the grid, then treats a level apart from
 * categories, whose parent it seeks to the left. New and moved categories share placeBelow() for
 * their order and levelBehind() for their level.
 */
#include "builder/diagram/layout/plan.h"

#include <algorithm>

namespace diagram {
namespace {

using Kind = Plan::Kind;

Plan nothing(std::string reason = {}) {
    return {.kind = Kind::Nothing, .reason = std::move(reason)};
}

bool isRegular(CategoryKind kind) {
    return kind == CategoryKind::Leaf || kind == CategoryKind::Parent;
}

// The level so many columns behind a category's own, on the drill path on which it stands here.
LwLevel levelBehind(const Box& box, std::int64_t columns) {
    const LwLevel own = box.node.row.category.level();
    // Counts the levels after the category's own, or from the first of the path when it has none.
    // With the levels Line and Product, one column behind Line is Product and two columns are
    // none; two columns behind a category without a level is Product.
    std::int64_t wanted = columns - 1;
    bool passed = !own;
    for (const LwLevel& level : box.node.drillDown.levels()) {
        if (passed && wanted-- == 0) return level;
        passed = passed || level == own;
    }
    return {};
}

// Below a parent goes what is put at this height: before the first child whose middle lies there or lower.
void placeBelow(Plan& plan, const DiagramLayout& layout, const Grip& parent, std::int64_t y, bool orAt,
                std::span<const BoxName> but = {}) {
    BoxName name = layout.childAt(parent.name, y);
    // Begins with the child on the row of y and goes on to the next when y lies below its middle.
    // If the children run out, `before` stays empty, which means the end, and the place is below
    // the last child.
    for (std::optional<Box> box; name && (box = layout.find(name)); name = layout.sibling(name, 1)) {
        // Decides for a y right on the middle of a child: what is moved goes before that child, a
        // new category behind it.
        const bool below = orAt ? box->centre.y >= y : box->centre.y > y;
        plan.between = true;
        plan.place.y = box->centre.y + (below ? -RowHeight : RowHeight) / 2;
        // A child that is being moved itself can't mark the place, so the next one that stays is
        // taken.
        if (!below || std::ranges::find(but, name) != but.end()) continue;
        plan.before = box->node.row.category;
        return;
    }
    if (!plan.between) plan.place.y = parent.box.centre.y;
}

// ---- New levels and places of levels

struct Beside {
    const Box *left = nullptr, *right = nullptr;  // the nearest on each side
};

// The result points into `heads`, so the vector has to outlive it.
template <class IsLeft>
Beside levelsBeside(const std::vector<Box>& heads, const LwLevel& but, IsLeft isLeft) {
    Beside found;
    for (const Box& head : heads) {
        if (head.level.level == but) continue;
        const bool left = isLeft(head);
        const Box*& nearest = left ? found.left : found.right;
        if (!nearest || (left ? head.centre.x > nearest->centre.x : head.centre.x < nearest->centre.x)) nearest = &head;
    }
    return found;
}

Plan planNewLevel(const DiagramLayout& layout, const Grip& from, Point to) {
    if (std::abs(to.y - from.box.centre.y) > RowHeight / 2) return nothing();
    const std::vector<Box> heads = layout.headsBeside(from.name);
    // A head counts as left only when the point is past its right edge. The new level goes behind
    // the nearest of those, and before the nearest on the right only if there are none.
    const auto [left, right] =
        levelsBeside(heads, {}, [&](const Box& head) { return head.centre.x + HalfWidth < to.x; });
    if (!left && !right) return nothing();
    const Box& beside = left ? *left : *right;
    return {.kind = Kind::NewLevel,
            .level = beside.level.level,
            .behind = left != nullptr,
            .target = from.name,
            .place = {beside.centre.x + (left ? ColumnWidth : -ColumnWidth) / 2, beside.centre.y}};
}

Plan planNewCategory(const DiagramLayout& layout, const Grip& from, Point to) {
    const Box& box = from.box;
    const CategoryKind kind = box.node.row.kind;
    // Measured from the right edge of the box: a distance of one and a half columns gives 1 + 1,
    // the second column to the right.
    const std::int64_t beyond = to.x - box.centre.x - HalfWidth;
    if (beyond < 0) return nothing();
    Plan plan{.parent = box.node.row.category, .target = from.name};
    plan.place.x = box.centre.x + (beyond / ColumnWidth + 1) * ColumnWidth;
    placeBelow(plan, layout, from, to.y, false);
    // No level is looked up below these, so the new box stands in the next column however far the
    // line was drawn.
    if (kind == CategoryKind::Root || kind == CategoryKind::Special) {
        plan.kind = Kind::NewSpecial;
        plan.place.x = box.centre.x + ColumnWidth;
        return plan;
    }
    if (box.node.member) return nothing("Categories are made where this one stands among the levels.");
    plan.level = levelBehind(box, beyond / ColumnWidth + 1);
    if (!plan.level) return nothing("There is no level for a category here.");
    plan.kind = Kind::NewCategory;
    return plan;
}

Plan planConnect(const Grip& from, const Grip& to) {
    if (to.box.kind != BoxKind::Category || from.box.kind != BoxKind::Category) return nothing();
    const LwCategory category = from.box.node.row.category, target = to.box.node.row.category;
    // The same category can stand in several boxes, and a line between two of them connects
    // nothing.
    if (category == target) return nothing();
    Plan plan{.kind = Kind::Connect, .parent = target, .target = to.name, .place = to.box.centre};
    // The upper of two regular categories takes the lower one on the drill path where it was taken.
    const bool regular = !from.box.node.member && !to.box.node.member && isRegular(to.box.node.row.kind) &&
                         (isRegular(from.box.node.row.kind) || from.box.node.row.kind == CategoryKind::Drill);
    if (regular && category.depth() < target.depth()) plan.drillDown = from.box.node.drillDown;
    return plan;
}

}  // namespace

Plan planLine(const DiagramLayout& layout, const Grip& from, Point to) {
    if (layout.diagram().view()) return nothing("Categories are made in the dimension itself, not in a view of it.");
    if (from.box.kind == BoxKind::Parent) return nothing();
    Grip end;
    if (const std::optional<Box> box = layout.at(to, {1, 1}, end.name)) {
        end.box = *box;
        return end.name == from.name ? nothing() : planConnect(from, end);
    }
    return from.box.kind == BoxKind::Level ? planNewLevel(layout, from, to) : planNewCategory(layout, from, to);
}

// ---- Moves

namespace {

constexpr std::int64_t GridX = ColumnWidth / 2, GridY = RowHeight / 2;

// Where something is dropped: on a box at its place, between boxes at the next point of the grid.
Point dropPoint(const DiagramLayout& layout, Point to) {
    BoxName name;
    if (const std::optional<Box> box = layout.at(to, {1, 1}, name)) return box->centre;
    const auto snap = [](std::int64_t value, std::int64_t grid) {
        // Division cuts off towards zero, so half a step is added away from zero: on a grid of 10,
        // 17 gives 20 and -17 gives -20.
        return (value + (value < 0 ? -grid : grid) / 2) / grid * grid;
    };
    return {snap(to.x, GridX), snap(to.y, GridY)};
}

Plan planMoveLevel(const DiagramLayout& layout, const LwLevel& level, Point to) {
    const std::vector<Box> heads = layout.headsNear(to.y);
    const auto [left, right] = levelsBeside(heads, level, [&](const Box& head) { return head.centre.x < to.x; });
    if (!left && !right) return nothing("A level goes beside another one.");
    // A head exactly at the point counts as right of it, so a level dropped on a head goes before
    // that one. Elsewhere the left neighbour is preferred.
    const bool before = right && (right->centre.x == to.x || !left);
    const Box& beside = before ? *right : *left;
    return {.kind = Kind::MoveLevel,
            .level = beside.level.level,
            .behind = !before,
            .place = {beside.centre.x + (before ? -ColumnWidth : ColumnWidth) / 2, beside.centre.y}};
}

// Why a category can't go below a parent; empty when it can.
std::string refusal(const Carried& carried, CategoryKind parent) {
    // The object has to be a category here; planDrop() tests that before it asks.
    const CategoryKind kind = carried.object.as<LwCategory>().categoryKind();
    const bool special = parent == CategoryKind::Special;
    if (carried.special && !special) return "Members of special categories only go to other special ones.";
    if (kind == CategoryKind::Special && !special && parent != CategoryKind::Root)
        return "Special categories don't go among the levels.";
    if (kind == CategoryKind::Drill && !special && parent != CategoryKind::Root)
        return "Drill paths only go below their dimension.";
    return {};
}

}  // namespace

Plan planDrop(const DiagramLayout& layout, std::span<const Carried> carried, Point to,
              std::span<const BoxName> selection) {
    if (carried.empty()) return nothing();
    const Point point = dropPoint(layout, to);
    if (const auto level = carried.front().object.as<LwLevel>()) return planMoveLevel(layout, level, point);
    const std::int64_t column = point.x < 0 ? -1 : point.x / ColumnWidth;
    if (column <= 0) return nothing("Nothing can stand beside the first category.");
    Grip parent;
    // Selected boxes are passed over, so that nothing is put below a box that moves along.
    const std::optional<Box> found = layout.parentAt({column * ColumnWidth, point.y}, selection, parent.name);
    if (found) parent.box = *found;
    if (!found || parent.box.node.member) return nothing("Nothing goes below a member of a special category.");
    const LwCategory target = parent.box.node.row.category;
    Plan plan{.kind = Kind::MoveCategories,
              .parent = target,
              .target = parent.name,
              .place = {column * ColumnWidth, point.y}};
    placeBelow(plan, layout, parent, point.y, true, selection);
    const CategoryKind kind = parent.box.node.row.kind;
    for (const Carried& one : carried) {
        if (!one.object.as<LwCategory>()) return nothing("Categories and levels are moved one after the other.");
        // Another box of a carried category can still be found as the parent, since only the
        // selected boxes were passed over.
        if (one.object == target) return nothing();
        if (std::string why = refusal(one, kind); !why.empty()) return nothing(std::move(why));
    }
    if (kind == CategoryKind::Root || kind == CategoryKind::Special) return plan;
    // A drop in column 3 below a parent in column 1 asks for the second level behind the parent's
    // own.
    plan.level = levelBehind(parent.box, column - parent.box.centre.x / ColumnWidth);
    return plan.level ? plan : nothing("There is no level for a category here.");
}

}  // namespace diagram
