/*
 * Feeds bitmap blocks to a BitmapLoader, lets it write them into an open cube, and reads them back
 * through CubeFile to compare. Blocks gather in the loader through add, and writeTo then brings
 * all that gathered into the cube. A map beside the loader keeps the last data sent for each block
 * and so says what must be found.
 */
#include "dataserver/cubestore/bitmaploader.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "dataserver/cubestore/tests/cubes.h"

namespace cubestore::testing {
namespace {

BitmapHead head(std::uint32_t owner, std::uint16_t partition, std::uint16_t block, std::uint8_t plane) {
    BitmapHead head{};
    head.owner = owner;
    head.partition = partition;
    head.block = block;
    head.plane = plane;
    return head;
}

// The record only points at `head` and `data`, so both must outlive it. Size and capacity are both
// the length of `data`, which lets one helper serve to send a block and to read one.
StorageRecord recordOf(BitmapHead& head, std::vector<std::uint8_t>& data) {
    return {&head, sizeof head, static_cast<std::uint32_t>(data.size()), data.data(),
            static_cast<std::uint32_t>(data.size())};
}

// Blocks in any order, some of them twice and some in the cube before, with memory for all or for few of them.
TEST(BitmapLoader, StoresTheLastOfEachBlock) {
    // With 20000 bytes the blocks of a round don't fit, as every seventh block of the first round
    // alone has 1792.
    for (const std::size_t memory : {BitmapLoader::DefaultMemory, std::size_t{20000}}) {
        SCOPED_TRACE(memory);
        TestCube cube;
        const auto file = cube.open(CubeMode::Update);
        std::mt19937 random(1);
        std::map<std::tuple<std::uint32_t, std::uint8_t, std::uint16_t, std::uint16_t>, std::vector<std::uint8_t>> sent;
        BitmapLoader loader(cube.folder / "", memory);
        for (int round = 0; round < 3; ++round) {
            for (int i = 0; i < 3000; ++i) {
                // These ranges allow 20 * 3 * 20 * 2 = 2400 different blocks, so 3000 of them must
                // repeat some within a round.
                BitmapHead one = head(random() % 20, random() % 3, random() % 20, random() % 2 ? 0 : 128);
                std::vector<std::uint8_t> data(round == 0 && i % 7 == 0 ? 1792 : 1 + random() % 90);
                std::ranges::generate(data, [&] { return static_cast<std::uint8_t>(random()); });
                one.status = Unpacked;
                // The first byte stays 0 from the head's initialization, so 90 bytes of data end
                // at byte 89.
                one.lastByte = static_cast<std::int16_t>(data.size() - 1);
                sent[{one.owner, one.plane, one.partition, one.block}] = data;
                const StorageRecord record = recordOf(one, data);
                ASSERT_TRUE(loader.add({&record, 1}));
            }
            // The first write thus carries two rounds, and the second one meets blocks that the
            // cube already has.
            if (round == 0) continue;
            ASSERT_TRUE(loader.writeTo(*file));
        }
        for (const auto& [key, data] : sent) {
            const auto [owner, plane, partition, block] = key;
            BitmapHead one = head(owner, partition, block, plane);
            std::vector<std::uint8_t> found(BlockBytes);
            StorageRecord record = recordOf(one, found);
            ASSERT_TRUE(file->getBitmaps({&record, 1}).value());
            // Cutting to the stored length makes the comparison check the length too.
            found.resize(record.dataSize);
            ASSERT_EQ(found, data);
        }
    }
}

// The number of value planes travels in a byte that other planes use for their empty blocks.
TEST(BitmapLoader, KeepsTheNumberOfValuePlanes) {
    TestCube cube;
    const auto file = cube.open(CubeMode::Update);
    BitmapLoader loader(cube.folder / "");
    BitmapHead one = head(5, 0, 9, 128);
    one.emptyBlocks = 63;
    one.status = ZeroExists;
    // A last byte of -1 with a first byte of 0 means no data: -1 - 0 + 1 = 0 bytes.
    one.lastByte = -1;
    std::vector<std::uint8_t> none;
    const StorageRecord record = recordOf(one, none);
    ASSERT_TRUE(loader.add({&record, 1}));
    ASSERT_TRUE(loader.writeTo(*file));
    BitmapHead found = head(5, 0, 9, 128);
    StorageRecord read = recordOf(found, none);
    ASSERT_TRUE(file->getBitmaps({&read, 1}).value());
    EXPECT_EQ(+found.emptyBlocks, 63);
    EXPECT_EQ(+found.status, ZeroExists);
    EXPECT_EQ(+found.lastByte, -1);
}

}  // namespace
}  // namespace cubestore::testing
