/*
 * Runs whole builds on a small shop and reads the totals back from the cube file, where they must
 * equal sums known from the rows of the source. Other tests stop a run through the host's
 * progress, take the source file away or limit the rows, then check what is left in the model, in
 * its undo steps and in the next build. Each test makes its own shop, so it may rewrite or remove
 * the files there.
 */
#include "builder/modelaccess/runs.h"

#include "builder/modelaccess/tests/shop.h"
#include "platform/sql/tests/databases.h"

namespace modelaccess {
namespace {

TEST(Runs, MakeACubeFromATextFile) {
    Sales shop;
    EXPECT_EQ(names(shop.model.sources().find("Sales").columns()),
              (std::vector<std::string>{"Line", "Product", "Store", "Revenue"}));
    EXPECT_EQ(buildCubes(shop.model).incompleteCubes, 0u);
    EXPECT_EQ(total(shop.file("Sales.mdc"), "Revenue"), "42");
    // Leaves 5 of the 42 for the rest.
    EXPECT_EQ(total(shop.file("Sales.mdc"), "Revenue", "Products", "Notebooks"), "37");
    EXPECT_FALSE(shop.host.progressed.empty());
    // After a build, listeners are told to read everything anew instead of getting single objects.
    EXPECT_TRUE(shop.host.changes.back().everything);
}

TEST(Runs, PutCalculatedSpecialsIntoCubes) {
    Sales shop;
    // The expression below names two categories, which exist only once they have been generated.
    generateCategories(shop.model);
    Edit<LwCategory> edit = shop.model.dimensions().find("Products").newSpecial();
    edit->code = "Lead of notebooks";
    edit->expression = R"("Notebooks" - "Paper")";
    edit.update();
    buildCubes(shop.model);
    // Notebooks have 37 and paper 5, so the difference is 32.
    EXPECT_EQ(total(shop.file("Sales.mdc"), "Revenue", "Products", "Lead of notebooks"), "32");
}

TEST(Runs, ATrialLeavesTheNextBuildWhole) {
    Sales shop;
    // Only two rows are read, and they hold 30 of the 42.
    buildCubes(shop.model, {.rows = 2});
    EXPECT_EQ(total(shop.file("Sales.mdc"), "Revenue"), "30");
    EXPECT_EQ(lastTrialRows(), 2u);
    buildCubes(shop.model);
    // The full total shows that neither the limit nor the amounts of the trial have stayed behind.
    EXPECT_EQ(total(shop.file("Sales.mdc"), "Revenue"), "42");
}

TEST(Runs, AStopKeepsOrTakesBackTheChanges) {
    for (const Proceed stop : {Proceed::StopAndKeep, Proceed::StopAndUndo}) {
        Sales shop;
        constexpr int Rows = 20'000;  // enough to be asked again while they are read
        std::string text = "Line,Product,Store,Revenue\n";
        for (int i = 0; i < Rows; ++i) text += "Notebooks,P" + std::to_string(i) + ",Boston,1\n";
        shop.write("Sales.csv", text);
        const LwDimension products = shop.model.dimensions().find("Products");
        const std::size_t before = products.categoryCount();
        // Stops only once the run has added categories; before that, keeping and undoing would
        // look alike.
        shop.host.stopWhen([&](const Progress&) { return products.categoryCount() > before; }, stop);
        const LwError stopped = failureOf([&] { buildCubes(shop.model); });
        // It depends on the moment whether rows are being read.
        EXPECT_TRUE(stopped.isCancelled() || stopped.number == MessageId::CategoryGenerationQuit) << stopped.text;
        EXPECT_EQ(products.categoryCount() > before, stop == Proceed::StopAndKeep);
        // Without a condition the host lets the next run go through.
        shop.host.stopWhen({}, Proceed::GoOn);
        buildCubes(shop.model);
        // Each row has a revenue of 1, so the total is the number of rows. It must be the same
        // after either stop: categories that were kept are found again and amounts aren't counted
        // twice.
        EXPECT_EQ(total(shop.file("Sales.mdc"), "Revenue"), std::to_string(Rows));
    }
}

TEST(Runs, TellWhatFailedAndLeaveTheModel) {
    Sales shop;
    buildCubes(shop.model);
    // Taken after a build, so that the model already has categories which a failed run could
    // damage.
    const std::string before = shop.text();
    std::filesystem::remove(shop.file("Sales.csv"));
    const LwError error = failureOf([&] { generateCategories(shop.model); });
    EXPECT_THAT(error.text, testing::HasSubstr("Sales.csv")) << static_cast<int>(error.number);
    EXPECT_EQ(shop.text(), before);
    const Savepoint savepoint(shop.model);
    // No build may start while a savepoint is open. The file is still missing too, but the error
    // is about the operation.
    EXPECT_EQ(failureOf([&] { buildCubes(shop.model); }).number, MessageId::OperationNotAllowed);
}

TEST(Runs, TellWhichValuesWereLeftOut) {
    Sales shop;
    shop.write("Sales.csv", "Line,Product,Store,Revenue\nNotebooks,Lined,Boston,10\nNotebooks,Lined,Boston,n/a\n");
    buildCubes(shop.model);
    // The message comes in two forms, and either will do here.
    const Message* told = shop.host.find(MessageId::InputConversionErrorsEnableLog);
    if (!told) told = shop.host.find(MessageId::InputConversionErrors);
    ASSERT_TRUE(told);
    // Records count without the heading: the third line of the file is record 2.
    EXPECT_THAT(told->details, testing::ElementsAre(testing::HasSubstr("The first one is 'n/a' in record 2.")));
}

TEST(Runs, ThatFailAreNoStepsForUndo) {
    // Fails once before any row can be read and once after categories have been added.
    for (const bool early : {true, false}) {
        Sales shop;
        generateCategories(shop.model);
        // The step that undo must find later.
        changeInOneStep(shop.model, [&] {
            Edit<LwMeasure> revenue(shop.model.measures().find("Revenue"));
            revenue->name = "Turnover";
            revenue.update();
        });
        const LwDimension products = shop.model.dimensions().find("Products");
        const std::size_t before = products.categoryCount();
        if (early) {
            std::filesystem::remove(shop.file("Sales.csv"));
        } else {
            std::string text = "Line,Product,Store,Revenue\n";
            for (int i = 0; i < 20'000; ++i) text += "Notebooks,P" + std::to_string(i) + ",Boston,1\n";
            shop.write("Sales.csv", text);
            shop.host.stopWhen([&](const Progress&) { return products.categoryCount() > before; },
                               Proceed::StopAndUndo);
        }
        // Which error comes doesn't matter here, only what it leaves behind.
        failureOf([&] { buildCubes(shop.model); });
        EXPECT_EQ(products.categoryCount(), before);
        EXPECT_TRUE(shop.model.measures().find("Turnover"));
        // Has to take back the renaming. If the failed build had become a step, this would take
        // back that one, and the measure would still be called Turnover.
        shop.model.backOut();
        EXPECT_TRUE(shop.model.measures().find("Revenue")) << early;
        EXPECT_EQ(products.categoryCount(), before);
    }
}

// Text models have no line ends in names, databases do.
TEST(Runs, FindCategoriesAgainAfterTheModelWasText) {
    Shop shop;
    // The value holds a real line feed between its two words.
    const std::string database = platform::sql::sqliteFile(
        shop.file("shop.db"), "create table t (Product text, Price int); insert into t values ('Lined\nlarge', 5)");
    shop.source("Sales",
                "MIRVANE QUERY\nSTRUCTURE,1,3\nDATABASE,1\nShop=x;y;ODBC;" + database +
                    "\nBEGIN SQL\nselect Product, Price from t\nEND SQL\n",
                SourceType::DataSource);
    shop.dimension("Products", {"Product"});
    generateCategories(shop.model);
    const std::string file = shop.file("again.mdl");
    shop.model.save(file);
    const LwModel again = shop.application.openModel(file);
    // The database still gives the line feed while the model now has a blank. Both must be taken
    // for the same category, or there would be two of them.
    generateCategories(again);
    EXPECT_THAT(names(again.dimensions().find("Products").levels()[0].categories()),
                testing::ElementsAre("Lined large"));
}

}  // namespace
}  // namespace modelaccess
