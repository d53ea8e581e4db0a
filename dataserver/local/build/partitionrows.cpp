// Rows that the caller has divided among partitions and summed up (insertion.h).
#include <algorithm>
#include <atomic>

#include "dataserver/local/build/insertion.h"
#include "dataserver/local/build/treepass.h"
#include "dataserver/local/context.h"
#include "platform/threads/workpool.h"

namespace local {

// The rows of a partition have to come in one run, since a head counts as used once it has been
// entered. With heads 5, 5, 9, 5 the second 5 returns at once and the last one fails with
// PartitionAgain. The height is taken from the first call of a run; later calls don't look at it.
Result<> Insertion::enterPartition(std::uint16_t height, std::uint32_t head) {
    if (current_ && currentHead_ == head) return {};
    if (heights_.contains(head)) return fail(Error::PartitionAgain, Location::InsertData, head);
    if (head != 0) {
        const auto category = TRY(cube_.categories.get(head));
        const auto own = std::ranges::find(categories_, category.dimension, &RowCategories::dimension);
        if (own == categories_.end()) return fail(Error::InvalidArgument, Location::InsertData, head);
        headDimension_ = static_cast<std::size_t>(own - categories_.begin());
    }
    // The partition that is left is written before current_ moves on. The head goes into heights_
    // after both calls that can fail, so one that couldn't be entered isn't noted as used.
    if (current_) TRY(write(*current_, true));
    auto to = TRY(target(head, 0));
    heights_.emplace(head, height);
    current_ = to;
    currentHead_ = head;
    return {};
}

// Keeps one bit for each category number met under the current head, so that checkHeads can ask
// the tree once for each category instead of once for each row.
void Insertion::noteFiled(std::uint32_t category) {
    std::vector<bool>& filed = current_->filed;
    if (category >= filed.size()) filed.resize(category + std::size_t{1});
    filed[category] = true;
}

Result<> Insertion::insert(std::uint16_t height, std::uint32_t head, const std::uint32_t* categories,
                           const QmdsValue* values) {
    TRY(begin(Way::ByPartition));
    TRY(enterPartition(height, head));
    TRY(number(categories));
    TRY(plan_.shape({values, cube_.measures.size()}, height == 0, row_));
    TRY(countCategories());
    TRY(checkSpecials());
    if (head != 0) noteFiled(numbers_[headDimension_]);
    return append(*current_);
}

Result<> Insertion::insert(std::uint16_t height, std::uint32_t head, const QmdsRows& rows) {
    TRY(begin(Way::ByPartition));
    TRY(enterPartition(height, head));
    if (rows.categoriesOfRow != categories_.size() + 1 || rows.valuesOfRow != cube_.measures.size())
        return fail(Error::InvalidArgument, Location::InsertData);
    // A round takes no more rows than fit before the next write is due, but at least one, so the
    // loop moves on even when waiting_ has reached writeAt_. With writeAt_ 100, waiting_ 30 and
    // 200 rows, the first round takes 70.
    for (std::uint32_t done = 0; done < rows.count;) {
        QmdsRows some = rows;
        some.count = static_cast<std::uint32_t>(
            std::min<std::size_t>(rows.count - done, writeAt_ > waiting_ ? writeAt_ - waiting_ : 1));
        some.categories += std::size_t{done} * rows.categoriesOfRow;
        some.values += std::size_t{done} * rows.valuesOfRow;
        done += some.count;
        if (TRY(insertAsTheyCome(some))) continue;
        for (std::uint32_t row = 0; row < some.count; ++row)
            TRY(insert(height, head, some.categories + std::size_t{row} * some.categoriesOfRow,
                       some.values + std::size_t{row} * some.valuesOfRow));
    }
    return {};
}

// On all cores. False: some rows need more than their numbers, so each has to be looked at.
Result<bool> Insertion::insertAsTheyCome(const QmdsRows& rows) {
    if (!plan_.isSimple()) return false;
    RowBuffer& buffer = current_->rows;
    const std::size_t before = buffer.rows();
    // The rows are made before the threads start, since growing the columns may move them. If
    // fillIn gives up, cutting back to the old length drops what it had filled in; categories that
    // got numbers meanwhile keep them.
    buffer.resize(before + rows.count);
    if (!fillIn(rows, before)) {
        buffer.resize(before);
        return false;
    }
    // Done on one thread after the fill, because noteFiled may resize the vector and its bits
    // share memory.
    if (currentHead_ != 0)
        for (std::size_t row = before; row < buffer.rows(); ++row) noteFiled(buffer.categories(headDimension_)[row]);
    waiting_ += rows.count;
    if (waiting_ >= writeAt_) TRY(writeWholeBlocks());
    return true;
}

// Looks the numbers up in two passes. The first only reads the tables of categories and lists the
// ids they lack; one thread then numbers these, and the pieces that lacked some are looked up
// again. Each piece has its own rows and its own lists. 10000 rows make 3 pieces, of 4096, 4096
// and 1808 rows.
bool Insertion::fillIn(const QmdsRows& rows, std::size_t at) {
    constexpr std::size_t PieceRows = 1 << 12;
    const std::size_t pieces = (rows.count + PieceRows - 1) / PieceRows;
    std::vector<std::vector<std::vector<std::uint32_t>>> unknown(
        pieces, std::vector<std::vector<std::uint32_t>>(categories_.size()));
    // By piece and dimension.
    const auto find = [&](std::size_t piece, std::size_t dimension) {
        const std::size_t first = piece * PieceRows, count = std::min(rows.count - first, PieceRows);
        categories_[dimension].find(rows.categories + first * rows.categoriesOfRow + dimension, rows.categoriesOfRow,
                                    std::span(current_->rows.categories(dimension)).subspan(at + first, count),
                                    unknown[piece][dimension]);
    };
    std::atomic<bool> areStored = true;
    platform::WorkPool::shared().run(pieces, [&](std::size_t piece, unsigned) {
        const std::size_t first = piece * PieceRows, end = std::min<std::size_t>(rows.count, first + PieceRows);
        if (!plan_.take(rows.values + first * rows.valuesOfRow, at + first, at + end, current_->rows))
            areStored = false;
        for (std::size_t i = 0; i < categories_.size(); ++i) find(piece, i);
    });
    if (!areStored) return false;
    // New categories get their numbers in the order in which they come.
    std::vector<std::pair<std::size_t, std::size_t>> again;
    for (std::size_t piece = 0; piece < pieces; ++piece)
        for (std::size_t i = 0; i < categories_.size(); ++i) {
            // An id may be listed more than once, also by several pieces, and then gets the same
            // number again. If one is refused, false sends the whole batch to the insert of single
            // rows.
            for (const std::uint32_t id : unknown[piece][i])
                if (!categories_[i].number(id)) return false;
            if (!unknown[piece][i].empty()) again.emplace_back(piece, i);
        }
    platform::WorkPool::shared().run(again.size(),
                                     [&](std::size_t i, unsigned) { find(again[i].first, again[i].second); });
    // Asked last, because an id numbered just now may be the first special one.
    return std::ranges::none_of(categories_, &RowCategories::hasSpecials);
}

constexpr std::uint16_t HighestLevel = 15;  // a category's flags have four bits for it

// The caller counts from the finest partitions up, the cube from the whole cube down. A head's category knows its
// level.
Result<> Insertion::setLevels() {
    const auto summary = heights_.find(0);
    for (const auto& [head, height] : heights_) {
        if (head == 0) continue;
        PartitionEntry& partition = cube_.partitions[targets_.at(head).partition];
        if (partition.level != 0) continue;  // as an earlier build has set it
        // Head 0 must be among the heights, as levels are counted from it. If its height is 3, a
        // head of height 1 gets level 2. A head of height 3 would get level 0, which stands for no
        // head, and is refused.
        if (summary == heights_.end() || height >= summary->second || summary->second - height > HighestLevel)
            return fail(Error::PartitionLevelTooHigh, Location::InsertData, head);
        partition.level = static_cast<std::uint16_t>(summary->second - height);
        partition.state.changed = true;
        auto category = TRY(cube_.categories.get(head));
        setPartitionLevel(category, partition.level);
        TRY(cube_.categories.update(category));
        walkAtCommit(cube_, category.dimension);
    }
    return {};
}

// Readers look for a category's rows in the partition of the head above it, so rows that came with another head would
// be missing from its cells.
Result<> Insertion::checkHeads() {
    for (auto& [head, target] : targets_) {
        if (target.filed.empty()) continue;
        const auto category = TRY(cube_.categories.get(head));
        const auto own = std::ranges::find(categories_, category.dimension, &RowCategories::dimension);
        for (std::size_t number = 0; number < target.filed.size(); ++number) {
            if (!target.filed[number]) continue;
            const std::uint32_t id = own->ids()[number];
            auto below = TRY(cube_.links.isBelow(head, id));
            if (!below) return fail(Error::PartitionsOverlap, Location::InsertData, id);
        }
        // Cleared once checked, so a later call asks only about categories filed since.
        target.filed.clear();
    }
    return {};
}

}  // namespace local
