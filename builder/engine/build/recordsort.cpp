#include "builder/engine/build/recordsort.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "platform/threads/workpool.h"

namespace engine {
namespace {

struct Entry {
    std::uint64_t key;
    std::uint32_t place;
};

std::uint32_t wordOf(const std::byte* record, std::size_t word) {
    std::uint32_t value;
    std::memcpy(&value, record + word * sizeof value, sizeof value);
    return value;
}

// Calls work(first, end, piece) for equal pieces of `count`.
template <class Work>
void inPieces(std::size_t count, std::size_t pieces, Work&& work) {
    platform::WorkPool::shared().run(pieces, [&](std::size_t piece, unsigned) {
        work(count * piece / pieces, count * (piece + 1) / pieces, piece);
    });
}

// Stable sort by the lowest `bits` of the keys: first all into buckets by the highest of them, then each bucket on its
// own.
void sortEntries(std::vector<Entry>& entries, unsigned bits) {
    if (bits == 0) return;
    constexpr unsigned BucketBits = 11;
    const unsigned shift = bits > BucketBits ? bits - BucketBits : 0;
    const std::size_t buckets = std::size_t{1} << std::min(bits, BucketBits);
    const std::size_t pieces = entries.size() < 10'000 ? 1 : platform::WorkPool::shared().threads();
    std::vector<std::vector<std::size_t>> places(pieces, std::vector<std::size_t>(buckets));
    inPieces(entries.size(), pieces, [&](std::size_t first, std::size_t end, std::size_t piece) {
        for (std::size_t i = first; i < end; ++i) ++places[piece][entries[i].key >> shift];
    });
    std::vector<std::size_t> starts(buckets + 1);
    std::size_t sum = 0;
    for (std::size_t bucket = 0; bucket < buckets; ++bucket) {
        starts[bucket] = sum;
        for (std::vector<std::size_t>& piece : places) sum += std::exchange(piece[bucket], sum);
    }
    starts[buckets] = sum;
    std::vector<Entry> sorted(entries.size());
    inPieces(entries.size(), pieces, [&](std::size_t first, std::size_t end, std::size_t piece) {
        for (std::size_t i = first; i < end; ++i) sorted[places[piece][entries[i].key >> shift]++] = entries[i];
    });
    entries.swap(sorted);
    if (shift == 0) return;
    platform::WorkPool::shared().run(buckets, [&](std::size_t bucket, unsigned) {
        const auto first = entries.begin() + static_cast<std::ptrdiff_t>(starts[bucket]);
        const auto end = entries.begin() + static_cast<std::ptrdiff_t>(starts[bucket + 1]);
        // The places are in order before, so they decide between equal keys.
        std::sort(first, end,
                  [](const Entry& a, const Entry& b) { return a.key != b.key ? a.key < b.key : a.place < b.place; });
    });
}

}  // namespace

std::vector<std::uint32_t> sortedOrder(const std::byte* records, std::size_t count, std::size_t size, std::size_t words,
                                       const LeadingKey& leading) {
    const std::size_t keys = words + !leading.table.empty();
    const auto keyOf = [&](const std::byte* record, std::size_t key) {
        if (keys == words) return wordOf(record, key);
        return key == 0 ? leading.table[wordOf(record, leading.word)] : wordOf(record, key - 1);
    };
    std::vector<std::uint32_t> order(count);
    for (std::size_t i = 0; i < count; ++i) order[i] = static_cast<std::uint32_t>(i);
    if (count < 2) return order;

    const std::size_t pieces = platform::WorkPool::shared().threads();
    std::vector<std::vector<std::uint32_t>> used(pieces, std::vector<std::uint32_t>(keys));
    inPieces(count, pieces, [&](std::size_t first, std::size_t end, std::size_t piece) {
        for (std::size_t i = first; i < end; ++i)
            for (std::size_t key = 0; key < keys; ++key) used[piece][key] |= keyOf(records + i * size, key);
    });
    std::vector<unsigned> widths(keys);
    for (std::size_t key = 0; key < keys; ++key) {
        std::uint32_t all = 0;
        for (const auto& piece : used) all |= piece[key];
        widths[key] = static_cast<unsigned>(std::bit_width(all));
    }

    // As many words as 64 bits hold are sorted at once, the last ones first.
    std::vector<Entry> entries(count);
    for (std::size_t end = keys; end > 0;) {
        std::size_t first = end;
        unsigned bits = 0;
        while (first > 0 && bits + widths[first - 1] <= 64) bits += widths[--first];
        inPieces(count, pieces, [&](std::size_t from, std::size_t to, std::size_t) {
            for (std::size_t i = from; i < to; ++i) {
                const std::byte* record = records + std::size_t{order[i]} * size;
                std::uint64_t key = 0;
                for (std::size_t word = first; word < end; ++word) key = key << widths[word] | keyOf(record, word);
                entries[i] = {key, static_cast<std::uint32_t>(i)};
            }
        });
        sortEntries(entries, bits);
        std::vector<std::uint32_t> next(count);
        inPieces(count, pieces, [&](std::size_t from, std::size_t to, std::size_t) {
            for (std::size_t i = from; i < to; ++i) next[i] = order[entries[i].place];
        });
        order.swap(next);
        end = first;
    }
    return order;
}

}  // namespace engine
