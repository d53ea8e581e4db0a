#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "dataserver/local/build/tests/buildcube.h"
#include "dataserver/local/build/tests/storedrows.h"

namespace local::testing {
namespace {

using qmds::RollupKind;

enum Id : QmdsId { Products = 10, AllProducts = 100, Dates = 20, AllDates = 200, Revenue = 1100 };

struct Row {
    QmdsId product, date;
    std::int32_t revenue;
};

// Three lines of ten products, two years of twelve months.
const std::map<QmdsId, QmdsId>& parents() {
    static const auto all = [] {
        std::map<QmdsId, QmdsId> parents;
        for (QmdsId line = 101; line <= 103; ++line) {
            parents[line] = AllProducts;
            for (QmdsId i = 0; i < 10; ++i) parents[line * 10 + 1000 + i] = line;
        }
        for (QmdsId year = 201; year <= 202; ++year) {
            parents[year] = AllDates;
            for (QmdsId i = 0; i < 12; ++i) parents[year * 100 + i] = year;
        }
        return parents;
    }();
    return all;
}

void addStructure(CubeBuild& build) {
    build.dimension(Products, AllProducts);
    build.dimension(Dates, AllDates, qmds::FlagTimeDimension);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    for (const auto& [child, parent] : parents())
        if (parent == AllProducts || parent == AllDates) build.category(child, parent / 10, parent);
    for (const auto& [child, parent] : parents())
        if (parent != AllProducts && parent != AllDates)
            build.category(child, parent < AllDates ? Products : Dates, parent);
    build.measure(Revenue, RollupKind::Sum, 2);
}

std::vector<Row> randomRows(int count, unsigned seed) {
    std::mt19937 random(seed);
    std::vector<QmdsId> products, dates;
    for (const auto& [child, parent] : parents()) {
        if (parent > AllProducts && parent < AllDates) products.push_back(child);
        if (parent > AllDates) dates.push_back(child);
    }
    std::vector<Row> rows(static_cast<std::size_t>(count));
    for (Row& row : rows)
        row = {products[random() % products.size()], dates[random() % dates.size()],
               static_cast<std::int32_t>(random() % 100000) - 20000};
    return rows;
}

// The sum of every pair of categories equals that of the rows below both.
void expectTotals(CubeConnection& cube, const std::vector<Row>& sent) {
    const StoredRows stored(cube, 0);
    ASSERT_EQ(stored.size(), sent.size());
    std::map<std::pair<QmdsId, QmdsId>, std::int64_t> expected, found;
    const auto upwards = [](QmdsId id) {
        std::vector<QmdsId> path{id};
        while (parents().contains(path.back())) path.push_back(parents().at(path.back()));
        return path;
    };
    for (const Row& row : sent)
        for (const QmdsId product : upwards(row.product))
            for (const QmdsId date : upwards(row.date)) expected[{product, date}] += row.revenue;
    std::vector<QmdsId> products{AllProducts}, dates{AllDates};
    for (const auto& [child, parent] : parents())
        (parent < AllDates && parent < 110 ? products : dates).push_back(child);
    const auto revenue = stored.column(Revenue);
    for (const QmdsId product : products) {
        const auto ofProduct = stored.bits(product);
        for (const QmdsId date : dates) {
            const auto ofDate = stored.bits(date);
            for (std::uint32_t row = 0; row < stored.size(); ++row)
                if (ofProduct[row] && ofDate[row]) found[{product, date}] += revenue[row].number;
        }
    }
    EXPECT_EQ(found, expected);
}

TEST(Build, AnotherProcessFindsTheSumsOfAllRows) {
    NewPath path;
    const auto rows = randomRows(30000, 1);
    CubeBuild build(*path);
    addStructure(build);
    for (const Row& row : rows) build.row({row.product, row.date}, {QmdsValue::int32(row.revenue, 2)});
    build.commit();
    build.close();
    inAnotherProcess([&] {
        ReadCube cube(*path);
        expectTotals(*cube, rows);
    });
}

}  // namespace
}  // namespace local::testing
