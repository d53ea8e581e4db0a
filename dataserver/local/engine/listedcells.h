// All cells of some lists: each has one id of every list. Crosstabs ask for such cells, and most of a large one are
// empty, so these are only told together.
//
//     ListedCells(cube).compute({products, months, {Revenue}}, values);
//
// The lists are divided into ids that are alike (all plain categories of one dimension, say). A block of combinations
// of these is one pass over the rows (crosstab.h) where rows are all that its cells need; other cells are computed as
// ManyCells does.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "dataserver/local/engine/crosstab.h"
#include "dataserver/local/engine/manycells.h"

namespace local {

// The cells that combine some ids of each list. Cells are numbered through all lists; the last one changes fastest.
struct CellBlock {
    std::vector<std::vector<std::uint64_t>> steps;  // of each list, what its ids add to a cell's number

    std::uint64_t size() const;
    void fill(std::span<QmdsValue> values, const QmdsValue& value) const;
};

class ListedCells {
  public:
    using Lists = std::vector<std::vector<std::uint32_t>>;

    // Who wants the cells.
    class Receiver {
      public:
        virtual ~Receiver() = default;
        // All cells of the block have this value but those that get one of their own afterwards. False: all are to get
        // their own.
        virtual bool common(const CellBlock& block, const QmdsValue& value) = 0;
        // Several threads tell values at once, each those of other cells.
        virtual void value(std::uint64_t cell, const QmdsValue& value) = 0;
        // Cells that nobody waits for any more may be left out.
        virtual bool wants(std::uint64_t) const { return true; }
    };

    // `goesOn` may stop the work: Interrupted.
    explicit ListedCells(CubeConnection& cube, std::function<bool()> goesOn = {});

    Result<> compute(const Lists& lists, Receiver& receiver);
    // One value for each cell.
    Result<> compute(const Lists& lists, std::span<QmdsValue> values);

  private:
    // Ids of one list that are alike.
    struct Part {
        PlainIds::Id kind;
        std::vector<std::uint32_t> ids, categories;
        std::vector<std::uint64_t> steps;
    };
    struct Block {
        std::size_t measure = 0;
        bool reversed = false;
        Crosstab crosstab;
        CellBlock cells;
    };
    Result<> divide(const Lists& lists);
    Result<> computeBlocks(Receiver& receiver, std::vector<const Part*>& chosen);
    std::optional<Block> plainBlock(std::span<const Part* const> chosen);
    Result<bool> compute(Block& block, Receiver& receiver);
    Result<> computeEach(std::span<const Part* const> chosen, Receiver& receiver);

    CubeConnection& cube_;
    Cells& all_;
    std::function<bool()> goesOn_;
    PlainIds plainIds_;
    bool contextIsPlain_ = true;
    std::vector<std::vector<Part>> parts_;  // of each list
    std::vector<bool> isCommon_;            // the list has one category, which narrows all cells as the context does
};

// The lists whose combinations some cells are, in this order. `ends` tells where the ids of each cell end.
std::optional<ListedCells::Lists> listsOf(std::span<const std::uint32_t> ids, std::span<const std::uint32_t> ends);

}  // namespace local
