// Cells of random cubes against a plain model. Whatever a cube is like, single queries and queries for many cells give
// the same, and that is what the model says.
#include <cmath>
#include <cstring>
#include <numeric>
#include <span>

#include "dataserver/local/build/tests/buildcube.h"
#include "dataserver/local/engine/cells.h"
#include "dataserver/local/engine/listedcells.h"
#include "dataserver/local/engine/rollupgroups.h"
#include "dataserver/local/engine/tests/cellmodel.h"

using namespace local;
using namespace local::testing;
using namespace local::testing::cellmodel;

namespace {

// Puts a random Model into a cube, then holds the cube's cells against the model and single
// queries against joint ones. build adds categories and measures first, since formulas, rows and
// filters refer to them. The test opens the cube twice, and every group, user class, currency and
// context must be set on both connections alike, or their cells couldn't be compared. All draws
// come from the model's one random sequence, so changing the order of draws changes the cells that
// are asked for.
void addCategories(CubeBuild& build, const Model& model) {
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    // Ids carry their dimension: the root is the dimension times 100, and id / 100 leads back from
    // any category, as from 212 to 2.
    for (const QmdsId dimension : {Products, Places, Time})
        build.dimension(dimension, dimension * 100, dimension == Time ? std::uint32_t{qmds::FlagTimeDimension} : 0);
    for (const auto& [id, parents] : model.parents) {
        const QmdsId dimension = id / 100;
        // In a model with partitions the round ids are heads, except 130: 210 is one, 211 isn't.
        const bool isHead = model.hasPartitions && id % 10 == 0 && id != 130;
        build.category(id, dimension, *parents.begin(), isHead ? dimension << 2 : 0);
    }
    // Specials come after the ordinary categories, which are their members. Each is added without
    // a parent, then hung below its root, 190 / 100 * 100 = 100, and given its members by drills.
    const std::pair<QmdsId, std::vector<QmdsId>> specials[] = {
        {OnlyMember, {111}}, {190, {110, 131}}, {290, {211, 221}}, {390, {312, 320}}};
    for (const auto& [special, members] : specials) {
        build.category(special, special / 100, 0);
        build.done(qmdsmvInsertDrill(build.driver(), build.connection(), special / 100 * 100, special, 1));
        for (const QmdsId member : members)
            build.done(qmdsmvInsertDrill(build.driver(), build.connection(), special, member, 0));
    }
}

// The order of these calls is the order of the values in build.row, which have no ids of their
// own. A new measure needs a value at the same place there.
void addMeasures(CubeBuild& build, const Model& model) {
    const auto measure = [&](QmdsId id, RollupKind time = RollupKind::LikeMeasure, RollupKind rollup = RollupKind::Sum,
                             std::uint32_t flags = qmds::FlagMissing) {
        const QmdsMeasure record{
            id, flags, Decimals, 0, static_cast<std::uint16_t>(rollup), static_cast<std::uint16_t>(time), 0};
        build.done(qmdsmvInsertMeasure(build.driver(), build.connection(), &record));
    };
    measure(Amount);
    measure(Pieces, RollupKind::LikeMeasure, RollupKind::Sum, NotMoney);
    measure(Price);
    measure(Turnover, RollupKind::LikeMeasure, RollupKind::Sum, qmds::FlagMissing | qmds::FlagRollupBefore);
    measure(Stock, RollupKind::Average);
    measure(Mean, RollupKind::LikeMeasure, RollupKind::Average);
    measure(Mixed);
    measure(Last, RollupKind::LastPeriod);
    measure(Lowest, RollupKind::Minimum);
    measure(Rest, RollupKind::Average);
    measure(Budget);
    // Its rollups come from the model, so they can differ from cube to cube.
    measure(Odd, model.time, model.rollup);
    measure(Filed, RollupKind::LikeMeasure, RollupKind::None);
    // The formulas name other measures, even calculated ones, so they are set once all measures
    // are in.
    for (const auto& [id, text] : {std::pair{Price, R"("1101" / "1102")"},
                                   {Turnover, R"("1101" * "1102")"},
                                   {Mixed, R"("1103" + "1105")"},
                                   {Rest, R"("1101" - "1102")"}})
        build.done(qmdsmvSetMeasureCalculation(build.driver(), build.connection(), id, text));
}

void build(CubeBuild& build, const Model& model) {
    void* const driver = build.driver();
    const QmdsConnection cube = build.connection();
    addCategories(build, model);
    addMeasures(build, model);
    // Calculated categories have no parent and no rows; their formulas need the categories named
    // in them to exist.
    for (const auto& [id, text] :
         {std::pair{180u, R"("110" - "120")"}, {280, R"("210" - "220")"}, {380, R"("310" - "320")"}}) {
        build.category(id, id / 100, 0);
        build.done(qmdsmvSetCategoryCalculation(driver, cube, id, text));
    }
    // A zero in model.below means that Budget gets no leaf level in this cube.
    if (model.below != 0) build.done(qmdsmvSetLeaf(driver, cube, Budget, 210, model.below, Amount));
    // Currencies come before the default and the rates, which refer to them.
    for (const QmdsCurrency& currency : {QmdsCurrency{"USD", Dollar, 0, 0, 2, "Dollar"},
                                         {"NOK", Crown, 0, 0, 2, "Crown"},
                                         {"EUR", Euro, 0, qmds::CurrencyIsEuro, 2, "Euro"},
                                         {"DEM", Mark, 0, qmds::CurrencyEuroTriangulated, 2, "Mark"}})
        build.done(qmdsmvInsertCurrency(driver, cube, &currency));
    build.done(qmdsmvSetDefaultCurrency(driver, cube, Dollar));
    // Crown and Euro share the month's rate. Mark has the same rate in every month, MarksPerEuro
    // with its sign turned.
    for (const auto& [month, its] : model.rates)
        for (const QmdsExchangeRate& rate :
             {QmdsExchangeRate{month, Crown, its}, {month, Euro, its}, {month, Mark, -MarksPerEuro}})
            build.done(qmdsmvInsertExchangeRate(driver, cube, &rate));
    // Values are stored as scaled integers: an amount of 3 becomes 30,000 with Decimals as its
    // scale. An empty amount becomes Missing, which is not the same as 0.
    constexpr int Unit = 10'000;
    const QmdsValue none = QmdsValue::absent(State::Missing);
    for (const Model::Row& row : model.rows) {
        const QmdsValue amount = row.amount ? QmdsValue::int32(*row.amount * Unit, Decimals) : none;
        const QmdsValue pieces = row.pieces ? QmdsValue::int32(*row.pieces * Unit, Decimals) : none;
        // Thirteen values for the thirteen measures, in the order of addMeasures. The four with
        // none are Price, Turnover, Mixed and Rest, which are calculated.
        build.row(row.at,
                  {amount, pieces, none, none, amount, amount, none, amount, amount, none, amount, amount, amount});
    }
    const std::uint32_t rights = qmds::RightOpen;
    build.done(qmdsmvInsertClass(driver, cube, Class, &rights));
    // A list ended by 0. These filters belong to the class, and the test chooses that class only
    // for some of the seeds.
    const QmdsId hidden[] = {HiddenProduct, HiddenMonth, 0};
    build.done(qmdsmvSetUserClassFilters(driver, cube, Class, hidden));
    build.commit();
    build.close();
}

// A 0 marks a coordinate that isn't asked for and must go. What is left may hold two ids of one
// dimension, when there is a second product or time.
std::vector<QmdsId> idsOf(const Cell& cell) {
    std::vector<QmdsId> ids{cell.measure, cell.product, cell.place, cell.time, cell.otherProduct, cell.otherTime};
    std::erase(ids, 0u);
    return ids;
}

// All measures at random coordinates; `choices` are the categories of each dimension.
std::vector<Cell> drawCells(Model& model, std::span<const std::vector<QmdsId>, 3> choices, bool converts) {
    std::vector<Cell> cells;
    const auto one = [&](const std::vector<QmdsId>& ids) { return ids[model.draw(static_cast<unsigned>(ids.size()))]; };
    // Now and then a second category of a dimension, which has something in common with the first.
    const auto other = [&](QmdsId first, const std::vector<QmdsId>& ids) {
        // Drawn in any case, then used at most once in four times. A second category that contains
        // the first or lies within it is dropped, and so is any pair with an id that ends in Less.
        const QmdsId second = one(ids);
        const bool related = model.isIn(first, second) || model.isIn(second, first);
        return model.draw(4) || related || first % 100 == Less || second % 100 == Less ? 0 : second;
    };
    for (int i = 0; i < 150; ++i) {
        Cell cell{0, one(choices[0]), one(choices[1]), one(choices[2])};
        cell.converted = converts;
        cell.otherProduct = other(cell.product, choices[0]);
        cell.otherTime = other(cell.time, choices[2]);
        // The sum is 0 only if neither a second product nor a second time was drawn. Cells with
        // one stop at Odd and leave out the measures after it.
        const bool single = cell.otherProduct + cell.otherTime == 0;
        for (cell.measure = Amount; cell.measure <= (single ? LastMeasure : Odd); ++cell.measure) cells.push_back(cell);
    }
    return cells;
}

// All combinations of random lists, within some of their categories as the context.
void expectListsLikeSingleCells(Model& model, std::span<const std::vector<QmdsId>, 3> choices, CubeConnection& single,
                                CubeConnection& many) {
    ListedCells::Lists lists;
    std::vector<QmdsId> context;
    for (const std::vector<QmdsId>& ids : choices) {
        const auto one = [&] { return ids[model.draw(static_cast<unsigned>(ids.size()))]; };
        // On average half of the dimensions get a context. The lists below have one to seven
        // categories and may name one twice.
        if (model.draw(2)) context.push_back(one());
        std::ranges::generate(lists.emplace_back(1 + model.draw(7)), one);
    }
    auto& measures = lists.emplace_back(LastMeasure - Amount + 1);
    std::iota(measures.begin(), measures.end(), QmdsId{Amount});
    // Turns the four lists by zero to three places, so the measures may come at any level. After
    // one step the order is places, time, measures, products.
    std::ranges::rotate(lists, lists.begin() + model.draw(4));
    // The context stays with a connection until the next call replaces it, so both must get the
    // same one.
    for (CubeConnection* cube : {&single, &many}) ASSERT_DONE(cellsOf(*cube).setContext(context));

    std::vector<QmdsValue> values(lists[0].size() * lists[1].size() * lists[2].size() * lists[3].size());
    ASSERT_DONE(ListedCells(many).compute(lists, values));
    // Moves on with every cell, equal or not, in step with the loops: the last list runs fastest.
    auto value = values.begin();
    unsigned wrong = 0;
    for (const QmdsId first : lists[0])
        for (const QmdsId second : lists[1])
            for (const QmdsId third : lists[2])
                for (const QmdsId fourth : lists[3]) {
                    const QmdsId ids[] = {first, second, third, fourth};
                    const auto alone = cellsOf(single).value(ids);
                    // A single query that fails is expected to appear as a value with state Error
                    // among the listed ones.
                    const QmdsValue expected = alone ? *alone : QmdsValue::absent(State::Error);
                    const QmdsValue& listed = *value++;
                    // Counts only cells that differ and is silent after the fifth, but goes
                    // through all of them.
                    if (std::memcmp(&expected, &listed, sizeof expected) == 0 || ++wrong > 5) continue;
                    ADD_FAILURE() << first << ' ' << second << ' ' << third << ' ' << fourth << " in "
                                  << ::testing::PrintToString(context) << ": " << int(listed.state) << ' '
                                  << qmds::unpack(listed).toDouble() << ", not " << int(expected.state) << ' '
                                  << qmds::unpack(expected).toDouble() << ", flags " << int(listed.flags) << ", not "
                                  << int(expected.flags);
                }
}

}  // namespace

TEST(RandomCells, AreWhatTheModelSays) {
    constexpr unsigned Cubes = 6;
    // Each value of the flag has its own six seeds: 0 gives 1 to 6, 2 gives 13 to 18. Six in a row
    // meet every case of the tests by 2 and by 3 below.
    const unsigned first = Cubes * GTEST_FLAG_GET(random_seed);  // other cubes: --gtest_random_seed=<number>
    for (unsigned seed = first + 1; seed <= first + Cubes; ++seed) {
        Model model(seed);
        model.denies = seed % 2 != 0;
        const NewPath path;
        {
            // The scope ends before the cube is read; build has committed and closed it by then.
            CubeBuild cube(*path, {}, model.denies ? std::uint32_t{qmds::CreatePropagateInaccessible} : 0);
            build(cube, model);
        }
        ReadCube single(*path), many(*path);
        std::vector<QmdsId> choices[] = {{100, 110, 120, 130, 111, 112, 131, 170, 180, 190},
                                         {200, 210, 220, 211, 212, 221, 280, 290},
                                         {300, 310, 320, 311, 322, 380, 390}};
        // Each group is made on both connections in the same order, and both must give it the same
        // id: the model, the single queries and the joint ones all use that one number.
        for (const std::vector<QmdsId>& members : {std::vector<QmdsId>{111, 120}, {211, 212, 221}, {312, 320}}) {
            for (CubeConnection* cube : {&*single, &*many}) {
                auto group = makeGroups(*cube, members);
                ASSERT_TRUE(group);
                model.groups[group->front().id] = members;
                // Adds the group once, to the choices of its own dimension: 211 / 100 - 1 = 1, the
                // places.
                if (cube == &*many) choices[members.front() / 100 - 1].push_back(group->front().id);
            }
        }
        // The model drops its hidden rows and both connections take the user class, so all three
        // see the same data. The hidden product is no longer asked for.
        if (seed % 3 == 0) {
            model.hideRows();
            std::erase(choices[0], HiddenProduct);
            for (CubeConnection* cube : {&*single, &*many})
                ASSERT_EQ(qmdsmvSetUserClass(&cube->context, cube->number, "Some", Class), 0);
        }
        const bool converts = seed % 2 == 0;
        // Only the measures before Budget are converted, without Pieces, which was built with the
        // flag NotMoney.
        for (QmdsId measure = Amount; converts && measure < Budget; ++measure)
            for (CubeConnection* cube : {&*single, &*many})
                if (measure != Pieces) {
                    ASSERT_EQ(qmdsmvSetDisplayCurrency(&cube->context, cube->number, measure, model.currency), 0)
                        << measure;
                }

        // Euros have cents, in each period.
        const double rounded = !converts ? 1e-9 : model.currency == Crown ? 0.01 : 0.1;
        const std::vector<Cell> asked = drawCells(model, choices, converts);
        ManyCells cells(*many);
        for (const Cell& cell : asked) cells.add(idsOf(cell));
        // Sized after the last add, as compute fills one value for each cell in the order they
        // were added.
        std::vector<QmdsValue> values(cells.size());
        ASSERT_DONE(cells.compute(values));
        unsigned wrong = 0;
        for (std::size_t i = 0; i < asked.size() && wrong < 10; ++i) {
            const Cell& cell = asked[i];
            const auto alone = cellsOf(*single).value(idsOf(cell));
            ASSERT_TRUE(alone);
            const qmds::Number value = qmds::unpack(*alone);
            const Value expected = model.shown(cell);
            const double difference = std::fabs(value.toDouble() - expected.number);
            // States must agree exactly; numbers count only where the model has one, since an
            // absent value has none to compare.
            const bool isRight = value.state == expected.state &&
                                 (!expected.present() || difference <= 1e-9 * std::fabs(expected.number) + rounded);
            // No tolerance here: the joint query must give the very bytes of the single one, even
            // where the model allows rounding.
            const bool isSame = std::memcmp(&*alone, &values[i], sizeof(QmdsValue)) == 0;
            if (isRight && isSame) continue;
            ++wrong;
            ADD_FAILURE() << "seed " << seed << ", measure " << cell.measure << " at " << cell.product << ' '
                          << cell.place << ' ' << cell.time << ", " << cell.otherProduct << ' ' << cell.otherTime
                          << ": " << int(value.state) << ' ' << value.toDouble() << ", not " << int(expected.state)
                          << ' ' << expected.number << (isSame ? "" : "; among others it differs");
        }
        // Comes after the comparison with the model, because it leaves a context on both
        // connections that the model knows nothing of.
        for (int i = 0; i < 3; ++i) {
            SCOPED_TRACE(seed);
            expectListsLikeSingleCells(model, choices, *single, *many);
        }
    }
}
