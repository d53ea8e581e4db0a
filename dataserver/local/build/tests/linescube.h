// A cube of three product lines over two years: random rows for it, and what its totals must be.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <random>

#include "dataserver/local/build/buildcommit.h"
#include "dataserver/local/build/tests/storedrows.h"
#include "dataserver/local/check/tests/soundcube.h"

namespace local::testing::linescube {

using qmds::RollupKind;

enum Id : QmdsId { Products = 10, AllProducts = 100, Dates = 20, AllDates = 200, Line = 31, FirstMeasure = 1100 };

struct Row {
    QmdsId product, date;
    std::vector<QmdsValue> values;  // of each measure
};

using Tree = std::map<QmdsId, QmdsId>;  // child: parent

// Three lines of ten products, two years of twelve months.
inline Tree makeTree() {
    // The two roots have no entry of their own; walks up the tree end where an id has no parent.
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

// The path begins with the id itself: 1012 gives 1012, 101, 100. The tree must have no cycles.
inline std::vector<QmdsId> upwards(const Tree& parents, QmdsId id) {
    std::vector<QmdsId> path{id};
    while (parents.contains(path.back())) path.push_back(parents.at(path.back()));
    return path;
}

// An id that is not in the tree is its own top and so counts as a product, unless it is AllDates.
inline bool isDate(const Tree& parents, QmdsId id) {
    return upwards(parents, id).back() == AllDates;
}

// What a measure's total is, worked out from the sent values.
struct Measure {
    const char* name;
    RollupKind rollup;
    std::uint16_t decimals;
    // Gets only the values that are present, and at least one of them: the minimum, the maximum
    // and the divisions need it.
    std::function<double(const std::vector<double>&)> total;
    QmdsId weight = 0;
};

inline double sum(const std::vector<double>& values) {
    double total = 0;
    for (const double value : values) total += value;
    return total;
}

// The order of this list decides the ids of the measures and the places of the values in a row.
inline const std::vector<Measure>& measures() {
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
             // The mean has to be known before the squares are added. For 1 and 3 it is 2, the
             // squares add up to 2, and the variance is 2 / 2 = 1.
             const double mean = sum(v) / static_cast<double>(v.size());
             double squares = 0;
             for (const double value : v) squares += (value - mean) * (value - mean);
             return squares / static_cast<double>(v.size());
         }},
    };
    return all;
}

inline void addStructure(CubeBuild& build, const Tree& parents,
                         const std::map<QmdsId, std::uint32_t>& partitionLevels = {}) {
    build.dimension(Products, AllProducts);
    build.dimension(Dates, AllDates, qmds::FlagTimeDimension);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    // Categories right below a root go first, because category() links each one to its parent at
    // once. The second pass takes the rest in the order of their ids.
    for (const bool upper : {true, false})
        for (const auto& [child, parent] : parents) {
            if (upper != (parent == AllProducts || parent == AllDates)) continue;
            // Categories without an entry get no partition level. Level 2 becomes the flags 2 << 2
            // = 8.
            const auto level = partitionLevels.find(child);
            build.category(child, isDate(parents, child) ? Dates : Products, parent,
                           level == partitionLevels.end() ? 0 : level->second << 2);
        }
    for (std::size_t i = 0; i < measures().size(); ++i)
        build.measure(FirstMeasure + static_cast<QmdsId>(i), measures()[i].rollup, measures()[i].decimals);
}

// Missing, zero, negative and very large values, of all types.
inline QmdsValue randomValue(std::mt19937& random, bool large) {
    // From -50000 to 149999, so amounts lie between -500.00 and 1499.99.
    const auto cents = static_cast<std::int32_t>(random() % 200000) - 50000;
    switch (random() % 8) {
        case 0:
            return QmdsValue::absent(qmds::State::Missing);
        case 1:
            return QmdsValue::int32(0);
        case 2:
            return QmdsValue::float64(cents / 100.0);
        case 3:
            // Large values reach about 1.5e12, far beyond 32 bits. The variance gets whole numbers
            // instead, since the squares of large ones would come to about 2e24.
            if (!large) return QmdsValue::int32(cents / 100);
            return {qmds::State::Number, 0, qmds::ValueType::Sint64, 2, QmeI64::of(cents * 1'000'000'000ll).bits};
        default:
            return QmdsValue::int32(cents, 2);
    }
}

inline std::vector<Row> randomRows(const Tree& parents, int count, unsigned seed) {
    std::mt19937 random(seed + GTEST_FLAG_GET(random_seed));
    std::vector<QmdsId> products, dates;
    // Takes only categories whose parent has a parent too, so rows are filed at products and
    // months, not at lines, years or roots.
    for (const auto& [child, parent] : parents)
        if (parents.contains(parent)) (isDate(parents, child) ? dates : products).push_back(child);
    std::vector<Row> rows(static_cast<std::size_t>(count));
    for (Row& row : rows) {
        // Braces are evaluated from left to right, so the product is drawn before the date and a
        // seed gives the same rows again.
        row = {products[random() % products.size()], dates[random() % dates.size()], {}};
        for (const Measure& measure : measures())
            row.values.push_back(randomValue(random, measure.rollup != RollupKind::PopulationVariance));
    }
    return rows;
}

inline void expectTotals(CubeConnection& cube, const Tree& parents, const std::vector<Row>& rows) {
    // The structure of the cube is examined before its numbers are compared.
    EXPECT_EQ(ExaminerLog().examine(cube), "");
    std::map<std::pair<QmdsId, QmdsId>, std::vector<std::vector<double>>> values;
    std::vector<QmdsId> products{AllProducts}, dates{AllDates};
    for (const auto& [child, parent] : parents) (isDate(parents, child) ? dates : products).push_back(child);
    for (const QmdsId product : products)
        for (const QmdsId date : dates) values[{product, date}].resize(measures().size());
    // A row of product 1012 in month 20103 counts in nine cells: three steps up the products times
    // three up the dates. Missing values are left out.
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
            // Without values a total is missing, for counts as well: NAN is expected there and not
            // 0.
            const double expected = sent.empty() ? NAN : measures()[i].total(sent);
            // The relative part allows for rounding in large sums, the fixed part for totals near
            // zero, where large values may have cancelled out.
            const double tolerance = sent.empty() ? 0 : std::abs(expected) * 1e-9 + 1e-6;
            ASSERT_THAT(found, ::testing::NanSensitiveDoubleNear(expected, tolerance))
                << measures()[i].name << " " << cell.first << " " << cell.second;
        }
}

// Leaves the rows uncommitted.
inline void insert(CubeBuild& build, const std::vector<Row>& rows) {
    for (const Row& row : rows) build.row({row.product, row.date}, row.values);
}

// What a reader gets.
inline double cell(CubeBuild& build, std::vector<QmdsId> ids) {
    // The list of ids ends with 0. It was taken by value, so the caller's list stays as it is.
    ids.push_back(0);
    QmdsValue value;
    build.done(qmdsmvQuery(build.driver(), build.connection(), ids.data(), &value));
    return qmds::unpack(value).toDouble();
}

// Moves a category below another parent.
inline void move(CubeBuild& build, Tree& parents, QmdsId category, QmdsId to) {
    CubeConnection& cube = build.cube();
    // Has to come first, while the category is still linked to its old parent.
    ASSERT_DONE(beforeChildrenChange(cube, parents[category], category));
    // The old link is removed in the cube itself, the new one is added through the driver.
    ASSERT_DONE(cube.links.remove(parents[category], category, Link::Main));
    build.done(qmdsmvInsertDrill(build.driver(), build.connection(), to, category, 0));
    parents[category] = to;
}

}  // namespace local::testing::linescube
