// Random rankings against what the definition says: an ordinal is one more than the number of better values.
#include "client/grid/ranking.h"

#include <algorithm>
#include <random>

#include "client/grid/rankchoices.h"
#include "client/grid/tests/gridfixture.h"

namespace grid {
namespace {

// Ranks random figures through the editor and compares the rows and ordinals shown with a plain
// count of better values. SetUp() adds products to the fixture's cube, change() makes one edit on
// the report, and checkRanks() reads the values straight from the cube, so that the expectation
// doesn't lean on the ranking under test.
class RankingTest : public GridTest {
  protected:
    static constexpr QmdsId First = 100;
    static constexpr int Products = 12;

    // More products, many of them with equal sales.
    void SetUp() override {
        // The fixture's own set-up comes first, as the new products are put into its cube.
        GridTest::SetUp();
        alter([&](QmdsConnection cube) {
            for (QmdsId id = First; id < First + Products; ++id) {
                const QmdsCategory record{id, 0, salescube::Products, 0, 0, 0, 0, 0, 0};
                // A failing assertion leaves this lambda, not SetUp().
                ASSERT_EQ(qmdsInsertCategory(cube, &record), qmds::StatusOk);
                ASSERT_EQ(qmdsInsertDrill(cube, salescube::AllProducts, id, 0), qmds::StatusOk);
                for (const QmdsId year : {salescube::Year2024, salescube::Year2025}) {
                    const QmdsId place[] = {id, year, 0};
                    // From 0 to 5, so twelve products can't all differ within a year, and ties are
                    // certain.
                    const QmdsValue values[] = {QmdsValue::int32(below(6)), QmdsValue::int32(below(6))};
                    ASSERT_EQ(qmdsInsertData(cube, place, values), qmds::StatusOk);
                }
            }
        });
    }
    int below(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }
    // For edits that have to succeed. On another outcome the assertion returns before done(), and
    // the test itself goes on.
    template <class Edit>
    void change(Edit&& edit) {
        Change change(report(), UndoText::AddCategory);
        ASSERT_EQ(edit(report().edit()), Outcome::Done);
        change.done();
    }
    double cell(Position row, Position column) {
        QmdsValue value;
        report().cells().read({row, row}, {column, column}, {&value, 1});
        // A missing value becomes 0, which can't be taken for an ordinal, as those start at 1.
        return qmds::isPresent(value.state) ? qmds::unpack(value).toDouble() : 0;
    }
    void checkRanks(MemberId rank, const RankInfo& info);

  private:
    // A fixed seed, so a round that fails does so again.
    std::mt19937 random_{11};
};

void RankingTest::checkRanks(MemberId rank, const RankInfo& info) {
    const Axis &rows = report().axis(AxisId::Rows), &columns = report().axis(AxisId::Columns);
    // The ranking is expected directly behind the column that it ranks by.
    const Position own = columns.next(rank), decider = own - 1;
    // All products but the total, whether they are shown or not.
    std::vector<QmdsId> products;
    std::vector<double> values;
    for (const cube::Category product : sales().children(salescube::AllProducts)) {
        const QmdsId id = product.id();
        products.push_back(id);
        const QmdsId year = columns.category(columns.at(decider, 0));
        // The year is that of the deciding column, and the values are in the cube's order of
        // products, whose places `expected` refers to.
        values.push_back(qmds::unpack(sales().values({{&id, 1}, {&year, 1}})[0]).toDouble());
    }
    std::vector<std::pair<int, std::size_t>> expected;  // ordinals and places
    for (std::size_t i = 0; i < values.size(); ++i) {
        // Strictly higher or lower, so equal values share an ordinal and the next one skips: 5, 5
        // and 3 give 1, 1 and 3 if the highest gets one.
        const auto higher = std::ranges::count_if(values, [&](double value) { return value > values[i]; });
        const auto lower = std::ranges::count_if(values, [&](double value) { return value < values[i]; });
        const auto [better, worse] = info.highestGetsOne ? std::pair(higher, lower) : std::pair(lower, higher);
        // The limit counts the values ahead, not the rows, so ties at the edge stay together: with
        // 5, 5 and 3, the top 1 shows both fives. A negative count shows everything.
        if (info.count < 0 || (info.top ? better : worse) < info.count)
            expected.emplace_back(static_cast<int>(better) + 1, i);
    }
    if (info.sortOrder != SortOrder::None)
        std::ranges::stable_sort(expected, [&](const auto& a, const auto& b) {
            return info.sortOrder == SortOrder::Ascending ? a.first < b.first : a.first > b.first;
        });
    // Fatal, as the loop below takes the number of rows from the axis and indexes `expected` with
    // it.
    ASSERT_EQ(rows.count(), static_cast<Position>(expected.size()) + 1) << "with the total";
    for (Position row = 0; row + 1 < rows.count(); ++row) {
        EXPECT_EQ(rows.category(rows.at(row, 0)), products[expected[row].second]) << row;
        EXPECT_EQ(cell(row, own), expected[row].first) << row;
    }
    // Sorting and the limit leave the total at the end.
    EXPECT_EQ(rows.category(rows.at(rows.count() - 1, 0)), salescube::AllProducts);
}

TEST_F(RankingTest, GivesOrdinalsByDefinition) {
    // The report isn't reset between rounds, so a ranking also has to cope with what the former
    // ones left.
    for (int round = 0; round < 60; ++round) {
        SCOPED_TRACE(round);
        RankInfo info;
        info.top = below(2) == 0;
        info.highestGetsOne = below(2) == 0;
        info.sortOrder = SortOrder(below(3));
        // No limit in half of the rounds, otherwise 1 to 16. There are 14 products below the
        // total, so some limits exceed what there is.
        info.count = below(2) == 0 ? -1 : 1 + below(Products + 4);
        info.repeats = below(2) == 0;
        MemberId rank = 0;
        // Looked up anew in each round, since rankings add columns and shift the years.
        const Position decider =
            report()
                .axis(AxisId::Columns)
                .find(report().pool().number(below(2) == 0 ? salescube::Year2024 : salescube::Year2025));
        change([&](Editor& editor) { return editor.rank({AxisId::Columns, decider, 0}, info, &rank); });
        // A fatal failure in checkRanks() ends just that function; this ends the rounds, too.
        ASSERT_NO_FATAL_FAILURE(checkRanks(rank, info));
    }
}

// The same figures are shown for other measures, but a fixed ranking is for one.
TEST_F(RankingTest, StaysFixedWhereItWasMade) {
    RankInfo info;
    info.repeats = false;
    MemberId rank = 0;
    change([&](Editor& editor) { return editor.rank({AxisId::Columns, 0, 0}, info, &rank); });
    const std::string fixed = text(report());
    change([](Editor& editor) { return editor.choose(salescube::Costs); });
    const Position own = report().axis(AxisId::Columns).next(rank);
    // Its ordinals were made for sales, so under costs the cells are empty, which cell() gives as
    // 0.
    for (Position row = 0; row < report().axis(AxisId::Rows).count(); ++row) EXPECT_EQ(cell(row, own), 0);
    change([](Editor& editor) { return editor.choose(salescube::Sales); });
    // Back at the first measure, the old ordinals have to be there again.
    EXPECT_EQ(text(report()), fixed);
}

// Each heading that is offered, on every level, gives ordinals.
TEST_F(RankingTest, RanksByWhateverItOffers) {
    // Brings the products to the columns, where the next edit puts a further level inside the
    // first of them.
    change([](Editor& editor) { return editor.swapAxes(AxisId::Rows, AxisId::Columns); });
    change([](Editor& editor) {
        return editor.insert({AxisId::Columns, 0, 0}, std::vector<QmdsId>{salescube::AllProducts}, Insert::InsideHere);
    });
    const Axis& columns = report().axis(AxisId::Columns);
    for (Position position = 0; position < columns.count(); ++position)
        for (int level = 0; level < columns.levels(position); ++level) {
            // Just headings for which canRank() holds are tried, so what is offered has to work.
            if (columns.joined(position, level) || !columns.canRank(columns.at(position, level))) continue;
            SCOPED_TRACE(columns.fullLabel(position) + " " + std::to_string(level));
            MemberId rank = 0;
            change([&](Editor& editor) { return editor.rank({AxisId::Columns, position, level}, {}, &rank); });
            const Position own = columns.next(rank);
            // Fatal, since cell() can't read at a missing position.
            ASSERT_NE(own, NoPosition);
            EXPECT_GT(cell(0, own), 0);
            // Takes the ranking out again, so that the positions and the count that the loops run
            // over are as before.
            change([&](Editor& editor) { return editor.remove(std::vector{MemberRef{AxisId::Columns, rank}}); });
        }
}

TEST_F(RankingTest, OffersWhatCanBeRanked) {
    const RankChoices choices = rankChoices(report(), AxisId::Rows);
    // The columns for the two years and their total.
    EXPECT_THAT(choices.deciders, testing::ElementsAre(0, 1, 2));
    const RankInfo info = newRanking({.shows = RankPreferences::Shows::Bottom, .count = 100}, choices);
    // The 100 asked for is cut to the 15 rows there are: the twelve products from SetUp() and the
    // fixture's Drinks, Bread and total.
    EXPECT_EQ(std::pair(info.top, info.count), std::pair(false, Products + 3));
    // Zero stands for no number given and becomes the largest; 5 is within the range and stays.
    EXPECT_EQ(rankCount(0, choices), Products + 3);
    EXPECT_EQ(rankCount(5, choices), 5);
}

}  // namespace
}  // namespace grid
