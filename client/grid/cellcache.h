// The cells of one layer that were used last. A cell is named by the keys of its row and column, so it is found again
// after its axis was sorted or parts of it were hidden.
#pragma once

#include <cstdint>
#include <list>
#include <unordered_map>

#include "dataserver/util/value.h"

namespace grid {

class CellCache {
  public:
    struct Cell {
        std::uint32_t row = 0, column = 0;
        QmdsValue value;
    };

    // At least two cells are kept.
    explicit CellCache(std::size_t size) : size_(size < 2 ? 2 : size) {}

    // Null: it isn't there. Good until the next put().
    Cell* find(std::uint32_t row, std::uint32_t column);
    void put(std::uint32_t row, std::uint32_t column, const QmdsValue& value);

  private:
    static std::uint64_t keyOf(std::uint32_t row, std::uint32_t column) { return std::uint64_t{row} << 32 | column; }

    using Cells = std::list<Cell>;  // the one used last in front
    std::size_t size_;
    Cells cells_;
    std::unordered_map<std::uint64_t, Cells::iterator> places_;
};

}  // namespace grid
