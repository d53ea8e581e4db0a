/*
 * Sorts places by keys with a radix sort whose numbers hold the key above and the position in the
 * old order below. The position makes the numbers distinct, which keeps equal keys in order and
 * leads back to the place at the end. Threads count and distribute the numbers into buckets by
 * their highest key bits, then sort the buckets independently. The arrays are members and are used
 * by all steps, so one object can do one sort at a time.
 */
#include "platform/threads/keysort.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

#include "platform/threads/workpool.h"

namespace platform {
namespace {

constexpr unsigned BucketBits = 11;

// Bits for the highest position, `count` - 1: 10 for 1000 or 1024 places, 11 for 1025.
unsigned placeBits(std::size_t count) {
    return static_cast<unsigned>(std::bit_width(std::max<std::size_t>(count, 1) - 1));
}

// Sorts by some bits of the numbers; equal ones stay in their order. `room` is as large.
void sortByBits(std::span<std::uint64_t> numbers, std::span<std::uint64_t> room, unsigned first, unsigned end) {
    constexpr std::size_t Few = 64;
    if (numbers.size() < Few) {
        std::ranges::sort(numbers);  // their places are in the lower bits
        return;
    }
    constexpr unsigned DigitBits = 8;
    const std::span<std::uint64_t> all = numbers;
    for (unsigned shift = first; shift < end; shift += DigitBits) {
        const std::uint64_t mask = (std::uint64_t{1} << std::min(DigitBits, end - shift)) - 1;
        std::array<std::uint32_t, 1u << DigitBits> next{};
        for (const std::uint64_t number : numbers) ++next[number >> shift & mask];
        std::uint32_t sum = 0;
        // Turns counts into starts: 3, 0, 2 become 0, 3, 3.
        for (std::uint32_t& place : next) sum += std::exchange(place, sum);
        for (const std::uint64_t number : numbers) room[next[number >> shift & mask]++] = number;
        std::swap(numbers, room);
    }
    // Each round swaps the two spans, so after an odd number of rounds the result lies in the
    // caller's `room`.
    if (numbers.data() != all.data()) std::ranges::copy(numbers, all.begin());
}

}  // namespace

unsigned KeySort::mostBits(std::size_t count) {
    return 64 - placeBits(count);
}

// Each key becomes one number with its place in the order before. First all go into buckets by their highest bits, then
// each bucket is sorted on its own.
void KeySort::sort(std::vector<std::uint32_t>& order, unsigned keyBits, const KeysOf& keysOf) {
    const std::size_t count = order.size();
    if (keyBits == 0 || count < 2) return;
    // With 1000 places and 20 key bits, `places` is 10 and `shift` 19: the upper 11 key bits
    // choose one of 2048 buckets, and bits 10 to 18 are left for sortByBits. Keys must be below
    // 2^keyBits, or they would point past the last bucket.
    const unsigned places = placeBits(count), shift = places + keyBits - std::min(keyBits, BucketBits);
    const std::size_t buckets = std::size_t{1} << std::min(keyBits, BucketBits);
    constexpr std::size_t WorthThreads = 10'000;
    const std::size_t pieces = count < WorthThreads ? 1 : WorkPool::shared().threads();
    // Both passes over the buckets need the same division, as each piece has its own counts.
    const auto inPieces = [count, pieces](const auto& work) {
        WorkPool::shared().run(pieces, [&](std::size_t piece, unsigned) {
            work(piece, count * piece / pieces, count * (piece + 1) / pieces);
        });
    };

    if (room_ < count) {
        keyed_ = std::make_unique_for_overwrite<std::uint64_t[]>(count);
        sorted_ = std::make_unique_for_overwrite<std::uint64_t[]>(count);
        room_ = count;
    }
    std::vector<std::vector<std::size_t>> next(pieces, std::vector<std::size_t>(buckets));  // in each bucket
    inPieces([&](std::size_t piece, std::size_t first, std::size_t end) {
        keysOf(std::span(order).subspan(first, end - first), &keyed_[first]);
        for (std::size_t i = first; i < end; ++i) {
            keyed_[i] = keyed_[i] << places | i;
            ++next[piece][keyed_[i] >> shift];
        }
    });
    std::vector<std::size_t> starts(buckets + 1, count);
    std::size_t sum = 0;
    for (std::size_t bucket = 0; bucket < buckets; ++bucket) {
        starts[bucket] = sum;
        // Within a bucket the pieces follow each other in order. This keeps equal keys in order
        // and gives each piece a range of its own, so that the threads can write without a lock.
        for (std::vector<std::size_t>& piece : next) sum += std::exchange(piece[bucket], sum);
    }
    inPieces([&](std::size_t piece, std::size_t first, std::size_t end) {
        for (std::size_t i = first; i < end; ++i) sorted_[next[piece][keyed_[i] >> shift]++] = keyed_[i];
    });
    constexpr std::size_t AtOnce = 16;
    WorkPool::shared().run((buckets + AtOnce - 1) / AtOnce, [&](std::size_t piece, unsigned) {
        for (std::size_t bucket = piece * AtOnce; bucket < std::min(buckets, (piece + 1) * AtOnce); ++bucket) {
            const std::size_t first = starts[bucket], size = starts[bucket + 1] - first;
            // The numbers are all in `sorted_` by now, so `keyed_` is free to serve as room.
            sortByBits({&sorted_[first], size}, {&keyed_[first], size}, places, shift);
        }
    });
    // keysOf has read `order` by now; its old content is still needed to look up the places.
    before_.swap(order);
    order.resize(count);
    inPieces([&](std::size_t, std::size_t first, std::size_t end) {
        for (std::size_t i = first; i < end; ++i) order[i] = before_[sorted_[i] & ((std::uint64_t{1} << places) - 1)];
    });
}

}  // namespace platform
