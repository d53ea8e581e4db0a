#include "client/grid/blockplan.h"

#include <algorithm>

#include "client/grid/gridstate.h"

namespace grid {

namespace {

// The categories that name a leaf. A member below another one narrows it; Explorer groups are made of the cube's own
// children, whose ids are enough. False: one of them is no plain category.
bool addCoordinates(const Axis& axis, const Axis::Home& leaf, std::vector<QmdsId>& ids) {
    const Group& group = axis.group(leaf);
    const MemberTree& tree = *group.tree;
    const QmdsId category = tree.category(leaf.node);
    if (category == 0) return false;
    for (MemberTree::Node above = tree.parent(leaf.node); above != MemberTree::NoNode && group.owner == 0;
         above = tree.parent(above)) {
        if (tree.category(above) == 0) return false;
        if (tree.category(above) != category) ids.push_back(tree.category(above));
    }
    ids.push_back(category);
    return true;
}

bool addCoordinates(const Axis& axis, const std::vector<Axis::Home>& leaves, std::vector<QmdsId>& ids) {
    for (const Axis::Home& leaf : leaves)
        if (!addCoordinates(axis, leaf, ids)) return false;
    return !leaves.empty();
}

// Takes a position into the last product: one more innermost category with the same others.
bool extendLast(std::vector<Product>& products, const std::vector<QmdsId>& ids, std::uint32_t position) {
    if (products.empty() || products.back().lists.size() != ids.size()) return false;
    Product& last = products.back();
    for (std::size_t i = 0; i + 1 < ids.size(); ++i)
        if (last.lists[i].size() != 1 || last.lists[i][0] != ids[i]) return false;
    last.lists.back().push_back(ids.back());
    last.positions.push_back(position);
    return true;
}

// Two neighbours that differ in one list of a single category, with equal lists behind it, are one product.
bool joinLastTwo(std::vector<Product>& products) {
    if (products.size() < 2) return false;
    Product& first = products[products.size() - 2];
    const Product& second = products.back();
    if (first.lists.size() != second.lists.size()) return false;
    std::size_t differing = 0;
    while (differing < first.lists.size() && first.lists[differing] == second.lists[differing]) ++differing;
    if (differing + 1 >= first.lists.size() || second.lists[differing].size() != 1) return false;
    for (std::size_t i = 0; i < differing; ++i)
        if (first.lists[i].size() != 1) return false;
    if (!std::equal(first.lists.begin() + differing + 1, first.lists.end(), second.lists.begin() + differing + 1))
        return false;
    first.lists[differing].push_back(second.lists[differing][0]);
    first.positions.insert(first.positions.end(), second.positions.begin(), second.positions.end());
    products.pop_back();
    return true;
}

}  // namespace

std::vector<QmdsId> coordinatesAt(const Axis& axis, Position position, List list) {
    std::vector<Axis::Home> leaves;
    std::vector<QmdsId> ids;
    axis.leavesAt(position, list, leaves);
    if (!addCoordinates(axis, leaves, ids)) ids.clear();
    return ids;
}

BlockPlan planBlock(const Axis& axis, Span positions, List list) {
    BlockPlan plan;
    std::vector<Axis::Home> leaves;
    std::vector<QmdsId> ids;
    for (Position position = positions.first; position <= positions.last; ++position) {
        const auto place = static_cast<std::uint32_t>(position - positions.first);
        ids.clear();
        axis.leavesAt(position, list, leaves);
        if (!addCoordinates(axis, leaves, ids)) {
            plan.others.push_back(place);
            continue;
        }
        if (extendLast(plan.products, ids, place)) continue;
        joinLastTwo(plan.products);
        Product& product = plan.products.emplace_back();
        for (const QmdsId id : ids) product.lists.push_back({id});
        product.positions.push_back(place);
    }
    joinLastTwo(plan.products);
    return plan;
}

}  // namespace grid
