/*
 * Turns a position on an axis into the categories that name its cells. The leaves at the position,
 * one for each group, are taken in turn, and from a leaf the way goes up its tree to the members
 * above. coordinatesAt wants every group named exactly and gives up at the first one that can't
 * be; totalAt puts totals in place of groups and uses addCoordinates for those that stay. In a
 * Tuple, single categories go into ids, and categories taken together into a rollup.
 */
#include "client/grid/totals.h"

#include <algorithm>

#include "client/grid/gridstate.h"

namespace grid {

// A member below another one narrows it. Explorer groups are made of the cube's own children, whose ids are enough.
bool addCoordinates(const GridState& state, const Axis& axis, const Axis::Home& leaf, std::vector<QmdsId>& ids) {
    const Group& group = axis.group(leaf);
    const MemberTree& tree = *group.tree;
    const QmdsId category = tree.category(leaf.node);
    for (MemberTree::Node node = group.owner != 0 ? MemberTree::NoNode : tree.parent(leaf.node);
         node != MemberTree::NoNode; node = tree.parent(node)) {
        // A calculation above the leaf can't narrow it. The ids pushed so far stay in the list, so
        // after false it is incomplete.
        if (tree.category(node) == 0) return false;
        // A total below its own member has the same category, as in Drinks > Drinks, and is named
        // only once.
        if (tree.category(node) != category) ids.push_back(tree.category(node));
    }
    if (category != 0) {
        ids.push_back(category);
        return true;
    }
    // The cell where several categories meet is one of the cube, too.
    const PoolNumber expression = state.members[tree.member(leaf.node)].expression;
    const std::vector<PoolNumber> numbers = intersectedCategories(state.pool.bytes(expression));
    for (const PoolNumber number : numbers) ids.push_back(state.pool.id(number));
    // No numbers means some other calculation. A zero marks a category that the cube lacks; the
    // search also covers ids that earlier groups have added.
    return !numbers.empty() && std::ranges::find(ids, 0u) == ids.end();
}

std::optional<std::vector<QmdsId>> coordinatesAt(const GridState& state, AxisId id, Position position) {
    const Axis& axis = state.axis(id);
    std::vector<Axis::Home> leaves;
    std::vector<QmdsId> ids;
    axis.leavesAt(position, List::Current, leaves);
    if (axis.isOther(position)) return {};
    // Where no leaf stands, the result is an empty list, which is not the same as nothing.
    for (const Axis::Home& leaf : leaves)
        if (!addCoordinates(state, axis, leaf, ids)) return {};
    return ids;
}

Tuple gatheredTuple(const Axis& axis) {
    Tuple tuple;
    if (axis.gathered()) tuple.rollups.push_back(axis.gatheredCategories());
    return tuple;
}

namespace {

void addTotal(const Group& group, Tuple& tuple) {
    if (group.owner != 0) {
        tuple.ids.push_back(group.owner);
        return;
    }
    std::vector<QmdsId> tops;
    // end() jumps over all that is below a member, so only top members are met. With Drinks at 0
    // and three children, the next node is 4.
    for (MemberTree::Node node = 0; node < group.tree->size(); node = group.tree->end(node))
        if (group.tree->category(node) != 0) tops.push_back(group.tree->category(node));
    // A single top is its own total and needs no rollup. A group with nothing but calculations
    // adds nothing.
    if (tops.size() == 1)
        tuple.ids.push_back(tops[0]);
    else if (!tops.empty())
        tuple.rollups.push_back(std::move(tops));
}

}  // namespace

Tuple totalAt(const GridState& state, const Axis& axis, Position position, List list, TotalOf which) {
    Tuple tuple;
    std::vector<Axis::Home> leaves;
    axis.leavesAt(position, list, leaves);
    // "Other" stands in the first group of an axis that has no other one.
    if (position == OtherPosition || axis.isOther(position, list)) leaves.push_back({0, 0, 0});
    const QmdsId measures = state.cube.measureDimension().id();
    for (const Axis::Home& leaf : leaves) {
        const Group& group = axis.group(leaf);
        const QmdsId category = group.tree->category(leaf.node);
        const bool isMeasure = category != 0 && state.cube.category(category).dimension().id() == measures;
        // The last leaf is that of the innermost group. Addresses are compared, so leaf must
        // remain a reference into leaves.
        if (isMeasure || (which == TotalOf::InnermostGroup && &leaf != &leaves.back()))
            addCoordinates(state, axis, leaf, tuple.ids);
        else
            addTotal(group, tuple);
    }
    std::erase(tuple.ids, 0u);  // where categories meet that the cube lacks: such cells are empty, whatever their total
    return tuple;
}

MemberTree::Node ownLeaf(const MemberTree& tree, MemberTree::Node node) {
    if (tree.isLeaf(node)) return node;
    // Looks at direct children only, stepping from one to the next by end(). In Drinks > Tea, Ale,
    // Drinks the third child is the answer. Calculations all have category 0, so equal zeros must
    // not count as a match.
    for (MemberTree::Node below = node + 1; below < tree.end(node); below = tree.end(below))
        if (tree.isLeaf(below) && tree.category(below) == tree.category(node) && tree.category(node) != 0) return below;
    return MemberTree::NoNode;
}

}  // namespace grid
