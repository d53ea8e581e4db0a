// Which positions of an axis a list has, and where: the arithmetic between the actual list, which has all, and a
// shorter one. What the user hides is a set of leaves in one group, so the positions that remain follow by division;
// only what values hide needs a bit for each position.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "client/grid/rankedbits.h"
#include "client/grid/terms.h"

namespace grid {

class Listing {
  public:
    using Leaves = std::shared_ptr<const RankedBits>;  // those that are shown; null: all
    struct GroupLeaves {
        Position count = 0;
        Leaves shown;
        Position shownCount() const { return shown ? static_cast<Position>(shown->count()) : count; }
    };
    using BlockLeaves = std::vector<GroupLeaves>;  // the innermost first

    Listing() = default;
    // Positions whose leaves are all shown.
    explicit Listing(const std::vector<BlockLeaves>& blocks);
    // Those of them for which the bit is set.
    explicit Listing(RankedBits positions);

    Position count() const { return count_; }
    Position actual(Position listed) const;
    bool has(Position actual) const;
    Position before(Position actual) const;  // how many listed ones stand before an actual position

  private:
    struct ListedBlock {
        Position first, firstListed;
        std::vector<GroupLeaves> groups;
    };
    const ListedBlock& blockOf(Position position, Position ListedBlock::*first) const;

    Position count_ = 0;
    std::vector<ListedBlock> blocks_;
    RankedBits positions_;
    bool byPosition_ = false;
};

}  // namespace grid
