// Many cells at once, as crosstabs, rankings and checks for empty cells ask for them. They have the values that single
// queries give, to the last byte.
//
//     ManyCells cells(cube);
//     for (...) cells.add(ids);
//     TRY(cells.compute(values));
//
// All combinations of some lists are recognised and go to ListedCells. Of other cells, those that are nothing but
// stored rows go to the pass right away. What the rest needs of stored rows is found out first and joins the pass.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "dataserver/local/engine/cellpass.h"
#include "dataserver/local/engine/cells.h"
#include "dataserver/local/engine/plainids.h"

namespace local {

class ManyCells {
  public:
    // `goesOn` may stop the work: Interrupted.
    explicit ManyCells(CubeConnection& cube, std::function<bool()> goesOn = {});

    // The ids of one cell, as in Cells::value().
    void add(std::span<const std::uint32_t> ids) {
        ids_.insert(ids_.end(), ids.begin(), ids.end());
        ends_.push_back(static_cast<std::uint32_t>(ids_.size()));
    }
    std::size_t size() const { return ends_.size(); }

    // One value for each cell. A cell that can't be asked for (unknown ids, no measure) has the state Error.
    Result<> compute(std::span<QmdsValue> values);
    // The same, each cell for itself, also when they are all combinations of some lists.
    Result<> computeEach(std::span<QmdsValue> values);

  private:
    struct Plain {
        std::size_t measure;
        CellGroup group;
        std::vector<std::uint32_t> cells;
        std::vector<bool> reversed;
    };

    std::span<const std::uint32_t> idsOf(std::size_t cell) const {
        const std::uint32_t begin = cell == 0 ? 0 : ends_[cell - 1];
        return {ids_.data() + begin, ends_[cell] - begin};
    }
    bool addPlain(std::size_t cell);
    Plain& groupOf(std::size_t measure, std::uint16_t partition);
    Result<> computePlain(std::span<QmdsValue> values);
    Result<> computeOthers(std::span<const std::uint32_t> cells, std::span<QmdsValue> values);

    CubeConnection& cube_;
    Cells& all_;
    std::function<bool()> goesOn_;
    std::vector<std::uint32_t> ids_, ends_;

    PlainIds plainIds_;
    std::vector<Plain> plain_;
    std::vector<const PlainIds::Id*> row_;  // of the cell at hand, for each dimension
};

}  // namespace local
