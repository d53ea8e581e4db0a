// Cells of a built cube, read in another process, against a plain loop over the rows.
#include <cstring>
#include <fstream>

#include "dataserver/api/qmds.h"
#include "dataserver/cubestore/checksum.h"
#include "dataserver/local/engine/tests/rowscube.h"
#include "platform/tests/settingsfolder.h"

using namespace local;
using namespace local::testing;

namespace {

// Random cells: any category of a dimension, or none.
std::vector<QmdsId> randomCell(std::mt19937& random) {
    // A 0 means that the dimension is left out of the cell. All three are left out once in 10 * 4
    // * 7 = 280 draws on average, and then the cell is empty and only the measure is asked for.
    const std::vector<std::vector<QmdsId>> choices = {
        {0, 100, 110, 120, 111, 115, 121, 127, RowsCube::Special, RowsCube::SpecialOfSpecials},
        {0, 200, 201, 206},
        {0, 300, 310, 320, 311, 324}};
    std::vector<QmdsId> cell;
    for (const auto& ids : choices)
        if (const QmdsId id = ids[random() % ids.size()]; id != 0) cell.push_back(id);
    return cell;
}

std::string nameOf(const MeasureUnderTest& measure, const std::vector<QmdsId>& cell) {
    std::string name = "rollup " + std::to_string(static_cast<int>(measure.rollup)) + " at";
    for (const QmdsId id : cell) name += " " + std::to_string(id);
    return name;
}

// Builds the cube here and asks in another process, where rows is still at hand to work out what
// each cell should be.
void checkCells(bool partitioned) {
    const NewPath path;
    const RowsCube rows(*path, partitioned);
    constexpr unsigned cells = 60;
    const platform::SettingsFolder settings;
    inAnotherProcess([&] {
        // Comes before the first call for the cube and is paired with the termination at the end,
        // under the same name.
        ASSERT_EQ(qmdsProcessInitialize("query"), 0);
        const QmdsConnection cube =
            qmdsOpen(qmdsInitial(), ("Local;" + *path).c_str(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
        ASSERT_NE(cube, 0);
        // The same seed flag gives the same cells again, so a failure can be repeated.
        std::mt19937 random(7 + GTEST_FLAG_GET(random_seed));
        for (unsigned i = 0; i < cells; ++i) {
            const auto cell = randomCell(random);
            for (const MeasureUnderTest& measure : rows.measures) {
                // The query wants the measure and a closing 0 among the ids, while rows.expected
                // takes the bare cell; so the ids are added to a copy.
                auto ids = cell;
                ids.push_back(measure.id);
                ids.push_back(0);
                QmdsValue value;
                ASSERT_EQ(qmdsQuery(cube, ids.data(), &value), 0);
                expectSame(value, rows.expected(measure, cell), nameOf(measure, cell));
            }
        }
        EXPECT_EQ(qmdsProcessTerminate("query"), 0);
    });
}

}  // namespace

TEST(Query, GivesWhatALoopOverTheRowsGives) {
    checkCells(false);
}

namespace {

// Data that aren't committed count, whatever was asked before they came; so in cubes that live in memory.
void checkOpenBuild(CubeBuild& build) {
    // The categories and the measure must be there before the first row refers to them.
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.dimension(1, 100);
    for (const QmdsId id : {110, 120}) build.category(id, 1, 100);
    build.measure(1101, RollupKind::Sum);
    // Asks through the build's own connection, the one that holds the rows not yet committed.
    const auto total = [&](QmdsId category) {
        const QmdsId cell[] = {1101, category, 0};
        QmdsValue value;
        build.done(qmdsmvQuery(build.driver(), build.connection(), cell, &value));
        return value.asInt32();
    };
    build.row({110}, {QmdsValue::int32(5)});
    // Asking between the rows matters: anything kept from this answer of 5 must not outlive the
    // next row, which makes the total 12.
    EXPECT_EQ(total(100), 5);
    build.row({120}, {QmdsValue::int32(7)});
    EXPECT_EQ(total(100), 12);
    EXPECT_EQ(total(120), 7);
    build.commit();
    EXPECT_EQ(total(100), 12);
    // A category and a row that are never committed. The row counts in 110, now 5 + 1 = 6, and in
    // the root, now 12 + 1 = 13.
    build.category(111, 1, 110);
    build.row({111}, {QmdsValue::int32(1)});
    EXPECT_EQ(total(110), 6);
    EXPECT_EQ(total(100), 13);
    // Takes back only what came after the commit, so the root returns to 5 + 7 = 12.
    build.done(qmdsmvRollback(build.driver(), build.connection()));
    EXPECT_EQ(total(100), 12);
}

}  // namespace

TEST(Query, SeesTheRowsOfAnOpenBuild) {
    const NewPath path;
    CubeBuild build(*path);
    checkOpenBuild(build);
}

TEST(Query, SeesTheRowsOfADynamicCube) {
    const NewPath path;
    // The same steps as for a cube in a file, through the constructor for dynamic cubes.
    CubeBuild build(CubeBuild::Dynamic(), *path);
    checkOpenBuild(build);
}

// Whatever happens to a file, its cells are right or there are none.
TEST(Query, GivesNoWrongValueFromADamagedCube) {
    const NewPath path;
    const RowsCube rows(*path, false, 3000, {1101, 1105, 1108, 1118});
    std::string bytes;
    {
        std::ifstream file(*path, std::ios::binary);
        bytes.assign(std::istreambuf_iterator<char>(file), {});
    }
    // Worked out once from the rows, not from the file, so damage can't touch what is expected:
    // six cells for each measure.
    std::vector<std::pair<std::vector<QmdsId>, QmdsValue>> cells;
    for (const MeasureUnderTest& measure : rows.measures)
        for (const QmdsId product : {100, 110, 125})
            for (const QmdsId month : {300, 312})
                cells.push_back({{product, month, measure.id, 0}, rows.expected(measure, {product, month})});
    std::mt19937 random(3 + GTEST_FLAG_GET(random_seed));
    for (int i = 0; i < 150; ++i) {
        // Every round starts from the whole file, so damage doesn't pile up.
        std::string damaged = bytes;
        // One, two or three flipped bits in turn. Two flips may hit the same bit and cancel out;
        // the values must then be right as well.
        for (int flips = 1 + i % 3; flips > 0; --flips)
            damaged[random() % damaged.size()] ^= static_cast<char>(1 << random() % 8);
        // The stream is a temporary, so the file is written and closed by the end of this
        // statement, before it is opened below.
        std::ofstream(*path, std::ios::binary) << damaged;
        // A new driver for each round, so that no values from an earlier file are at hand.
        Driver driver;
        const QmdsConnection cube =
            qmdsmvOpen(driver, nullptr, 1, ("Local;" + *path).c_str(), "", "", "", "", "", nullptr, nullptr, 0);
        // Refusing the file is a right outcome, and so is an error for a cell below. Any value
        // given without an error must be the expected one.
        if (cube == 0) continue;
        for (const auto& [ids, expected] : cells) {
            QmdsValue value;
            if (qmdsmvQuery(driver, cube, ids.data(), &value) != 0 || value.state == State::Error) continue;
            expectSame(value, expected, "damaged file " + std::to_string(i));
        }
    }
}

TEST(Query, FindsSingleCellsOfACubeWithoutRows) {
    const NewPath path;
    CubeBuild build(*path);
    build.dimension(10, 100);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    for (const QmdsId id : {101, 102}) build.category(id, 10, 100);
    build.measure(1101, qmds::RollupKind::Sum);
    // The ids are in the order in which the dimensions were added, category before measure. The
    // key is the checksum of just these bytes.
    const std::uint32_t ids[] = {101, 1101};
    std::uint32_t key = cubestore::checksum(nullptr, 0, ids, sizeof ids);
    const QmdsValue value = QmdsValue::int32(7);
    // The record's data are the ids followed by the value, without a gap.
    std::uint8_t data[sizeof ids + sizeof value];
    std::memcpy(data, ids, sizeof ids);
    std::memcpy(data + sizeof ids, &value, sizeof value);
    cubestore::StorageRecord record{&key, sizeof key, sizeof data, data};
    // Puts the cell straight into the store, as no row is ever added. The record only points to
    // key and data, so both must live until the call returns.
    ASSERT_DONE(build.cube().file.call(&cubestore::StorageOps::InsertCell, Location::Query, &record, 1));
    build.commit();
    build.close();

    ReadCube cube(*path);
    // 101 finds the stored 7; 102 has no record and reads as 0.
    for (const auto& [category, expected] : {std::pair{101u, 7}, {102u, 0}}) {
        // One cell asked twice: as one list of two ids, and as two lists of one id each. Both
        // answers must agree in every byte.
        const QmdsId cell[] = {category, 1101, 0}, one[] = {category, 0}, measure[] = {1101, 0};
        const QmdsId* const lists[] = {one, measure, nullptr};
        QmdsValue found, same;
        ASSERT_EQ(qmdsmvQuery(&(*cube).context, (*cube).number, cell, &found), 0);
        ASSERT_EQ(qmdsmvVQuery(&(*cube).context, (*cube).number, lists, &same), 0);
        EXPECT_EQ(qmds::unpack(found).toDouble(), expected);
        EXPECT_EQ(std::memcmp(&found, &same, sizeof found), 0);
    }
}

TEST(Query, CountsNoCategoriesInACubeWithoutRows) {
    const NewPath path;
    const RowsCube rows(*path, false, 0, {1114});
    ReadCube cube(*path);
    // Only the measure is named, so the cell covers the whole cube, which matches the empty cell
    // given to rows.expected.
    const QmdsId cell[] = {1114, 0};
    QmdsValue value;
    ASSERT_EQ(qmdsmvQuery(&(*cube).context, (*cube).number, cell, &value), 0);
    expectSame(value, rows.expected(rows.measures.front(), {}), "no rows");
}

TEST(Query, ReadsPartitionsAsOneCube) {
    checkCells(true);
}
