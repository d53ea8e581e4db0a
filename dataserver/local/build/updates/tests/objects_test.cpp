// Every kind of object of a cube: built through the data-server API and read by another process, then changed, then
// removed.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

#include "dataserver/api/qmds.h"
#include "dataserver/local/check/tests/soundcube.h"

namespace local::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Each group starts at a number of its own and counts on from there: the dimensions are 2 to 4,
// the categories of the products 200 to 208. Categories of all dimensions are looked up by id
// alone, so a group must not grow into the next one.
enum Id : QmdsId {
    Measures = 2,
    Products,
    Years,
    Lines = 20,
    Items,
    Managers = 30,
    Visitors,
    Euro = 40,
    Dollar,
    AllMeasures = 100,
    Sales,
    Costs,
    Margin,
    AllProducts = 200,
    Drinks,
    Food,
    Tea,
    Ale,
    Bread,
    Favourites,
    Ratio,
    Colour,
    AllYears = 300,
    Year2024,
    Year2025,
};

constexpr auto CategoryKind = static_cast<std::uint16_t>(qmds::ObjectKind::Category);
constexpr auto MeasureKind = static_cast<std::uint16_t>(qmds::ObjectKind::Measure);

// The constructor builds the whole cube anew for each test and leaves it uncommitted. A test calls
// commitAndClose() before another process reads it, and alter() before changing it again; between
// the two, cube_ is not open.
class ObjectsTest : public ::testing::Test {
  protected:
    // EXPECT is used since the ASSERT macros return a void value, which a constructor can't. The
    // process is initialized before a client is made, and the destructor terminates it under the
    // same name.
    ObjectsTest() {
        EXPECT_EQ(qmdsProcessInitialize("test"), qmds::StatusOk);
        client_ = qmdsInitial();
        cube_ = qmdsCreate(client_, path_.c_str(), ("Local;" + path_).c_str(), "Objects", nullptr, 0, nullptr, nullptr,
                           nullptr, nullptr);
        EXPECT_EQ(cube_, 1);
        build();
    }
    ~ObjectsTest() override { EXPECT_EQ(qmdsProcessTerminate("test"), qmds::StatusOk); }

    // The explanation is fetched before the assertion, as the message needs it. A failure ends
    // just this function, so the calls after it in a test still run.
    void done(QmdsStatus status) {
        char text[512] = "";
        if (status != qmds::StatusOk) qmdsExplain(cube_, text, sizeof text);
        ASSERT_EQ(status, qmds::StatusOk) << text;
    }
    void text(qmds::ObjectKind kind, QmdsId object, TextKind textKind, const char* words) {
        done(qmdsInsertText(cube_, static_cast<std::uint16_t>(kind), object, static_cast<std::uint16_t>(textKind),
                            words));
    }
    // The category has to exist before its code and its link can refer to it. With parent 0 it
    // stays unlinked, as roots do, and as do those that get a link of another kind afterwards.
    void category(QmdsId id, QmdsId dimension, QmdsId parent, const char* code, std::uint32_t flags = 0,
                  QmdsId level = 0, QmdsId related = 0) {
        const QmdsCategory record{id, level, dimension, flags, related, 0, 0, 0, 0};
        done(qmdsInsertCategory(cube_, &record));
        text(qmds::ObjectKind::Category, id, TextKind::Code, code);
        if (parent != 0) done(qmdsInsertDrill(cube_, parent, id, 0));
    }
    void build();
    // The check comes after closing, so it examines the file that a later reader opens.
    void commitAndClose() {
        done(qmdsCommit(cube_));
        done(qmdsClose(cube_));
        expectSound(path_);
    }
    void alter() {
        cube_ = qmdsAlter(client_, path_.c_str(), nullptr, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
        ASSERT_EQ(cube_, 1);
    }
    // The reader runs in a process of its own, so it has to find the objects in the file and can't
    // profit from memory that the writer has filled.
    void inAnother(const std::function<void(CubeConnection&)>& body) {
        inAnotherProcess([&] {
            ReadCube cube(path_);
            body(*cube);
        });
    }

    // Declared before path_, whose initial value is read from it.
    NewPath place_;
    std::string path_ = *place_;
    QmdsClient client_ = 0;
    QmdsConnection cube_ = 0;
};

// Objects come after those whose ids they name, except for the roots, which the dimensions name
// before they are made. The rows come last, since a cube that holds data refuses a new dimension.
void ObjectsTest::build() {
    const QmdsDimension dimensions[] = {{Measures, qmds::FlagMeasure, AllMeasures, 0},
                                        {Products, 0, AllProducts, 0},
                                        {Years, qmds::FlagTimeDimension, AllYears, 0}};
    for (const QmdsDimension& dimension : dimensions) done(qmdsInsertDimension(cube_, &dimension));
    for (const QmdsId id : {Lines, Items}) {
        const QmdsLevel level{id, Products, id == Lines ? qmds::FlagUnique : 0u};
        done(qmdsInsertLevel(cube_, &level));
    }
    text(qmds::ObjectKind::Dimension, Products, TextKind::Code, "Products");
    text(qmds::ObjectKind::Level, Lines, TextKind::Label, "Product lines");

    category(AllMeasures, Measures, 0, "All measures");
    category(AllProducts, Products, 0, "All products");
    category(Drinks, Products, AllProducts, "Drinks", 0, Lines);
    category(Food, Products, AllProducts, "Food", 0, Lines);
    category(Tea, Products, Drinks, "Tea", qmds::FlagDebit, Items);
    category(Ale, Products, Drinks, "Ale", 0, Items, Tea);
    category(Bread, Products, Food, "Bread", 0, Items);
    category(Favourites, Products, 0, "Favourites");
    // The last argument 1 makes it an alternate child, so readers find it apart from Drinks and
    // Food, which are main ones.
    done(qmdsInsertDrill(cube_, AllProducts, Favourites, 1));
    // Tea and Bread get a second parent here. Sales of Favourites are therefore 3 + 4 = 7, while
    // AllProducts still counts each row once and has 12.
    for (const QmdsId one : {Tea, Bread}) done(qmdsInsertDrill(cube_, Favourites, one, 0));
    category(Ratio, Products, 0, "Ratio");
    // Drinks sells 8 and Food 4, so the ratio is 2.
    done(qmdsSetCategoryCalculation(cube_, Ratio, "\"Drinks\" / \"Food\""));
    done(qmdsInsertDrill(cube_, AllProducts, Ratio, 1));
    const QmdsCategory colour{Colour, 0, Products, qmds::FlagHidden, 0, 0, 0, 0, 0};
    done(qmdsInsertProperty(cube_, &colour));
    text(qmds::ObjectKind::Category, Colour, TextKind::Code, "Colour");
    // With its code Tea then has five texts, which show up as the five bits 0x1f0000 in its flags.
    for (const TextKind kind : {TextKind::Tag, TextKind::Label, TextKind::Alias, TextKind::Description})
        text(qmds::ObjectKind::Category, Tea, kind, kind == TextKind::Label ? "Tea" : "From leaves");

    category(AllYears, Years, 0, "All years");
    category(Year2024, Years, AllYears, "2024", qmds::FlagCurrentPeriod);
    // Both years claim to be the current period. The later claim has to win and take the flag from
    // 2024.
    category(Year2025, Years, AllYears, "2025", qmds::FlagCurrentPeriod);

    for (const QmdsId id : {Sales, Costs, Margin}) {
        const QmdsMeasure measure{id,
                                  qmds::FlagMissing,
                                  2,
                                  0,
                                  static_cast<std::uint16_t>(qmds::RollupKind::Sum),
                                  static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure),
                                  0};
        done(qmdsInsertMeasure(cube_, &measure));
        text(qmds::ObjectKind::Measure, id, TextKind::Code, id == Sales ? "Sales" : id == Costs ? "Costs" : "Margin");
        done(qmdsInsertDrill(cube_, AllMeasures, id, 0));
    }
    text(qmds::ObjectKind::Measure, Sales, TextKind::Format, "0.00");
    done(qmdsSetMeasureCalculation(cube_, Margin, "\"Sales\" - \"Costs\""));
    // Costs within Drinks are shared out by Sales: Tea and Ale cost 2 together, and with 3 of 8 in
    // sales Tea gets 2 * 3 / 8 = 0.75.
    done(qmdsSetLeaf(cube_, Costs, Drinks, 3, Sales));

    // Both classes are given the same bits, but Managers come back with 0xf and Visitors, who have
    // a filter, with 0x1f.
    const std::uint32_t rights = 0x1f;
    for (const QmdsId id : {Managers, Visitors}) done(qmdsInsertClass(cube_, id, &rights));
    done(qmdsRevokeAccess(cube_, Visitors, Tea, CategoryKind));
    // Revoked here and granted again on the next line, so Managers must end up without a denial at
    // Tea, while Visitors keep theirs.
    done(qmdsRevokeAccess(cube_, Managers, Tea, CategoryKind));
    done(qmdsGrantAccess(cube_, Managers, Tea, CategoryKind));
    done(qmdsRevokeAccess(cube_, Visitors, Costs, MeasureKind));
    const QmdsId hidden[] = {Food, 0};
    done(qmdsSetUserClassFilters(cube_, Visitors, hidden));

    QmdsCurrency currency{};
    for (const auto& [id, code] : {std::pair{Euro, "eur"}, {Dollar, "usd"}}) {
        currency.id = id;
        std::memcpy(currency.code, code, 4);
        currency.decimals = 2;
        // Longer than the field: copy() stops at its size and writes no closing zero, and the cube
        // is expected to give back 255 letters.
        std::string(300, 'n').copy(currency.name, sizeof currency.name);
        done(qmdsInsertCurrency(cube_, &currency));
    }
    done(qmdsSetDefaultCurrency(cube_, Euro));
    // The same rate in both years lets AllYears have it too. CanBeChanged makes them differ, and
    // AllYears loses it.
    for (const QmdsId year : {Year2024, Year2025}) {
        const QmdsExchangeRate rate{year, Dollar, 1.25};
        done(qmdsInsertExchangeRate(cube_, &rate));
    }

    // One row for each product, in 2024, so 2025 has none. Values stand in the order in which the
    // measures were inserted: Sales, Costs and a 0 for Margin, which is calculated instead. Sales
    // are 3 + 5 + 4 = 12 and costs 1 + 1 + 1 = 3, so Margin is 9.
    for (const auto& [product, sales] : {std::pair{Tea, 3}, {Ale, 5}, {Bread, 4}}) {
        const QmdsId categories[] = {product, Year2024};
        const QmdsValue values[] = {QmdsValue::int32(sales), QmdsValue::int32(1), QmdsValue::int32(0)};
        done(qmdsInsertData(cube_, categories, values));
    }
}

// Dimensions that the list doesn't name count in total. The first id may thus be a year instead of
// a product, as TakeAlongWhatBelongsToThem has it once the products are gone.
double cell(CubeConnection& cube, QmdsId product, QmdsId measure) {
    const QmdsId ids[] = {product, measure, 0};
    QmdsValue value;
    EXPECT_EQ(qmdsmvQuery(&cube.context, cube.number, ids, &value), qmds::StatusOk);
    return qmds::unpack(value).toDouble();
}

// All that build() has made.
void expectObjects(CubeConnection& cube) {
    // Four for the measures, nine for the products with Colour, and three for the years.
    EXPECT_EQ(cube.main.categories, 16u);
    ASSERT_EQ(cube.dimensions.size(), 3u);
    EXPECT_EQ(cube.dimensions[1].root, AllProducts);
    EXPECT_EQ(cube.dimensions[2].flags, qmds::FlagTimeDimension);
    EXPECT_EQ(*cube.texts.get(Products, TextKind::Code), "Products");
    // The cube adds a bit of its own for a text that an object has, here for the label of Lines.
    EXPECT_EQ(cube.levels[0].flags, qmds::FlagUnique | qmds::textFlag(2));
    EXPECT_EQ(*cube.texts.get(Lines, TextKind::Label), "Product lines");

    const auto products = *cube.categories.get(AllProducts), drinks = *cube.categories.get(Drinks);
    EXPECT_THAT(*cube.links.children(products, Link::Main), ElementsAre(Drinks, Food));
    EXPECT_THAT(*cube.links.children(products, Link::Alternate), ElementsAre(Favourites, Ratio));
    EXPECT_THAT(*cube.links.children(drinks, Link::Main), ElementsAre(Tea, Ale));
    EXPECT_EQ(drinks.level, Lines);
    EXPECT_EQ(cube.categories.get(Ale)->related, Tea);
    EXPECT_EQ(*cube.categories.find(Products, "Ale"), Ale);
    EXPECT_EQ(*cube.categories.find(Measures, "Sales"), Sales);
    EXPECT_EQ(cube.categories.get(Tea)->flags, 0x1f0000 | qmds::FlagDebit);
    EXPECT_EQ(*cube.texts.get(Tea, TextKind::Alias), "From leaves");
    EXPECT_EQ(cube.categories.get(Colour)->flags, qmds::FlagHidden | qmds::textFlag(0));

    const auto years = *cube.categories.get(AllYears);
    EXPECT_EQ(years.firstPeriod(), Year2024);
    EXPECT_EQ(years.lastPeriod, Year2025);
    EXPECT_EQ(years.currentPeriod, Year2025);  // the last one that was said to be it
    EXPECT_EQ(cube.main.currentPeriod, Year2025);
    EXPECT_FALSE(cube.categories.get(Year2024)->flags & qmds::FlagCurrentPeriod);

    ASSERT_EQ(cube.measures.size(), 3u);
    EXPECT_EQ(cube.measures[0].decimals, 2);
    EXPECT_EQ(*cube.texts.get(Sales, TextKind::Format), "0.00");
    EXPECT_EQ(cell(cube, AllProducts, Margin), 9);
    EXPECT_EQ(cell(cube, Ratio, Sales), 2);
    EXPECT_EQ(cell(cube, Favourites, Sales), 7);
    EXPECT_DOUBLE_EQ(cell(cube, Tea, Costs), 2 * 3 / 8.0);  // its share by sales of what drinks cost

    // One place more than there are classes, since the call puts a 0 behind the last one.
    QmdsId classes[3];
    std::uint16_t count = 0;
    EXPECT_EQ(qmdsmvGetClassList(&cube.context, cube.number, classes, 3, &count), qmds::StatusOk);
    EXPECT_THAT(classes, ElementsAre(Managers, Visitors, 0));
    std::uint32_t rights = 0;
    EXPECT_EQ(qmdsmvGetClass(&cube.context, cube.number, Managers, &rights), qmds::StatusOk);
    EXPECT_EQ(rights, 0xfu);
    EXPECT_EQ(qmdsmvGetClass(&cube.context, cube.number, Visitors, &rights), qmds::StatusOk);
    EXPECT_EQ(rights, 0x1fu);  // with a filter
    // Rights are kept under the numbers that the cube gives to classes, not under their ids.
    const auto managers = cube.classes[0].number, visitors = cube.classes[1].number;
    EXPECT_TRUE(cube.rights.denied(Tea)->contains(visitors) && !cube.rights.denied(Tea)->contains(managers));
    EXPECT_TRUE(cube.rights.denied(Costs)->contains(visitors));
    EXPECT_TRUE(cube.rights.filtered(Food)->contains(visitors));
    PackedRun rows;
    ASSERT_DONE(cube.bitmaps.read({Rights::filterOwner(visitors), 0, 0, Plane::Rows}, 1, rows));
    EXPECT_EQ(rows.size(), 1u);

    ASSERT_EQ(cube.currencies.table().size(), 2u);
    EXPECT_EQ(cube.main.defaultCurrency, Euro);
    const CurrencyEntry* dollar = cube.currencies.find(Currencies::codeOf("usd"));
    EXPECT_EQ(std::string(dollar->name), std::string(255, 'n'));
    EXPECT_EQ(cube.exchangeRates.get(Year2025, Dollar)->rate, 1.25);
    EXPECT_EQ(cube.exchangeRates.get(AllYears, Dollar)->rate, 1.25);  // as all its years have it
}

TEST_F(ObjectsTest, AreReadByAnotherProcess) {
    commitAndClose();
    inAnother(expectObjects);
}

// Deletes objects of several kinds, together with what hangs on them, and rolls back. The commit
// afterwards must then write the cube as build() left it, down to the links, rates and rights that
// expectObjects() looks at.
TEST_F(ObjectsTest, ComeBackWithARollback) {
    commitAndClose();
    alter();
    done(qmdsDeleteCategory(cube_, Tea));
    done(qmdsDeleteMeasure(cube_, Costs));
    done(qmdsDeleteClass(cube_, Visitors));
    // The currency was inserted as usd; its code is found regardless of case.
    done(qmdsDeleteCurrency(cube_, "USD"));
    done(qmdsSetCategoryCalculation(cube_, Ratio, nullptr));
    done(qmdsDeleteDimension(cube_, Years));
    done(qmdsRollback(cube_));
    commitAndClose();
    inAnother(expectObjects);
}

TEST_F(ObjectsTest, CanBeChanged) {
    commitAndClose();
    alter();
    const QmdsLevel level{Items, Products, qmds::FlagUnique};
    done(qmdsUpdateLevel(cube_, &level));
    // Drinks and Food stand at this level. They stay and lose it, so Drinks reads back with level
    // 0.
    done(qmdsDeleteLevel(cube_, Lines));
    const QmdsDimension measures{Measures, 0, AllMeasures, 0};  // it stays the one of the measures
    done(qmdsUpdateDimension(cube_, &measures));
    done(qmdsUpdateDimensionList(cube_, Years, Measures));
    // Moves the second id in front of the third, which gives Food, Drinks. The parents of Tea are
    // put in order likewise, and Ale goes in front of Bread: Tea, Ale, Bread.
    done(qmdsUpdateChildList(cube_, AllProducts, Food, Drinks, 0));
    done(qmdsUpdateParentList(cube_, Favourites, Tea, Drinks, 0));
    done(qmdsInsertDrillAtPosition(cube_, Favourites, Ale, Bread, 0));
    // An update replaces the record, so Tea is no longer related afterwards, as this one has 0
    // there. The flag for the text stays although it isn't given, as the cube keeps it itself.
    const QmdsCategory ale{Ale, Items, Products, qmds::FlagHideEmpty, 0, 0, 0, 0, 0};
    done(qmdsUpdateCategory(cube_, &ale));
    // 0 is the kind of the code, so Ale is then found as Beer and no longer by its old name.
    done(qmdsUpdateText(cube_, CategoryKind, Ale, 0, "Beer"));
    done(qmdsDeleteText(cube_, CategoryKind, Tea, static_cast<std::uint16_t>(TextKind::Alias)));
    // The new rollup turns the total of 12 into the highest of 3, 5 and 4, which is 5.
    const QmdsMeasure sales{Sales,
                            0,
                            4,
                            0,
                            static_cast<std::uint16_t>(qmds::RollupKind::Maximum),
                            static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure),
                            0};
    done(qmdsUpdateMeasure(cube_, &sales));
    const std::uint32_t open = qmds::RightOpen;
    done(qmdsUpdateClass(cube_, Managers, &open));
    const QmdsId hidden[] = {Drinks, 0};
    done(qmdsSetUserClassFilters(cube_, Visitors, hidden));
    const QmdsCategory costs{Costs, Items, Measures, 0, 0, 0, 0, 0, 0};  // they count this level
    done(qmdsUpdateCategory(cube_, &costs));
    const QmdsExchangeRate rate{Year2025, Dollar, 2};
    done(qmdsUpdateExchangeRate(cube_, &rate));
    QmdsCurrency pound{};
    std::memcpy(pound.code, "usd", 4);
    pound.id = 42;
    EXPECT_EQ(qmdsUpdateCurrency(cube_, &pound), qmds::StatusFailed);  // its rates would be nobody's
    commitAndClose();
    inAnother([](CubeConnection& cube) {
        EXPECT_EQ(cube.levels.size(), 1u);
        EXPECT_EQ(cube.levels[0].flags, qmds::FlagUnique);
        EXPECT_EQ(cube.categories.get(Drinks)->level, 0u);
        EXPECT_EQ(cube.dimensions[0].id, Years);
        EXPECT_EQ(cube.dimensions[1].flags, qmds::FlagMeasure);
        EXPECT_THAT(*cube.links.children(*cube.categories.get(AllProducts), Link::Main), ElementsAre(Food, Drinks));
        EXPECT_THAT(*cube.links.parents(*cube.categories.get(Tea), Link::Main), ElementsAre(Favourites, Drinks));
        EXPECT_THAT(*cube.links.children(*cube.categories.get(Favourites), Link::Main), ElementsAre(Tea, Ale, Bread));
        EXPECT_EQ(cube.categories.get(Ale)->flags, qmds::FlagHideEmpty | qmds::textFlag(0));
        EXPECT_EQ(cube.categories.get(Ale)->related, 0u);
        EXPECT_EQ(*cube.categories.find(Products, "Beer"), Ale);
        EXPECT_FALSE(cube.categories.find(Products, "Ale"));
        EXPECT_FALSE(cube.categories.get(Tea)->flags & qmds::textFlag(3));
        EXPECT_EQ(cube.measures[0].decimals, 2);  // as its rows have them
        EXPECT_EQ(cell(cube, AllProducts, Sales), 5);
        EXPECT_EQ(cube.classes[0].rights, qmds::RightOpen);
        EXPECT_TRUE(cube.rights.filtered(Food)->empty());
        EXPECT_FALSE(cube.rights.filtered(Drinks)->empty());
        EXPECT_FALSE(cube.exchangeRates.get(AllYears, Dollar));  // its years differ now
    });
}

// Time moves on, so one relative period is empty and another one goes, while builds give the cube its currencies anew.
TEST_F(ObjectsTest, PeriodsMayLoseWhatTheyHold) {
    enum : QmdsId { Now = 350, Next };
    for (const auto& [id, code] : {std::pair{Now, "Now"}, {Next, "Next"}}) {
        category(id, Years, 0, code);
        done(qmdsInsertDrill(cube_, AllYears, id, 1));
        done(qmdsInsertDrill(cube_, id, Year2025, 0));
    }
    commitAndClose();
    alter();
    for (const QmdsId id : {Now, Next}) done(qmdsDeleteDrill(cube_, id, Year2025, 0));
    done(qmdsDeleteCategory(cube_, Next));
    // Deleting a currency takes its rates along, so each turn inserts two again. After three turns
    // there must still be 2 stored and not a pile of old ones.
    for (int build = 0; build < 3; ++build) {
        done(qmdsDeleteCurrency(cube_, "usd"));
        QmdsCurrency dollar{};
        dollar.id = Dollar;
        std::memcpy(dollar.code, "usd", 4);
        done(qmdsInsertCurrency(cube_, &dollar));
        for (const QmdsId year : {Year2024, Year2025}) {
            const QmdsExchangeRate rate{year, Dollar, 1.5};
            done(qmdsInsertExchangeRate(cube_, &rate));
        }
        commitAndClose();
        alter();
    }
    done(qmdsClose(cube_));
    inAnother([](CubeConnection& cube) {
        EXPECT_EQ(cube.main.storedExchangeRates, 2u);
        EXPECT_EQ(cube.exchangeRates.get(Year2025, Dollar)->rate, 1.5);
        EXPECT_FALSE(cube.exchangeRates.get(Now, Dollar));
    });
}

// Goes in two steps: first single objects are deleted and the traces they might leave are sought,
// then the whole dimension of the products goes.
TEST_F(ObjectsTest, TakeAlongWhatBelongsToThem) {
    commitAndClose();
    alter();
    EXPECT_EQ(qmdsDeleteCategory(cube_, AllProducts), qmds::StatusFailed);  // it has rows
    done(qmdsDeleteCategory(cube_, Tea));
    done(qmdsDeleteClass(cube_, Visitors));
    const std::uint32_t open = qmds::RightOpen;
    // The class comes back under its old id but must start afresh, without the filter it had.
    done(qmdsInsertClass(cube_, Visitors, &open));
    done(qmdsDeleteCurrency(cube_, "USD"));
    done(qmdsDeleteMeasure(cube_, Costs));
    // The formula of Margin named Costs, which is gone, so it gets one without it: 12 * 2 = 24.
    done(qmdsSetMeasureCalculation(cube_, Margin, "\"Sales\" * 2"));
    commitAndClose();
    inAnother([](CubeConnection& cube) {
        // Of the 16, Tea and Costs are gone, which leaves 14 before the one that is added.
        EXPECT_EQ(cube.main.categories, 15u);  // one holds the rows that Tea left to both its parents
        EXPECT_FALSE(cube.categories.get(Tea));
        EXPECT_FALSE(cube.texts.get(Tea, TextKind::Label));
        EXPECT_FALSE(cube.categories.find(Products, "Tea"));
        EXPECT_TRUE(cube.rights.denied(Tea)->empty());
        EXPECT_EQ(cell(cube, Drinks, Sales), 8);  // its rows have stayed
        EXPECT_EQ(cell(cube, Ale, Sales), 5);
        EXPECT_EQ(cell(cube, AllProducts, Margin), 24);
        EXPECT_EQ(cube.classes.size(), 2u);
        EXPECT_EQ(cube.classes[1].number, 2);  // numbers aren't given again
        EXPECT_TRUE(cube.rights.filtered(Food)->empty());
        EXPECT_FALSE(cube.exchangeRates.get(Year2024, Dollar));
        EXPECT_EQ(cube.main.storedExchangeRates, 0u);
        // The sharing out of Costs by sales has gone with the measure.
        EXPECT_FALSE(cube.rights.allocation(Costs, Ale));
        EXPECT_EQ(cube.measures.size(), 2u);
    });

    alter();
    done(qmdsDeleteProperty(cube_, Colour));
    done(qmdsDeleteDimension(cube_, Products));
    EXPECT_EQ(qmdsDeleteDimension(cube_, Measures), qmds::StatusFailed);
    commitAndClose();
    inAnother([](CubeConnection& cube) {
        // These are AllMeasures, Sales, Margin and the three years.
        EXPECT_EQ(cube.main.categories, 6u);
        EXPECT_THAT(cube.levels, IsEmpty());
        EXPECT_FALSE(cube.categories.get(Drinks));
        // The rows outlive the dimension: 3 + 5 + 4 = 12 in 2024.
        EXPECT_EQ(cell(cube, Year2024, Sales), 12);
    });
}

// The same questions are put in three states: with rows that wait, after the commit, and by a
// reader that opens the closed file.
TEST_F(ObjectsTest, TellWhetherTheyHaveRows) {
    const auto expectRows = [](void* driver, QmdsConnection cube) {
        for (const QmdsId id : {Tea, Food, AllProducts, Favourites, Year2025, Colour}) {
            // Starts as 2, which is neither answer, so a call that leaves it alone is noticed.
            std::uint8_t answer = 2;
            EXPECT_EQ(qmdsmvCategoryHasData(driver, cube, id, &answer), qmds::StatusOk);
            // Food, AllProducts and Favourites have no rows of their own and must answer for those
            // below them. No row was filed in 2025, and Colour is a property.
            EXPECT_EQ(answer, id != Year2025 && id != Colour) << id;
        }
    };
    QmdsConnection number = 0;
    void* driver = qmdsGetServerContext(cube_, &number);
    expectRows(driver, number);  // that still wait
    done(qmdsCommit(cube_));
    expectRows(driver, number);
    done(qmdsClose(cube_));
    ReadCube cube(path_);
    expectRows(&(*cube).context, (*cube).number);
}

// The order of the calls matters: a measure is refused until a dimension for measures exists, and
// a second such dimension is refused after that.
TEST(Measures, NeedOneDimension) {
    NewPath path;
    CubeBuild build(*path);
    const auto insert = [&](auto operation, const auto& record) {
        return operation(build.driver(), build.connection(), &record);
    };
    const QmdsMeasure measure{Sales, 0, 0, 0, 1, 23, 0};
    EXPECT_EQ(insert(qmdsmvInsertMeasure, measure), qmds::StatusFailed);
    EXPECT_EQ(build.driver().errorNumber(), Error::NoMeasureDimension);
    EXPECT_EQ(insert(qmdsmvInsertDimension, QmdsDimension{Measures, qmds::FlagMeasure, 4, 0}), qmds::StatusOk);
    EXPECT_EQ(insert(qmdsmvInsertDimension, QmdsDimension{9, qmds::FlagMeasure, 4, 0}), qmds::StatusFailed);
    EXPECT_EQ(build.driver().errorNumber(), Error::SecondMeasureDimension);
}

// Each case is one call that has to fail, with the number and location of its error. 900 is an id
// that build() gives to nothing, so it serves both for new objects and for ones that can't be
// found.
TEST_F(ObjectsTest, RefuseWhatDoesntFit) {
    // Hides the category() of the fixture, which would report the refusal as a failure; this one
    // hands the status back.
    const auto category = [&](QmdsId id, QmdsId dimension, QmdsId level) {
        const QmdsCategory record{id, level, dimension, 0, 0, 0, 0, 0, 0};
        return qmdsInsertCategory(cube_, &record);
    };
    const auto measure = [&](QmdsId id, std::uint16_t rollup, std::uint16_t timeRollup) {
        const QmdsMeasure record{id, 0, 0, 0, rollup, timeRollup, 0};
        return qmdsInsertMeasure(cube_, &record);
    };
    const auto update = [&](QmdsId id, qmds::RollupKind rollup) {
        const QmdsMeasure record{id, 0, 0, 0, static_cast<std::uint16_t>(rollup), 23, 0};
        return qmdsUpdateMeasure(cube_, &record);
    };
    // Rates belong to single periods: 2024 is one, while AllYears, Tea and 0 aren't.
    const auto rate = [&](QmdsId period, QmdsId currency) {
        const QmdsExchangeRate record{period, currency, 1};
        return qmdsInsertExchangeRate(cube_, &record);
    };
    const auto dimension = [&](std::uint32_t flags) {
        const QmdsDimension record{900, flags, 901, 0};
        return qmdsInsertDimension(cube_, &record);
    };
    const std::uint32_t rights = 0;
    // The calls are kept as functions and run one by one in the loop, because the error is read
    // from the driver after each and a later call would overwrite it.
    const struct {
        std::function<QmdsStatus()> update;
        Error error;
        Location location;
    } cases[] = {
        {[&] { return dimension(0); }, Error::CubeHoldsData, Location::Dimension},
        {[&] { return qmdsDeleteDimension(cube_, 900); }, Error::NotFound, Location::Dimension},
        {[&] { return category(900, Years, Lines); }, Error::LevelOfOtherDimension, Location::Category},
        {[&] { return category(Tea, Products, 0); }, Error::AlreadyPresent, Location::Object},
        {[&] { return qmdsDeleteCategory(cube_, 900); }, Error::NotFound, Location::Category},
        {[&] { return measure(900, 99, 23); }, Error::InvalidRollup, Location::Measure},
        {[&] { return measure(900, 1, 99); }, Error::InvalidTimeRollup, Location::Measure},
        {[&] { return update(Sales, qmds::RollupKind::Count); }, Error::CategoryCountRefused, Location::Measure},
        {[&] { return qmdsSetMeasureCalculation(cube_, 900, "1"); }, Error::NotFound, Location::Object},
        {[&] { return qmdsSetCategoryCalculation(cube_, Tea, "1"); }, Error::CategoryNotCalculable, Location::Category},
        {[&] { return qmdsInsertDrill(cube_, Drinks, Tea, 0); }, Error::AlreadyPresent, Location::Drill},
        {[&] { return qmdsInsertDrill(cube_, Tea, AllProducts, 0); }, Error::SpecialCategoryRefused, Location::Drill},
        {[&] { return qmdsInsertDrill(cube_, Tea, Favourites, 1); }, Error::SpecialCategoryRefused, Location::Drill},
        {[&] { return qmdsInsertDrill(cube_, Drinks, Year2024, 0); }, Error::SpecialCategoryRefused, Location::Drill},
        {[&] { return qmdsDeleteDrill(cube_, Food, Tea, 0); }, Error::NotFound, Location::Category},
        {[&] { return qmdsInsertText(cube_, CategoryKind, Tea, 0, "T"); }, Error::AlreadyPresent, Location::Text},
        {[&] { return qmdsUpdateText(cube_, CategoryKind, Ale, 4, "A"); }, Error::NameNotFound, Location::Text},
        {[&] { return qmdsInsertText(cube_, CategoryKind, 900, 0, "T"); }, Error::NotFound, Location::Object},
        {[&] { return qmdsInsertClass(cube_, Managers, &rights); }, Error::AlreadyPresent, Location::Class},
        {[&] { return qmdsGrantAccess(cube_, 900, Tea, CategoryKind); }, Error::NotFound, Location::Class},
        {[&] { return qmdsSetDefaultCurrency(cube_, 900); }, Error::NameNotFound, Location::Currency},
        {[&] { return rate(Year2024, 900); }, Error::NameNotFound, Location::Currency},
        {[&] { return rate(Year2024, Dollar); }, Error::AlreadyPresent, Location::ExchangeRate},
        {[&] { return rate(AllYears, Dollar); }, Error::ExchangeRateRefused, Location::Currency},
        {[&] { return rate(Tea, Dollar); }, Error::ExchangeRateRefused, Location::Currency},
        {[&] { return rate(0, Dollar); }, Error::ExchangeRateRefused, Location::Currency},
        {[&] { return qmdsSetLeaf(cube_, Tea, Drinks, 1, 0); }, Error::NotFound, Location::Allocation},
    };
    QmdsConnection number = 0;
    const auto& driver = *static_cast<DriverContext*>(qmdsGetServerContext(cube_, &number));
    for (const auto& refused : cases) {
        const auto place = &refused - cases;
        EXPECT_EQ(refused.update(), qmds::StatusFailed) << place;
        EXPECT_EQ(driver.error.number, refused.error) << place;
        EXPECT_EQ(driver.error.location, refused.location) << place;
    }
    // After all these refusals the cube must still commit and be found sound: a refused call may
    // leave nothing half done.
    commitAndClose();

    ReadCube cube(path_);
    // The level exists, so the refusal comes from the cube being open for reading.
    EXPECT_EQ(qmdsmvDeleteLevel(&(*cube).context, (*cube).number, Lines), qmds::StatusFailed);
    EXPECT_EQ((*cube).context.error.number, Error::NotOpenForUpdate);
}

}  // namespace
}  // namespace local::testing
