/*
 * Works out the sorted order of records without moving them: what gets sorted is a list of their
 * places. A first pass on all cores finds how many bits each word needs, so that several words can
 * share one key for KeySort. Groups of words are then sorted from the last to the first, and each
 * round has to keep the order that earlier rounds made among equal keys.
 */
#include "builder/engine/build/recordsort.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "platform/threads/keysort.h"
#include "platform/threads/workpool.h"

namespace engine {
namespace {

std::uint32_t wordOf(const std::byte* record, std::size_t word) {
    std::uint32_t value;
    std::memcpy(&value, record + word * sizeof value, sizeof value);
    return value;
}

// Calls work(first, end, piece) for equal pieces of `count`.
template <class Work>
void inPieces(std::size_t count, std::size_t pieces, Work&& work) {
    platform::WorkPool::shared().run(pieces, [&](std::size_t piece, unsigned) {
        // 10 items in 4 pieces give 0-2, 2-5, 5-7 and 7-10: none is left out or taken twice.
        work(count * piece / pieces, count * (piece + 1) / pieces, piece);
    });
}

}  // namespace

std::vector<std::uint32_t> sortedOrder(const std::byte* records, std::size_t count, std::size_t size, std::size_t words,
                                       const LeadingKey& leading) {
    // A leading table adds one key in front: key 0 is the table's entry, and word n becomes key n
    // + 1.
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
        // Values or-ed together are as wide as the largest of them: 4 and 3 make 7, which has
        // three bits like 4.
        for (const auto& piece : used) all |= piece[key];
        widths[key] = static_cast<unsigned>(std::bit_width(all));
    }

    platform::KeySort sort;
    // As many words as a key holds are sorted at once, the last ones first.
    for (std::size_t end = keys; end > 0;) {
        std::size_t first = end;
        unsigned bits = 0;
        while (first > 0 && bits + widths[first - 1] <= platform::KeySort::mostBits(count)) bits += widths[--first];
        sort.sort(order, bits, [&](std::span<const std::uint32_t> places, std::uint64_t* key) {
            for (const std::uint32_t place : places) {
                const std::byte* const record = records + std::size_t{place} * size;
                *key = 0;
                // With widths 3 and 5, the words 5 and 9 become 5 << 5 | 9 = 169, which sorts like
                // the pair.
                for (std::size_t word = first; word < end; ++word) *key = *key << widths[word] | keyOf(record, word);
                ++key;
            }
        });
        end = first;
    }
    return order;
}

}  // namespace engine
