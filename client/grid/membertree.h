// The members of one dimension on an axis as arrays in display order, and the arithmetic between them: which leaf is
// where, which headings stand over it. A leaf is a member without children; the leaves are what the tree adds to the
// axis. It knows no labels, formats or hiding.
//
// Levels count from 0, the innermost. A member at depth d (1 for the top ones) in a tree of L levels is a heading of
// level L - d; a leaf above the lowest level fills the levels below it.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "client/grid/rankedbits.h"
#include "client/grid/terms.h"

namespace grid {

class MemberTree {
  public:
    using Node = std::uint32_t;  // a member's place in display order, headings before what lies below them
    static constexpr Node NoNode = 0xFFFFFFFF;

    // A tree is told, and taken apart for changes, as an indented list.
    struct Entry {
        QmdsId category = 0;  // 0: the member stands for an expression
        MemberId member = 0;  // 0: nobody has asked for it yet
        std::uint32_t depth = 1;
    };
    using Outline = std::vector<Entry>;

    MemberTree() = default;
    explicit MemberTree(std::vector<QmdsId> categories);  // one level
    // Each entry is at most one deeper than the one before it.
    explicit MemberTree(const Outline& outline);
    Outline outline() const;

    Node size() const { return static_cast<Node>(categories_.size()); }
    int depth() const { return depth_; }  // of its deepest member; 0 for an empty tree

    QmdsId category(Node node) const { return categories_[node]; }
    std::span<const QmdsId> categories() const { return categories_; }
    MemberId member(Node node) const { return members_.empty() ? 0 : members_[node]; }
    void setMember(Node node, MemberId member) const;
    Node findMember(MemberId member) const;
    Node findCategory(QmdsId category, Node from = 0) const;

    Node parent(Node node) const { return isFlat() ? NoNode : parents_[node]; }
    Node end(Node node) const { return isFlat() ? node + 1 : ends_[node]; }  // behind its last descendant
    bool isLeaf(Node node) const { return end(node) == node + 1; }
    int depthOf(Node node) const;
    Node ancestor(Node node, int depth) const;  // at that depth; the node itself when it isn't deeper

    // Leaves have numbers of their own, from 0.
    Position leaves() const { return static_cast<Position>(isFlat() ? size() : leaves_.count()); }
    Node leaf(Position number) const { return isFlat() ? static_cast<Node>(number) : Node(leaves_.find(number)); }
    Span leavesOf(Node node) const;
    // The lowest depth at which different headings stand over two different leaves.
    int parting(Position a, Position b) const;

  private:
    bool isFlat() const { return depth_ <= 1; }

    int depth_ = 0;
    std::vector<QmdsId> categories_;
    mutable std::vector<MemberId> members_;  // empty while nobody asked
    // Of trees with more than one level.
    std::vector<Node> parents_, ends_;
    RankedBits leaves_;
};

}  // namespace grid
