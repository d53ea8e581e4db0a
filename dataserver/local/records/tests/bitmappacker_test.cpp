/*
 * Checks the packing of a single bitmap block. The first test builds the same block as a list of
 * positions and as plain bits, packs both, and expects equal bytes within a size limit that unpack
 * to the block again. The second unpacks random bytes into a block between two guard areas. Both
 * use fixed seeds, so a failure comes back on the next run.
 */
#include "dataserver/local/records/bitmappacker.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <random>
#include <vector>

namespace local {
namespace {

using Block = std::array<std::uint8_t, BlockBytes>;

// Asks once for each position, in rising order, so even a random `set` gives one fixed list that
// is already sorted.
std::vector<std::uint16_t> positionsWhere(const std::function<bool(int)>& set) {
    std::vector<std::uint16_t> positions;
    for (int position = 0; position < BlockPositions; ++position)
        if (set(position)) positions.push_back(static_cast<std::uint16_t>(position));
    return positions;
}

// Position 0 is the highest bit of byte 0; position 10 sets 0x20 in byte 1.
Block blockOf(const std::vector<std::uint16_t>& positions) {
    Block block{};
    for (const int position : positions) block[position / 8] |= 0x80 >> (position % 8);
    return block;
}

struct Case {
    const char* name;
    std::function<bool(int)> set;
    std::size_t most;  // bytes that the packed form may take
};

TEST(BitmapPacker, GivesBackEveryPositionInFewBytes) {
    std::mt19937 random(7);
    // The predicates share one generator and draw from it only as the cases run, so adding or
    // moving a random case changes the positions of the random ones after it.
    const auto chance = [&](double share) {
        return [&random, share](int) { return std::uniform_real_distribution<>()(random) < share; };
    };
    const Case cases[] = {
        {"none", [](int) { return false; }, 0},
        {"first", [](int at) { return at == 0; }, 1},
        {"last", [](int at) { return at == BlockPositions - 1; }, 1},
        {"both ends", [](int at) { return at == 0 || at == BlockPositions - 1; }, 8},
        {"all", [](int) { return true; }, 3},
        {"all but the last", [](int at) { return at < BlockPositions - 1; }, 10},
        {"one run", [](int at) { return at >= 77 && at < 9001; }, 10},
        {"runs", [](int at) { return at % 1000 < 300; }, 60},
        {"every other", [](int at) { return at % 2 == 0; }, BlockBytes},
        {"1 in 1000", chance(0.001), 50},
        {"1 in 50", chance(0.02), 320},
        {"half", chance(0.5), BlockBytes},
        {"most", chance(0.98), 400},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.name);
        const auto positions = positionsWhere(one.set);
        const Block block = blockOf(positions);
        std::uint8_t packed[BlockBytes];
        std::uint8_t again[BlockBytes];
        const PackedBits bits = packPositions(positions, packed);
        const PackedBits same = packBlock(block.data(), again);
        EXPECT_LE(bits.length, one.most);
        EXPECT_EQ(bits.allOnes, positions.size() == BlockPositions);
        // Comparing vectors covers the lengths as well, so the two ways of packing can't drift
        // apart.
        ASSERT_EQ(std::vector(packed, packed + bits.length), std::vector(again, again + same.length));
        EXPECT_EQ(bits.first, same.first);
        EXPECT_EQ(bits.last, same.last);
        Block unpacked{};
        ASSERT_TRUE(unpackInto({packed, bits.length}, bits.first, bits.last, bits.asItIs, unpacked.data()));
        EXPECT_EQ(unpacked, block);
    }
}

// Damaged bytes are refused or give some bits, but never touch memory outside the block, and always end.
TEST(BitmapPacker, StaysInsideTheBlockWithAnyBytes) {
    std::mt19937 random(11);
    for (int round = 0; round < 20000; ++round) {
        std::vector<std::uint8_t> bytes(random() % 64);
        std::generate(bytes.begin(), bytes.end(), [&] { return static_cast<std::uint8_t>(random()); });
        // Odd rounds force the first byte into 0x10 to 0x2f; the others leave it to chance.
        if (!bytes.empty() && round % 2) bytes[0] = static_cast<std::uint8_t>(0x10 + random() % 0x20);
        // Byte arrays have no padding between them, so the guards touch the block on both sides
        // and show a stray write of any set bit.
        struct {
            std::uint8_t before[8]{}, block[BlockBytes]{}, after[8]{};
        } memory;
        // Both bounds run from -5 to 1994 and are drawn apart, so negative ones and a last before
        // the first occur too.
        const int first = static_cast<int>(random() % 2000) - 5;
        const int last = static_cast<int>(random() % 2000) - 5;
        (void)unpackInto(bytes, first, last, random() % 8 == 0, memory.block);
        EXPECT_TRUE(std::ranges::all_of(memory.before, [](int byte) { return byte == 0; }));
        EXPECT_TRUE(std::ranges::all_of(memory.after, [](int byte) { return byte == 0; }));
    }
}

}  // namespace
}  // namespace local
