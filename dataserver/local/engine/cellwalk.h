// Gives the totals of cells that are asked for one by one, as a loop over the rows and columns of a table does. Once
// their rows have cost a good part of what one pass over all takes, the cells around are worked out in such a pass and
// kept: all combinations of the categories beside those that were asked for.
//
// Whoever asks here and there loses such a pass now and then, but more and more rarely.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "dataserver/local/engine/crosstab.h"
#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;

class CellWalk {
  public:
    CellWalk(CubeConnection& cube, StoredCells& stored) : cube_(cube), stored_(stored) {}

    // As StoredCells has it.
    Result<Total> total(const RowQuery& query);

  private:
    using Ids = std::vector<std::uint32_t>;
    Result<> workOutAround(const RowQuery& query);
    Result<std::optional<Crosstab>> cellsAround(const RowQuery& query);
    // The categories as far below the root as this one. None: there are more than `most`.
    Result<Ids> layerOf(const CategoryRecord& category, std::size_t most);

    CubeConnection& cube_;
    StoredCells& stored_;
    std::array<RowQuery, 32> recent_;
    std::size_t queries_ = 0;
    std::uint64_t spent_ = 0, found_ = 0;  // since the last pass; in rows, and cells that it has saved
    std::uint64_t patience_ = 1;
};

}  // namespace local
