#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <functional>
#include <map>
#include <random>

#include "dataserver/local/build/buildcommit.h"
#include "dataserver/local/build/tests/storedrows.h"
#include "dataserver/local/check/tests/soundcube.h"

namespace local::testing {
namespace {

using qmds::RollupKind;

enum Id : QmdsId { Products = 10, AllProducts = 100, Dates = 20, AllDates = 200, Line = 31, FirstMeasure = 1100 };

struct Row {
    QmdsId product, date;
    std::vector<QmdsValue> values;  // of each measure
};

using Tree = std::map<QmdsId, QmdsId>;  // child: parent

// Three lines of ten products, two years of twelve months.
Tree makeTree() {
    Tree parents;
    for (QmdsId line = 101; line <= 103; ++line) {
        parents[line] = AllProducts;
        for (QmdsId i = 0; i < 10; ++i) parents[line * 10 + i] = line;
    }
    for (QmdsId year = 201; year <= 202; ++year) {
        parents[year] = AllDates;
        for (QmdsId i = 0; i < 12; ++i) parents[year * 100 + i] = year;
    }
    return parents;
}

std::vector<QmdsId> upwards(const Tree& parents, QmdsId id) {
    std::vector<QmdsId> path{id};
    while (parents.contains(path.back())) path.push_back(parents.at(path.back()));
    return path;
}

bool isDate(const Tree& parents, QmdsId id) {
    return upwards(parents, id).back() == AllDates;
}

// What a measure's total is, worked out from the sent values.
struct Measure {
    const char* name;
    RollupKind rollup;
    std::uint16_t decimals;
    std::function<double(const std::vector<double>&)> total;
    QmdsId weight = 0;
};

double sum(const std::vector<double>& values) {
    double total = 0;
    for (const double value : values) total += value;
    return total;
}

const std::vector<Measure>& measures() {
    using Values = std::vector<double>;
    static const std::vector<Measure> all = {
        {"sum", RollupKind::Sum, 2, sum},
        {"minimum", RollupKind::Minimum, 2, [](const Values& v) { return *std::ranges::min_element(v); }},
        {"maximum", RollupKind::Maximum, 2, [](const Values& v) { return *std::ranges::max_element(v); }},
        {"count", RollupKind::Count, 0, [](const Values& v) { return static_cast<double>(v.size()); }},
        {"not zero", RollupKind::CountNonZero, 0,
         [](const Values& v) { return static_cast<double>(v.size() - std::ranges::count(v, 0.0)); }},
        {"average", RollupKind::Average, 2, [](const Values& v) { return sum(v) / static_cast<double>(v.size()); }},
        {"variance", RollupKind::PopulationVariance, 2,
         [](const Values& v) {
             const double mean = sum(v) / static_cast<double>(v.size());
             double squares = 0;
             for (const double value : v) squares += (value - mean) * (value - mean);
             return squares / static_cast<double>(v.size());
         }},
    };
    return all;
}

void addStructure(CubeBuild& build, const Tree& parents, const std::map<QmdsId, std::uint32_t>& partitionLevels = {}) {
    build.dimension(Products, AllProducts);
    build.dimension(Dates, AllDates, qmds::FlagTimeDimension);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    for (const bool upper : {true, false})
        for (const auto& [child, parent] : parents) {
            if (upper != (parent == AllProducts || parent == AllDates)) continue;
            const auto level = partitionLevels.find(child);
            build.category(child, isDate(parents, child) ? Dates : Products, parent,
                           level == partitionLevels.end() ? 0 : level->second << 2);
        }
    for (std::size_t i = 0; i < measures().size(); ++i)
        build.measure(FirstMeasure + static_cast<QmdsId>(i), measures()[i].rollup, measures()[i].decimals);
}

// Missing, zero, negative and very large values, of all types.
QmdsValue randomValue(std::mt19937& random, bool large) {
    const auto cents = static_cast<std::int32_t>(random() % 200000) - 50000;
    switch (random() % 8) {
        case 0:
            return QmdsValue::absent(qmds::State::Missing);
        case 1:
            return QmdsValue::int32(0);
        case 2:
            return QmdsValue::float64(cents / 100.0);
        case 3:
            if (!large) return QmdsValue::int32(cents / 100);
            return {qmds::State::Number, 0, qmds::ValueType::Sint64, 2, QmeI64::of(cents * 1'000'000'000ll).bits};
        default:
            return QmdsValue::int32(cents, 2);
    }
}

std::vector<Row> randomRows(const Tree& parents, int count, unsigned seed) {
    std::mt19937 random(seed + GTEST_FLAG_GET(random_seed));
    std::vector<QmdsId> products, dates;
    for (const auto& [child, parent] : parents)
        if (parents.contains(parent)) (isDate(parents, child) ? dates : products).push_back(child);
    std::vector<Row> rows(static_cast<std::size_t>(count));
    for (Row& row : rows) {
        row = {products[random() % products.size()], dates[random() % dates.size()], {}};
        for (const Measure& measure : measures())
            row.values.push_back(randomValue(random, measure.rollup != RollupKind::PopulationVariance));
    }
    return rows;
}

void expectTotals(CubeConnection& cube, const Tree& parents, const std::vector<Row>& rows) {
    EXPECT_EQ(ExaminerLog().examine(cube), "");
    std::map<std::pair<QmdsId, QmdsId>, std::vector<std::vector<double>>> values;
    std::vector<QmdsId> products{AllProducts}, dates{AllDates};
    for (const auto& [child, parent] : parents) (isDate(parents, child) ? dates : products).push_back(child);
    for (const QmdsId product : products)
        for (const QmdsId date : dates) values[{product, date}].resize(measures().size());
    for (const Row& row : rows)
        for (const QmdsId product : upwards(parents, row.product))
            for (const QmdsId date : upwards(parents, row.date))
                for (std::size_t i = 0; i < row.values.size(); ++i)
                    if (const auto number = qmds::unpack(row.values[i]); number.present())
                        values[{product, date}][i].push_back(number.toDouble());
    StoredCells cells(cube);
    for (const auto& [cell, ofMeasures] : values)
        for (std::size_t i = 0; i < measures().size(); ++i) {
            const auto& sent = ofMeasures[i];
            const double found = cells.value(FirstMeasure + static_cast<QmdsId>(i), {cell.first, cell.second});
            const double expected = sent.empty() ? NAN : measures()[i].total(sent);
            const double tolerance = sent.empty() ? 0 : std::abs(expected) * 1e-9 + 1e-6;
            ASSERT_THAT(found, ::testing::NanSensitiveDoubleNear(expected, tolerance))
                << measures()[i].name << " " << cell.first << " " << cell.second;
        }
}

void insert(CubeBuild& build, const std::vector<Row>& rows) {
    for (const Row& row : rows) build.row({row.product, row.date}, row.values);
}

// What a reader gets.
double cell(CubeBuild& build, std::vector<QmdsId> ids) {
    ids.push_back(0);
    QmdsValue value;
    build.done(qmdsmvQuery(build.driver(), build.connection(), ids.data(), &value));
    return qmds::unpack(value).toDouble();
}

// Moves a category below another parent.
void move(CubeBuild& build, Tree& parents, QmdsId category, QmdsId to) {
    CubeConnection& cube = build.cube();
    ASSERT_DONE(beforeChildrenChange(cube, parents[category], category));
    ASSERT_DONE(cube.links.remove(parents[category], category, Link::Main));
    build.done(qmdsmvInsertDrill(build.driver(), build.connection(), to, category, 0));
    parents[category] = to;
}

TEST(Build, AnotherProcessFindsTheTotalsOfAllRollups) {
    const Tree parents = makeTree();
    const auto rows = randomRows(parents, 15000, 1);
    for (const bool byPartition : {false, true}) {
        NewPath path;
        CubeBuild build(*path);
        addStructure(build, parents);
        for (const Row& row : rows) {
            const QmdsId categories[] = {row.product, row.date};
            build.done(
                byPartition
                    ? qmdsmvInsertPartitionData(build.driver(), build.connection(), 0, 0, categories, row.values.data())
                    : qmdsmvInsertData(build.driver(), build.connection(), categories, row.values.data()));
        }
        build.commit();
        build.close();
        inAnotherProcess([&] {
            ReadCube cube(*path);
            expectTotals(*cube, parents, rows);
        });
    }
}

// Lines have partitions of their own, and the years within them.
class Partitions : public ::testing::TestWithParam<const char*> {};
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
    move(build, moved, 1012, 103);
    EXPECT_EQ(qmdsmvCommit(build.driver(), build.connection()), qmds::StatusFailed);
    EXPECT_EQ(build.driver().errorNumber(), Error::PartitionsOverlap);
    build.done(qmdsmvRollback(build.driver(), build.connection()));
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
    const auto insert = [&](std::uint16_t height, QmdsId head, QmdsId product, const Row& row) {
        const QmdsId categories[] = {product, row.date};
        return qmdsmvInsertPartitionData(build.driver(), build.connection(), height, head, categories,
                                         row.values.data());
    };
    for (const QmdsId line : {101, 102, 103})
        for (const Row& row : rows)
            if (parents.at(row.product) == line) build.done(insert(0, line, row.product, row));
    for (Row row : rows) {
        for (std::size_t i = 0; i < row.values.size(); ++i) {
            const RollupKind rollup = measures()[i].rollup;
            const bool counts = rollup == RollupKind::Count || rollup == RollupKind::CountNonZero;
            if (counts && qmds::isPresent(row.values[i].state))
                row.values[i] =
                    QmdsValue::int32(static_cast<int>(measures()[i].total({qmds::unpack(row.values[i]).toDouble()})));
        }
        build.done(insert(1, 0, parents.at(row.product), row));
    }
    EXPECT_EQ(insert(0, 101, 1010, rows[0]), qmds::StatusFailed);
    EXPECT_EQ(build.driver().errorNumber(), Error::PartitionAgain);
    build.commit();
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
    build.measure(Lines, RollupKind::CategoryCount, 0, Line);
    build.measure(Any, RollupKind::Any);
    build.measure(Scaled, RollupKind::Sum, 0, 0, 0, -3);  // comes in thousands
    const QmdsValue missing = QmdsValue::absent(qmds::State::Missing);
    const auto number = [](int value) { return QmdsValue::int32(value); };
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
    EXPECT_EQ(cells.value(Weighted, {AllProducts}), (1 * 2 + 3 * 4 + 2 * 0) / 6.0);
    EXPECT_EQ(cells.value(Lines, {AllProducts}), 2);
    EXPECT_EQ(cells.value(Any, {1020}), 0);
    EXPECT_EQ(cells.value(Any, {102}), 1);
    EXPECT_EQ(cells.value(Scaled, {AllProducts}), 11000);

    // The rows know their lines by id; when products move, the lines are counted by their rows.
    const auto countLines = [&] { return cell(build, {AllProducts, Lines}); };
    EXPECT_EQ(countLines(), 2);
    const QmdsMeasure late{1305, 0, 0, 0, static_cast<std::uint16_t>(RollupKind::CategoryCount), 23, Line};
    EXPECT_EQ(qmdsmvInsertMeasure(build.driver(), build.connection(), &late), qmds::StatusFailed);
    EXPECT_EQ(build.driver().errorNumber(), Error::CategoryCountRefused);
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
    values.push_back(QmdsValue::int32(5));
    build.row({rows[0].product, rows[0].date}, values);
    build.commit();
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
    build.category(Special, Products, 0);
    link(AllProducts, Special, 1);
    for (const QmdsId member : {1011, 1022, 1033}) link(Special, member, 0);
    const std::uint32_t rights = qmds::RightOpen;
    build.done(qmdsmvInsertClass(build.driver(), build.connection(), Class, &rights));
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
    build.commit();
    build.row({AllProducts}, {QmdsValue::int32(5)});
    build.commit();
    const std::uint32_t owner = Rights::filterOwner(build.cube().classes[0].number);
    EXPECT_EQ(StoredRows(build.cube(), 0).bits(owner), std::vector<bool>{true});
}

TEST(DynamicCube, RollsBackToItsLastCommit) {
    const Tree parents = makeTree();
    auto rows = randomRows(parents, 100, 13);
    NewPath path;
    {
        CubeBuild build(CubeBuild::Dynamic(), *path);
        addStructure(build, parents);
        insert(build, rows);
        build.commit();
        insert(build, randomRows(parents, 100, 14));
        build.done(qmdsmvDeleteCategory(build.driver(), build.connection(), 1010));
        build.done(qmdsmvCommitRDBMSOnly(build.driver(), build.connection()));
        build.done(qmdsmvRollback(build.driver(), build.connection()));
        const auto more = randomRows(parents, 100, 15);
        insert(build, more);
        rows.insert(rows.end(), more.begin(), more.end());
        build.close();
    }
    CubeBuild build(CubeBuild::Dynamic(), *path);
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
        move(build, parents, 1012, 103);
        const auto more = randomRows(parents, 300, 8);
        insert(build, more);
        rows.insert(rows.end(), more.begin(), more.end());
        build.close();
    }
    inAnotherProcess([&] {
        CubeBuild cube(CubeBuild::Dynamic(), *path, 0);
        expectTotals(cube.cube(), parents, rows);
    });
}

// Damaged files are refused, or open and give something; no byte leads outside the cube.
TEST(DynamicCube, SurvivesDamage) {
    const Tree parents = makeTree();
    NewPath path;
    {
        CubeBuild build(CubeBuild::Dynamic(), *path);
        addStructure(build, parents);
        insert(build, randomRows(parents, 100, 9));
        build.close();
    }
    const std::string sound = *platform::readFile(*path);
    std::mt19937 random(10 + GTEST_FLAG_GET(random_seed));
    for (int round = 0; round < 300; ++round) {
        std::string bytes = sound.substr(0, round % 3 == 0 ? random() % sound.size() : sound.size());
        for (int i = 0; i < 3 && !bytes.empty(); ++i) bytes[random() % bytes.size()] = static_cast<char>(random());
        std::ofstream(*path, std::ios::binary) << bytes;
        Driver driver;
        const auto connection = qmdsmvOpenDynamicCube(driver, (*path).c_str(), 1, 0);
        if (connection == 0) continue;
        // A damaged cube may ask for more of both.
        std::vector<QmdsId> categories(100, 20100);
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
    const auto bytesOf = [](std::uint32_t rows, std::uint32_t rowsDone) {
        const PartitionRecord record{0, 0, rows, rowsDone, 0};
        return std::string(reinterpret_cast<const char*>(&record), sizeof record);
    };
    const std::size_t place = sound.find(bytesOf(Rows, Rows));
    ASSERT_NE(place, sound.npos);
    const auto opens = [&](const std::string& partition) {
        std::ofstream(*path, std::ios::binary) << std::string(sound).replace(place, partition.size(), partition);
        const Driver driver;
        return qmdsmvOpenDynamicCube(driver, (*path).c_str(), 0, 0) != 0;
    };
    EXPECT_TRUE(opens(bytesOf(Rows, Rows)));
    EXPECT_FALSE(opens(bytesOf(cubestore::MostRows + 1, Rows)));
    EXPECT_FALSE(opens(bytesOf(Rows, Rows + 1)));
}

}  // namespace
}  // namespace local::testing
