// An axis as one frame or chart shows it: without some of its positions. Display indexes count what is left. Without a
// filter it is the axis itself, at no cost; with one it is worked out anew when it is asked after the axis has changed.
#pragma once

#include <cstdint>

#include "client/grid/axis.h"
#include "client/grid/rankedbits.h"

namespace grid {

struct Filter {
    bool withoutSummaries = false;        // positions of which the innermost member is one
    bool withoutNestedSummaries = false;  // those at which an outer heading is one
    std::uint32_t withoutLevels = 0;      // bit n: those whose innermost heading of its own is of level n

    bool withoutRanks = false;

    explicit operator bool() const {
        return withoutSummaries || withoutNestedSummaries || withoutLevels != 0 || withoutRanks;
    }
    bool operator==(const Filter&) const = default;
};

class AxisView {
  public:
    explicit AxisView(const Axis& axis, Filter filter = {}) : axis_(axis), filter_(filter) {}

    const Axis& axis() const { return axis_; }
    const Filter& filter() const { return filter_; }
    void setFilter(Filter filter);

    Position count() const;
    Position position(Position index) const;  // -1 outside
    Position index(Position position) const;  // -1 when it is filtered out

    // The questions of Axis by display index. The first two never reach the number of levels.
    int starts(Position index) const;
    int ends(Position index) const;
    Span span(Position index, int level) const;
    int levels(Position index) const { return axis_.levels(position(index)); }
    MemberId at(Position index, int level) const { return axis_.at(position(index), level); }
    bool joined(Position index, int level) const { return axis_.joined(position(index), level); }
    std::uint32_t key(Position index) const { return axis_.key(position(index)); }

  private:
    const RankedBits* shown() const;  // null: all

    const Axis& axis_;
    Filter filter_;
    mutable RankedBits shown_;
    mutable std::uint64_t version_ = 0;  // of the axis for which that was worked out; 0: none
};

}  // namespace grid
