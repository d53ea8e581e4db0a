// Cubes that live in memory and, between sessions, in a file of their own.
#include <fstream>

#include "dataserver/local/build/tests/linescube.h"
#include "dataserver/local/tests/filesinmemory.h"

namespace local::testing {
namespace {

using namespace linescube;

// Two kinds of rollback are covered: to a commit of the same session, and to the state that was
// loaded from the file when the session has committed nothing.
TEST(DynamicCube, RollsBackToItsLastCommit) {
    const Tree parents = makeTree();
    auto rows = randomRows(parents, 100, 13);
    NewPath path;
    {
        CubeBuild build(CubeBuild::Dynamic(), *path);
        addStructure(build, parents);
        insert(build, rows);
        build.commit();
        // These rows are not added to the expected ones, as the rollback has to remove them.
        insert(build, randomRows(parents, 100, 14));
        build.done(qmdsmvDeleteCategory(build.driver(), build.connection(), 1010));
        // This commit must not move the point to which the rollback returns: the rows and the
        // deletion before it are undone all the same.
        build.done(qmdsmvCommitRDBMSOnly(build.driver(), build.connection()));
        build.done(qmdsmvRollback(build.driver(), build.connection()));
        const auto more = randomRows(parents, 100, 15);
        insert(build, more);
        rows.insert(rows.end(), more.begin(), more.end());
        build.close();
    }
    CubeBuild build(CubeBuild::Dynamic(), *path);
    // Were the deletion not undone, the totals of 1010 and its rows would be gone.
    build.done(qmdsmvDeleteCategory(build.driver(), build.connection(), 1010));
    build.done(qmdsmvRollback(build.driver(), build.connection()));
    expectTotals(build.cube(), parents, rows);
}

TEST(DynamicCube, LivesInItsFile) {
    Tree parents = makeTree();
    auto rows = randomRows(parents, 300, 7);
    NewPath path;
    {
        CubeBuild build(CubeBuild::Dynamic(), *path);
        addStructure(build, parents);
        insert(build, rows);
        build.close();
    }
    {
        CubeBuild build(CubeBuild::Dynamic(), *path);
        // The moved product has rows that were loaded from the file, and may get more from the new
        // ones.
        move(build, parents, 1012, 103);
        const auto more = randomRows(parents, 300, 8);
        insert(build, more);
        rows.insert(rows.end(), more.begin(), more.end());
        build.close();
    }
    inAnotherProcess([&] {
        // The third session only reads, so it opens the cube with mode 0.
        CubeBuild cube(CubeBuild::Dynamic(), *path, 0);
        expectTotals(cube.cube(), parents, rows);
    });
}

// Damaged files are refused, or open and give something; no byte leads outside the cube.
TEST(DynamicCube, SurvivesDamage) {
    const FilesInMemory memory;
    const Tree parents = makeTree();
    NewPath path;
    {
        CubeBuild build(CubeBuild::Dynamic(), *path);
        addStructure(build, parents);
        insert(build, randomRows(parents, 100, 9));
        build.close();
    }
    const std::string sound = *platform::readFile(*path);
    // A failure can be repeated by running with the same random seed.
    std::mt19937 random(10 + GTEST_FLAG_GET(random_seed));
    for (int round = 0; round < 300; ++round) {
        // Every third round cuts the file to a random length, possibly to nothing; the others keep
        // it whole. The check for empty bytes below avoids a remainder by zero.
        std::string bytes = sound.substr(0, round % 3 == 0 ? random() % sound.size() : sound.size());
        for (int i = 0; i < 3 && !bytes.empty(); ++i) bytes[random() % bytes.size()] = static_cast<char>(random());
        // The temporary stream is closed at the end of the statement, so the bytes are in the file
        // before it is opened.
        std::ofstream(*path, std::ios::binary) << bytes;
        Driver driver;
        const auto connection = qmdsmvOpenDynamicCube(driver, (*path).c_str(), 1, 0);
        // A refusal is as good as an opened cube. No results are compared; the test is about
        // getting through each round.
        if (connection == 0) continue;
        // A damaged cube may ask for more of both.
        std::vector<QmdsId> categories(100, 20100);
        // A sound cube of this structure reads two categories, a product and a date, and seven
        // values. The rest is there for wrong numbers of dimensions and measures.
        categories[0] = 1010;
        const std::vector<QmdsValue> values(measures().size() + 100, QmdsValue::int32(1));
        (void)qmdsmvInsertData(driver, connection, categories.data(), values.data());
        (void)qmdsmvClose(driver, connection);
    }
}

// Blocks of rows that a partition can't have would be looked for outside of memory.
TEST(DynamicCube, IsRefusedWhenAPartitionClaimsOtherRows) {
    NewPath path;
    constexpr std::uint32_t Rows = 100;
    {
        CubeBuild build(CubeBuild::Dynamic(), *path);
        const Tree parents = makeTree();
        addStructure(build, parents);
        insert(build, randomRows(parents, Rows, 9));
        build.close();
    }
    const std::string sound = *platform::readFile(*path);
    // Gives the record as it lies in memory, which is also how it is looked for in the file.
    const auto bytesOf = [](std::uint32_t rows, std::uint32_t rowsDone) {
        const PartitionRecord record{0, 0, rows, rowsDone, 0};
        return std::string(reinterpret_cast<const char*>(&record), sizeof record);
    };
    // No category is a partition head, so all 100 rows are in one partition, and after close() all
    // of them are done.
    const std::size_t place = sound.find(bytesOf(Rows, Rows));
    ASSERT_NE(place, sound.npos);
    // The replacement is as long as the record it covers, so nothing behind it shifts.
    const auto opens = [&](const std::string& partition) {
        std::ofstream(*path, std::ios::binary) << std::string(sound).replace(place, partition.size(), partition);
        const Driver driver;
        return qmdsmvOpenDynamicCube(driver, (*path).c_str(), 0, 0) != 0;
    };
    // With the record unchanged the file opens, so the refusals below are due to the changed
    // numbers.
    EXPECT_TRUE(opens(bytesOf(Rows, Rows)));
    EXPECT_FALSE(opens(bytesOf(cubestore::MostRows + 1, Rows)));
    // More rows done than there are rows.
    EXPECT_FALSE(opens(bytesOf(Rows, Rows + 1)));
}

}  // namespace
}  // namespace local::testing
