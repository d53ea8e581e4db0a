/*
 * Checks what a client gets from an open cube: its tree, query results, cell values, names,
 * contexts, currencies, drill links and extracted parts. gtest makes a new fixture for each test,
 * so a category added or a choice made in one doesn't reach the next. The cube is opened by the
 * first call of sales(), which is why tests that need other contents alter the file before it.
 * Where values() gets fewer lists than the cube has dimensions, the choices on the line fill in
 * the rest.
 */
#include "client/cube/tests/cubefixture.h"
#include "platform/text/text.h"

namespace cube {
namespace {

using namespace salescube;
using support::SetQuery;
using testing::ElementsAre;

using OpenCube = CubeTest;

TEST_F(OpenCube, IsWalkedByPlainValues) {
    const Cube& cube = sales();
    EXPECT_EQ(cube.title(), "Sales cube");
    std::string tree;
    for (const Category group : cube.dimension("Products").root().children()) {
        tree += group.label() + "(";
        for (const Category product : group.children()) tree += product.label() + " ";
        tree += ") ";
    }
    EXPECT_EQ(tree, "Drinks(Tea Ale ) Bread() ");

    const Category drinks = cube.find(cube.dimension("Products"), "Drinks");
    EXPECT_EQ(drinks.id(), QmdsId{Drinks});
    EXPECT_EQ(drinks.level().id(), QmdsId{ProductGroup});
    EXPECT_EQ(drinks.parents().front(), cube.dimension("Products").root());
    EXPECT_TRUE(cube.measures()[0].category().isMeasure());
    EXPECT_FALSE(cube.find(cube.dimension("Products"), "Wine"));
    // An unknown dimension yields empty objects down the whole chain; even front() of an empty
    // list must give an empty category here.
    EXPECT_FALSE(cube.dimension("Nothing").root().children().front().dimension().root());
}

TEST_F(OpenCube, AnswersQueriesAndCells) {
    const Cube& cube = sales();
    const Found best = cube.run(SetQuery::children(Drinks).top(1, Costs), Cube::Parents::Wanted);
    EXPECT_THAT(best.ids, ElementsAre(Ale));
    EXPECT_THAT(best.parents, ElementsAre(Drinks));
    EXPECT_TRUE(cube.run(SetQuery()).ids.empty());

    const Ids products = {Tea, Ale}, years = {Year2024, Year2025};
    // The last list runs fastest: tea 2024, tea 2025, ale 2024, ale 2025.
    EXPECT_THAT(numbers(cube.values({products, years})), ElementsAre(2, 20, 4, 40));
    // Dimensions 1 and 2 are the years and the measures. values() then gets products alone, so 10
    // and 20 are the costs of 2025.
    ASSERT_TRUE(sales().line().choose(2, cube.category(Costs)));
    ASSERT_TRUE(sales().line().choose(1, cube.category(Year2025)));
    EXPECT_THAT(numbers(cube.values({products})), ElementsAre(10, 20));
}

TEST_F(OpenCube, LendsItsConnection) {
    // The first cube is gone at the end of this statement, and keepConnection leaves its number
    // open. The second round of the loop shows that a cube which was lent the number doesn't close
    // it either; that is left to the test.
    const QmdsConnection number = Cube(server, {.source = path, .keepConnection = true}).connection();
    for (int report = 0; report < 2; ++report) {
        const Cube cube(server, {.source = path, .connection = number});
        EXPECT_EQ(cube.connection(), number);
        EXPECT_THAT(numbers(cube.values({Ids{Tea}})), ElementsAre(22));
    }
    EXPECT_EQ(qmdsClose(number), qmds::StatusOk);
}

TEST_F(OpenCube, FindsCategoriesByName) {
    Cube& cube = sales();
    EXPECT_EQ(cube.findNamed(AllProducts, "TEA"), Category());  // it has a code only
    cube.add(cube.dimension("Products"), {"c1", "Hot drinks", Ids{Tea}});
    EXPECT_EQ(cube.findNamed(AllProducts, "HOT drinks").code(), "c1");
    EXPECT_TRUE(cube.line().choose("Products", "Tea~2"));
    EXPECT_EQ(cube.line().shown(0).id(), QmdsId{Tea});
    EXPECT_FALSE(cube.line().choose("Products", "Wine"));
    EXPECT_FALSE(cube.line().choose("Shops", "Tea"));
    // Tea now stands below the added c1 as well, but its anchor is still Drinks.
    EXPECT_EQ(cube.category(Tea).anchor().id(), QmdsId{Drinks});
}

TEST_F(OpenCube, ResolvesNamesTogetherAndFindsContextsAgain) {
    const Cube& cube = sales();
    // The first part of a pair is an index into the dimension names. Misses keep their place as 0,
    // whether the code is unknown, like 2099, or its dimension, like Nothing.
    const Resolved found =
        cube.resolve({{"Years", "Nothing", "Products"}, {{0, "2025"}, {0, "2099"}, {1, "Tea"}, {2, "Tea"}}});
    EXPECT_THAT(found.dimensions, ElementsAre(Years, 0, Products));
    EXPECT_THAT(found.codes, ElementsAre(Year2025, 0, 0, Tea));

    const std::string context = cube.encodeContext(Ids{Tea, Year2025});
    EXPECT_THAT(cube.decodeContext(context), ElementsAre(Tea, Year2025));
    std::string changed = context;
    // Mat is as long as Tea, so a length kept in the string would still fit and only the code is
    // wrong.
    changed.replace(changed.find("Tea"), 3, "Mat");
    EXPECT_THAT(cube.decodeContext(changed), ElementsAre(0, Year2025));
}

TEST_F(OpenCube, TakesCategoriesOfItsClient) {
    Cube& cube = sales();
    cube.line().choose(2, cube.category(Costs));
    const Dimension products = cube.dimension("Products");
    ASSERT_TRUE(cube.takesCategories());
    EXPECT_TRUE(products.root().children(Link::Alternate).empty());
    const Category own = cube.add(products, {"c1", "My own", Ids{Tea, Bread}});
    EXPECT_EQ(own.label(), "My own");
    EXPECT_EQ(cube.find(products, "c1"), own);
    EXPECT_TRUE(own.isSpecial());
    EXPECT_THAT(ids(products.root().children(Link::Alternate)), ElementsAre(own.id()));
    // Costs were chosen above: tea's 11 and bread's 33.
    EXPECT_THAT(numbers(cube.values({Ids{own.id()}})), ElementsAre(44));

    // Empty code and label leave the old ones as they are; only the members change, from a list to
    // a query.
    cube.change(own.id(), {"", "", SetQuery::children(Drinks)});
    EXPECT_EQ(own.label(), "My own");
    EXPECT_THAT(ids(own.children()), ElementsAre(Tea, Ale));
    EXPECT_THROW(cube.change(own.id(), {"", "", Ids{Year2024}}), CubeError);
    cube.remove(own.id());
    EXPECT_FALSE(cube.find(products, "c1"));
}

TEST_F(OpenCube, ShowsAMeasureInAnotherCurrency) {
    constexpr QmdsId dollar = 500, euro = 501;
    alter([](QmdsConnection cube) {
        // Two records share the id euro, so three of them give two currencies, and the country of
        // the first one is shown. At a rate of 4, sales of 2 become 8, while costs keep their 1
        // because only Sales is switched.
        const QmdsCurrency currencies[] = {{"USA", dollar, 0, 0, 2, "Dollar"},
                                           {"DEU", euro, 0, 0, 2, "Euro"},
                                           {"FRA", euro, 0, 0, 2, "Euro in France"}};
        for (const QmdsCurrency& each : currencies) EXPECT_EQ(qmdsInsertCurrency(cube, &each), qmds::StatusOk);
        EXPECT_EQ(qmdsSetDefaultCurrency(cube, dollar), qmds::StatusOk);
        for (const QmdsId year : {Year2024, Year2025}) {
            const QmdsExchangeRate rate{year, euro, 4};
            EXPECT_EQ(qmdsInsertExchangeRate(cube, &rate), qmds::StatusOk);
        }
    });
    Cube& cube = sales();
    ASSERT_EQ(cube.currencies().size(), 2u);
    EXPECT_TRUE(cube.currencies()[0].isDefault());
    EXPECT_EQ(cube.currencies()[1].country(), platform::findCountry("DEU")->name);
    EXPECT_EQ(cube.currencies()[1].symbol(), "€");

    const auto values = [&] { return numbers(cube.values({Ids{Tea}, Ids{Year2024}, Ids{Sales, Costs}})); };
    EXPECT_THAT(values(), ElementsAre(2, 1));
    const DisplayCurrency before = cube.displayCurrency(Sales);
    cube.setDisplayCurrency(Sales, {euro, 1});
    EXPECT_EQ(cube.displayCurrency(Sales), (DisplayCurrency{euro, 1}));
    EXPECT_THAT(values(), ElementsAre(8, 1));
    cube.setDisplayCurrency(Sales, before);
    EXPECT_THAT(values(), ElementsAre(2, 1));
}

TEST_F(OpenCube, LeadsToTheDetailBehindACell) {
    alter([](QmdsConnection cube) {
        const auto query = static_cast<std::uint16_t>(qmds::TextKind::Query);
        qmdsInsertText(cube, static_cast<std::uint16_t>(qmds::ObjectKind::Measure), Sales, query,
                       "\"detail.qmx\",\"Each sale\",5");
    });
    const Cube& cube = sales();
    const auto targets = cube.drillTargets(Sales, Ids{Tea});
    ASSERT_EQ(targets.size(), 1u);
    EXPECT_EQ(targets[0].type, DrillTarget::Report);
    EXPECT_TRUE(targets[0].ofOneMeasure);
    EXPECT_EQ(targets[0].description, "Each sale");
    EXPECT_EQ(targets[0].options[0], std::pair(std::string("Name"), std::string("detail")));
    // The link carries the cell as an encoded context, so it must decode to the ids it was made
    // from.
    const DrillLink link = cube.drillLink(Sales, Ids{Tea, Year2024}, targets[0]);
    EXPECT_EQ(link.file, "detail.qmx");
    EXPECT_THAT(cube.decodeContext(link.filter), ElementsAre(Tea, Year2024));
}

TEST_F(OpenCube, GivesAPartAwayAsACube) {
    const std::string part = settings.file("part.mdc");
    sales().extract(Ids{Drinks, Year2025}, part);
    const Cube drinks(server, {.source = part});
    EXPECT_EQ(drinks.dimension("Products").root().id(), QmdsId{Drinks});
    // Only 2025 went into the part: 10 for tea and 20 for ale.
    EXPECT_THAT(numbers(drinks.values({Ids{Drinks}, Ids{Costs}})), ElementsAre(30));
    EXPECT_THROW(sales().extract(Ids{Drinks}, part + "/part.mdc"), CubeError) << "a file is no folder";
    EXPECT_THROW(sales().extract(Ids{Drinks, Tea}, part), CubeError);
    EXPECT_THROW(sales().extract(Ids{Drinks}, path), CubeError) << "it would lose all else";
    // A refused extract must leave the file from the first one whole. The extract that follows
    // does replace that file, though drinks still stands on it.
    EXPECT_EQ(Cube(server, {.source = part}).dimension("Products").root().id(), QmdsId{Drinks}) << "it is still there";
    sales().extract(Ids{Bread}, part);
    EXPECT_EQ(Cube(server, {.source = part}).dimension("Products").root().id(), QmdsId{Bread});
}

}  // namespace
}  // namespace cube
