/*
 * Finds and stores cells through a map of iterators into a list kept in order of use; splicing
 * moves a node and leaves those iterators valid.
 */
#include "client/grid/cellcache.h"

namespace grid {

CellCache::Cell* CellCache::find(std::uint32_t row, std::uint32_t column) {
    const auto found = places_.find(keyOf(row, column));
    if (found == places_.end()) return nullptr;
    cells_.splice(cells_.begin(), cells_, found->second);
    return &*found->second;
}

void CellCache::put(std::uint32_t row, std::uint32_t column, const QmdsValue& value) {
    if (Cell* known = find(row, column)) {
        *known = {row, column, value};
        return;
    }
    if (cells_.size() < size_) {
        cells_.emplace_front();
    } else {
        // The old key must go while the last node still names its cell, for that node is then
        // reused.
        places_.erase(keyOf(cells_.back().row, cells_.back().column));
        cells_.splice(cells_.begin(), cells_, std::prev(cells_.end()));
    }
    cells_.front() = {row, column, value};
    places_[keyOf(row, column)] = cells_.begin();
}

}  // namespace grid
