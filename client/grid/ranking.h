// The ordinals of a report's ranks. A rank stands beside the member by whose values it numbers the positions of the
// other axis: equal values share an ordinal, the next one counts all before it. Summaries, "Other", ranks and forecasts
// have none.
//
// The ranking that was applied last governs its axis: with a count, the positions without an ordinal are hidden, and an
// axis of one level is put in the order of the ordinals.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "client/grid/axis.h"
#include "client/grid/rankinfo.h"

namespace grid {

class Ranking {
  public:
    explicit Ranking(GridState& state) : state_(state) {}

    // Of a position of the other axis' actual list, by the rank with this key; 0 for none.
    int ordinal(std::uint32_t rankKey, Position other) const;

    // Works out all ranks of the current layer, orders and marks the axes that they govern.
    void refresh();
    // Actual positions that a ranking hides; empty when none does.
    const std::vector<bool>& hidden(AxisId axis) const { return results_->hidden[static_cast<std::size_t>(axis)]; }

    // What refresh() worked out, for whoever takes a change back.
    using Ordinals = std::shared_ptr<const std::vector<std::int32_t>>;
    struct Results {
        std::unordered_map<std::uint32_t, Ordinals> ordinals;  // by the key of the rank's position
        std::array<std::vector<bool>, 2> hidden;
        std::array<bool, 2> isOrdered{};  // the axis stands in the order of its ordinals
    };
    const std::shared_ptr<const Results>& results() const { return results_; }
    void setResults(std::shared_ptr<const Results> results) { results_ = std::move(results); }
    // The ordinals by what the dimension line shows now. Order and hiding stay as they are.
    void renumber();

  private:
    struct Rank {
        const Axis* axis;
        Axis::Home home;  // with its position, until the axis gets another order
        Position position;
        MemberId member;
        std::uint32_t key;
    };
    std::vector<Rank> allRanks() const;
    bool holdsOrdinals(PoolNumber expression) const;
    bool holdsOrdinals(const Axis& axis) const;
    Position deciderOf(const Rank& rank) const;
    RankInfo infoOf(const Rank& rank) const;
    enum class Fixing : bool { No, Yes };  // of the ordinals of ranks that aren't repeated
    void number(const Rank& rank, Fixing fixing, Results& results);
    void numberAll(const std::vector<Rank>& ranks, Fixing fixing, Results& results);
    std::vector<std::int32_t> rank(const Axis& ranked, Position decider, const RankInfo& info) const;
    bool holdsStill(const FixedRanks& fixed) const;
    FixedRanks fix(const Axis& ranked, const std::vector<std::int32_t>& ordinals) const;
    std::vector<std::int32_t> fixedOrdinals(const Axis& ranked, const FixedRanks& fixed) const;
    void returnToCubeOrder(AxisId axis);
    void govern(const Rank& rank, const std::vector<Rank>& ranks, Results& results);
    std::vector<MemberTree::Node> orderBy(Axis& ranked, const std::vector<std::int32_t>& ordinals, SortOrder order);

    GridState& state_;
    std::shared_ptr<const Results> results_ = std::make_shared<Results>();
};

}  // namespace grid
