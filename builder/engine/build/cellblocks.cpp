/*
 * Merges blocks of records, in which those of one cell lie together, into cells on the shared
 * pool. next() takes a block, divide() cuts it where cells begin, and merge() fills one of pieces_
 * with a merger of its own for each cut. The last merger stays open, as its cell may go on in the
 * next block, and moves to the front to take that block's first piece. What next() returns lies in
 * pieces_ and lasts until the next call; an empty span is the end.
 */
#include "builder/engine/build/cellblocks.h"

#include <algorithm>
#include <cstring>

#include "platform/threads/workpool.h"

namespace engine {

CellBlocks::CellBlocks(WorkSet& records, const MergeRules& rules) : records_(records), merges_(rules.merges) {
    constexpr std::size_t PiecesOfThread = 2;  // so that none waits long for the last one
    mergers_.resize(PiecesOfThread * platform::WorkPool::shared().threads());
    for (auto& merger : mergers_) merger = std::make_unique<CellMerger>(records.layout(), rules);
    pieces_.resize(mergers_.size());
}

std::span<Records> CellBlocks::next() {
    while (!ended_) {
        for (Records& piece : pieces_) piece.clear();
        const std::span<const std::byte> records = records_.nextBlock();
        if (records.empty()) {
            ended_ = true;
            mergers_.front()->finish(pieces_.front());
            if (pieces_.front().empty()) break;
            return std::span(pieces_).first(1);
        }
        const std::vector<std::size_t> starts = divide(records);
        const std::size_t last = starts.size() - 2;
        platform::WorkPool::shared().run(last + 1, [&](std::size_t piece, unsigned) {
            merge(records, starts[piece], starts[piece + 1], *mergers_[piece], pieces_[piece]);
            if (piece != last) mergers_[piece]->finish(pieces_[piece]);
        });
        std::swap(mergers_.front(), mergers_[last]);
        // A block that lies wholly within one cell may give no output yet, and an empty span would
        // pass for the end.
        if (std::ranges::any_of(pieces_, [](const Records& piece) { return !piece.empty(); }))
            return std::span(pieces_).first(last + 1);
    }
    return {};
}

// While cells are merged, place must be at least 1, as the record before it is read.
bool CellBlocks::beginsCell(std::span<const std::byte> records, std::size_t place) const {
    const std::byte* const record = &records[place * records_.layout().size()];
    return !merges_ ||
           std::memcmp(record - records_.layout().size(), record, records_.layout().cell * sizeof(std::uint32_t)) != 0;
}

// Most records are cells as they are, and need no merger.
void CellBlocks::merge(std::span<const std::byte> records, std::size_t first, std::size_t end, CellMerger& merger,
                       Records& cells) const {
    const std::size_t size = records_.layout().size();
    cells.reserve((end - first + 1) * size);
    for (std::size_t next = first; next < end;) {
        // For cells A B C C D at the start of a block, A goes to the merger, B is copied, and both
        // C and D go to the merger. The record at alone is not copied, as the next one may belong
        // to its cell.
        std::size_t alone = next;
        if (next > 0 && beginsCell(records, next))
            while (alone + 1 < end && beginsCell(records, alone + 1)) ++alone;
        if (alone == next) {
            merger.add(&records[next++ * size], cells);
            continue;
        }
        merger.finish(cells);
        cells.insert(cells.end(), &records[next * size], &records[alone * size]);
        next = alone;
    }
}

// Where pieces begin, and the end of the last one. None begins within a cell.
std::vector<std::size_t> CellBlocks::divide(std::span<const std::byte> records) const {
    const RecordLayout& layout = records_.layout();
    const std::size_t count = records.size() / layout.size();
    constexpr std::size_t Smallest = 1024;
    const std::size_t pieces = std::clamp<std::size_t>(count / Smallest, 1, mergers_.size());
    std::vector<std::size_t> starts = {0};
    for (std::size_t piece = 1; piece < pieces; ++piece) {
        // A long cell can push a start past the next even cut, so the next one begins at least one
        // record later.
        std::size_t start = std::max(count * piece / pieces, starts.back() + 1);
        while (start < count && !beginsCell(records, start)) ++start;
        if (start >= count) break;
        starts.push_back(start);
    }
    starts.push_back(count);
    return starts;
}

// Whole only after next() has returned an empty span; before that, open cells can still add to it.
std::vector<std::uint32_t> CellBlocks::overflows() const {
    std::vector<std::uint32_t> all(records_.layout().values);
    for (const auto& merger : mergers_)
        for (std::size_t i = 0; i < merger->overflows().size(); ++i) all[i] += merger->overflows()[i];
    return all;
}

}  // namespace engine
