// Rankings of descendants against a full sort.
#include <gtest/gtest.h>

#include <map>
#include <numeric>

#include "dataserver/local/engine/tests/rowscube.h"

namespace local::testing {
namespace {

using Ids = std::vector<QmdsId>;

// What one ranking gave, with the flat output split up: entry i of tuples, values and ties belongs
// to the same place. found counts the places that the ranking itself asks for, total also those
// that tie with the last of them.
struct Ranked {
    std::vector<Ids> tuples;
    std::vector<double> values;
    std::vector<std::uint8_t> ties;
    std::uint32_t found = 0, total = 0;
    QmdsStatus status = 0;
};

// A positive ranking takes the largest values, a negative one the smallest. With percent it is a
// share of the sum instead of a count. There is one depth for each category: 1 goes one level
// down, 0 goes down to the lowest categories.
struct Ask {
    Ids categories;
    std::vector<std::uint16_t> depths;
    std::int32_t ranking;
    bool skipMissing = true, percent = false;
    const QmdsValue* threshold = nullptr;
};

// Puts the categories and the measure into the query context, then ranks. The ranking call itself
// doesn't name the measure, so the context must be set first. Categories {300, 110} with measure
// 1101 make the context {300, 110, 1101, 0}.
Ranked rank(CubeConnection& cube, QmdsId measure, const Ask& ask, std::uint32_t capacity = 200) {
    Ids context = ask.categories;
    context.insert(context.end(), {measure, 0});
    EXPECT_EQ(qmdsmvSetQueryContext(&cube.context, cube.number, context.data()), 0);
    const std::size_t width = ask.categories.size();
    Ids tuples(capacity * width);
    std::vector<QmdsValue> values(capacity);
    Ranked answer;
    // ties is an output buffer first and needs the full capacity; it is cut to the places filled
    // once the call has returned.
    answer.ties.resize(capacity);
    answer.status = qmdsmvGetRankedDescendants(&cube.context, cube.number, static_cast<std::uint16_t>(width),
                                               ask.categories.data(), ask.depths.data(), ask.ranking, ask.skipMissing,
                                               ask.threshold, ask.percent, tuples.data(), values.data(),
                                               answer.ties.data(), capacity, &answer.found, &answer.total);
    // total may exceed the capacity, but no more than capacity places can have been written. A
    // failed call that leaves total at 0 gives empty lists.
    answer.ties.resize(std::min(answer.total, capacity));
    for (std::size_t i = 0; i < answer.ties.size(); ++i) {
        // Tuples lie one after another without gaps. With two categories, the tuple at index 2
        // starts at id 4.
        const auto first = tuples.begin() + static_cast<std::ptrdiff_t>(i * width);
        answer.tuples.emplace_back(first, first + static_cast<std::ptrdiff_t>(width));
        answer.values.push_back(qmds::unpack(values[i]).toDouble());
    }
    return answer;
}

TEST(Ranking, IsThatOfAFullSort) {
    NewPath path;
    constexpr std::size_t FewRows = 60;  // some cells are missing, some counts tie
    const RowsCube source(*path, false, FewRows, {1101, 1103, 1106});
    ReadCube cube(*path);
    // The ends of the way down: products one level below 110, and months.
    const std::map<QmdsId, Ids> ends = {{110, {111, 112, 113, 114, 115, 116, 117}},
                                        {300, {311, 312, 313, 314, 321, 322, 323, 324}}};
    const QmdsValue three = QmdsValue::int32(3);
    // 7 products times 8 months make 56 cells. Rankings of 50 therefore come close to all of them,
    // or ask for more than there are once missing cells and the threshold have taken some away.
    for (const QmdsId measure : {1101u, 1103u, 1106u})
        for (const std::int32_t ranking : {1, 3, 50, -1, -4, -50})
            for (const QmdsValue* threshold : {static_cast<const QmdsValue*>(nullptr), &three}) {
                // Ties come in the order of the products, which have the fewest levels to go down.
                const Ask ask{{300, 110}, {0, 1}, ranking, true, false, threshold};
                // Tells whether one value comes strictly before another, which is false for equal
                // values. The threshold and the sort both rely on this.
                const auto order = [&](double one, double other) { return ranking > 0 ? one > other : one < other; };
                std::vector<std::pair<double, Ids>> all;
                for (const QmdsId product : ends.at(110))
                    for (const QmdsId month : ends.at(300)) {
                        const Ids cell{product, month, measure, 0};
                        QmdsValue value;
                        ASSERT_EQ(qmdsmvQuery(&(*cube).context, (*cube).number, cell.data(), &value), 0);
                        const double number = qmds::unpack(value).toDouble();
                        // Drops a number if 3 would come before it: below 3 when ranking from the
                        // top, above 3 from the bottom. A value of exactly 3 stays in.
                        if (!qmds::isPresent(value.state) || (threshold && order(3, number))) continue;
                        all.push_back({number, {month, product}});
                    }
                // Must be stable: cells were added product by product and month by month, and
                // equal values have to keep that order. The ids in each tuple still follow the
                // order of the request, month first.
                std::ranges::stable_sort(all, [&](const auto& a, const auto& b) { return order(a.first, b.first); });
                const auto wanted = static_cast<std::size_t>(std::abs(ranking));
                std::size_t end = std::min(wanted, all.size());
                // Extends the end over cells equal to the last one wanted. With 9, 7, 7, 7, 5 and
                // a ranking of 3, found is 3 and end becomes 4. If there are fewer cells than
                // wanted, end is already the size, and the loop stops before it reads all[wanted -
                // 1].
                const std::size_t found = end;
                while (end < all.size() && all[end].first == all[wanted - 1].first) ++end;

                const Ranked answer = rank(*cube, measure, ask);
                ASSERT_EQ(answer.status, 0) << static_cast<int>((*cube).context.error.number);
                EXPECT_EQ(answer.found, found);
                ASSERT_EQ(answer.total, end) << measure << " " << ranking;
                for (std::size_t i = 0; i < end; ++i) {
                    EXPECT_EQ(answer.values[i], all[i].first) << measure << " " << ranking << " " << i;
                    EXPECT_EQ(answer.tuples[i], all[i].second);
                    // A place is marked as a tie if its value equals the one before it, so the
                    // first place is unmarked even when the second ties with it.
                    EXPECT_EQ(answer.ties[i], i > 0 && all[i].first == all[i - 1].first);
                }
            }
}

TEST(Ranking, TakesTheBestUntilTheyHaveTheirShare) {
    NewPath path;
    CubeBuild build(*path);
    build.dimension(10, 100);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    // The amounts add up to 100, so a percentage can be read directly as an amount in the cases
    // below.
    const std::map<QmdsId, int> amounts = {{101, 10}, {102, 40}, {103, 20}, {104, 20}, {105, 10}};
    for (const auto& [id, amount] : amounts) build.category(id, 10, 100);
    build.category(106, 10, 100);  // without rows
    build.measure(1101, RollupKind::Sum);
    for (const auto& [id, amount] : amounts) build.row({id}, {QmdsValue::int32(amount)});
    build.commit();
    build.close();

    ReadCube cube(*path);
    // From the top the values are 40, 20, 20, 10, 10. A share of 41 needs 40 + 20, so two are
    // found, and the second 20 ties, which makes three. From the bottom, 21 needs 10 + 10 + 20:
    // three found, four with the tie.
    const struct {
        std::int32_t ranking;
        std::uint32_t found, total;
        Ids first;
    } cases[] = {{40, 1, 1, {102}},  {41, 2, 3, {102}}, {60, 2, 3, {102}},
                 {100, 5, 5, {102}}, {-5, 1, 2, {101}}, {-21, 3, 4, {101}}};
    for (const auto& [ranking, found, total, first] : cases) {
        const Ranked answer = rank(*cube, 1101, {{100}, {0}, ranking, true, true});
        EXPECT_EQ(answer.found, found) << ranking;
        ASSERT_EQ(answer.total, total) << ranking;
        EXPECT_EQ(answer.tuples[0], first) << ranking;
    }
    EXPECT_EQ(rank(*cube, 1101, {{100}, {0}, -1, false}).tuples[0], Ids{106}) << "missing counts as zero";
    EXPECT_EQ(rank(*cube, 1101, {{101}, {0}, 5}).tuples, std::vector<Ids>{{101}}) << "nothing below it";
    // Refused are a ranking of 0, a share above 100 percent, a count of 201 for a capacity of 200,
    // and a request without categories.
    const Ask wrong[] = {{{100}, {0}, 0}, {{100}, {0}, 101, true, true}, {{100}, {0}, 201}, {{}, {}, 1}};
    for (const Ask& ask : wrong) {
        EXPECT_EQ(rank(*cube, 1101, ask).status, 3);
        EXPECT_EQ((*cube).context.error.number, Error::InvalidArgument);
    }
}

// More than a million combinations, of which few have rows.
TEST(Ranking, FindsTheBestOfMany) {
    NewPath path;
    CubeBuild build(*path);
    // Each side has 30 * 35 = 1050 lowest categories, so two sides make 1,102,500 combinations,
    // while 3000 rows can fill at most 3000 of them.
    constexpr QmdsId Groups = 30, InGroup = 35, Sides = 2;
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    for (QmdsId side = 1; side <= Sides; ++side) {
        // Side 1 has root 10000, groups 10001 to 10030 and their members from 10100 to 13034;
        // group 3 holds 10300 to 10334. The ranges don't overlap, nor do those of side 2, which
        // starts at 20000.
        const QmdsId root = side * 10000;
        build.dimension(10 * side, root);
        for (QmdsId group = 1; group <= Groups; ++group) {
            build.category(root + group, 10 * side, root);
            for (QmdsId i = 0; i < InGroup; ++i) build.category(root + group * 100 + i, 10 * side, root + group);
        }
    }
    build.measure(1101, RollupKind::Sum);
    std::mt19937 random(7 + GTEST_FLAG_GET(random_seed));
    std::map<Ids, int> sums;
    for (int row = 0; row < 3000; ++row) {
        const auto draw = [&](QmdsId root) {
            return root + (1 + static_cast<QmdsId>(random()) % Groups) * 100 + static_cast<QmdsId>(random()) % InGroup;
        };
        const Ids at{draw(10000), draw(20000)};
        const int amount = static_cast<int>(random() % 50);
        // The same pair can be drawn more than once. Its amounts are added here as the Sum measure
        // adds them in the cube.
        sums[at] += amount;
        build.row(at, {QmdsValue::int32(amount)});
    }
    build.commit();
    build.close();
    std::vector<int> best;
    for (const auto& [at, sum] : sums) best.push_back(sum);
    std::ranges::sort(best, std::greater<>());

    ReadCube cube(*path);
    const Ranked answer = rank(*cube, 1101, {{10000, 20000}, {0, 0}, 20});
    ASSERT_EQ(answer.status, 0);
    // best[19] is the value at place 20. Everything at least as large belongs to the answer, so
    // ties at the end make total larger than 20.
    EXPECT_EQ(answer.total, std::ranges::count_if(best, [&](int sum) { return sum >= best[19]; }));
    for (std::size_t i = 0; i < answer.tuples.size(); ++i) {
        EXPECT_EQ(answer.values[i], best[i]) << i;
        EXPECT_EQ(sums[answer.tuples[i]], best[i]) << i;
        // Among equal values the tuples must rise, which gives ties a fixed order even though rows
        // were drawn at random.
        EXPECT_TRUE(!answer.ties[i] || answer.tuples[i - 1] < answer.tuples[i]) << i;
    }

    // The capacity of 4000 exceeds the 3000 combinations that can have rows, so the answer can't
    // be cut off.
    const Ranked half = rank(*cube, 1101, {{10000, 20000}, {0, 0}, 50, true, true}, 4000);
    ASSERT_EQ(half.status, 0);
    const int whole = std::accumulate(best.begin(), best.end(), 0);
    // found must be the smallest number of places that reaches half: with it the doubled sum is at
    // least the whole, with one less it is below. For 40, 20, 20, 10, 10 that is two, as 120
    // reaches 100 and 80 doesn't.
    const auto firstOnes = best.begin() + half.found;
    EXPECT_GE(2 * std::accumulate(best.begin(), firstOnes, 0), whole);
    EXPECT_LT(2 * std::accumulate(best.begin(), firstOnes - 1, 0), whole);
    EXPECT_EQ(half.total, std::ranges::count_if(best, [&](int sum) { return sum >= firstOnes[-1]; }));
}

}  // namespace
}  // namespace local::testing
