// Cubes that change after they were filled: their cells must be those of the rows under the tree as it is now.
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

#include "dataserver/local/check/tests/soundcube.h"
#include "dataserver/local/engine/listedcells.h"
#include "dataserver/local/subcube/tests/subcubes.h"

namespace local::testing {
namespace {

// The random products of ChangedCube count up from 101, so they have to stay below 200, where the
// places begin. The twenty made at the start take 101 to 120, which leaves 79 ids for those that
// change() adds.
constexpr QmdsId Products = 10, Places = 20, AllProducts = 100, AllPlaces = 200, Sales = 1100, Costs = 1101;

// What the cube should know: which rows are filed at a category itself, and what hangs below it.
class Model {
  public:
    std::map<QmdsId, std::set<QmdsId>> children;
    std::map<QmdsId, std::set<std::size_t>> own;
    std::vector<std::pair<QmdsId, int>> rows;  // place and sales

    // Joins the rows of the category with those of its descendants, depth first. As the result is
    // a set, a row counts once even if two paths lead to it: with 103 under both 101 and 102, its
    // rows appear once in 100. The recursion ends because link() keeps loops out of the model.
    std::set<std::size_t> rowsOf(QmdsId product) const {
        std::set<std::size_t> found;
        if (const auto at = own.find(product); at != own.end()) found = at->second;
        if (const auto at = children.find(product); at != children.end())
            for (const QmdsId child : at->second) found.merge(rowsOf(child));
        return found;
    }
    // AllPlaces takes rows of any place. Without a matching row the result is Missing and not 0,
    // which a row with sales of 0 would give: with rows of 5 in 201 and 7 in 202, AllPlaces has
    // 12, 201 has 5 and 203 is missing.
    QmdsValue total(QmdsId product, QmdsId place) const {
        int sum = 0;
        bool any = false;
        for (const std::size_t row : rowsOf(product)) {
            if (place != AllPlaces && place != rows[row].first) continue;
            sum += rows[row].second;
            any = true;
        }
        return any ? QmdsValue::int32(sum) : QmdsValue::absent(qmds::State::Missing);
    }
    std::set<QmdsId> parents(QmdsId product) const {
        std::set<QmdsId> found;
        for (const auto& [parent, all] : children)
            if (all.contains(product)) found.insert(parent);
        return found;
    }
    // A category counts as below itself, so link() also expects a refusal when parent and child
    // are the same.
    bool isBelow(QmdsId upper, QmdsId lower) const {
        if (upper == lower) return true;
        const auto at = children.find(upper);
        return at != children.end() &&
               std::ranges::any_of(at->second, [&](QmdsId child) { return isBelow(child, lower); });
    }
};

class ChangedCube {
  public:
    template <class... How>
    explicit ChangedCube(unsigned seed, const How&... how) : build_(how...), random_(seed) {
        build_.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
        build_.dimension(Products, AllProducts);
        build_.dimension(Places, AllPlaces);
        for (QmdsId place = 201; place <= 203; ++place) build_.category(place, Places, AllPlaces);
        build_.measure(Costs, qmds::RollupKind::Sum);
        build_.measure(Sales, qmds::RollupKind::Sum, 0, 0, qmds::FlagMissing);
        // The root has to be in the list first, as addProduct() draws a parent from it and a
        // modulo by a size of 0 is undefined.
        products_.push_back(AllProducts);
        for (int i = 0; i < 20; ++i) addProduct();
    }

    // Rows are added in three of eight cases, forty at a time; each other change has one case.
    // Commits come at random too, so the cells are compared while some rows and links may still
    // wait for one.
    void change() {
        switch (random_() % 8) {
            case 0:
                return addProduct();
            case 1:
                return link();
            case 2:
                return unlink();
            case 3:
                return remove();
            case 4:
                return build_.commit();
            default:
                for (int i = 0; i < 40; ++i) addRow();
        }
    }

    void expectCells() {
        for (const QmdsId product : products_)
            for (QmdsId place = AllPlaces; place <= 203; ++place) {
                const QmdsId ids[] = {product, place, Sales, 0};
                QmdsValue value;
                build_.done(qmdsmvQuery(build_.driver(), build_.connection(), ids, &value));
                const QmdsValue expected = model_.total(product, place);
                // The state is compared apart from the number because a sum of 0 and no rows at
                // all are different answers.
                ASSERT_EQ(value.state == qmds::State::Missing, expected.state == qmds::State::Missing)
                    << product << " " << place;
                ASSERT_EQ(qmds::unpack(value).toDouble(), qmds::unpack(expected).toDouble()) << product << " " << place;
            }
    }

    CubeBuild& build() { return build_; }

  private:
    // The list is never empty: AllProducts has no parent, so remove() leaves it alone.
    QmdsId any() { return products_[random_() % products_.size()]; }

    void addProduct() {
        const QmdsId parent = any(), id = next_++;
        build_.category(id, Products, parent);
        model_.children[parent].insert(id);
        products_.push_back(id);
    }
    // Works out from the model, before the call, whether the cube must refuse: with 101 under 100,
    // linking 100 below 101 would close a loop, and linking 101 below 100 again would double a
    // link. The model follows only after success.
    void link() {
        const QmdsId parent = any(), child = any();
        const bool loops = model_.isBelow(child, parent), present = model_.children[parent].contains(child);
        const auto status = qmdsmvInsertDrill(build_.driver(), build_.connection(), parent, child, 0);
        ASSERT_EQ(status == qmds::StatusOk, !loops && !present) << build_.driver().error();
        if (status == qmds::StatusOk) model_.children[parent].insert(child);
    }
    // A product with a single parent is left alone, so each one stays reachable from AllProducts.
    // Of several parents, the one with the lowest id loses it, as the set is sorted.
    void unlink() {
        const QmdsId child = any();
        const auto parents = model_.parents(child);
        if (parents.size() < 2) return;
        build_.done(qmdsmvDeleteDrill(build_.driver(), build_.connection(), *parents.begin(), child, 0));
        model_.children[*parents.begin()].erase(child);
    }
    // Takes only leaves with exactly one parent, which then owns their rows. The removal of a
    // category with two parents has a test of its own below.
    void remove() {
        const QmdsId id = any();
        const auto parents = model_.parents(id);
        if (parents.size() != 1 || !model_.children[id].empty()) return;
        build_.done(qmdsmvDeleteCategory(build_.driver(), build_.connection(), id));
        model_.own[*parents.begin()].merge(model_.own[id]);
        model_.children[*parents.begin()].erase(id);
        std::erase(products_, id);
    }
    // Values stand in the order in which the constructor made the measures: 1 for Costs, then 0 to
    // 99 for Sales.
    void addRow() {
        const QmdsId product = any(), place = 201 + random_() % 3;
        const int sales = static_cast<int>(random_() % 100);
        build_.row({product, place}, {QmdsValue::int32(1), QmdsValue::int32(sales)});
        // The number is the index that the row gets on the next line, so it has to be taken before
        // rows grows.
        model_.own[product].insert(model_.rows.size());
        model_.rows.emplace_back(place, sales);
    }

    CubeBuild build_;
    Model model_;
    std::vector<QmdsId> products_;
    QmdsId next_ = 101;
    std::mt19937 random_;
};

void changeAndCompare(ChangedCube& cube) {
    for (int round = 0; round < 4; ++round) {
        for (int i = 0; i < 40; ++i) cube.change();
        cube.expectCells();
        // An ASSERT in a called function ends just that function, so failures are asked for here,
        // before further rounds bury the first one.
        ASSERT_FALSE(::testing::Test::HasFailure()) << "in round " << round;
    }
    cube.build().commit();
    EXPECT_EQ(ExaminerLog().examine(cube.build().cube()), "");
}

TEST(ChangedCube, HasTheTotalsOfItsPresentTree) {
    NewPath path;
    ChangedCube cube(1, *path);
    changeAndCompare(cube);
}

// As a month is that belongs to a quarter and to a fiscal one: crosstabs and kept totals must find its rows at both.
TEST(ChangedCube, LeavesTheRowsOfARemovedCategoryToAllItsParents) {
    const NewPath path;
    CubeBuild build(*path);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.dimension(Products, AllProducts);
    build.dimension(Places, AllPlaces);
    std::vector<QmdsId> places;
    for (QmdsId place = 201; place <= 210; ++place) build.category(places.emplace_back(place), Places, AllPlaces);
    for (const auto& [id, parent] :
         {std::pair{110u, AllProducts}, {120, AllProducts}, {111, 110}, {112, 110}, {121, 120}})
        build.category(id, Products, parent);
    // 111 now stands under both 110 and 120. Its rows have to count in each of them after it is
    // gone, yet once in AllProducts.
    build.done(qmdsmvInsertDrill(build.driver(), build.connection(), 120, 111, 0));
    build.measure(Sales, qmds::RollupKind::Sum);
    for (const QmdsId place : places)
        for (int i = 0; i < 200; ++i)
            for (const auto& [id, sales] : {std::pair{111u, 1}, {112, 10}, {121, 100}})
                build.row({id, place}, {QmdsValue::int32(sales)});
    // The rows are committed before the removal, so it meets stored rows and not waiting ones.
    build.commit();
    build.done(qmdsmvDeleteCategory(build.driver(), build.connection(), 111));
    build.commit();
    build.close();

    ReadCube cube(*path);
    // Each product has 200 rows per place, so 111 brings 200, 112 brings 2000 and 121 brings
    // 20000. That makes 2200 for 110, 20200 for 120 and 22200 for AllProducts, where 111 counts
    // once.
    const std::vector<std::pair<QmdsId, int>> expected{{AllProducts, 22200}, {110, 2200}, {120, 20200}};
    std::vector<QmdsValue> values(expected.size() * places.size());
    ASSERT_DONE(ListedCells(*cube).compute({{AllProducts, 110, 120}, places, {Sales}}, values));
    // Cells come product by product with the ten places inside, so i / 10 picks the product: cell
    // 13 is 110 in the fourth place.
    for (std::size_t i = 0; i < values.size(); ++i)
        EXPECT_EQ(qmds::unpack(values[i]).toDouble(), expected[i / places.size()].second) << i;
    for (const auto& [id, sales] : expected)
        EXPECT_EQ(qmds::unpack(*cellsOf(*cube).value(std::vector{id, Sales})).toDouble(), 10 * sales) << id;
    // An extract of place 201 has to keep the rows at both parents as well, so its totals are
    // those of one place.
    const NewPath partPath;
    ASSERT_EQ(extract(*cube, {201}, *partPath), 0);
    ReadCube part(*partPath);
    for (const auto& [id, sales] : expected) EXPECT_EQ(qmds::unpack(cellOf(*part, {id, Sales})).toDouble(), sales);
}

// A program has cut their group loose and committed: whoever knows their ids gets the same figures in crosstabs.
TEST(ChangedCube, HasOneFigureOfWhatHangsNowhere) {
    constexpr QmdsId Loose = 110, First = 111, Last = 140, Other = 150;
    const NewPath path;
    CubeBuild build(*path);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.dimension(Products, AllProducts);
    build.dimension(Places, AllPlaces);
    std::vector<QmdsId> places{AllPlaces}, products{AllProducts, Loose, Other};
    for (QmdsId place = 201; place <= 210; ++place) build.category(places.emplace_back(place), Places, AllPlaces);
    for (const QmdsId id : {Loose, Other}) build.category(id, Products, AllProducts);
    for (QmdsId id = First; id <= Last; ++id) build.category(products.emplace_back(id), Products, Loose);
    build.measure(Sales, qmds::RollupKind::Sum);
    // Each row has the id of its product as sales, so a row credited to a wrong product changes
    // the figure. Rows are also filed at the upper categories themselves.
    for (const QmdsId product : products)
        for (const QmdsId place : places) build.row({product, place}, {QmdsValue::int32(static_cast<int>(product))});
    build.commit();
    // This was the only link of Loose, so it and its thirty children no longer hang below
    // AllProducts.
    build.done(qmdsmvDeleteDrill(build.driver(), build.connection(), AllProducts, Loose, 0));
    build.commit();
    build.close();

    // Two readers are used, so that no single cell is answered from what the list has left behind.
    ReadCube listed(*path), alone(*path);
    std::vector<QmdsValue> values(products.size() * places.size());
    ASSERT_DONE(ListedCells(*listed).compute({products, places, {Sales}}, values));
    for (std::size_t i = 0; i < values.size(); ++i) {
        const Ids cell{products[i / places.size()], places[i % places.size()], Sales};
        EXPECT_TRUE(isSame(values[i], cellOf(*alone, cell))) << words(cell);
    }
}

// A quarter whose only month is removed is a period itself, with the rows of that month.
TEST(ChangedCube, LeavesTheRowsOfARemovedPeriodToTheOneAboveIt) {
    constexpr QmdsId Time = 30, AllTime = 300, Short = 310, Month = 311, Long = 320, Others = 30, Lowest = 1102,
                     Entries = 1103;
    const NewPath path;
    CubeBuild build(*path);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.dimension(Time, AllTime, qmds::FlagTimeDimension);
    for (const QmdsId quarter : {Short, Long}) build.category(quarter, Time, AllTime);
    build.category(Month, Time, Short);
    build.done(qmdsmvInsertDrill(build.driver(), build.connection(), Long, Month, 0));
    for (QmdsId other = 1; other <= Others; ++other) build.category(Long + other, Time, Long);
    using enum qmds::RollupKind;
    for (const auto& [id, rollup, time] : {std::tuple{Lowest, Sum, Minimum}, {Entries, Count, Average}}) {
        const QmdsMeasure record{
            id, qmds::FlagMissing, 0, 0, static_cast<std::uint16_t>(rollup), static_cast<std::uint16_t>(time), 0};
        build.done(qmdsmvInsertMeasure(build.driver(), build.connection(), &record));
    }
    const auto row = [&](QmdsId period, int value) {
        build.row({period}, {QmdsValue::int32(value), QmdsValue::int32(value)});
    };
    row(Short, 7);
    row(Month, 1);
    for (QmdsId other = 1; other <= Others; ++other) row(Long + other, 100);
    build.commit();
    build.done(qmdsmvDeleteCategory(build.driver(), build.connection(), Month));
    build.commit();
    build.close();

    ReadCube cube(*path);
    // Short is one period with 7 + 1 = 8 in two rows. Long has thirty periods of 100; the month's
    // row is filed at Long itself, so it adds an entry but neither a period nor a minimum: 31 /
    // 30. AllTime has 32 entries in 31 periods.
    for (const auto& [period, lowest, entries] : {std::tuple{Short, 8, 2.0},
                                                  {Long, 100, (Others + 1.0) / Others},
                                                  {AllTime, 8, (Others + 2.0) / (Others + 1)}}) {
        EXPECT_EQ(qmds::unpack(cellOf(*cube, {period, Lowest})).toDouble(), lowest) << period;
        EXPECT_DOUBLE_EQ(qmds::unpack(cellOf(*cube, {period, Entries})).toDouble(), entries) << period;
    }
}

// Removed ones leave their rows to all parents, so these have the same totals whenever it ends.
TEST(ChangedCube, KeepsItsTotalsWhenItsChangeIsKilled) {
    const NewPath path;
    constexpr QmdsId First = 130, Last = 160;
    {
        CubeBuild build(*path);
        build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
        build.dimension(Products, AllProducts);
        for (const QmdsId line : {110, 120}) build.category(line, Products, AllProducts);
        build.measure(Sales, qmds::RollupKind::Sum);
        for (QmdsId id = First; id < Last; ++id) {
            build.category(id, Products, 110);
            build.done(qmdsmvInsertDrill(build.driver(), build.connection(), 120, id, 0));
            for (int i = 0; i < 20; ++i) build.row({id}, {QmdsValue::int32(1)});
        }
        build.commit();
        build.close();
    }
    std::mt19937 random(1 + GTEST_FLAG_GET(random_seed));
    for (int kills = 0; kills < 12; ++kills) {
        // The child draws its delay from a copy of the generator, so the parent has to draw once
        // too, or each round would use the same delay. The child leaves by _exit, which spares it
        // the destructors and the rest of the tests.
        const pid_t child = ::testing::quietFork();
        if (child == 0) {
            CubeBuild build(CubeBuild::Existing(), *path);
            ::ualarm(1 + random() % 20000, 0);  // its signal ends the process
            // Categories that earlier rounds have removed fail here and are skipped, so a round
            // goes on where the last one was killed. A commit after each removal gives the signal
            // many places to strike.
            for (QmdsId id = First; id < Last; ++id)
                if (qmdsmvDeleteCategory(build.driver(), build.connection(), id) == 0) build.commit();
            ::_exit(0);
        }
        ::waitpid(child, nullptr, 0);
        (void)random();
        ReadCube cube(*path);
        // Thirty categories with 20 rows of 1 make 600 at either parent and also in AllProducts,
        // where each row counts once.
        for (const QmdsId id : {AllProducts, 110u, 120u})
            ASSERT_EQ(qmds::unpack(cellOf(*cube, {id, Sales})).toDouble(), 20 * (Last - First)) << id;
    }
    expectSound(*path);
}

// Relative times hold no periods any more when the current one moves on.
TEST(ChangedCube, CountsNoSpecialCategoryWithoutMembersAsAPeriod) {
    constexpr QmdsId Time = 30, AllTime = 300, ToDate = 350, Now = 351, Before = 352;
    const NewPath path;
    CubeBuild build(*path);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.dimension(Time, AllTime, qmds::FlagTimeDimension);
    for (const QmdsId month : {301, 302}) build.category(month, Time, AllTime);
    build.category(ToDate, Time, 0);
    // Before is linked first and stays empty, so a search for the first period meets it ahead of
    // Now.
    for (const QmdsId group : {Before, Now}) build.category(group, Time, ToDate);
    build.done(qmdsmvInsertDrill(build.driver(), build.connection(), AllTime, ToDate, 1));
    build.done(qmdsmvInsertDrill(build.driver(), build.connection(), Now, 302, 0));
    const auto sum = static_cast<std::uint16_t>(qmds::RollupKind::Sum);
    const std::pair<QmdsId, qmds::RollupKind> stocks[] = {{Sales, qmds::RollupKind::Average},
                                                          {Costs, qmds::RollupKind::FirstPeriod}};
    for (const auto& [id, along] : stocks) {
        const QmdsMeasure stock{id, 0, 0, 0, sum, static_cast<std::uint16_t>(along), 0};
        build.done(qmdsmvInsertMeasure(build.driver(), build.connection(), &stock));
    }
    for (const QmdsId month : {301, 302}) build.row({month}, {QmdsValue::int32(8), QmdsValue::int32(8)});
    build.commit();
    build.close();
    ReadCube cube(*path);
    // Now holds month 302 with 8. If the empty Before counted as a period, the average would be 8
    // / 2 = 4, and the first period would have no value.
    for (const QmdsId stock : {Sales, Costs}) EXPECT_EQ(qmds::unpack(cellOf(*cube, {ToDate, stock})).toDouble(), 8);
}

TEST(ChangedCube, CountsAllCategoriesThatARowBelongsTo) {
    const NewPath path;
    CubeBuild build(*path);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.dimension(Products, AllProducts);
    constexpr QmdsId Lines = 50;
    const QmdsLevel level{Lines, Products, 0};
    build.done(qmdsmvInsertLevel(build.driver(), build.connection(), &level));
    for (const QmdsId line : {110, 120}) build.category(line, Products, AllProducts, 0, Lines);
    build.category(111, Products, 110);
    build.done(qmdsmvInsertDrill(build.driver(), build.connection(), 120, 111, 0));
    // Counts categories of the level Lines that have rows, so the value 5 plays no part: the
    // single row of 111 belongs to both 110 and 120.
    build.measure(Sales, qmds::RollupKind::CategoryCount, 0, Lines);
    build.row({111}, {QmdsValue::int32(5)});
    build.commit();
    build.close();
    ReadCube cube(*path);
    EXPECT_EQ(qmds::unpack(cellOf(*cube, {AllProducts, Sales})).toDouble(), 2);
}

TEST(ChangedCube, MayLiveInMemory) {
    NewPath path;
    ChangedCube cube(2, CubeBuild::Dynamic(), *path);
    changeAndCompare(cube);
}

}  // namespace
}  // namespace local::testing
