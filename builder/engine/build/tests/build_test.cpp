/*
 * Small models are built from text files into cubes, and the figures read back are compared with
 * sums worked out by hand or, for larger data, by Sales. A BuildModel comes first, then the
 * sources, dimensions, measures and cubes, and ILActBuildCubes turns them into files. The helpers
 * are not handed the model, so they need the BuildModel to be alive. BuiltCube reads the result
 * and closes it at the end of its scope, which lets a later build write the same path again.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <map>

#include "builder/engine/build/tests/buildmodel.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/subset.h"
#include "builder/language/preferences.h"
#include "dataserver/local/check/tests/soundcube.h"

namespace engine {
namespace {

// The whole cube has 10 + 20 + 5 + 7 = 42, Notebooks 10 + 20 + 7 = 37. Lined in Boston comes in
// two rows that meet in one cell, 10 + 7 = 17.
TEST(Build, MakesACubeOfSourceRows) {
    const BuildModel build;
    build.source(
        "Sales", {"Line", "Product", "Store", "Revenue"},
        "Line,Product,Store,Revenue\n"
        "Notebooks,Lined,Boston,10\nNotebooks,Sketchbook,Boston,20\nPaper,Letter,Dallas,5\nNotebooks,Lined,Boston,7\n");
    makeDimension("Products", {"Line", "Product"});
    makeDimension("Stores", {"Store"});
    makeMeasure("Revenue", "Revenue");
    makeCube("Sales", build.cubePath());

    ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
    BuiltCube cube(build.cubePath());
    EXPECT_EQ(cube.cell("Revenue"), "42");
    EXPECT_EQ(cube.cell("Revenue", {{"Products", "Notebooks"}}), "37");
    EXPECT_EQ(cube.cell("Revenue", {{"Products", "Lined"}, {"Stores", "Boston"}}), "17");
    // Letter was sold in Dallas only. Both categories exist, so the place where they meet reads as
    // 0 and not as "NA".
    EXPECT_EQ(cube.cell("Revenue", {{"Products", "Letter"}, {"Stores", "Boston"}}), "0");
}

// The failure inside keeps its text, though closing the source has messages of its own.
TEST(Build, SaysInWhichRowItStoppedAndWhy) {
    const BuildModel build;
    std::string rows = "Product,Revenue,A,B,C,D,E,F,G,H,I,J,K,L,M,N,O,P,Q,R\n";
    for (int row = 1; row <= 20'000; ++row) rows += "Lined,1\n";
    // The heading is row 1 and the short rows are 2 to 20001, so this one is row 20002. Eighteen
    // columns of 4000 bytes with their commas, after the 8 bytes of "Letter,1", make 72,026 bytes,
    // more than the 65,535 that a row may have.
    rows += "Letter,1";
    for (int column = 0; column < 18; ++column) rows.append(",").append(4000, 'x');
    build.source("Sales", {"Product", "Revenue", "A", "B", "C", "D", "E", "F", "G", "H",
                           "I",       "J",       "K", "L", "M", "N", "O", "P", "Q", "R"},
                 rows + "\n");
    makeDimension("Products", {"Product"});
    makeMeasure("Revenue", "Revenue");
    makeCube("Sales", build.cubePath());
    // Two messages are joined here: the outer one names the source and the row where the build
    // quit, the inner one the reason. Only the inner row number is fixed; the outer may be any
    // number.
    EXPECT_THAT(ILActBuildCubes().text(),
                testing::AllOf(testing::ContainsRegex("quit in row [0-9]+ of data source 'Sales'"),
                               testing::HasSubstr("Row 20002 is longer than 65535 bytes")));
}

// While the source is read when no cube can be made any more; else that cube alone has failed.
TEST(Build, TellsWhereADimvaultWouldGetTooManyChildren) {
    const BuildModel build;
    std::string rows = "Customer,Store,Revenue\n";
    // The codes C0 to C65999 differ, and Customers has a single level, so 66,000 categories would
    // stand side by side, 465 more than the limit.
    for (int customer = 0; customer < 66'000; ++customer) rows += "C" + std::to_string(customer) + ",Boston,1\n";
    build.source("Sales", {"Customer", "Store", "Revenue"}, rows);
    const Ref<Dimension> customers = makeDimension("Customers", {"Customer"});
    makeDimension("Stores", {"Store"});
    makeMeasure("Revenue", "Revenue");
    const Ref<Cube> whole = makeCube("Sales", build.cubePath());
    const auto tellsWhere =
        testing::AllOf(testing::HasSubstr("65,535 categories"), testing::HasSubstr("in dimension 'Customers'"));
    // With this cube alone the build itself fails, and its outcome carries the text.
    EXPECT_THAT(ILActBuildCubes().text(), tellsWhere);

    const std::string path = build.model.file("stores.mdc");
    Ref<View> omitted;
    // Starts from no view and takes the next one until the kind fits. If there were none, omitted
    // would end as null.
    while ((omitted = DimensionNextView(customers, omitted)) && ViewType(omitted) != ViewKind::OmitDimension) {
    }
    // The second cube goes without Customers, so the crowded dimension does not hinder it.
    SubsetSetView(CubeScope(makeCube("Stores", path)), omitted);
    EXPECT_EQ(ILActBuildCubes(), MessageId::None);
    // Now one cube succeeds and the build as a whole answers None. What was wrong with the other
    // is found only in the message to the host and in the status of that cube.
    EXPECT_THAT(build.model.host.textOf(MessageId::TooManyChildren), tellsWhere);
    EXPECT_EQ(CubeStatusOf(whole), CubeStatus::Failed);
    // Every row has a revenue of 1, so the total also shows that none of the 66,000 rows was lost
    // when the other cube failed.
    EXPECT_EQ(BuiltCube(path).cell("Revenue"), "66000");
}

TEST(Build, CountsLateRowsInTheYearToDate) {
    const BuildModel build;
    build.source("Sales", {"Date", "Revenue"}, "Date,Revenue\n20240105,1\n20240310,4\n");
    const Ref<Dimension> time =
        makeDates("Time", "Date", {DateFunction::Year, DateFunction::Month}, 20200101, 20301231);
    makeMeasure("Revenue", "Revenue");
    makeCube("Sales", build.cubePath());
    // Builds anew and reads one special category of Time. The BuiltCube is a temporary, closed
    // before the next build. EXPECT is used since ASSERT cannot stand in a function that returns a
    // value.
    const auto built = [&](const char* special) {
        EXPECT_EQ(ILActBuildCubes(), MessageId::None);
        return BuiltCube(build.cubePath()).cell("Revenue", {{"Time", special}});
    };
    EXPECT_EQ(built("YTD"), "5");
    // There is no February yet, so the month before March is January with its 1. Once February has
    // come, the same category gives its 2.
    EXPECT_EQ(built("Last Month"), "1");
    // February comes last, and March stays the current month. Then the user keeps it while April comes.
    build.write("Sales.csv", "Date,Revenue\n20240105,1\n20240310,4\n20240210,2\n");
    EXPECT_EQ(built("YTD"), "7");
    EXPECT_EQ(built("Last Month"), "2");
    DimensionSettings settings = dimensionSettings(time);
    // From here on the current month is no longer taken from the data. Otherwise the row of April
    // would move it on, and the year to date would be 1 + 2 + 4 + 8 = 15 instead of 7.
    settings.manualPeriods = true;
    ASSERT_EQ(DimensionOk(time, settings), MessageId::None);
    build.write("Sales.csv", "Date,Revenue\n20230201,16\n20240105,1\n20240310,4\n20240210,2\n20240401,8\n");
    EXPECT_EQ(built("YTD"), "7");
    // The year before is counted as well, up to the same month: 16 of February 2023 and 7 of this
    // year make 23. April's 8 is in neither.
    EXPECT_EQ(built("YTD Grouped"), "23");
}

TEST(Build, CountsDatesOutsideTheRangeOnEachDrillPath) {
    BuildModel build;
    build.source("Sales", {"Date", "Revenue"}, "Date,Revenue\n20220105,1\n20230210,2\n20240310,4\n");
    // The range covers 2023 alone, so the row of 2022 comes before it and that of 2024 after it.
    // Their values 1, 2 and 4 tell them apart in any sum.
    const Ref<Dimension> time =
        makeDates("Time", "Date", {DateFunction::Year, DateFunction::Month}, 20230101, 20231231);
    build.model.host.answer(MessageId::SourceValuesMayRepeat, {Answer::No});
    // A second path from the root down to the months that the first one has already. The level of
    // years put in before them belongs to this path only, and its years begin in April.
    const Ref<Category> fiscal = DrillCreate(0, time->root, level(time, "Month"));
    const Ref<Level> years = LevelCreateBeforeInDrill(0, fiscal);
    AssociationSetObjectReferenceName(AssociationCreate(0, years, AssociationType::Column, AssociationRole::Source),
                                      "Date");
    LevelSettings settings = levelSettings(years);
    settings.dateFunction = DateFunction::Year;
    ASSERT_EQ(LevelOk(years, settings), MessageId::None);
    ASSERT_EQ(DrillDateOk(fiscal, {.yearStart = 20230401}), MessageId::None);
    makeMeasure("Revenue", "Revenue");
    makeCube("Sales", build.cubePath());
    // The second run meets the categories that the first one made. It must find them again, and
    // the total must stay 7 instead of growing to 14.
    for (int run = 0; run < 2; ++run) {
        ASSERT_EQ(ILActBuildCubes(), MessageId::None);
        BuiltCube cube(build.cubePath());
        for (const Ref<Category> path : {RootPrimaryDrill(time->root), fiscal}) {
            // Hides the level of the same name. The cube is asked by code, so the category is
            // first looked up by its value below this path, which gives the code it has there.
            const auto years = [&](const char* value) {
                return cube.cell("Revenue", {{"Time", CategoryGetCode(ParentFindKeyKid(path, value)).c_str()}});
            };
            // These are texts put one after another, not a sum: "1", "2" and "4" give "124", so a
            // value in the wrong place shows even when the total is right.
            EXPECT_EQ(years("0") + years("2023") + years("99991232"), "124");
        }
        EXPECT_EQ(cube.cell("Revenue"), "7");
    }
}

TEST(Build, TellsOfDatesThatCannotBe) {
    const BuildModel build;
    // Two of the dates cannot be read: a word, and one with a month 15. The empty date of the
    // third row is not counted among them, so the message speaks of 2. Nor do bad dates stop the
    // build.
    build.source("Sales", {"Date", "Revenue"}, "Date,Revenue\nyesterday,1\n2024-15-03,2\n,4\n2024-03-15,8\n");
    makeDates("Dates", "Date", {DateFunction::Year, DateFunction::Month}, 20230101, 20241231);
    makeMeasure("Revenue", "Revenue");
    makeCube("Sales", build.cubePath());
    ASSERT_EQ(ILActBuildCubes(), MessageId::None);
    EXPECT_THAT(build.model.host.textOf(MessageId::InputConversionErrorsEnableLog), testing::HasSubstr("2 data input"));
}

// Columns are read by their place, so a file whose columns have moved since would give wrong figures.
TEST(Build, ReadsACubesOwnFilesWhileTheyFit) {
    const BuildModel build;
    const Ref<Query> query = build.source("Sales", {"Store", "Revenue", "Cost"}, "Store,Revenue,Cost\nBoston,10,1\n");
    makeDimension("Stores", {"Store"});
    makeMeasure("Revenue", "Revenue");
    const std::string other = build.write("other.csv", "Store,Revenue,Cost\nDallas,5,2\n");
    // The cube gets a file of its own for the query, so the 5 of Dallas is expected and not the 10
    // of the query's file.
    ASSERT_TRUE(CubySetSource(makeCube("Sales", build.cubePath()), query, other, "", false));
    ASSERT_EQ(ILActBuildCubes(), MessageId::None);
    EXPECT_EQ(BuiltCube(build.cubePath()).cell("Revenue"), "5");

    build.write("other.csv", "Store,Cost,Revenue\nDallas,2,5\n");
    // Read by place, Revenue would now be 2. The build has to refuse the file instead, and the
    // cube of the build before keeps its 5.
    EXPECT_EQ(ILActBuildCubes(), MessageId::DataSourceReadError);
    EXPECT_EQ(BuiltCube(build.cubePath()).cell("Revenue"), "5");
}

// Some thousand sales, and what a plain sum over them gives.
struct Sales {
    static constexpr unsigned Rows = 4000;
    Sales() {
        std::string text = "Year,Month,Line,Product,Store,Revenue\n";
        for (unsigned i = 0; i < Rows; ++i) {
            // The months rise with the rows from 0 to 23. 7919 has no factor in common with 40, so
            // 40 rows in a row name 40 different products. Row 100, for example, becomes
            // "2023,M0,L2,P20,S4,3".
            const unsigned month = i * 24 / Rows, product = i * 7919 % 40, store = i / 7 % 5, revenue = i % 97;
            const std::string place[] = {std::to_string(2023 + month / 12), "M" + std::to_string(month),
                                         "L" + std::to_string(product / 10), "P" + std::to_string(product),
                                         "S" + std::to_string(store)};
            for (const std::string& name : place) text += name + ",";
            text += std::to_string(revenue) + "\n";
            // Each row is added at 3 * 3 * 2 = 18 places, from its month, product and store up to
            // the whole cube. An empty name means that the dimension is left out. Places without
            // rows get no entry, so they are not asked for.
            for (const std::string& time : {place[0], place[1], std::string()})
                for (const std::string& what : {place[2], place[3], std::string()})
                    for (const std::string& where : {place[4], std::string()}) sums[{time, what, where}] += revenue;
        }
        build.source("Sales", {"Year", "Month", "Line", "Product", "Store", "Revenue"}, text);
        makeDimension("Times", {"Year", "Month"});
        makeDimension("Products", {"Line", "Product"});
        makeDimension("Stores", {"Store"});
        makeMeasure("Revenue", "Revenue");
        cube = makeCube("Sales", build.cubePath());
    }
    // All sums, after the rows came so often.
    void expectTimes(unsigned times) const {
        // Opened once for all places, as there are thousands of them. The pointers in at lead into
        // the keys of sums, which stay where they are during the loop.
        BuiltCube open(build.cubePath());
        for (const auto& [place, sum] : sums) {
            const auto& [time, what, where] = place;
            std::vector<std::pair<const char*, const char*>> at;
            if (!time.empty()) at.emplace_back("Times", time.c_str());
            if (!what.empty()) at.emplace_back("Products", what.c_str());
            if (!where.empty()) at.emplace_back("Stores", where.c_str());
            // The sums are compared as text. ASSERT leaves at the first wrong place, which keeps
            // one mistake from being told thousands of times.
            ASSERT_EQ(open.cell("Revenue", at), std::to_string(times * sum)) << time << what << where;
        }
    }

    // Declared first, so that the model is there before the cube is made in it and goes only after
    // the reference to the cube.
    BuildModel build;
    Ref<Cube> cube;
    std::map<std::tuple<std::string, std::string, std::string>, unsigned> sums;
};

TEST(Build, AnswersAlikeWithAndWithoutPartitions) {
    // With little memory the records go through files.
    for (const auto& [partitionSize, memory] :
         {std::pair{0, std::size_t{512} << 20}, {1000, 1 << 16}, {100, 1 << 16}}) {
        // The first round has 512 MiB for its records, the others 64 KiB.
        const Switched<std::size_t> little(recordMemory(), memory);
        const Sales sales;
        language::GetPrefStructPtr()->partitionSizeOverride = partitionSize;
        ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
        // Back to 0 before the second build, which then adds its rows to a cube that was divided
        // earlier without being told a size itself.
        language::GetPrefStructPtr()->partitionSizeOverride = 0;
        local::testing::expectSound(sales.build.cubePath());
        {
            // The block ends the connection before the next build changes the same file.
            const BuiltCube cube(sales.build.cubePath());
            QmdsCubeInfo info;
            ASSERT_EQ(qmdsGetInfo(cube.connection(), &info), 0);
            // Without an override there must be no more than one partition, with one there must be
            // several. Otherwise the rounds could agree without any cube having been divided.
            EXPECT_EQ(info.partitions > 1, partitionSize != 0) << info.partitions;
        }
        sales.expectTimes(1);
        // Further rows find their partitions, too.
        CubeSettings settings = cubeSettings(sales.cube);
        // The same file is read again and its rows are added to those in the cube, so that each
        // sum is expected twice.
        settings.incrementalUpdate = true;
        ASSERT_EQ(CubeOk(sales.cube, settings), MessageId::None);
        ASSERT_EQ(ILActBuildCubes(), MessageId::None);
        sales.expectTimes(2);
    }
}

TEST(Build, DividesCubesWhoseTotalsAreLargerThanAnyValue) {
    const BuildModel build;
    // Each value fits in a signed 32-bit integer, which ends at 2,147,483,647. The 4,000,000,000
    // of Notebooks does not, so a sum kept in that width would come out wrong.
    build.source("Sales", {"Line", "Product", "Revenue"},
                 "Line,Product,Revenue\nNotebooks,Lined,2000000000\nNotebooks,Sketchbook,2000000000\nPaper,Letter,1\n");
    makeDimension("Products", {"Line", "Product"});
    makeMeasure("Revenue", "Revenue");
    makeCube("Sales", build.cubePath());
    const Switched<int> small(language::GetPrefStructPtr()->partitionSizeOverride, 1);
    ASSERT_EQ(ILActBuildCubes(), MessageId::None);
    BuiltCube cube(build.cubePath());
    EXPECT_EQ(cube.cell("Revenue", {{"Products", "Notebooks"}}), "4000000000");
    // Ten digits, as many as cell() writes out exactly.
    EXPECT_EQ(cube.cell("Revenue"), "4000000001");
}

// Whichever level comes first, the next pass can only divide what that one has left.
TEST(Build, DividesByTheNumbersThatTheUserGave) {
    // Product gets the number 2, so Line with 1 stands before it in the first round and with 3
    // after it in the second.
    for (const int lines : {1, 3}) {
        const Sales sales;
        // Starts from no level and goes through those of all dimensions. The levels of Times and
        // Stores keep the numbers they have.
        for (Ref<Level> level; (level = ApplicationNextLevel(level));)
            if (const std::string name = LevelGetName(level); name == "Line" || name == "Product")
                edit(level).partition = static_cast<std::uint16_t>(name == "Line" ? lines : 2);
        const Switched<int> small(language::GetPrefStructPtr()->partitionSizeOverride, 100);
        ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
        local::testing::expectSound(sales.build.cubePath());
        sales.expectTimes(1);
    }
}

TEST(Build, SpreadsLargeCubesOverFiles) {
    const Sales sales;
    const Switched<int> small(language::GetPrefStructPtr()->multiFileCubeThreshold, 4'000'000);
    ASSERT_EQ(ILActBuildCubes(), MessageId::None);
    std::size_t files = 0;
    // The cube is sales.mdc, and its further files begin with the same name. The source file is
    // Sales.csv with a capital letter, so it is not counted.
    for (const auto& file : std::filesystem::directory_iterator(sales.build.model.file("")))
        files += file.path().filename().string().starts_with("sales");
    EXPECT_GE(files, 2u);
    sales.expectTimes(1);
}

// A record holds a value for each month from its date on; one of them is missing.
TEST(Build, FilesTheMonthsOfARecordOnTheirOwn) {
    const BuildModel build;
    const Ref<Query> query =
        build.source("Plan", {"Date", "Product", "Q1", "Q2", "Q3", "Q4"},
                     "Date,Product,Q1,Q2,Q3,Q4\n2023-01-01,Lined,1,2,4,8\n2024-01-01,Lined,16,,64,128\n");
    // The settings of the first column speak for the whole array, and the measure below names Q1
    // only. The other three columns are reached through it.
    const Ref<Column> first = QueryFindColumnByName(query, "Q1");
    ColumnSettings settings = columnSettings(first);
    // A step is a quarter here, counted from the date of the record. The third value of 2023 is
    // thus filed on 20230701.
    settings.timeArray = TimeArray::Quarter;
    settings.timeColumn = "Date";
    ASSERT_EQ(ColumnOk(first, settings), MessageId::None);
    makeDates("Dates", "Date", {DateFunction::Year, DateFunction::Quarter}, 20230101, 20241231);
    makeDimension("Products", {"Product"});
    makeMeasure("Plan", "Q1");
    makeCube("Plan", build.cubePath());
    ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
    BuiltCube cube(build.cubePath());
    // The values are powers of two, so a sum tells which ones went in. 2023 has 1 + 2 + 4 + 8 =
    // 15, and 2024 has 16 + 64 + 128 = 208 without its missing second quarter.
    EXPECT_EQ(cube.cell("Plan"), "223");
    EXPECT_EQ(cube.cell("Plan", {{"Dates", "2023"}}), "15");
    EXPECT_EQ(cube.cell("Plan", {{"Dates", "20230701"}}), "4");
    EXPECT_EQ(cube.cell("Plan", {{"Dates", "2024"}}), "208");
}

// They hang on an orphanage, and what the source tells of them stays theirs.
TEST(Build, CategoriesWithoutTheirParentsHaveTheirOwnValues) {
    const BuildModel build;
    build.source("Sales", {"Line", "Product", "Revenue"}, "Line,Product,Revenue\nNotebooks,Lined,10\n");
    // This source has no lines, and neither Pen nor Hat occurs in the other one, so nothing tells
    // where they belong. Their 100 and 30 must still reach the total.
    build.source("Plan", {"Product", "Target"}, "Product,Target\nPen,100\nHat,30\n");
    makeDimension("Products", {"Line", "Product"});
    makeMeasure("Revenue", "Revenue");
    makeMeasure("Target", "Target");
    makeCube("Sales", build.cubePath());
    ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
    BuiltCube cube(build.cubePath());
    EXPECT_EQ(cube.cell("Target", {{"Products", "Hat"}}), "30");
    EXPECT_EQ(cube.cell("Target"), "130");
}

TEST(Build, PeriodsFollowOneAnotherInWhateverOrderTheirRowsCome) {
    const BuildModel build;
    // The numbers are those of the months, so a result names the month it came from. The rows are
    // mixed, and May comes before January.
    build.source("Stock", {"Date", "Pieces"},
                 "Date,Pieces\n2024-05-01,5\n2023-11-01,11\nnever,99\n2024-12-01,12\n2023-02-01,2\n2024-01-01,1\n");
    makeDates("Dates", "Date", {DateFunction::Year, DateFunction::Month}, 20230101, 20241231);
    MeasureSettings settings;
    settings.timeRollup = TimeRollup::First;
    makeMeasure("First", "Pieces", settings);
    // The same settings serve again with just the rollup changed.
    settings.timeRollup = TimeRollup::Last;
    makeMeasure("Last", "Pieces", settings);
    makeCube("Stock", build.cubePath());
    ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
    BuiltCube cube(build.cubePath());
    // December 2024 is the last period, although its row is not the last one. The 99 without a
    // date must not pass for a later period.
    EXPECT_EQ(cube.cell("Last"), "12");
    EXPECT_EQ(cube.cell("First", {{"Dates", "2024"}}), "1");
    EXPECT_EQ(cube.cell("First", {{"Dates", "2023"}}), "2");
}

TEST(Build, WeighsAveragesByLargeAmounts) {
    const BuildModel build;
    build.source("Sales", {"Line", "Price", "Revenue"},
                 "Line,Price,Revenue\nNotebooks,80.25,50000000.5\nNotebooks,100.75,25000000.25\n");
    makeDimension("Products", {"Line"});
    MeasureSettings settings;
    settings.storage = MeasureStorage::Float64;
    settings.decimals = 2;
    makeMeasure("Revenue", "Revenue", settings);
    settings.rollup = Rollup::Average;
    // Price takes over the storage and the decimals from above, and is weighed by Revenue, which
    // was made before it.
    settings.weight = "Revenue";
    makeMeasure("Price", "Price", settings);
    makeCube("Sales", build.cubePath());
    ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
    // The numerator is 80.25 * 50000000.5 + 100.75 * 25000000.25, the divisor the sum of both
    // revenues, which gives about 87.083. A plain average would be 90.5.
    EXPECT_NEAR(std::stod(BuiltCube(build.cubePath()).cell("Price")), 6531250065.3125 / 75000000.75, 1e-3);
}

// Such a source has totals of its own, filed by category codes at any level.
TEST(Build, TakesTotalsFromSummarizedSources) {
    const BuildModel build;
    build.source("List", {"Line", "Product"}, "Line,Product\nNotebooks,Lined\nNotebooks,Sketchbook\n");
    const Ref<Query> totals =
        build.source("Totals", {"Code", "Revenue"}, "Code,Revenue\nNotebooks,100\nLined,60\nPaper,5\n");
    edit(totals).preSummarized = true;
    const Ref<Dimension> products = makeDimension("Products", {"Line", "Product"});
    // The column belongs to the dimension and not to one of its levels, so a code may name a line
    // as well as a product.
    AssociationSetObjectReferenceName(AssociationCreate(0, products, AssociationType::Column, AssociationRole::Source),
                                      "Code");
    MeasureSettings settings;
    settings.rollup = Rollup::External;
    makeMeasure("Revenue", "Revenue", settings);
    makeCube("Sales", build.cubePath());
    ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
    // Paper is in no row of the list, so its record has no category to go to and is dropped with a
    // message.
    EXPECT_TRUE(build.model.host.saw(MessageId::RecordsDiscarded));
    BuiltCube cube(build.cubePath());
    // Lined has 60 and Sketchbook nothing, so adding up the products would give 60. The 100 shows
    // that the source's own total was taken.
    EXPECT_EQ(cube.cell("Revenue", {{"Products", "Notebooks"}}), "100");
    EXPECT_EQ(cube.cell("Revenue", {{"Products", "Lined"}}), "60");
}

}  // namespace
}  // namespace engine
