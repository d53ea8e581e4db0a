// Every rollup at the leaves and above them, with missing values and several rows in a cell.
#include "builder/engine/build/tests/buildmodel.h"
#include "builder/engine/dimension/calculated.h"
#include "builder/engine/expr/tests/typed.h"
#include "builder/language/preferences.h"

namespace engine {
namespace {

struct Case {
    const char* name;
    MeasureSettings settings;
    const char *a, *b, *all;  // products A and B, and their total
};

// A has the values 1, 4, none, 1; B has 10, none, 4; their weights are 1, 2, 5, 1 and 3, 2, 1.
constexpr const char* Rows =
    "Product,Month,Value,Weight\nA,1,1,1\nA,1,4,2\nA,2,,5\nA,2,1,1\nB,2,10,3\nB,2,,2\nB,2,4,1\n";

// The base of most cases: 64-bit floats with four decimals keep a fraction such as 2.5, and a
// missing value stays missing and does not count as 0.
MeasureSettings rolledUp(Rollup rollup) {
    MeasureSettings settings;
    settings.rollup = rollup;
    settings.missingValue = MissingValue::NotAvailable;
    settings.storage = MeasureStorage::Float64;
    settings.decimals = 4;
    return settings;
}
// Rows of the same product and month are duplicates. They are first brought to one value by the
// given rollup, and these values are then summed over the months.
MeasureSettings duplicates(DuplicatesRollup rollup) {
    MeasureSettings settings = rolledUp(Rollup::Sum);
    settings.duplicatesRollup = rollup;
    return settings;
}
// Its cells hold fractions, though none are shown.
MeasureSettings wholeAverage() {
    MeasureSettings settings;
    settings.rollup = Rollup::Average;
    return settings;
}
// The weight is a measure by name, so Weight must be in the model before this one. For A it gives
// (1*1 + 4*2 + 1*1) / (1 + 2 + 1) = 2.5: the row without a value brings no weight either.
MeasureSettings weighted() {
    MeasureSettings settings = rolledUp(Rollup::Average);
    settings.weight = "Weight";
    return settings;
}

TEST(Rollups, GiveWhatAPlainLoopOverTheRowsGives) {
    // Totals come from the rows, not from the figures of A and B: the average is 20 / 5 = 4, not
    // the 4.5 between 2 and 7, and the weighted one is 44 / 8 = 5.5. CountAll takes in the two
    // rows without a value, Count does not. With duplicates, A has 4 and 1 as the largest of its
    // months, together 5, and 2.5 + 1 = 3.5 as averages; the last row of B has 4, hence 4 and not
    // 10.
    const Case cases[] = {
        {"Sum", rolledUp(Rollup::Sum), "6", "14", "20"},
        {"Minimum", rolledUp(Rollup::Minimum), "1", "4", "1"},
        {"Maximum", rolledUp(Rollup::Maximum), "4", "10", "10"},
        {"Average", rolledUp(Rollup::Average), "2", "7", "4"},
        {"WholeAverage", wholeAverage(), "2", "7", "4"},
        {"WeightedAverage", weighted(), "2.5", "8.5", "5.5"},
        {"Count", rolledUp(Rollup::Count), "3", "2", "5"},
        {"CountAll", rolledUp(Rollup::CountAll), "4", "3", "7"},
        {"Any", rolledUp(Rollup::Any), "1", "1", "1"},
        {"LargestDuplicate", duplicates(DuplicatesRollup::Maximum), "5", "10", "15"},
        {"LastDuplicate", duplicates(DuplicatesRollup::Last), "5", "4", "9"},
        {"AverageDuplicate", duplicates(DuplicatesRollup::Average), "3.5", "7", "10.5"},
    };
    const BuildModel build;
    build.source("Sales", {"Product", "Month", "Value", "Weight"}, Rows);
    makeDimension("Products", {"Product"});
    makeDimension("Times", {"Month"});
    // Made before the cases, because the weighted average refers to it.
    ASSERT_TRUE(makeMeasure("Weight", "Weight"));
    for (const Case& one : cases)
        ASSERT_TRUE(makeMeasure(one.name, "Value", one.settings)) << one.name << session().error.text();
    makeCube("Sales", build.cubePath());
    ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
    // The message is only evaluated if the check fails, so front() is not called on an empty list.
    EXPECT_TRUE(build.model.host.shown.empty()) << build.model.host.shown.front().text;
    BuiltCube cube(build.cubePath());
    // The sum of all seven weights, with those of the rows whose value is missing: they are left
    // out of the weighted average only.
    EXPECT_EQ(cube.cell("Weight"), "15");
    for (const Case& one : cases) {
        EXPECT_EQ(cube.cell(one.name, {{"Products", "A"}}), one.a) << one.name;
        EXPECT_EQ(cube.cell(one.name, {{"Products", "B"}}), one.b) << one.name;
        EXPECT_EQ(cube.cell(one.name), one.all) << one.name;
    }
}

// How many products have rows where one looks, wherever that is.
TEST(Rollups, CountCategoriesThatHaveRows) {
    const BuildModel build;
    // Boston and Dallas have two products each, but Lined is sold in both, so the total is 3 and
    // cannot be had by adding the stores.
    build.source(
        "Sales", {"Line", "Product", "Store", "Value"},
        "Line,Product,Store,Value\nNotebooks,Lined,Boston,1\nNotebooks,Sketchbook,Boston,1\nPaper,Letter,Dallas,1\n"
        "Notebooks,Lined,Boston,1\nNotebooks,Lined,Dallas,1\n");
    const Ref<Dimension> products = makeDimension("Products", {"Line", "Product"});
    makeDimension("Stores", {"Store"});
    makeMeasure("Value", "Value");
    MeasureSettings settings;
    settings.name = "Products sold";
    settings.rollup = Rollup::CategoryCount;
    settings.countedLevel = level(products, "Product");
    // The counted level is made unique before the settings that count it are handed over.
    ASSERT_EQ(LevelSetUnique(settings.countedLevel, true), MessageId::None);
    const Ref<Measure> count = MeasureCreate();
    ASSERT_EQ(MeasureOk(count, settings), MessageId::None);
    MeasureListLink(count);
    makeCube("Sales", build.cubePath());
    ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
    BuiltCube cube(build.cubePath());
    EXPECT_EQ(cube.cell("Products sold"), "3");
    EXPECT_EQ(cube.cell("Products sold", {{"Stores", "Boston"}}), "2");
    // Two products were sold in Dallas, but Letter belongs to Paper, which leaves Lined.
    EXPECT_EQ(cube.cell("Products sold", {{"Products", "Notebooks"}, {"Stores", "Dallas"}}), "1");
}

// A plan is made for lines; what its products get of it depends on the level.
TEST(Rollups, AllocateWhatComesForTheLevelAbove) {
    const BuildModel build;
    build.source("Sales", {"Line", "Product", "Sold"},
                 "Line,Product,Sold\nNotebooks,Lined,1\nNotebooks,Sketchbook,3\nPaper,Letter,6\n");
    // The plans have no product column, so their values belong to lines and nothing in the rows
    // says what a product gets.
    build.source("Plans", {"Line", "Plan"}, "Line,Plan\nNotebooks,100\nPaper,50\n");
    const Ref<Level> line = level(makeDimension("Products", {"Line", "Product"}), "Line");
    const Ref<Measure> sold = makeMeasure("Sold", "Sold"), plan = makeMeasure("Plan", "Plan");
    makeCube("Sales", build.cubePath());
    // Without allocation a product has 0, with a constant it repeats the 100 of its line, and with
    // allocation it gets its share by what was sold: Lined has 1 of 4, so 100 * 1 / 4 = 25.
    for (const auto& [type, lined] :
         {std::pair{AllocationType::None, "0"}, {AllocationType::Constant, "100"}, {AllocationType::Allocate, "25"}}) {
        // Only the last type needs a measure to divide by; the others get an empty reference. The
        // same level and plan are set again on each turn, which replaces the type before.
        ASSERT_EQ(LevelSetAllocation(line, plan, type == AllocationType::Allocate ? sold : Ref<Measure>(), type),
                  MessageId::None);
        ASSERT_EQ(ILActBuildCubes(), MessageId::None);
        BuiltCube cube(build.cubePath());
        EXPECT_EQ(cube.cell("Plan", {{"Products", "Lined"}}), lined);
        // The figures of the line and the total come from the plan itself and must not change with
        // the type. With the constant, adding up the products would give 200 for Notebooks.
        EXPECT_EQ(cube.cell("Plan", {{"Products", "Notebooks"}}), "100");
        EXPECT_EQ(cube.cell("Plan"), "150");
    }
}

// A country whose cities make a dimension of their own has plans that they don't have, like the others.
TEST(Rollups, AllocateAndDivideBelowTheTopOfASubdimension) {
    const BuildModel build;
    build.source("Sales", {"Country", "City", "Sold"},
                 "Country,City,Sold\nItaly,Rome,1\nItaly,Milan,3\nFrance,Paris,6\nSpain,Cadiz,7\n");
    build.source("Plans", {"Country", "Plan"}, "Country,Plan\nItaly,60\nFrance,50\nSpain,20\n");
    const Ref<Dimension> places = makeDimension("Places", {"Country", "City"});
    const Ref<Measure> sold = makeMeasure("Sold", "Sold"), plan = makeMeasure("Plan", "Plan");
    makeCube("Sales", build.cubePath());
    // Italy has to exist as a category before it can be made the root of a subdimension.
    ASSERT_EQ(ActPopulateAll(), MessageId::None);
    ASSERT_TRUE(CategoryChangeToRoot(category(places, "Italy"))) << session().error.text();
    ASSERT_EQ(LevelSetAllocation(level(places, "Country"), plan, sold, AllocationType::Allocate), MessageId::None);
    // The smallest size there is, so that even these few rows are divided.
    const Switched<int> size(language::GetPrefStructPtr()->partitionSizeOverride, 1);
    ASSERT_EQ(ILActBuildCubes(), MessageId::None);
    for (const TestHost::Shown& shown : build.model.host.shown) ADD_FAILURE() << shown.text;
    BuiltCube cube(build.cubePath());
    EXPECT_EQ(cube.cell("Plan", {{"Places", "Italy"}}), "60");
    // Milan sold 3 of Italy's 4, so it gets 60 * 3 / 4 = 45, although its country is now a root of
    // its own.
    EXPECT_EQ(cube.cell("Plan", {{"Places", "Milan"}}), "45");
    EXPECT_EQ(cube.cell("Plan"), "130");
    EXPECT_EQ(cube.cell("Sold", {{"Places", "Italy"}}), "4");
}

// What is calculated for each row sees the rows as if there were no average that one of its measures weighs.
TEST(Rollups, AnAverageChangesNoCalculationBesideIt) {
    // One total for each build, indexed by hasAverage: 0 without the average, 1 with it.
    std::string totals[2];
    for (const bool hasAverage : {false, true}) {
        const BuildModel build;
        build.source("Sales", {"Product", "Price", "Quantity", "Rating"},
                     "Product,Price,Quantity,Rating\nLined,10,3,5\nLined,7,4,\nLetter,2,6,1\nLetter,3,9,\n");
        makeDimension("Products", {"Product"});
        makeMeasure("Price", "Price");
        makeMeasure("Quantity", "Quantity");
        // Worked out for each row before anything is summed: 90 + 112 + 72 + 243 = 517. Quantity
        // enters squared and two rows have no rating, so a quantity altered or dropped for the
        // sake of the average would show in the total.
        MeasureSettings turnover;
        turnover.timing = Timing::BeforeRollup;
        turnover.calculation = typed::calculation("\"Price\" * \"Quantity\" * \"Quantity\"", [](std::string_view name) {
            return Ref<Object>(MeasureFindByRpName(name));
        });
        ASSERT_TRUE(makeMeasure("Turnover", {}, turnover)) << session().error.text();
        MeasureSettings rating = rolledUp(Rollup::Average);
        rating.weight = "Quantity";
        if (hasAverage) makeMeasure("Rating", "Rating", rating);
        makeCube("Sales", build.cubePath());
        ASSERT_EQ(ILActBuildCubes(), MessageId::None);
        BuiltCube cube(build.cubePath());
        totals[hasAverage] = cube.cell("Turnover");
        // The plain sum 3 + 4 + 6 + 9 keeps the quantities of the rows without a rating.
        EXPECT_EQ(cube.cell("Quantity"), "22");
        if (!hasAverage) continue;
        // Only rated rows weigh: (5*3 + 1*6) / (3 + 6) = 21 / 9.
        EXPECT_EQ(cube.cell("Rating"), "2.333333333");
    }
    EXPECT_EQ(totals[1], totals[0]);
}

// Prices come in one source, what was sold in another.
TEST(Rollups, WeighAnAverageByAMeasureOfAnotherSource) {
    // The same figures are expected with no partition size set and with the smallest.
    for (const int partitionSize : {0, 1}) {
        const BuildModel build;
        build.source(
            "Prices", {"Line", "Product", "Price"},
            "Line,Product,Price\nNotebooks,Lined,10\nNotebooks,Lined,20\nNotebooks,Sketchbook,30\nPaper,Letter,40\n");
        build.source("Sales", {"Line", "Product", "Quantity"},
                     "Line,Product,Quantity\nNotebooks,Lined,1\nNotebooks,Lined,2\nNotebooks,Sketchbook,7\n");
        makeDimension("Products", {"Line", "Product"});
        makeMeasure("Quantity", "Quantity");
        MeasureSettings price = rolledUp(Rollup::Average);
        price.weight = "Quantity";
        makeMeasure("Price", "Price", price);
        makeCube("Sales", build.cubePath());
        const Switched<int> size(language::GetPrefStructPtr()->partitionSizeOverride, partitionSize);
        ASSERT_EQ(ILActBuildCubes(), MessageId::None);
        BuiltCube cube(build.cubePath());
        // Both prices of Lined meet the same quantity of 3, so their average is the plain one.
        EXPECT_EQ(cube.cell("Price", {{"Products", "Lined"}}), "15");
        // A product is averaged first and then weighed by its whole quantity: (15*3 + 30*7) / 10 =
        // 25.5. Weighing each price row by the quantity of its product would give 300 / 13
        // instead.
        EXPECT_EQ(cube.cell("Price", {{"Products", "Notebooks"}}), "25.5");
        EXPECT_EQ(cube.cell("Price"), "25.5");
        // Letter has a price but was not sold. Without a weight it has no average, and its 40 does
        // not enter the total either.
        EXPECT_EQ(cube.cell("Price", {{"Products", "Letter"}}), "NA");
        EXPECT_EQ(cube.cell("Quantity"), "10");
    }
}

}  // namespace
}  // namespace engine
