/*
 * Checks the bitmaps of a cube through its own interface: stored by one process and read by
 * another, rolled back, held by a dynamic cube, and read as the value of a row. The contents of a
 * block follow from its key alone, so the helpers write a bitmap and later work out again what
 * must be there, with nothing kept in between. Each bitmap is read both block by block and as a
 * packed run.
 */
#include <gmock/gmock.h>

#include <cstring>
#include <random>

#include "dataserver/local/tests/testcube.h"

namespace local::testing {
namespace {

constexpr std::uint32_t Blocks = 150;  // some groups of eight, and more than is read ahead

// Block n of an owner's bitmap: now empty, now full, now sparse, now dense.
BitmapBlock makeBlock(const BitmapKey& key) {
    BitmapBlock block;
    block.head.owner = key.owner;
    block.head.partition = key.partition;
    block.head.block = key.block;
    block.head.plane = key.plane;
    // The seed depends on owner and block only, so a second call gives the same bits. With block
    // numbers below 1000, no two owners share a seed.
    std::mt19937 random(key.owner * 1000 + key.block);
    switch (key.block % 5) {
        case 0:
            break;
        case 1:
            std::memset(block.bits, 0xff, sizeof block.bits);
            break;
        case 2:
            // The same byte may be drawn twice, so the block has at most 20 bits set, and at least
            // one.
            for (int i = 0; i < 20; ++i) block.bits[random() % sizeof block.bits] |= 0x10;
            break;
        default:
            for (std::uint8_t& byte : block.bits) byte = static_cast<std::uint8_t>(random());
    }
    return block;
}

void writeBitmap(CubeConnection& cube, std::uint32_t owner) {
    for (std::uint16_t number = 0; number < Blocks; ++number)
        ASSERT_DONE(cube.bitmaps.setBlock(makeBlock({owner, 0, number, Plane::Rows})));
}

void expectBitmap(CubeConnection& cube, std::uint32_t owner) {
    BitmapBlock block;
    for (std::uint16_t number = 0; number < Blocks; ++number) {
        const BitmapKey key{owner, 0, number, Plane::Rows};
        ASSERT_DONE(cube.bitmaps.block(key, block));
        ASSERT_EQ(std::memcmp(block.bits, makeBlock(key).bits, sizeof block.bits), 0) << number;
    }
    PackedRun run;
    ASSERT_DONE(cube.bitmaps.read({owner, 0, 3, Plane::Rows}, Blocks, run));
    // The run starts at 3 and leaves out empty blocks, which are the multiples of five: 3, 4, 6
    // and so on. Two of them never stand side by side, so a single step over them is enough.
    std::uint32_t next = 3;
    for (const PackedBlock& packed : run) {
        if (next % 5 == 0) ++next;  // an empty one
        ASSERT_EQ(packed.head.block, next++);
        ASSERT_DONE(unpackBlock(packed, block));
        ASSERT_EQ(
            std::memcmp(block.bits, makeBlock({owner, 0, packed.head.block, Plane::Rows}).bits, sizeof block.bits), 0);
    }
    // Block 149 isn't empty, so a complete run leaves `next` at exactly 150; a run cut short is
    // noticed here.
    EXPECT_EQ(next, Blocks);
}

// Appending only changes the table in memory; the pending flag is set beside it to note that the
// partitions have something to write.
void addPartition(CubeConnection& cube, std::uint32_t rows) {
    PartitionEntry partition;
    partition.rows = rows;
    cube.partitions.append(partition);
    cube.pending |= Pending::Partitions;
}

TEST(Bitmaps, AreReadByAnotherProcess) {
    const CubePath path;
    inAnotherProcess([&] {
        OpenedCube cube(*path);
        writeBitmap(*cube, 7);
        writeBitmap(*cube, 8);
        cube.commit();
        writeBitmap(*cube, 9);  // not committed
    });
    OpenedCube cube(*path, CubeMode::Query);
    expectBitmap(*cube, 7);
    expectBitmap(*cube, 8);
    BitmapBlock block;
    // Block 3 would hold random bits if it had been committed, so an empty one shows that the
    // write was lost. Reading it is no error: the status tells that nothing is stored.
    ASSERT_DONE(cube->bitmaps.block({9, 0, 3, Plane::Rows}, block));
    EXPECT_TRUE(block.isEmpty());
    EXPECT_TRUE(block.head.status & cubestore::NotStored);
}

TEST(Bitmaps, AreOldAgainAfterRollback) {
    const CubePath path;
    OpenedCube cube(*path);
    addPartition(*cube, Blocks * cubestore::BlockRows);
    writeBitmap(*cube, 7);
    cube.commit();
    ASSERT_DONE(cube->bitmaps.remove(7));
    BitmapBlock block;
    // Block 1 was written full, so its emptiness can only come from the removal.
    ASSERT_DONE(cube->bitmaps.block({7, 0, 1, Plane::Rows}, block));
    EXPECT_TRUE(block.isEmpty());
    cube.rollback();
    expectBitmap(*cube, 7);
}

TEST(Bitmaps, OfADynamicCubeStayInMemory) {
    DynamicCube cube;
    addPartition(*cube, Blocks * cubestore::BlockRows);
    // A budget of 1000 bytes is small for 150 blocks, so the bitmap has to stay readable whatever
    // the cache can hold.
    cube.context.cache.configure({.bytes = 1000});
    writeBitmap(*cube, 7);
    expectBitmap(*cube, 7);
    ASSERT_DONE(cube->bitmaps.remove(7));
    BitmapBlock block;
    ASSERT_DONE(cube->bitmaps.block({7, 0, 1, Plane::Rows}, block));
    EXPECT_TRUE(block.isEmpty());
}

// Rows of one measure, as its planes hold them.
TEST(Bitmaps, GiveTheValueOfARow) {
    using qmds::Number;
    using qmds::State;
    // Five rows more than a block holds, so the last row lies in block 1 at position 4, and the
    // lookup has to cross into a second block.
    constexpr std::uint32_t Measure = 5, Rows = cubestore::BlockRows + 5;
    const std::pair<std::uint32_t, Number> values[] = {
        {0, Number::ofInteger(1)},
        {7, Number::ofInteger(-123456789012)},
        {8, Number::ofInteger(0)},
        {9, Number::absent(State::Missing)},
        {10, Number::absent(State::DivisionByZero)},
        {11, Number::absent(State::Error)},
        {Rows - 1, Number::ofInteger(7)},
    };

    const CubePath path;
    OpenedCube cube(*path);
    addPartition(*cube, Rows);
    for (std::uint16_t number = 0; number < 2; ++number) {
        std::map<int, BitmapBlock> planes;
        // Naming a plane creates its empty block, so all planes are stored, even those in which no
        // row sets a bit.
        for (const int plane : {int{Plane::Rows}, int{Plane::Sign}}) planes[plane];
        for (int bit = 0; bit < 37; ++bit) planes[Plane::Values + bit];
        for (const auto& [row, value] : values) {
            if (row / cubestore::BlockRows != number) continue;
            // The row is now counted within its block: position 4 of block 1 sets 0x08 in byte 0.
            const auto set = [&, row = row % cubestore::BlockRows](int plane) {
                planes[plane].bits[row / 8] |= static_cast<std::uint8_t>(0x80 >> row % 8);
            };
            const bool isNumber = value.present() && value.integer != 0;
            if (isNumber) set(Plane::Rows);
            if (value.integer < 0) set(Plane::Sign);
            // The value planes hold the amount without its sign, or the state number of an absent
            // value. Zero sets no bit in any plane, and absent rows lack the Rows bit too, so only
            // the value planes tell them apart. 123456789012 lies between 2^36 and 2^37 and needs
            // all 37 planes.
            const std::uint64_t bits = isNumber          ? static_cast<std::uint64_t>(std::abs(value.integer))
                                       : value.present() ? 0
                                                         : static_cast<std::uint64_t>(value.state);
            for (int bit = 0; bit < 37; ++bit)
                if (bits >> bit & 1) set(Plane::Values + bit);
        }
        for (auto& [plane, block] : planes) {
            block.head.owner = Measure;
            block.head.block = number;
            block.head.plane = static_cast<std::uint8_t>(plane);
            if (plane == Plane::Values) block.head.emptyBlocks = 37;
            ASSERT_DONE(cube->bitmaps.setBlock(block));
        }
    }
    for (const auto& [row, expected] : values) {
        const auto value = cube->bitmaps.rowValue(Measure, 0, row);
        ASSERT_TRUE(value);
        EXPECT_EQ(value->state, expected.state) << row;
        EXPECT_EQ(value->integer, expected.integer) << row;
    }
}

}  // namespace
}  // namespace local::testing
