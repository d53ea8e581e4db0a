// Where a dimension is cut to keep the totals of what lies above: the categories that are so many steps below its root,
// and leaves that are nearer. Only what lies above a cut is walked through, so large dimensions cost no more than small
// ones.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "dataserver/local/engine/rowowners.h"
#include "dataserver/local/errors.h"
#include "dataserver/local/records/storedrecords.h"

namespace local {

class CubeConnection;

class DimensionCut {
  public:
    // No cut has more than `most` categories.
    static Result<DimensionCut> make(CubeConnection& cube, const DimensionRecord& dimension, std::size_t most);

    std::uint32_t dimension() const { return dimension_; }
    // The cut is so many steps below the root at first, and can be made one step lower.
    std::size_t steps() const { return steps_; }
    bool canGoLower() const { return steps_ + 1 < cuts_.size(); }
    std::size_t size(std::size_t steps) const { return cuts_[steps].size(); }
    void goLower() { ++steps_; }

    // Some of its rows belong to another category of the cut as well, as in a second drill path. It isn't told apart
    // any more, and neither is what lies above it; the root always is.
    void leaveOut(std::uint32_t id) { leftOut_.insert(id); }
    // So are categories above the cut that hang below one of it as well: their own rows are also that one's.
    Result<> leaveOutThoseBelow(CubeConnection& cube);

    // The categories of the cut, then those above, which may have rows of their own. The root takes all that are left.
    OwnerCategories owners() const;
    // For owner 0, which is none, and each of these, the categories that have all of its rows.
    std::vector<std::vector<std::uint32_t>> above() const;

  private:
    std::uint32_t dimension_ = 0;
    std::size_t steps_ = 0;
    std::vector<std::vector<std::uint32_t>> cuts_;  // by steps
    std::unordered_map<std::uint32_t, std::vector<std::uint32_t>> children_;
    std::unordered_set<std::uint32_t> leftOut_;
};

}  // namespace local
