// Cells that are more than added-up rows, against values worked out by hand.
#include <cmath>
#include <cstring>
#include <map>
#include <random>

#include "dataserver/local/engine/cells.h"
#include "dataserver/local/engine/idlist.h"
#include "dataserver/local/engine/rollupgroups.h"
#include "dataserver/local/engine/tests/salescube.h"

using namespace local;
using namespace local::testing;
using namespace local::testing::sales;

// The cube's rows, as sales and pieces: Tea has 10 and 2 in January, 30 and 3 in February; Ale 20
// and 5 in January, 60 and 6 in March; Bread 0 and 1 in January, -9 and 1 in February. Together
// that is 111 and 18. Ratios divide such totals and don't add up the ratios of single rows: Tea
// costs 40 / 5 = 8.
TEST(Calculations, ComputeWithTheTotalsOfTheirCell) {
    SalesCube cube;
    check(cube, {
                    {"a ratio of totals", {Price}, 111.0 / 18},
                    {"at one product", {Price, Tea}, 8},
                    {"of another calculation", {Doubled, Tea}, 16},
                    {"at a special category", {Price, Drinks, January}, 30.0 / 7},
                    {"missing sales stay missing", {Price, Ale, February}, 0, State::Missing},
                    {"a calculated category", {Sales, TeaShare}, 40.0 / 111},
                    {"the category comes before the measure", {Price, TeaShare}, 8 / (111.0 / 18)},
                    {"one of the category's operands is missing", {Sales, TeaShare, March}, 0, State::Missing},
                    {"a measure that needs itself", {Endless, Tea}, 0, State::Error},
                    {"a category that needs itself", {Sales, Loop}, 0, State::Error},
                });
    // Pieces are never missing: where there are none they count as 0, and the value tells.
    const QmdsValue none = cube.at({Pieces, Ale, February});
    EXPECT_EQ(none.asInt32(), 0);
    // Both bits have to be set, so the masked flags are compared with the whole mask and not just
    // with zero.
    EXPECT_EQ(none.flags & 0x84, 0x84);
    const QmdsValue share = cube.at({Pieces, TeaShare, March});
    EXPECT_EQ(share.flags & 0x84, 0x84);
}

// Tea has stock of 10 and 30 and none in March, but the average still divides by three months. The
// last month is the last of the period, not the last with a value: Tea is missing in March, so its
// last stock is missing too. For TeaShare both operands are averaged before they are divided; the
// mean of the monthly shares would be another number.
TEST(TimeStates, AreFoldedAsTheMeasureSays) {
    SalesCube cube;
    check(cube, {
                    {"average of three months, one without value", {Stock, Tea}, 40.0 / 3},
                    {"of all products", {Stock, Quarter}, 111.0 / 3},
                    {"one month is its own average", {Stock, Tea, February}, 30},
                    {"the last month", {LastStock, Quarter}, 60},
                    {"which has no tea", {LastStock, Tea}, 0, State::Missing},
                    {"weighted by pieces", {PaidPrice, Tea}, (10 * 2 + 30 * 3) / 5.0},
                    {"of a calculated category", {Stock, TeaShare}, (40.0 / 3) / (111.0 / 3)},
                });
}

// Budget stops at the quarter and at all products: months below show the quarter's value, and
// products get a share of it by their Sales. Plan stops at the quarter too, but shows nothing
// below.
TEST(Allocations, TakeTheValueFromWhereItIs) {
    SalesCube cube([](CubeBuild& build) {
        const auto leaf = [&](QmdsId measure, QmdsId category, std::uint32_t kind, QmdsId by) {
            build.done(qmdsmvSetLeaf(build.driver(), build.connection(), measure, category, kind, by));
        };
        leaf(Budget, Quarter, 2, 0);
        leaf(Budget, AllProducts, 3, Sales);
        leaf(Plan, Quarter, 1, 0);
    });
    check(cube, {
                    {"its own", {Budget, Quarter}, 111},
                    {"the quarter's", {Budget, January}, 111},
                    {"none below", {Plan, March}, 0, State::Missing},
                    {"but there", {Plan, Quarter}, 111},
                    {"a share", {Budget, Tea}, 111 * (40.0 / 111)},
                    {"a share of the quarter's", {Budget, Ale, January}, 111 * (80.0 / 111)},
                    {"members of a special category one by one", {Budget, Drinks}, 120},
                    {"a share below zero", {Budget, Bread}, -9},
                    {"other measures don't care", {Sales, January}, 30},
                });
}

// January, February and March have the rates 2, 3 and 0.5. The total is converted month by month,
// 60 + 63 + 30 = 153, because no single rate fits the sum of 111.
TEST(DisplayCurrency, ConvertsEachPeriodAtItsRate) {
    SalesCube cube(addCurrencies);
    ASSERT_EQ(qmdsmvSetDisplayCurrency(cube.driver(), cube.connection(), Sales, Crown), 0) << cube.driver().error();
    ASSERT_EQ(qmdsmvSetDisplayCurrency(cube.driver(), cube.connection(), Price, Crown), 0) << cube.driver().error();
    check(cube, {
                    {"one month", {Sales, Tea, February}, 90},
                    {"all months", {Sales}, 30 * 2 + 21 * 3 + 60 * 0.5},
                    {"another measure stays", {Stock, Tea, February}, 30},
                    {"a calculation works on converted amounts", {Price, Tea, January}, 10},
                });
    // Currency 0 turns the conversion off, and the totals have to follow at once.
    ASSERT_EQ(qmdsmvSetDisplayCurrency(cube.driver(), cube.connection(), Sales, 0), 0);
    check(cube, {{"as stored again", {Sales}, 111}});
    // An unknown currency and an unknown measure are both refused.
    EXPECT_EQ(qmdsmvSetDisplayCurrency(cube.driver(), cube.connection(), Sales, 77), 3);
    EXPECT_EQ(qmdsmvSetDisplayCurrency(cube.driver(), cube.connection(), 77, Crown), 3);
}

// The smallest and largest day of a product among a few hundred.
TEST(TimeStates, LookAtEachOfManyPeriods) {
    // Both measures get the same amounts and differ only in how they fold time, so one set of
    // expected sums serves the two.
    constexpr QmdsId Days = 2000, Many = 300, Low = 1101, High = 1102;
    const NewPath path;
    std::map<QmdsId, std::map<QmdsId, int>> sums;  // by product and day
    {
        CubeBuild build(*path);
        build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
        build.dimension(Products, AllProducts);
        build.dimension(Time, Days, qmds::FlagTimeDimension);
        for (const QmdsId product : {Tea, Ale}) build.category(product, Products, AllProducts);
        for (QmdsId day = 1; day <= Many; ++day) build.category(Days + day, Time, Days);
        for (const auto& [id, time] : {std::pair{Low, RollupKind::Minimum}, {High, RollupKind::Maximum}}) {
            const QmdsMeasure record{id, qmds::FlagMissing, 0, 0, 1, static_cast<std::uint16_t>(time), 0};
            build.done(qmdsmvInsertMeasure(build.driver(), build.connection(), &record));
        }
        std::mt19937 random(9 + GTEST_FLAG_GET(random_seed));
        for (int i = 0; i < 1000; ++i) {
            // Tea gets about two thirds of the rows, which leaves Ale with many days that have
            // none.
            const QmdsId product = random() % 3 ? Tea : Ale, day = Days + 1 + static_cast<QmdsId>(random() % Many);
            // Amounts run from -300 to 699, so the extremes can lie on either side of zero.
            const int amount = static_cast<int>(random() % 1000) - 300;
            build.row({product, day}, {QmdsValue::int32(amount), QmdsValue::int32(amount)});
            // Several rows can fall on one day. They add up first, and the smallest and largest
            // are then sought among the sums of days, not among single rows.
            sums[product][day] += amount;
            sums[AllProducts][day] += amount;
        }
        build.commit();
        build.close();
    }
    ReadCube cube(*path);
    for (const auto& [product, days] : sums) {
        // Days without rows have no entry in the map, so the expected extremes pass over them.
        const auto [lowest, highest] =
            std::ranges::minmax_element(days, {}, [](const auto& day) { return day.second; });
        const QmdsId low[] = {Low, product}, high[] = {High, product};
        EXPECT_EQ(cellsOf(*cube).value(low)->asInt32(), lowest->second) << product;
        EXPECT_EQ(cellsOf(*cube).value(high)->asInt32(), highest->second) << product;
    }
}

// A row without a readable date is filed at the top of the time dimension.
TEST(TimeStates, KeepRowsThatBelongToNoSinglePeriod) {
    SalesCube cube([](CubeBuild& build) {
        addCurrencies(build);
        // One more row for Tea, with sales of 7 and 1 piece, filed at the top of time instead of
        // at a month.
        SalesCube::row(build, Tea, Months, 7, 1);
    });
    // No single rate belongs to such a row, so it is converted at the mean of the three: 5.5 / 3,
    // or about 1.83.
    constexpr double Mean = (2 + 3 + 0.5) / 3;
    check(cube, {
                    {"an average has as many periods as before", {Stock, Tea}, 47.0 / 3},
                    {"the quarter is without it", {Stock, Tea, Quarter}, 40.0 / 3},
                    {"weighted by pieces", {PaidPrice, Tea}, (10 * 2 + 30 * 3 + 7 * 1) / 6.0},
                    {"it is nobody's last month", {LastStock, Tea}, 0, State::Missing},
                });
    for (const QmdsId measure : {Sales, Stock})
        ASSERT_EQ(qmdsmvSetDisplayCurrency(cube.driver(), cube.connection(), measure, Crown), 0);
    // 7 at the mean rate is 12.83, which is rounded to 13. The sales of Tea are then 20 + 90 + 13
    // = 123, and the average stock is 41.
    const double rounded = std::round(7 * Mean);  // as the measure's other amounts
    check(cube, {
                    {"converted at the mean rate", {Sales, Tea}, 10 * 2 + 30 * 3 + rounded},
                    {"an average of converted amounts", {Stock, Tea}, (10 * 2 + 30 * 3 + rounded) / 3},
                });
}

// Bread alone has rows without a date. Their sales add up to 0, and they tell no pieces, which then count as 0.
TEST(TimeStates, CountRowsOfNoSinglePeriodOnlyWhereTheyAre) {
    constexpr QmdsId Rest = 1111, Left = 1112;
    SalesCube cube([&](CubeBuild& build) {
        // Rest is sales less pieces and Left is 100 less pieces. Both are calculated for each
        // period and then averaged, so it matters which periods take part.
        for (const auto& [id, text] : {std::pair{Rest, R"("1101" - "1102")"}, {Left, R"(100 - "1102")"}}) {
            const QmdsMeasure record{id, qmds::FlagMissing, 0, 0, 1, static_cast<std::uint16_t>(RollupKind::Average),
                                     0};
            build.done(qmdsmvInsertMeasure(build.driver(), build.connection(), &record));
            build.done(qmdsmvSetMeasureCalculation(build.driver(), build.connection(), id, text));
        }
        // Two rows that cancel out, with sales but no pieces. A sum of 0 must not be mistaken for
        // having no rows.
        for (const int sales : {5, -5}) SalesCube::row(build, Bread, Months, {QmdsValue::int32(sales)});
    });
    check(cube, {
                    {"what adds up to 0 is a value", {Rest, Bread}, (-1 - 10 + 0) / 4.0},
                    {"other products have none there", {Rest, Drinks}, (23 + 27 + 54) / 3.0},
                    {"nor has what is calculated without rows", {Left, Drinks}, (93 + 97 + 94) / 3.0},
                });
}

TEST(DisplayCurrency, ConvertsOnceWhatIsKnownForSeveralPeriods) {
    SalesCube cube([](CubeBuild& build) {
        addCurrencies(build);
        // Budget repeats the quarter's value in each month, while Plan has nothing below the
        // quarter.
        for (const auto& [measure, below] : {std::pair{Budget, 2u}, {Plan, 1u}})
            build.done(qmdsmvSetLeaf(build.driver(), build.connection(), measure, Quarter, below, 0));
    });
    for (const QmdsId measure : {Budget, Plan})
        ASSERT_EQ(qmdsmvSetDisplayCurrency(cube.driver(), cube.connection(), measure, Crown), 0);
    // The quarter's 111 is one amount and is converted once at the mean rate: 203.5, rounded to
    // 204. Converting it for each month and adding up would count it three times.
    const double quarter = std::round(111 * (2 + 3 + 0.5) / 3);
    check(cube, {
                    {"the same for each month", {Budget}, quarter},
                    {"one of them", {Budget, January}, 222},
                    {"nothing for the months", {Plan}, quarter},
                    {"one of them", {Plan, January}, 0, State::Missing},
                });
}

// Costs and the like are stored with the sign of the books and shown with the reader's.
TEST(Calculations, TurnTheSignOfDebits) {
    const NewPath path;
    CubeBuild build(*path);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.dimension(1, 100);
    build.category(110, 1, 100, qmds::FlagDebit);
    build.category(120, 1, 100);
    build.measure(1101, RollupKind::Sum, 0, 0, qmds::FlagDebit);
    build.measure(1102, RollupKind::Sum);
    // The smallest 32-bit integer has no positive counterpart of that size, so turning its sign
    // only works in a wider type.
    constexpr std::int32_t Smallest = std::numeric_limits<std::int32_t>::min();
    for (const QmdsId id : {110, 120}) build.row({id}, {QmdsValue::int32(Smallest), QmdsValue::int32(5)});
    const auto at = [&](QmdsId measure, QmdsId category) {
        const QmdsId cell[] = {measure, category, 0};
        QmdsValue value;
        build.done(qmdsmvQuery(build.driver(), build.connection(), cell, &value));
        return qmds::unpack(value).toDouble();
    };
    // The sign turns only where measure and category are both debits. In the next two checks one
    // of them isn't, and the value stays as stored.
    EXPECT_EQ(at(1101, 110), -static_cast<double>(Smallest));
    EXPECT_EQ(at(1101, 120), Smallest);
    EXPECT_EQ(at(1102, 110), 5);
}

TEST(RollupGroups, CountEachRowOnce) {
    SalesCube cube;
    // Makes a group of the members and checks what is told about it: its id, its dimension and its
    // hierarchy. The three lists end with 0 and belong to the caller, who has to free them.
    const auto groupOf = [&](std::vector<QmdsId> members) {
        std::uint8_t state = 0;
        QmdsId *ids, *dimensions, *hierarchies;
        EXPECT_EQ(qmdsmvConvertRollupGroupIntoDynCategory(cube.driver(), cube.connection(), members.data(),
                                                          static_cast<std::uint16_t>(members.size()), &state, &ids,
                                                          &dimensions, &hierarchies),
                  0);
        EXPECT_EQ(state, 1);
        const QmdsId id = ids[0];
        const bool ofTime = members[0] > Months;
        EXPECT_EQ(dimensions[0], ofTime ? Time : Products);
        EXPECT_EQ(hierarchies[0], members[0] == Drinks ? Drinks : ofTime ? Months : AllProducts);
        for (QmdsId* list : {ids, dimensions, hierarchies}) {
            EXPECT_EQ(list[1], 0u);
            std::free(list);
        }
        return id;
    };
    const QmdsId group = groupOf({Tea, Bread});
    EXPECT_GE(group, 0xE0000000);
    // Neither the order of the members nor a repeated one makes another group, so the same id
    // comes back.
    EXPECT_EQ(group, groupOf({Bread, Tea, Tea}));
    // Tea and Bread have 40 - 9 = 31 in sales and 5 + 2 = 7 pieces. Drinks already holds Tea, so
    // the two give 120 and not 160. February is the later of the two months, though it is named
    // first, and has 30 - 9 = 21.
    check(cube, {
                    {"two products", {Sales, group}, 31},
                    {"their price", {Price, group}, 31.0 / 7},
                    {"with one that another holds already", {Sales, groupOf({Drinks, Tea})}, 120},
                    {"average of the months", {Stock, group}, 31.0 / 3},
                    {"the last of two months", {LastStock, groupOf({February, January})}, 21},
                });
    // A product in the cell is cut with the group in the context: Tea is a member and has its 40,
    // while Ale isn't and finds no rows.
    const QmdsId context[] = {group, Sales, 0};
    ASSERT_EQ(qmdsmvSetQueryContext(cube.driver(), cube.connection(), context), 0);
    check(cube, {{"in the context", {January}, 10},
                 {"and one of its members", {Tea}, 40},
                 {"or another", {Ale}, 0, State::Missing}});
}

TEST(RollupGroups, HoldTheOwnRowsOfEachMember) {
    const NewPath path;
    CubeBuild build(*path);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.dimension(1, 100);
    build.category(110, 1, 100);
    build.category(111, 1, 110);
    build.measure(1101, RollupKind::None);
    build.measure(1102, RollupKind::Sum);
    build.row({110}, {QmdsValue::int32(5), QmdsValue::int32(5)});
    build.row({111}, {QmdsValue::int32(7), QmdsValue::int32(7)});
    // One member lies below the other. The first measure doesn't roll up, so each member gives
    // just its own rows, 5 + 7. The second does, and 110 already contains the 7 of 111; adding
    // both members' totals would give 19.
    const QmdsId members[] = {110, 111};
    auto group = makeGroups(build.cube(), members);
    ASSERT_TRUE(group);
    for (const QmdsId measure : {1101, 1102}) {
        const QmdsId cell[] = {measure, group->front().id, 0};
        QmdsValue value;
        build.done(qmdsmvQuery(build.driver(), build.connection(), cell, &value));
        EXPECT_EQ(value.asInt32(), 12) << measure;
    }
}

TEST(RollupGroups, TellHowCategoriesLieToOneAnother) {
    SalesCube cube;
    // Copies a list that ends with 0 and frees it, so each list may be taken only once.
    const auto take = [](QmdsId* list) {
        const auto ids = idList(list);
        std::vector<QmdsId> taken(ids.begin(), ids.end());
        std::free(list);
        return taken;
    };
    // Of two categories where one holds the other, the narrower stays: Tea from all products,
    // March from the quarter. The second Tea adds nothing.
    const QmdsId first[] = {AllProducts, Quarter, 0}, second[] = {Tea, March, Tea, 0};
    QmdsId* common = nullptr;
    ASSERT_EQ(qmdsmvIntersectCtgLists(cube.driver(), cube.connection(), first, second, &common), 0);
    EXPECT_EQ(take(common), (std::vector<QmdsId>{Tea, March}));

    // Members are sorted into one list for each dimension. Tea goes because Drinks holds it, and
    // Bread stays once. A null pointer ends the lists, which are freed one by one before the array
    // that holds them.
    QmdsId group[] = {Tea, January, Drinks, Bread, Bread};
    QmdsId** lists = nullptr;
    std::uint8_t state = 0;
    ASSERT_EQ(qmdsmvConvertRollupGroup(cube.driver(), cube.connection(), group, 5, &state, &lists), 0);
    EXPECT_EQ(take(lists[0]), (std::vector<QmdsId>{Drinks, Bread}));
    EXPECT_EQ(take(lists[1]), (std::vector<QmdsId>{January}));
    EXPECT_EQ(lists[2], nullptr);
    std::free(lists);
    group[0] = TeaShare;
    ASSERT_EQ(qmdsmvConvertRollupGroup(cube.driver(), cube.connection(), group, 1, &state, &lists), 0);
    EXPECT_EQ(state, 2) << "a calculated category has no rows";
}

// However a cell is computed, it has one value: alone, among others, and in a context.
TEST(ManyCells, ComputeLikeSingleOnes) {
    SalesCube cube([](CubeBuild& build) {
        build.done(qmdsmvSetLeaf(build.driver(), build.connection(), Budget, AllProducts, 3, Sales));
        addCurrencies(build);
    });
    ASSERT_EQ(qmdsmvSetDisplayCurrency(cube.driver(), cube.connection(), LastStock, Crown), 0) << cube.driver().error();
    // The lists mix plain, special and calculated members with some that fail: a loop, a measure
    // that needs itself and an id that doesn't exist. Each ends with 0, which the sizes below
    // leave out: 8 * 5 * 10 = 400 cells.
    const std::vector<QmdsId> products = {AllProducts, Tea, Ale, Bread, Drinks, TeaShare, Loop, 77, 0},
                              months = {Months, Quarter, January, February, March, 0},
                              measures = {Sales,     Pieces,    Price,  Doubled, Endless, Stock,
                                          LastStock, PaidPrice, Budget, Plan,    0};
    const QmdsId* const lists[] = {products.data(), months.data(), measures.data(), nullptr};
    std::vector<QmdsValue> values((products.size() - 1) * (months.size() - 1) * (measures.size() - 1));
    // The list with only a 0 stands for no context. The others narrow products or months, and the
    // second also names a measure.
    for (const std::vector<QmdsId>& context :
         {std::vector<QmdsId>{0}, {Drinks, Quarter, Sales, 0}, {AllProducts, March, 0}}) {
        ASSERT_EQ(qmdsmvSetQueryContext(cube.driver(), cube.connection(), context.data()), 0);
        ASSERT_EQ(qmdsmvVQuery(cube.driver(), cube.connection(), lists, values.data()), 0) << cube.driver().error();
        // The values lie with the last list running fastest, so the loops have to nest in the
        // order of the lists.
        auto next = values.begin();
        for (const QmdsId product : idList(products.data()))
            for (const QmdsId month : idList(months.data()))
                for (const QmdsId measure : idList(measures.data())) {
                    const QmdsId cell[] = {product, month, measure, 0};
                    // Some single queries fail, and their status is ignored on purpose. The value
                    // starts as an error, so that it has defined bytes to compare even if the call
                    // doesn't write it.
                    QmdsValue value = QmdsValue::absent(State::Error);
                    (void)qmdsmvQuery(cube.driver(), cube.connection(), cell, &value);
                    // Comparing the bytes covers state and flags as well as the number.
                    EXPECT_EQ(std::memcmp(&value, &*next++, sizeof value), 0)
                        << product << " " << month << " " << measure << ", context " << context[0];
                }
    }
}

TEST(RowMask, HidesRowsOrDeniesTheirCells) {
    SalesCube cube;
    CubeConnection& open = *cube.driver().context().find(cube.connection());
    const std::vector<QmdsId> products = {AllProducts, Tea, Ale, Bread, Drinks, 0},
                              months = {Months, Quarter, January, February, March, 0};
    for (const bool denies : {false, true}) {
        // Hides the rows of Tea in every piece. Setting a mask also forgets the known totals, so
        // the second round can't answer with those of the first.
        cellsOf(open).stored().setMask([&](const Piece& piece) -> Result<RowMask> {
            auto hidden = readRows(open, Tea, Plane::Rows, piece);
            if (!hidden) return failed(hidden);
            return RowMask{std::make_shared<Column>(std::move(*hidden)), denies};
        });
        const State ofTea = denies ? State::Denied : State::Missing;
        // Without Tea's 40 the sales are 111 - 40 = 71. March has no rows of Tea, so nothing
        // hidden is among its rows, and it is open even when the mask denies.
        check(cube, {
                        {"no tea", {Sales, Tea}, 0, ofTea},
                        {"without tea", {Sales}, 71, denies ? State::Denied : State::Number},
                        {"nothing hidden in it", {Sales, March}, 60},
                    });
        const QmdsId sales[] = {Sales, 0};
        const QmdsId* const lists[] = {products.data(), months.data(), sales, nullptr};
        std::vector<QmdsValue> values((products.size() - 1) * (months.size() - 1));
        // The same cells are asked for together and one by one, since both ways have to respect
        // the mask.
        ASSERT_EQ(qmdsmvVQuery(cube.driver(), cube.connection(), lists, values.data()), 0);
        auto next = values.begin();
        for (const QmdsId product : idList(products.data()))
            for (const QmdsId month : idList(months.data())) {
                const QmdsValue one = cube.at({Sales, product, month});
                EXPECT_EQ(std::memcmp(&*next++, &one, sizeof one), 0) << product << " " << month;
            }
    }
}

// Running totals, each made from the one before.
TEST(Calculations, NeedOneAnotherToAnyDepth) {
    // The chain has 701 links, each needing the one before it, so asking for the last one goes
    // through all of them.
    constexpr QmdsId First = 10'000, Last = First + 700;
    for (const bool endless : {false, true}) {
        const NewPath path;
        {
            CubeBuild build(*path);
            build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
            build.dimension(Products, AllProducts);
            build.category(Tea, Products, AllProducts);
            build.measure(Sales, RollupKind::Sum);
            for (QmdsId id = First; id <= Last; ++id) {
                // The first link starts from 1 and every link adds the 2 of the only row, which
                // makes 2 * 701 + 1 = 1403.
                const std::string before = id == First ? "1" : "\"" + std::to_string(id - 1) + "\"";
                build.category(id, Products, 0);
                build.done(qmdsmvSetCategoryCalculation(build.driver(), build.connection(), id,
                                                        (before + " + \"110\"").c_str()));
            }
            build.row({Tea}, {QmdsValue::int32(2)});
            build.commit();
            // The first link now asks for the last, which closes the chain to a ring. The cell
            // must end as an error after going all the way round.
            if (endless) build.done(SalesCube::replaceProgram(build.cube(), First, Opcode::PushCategoryId, Last));
            build.commit();
            build.close();
        }
        ReadCube cube(*path);
        const auto total = cellsOf(*cube).value(std::vector{Sales, QmdsId{Last}});
        ASSERT_TRUE(total);
        EXPECT_EQ(total->state, endless ? State::Error : State::Number);
        EXPECT_EQ(qmds::unpack(*total).toDouble(), endless ? 0 : 2 * 701 + 1);
    }
}

TEST(Query, TellsWhatIsWrongWithIt) {
    SalesCube cube;
    // A cell without a measure, one with an unknown id, and one with two measures: each has its
    // own error.
    const struct {
        std::vector<QmdsId> ids;
        Error error;
    } cases[] = {
        {{Tea, 0}, Error::NoMeasure}, {{Sales, 77, 0}, Error::NotFound}, {{Sales, Pieces, 0}, Error::SecondMeasure}};
    for (const auto& [ids, error] : cases) {
        QmdsValue value;
        EXPECT_EQ(qmdsmvQuery(cube.driver(), cube.connection(), ids.data(), &value), 3);
        EXPECT_EQ(cube.driver().errorNumber(), error);
    }
    // Two products in one cell are no error. No row belongs to both, so the cell is just missing.
    EXPECT_EQ(cube.at({Sales, Tea, Ale}).state, State::Missing);
}

TEST(Query, TellsHowEmptyACellIs) {
    using qmds::Number;
    // An integer 0 has a status of its own, apart from a missing value. A denied cell is reported
    // as filled, so the status alone doesn't tell that access was refused.
    const std::pair<Number, std::uint32_t> cases[] = {
        {Number::ofInteger(0, 2), StatusZero},
        {Number::ofReal(0.1), StatusFilled},
        {Number::absent(State::Missing), StatusMissing},
        {Number::absent(State::NotApplicable), StatusMissing},
        {Number::absent(State::DivisionByZero), StatusZeroDivide},
        {Number::absent(State::Overflow), StatusOverflow},
        {Number::absent(State::Denied), StatusFilled},
    };
    for (const auto& [value, status] : cases) EXPECT_EQ(statusOf(qmds::pack(value)), status);
}

TEST(Query, TellsWhoseFormatACellHas) {
    SalesCube cube;
    const auto formatOf = [&](std::vector<QmdsId> context, std::vector<QmdsId> cell) {
        context.push_back(0);
        cell.push_back(0);
        // Starts with an id that no answer has, so that a format the call didn't write is noticed.
        QmdsId format = 77;
        EXPECT_EQ(qmdsmvGetCellFormatID(cube.driver(), cube.connection(), context.data(), cell.data(), &format), 0);
        return format;
    };
    // The format comes from the measure in the cell, unless a calculated category in the context
    // takes its place. With the measure only in the context, the answer is 0.
    EXPECT_EQ(formatOf({Tea}, {Price}), Price);
    EXPECT_EQ(formatOf({TeaShare}, {Price}), TeaShare);
    EXPECT_EQ(formatOf({Price}, {Tea}), 0u);
}
