// One dimension on an axis, and an axis' content: what undo and files bring back. All of it are plain values that share
// their long lists, so a copy costs next to nothing and a change can be taken back by it.
//
// In a Reporter report the tree is what the user put there. In an Explorer report it follows from the group's owner:
// the owner's children, then the owner as their total. It can be thrown away and filled anew at any time; what members
// have of their own is remembered beside it.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "client/grid/membertree.h"
#include "client/grid/sortsettings.h"
#include "client/grid/terms.h"

namespace grid {

struct GroupLevel {
    int extent = NoExtent;
    bool summaryHidden = false;
    bool operator==(const GroupLevel&) const = default;
};

// A calculation, rank or forecast in an Explorer group. It stands behind what it follows, or, where that is the total,
// before it.
struct Follower {
    MemberId member = 0;
    QmdsId category = 0;       // 0: the total, whichever category that is
    MemberId calculation = 0;  // follows this one instead
};

// A category of an Explorer group that has something of its own, whether it is shown now or not.
struct Remembered {
    QmdsId category = 0;
    MemberId member = 0;
    bool isSummary = false;
};

// Categories in the order into which the user brought them once; those that came later stand behind them.
using KeptOrder = std::shared_ptr<const std::vector<QmdsId>>;

struct Group {
    std::shared_ptr<const MemberTree> tree = std::make_shared<MemberTree>();
    std::vector<GroupLevel> levels{1};  // the innermost first; never fewer than the tree is deep

    // Of Explorer reports.
    QmdsId dimension = 0;
    QmdsId owner = 0;
    Path path = Path::Main;  // by which the owner's children are taken
    std::vector<Follower> followers;
    KeptOrder order;                                            // null: the cube's
    std::shared_ptr<const std::vector<Remembered>> remembered;  // by category; null: none

    void show(QmdsId category) {
        if (category != owner) order = nullptr;
        owner = category;
    }
    int levelCount() const { return static_cast<int>(levels.size()); }
};

// The innermost first. The block has a position for each combination of leaves.
using Block = std::vector<Group>;

inline constexpr std::int64_t MostPositions = 0x7FFFFFFF;
// How many positions the blocks have; above MostPositions for anything that is too much.
std::int64_t countPositions(const std::vector<Block>& blocks);

struct AxisContent {
    std::vector<Block> blocks;
    int extent = NoExtent;         // of all headings together
    int headingExtent = NoExtent;  // where they share one column
    SortSettings sort;
    OtherSettings other;
};

}  // namespace grid
