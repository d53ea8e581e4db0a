/*
 * Damages cubes on purpose and compares what the examiner writes with the lines expected. The
 * fixture builds one small sound cube file for each test and points the log setting at a file of
 * its own. Most tests then open that file, change records of the open cube and examine it through
 * the same connection, so the examiner meets the damage. Others examine one category or one block
 * head directly. Besides the wording, the tests ask that an examination comes to an end however
 * the links are bent.
 */
#include "dataserver/local/check/examiner.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <functional>
#include <random>

#include "dataserver/local/check/tests/soundcube.h"

extern "C" int qmeExamine(void* driver, QmdsId id, std::uint16_t what, std::uint8_t throughAlternateLink);

namespace local::testing {
namespace {

using ::testing::HasSubstr;

constexpr QmdsId Products = 10, Years = 20, AllProducts = 100, Line = 110, Tea = 111, Ale = 112, Special = 190;
constexpr QmdsId AllYears = 200, Sales = 1100, Average = 1101;

class ExaminerTest : public ::testing::Test {
  protected:
    ExaminerTest() {
        CubeBuild build(*path_);
        build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
        build.dimension(Products, AllProducts);
        build.dimension(Years, AllYears, qmds::FlagTimeDimension);
        build.category(Line, Products, AllProducts);
        build.category(Tea, Products, Line);
        build.category(Ale, Products, Line);
        // Special starts without a parent and gets its place through the first drill below. The
        // second drill puts Tea under it as well, so even the sound cube has a category with two
        // parents, Line and Special.
        build.category(Special, Products, 0);
        build.done(qmdsmvInsertDrill(build.driver(), build.connection(), AllProducts, Special, 1));
        build.done(qmdsmvInsertDrill(build.driver(), build.connection(), Special, Tea, 0));
        build.category(2024, Years, AllYears);
        build.measure(Sales, qmds::RollupKind::Sum);
        build.measure(Average, qmds::RollupKind::Average, 2);
        // Every third row, beginning with row 0, goes to Ale: 6667 rows against 13333 for Tea. The
        // first value runs from -100 to 19899, so negative numbers and zero occur too.
        for (int i = 0; i < 20000; ++i)
            build.row({i % 3 ? Tea : Ale, 2024}, {QmdsValue::int32(i - 100), QmdsValue::int32(i)});
        build.close();
    }

    // What the examiner writes about a cube that was damaged so.
    std::string examine(const std::function<void(CubeConnection&)>& damage) {
        // The cube is opened anew for each damage, and the examiner gets the very connection that
        // was damaged.
        ReadCube cube(*path_);
        damage(*cube);
        return log_.examine(*cube);
    }
    // Changes a category's record.
    static std::function<void(CubeConnection&)> with(QmdsId id, const std::function<void(CategoryRecord&)>& change) {
        // Captures by value, because the returned function is called after this one has ended and
        // its parameters are gone.
        return [=](CubeConnection& cube) {
            auto category = cube.categories.get(id);
            change(*category);
            EXPECT_TRUE(cube.categories.update(*category));
        };
    }

    ExaminerLog log_;
    NewPath path_;
};

TEST_F(ExaminerTest, IsSilentOnSoundCubes) {
    expectSound(*path_);
}

TEST_F(ExaminerTest, NamesWhatIsWrong) {
    // Each case pairs one damage with a line it must lead to. The values can be followed: Line has
    // the children Tea and Ale, so a stored count of 3 is reported against an actual 2, and
    // setting all class bits reads as 3 where only 0, 1 and 2 are allowed.
    const std::pair<std::function<void(CubeConnection&)>, const char*> cases[] = {
        {with(Tea, [](auto& one) { one.level = 7; }), "category 111:\n\t (reference) level_id 7\n"},
        {with(Tea, [](auto& one) { one.dimension = 7; }), "(reference) dimension_id 7\n"},
        {with(Tea, [](auto& one) { one.related = 7; }), "(reference) share_id 7\n"},
        {with(Tea, [](auto& one) { one.flags |= qmds::FlagCalculated; }), "(flags.calculated=1) flags.bytecode 0\n"},
        {with(Tea, [](auto& one) { one.flags |= 0x40000; }), "(no LABEL text) flags.label 1\n"},
        {with(Line, [](auto& one) { one.children = 3; }), "no_child in record = 3, actual = 2\n"},
        {with(Line, [](auto& one) { one.firstChild = 99; }), "child link list broken at drill 99\n"},
        {with(Line, [](auto& one) { one.partition = 1; }), "(0 [non-partitioned cube]) partition_index 1\n"},
        {with(Line, [](auto& one) { one.linkFlags |= LinkFlag::ClassBits; }), "(0,1,2) flag.class 3\n"},
        {with(2024, [](auto& one) { one.lastPeriod = 7; }), "(reference) time_last_id 7\n"},
        {[](CubeConnection& cube) { (void)cube.texts.update(Tea, TextKind::Code, "Tee"); },
         "not found by its code Tee in its dimension 10\n"},
    };
    // Looks for a part of the report only, so other lines that the same damage causes do no harm.
    for (const auto& [damage, line] : cases) EXPECT_THAT(examine(damage), HasSubstr(line));
}

TEST_F(ExaminerTest, EndsWithLinksThatLeadBack) {
    // The first link closes the circle 100, 110, 111, 100 and the second the circle 110, 112, 110.
    // A walk down the tree that didn't remember its way would never end.
    const auto report = examine([](CubeConnection& cube) {
        EXPECT_TRUE(cube.links.add(Tea, AllProducts, Link::Main));
        EXPECT_TRUE(cube.links.add(Ale, Line, Link::Main));
    });
    EXPECT_THAT(report, HasSubstr("child link leads back to category 100\n"));
    EXPECT_THAT(report, HasSubstr("child link leads back to category 110\n"));

    const auto circle = examine([](CubeConnection& cube) {
        auto link = *cube.links.get(cube.categories.get(Line)->firstChild);
        // The first link under Line names itself as the next one, so following the list never
        // reaches its end.
        link.nextChild = link.id;
        EXPECT_TRUE(cube.context.cache.put(CacheKind::Link, cube, &link, {}, RecordCache::Origin::Changed));
    });
    EXPECT_THAT(circle, HasSubstr("child link list broken at drill"));
}

// Records of categories and links with any bytes in them.
TEST_F(ExaminerTest, EndsWhateverIsDamaged) {
    // A fixed seed gives the same damages at each run, so a failure can be repeated.
    std::mt19937 random(1);
    // The result of the examination isn't looked at, since any outcome will do: the test is about
    // the call returning at all.
    for (int i = 0; i < 200; ++i) {
        ReadCube cube(*path_);
        for (int damages = 1 + static_cast<int>(random() % 4); damages > 0; --damages) {
            const bool ofLink = random() % 2 != 0;
            // Link ids are drawn from 1 to the last one given out, which works because the cube
            // has no gaps among them; the assertion below would show one.
            std::uint32_t id =
                ofLink ? 1 + random() % (*cube).main.lastLink : std::array{AllProducts, Line, Tea}[random() % 3];
            const auto stored = ofLink ? (*cube).links.get(id).has_value() : (*cube).categories.get(id).has_value();
            ASSERT_TRUE(stored);
            const CacheKind kind = ofLink ? CacheKind::Link : CacheKind::Category;
            RecordCache& cache = (*cube).context.cache;
            const std::size_t size = ofLink ? sizeof(LinkRecord) : sizeof(CategoryRecord);
            // One buffer serves both kinds, so a link record must not be larger than a category
            // record.
            std::array<std::uint8_t, sizeof(CategoryRecord)> bytes{};
            // Damage starts at byte 4 of the copy. The bytes before it stay as they are, so that
            // the record is put back under its own id.
            std::memcpy(bytes.data(), &cache.find(kind, *cube, &id).as<std::uint8_t>(), size);
            // Small numbers often name another record.
            bytes[4 + random() % (size - 4)] = static_cast<std::uint8_t>(random() % (random() % 2 ? 256 : 12));
            ASSERT_DONE(cache.put(kind, *cube, bytes.data(), {}, RecordCache::Origin::Changed));
        }
        (void)qmdsmvExamineDimvault(&(*cube).context, "Damaged");
    }
}

TEST_F(ExaminerTest, ReportsUnfinishedBlocksOnce) {
    ReadCube cube(*path_);
    const BitmapKey key{Tea, 0, 0, Plane::Rows};
    PackedRun run;
    ASSERT_DONE((*cube).bitmaps.read(key, 1, run));
    BitmapHead head = run[0].head;
    head.status |= cubestore::BlockDirty;
    // The altered head goes back with the packed bytes that were read, so the dirty bit is the
    // only thing wrong with the block.
    ASSERT_DONE((*cube).context.cache.put(CacheKind::Bitmap, *cube, &head, run[0].packed, RecordCache::Origin::Stored));
    const auto bitmaps = static_cast<std::uint16_t>(Examination::CategoryBitmaps);
    // The result is 1 for a violation and stays 1 when asked again, although the log doesn't grow.
    // Id 77, which the fixture doesn't build, gives 2.
    EXPECT_EQ(qmeExamine(&(*cube).context, Tea, bitmaps, 0), 1);
    const std::string once = "\nctg bitmap (category 111, partition 0, block 0, bit 0):\n\t (0) status.dirty 1\n";
    EXPECT_EQ(log_.text(), once);
    EXPECT_EQ(qmeExamine(&(*cube).context, Tea, bitmaps, 0), 1);
    EXPECT_EQ(log_.text(), once);
    EXPECT_EQ(qmeExamine(&(*cube).context, 77, bitmaps, 0), 2);
}

TEST_F(ExaminerTest, ChecksTheHeadOfABlock) {
    const auto check = [&](BitmapHead head, BitmapOwner owner = BitmapOwner::Category) {
        // Clearing comes before the log is opened, so each check reads only its own lines.
        log_.clear();
        DiagnosticLog log;
        Report report(log, "block:\n");
        // Bit 1 is set, which marks block 1. The sound head is block 3, whose bit would be 8, so
        // only the case that changes the block to 1 collides with it.
        std::uint8_t carrier = 0x2;
        examineBitmapBlock(head, owner, carrier, false, report);
        return log_.text();
    };
    BitmapHead sound{};
    sound.block = 3;
    sound.lastByte = 9;
    sound.packedLength = 4;
    // Derives the held range from the block and bytes set above, so it has to come after them.
    // Cases that change the last byte later don't repeat it, and the range no longer fits.
    setHeldRange(sound);
    EXPECT_EQ(check(sound), "");
    const std::pair<std::function<void(BitmapHead&)>, const char*> cases[] = {
        {[](auto& head) { head.block = 1; }, "its bit is set in carrier's BZB field =  2\n"},
        {[](auto& head) { head.emptyBlocks = 5; }, "non-BZB carrier but BZB set: no_of_bits 5\n"},
        {[](auto& head) { head.status = cubestore::Unpacked; }, "flag uncompressable is 1, packed_len  4\n"},
        {[](auto& head) { head.status = cubestore::AllOnes; }, "lastbyte (should be 1791) is 9\n"},
        {[](auto& head) { head.status = cubestore::ValueExists; }, "(0) status.valueExists 1\n"},
        {[](auto& head) { head.status = cubestore::IgnoreBlock; }, "(0) status.ignore 1\n"},
        {[](auto& head) { head.lastByte = 500; }, "discrepancy firstbyte 0\n"},
        {[](auto& head) { head.lastByte = -1; }, "empty bitmap (first 0, last -1), packed_len 4\n"},
    };
    for (const auto& [damage, line] : cases) {
        // Starts from the sound head each time, so damages don't add up.
        BitmapHead head = sound;
        damage(head);
        EXPECT_THAT(check(head), HasSubstr(line));
    }
}

TEST_F(ExaminerTest, AsksForALog) {
    EXPECT_TRUE(qmds::iniFile().set(qmds::DataServerSection, "qmeLogFile", ""));
    ReadCube cube(*path_);
    EXPECT_EQ(qmdsmvExamineDimvault(&(*cube).context, "A cube"), qmds::StatusFailed);
}

}  // namespace
}  // namespace local::testing
