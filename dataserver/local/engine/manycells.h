// Many cells at once, as crosstabs, rankings and checks for empty cells ask for them. They have the values that single
// queries give, to the last byte.
//
//     ManyCells cells(cube);
//     for (...) cells.add(ids);
//     LOCAL_TRY(cells.compute(values));
//
// Cells that are nothing but stored rows go to the pass right away. What others need of stored rows is found out first
// and joins the pass.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <unordered_map>
#include <vector>

#include "dataserver/local/engine/cellpass.h"
#include "dataserver/local/engine/cells.h"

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

  private:
    static constexpr std::uint32_t Nowhere = 0xFFFFFFFF;

    // What an id means, looked up once.
    struct Known {
        std::uint32_t measure = Nowhere;  // place in the cube's table
        bool plain = false;               // rows are all that is needed; so below
        bool reverses = false;
        std::size_t dimension = 0;
        std::uint32_t category = 0;  // 0: the root, which has all rows
        std::uint16_t partition = 0, partitionLevel = 0;
    };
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
    const Known& lookUp(std::uint32_t id);
    bool isPlain(std::size_t measure);
    bool addPlain(std::size_t cell);
    Plain& groupOf(std::size_t measure, std::uint16_t partition);
    Result<> computePlain(std::span<QmdsValue> values);
    Result<> computeOthers(std::span<const std::uint32_t> cells, std::span<QmdsValue> values);

    CubeConnection& cube_;
    Cells& all_;
    std::function<bool()> goesOn_;
    std::vector<std::uint32_t> ids_, ends_;

    std::unordered_map<std::uint32_t, Known> known_;
    std::vector<Plain> plain_;
    std::vector<signed char> plainMeasures_;  // 1 yes, 0 no, -1 not known yet
    std::vector<const Known*> context_;       // for each dimension; null: not named
    std::vector<const Known*> unnamed_;       // what stands for a dimension that isn't named
    std::vector<const Known*> row_;
    bool contextIsPlain_ = true;
};

}  // namespace local
