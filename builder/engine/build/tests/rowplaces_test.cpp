// Thousands of rows, which are looked up side by side, do to the model what each would do alone.
#include <gmock/gmock.h>

#include <map>
#include <random>

#include "builder/engine/build/tests/buildmodel.h"
#include "builder/engine/session/batchlog.h"
#include "platform/paths/paths.h"

namespace engine {
namespace {

// The search goes on one character after each hit, so matches that overlap count too: "aa" is
// found twice in "aaa".
std::size_t countOf(std::string_view text, std::string_view part) {
    std::size_t count = 0;
    for (std::size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++count;
    return count;
}

// Products come and go. Some lines are refused, with all that stands in their rows; some dates are none.
TEST(RowPlaces, FollowTheOrderOfTheSource) {
    // With the flag at its default of 0 each run has the same rows. Another seed gives others.
    std::mt19937 random(5 + GTEST_FLAG_GET(random_seed));
    BuildModel build;
    build.source("Sales", {"Line", "Product", "Date", "Revenue"}, "Line,Product,Date,Revenue\nL0,,,\nL1,,,\nL2,,,\n");
    const Ref<Dimension> lines = makeDimension("Lines", {"Line"}), products = makeDimension("Products", {"Product"});
    makeDates("Dates", "Date", {DateFunction::Year, DateFunction::Month}, 20230101, 20241231);
    ASSERT_TRUE(makeMeasure("Revenue", "Revenue"));
    makeCube("Sales", build.cubePath());
    ASSERT_EQ(ActPopulateAll(), MessageId::None);
    // L0, L1 and L2 are in the model by now. From here on "New" can't become a category of this
    // level, so its rows are refused.
    edit(level(lines, "Line")).newCategoriesLocked = true;
    build.model.host.answer(MessageId::LevelLockedNoCategory, {Answer::No});

    std::string rows = "Line,Product,Date,Revenue\n", expectedTree = "( blank )", firstOdd;
    std::map<std::string, int> totals;
    std::size_t refused = 0, odd = 0;
    // About 600 of the 6000 rows are refused, or about 3, depending on the seed.
    const bool refusesOften = random() % 2;
    for (int row = 1; row <= 6000; ++row) {
        const bool isRefused = random() % (refusesOften ? 10 : 2000) == 0, isOdd = random() % 700 == 0;
        // A window of eight products moves on by one every 50 rows: row 49 draws from P0 to P7,
        // row 50 from P1 to P8.
        const std::string product = "P" + std::to_string(row / 50 + static_cast<int>(random() % 8));
        const std::string date =
            isOdd ? "day " + std::to_string(random() % 3) : "2024-0" + std::to_string(row / 1000 + 1) + "-11";
        const int revenue = static_cast<int>(random() % 1000);
        rows += (isRefused ? "New" : "L" + std::to_string(random() % 3)) + "," + product + "," + date + "," +
                std::to_string(revenue) + "\n";
        refused += isRefused;
        // The row is in the source already, but neither its product nor its revenue may reach the
        // model, so nothing of it is expected.
        if (isRefused) continue;
        // The record number counts refused rows too, but not the heading. A row whose date is none
        // still adds its revenue to its product below.
        if (isOdd && odd++ == 0) firstOdd = "'" + date + "' in record " + std::to_string(row);
        if (!totals.contains(product)) expectedTree += " " + product;
        totals[product] += revenue;
    }
    build.write("Sales.csv", rows);
    const std::string log = build.model.file("build.log");
    SetBatchLogFilePtr(std::fopen(log.c_str(), "w"));
    SetBatchLogFileName(log);
    ASSERT_EQ(ILActBuildCubes(), MessageId::None);
    CloseBatchLogFile();

    EXPECT_EQ(treeOf(RootPrimaryDrill(products->root)), expectedTree);
    BuiltCube cube(build.cubePath());
    for (const auto& [product, total] : totals)
        EXPECT_EQ(cube.cell("Revenue", {{"Products", product.c_str()}}), std::to_string(total)) << product;
    const std::string told = *platform::readFile(log);
    EXPECT_EQ(countOf(told, "'New' in level 'Line'") + (refused > 0), refused);  // the first one was shown
    if (odd > 0) {
        EXPECT_THAT(told, testing::HasSubstr(std::to_string(odd) + " dates of column 'Date'"));
        EXPECT_THAT(told, testing::HasSubstr(firstOdd));
    }
}

}  // namespace
}  // namespace engine
