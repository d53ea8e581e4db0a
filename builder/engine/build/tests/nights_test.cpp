// Models that are built night after night, saved, closed and opened between, as their rows come late, or stop coming.
#include <gmock/gmock.h>

#include "builder/engine/build/tests/buildmodel.h"
#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/relativetime.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/expr/tests/typed.h"
#include "builder/engine/model/currency.h"
#include "builder/engine/session/batchlog.h"

namespace engine {
namespace {

// Each test plays several builds on one model. What they check is that rows of earlier nights are
// kept and that a build has nothing to complain about.
class Nights : public testing::Test {
  protected:
    void TearDown() override { CloseBatchLogFile(); }
    // With incremental update on, a build adds the rows of its source to those in the cube, so the
    // totals below are sums over all nights.
    void makeGrowingCube() {
        cube = makeCube("Sales", build.cubePath());
        CubeSettings settings = cubeSettings(cube);
        settings.incrementalUpdate = true;
        ASSERT_EQ(CubeOk(cube, settings), MessageId::None);
    }
    // Messages of earlier steps are cleared first, so each one found afterwards comes from this
    // build, and any at all is a failure.
    void buildCubes() {
        build.model.host.shown.clear();
        const Outcome error = ILActBuildCubes();
        ASSERT_EQ(error, MessageId::None) << error.text();
        for (const TestHost::Shown& shown : build.model.host.shown) ADD_FAILURE() << shown.text;
    }
    // Saves, closes and reads the model back, so only what the file holds lives on. Refs taken
    // before belong to the closed model, which is why the tests look up their objects anew by name
    // or from the start of a list.
    void reopen() const {
        const std::string file = build.model.file("nights.lmi");
        ASSERT_EQ(SaveDocument(file), MessageId::None);
        CloseModelIL();
        ASSERT_EQ(ModelFileOpenIL(file), MessageId::None) << session().storeError;
    }

    BuildModel build;
    Ref<Cube> cube;
};

// Sales name a city before the list of cities tells its country.
class LateParents : public Nights {
  protected:
    void SetUp() override {
        build.source("Cities", {"Country", "City"}, "");
        build.source("Sales", {"City", "Revenue"}, "");
        const Ref<Dimension> places = makeDimension("Places", {"Country", "City"});
        // A row of Sales has a city but no country. As cities are unique, the name alone is enough
        // to find the place.
        ASSERT_EQ(LevelSetUnique(level(places, "City"), true), MessageId::None);
        makeMeasure("Revenue", "Revenue");
        makeGrowingCube();
    }
    // Both files are replaced and not added to, so a night sees only its own rows. The reopening
    // comes last, so the next night starts from what was saved.
    void night(const std::string& cities, const std::string& sales) {
        build.write("Cities.csv", "Country,City\n" + cities);
        build.write("Sales.csv", "City,Revenue\n" + sales);
        buildCubes();
        reopen();
    }
};

TEST_F(LateParents, MoveTheRowsOfAllNights) {
    // Paris has no country on the first night, and its 10 is stored in the cube that way. Once the
    // list names France, that value has to move along with the later ones: 10 + 20 + 40 = 70.
    night("Italy,Rome\n", "Rome,1\nParis,10\n");
    night("Italy,Rome\nFrance,Paris\n", "Rome,2\nParis,20\n");
    night("Italy,Rome\nFrance,Paris\n", "Paris,40\nBonn,100\n");
    BuiltCube cube(build.cubePath());
    // Rome's 1 + 2, the 70 of Paris and the 100 of Bonn make 173, so a city without a country
    // still counts in the total.
    EXPECT_EQ(cube.cell("Revenue"), "173");
    EXPECT_EQ(cube.cell("Revenue", {{"Places", "France"}}), "70");
    EXPECT_EQ(cube.cell("Revenue", {{"Places", "Italy"}}), "3");
}

// Older programs deleted an orphanage and left the note of it, whose place others may have by now.
TEST_F(LateParents, NotesOfOrphanagesThatAreGoneDoNoHarm) {
    night("Italy,Rome\n", "Rome,1\nParis,10\n");
    // Lambdas and not Refs, as the same places are asked for again after the model has been
    // reopened.
    const auto path = [] { return RootPrimaryDrill(DimensionRoot(DimensionFindByName("Places"))); };
    const auto italy = [] { return category(DimensionFindByName("Places"), "Italy"); };
    // Two kinds of stale note are made: one to an object that is dropped right after, and one to
    // Rome, which lives but is no orphanage. Reading the model back must clear both.
    const Ref<Category> gone = make<Category>();
    ParentSetKeyOrphanage(italy(), gone);
    ParentSetKeyOrphanage(path(), category(DimensionFindByName("Places"), "Rome"));
    drop(gone);
    reopen();
    EXPECT_FALSE(ParentGetKeyOrphanage(italy()));
    EXPECT_FALSE(ParentGetKeyOrphanage(path()));
}

// A change that puts a growing cube out of step needs somebody who decides: built anew it loses its rows.
TEST_F(LateParents, NobodysSilenceIsNoYes) {
    night("Italy,Rome\n", "Rome,1\n");
    // The host has no answer prepared, so the deletion is cancelled and the cube goes on growing
    // instead of being built anew.
    EXPECT_EQ(CategoryDelete(category(DimensionFindByName("Places"), "Rome")), MessageId::Cancelled);
    EXPECT_TRUE(CubeGetIncrUpdate(CubeNextCube({})));
}

// Last year's month is there in January, but not in February.
TEST_F(Nights, ARelativeTimeMayLoseItsLastMonth) {
    build.source("Sales", {"Date", "Revenue"}, "Date,Revenue\n2023-01-10,10\n2024-01-10,20\n");
    const Ref<Dimension> dates =
        makeDates("Dates", "Date", {DateFunction::Year, DateFunction::Month}, 20230101, 20241231);
    const Ref<Level> months = level(dates, "Month");
    ASSERT_EQ(LevelSetUnique(months, true), MessageId::None);
    MeasureSettings money;
    money.isCurrency = true;
    makeMeasure("Revenue", "Revenue", money);
    makeGrowingCube();
    const Ref<Category> before = SpecialCreate(0, dates->root);
    SpecialSettings settings = specialSettings(before);
    settings.code = "A year ago";
    // One year back, at the same month: with January 2024 as the current month this is January
    // 2023, whose value is 10.
    settings.time = {.aggregate = TimeAggregate::Single,
                     .contextOffset = -1,
                     .targetLevel = "Month",
                     .contextLevel = "Year",
                     .drillPath = RootPrimaryDrill(dates->root)};
    ASSERT_EQ(SpecialOk(before, settings), MessageId::None) << session().error.text();
    // The months are generated first, so they are there when the franc, whose rates go by month,
    // gets its default rates.
    ASSERT_EQ(ILActPopulateAll(), MessageId::None);
    Outcome error = MessageId::None;
    const Ref<Currency> dollar =
        CurrencyTblGetDefaultCurrency(ApplicationCreateCurrencyTable(CurrencyTableKind::Base, 0, error));
    CurrencySettings own = currencySettings(dollar);
    own.countryCode = "USD";
    ASSERT_EQ(CurrencyOk(dollar, own), MessageId::None) << session().error.text();
    const Ref<Currency> franc = CurrencyCreate();
    ASSERT_EQ(CurrencyOk(franc, {.countryCode = "CHF", .dateLevel = months}), MessageId::None);
    ASSERT_EQ(PopDefaultCurrencyRate(franc, false, true, false), MessageId::None);
    buildCubes();
    EXPECT_EQ(BuiltCube(build.cubePath()).cell("Revenue", {{"Dates", "A year ago"}}), "10");
    // February and March 2023 have no rows, so the relative month has nothing to point to.
    // buildCubes() fails on any message, so this must pass in silence, and the total still grows
    // to 10 + 20 + 5 + 7 = 42.
    for (const char* rows : {"2024-02-10,5\n", "2024-03-10,7\n"}) {
        build.write("Sales.csv", std::string("Date,Revenue\n") + rows);
        buildCubes();
    }
    EXPECT_EQ(BuiltCube(build.cubePath()).cell("Revenue"), "42");
}

TEST_F(Nights, ACalculationNeedsNoRowsOfWhatItNames) {
    build.source("Sales", {"Product", "Revenue"}, "Product,Revenue\nTea,6\nAle,2\n");
    const Ref<Dimension> products = makeDimension("Products", {"Product"});
    makeMeasure("Revenue", "Revenue");
    cube = makeCube("Sales", build.cubePath());
    // The first build creates Tea and Ale, which the calculation can then name. Ratio becomes 6 /
    // 2 = 3.
    buildCubes();
    const Ref<Category> ratio = CategoryCreate(
        {.code = "Ratio", .parent = RootPrimaryDrill(products->root), .level = level(products, "Product")});
    const auto named = [&](std::string_view name) { return Ref<Object>(category(products, name)); };
    ASSERT_EQ(CategorySetExpVal(ratio, {}, typed::calculation("\"Tea\" / \"Ale\"", named)), MessageId::None);
    buildCubes();
    EXPECT_EQ(BuiltCube(build.cubePath()).cell("Revenue", {{"Products", "Ratio"}}), "3");
    // This cube doesn't grow, so only the 5 of Tea is left and Ale has no value. The calculation
    // may no longer give 3, but the build has nothing to say about it.
    build.write("Sales.csv", "Product,Revenue\nTea,5\n");
    buildCubes();
    EXPECT_EQ(BuiltCube(build.cubePath()).cell("Revenue"), "5");
    EXPECT_NE(BuiltCube(build.cubePath()).cell("Revenue", {{"Products", "Ratio"}}), "3");

    // Having no rows is one thing, being cut out of the cube another: with Ale clipped, Ratio
    // can't be worked out, so it is left out of the cube and a message names Ale. The build is
    // called directly here, as that message is expected.
    const Ref<View> view = ViewCreate(0, products, ViewKind::Custom);
    ASSERT_EQ(ViewListLink(view), MessageId::None);
    ASSERT_EQ(ViewClipCategory(view, category(products, "Ale")), MessageId::None);
    SubsetSetView(CubeScope(cube), view);
    ASSERT_EQ(ILActBuildCubes(), MessageId::None);
    EXPECT_THAT(build.model.host.textOf(MessageId::SuppressedCategoryInCalculation), testing::HasSubstr("'Ale'"));
    BuiltCube open(build.cubePath());
    EXPECT_EQ(open.cell("Revenue"), "5");
    QmdsCategory none;
    EXPECT_NE(qmdsFindCategory(open.connection(), products->id, "Ratio", &none), 0);
}

}  // namespace
}  // namespace engine
