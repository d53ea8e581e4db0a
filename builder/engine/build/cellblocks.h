// The cells of a sorted set of records, many at a time: they are merged on all cores.
//
//     CellBlocks blocks(records, rules);
//     for (auto cells = blocks.next(); !cells.empty(); cells = blocks.next()) ...
#pragma once

#include <memory>
#include <span>

#include "builder/engine/build/cellmerger.h"

namespace engine {

class CellBlocks {
  public:
    CellBlocks(WorkSet& records, const MergeRules& rules);

    // The next cells, in pieces that follow one another; no piece behind the last cell. Good until the next call.
    std::span<Records> next();

    // How often the sum of a value wrapped or its weights were zero, by value.
    std::vector<std::uint32_t> overflows() const;

  private:
    bool beginsCell(std::span<const std::byte> records, std::size_t place) const;
    void merge(std::span<const std::byte> records, std::size_t first, std::size_t end, CellMerger& merger,
               Records& cells) const;
    std::vector<std::size_t> divide(std::span<const std::byte> records) const;

    WorkSet& records_;
    bool merges_;
    std::vector<std::unique_ptr<CellMerger>>
        mergers_;  // by piece; the first one goes on with the last block's last cell
    std::vector<Records> pieces_;
    bool ended_ = false;
};

}  // namespace engine
