/*
 * Builds cubes through the exported qmdsmv operations and compares them with a model that the test
 * keeps beside them. A tree of parents and a list of rows are that model: structure is sent first,
 * rows after it, and what is sent or moved has to be reflected in the model before expectTotals
 * compares the two. Some tests close the cube and read it through a new connection, others look at
 * stored cells and row bits directly. The refusals are checked by error number, some at the insert
 * and some only at the commit.
 */
#include "dataserver/local/build/tests/linescube.h"

namespace local::testing {
namespace {

using namespace linescube;

TEST(Build, AnotherProcessFindsTheTotalsOfAllRollups) {
    const Tree parents = makeTree();
    const auto rows = randomRows(parents, 15000, 1);
    for (const bool byPartition : {false, true}) {
        NewPath path;
        CubeBuild build(*path);
        addStructure(build, parents);
        for (const Row& row : rows) {
            // Categories come in the order in which addStructure inserts the dimensions: product,
            // then date. Measures have no place here, as row.values holds a value for each of
            // them.
            const QmdsId categories[] = {row.product, row.date};
            build.done(
                byPartition
                    ? qmdsmvInsertPartitionData(build.driver(), build.connection(), 0, 0, categories, row.values.data())
                    : qmdsmvInsertData(build.driver(), build.connection(), categories, row.values.data()));
        }
        build.commit();
        // The file is closed before the other process opens it, so the totals found there can come
        // only from what was written.
        build.close();
        inAnotherProcess([&] {
            ReadCube cube(*path);
            expectTotals(*cube, parents, rows);
        });
    }
}

// Lines have partitions of their own, and the years within them.
class Partitions : public ::testing::TestWithParam<const char*> {};
// CubeBuild appends the parameter to the path as it stands, so it brings its own semicolon, as in
// built.mdc;MultiFile=3.
INSTANTIATE_TEST_SUITE_P(Files, Partitions, ::testing::Values("", ";MultiFile=3"));

TEST_P(Partitions, HoldTheRowsOfTheirCategories) {
    const Tree parents = makeTree();
    auto rows = randomRows(parents, 3000, 2);
    NewPath path;
    CubeBuild build(*path, GetParam());
    addStructure(build, parents, {{101, 1}, {102, 1}, {201, 2}, {202, 2}});
    insert(build, rows);
    build.commit();
    // Rows can't follow their category to another partition.
    Tree moved = parents;
    // The move itself succeeds and only the commit refuses it: the rows of 1012 lie in the
    // partitions of 101, and 103 has none of its own. The move changes a copy of the tree, because
    // parents must still describe the cube after the rollback.
    move(build, moved, 1012, 103);
    EXPECT_EQ(qmdsmvCommit(build.driver(), build.connection()), qmds::StatusFailed);
    EXPECT_EQ(build.driver().errorNumber(), Error::PartitionsOverlap);
    build.done(qmdsmvRollback(build.driver(), build.connection()));
    // Rows sent after the failed commit and the rollback must count as usual. Nothing commits them
    // but close().
    const auto more = randomRows(parents, 300, 12);
    insert(build, more);
    rows.insert(rows.end(), more.begin(), more.end());
    build.close();
    ReadCube cube(*path);
    EXPECT_EQ((*cube).partitions.size(), 5u);
    expectTotals(*cube, parents, rows);
}

// Averages are read from single rows, and each counts once, wherever it is filed.
TEST(Build, PartitionsTakeRowsAtTheirHeads) {
    constexpr QmdsId Average = 1400, Plain = 1401;
    NewPath path;
    CubeBuild build(*path);
    build.dimension(Products, AllProducts);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.category(101, Products, AllProducts, 1 << 2);
    build.category(1010, Products, 101);
    build.measure(Average, RollupKind::Average);
    build.measure(Plain, RollupKind::None);
    for (const auto& [product, value] : std::map<QmdsId, int>{{AllProducts, 60}, {101, 20}, {1010, 10}})
        build.row({product}, {QmdsValue::int32(value), QmdsValue::int32(value)});
    // The first pass asks while the rows are still uncommitted, the second after the commit; the
    // answers must not differ.
    for (const bool committed : {false, true}) {
        if (committed) build.commit();
        EXPECT_EQ(cell(build, {AllProducts, Average}), 30);
        EXPECT_EQ(cell(build, {101, Average}), 15);
        EXPECT_EQ(cell(build, {1010, Average}), 10);
        EXPECT_EQ(cell(build, {101, Plain}), 20);
    }
    // A head that comes later would find its rows in the wrong partition.
    build.category(102, Products, AllProducts);
    build.row({102}, {QmdsValue::int32(1), QmdsValue::int32(1)});
    build.commit();
    // The flags make 102 a head at level 1, as 101 was from the start. The update is accepted and
    // the commit fails, since the row of 102 is already committed elsewhere.
    const QmdsCategory head{102, 0, Products, 1 << 2, 0, 0, 0, 0, 0};
    build.done(qmdsmvUpdateCategory(build.driver(), build.connection(), &head));
    EXPECT_EQ(qmdsmvCommit(build.driver(), build.connection()), qmds::StatusFailed);
    EXPECT_EQ(build.driver().errorNumber(), Error::PartitionsOverlap);
}

TEST(Build, FilledCubesTakeRowsMovesAndMeasures) {
    Tree parents = makeTree();
    auto rows = randomRows(parents, 15000, 3);
    rows.push_back({101, 20100, rows[0].values});  // filed at a parent
    NewPath path;
    {
        CubeBuild build(*path);
        addStructure(build, parents);
        insert(build, rows);
        build.close();
    }
    {
        CubeBuild build(CubeBuild::Existing(), *path);
        // No category is a partition head here, so products can change lines although they have
        // rows. 1012 moves before the new rows come and 1030 after them, so rows from before and
        // after a move are both covered.
        move(build, parents, 1012, 103);
        const auto more = randomRows(parents, 500, 4);
        insert(build, more);
        rows.insert(rows.end(), more.begin(), more.end());
        move(build, parents, 1030, 101);
        build.close();
    }
    ReadCube cube(*path);
    expectTotals(*cube, parents, rows);
}

// The caller has divided the rows, and summed them up for the coarser partition: counts come as numbers there.
TEST(Build, TakesPartitionsAsTheyWereDivided) {
    const Tree parents = makeTree();
    const auto rows = randomRows(parents, 500, 6);
    NewPath path;
    CubeBuild build(*path);
    addStructure(build, parents);
    // Returns the status instead of passing it to done(), because one of the calls below has to
    // fail.
    const auto insert = [&](std::uint16_t height, QmdsId head, QmdsId product, const Row& row) {
        const QmdsId categories[] = {product, row.date};
        return qmdsmvInsertPartitionData(build.driver(), build.connection(), height, head, categories,
                                         row.values.data());
    };
    for (const QmdsId line : {101, 102, 103})
        for (const Row& row : rows)
            if (parents.at(row.product) == line) build.done(insert(0, line, row.product, row));
    // Each row is copied, so that rows keeps the values as first drawn and expectTotals can work
    // out the counts from them.
    for (Row row : rows) {
        for (std::size_t i = 0; i < row.values.size(); ++i) {
            const RollupKind rollup = measures()[i].rollup;
            // A present value is replaced by the count of that one value: -3.5 becomes 1 for both
            // rollups, while 0 becomes 1 for Count and 0 for CountNonZero. Missing values stay
            // missing.
            const bool counts = rollup == RollupKind::Count || rollup == RollupKind::CountNonZero;
            if (counts && qmds::isPresent(row.values[i].state))
                row.values[i] =
                    QmdsValue::int32(static_cast<int>(measures()[i].total({qmds::unpack(row.values[i]).toDouble()})));
        }
        // The coarser rows name the line in place of the product, so 1012 is sent as 101.
        build.done(insert(1, 0, parents.at(row.product), row));
    }
    // The rows of head 101 were followed by those of other partitions, and going back to it is
    // refused at the insert, before any commit. The refused row is not in rows and must not show
    // in the totals.
    EXPECT_EQ(insert(0, 101, 1010, rows[0]), qmds::StatusFailed);
    EXPECT_EQ(build.driver().errorNumber(), Error::PartitionAgain);
    build.commit();
    // addStructure was given no partition levels, so level 1 can come only from the heights and
    // heads of the inserts.
    for (const Row& row : rows) EXPECT_EQ((*build.cube().categories.get(row.product)).partitionLevel, 1);
    expectTotals(build.cube(), parents, rows);
}

TEST(Build, RefusesRowsThatCameWithAnotherHead) {
    NewPath path;
    CubeBuild build(*path);
    addStructure(build, makeTree());
    const auto row = randomRows(makeTree(), 1, 16)[0];
    for (const auto& [height, head] : std::map<std::uint16_t, QmdsId>{{0, 101}, {1, 0}}) {
        const QmdsId categories[] = {1020, row.date};
        build.done(
            qmdsmvInsertPartitionData(build.driver(), build.connection(), height, head, categories, row.values.data()));
    }
    EXPECT_EQ(qmdsmvCommit(build.driver(), build.connection()), qmds::StatusFailed);
    EXPECT_EQ(build.driver().errorNumber(), Error::PartitionsOverlap);
}

// Values that a total needs beside the sum, worked out by hand.
TEST(Build, StoresWhatOtherRollupsNeed) {
    constexpr QmdsId Weight = 1300, Weighted = 1301, Lines = 1302, Any = 1303, Scaled = 1304;
    NewPath path;
    CubeBuild build(*path);
    const QmdsLevel line{Line, Products, 0};
    build.done(qmdsmvInsertLevel(build.driver(), build.connection(), &line));
    build.dimension(Products, AllProducts);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    for (const QmdsId id : {101, 102, 103}) {
        build.category(id, Products, AllProducts, 0, Line);
        build.category(id * 10, Products, id);
        build.category(id * 10 + 1, Products, id);
    }
    build.measure(Weight, RollupKind::Sum);
    build.measure(Weighted, RollupKind::WeightedAverage, 1, Weight);
    // For a category count the last argument is the level whose categories are counted, where a
    // weighted average has its weight measure.
    build.measure(Lines, RollupKind::CategoryCount, 0, Line);
    build.measure(Any, RollupKind::Any);
    build.measure(Scaled, RollupKind::Sum, 0, 0, 0, -3);  // comes in thousands
    const QmdsValue missing = QmdsValue::absent(qmds::State::Missing);
    const auto number = [](int value) { return QmdsValue::int32(value); };
    // The values follow the order in which the measures were inserted, so Weight comes first and
    // the other four share one value.
    const auto row = [&](QmdsId product, QmdsValue weight, QmdsValue value) {
        build.row({product}, {weight, value, value, value, value});
    };
    row(1010, number(1), number(2));
    row(1011, number(3), number(4));
    row(1020, number(5), missing);
    row(1021, missing, number(5));
    row(1030, number(2), number(0));
    build.commit();
    StoredCells cells(build.cube());
    EXPECT_EQ(cells.value(Weighted, {101}), (1 * 2 + 3 * 4) / 4.0);
    // A row takes part only with both its weight and its value. 1020 has no value, so its weight
    // of 5 is left out, and 1021 has no weight. 1030 has a value of zero, which still adds its
    // weight of 2: 14 / 6.
    EXPECT_EQ(cells.value(Weighted, {AllProducts}), (1 * 2 + 3 * 4 + 2 * 0) / 6.0);
    EXPECT_EQ(cells.value(Lines, {AllProducts}), 2);
    EXPECT_EQ(cells.value(Any, {1020}), 0);
    EXPECT_EQ(cells.value(Any, {102}), 1);
    // The values 2, 4, 5 and 0 add up to 11, in thousands.
    EXPECT_EQ(cells.value(Scaled, {AllProducts}), 11000);

    // The rows know their lines by id; when products move, the lines are counted by their rows.
    const auto countLines = [&] { return cell(build, {AllProducts, Lines}); };
    EXPECT_EQ(countLines(), 2);
    // The same kind of measure was accepted before there were rows; with rows committed it is
    // refused at the insert.
    const QmdsMeasure late{1305, 0, 0, 0, static_cast<std::uint16_t>(RollupKind::CategoryCount), 23, Line};
    EXPECT_EQ(qmdsmvInsertMeasure(build.driver(), build.connection(), &late), qmds::StatusFailed);
    EXPECT_EQ(build.driver().errorNumber(), Error::CategoryCountRefused);
    // move() reads and writes only the entry of the moved category, so this tree needs no other.
    Tree parents{{1021, 102}};
    move(build, parents, 1021, 101);
    build.commit();
    EXPECT_EQ(countLines(), 1);
}

// The average of three rows in a cell comes as 0.333... with the weight 3, and stands for their sum of 1.
TEST(Build, WeighsAveragesBeforeItRoundsThem) {
    constexpr QmdsId Weight = 1300, Weighted = 1301;
    NewPath path;
    CubeBuild build(*path);
    build.dimension(Products, AllProducts);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.category(101, Products, AllProducts);
    build.category(102, Products, AllProducts);
    build.measure(Weight, RollupKind::Sum);
    build.measure(Weighted, RollupKind::WeightedAverage, 2, Weight);
    for (const QmdsId id : {101, 102}) build.row({id}, {QmdsValue::int32(3), QmdsValue::float64(1 / 3.0)});
    build.commit();
    // Each row stands for 3 * 1/3 = 1, so the total is 2 / 6. Rounded to the two decimals of the
    // measure first, each would give 3 * 0.33 = 0.99, and the total would be 0.33.
    EXPECT_EQ(StoredCells(build.cube()).value(Weighted, {AllProducts}), 2 / 6.0);
}

// A row that had nothing of the counted level above it counts once its category is moved there.
TEST(Build, CountsCategoriesAboveRowsAsTheyAreNow) {
    constexpr QmdsId Lines = 1302, Loose = 1990;
    NewPath path;
    CubeBuild build(*path);
    const QmdsLevel line{Line, Products, 0};
    build.done(qmdsmvInsertLevel(build.driver(), build.connection(), &line));
    build.dimension(Products, AllProducts);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.category(101, Products, AllProducts, 0, Line);
    build.category(Loose, Products, AllProducts);
    build.measure(Lines, RollupKind::CategoryCount, 0, Line);
    build.row({Loose}, {QmdsValue::int32(1)});
    build.commit();
    // The row has a value that would count, but no category of level Line lies above it.
    EXPECT_EQ(cell(build, {AllProducts, Lines}), 0);
    Tree parents{{Loose, AllProducts}};
    move(build, parents, Loose, 101);
    build.commit();
    EXPECT_EQ(cell(build, {AllProducts, Lines}), 1);
}

// Rows from before a measure have missing values, also in the block that old and new rows share.
TEST(Build, NewMeasuresAreMissingInOldRows) {
    const Tree parents = makeTree();
    const auto rows = randomRows(parents, 10, 5);
    NewPath path;
    CubeBuild build(*path);
    addStructure(build, parents);
    insert(build, rows);
    build.commit();
    constexpr QmdsId Late = 1200;
    build.measure(Late, RollupKind::Count);
    auto values = rows[0].values;
    // The new value goes last, since its measure was inserted last.
    values.push_back(QmdsValue::int32(5));
    build.row({rows[0].product, rows[0].date}, values);
    build.commit();
    // Count takes zeros too, so old rows that read as zero would make this 11 instead of 1.
    EXPECT_EQ(StoredCells(build.cube()).value(Late, {AllProducts, AllDates}), 1);
}

// A special category holds members of several partitions; a user class leaves out a line and a year.
TEST(Build, UnitesTheRowsOfMembersAndFilters) {
    constexpr QmdsId Special = 150, Class = 2000;
    const Tree parents = makeTree();
    const auto rows = randomRows(parents, 1000, 11);
    NewPath path;
    CubeBuild build(*path);
    addStructure(build, parents, {{101, 1}, {102, 1}});
    const auto link = [&](QmdsId parent, QmdsId child, std::uint8_t kind) {
        build.done(qmdsmvInsertDrill(build.driver(), build.connection(), parent, child, kind));
    };
    // Parent 0 keeps category() from adding an ordinary link; the one to the root is made below
    // with kind 1.
    build.category(Special, Products, 0);
    link(AllProducts, Special, 1);
    // One member comes from each line. With 101 and 102 as heads, they lie in three different
    // partitions.
    for (const QmdsId member : {1011, 1022, 1033}) link(Special, member, 0);
    const std::uint32_t rights = qmds::RightOpen;
    build.done(qmdsmvInsertClass(build.driver(), build.connection(), Class, &rights));
    // The list of categories ends with 0.
    const QmdsId filter[] = {101, 201, 0};
    build.done(qmdsmvSetUserClassFilters(build.driver(), build.connection(), Class, filter));
    insert(build, rows);
    build.close();

    ReadCube read(*path);
    CubeConnection& cube = *read;
    EXPECT_EQ(cube.categories.get(Special)->linkFlags & LinkFlag::ClassBits, LinkFlag::Special);
    const auto listed = cube.links.partitions(*cube.categories.get(Special));
    ASSERT_TRUE(listed);
    EXPECT_THAT(*listed, ::testing::UnorderedElementsAre(0, 1, 2));
    for (const PartitionEntry& partition : cube.partitions) {
        StoredRows stored(cube, partition.number);
        // Marks a row if at least one of the categories holds it.
        const auto uniteAll = [&](const std::vector<QmdsId>& categories) {
            std::vector<bool> all(stored.size());
            for (const QmdsId category : categories)
                for (std::uint32_t row = 0; row < stored.size(); ++row)
                    if (stored.bits(category)[row]) all[row] = true;
            return all;
        };
        EXPECT_EQ(stored.bits(Special), uniteAll({1011, 1022, 1033}));
        EXPECT_EQ(stored.bits(Rights::filterOwner(cube.classes[0].number)), uniteAll({101, 201}));
    }
}

// The only row has nothing above it.
TEST(Build, FiltersLeaveOutTheRowsOfRoots) {
    NewPath path;
    CubeBuild build(*path);
    build.dimension(Products, AllProducts);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.measure(FirstMeasure, RollupKind::Sum);
    const std::uint32_t rights = qmds::RightOpen;
    build.done(qmdsmvInsertClass(build.driver(), build.connection(), 2000, &rights));
    const QmdsId filter[] = {AllProducts, 0};
    build.done(qmdsmvSetUserClassFilters(build.driver(), build.connection(), 2000, filter));
    // The filter is committed while the cube has no rows, so the row that follows must be marked
    // by the later commit.
    build.commit();
    build.row({AllProducts}, {QmdsValue::int32(5)});
    build.commit();
    const std::uint32_t owner = Rights::filterOwner(build.cube().classes[0].number);
    EXPECT_EQ(StoredRows(build.cube(), 0).bits(owner), std::vector<bool>{true});
}

}  // namespace
}  // namespace local::testing
