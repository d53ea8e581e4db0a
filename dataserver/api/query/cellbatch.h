// Many cells, asked for at once: whoever needs values names the coordinates here, and the batch knows how this driver
// gives them best.
//
//   VQuery   the driver answers all combinations of some lists; cells that make such a block are found and asked
//   together XQuery   the cells go as a program Query    one by one
//
// It alone knows what stands for dynamic categories and rollup groups.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "dataserver/api/query/queryrun.h"
#include "dataserver/util/program.h"
#include "dataserver/util/summary.h"

namespace qmds::api {

class CellBatch {
  public:
    explicit CellBatch(QueryRun& run) : run_(run) {}

    // A cell at these coordinates, in the query context: what stands before a "query" in a program, then a member.
    void add(std::span<const DomainPart> domain, std::span<const QmdsId> member = {});
    std::size_t size() const { return values_; }

    // One value for each cell. A cell that can't be asked for is an error of state.
    Result<> compute(std::span<QmdsValue> values);

  private:
    // Cells that make one value.
    struct Fold {
        std::uint32_t value, first, count;
        std::optional<RollupKind> kind;  // none: they can't be combined
    };
    // Neighbouring cells that are all combinations of some lists, the last one varying fastest.
    struct Axis {
        std::uint32_t position, count;
        bool operator==(const Axis&) const = default;
    };
    struct Block {
        std::uint32_t first, count;  // in order_
        std::vector<Axis> axes;
    };
    using Lists = std::vector<std::vector<QmdsId>>;

    std::span<const QmdsId> cell(std::size_t index) const {
        const std::uint32_t begin = index == 0 ? 0 : ends_[index - 1];
        return {ids_.data() + begin, ends_[index] - begin};
    }
    std::span<const QmdsId> ordered(std::size_t place) const { return cell(order_[place]); }

    // What one coordinate becomes: each of the lists is an alternative, and their cells are combined.
    Result<> resolveGroup(std::span<const DomainPart> group, Lists& alternatives, State& state);
    Result<> addResolved(std::span<const DomainPart> domain, std::span<const QmdsId> member);
    Result<> resolveDynamic(QmdsId id, std::vector<QmdsId>& ids, State& state) const;
    std::optional<RollupKind> rollupOf(std::span<const QmdsId> ids) const;

    Result<> computeCells(std::span<QmdsValue> values);
    std::optional<Result<>> askInBlocks(std::span<QmdsValue> values);
    std::optional<Result<>> askAsProgram(std::span<QmdsValue> values);
    Result<> askSingly(std::span<const std::uint32_t> cells, std::span<QmdsValue> values);

    std::vector<Block> findBlocks() const;
    bool joinNeighbours(std::vector<Block>& blocks) const;
    std::optional<std::uint32_t> onlyDifference(const Block& block, const Block& next) const;
    Lists listsOf(const Block& block) const;
    bool leaveOutUpper(Lists& lists);

    QueryRun& run_;
    std::uint32_t values_ = 0;
    std::vector<QmdsId> ids_;
    std::vector<std::uint32_t> ends_;
    std::vector<std::uint32_t> order_;  // in which the cells are asked for

    // Only when some value isn't simply a cell's:
    std::vector<std::uint32_t> valueOf_;  // of each cell, or NoValue
    std::vector<Fold> folds_;
    std::vector<std::pair<std::uint32_t, State>> states_;  // values that are known without asking
    Result<> taken_;                                       // whether all cells could be added
};

}  // namespace qmds::api
