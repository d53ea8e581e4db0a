#include "dataserver/local/engine/selection.h"

#include <algorithm>

namespace local {

std::vector<std::uint16_t> Selection::blocks() const {
    std::vector<std::uint16_t> blocks;
    for (std::uint16_t block = 0; block < Bitmaps::blocksOf(rows_); ++block)
        if (std::none_of(within_.begin(), within_.end(),
                         [block](const auto& column) { return column->isEmpty(block); }))
            blocks.push_back(block);
    return blocks;
}

void Selection::select(unsigned block, RowSet& rows, bool& denied) const {
    const auto isEmpty = [block](const auto& column) { return column->isEmpty(block); };
    if (std::any_of(within_.begin(), within_.end(), isEmpty)) return rows.clear();
    if (within_.empty())
        rows.fill(std::min<std::uint32_t>(cubestore::BlockRows, rows_ - block * std::uint32_t{cubestore::BlockRows}));
    else
        within_.front()->load(block, rows);
    for (std::size_t i = 1; i < within_.size() && !rows.empty(); ++i) within_[i]->intersect(block, rows);
    for (std::size_t i = 0; i < without_.size() && !rows.empty(); ++i) without_[i]->subtract(block, rows);
    if (!mask_.rows || rows.empty() || mask_.rows->isEmpty(block)) return;
    const unsigned before = rows.count();
    mask_.rows->subtract(block, rows);
    if (mask_.denies && rows.count() != before) denied = true;
}

}  // namespace local
