/*
 * Runs CubeFile on real files in temporary folders: bitmap blocks singly, in batches and in runs,
 * keyed records of each kind, and the effect of commit and rollback. A test writes through a file
 * opened for update and reads through the same one, or commits, closes it and opens the cube again
 * to see what reached the disk. Block contents are computed from owner, number and salt, so what
 * is read can be checked against a block made anew.
 */
#include "dataserver/cubestore/cubefile.h"

#include <gtest/gtest.h>

#include <array>
#include <map>
#include <random>

#include "dataserver/cubestore/tests/cubes.h"
#include "platform/threads/workpool.h"

namespace cubestore {
namespace {

using testing::Block;
using testing::recordsOf;
using testing::TestCube;

// Takes the blocks by value because the records point into them until the call is over. A failed
// ASSERT leaves only this helper; the calling test goes on.
void insert(CubeFile& cube, std::vector<Block> blocks) {
    ASSERT_EQ(cube.insertBitmaps(recordsOf(blocks)), true);
}

TEST(CubeFile, KeepsBlocksInTheirPlace) {
    TestCube cube;
    // Owners beside each other, a group that is full, one with holes, a group far away, a bitmap id with the top bit
    // set.
    std::vector<Block> blocks;
    // Blocks are stored in groups of eight by number: 0 to 7 fill the first group, 9 and 14 leave
    // holes in the second, and 65535, the highest number that 16 bits hold, is the last of group
    // 8191.
    for (std::uint16_t i = 0; i < 8; ++i) blocks.push_back(Block::filled(7, i, 0, 1791));
    for (std::uint16_t i : {9, 14, 65535}) blocks.push_back(Block::filled(7, i, i % 100, 900));
    blocks.push_back(Block::filled(8, 0, 5, 5));
    blocks.push_back(Block::filled(0xA0000001, 3, 1, 2));
    {
        // The inner scope closes the writer before the cube is opened to be read.
        auto file = cube.open(CubeMode::Update);
        insert(*file, blocks);
        ASSERT_TRUE(file->commit());
    }
    auto file = cube.open(CubeMode::Query);
    for (auto& expected : blocks) {
        // The room has only the key filled in, so the status and the byte range compared below
        // must come from the file.
        auto found = Block::room(expected.head.owner, +expected.head.block);
        auto record = found.record();
        ASSERT_EQ(file->getBitmaps({&record, 1}), true);
        found.data.resize(record.dataSize);
        EXPECT_EQ(found.data, expected.data);
        EXPECT_EQ(+found.head.status, +expected.head.status);
        EXPECT_EQ(+found.head.firstByte, +expected.head.firstByte);
        EXPECT_EQ(+found.head.lastByte, +expected.head.lastByte);
    }
}

TEST(CubeFile, ReadsRunsAndMarksWhatIsAbsent) {
    TestCube cube;
    auto file = cube.open(CubeMode::Update);
    insert(*file, {Block::filled(7, 1, 0, 10), Block::filled(7, 2, 0, 10), Block::filled(7, 25, 0, 10)});

    std::vector<Block> wanted;
    for (std::uint16_t i = 0; i < 40; ++i) wanted.push_back(Block::room(7, i));
    wanted.push_back(Block::room(9, 0));
    auto records = recordsOf(wanted);
    // One batch of 41 blocks, three of them stored: that is enough for true. The last record, of
    // owner 9, is asked for alone at the end and then gives false.
    ASSERT_EQ(file->getBitmaps(records), true);
    for (const auto& block : wanted) {
        const auto number = block.head.block;
        const bool there = block.head.owner == 7 && (number == 1 || number == 2 || number == 25);
        EXPECT_EQ(+block.head.status, there ? Unpacked | ValueExists : NotStored) << number;
        EXPECT_EQ(+block.head.lastByte, there ? 10 : -1) << number;
    }
    // The first block of a group tells which of the eight are empty.
    EXPECT_EQ(+wanted[0].head.emptyBlocks, 0b11111001);
    // A set bit n stands for an empty block n of the group. Blocks 1 and 2 clear bits 1 and 2
    // above, block 25 = 24 + 1 clears bit 1 below, and the group from 8 on has nothing, so all its
    // bits are set although its first block is itself absent.
    EXPECT_EQ(+wanted[8].head.emptyBlocks, 255);
    EXPECT_EQ(+wanted[24].head.emptyBlocks, 0b11111101);

    ASSERT_EQ(file->getBitmaps({&records.back(), 1}), false);
}

TEST(CubeFile, GivesARunOfBlocksSideBySide) {
    TestCube cube;
    auto file = cube.open(CubeMode::Update);
    insert(*file, {Block::filled(7, 1, 0, 10), Block::filled(7, 6, 3, 5), Block::filled(7, 7, 0, 20),
                   Block::filled(7, 25, 0, 30), Block::filled(8, 0, 0, 40)});

    // Twenty heads ask for twenty block numbers, whether or not they are stored.
    std::vector<BitmapHead> heads(20);
    std::vector<std::uint8_t> data(100);
    // Only the first head is set, as it alone says where the run starts. The heads behind it still
    // hold what an earlier read left.
    const auto read = [&](std::uint32_t owner, std::uint16_t first, std::uint32_t capacity) {
        heads[0] = Block::room(owner, first).head;
        StorageRecord run{heads.data(), static_cast<std::uint32_t>(heads.size() * sizeof(BitmapHead)), 0, data.data(),
                          capacity};
        const auto found = file->getBitmaps({&run, 1});
        EXPECT_EQ(found, run.dataSize > 0);
        return run.dataSize;
    };
    // Blocks 6 to 25 begin and end within a group.
    ASSERT_EQ(read(7, 6, 100), 3u + 21 + 31);
    EXPECT_EQ(heads[0].block, 6);
    EXPECT_EQ(heads[1].block, 7);
    EXPECT_EQ(heads[2].block, 25);
    // Three blocks were found and there is room for more heads, so a mark follows them.
    EXPECT_EQ(+heads[3].status, +NotStored);
    auto expected = Block::filled(7, 6, 3, 5).data;
    for (const auto& block : {Block::filled(7, 7, 0, 20), Block::filled(7, 25, 0, 30)})
        expected.insert(expected.end(), block.data.begin(), block.data.end());
    // The 55 bytes found are padded with zeros to 100, which also checks that nothing was written
    // behind them.
    expected.resize(100);
    EXPECT_EQ(data, expected);

    // Blocks 0 to 19 hold 1, 6 and 7, together 35 bytes; block 25 lies outside the run. The size
    // is the full one though only 5 bytes have room.
    EXPECT_EQ(read(7, 0, 5), 11u + 3 + 21);  // tells how much room it takes
    // Blocks 26 to 45 of owner 7 are all absent, and the run must not go on into owner 8.
    EXPECT_EQ(read(7, 26, 100), 0u);
    EXPECT_EQ(+heads[0].status, +NotStored);
}

// Several threads read whole bitmaps at once: of a file that changes, and of one in whose place another has come.
TEST(CubeFile, GivesRunsToManyThreads) {
    // 400 owners with 20 blocks of 301 bytes make 2,408,000 bytes of data.
    constexpr std::uint32_t Owners = 400;
    constexpr std::uint16_t Blocks = 20;
    constexpr int Last = 300;  // byte of each; so the file isn't a small one
    const auto fill = [](CubeFile& file, int salt) {
        std::vector<Block> blocks;
        for (std::uint32_t owner = 1; owner <= Owners; ++owner)
            for (std::uint16_t number = 0; number < Blocks; ++number)
                blocks.push_back(Block::filled(owner, number, 0, Last, salt));
        ASSERT_TRUE(file.putBitmaps(recordsOf(blocks)));
    };
    // Each task has its own heads and data, so the threads share nothing but the file. Room is
    // exact, 20 heads and 20 * 301 = 6020 bytes, which leaves no head for a closing mark.
    const auto expectAll = [](CubeFile& file, int salt) {
        platform::WorkPool(8).run(Owners, [&](std::size_t i, unsigned) {
            const auto owner = static_cast<std::uint32_t>(i + 1);
            std::vector<BitmapHead> heads(Blocks, Block::room(owner, 0).head);
            std::vector<std::uint8_t> data(Blocks * (Last + 1u)), expected;
            StorageRecord run{heads.data(), Blocks * sizeof(BitmapHead), 0, data.data(),
                              static_cast<std::uint32_t>(data.size())};
            EXPECT_EQ(file.getBitmaps({&run, 1}), true);
            for (std::uint16_t number = 0; number < Blocks; ++number) {
                const auto block = Block::filled(owner, number, 0, Last, salt).data;
                expected.insert(expected.end(), block.begin(), block.end());
            }
            EXPECT_EQ(data, expected) << owner;
        });
    };
    TestCube cube, other;
    {
        auto file = cube.open(CubeMode::Update);
        fill(*file, 1);
        expectAll(*file, 1);  // not committed
        ASSERT_TRUE(file->commit());
        auto another = other.open(CubeMode::Update);
        fill(*another, 2);
        ASSERT_TRUE(another->commit());
    }
    auto file = cube.open(CubeMode::Query);
    // The file opened before keeps reading its old contents, though its path now leads to the
    // other cube; a reader that went back to the path would find salt 2. Salts 1 and 2 differ by 3
    // in every byte, so a mix-up shows anywhere.
    std::filesystem::rename(other.path, cube.path);
    expectAll(*file, 1);
    expectAll(*cube.open(CubeMode::Query), 2);
}

// Readers that walk up and down find each record and no other, whatever they ask for in between.
TEST(CubeFile, FindsRecordsInAnyOrder) {
    TestCube cube;
    constexpr std::uint32_t Last = 300;
    std::mt19937 random(3);
    std::map<std::uint32_t, std::string> texts;
    // About a third of the keys stay absent. Each text ends with its key, so a neighbour's record
    // can't pass for the right one.
    for (std::uint32_t key = 1; key < Last; ++key)
        if (random() % 3 != 0) texts[key] = std::string(random() % 40, 'x') + std::to_string(key);
    {
        auto file = cube.open(CubeMode::Update);
        for (auto& [key, text] : texts) {
            std::uint32_t number = key;
            const auto size = static_cast<std::uint32_t>(text.size());
            ASSERT_EQ(file->insert(RecordKind::Text, {&number, sizeof number, size, text.data(), size}), true);
        }
        ASSERT_TRUE(file->commit());
    }
    auto file = cube.open(CubeMode::Query);
    std::uint32_t key = 1;
    for (int i = 0; i < 20'000; ++i) {
        const unsigned way = random() % 40;
        // Mostly steps by one, upwards for 500 rounds and then downwards for 500, with a jump of
        // five in 3 of 40 cases and to a random key in 1 of 40.
        key = way == 0 ? random() % Last : way < 4 ? key + 5 : i / 500 % 2 == 0 ? key + 1 : key - 1;
        // Keeps keys within 0 to 304, so that some lie before the first record and behind the
        // last. A step down from 0 wraps to 4294967295, which becomes 300.
        key %= Last + 5;
        char text[64] = "";
        StorageRecord record{&key, sizeof key, 0, text, sizeof text};
        const auto known = texts.find(key);
        ASSERT_EQ(file->get(RecordKind::Text, record), known != texts.end()) << key;
        if (known == texts.end()) continue;
        ASSERT_EQ(std::string(text, record.dataSize), known->second);
    }
}

TEST(CubeFile, RefusesTwiceTheSameBlockAndKeepsItsNeighbours) {
    TestCube cube;
    auto file = cube.open(CubeMode::Update);
    insert(*file, {Block::filled(7, 1, 0, 10)});
    // Block 2 joins the group that block 1 has already begun, in a call of its own.
    insert(*file, {Block::filled(7, 2, 0, 10)});

    auto again = Block::filled(7, 1, 0, 20);
    auto record = again.record();
    EXPECT_EQ(file->insertBitmaps({&record, 1}), false);
    // Put replaces what insert has just refused: the block grows from 11 bytes to the 21 checked
    // below.
    ASSERT_TRUE(file->putBitmaps({&record, 1}));
    auto neighbour = Block::filled(7, 2, 0, 10);
    auto neighbourRecord = neighbour.record();
    EXPECT_EQ(file->removeBitmaps({&neighbourRecord, 1}), true);
    EXPECT_EQ(file->removeBitmaps({&neighbourRecord, 1}), false);

    auto found = Block::room(7, 1);
    record = found.record();
    ASSERT_EQ(file->getBitmaps({&record, 1}), true);
    EXPECT_EQ(record.dataSize, 21u);
    EXPECT_EQ(file->removeBitmaps({&record, 1}), true);
    EXPECT_EQ(file->getBitmaps({&record, 1}), false);
}

TEST(CubeFile, RecordsOfAllKindsKeepTheirKeysApart) {
    TestCube cube;
    auto file = cube.open(CubeMode::Update);
    // The same bytes under each kind, told apart by the kind alone.
    for (int kind = 1; kind <= 19; ++kind) {
        // Byte 10 carries the kind and isn't part of the key of a Category: the lookup further
        // down gives just the first four bytes and finds the record.
        std::array<std::uint8_t, 20> bytes{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, static_cast<std::uint8_t>(kind)};
        StorageRecord record{bytes.data(), bytes.size()};
        EXPECT_EQ(file->insert(RecordKind(kind), record), true);
        EXPECT_EQ(file->insert(RecordKind(kind), record), false);
    }
    std::array<std::uint8_t, 20> bytes{1, 2, 3, 4};
    StorageRecord record{bytes.data(), bytes.size()};
    ASSERT_EQ(file->get(RecordKind::Category, record), true);
    EXPECT_EQ(bytes[10], static_cast<int>(RecordKind::Category));
    EXPECT_EQ(file->remove(RecordKind::Category, record), true);
    EXPECT_EQ(file->get(RecordKind::Category, record), false);
    EXPECT_EQ(file->update(RecordKind::Category, record), false);
    // The removal took one kind only; Drill still has its record under the same bytes.
    EXPECT_EQ(file->get(RecordKind::Drill, record), true);
}

TEST(CubeFile, LongTextsAreReadInTwoSteps) {
    TestCube cube;
    auto file = cube.open(CubeMode::Update);
    std::string text(200'000, 'x');
    std::uint32_t id = 5;
    ASSERT_EQ(file->insert(RecordKind::Text, {&id, 4, static_cast<std::uint32_t>(text.size()), text.data()}), true);

    std::string read(10, '-');
    // The buffer has 10 bytes but the record admits 5, so the dashes show that the capacity is
    // kept. The length that comes back, 200,000, tells the caller how much room a second get
    // needs.
    StorageRecord record{&id, 4, 0, read.data(), 5};
    ASSERT_EQ(file->get(RecordKind::Text, record), true);
    EXPECT_EQ(record.dataSize, text.size());
    EXPECT_EQ(read, "xxxxx-----");
    // A caller that expects a record of another length gets an error, not a part of it.
    std::array<std::uint8_t, 30> shortRecord{9};
    ASSERT_EQ(file->insert(RecordKind::Category, {shortRecord.data(), 30}), true);
    StorageRecord longer{shortRecord.data(), 20};
    // The record was stored with 30 bytes and is asked for with 20.
    EXPECT_EQ(file->get(RecordKind::Category, longer).error().number, Damaged);
}

TEST(CubeFile, RollbackBringsBackTheLastCommit) {
    TestCube cube;
    auto file = cube.open(CubeMode::Update);
    std::array<std::uint32_t, 2> bytes{1, 10};
    StorageRecord record{bytes.data(), 8};
    ASSERT_EQ(file->insert(RecordKind::Category, record), true);
    ASSERT_TRUE(file->commit());
    // The first word is the key and the second the value. After the update both file and memory
    // hold 20, so the 10 found after the rollback can only come from the file.
    bytes[1] = 20;
    ASSERT_EQ(file->update(RecordKind::Category, record), true);
    insert(*file, {Block::filled(7, 1, 0, 10)});
    ASSERT_TRUE(file->rollback());
    ASSERT_EQ(file->get(RecordKind::Category, record), true);
    EXPECT_EQ(bytes[1], 10u);
    auto block = Block::room(7, 1);
    auto blockRecord = block.record();
    EXPECT_EQ(file->getBitmaps({&blockRecord, 1}), false);
}

}  // namespace
}  // namespace cubestore
