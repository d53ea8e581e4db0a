/*
 * Works out which rows of a piece belong to all required columns, to none of the excluded ones,
 * and aren't hidden by the mask. blocks() first rules out whole blocks by the required columns
 * alone. select() then finds the rows of one block, so a block that was listed can still turn out
 * empty.
 */
#include "dataserver/local/engine/selection.h"

#include <algorithm>
#include <bit>

namespace local {

std::vector<std::uint16_t> Selection::blocks() const {
    Column::BlockSet common{};
    const std::uint32_t count = Bitmaps::blocksOf(rows_);
    for (std::uint32_t word = 0; word * WordRows < count; ++word) {
        const std::uint32_t left = count - word * WordRows;
        // A shift by the full width of a word is undefined, so a full word is set apart. With 64
        // bits to a word, 70 blocks fill word 0, and word 1 gets (1 << 6) - 1, its lowest six
        // bits.
        common[word] = left < WordRows ? (Word{1} << left) - 1 : ~Word{0};
    }
    std::size_t blocks = 0;
    for (std::size_t word = 0; word < common.size(); ++word) {
        for (const auto& column : within_) common[word] &= column->filled()[word];
        blocks += static_cast<std::size_t>(std::popcount(common[word]));
    }
    std::vector<std::uint16_t> found;
    found.reserve(blocks);
    for (std::size_t word = 0; word < common.size(); ++word)
        for (Word left = common[word]; left != 0; left &= left - 1)
            found.push_back(
                static_cast<std::uint16_t>(word * WordRows + static_cast<unsigned>(std::countr_zero(left))));
    return found;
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
    // The mask comes last, so that only a hidden row that the cell would have counted denies it.
    if (!mask_.rows || rows.empty() || mask_.rows->isEmpty(block)) return;
    const unsigned before = rows.count();
    mask_.rows->subtract(block, rows);
    if (mask_.denies && rows.count() != before) denied = true;
}

}  // namespace local
