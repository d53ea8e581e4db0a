/*
 * Sorts places by keys that lie elsewhere and compares the result with std::stable_sort. One
 * KeySort serves all counts and key widths in turn, so anything it keeps from one sort meets the
 * next, larger or smaller.
 */
#include "platform/threads/keysort.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

namespace platform {
namespace {

TEST(KeySort, KeepsEqualKeysInTheirOrder) {
    std::mt19937_64 random(9);
    KeySort sort;
    for (const std::size_t count : {0, 1, 2, 60, 5'000, 30'000, 300'000})
        for (const unsigned bits : {0u, 1u, 9u, 11u, 12u, 27u, KeySort::mostBits(count)}) {
            // Many are equal, and some buckets get most of them.
            std::vector<std::uint64_t> keys(count);
            // Shifting a 64-bit value by 64 is undefined, so that width gets its mask directly; 9
            // bits give 511, 0 bits make all keys equal.
            const std::uint64_t most = bits == 64 ? ~std::uint64_t{0} : (std::uint64_t{1} << bits) - 1;
            for (std::uint64_t& key : keys) key = (random() % 3 ? random() % 200 : random()) & most;
            std::vector<std::uint32_t> order(count);
            // Filled from the back, three places start as 2, 1, 0, so breaking ties by place
            // number would fail.
            std::iota(order.rbegin(), order.rend(), 0u);
            std::vector<std::uint32_t> expected = order;
            std::ranges::stable_sort(expected, {}, [&](std::uint32_t place) { return keys[place]; });
            sort.sort(order, bits, [&](std::span<const std::uint32_t> places, std::uint64_t* key) {
                for (const std::uint32_t place : places) *key++ = keys[place];
            });
            EXPECT_EQ(order, expected) << count << " with " << bits << " bits";
        }
}

}  // namespace
}  // namespace platform
