/*
 * Builds arrays in display order from an indented list of members, or from plain categories, and
 * answers from them which heading, leaf or level belongs to a node. One pass over the list keeps a
 * stack of open headings and fills in parents and ends; the leaf ranking is built from the ends
 * afterwards. A tree of at most one level leaves these arrays empty, so the accessors ask isFlat()
 * first.
 */
#include "client/grid/membertree.h"

#include <algorithm>
#include <stdexcept>

namespace grid {

MemberTree::MemberTree(std::vector<QmdsId> categories)
    : depth_(categories.empty() ? 0 : 1), categories_(std::move(categories)) {}

MemberTree::MemberTree(const Outline& outline) {
    categories_.reserve(outline.size());
    std::uint32_t deepest = 0;
    bool anyMember = false;
    for (const Entry& entry : outline) {
        categories_.push_back(entry.category);
        deepest = std::max(deepest, entry.depth);
        anyMember = anyMember || entry.member != 0;
    }
    depth_ = static_cast<int>(deepest);
    if (anyMember) {
        members_.reserve(outline.size());
        for (const Entry& entry : outline) members_.push_back(entry.member);
    }
    if (isFlat()) return;

    parents_.resize(outline.size());
    ends_.resize(outline.size());
    std::vector<Node> open;  // the ways from the top to the entry at hand
    const auto closeTo = [&](std::size_t depth, Node end) {
        for (; open.size() > depth; open.pop_back()) ends_[open.back()] = end;
    };
    for (Node node = 0; node < outline.size(); ++node) {
        const std::uint32_t depth = outline[node].depth;
        if (depth == 0 || depth > open.size() + 1) throw std::logic_error("a member tree with a missing level");
        // After depths 1, 2, 3 at nodes 0 to 2, a depth of 2 at node 3 gives nodes 2 and 1 the end
        // 3, and node 0 becomes the parent.
        closeTo(depth - 1, node);
        parents_[node] = open.empty() ? NoNode : open.back();
        open.push_back(node);
    }
    closeTo(0, size());
    // isLeaf reads ends_, so this has to wait until the last open headings are closed.
    leaves_ = RankedBits(size(), [this](std::size_t node) { return isLeaf(static_cast<Node>(node)); });
}

MemberTree::Outline MemberTree::outline() const {
    Outline outline(size());
    for (Node node = 0; node < size(); ++node) {
        const Node above = parent(node);
        // A heading stands before its descendants, so outline[above] is already filled.
        outline[node] = {category(node), member(node), above == NoNode ? 1 : outline[above].depth + 1};
    }
    return outline;
}

void MemberTree::setMember(Node node, MemberId member) const {
    if (members_.empty()) members_.resize(size());
    members_[node] = member;
}

MemberTree::Node MemberTree::findMember(MemberId member) const {
    const auto found = std::find(members_.begin(), members_.end(), member);
    return found == members_.end() ? NoNode : static_cast<Node>(found - members_.begin());
}

MemberTree::Node MemberTree::findCategory(QmdsId category, Node from) const {
    if (from >= size()) return NoNode;
    const auto found = std::find(categories_.begin() + from, categories_.end(), category);
    return found == categories_.end() ? NoNode : static_cast<Node>(found - categories_.begin());
}

int MemberTree::depthOf(Node node) const {
    int depth = 1;
    for (Node above = parent(node); above != NoNode; above = parent(above)) ++depth;
    return depth;
}

MemberTree::Node MemberTree::ancestor(Node node, int depth) const {
    for (int here = depthOf(node); here > depth; --here) node = parent(node);
    return node;
}

Span MemberTree::leavesOf(Node node) const {
    if (isFlat()) return {static_cast<Position>(node), static_cast<Position>(node)};
    // Both bounds are inclusive: a heading at node 0 with two leaves has none before it and two
    // before its end, which gives 0 to 1.
    return {static_cast<Position>(leaves_.before(node)), static_cast<Position>(leaves_.before(end(node))) - 1};
}

int MemberTree::parting(Position a, Position b) const {
    Node first = leaf(a), second = leaf(b);
    int depth = std::min(depthOf(first), depthOf(second));
    first = ancestor(first, depth);
    second = ancestor(second, depth);
    // Two leaves under one heading of depth 1 part at 2; under different top headings the climb
    // ends at 1.
    for (; depth > 1 && parent(first) != parent(second); --depth) first = parent(first), second = parent(second);
    return depth;
}

}  // namespace grid
