/*
 * Keeps records in one growing block and hands them out as they came or sorted. Sorting only makes
 * a list of places, the records stay where they are; next() then reads from a buffer that gather()
 * fills in parallel. Sort after the last add(), since the order covers just the records present at
 * that time.
 */
#include "builder/engine/port/workset.h"

#include <algorithm>
#include <new>

#include "platform/threads/workpool.h"

namespace engine {

std::byte* WorkSet::add(std::size_t count) {
    const std::size_t size = layout_.size();
    if (count_ + count > capacity_) {
        constexpr std::size_t FirstRecords = 4096;
        capacity_ = std::max({count_ + count, capacity_ * 2, FirstRecords});
        // Large blocks are moved by the system without being copied.
        auto* const grown = static_cast<std::byte*>(std::realloc(records_.get(), capacity_ * size));
        // On failure the old block still belongs to records_. On success realloc has disposed of
        // it, hence release() before reset(), which would free it again.
        if (!grown) throw std::bad_alloc();
        (void)records_.release();
        records_.reset(grown);
    }
    std::byte* const room = records_.get() + count_ * size;
    count_ += count;
    return room;
}

void WorkSet::sort(const LeadingKey& leading) {
    order_ = sortedOrder(records_.get(), count_, layout_.size(), layout_.words(), leading);
    rewind();
}

void WorkSet::gather() {
    constexpr std::size_t BlockRecords = 1 << 16, PieceRecords = 1 << 13;
    const std::size_t size = layout_.size(), count = std::min(BlockRecords, count_ - at_);
    block_.resize(BlockRecords * size);
    // With 20,000 records left this makes 3 pieces, the last from 16,384 to 20,000. Each piece
    // writes its own part of block_.
    platform::WorkPool::shared().run((count + PieceRecords - 1) / PieceRecords, [&](std::size_t piece, unsigned) {
        const std::size_t end = std::min(count, (piece + 1) * PieceRecords);
        for (std::size_t i = piece * PieceRecords; i < end; ++i)
            std::memcpy(&block_[i * size], records_.get() + order_[at_ + i] * size, size);
    });
    ready_ = 0;
    readyEnd_ = count;
}

std::byte* WorkSet::next() {
    if (at_ == count_) return nullptr;
    const std::size_t size = layout_.size();
    if (order_.empty()) return records_.get() + at_++ * size;
    if (ready_ == readyEnd_) gather();
    ++at_;
    return &block_[ready_++ * size];
}

void WorkSet::clear() {
    records_.reset();
    count_ = capacity_ = 0;
    order_ = {};
    block_ = {};
    rewind();
}

}  // namespace engine
