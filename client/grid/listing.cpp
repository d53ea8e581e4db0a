/*
 * Translates positions between the full list of an axis and one with some left out, in both
 * directions: before(actual(n)) is n for a listed n. A listing is built either from blocks of
 * groups, where positions are split into one leaf number per group by division, or from one bit
 * for each position; byPosition_ says which. For blocks, the constructor adds up where each begins
 * in both lists, and the other methods look up the block first and then work within it.
 */
#include "client/grid/listing.h"

#include <algorithm>

namespace grid {

// A block of an inner group with 3 leaves, of which 2 are shown, and an outer one with 4 has 12
// positions and 8 listed. The next block then begins at 12 and 8. A block without groups has none.
Listing::Listing(const std::vector<BlockLeaves>& blocks) {
    Position first = 0;
    for (const BlockLeaves& leaves : blocks) {
        Position positions = leaves.empty() ? 0 : 1, listed = positions;
        for (const GroupLeaves& group : leaves) positions *= group.count, listed *= group.shownCount();
        blocks_.push_back({first, count_, leaves});
        first += positions;
        count_ += listed;
    }
}

// The bits are counted before they are moved away only because count_ is declared before
// positions_.
Listing::Listing(RankedBits positions)
    : count_(static_cast<Position>(positions.count())), positions_(std::move(positions)), byPosition_(true) {}

// The last block that begins at or before the position. Blocks without any listed position share their first one with
// the next block, so this never finds them by a listed position.
const Listing::ListedBlock& Listing::blockOf(Position position, Position ListedBlock::*first) const {
    // Needs at least one block and a position that is not negative, or there would be no block to
    // step back to.
    const auto behind =
        std::upper_bound(blocks_.begin(), blocks_.end(), position,
                         [first](Position wanted, const ListedBlock& each) { return wanted < each.*first; });
    return *std::prev(behind);
}

Position Listing::actual(Position listed) const {
    if (listed < 0 || listed >= count_) return NoPosition;
    if (byPosition_) return static_cast<Position>(positions_.find(static_cast<std::size_t>(listed)));
    const ListedBlock& block = blockOf(listed, &ListedBlock::firstListed);
    // With leaves 0 and 2 shown of an inner 3, and an outer 4, listed 5 splits into 1 and 2. The
    // inner 1 is leaf 2, so the result is 2 + 3 * 2 = 8.
    Position rest = listed - block.firstListed, result = block.first, inner = 1;
    for (const GroupLeaves& group : block.groups) {
        const Position number = rest % group.shownCount();
        rest /= group.shownCount();
        result += inner * (group.shown ? static_cast<Position>(group.shown->find(number)) : number);
        inner *= group.count;
    }
    return result;
}

// One hidden leaf in any group is enough to leave the position out. The range is not checked: the
// position must be on the axis.
bool Listing::has(Position actual) const {
    if (byPosition_) return positions_[static_cast<std::size_t>(actual)];
    const ListedBlock& block = blockOf(actual, &ListedBlock::first);
    Position rest = actual - block.first;
    for (const GroupLeaves& group : block.groups) {
        if (group.shown && !(*group.shown)[static_cast<std::size_t>(rest % group.count)]) return false;
        rest /= group.count;
    }
    return true;
}

Position Listing::before(Position actual) const {
    if (byPosition_) return static_cast<Position>(positions_.before(static_cast<std::size_t>(actual)));
    if (blocks_.empty()) return 0;
    const ListedBlock& block = blockOf(actual, &ListedBlock::first);
    // From the outermost group inwards: what lies wholly before, until a leaf is left out.
    Position inner = 1, innerListed = 1;
    for (const GroupLeaves& group : block.groups) inner *= group.count, innerListed *= group.shownCount();
    Position rest = actual - block.first, result = block.firstListed;
    // Behind the last block everything listed stands before. This also ends blocks without
    // positions before anything is divided by a count of 0.
    if (rest >= inner) return count_;
    for (std::size_t i = block.groups.size(); i-- > 0;) {
        const GroupLeaves& group = block.groups[i];
        // Nothing in this block is listed, and the next line but one would divide by 0.
        if (group.shownCount() == 0) return result;
        inner /= group.count;
        innerListed /= group.shownCount();
        const auto leaf = static_cast<std::size_t>(rest / inner);
        rest %= inner;
        result += innerListed * (group.shown ? static_cast<Position>(group.shown->before(leaf)) : Position(leaf));
        // Nothing below a hidden leaf is listed, so the inner groups add no more. In the block of
        // 3 and 4 above, position 7 gives 2 * 2 for the outer leaf 2 and 1 for the hidden inner
        // leaf 1: 5.
        if (group.shown && !(*group.shown)[leaf]) return result;
    }
    return result;
}

}  // namespace grid
