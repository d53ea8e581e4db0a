// Texts that change a model whose cubes are built, or tell to update them.
#include "builder/engine/build/tests/updates.h"
#include "builder/engine/text/textmodel.h"

namespace engine {
namespace {

// The model is saved as text, closed and read back between two builds. Whatever ties it to its
// built cube has to survive in that text, or the second build would start afresh.
TEST_F(Updates, AModelFromItsTextGoesOnWithItsCube) {
    MeasureSettings average;
    average.rollup = Rollup::Average;
    makeMeasure("Average", "Revenue", average);
    makeIncremental();
    ASSERT_EQ(made(), "");
    ASSERT_EQ(PromptForSavedQMDIL(build.model.file("sales.mdl")), MessageId::None);
    CloseModelIL();
    ASSERT_EQ(ModelFileOpenIL(build.model.file("sales.mdl")), MessageId::None);
    EXPECT_NE(session().application->incrementalState, 0u);  // the user is warned before the two part
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,30\n");
    ASSERT_EQ(made(), "");
    // The new file brings only 30, so the other 15 come from the first build. An average of 15 out
    // of 45 needs a count of three rows, so the earlier counts were kept too.
    EXPECT_EQ(cell(), "45");
    EXPECT_EQ(BuiltCube(build.cubePath()).cell("Average"), "15");
}

// Runs once with the cube named and once without a name. Each round builds from the first file
// again, so the second doesn't profit from the first.
TEST_F(Updates, AStatementUpdatesABuiltCubeAndKeepsItsRows) {
    for (const char* statement : {"updateDimvaults \"Sales\"", "updateDimvaults"}) {
        build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,10\nPaper,Letter,5\n");
        ASSERT_EQ(made(), "");
        build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,70\nNotebooks,Sketchbook,7\n");
        const Outcome error = ApplicationImportModelBuffer(statement);
        ASSERT_EQ(error, MessageId::None) << error.text();
        // The rows of the first file, 10 and 5. The second file would give 77, so its values
        // weren't taken, though its new category Sketchbook is found below.
        EXPECT_EQ(cell(), "15") << statement;
        BuiltCube open(build.cubePath());
        QmdsDimension products;
        QmdsCategory sketchbook;
        ASSERT_EQ(qmdsFindDimension(open.connection(), "Products", &products), 0);
        EXPECT_EQ(qmdsFindCategory(open.connection(), products.id, "Sketchbook", &sketchbook), 0) << statement;
    }
}

// The cases share one cube and build on each other, so their order matters: in the third, "Second"
// isn't taken over and "First" remains from the case before, while Sketchbook appears and stays.
TEST_F(Updates, AStatementTellsWhichPartsItUpdates) {
    ASSERT_EQ(made(), "");
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,70\nNotebooks,Sketchbook,7\n");
    const Ref<Category> notebooks = category(DimensionFindByName("Products"), "Notebooks");
    const struct {
        const char *switches, *label;
        bool hasSketchbook;
    } cases[] = {
        {"Objects False UserClasses False", "Notebooks", false},
        {"UserClasses False CurrencyConversion False", "First", false},
        {"Objects False DrillThrough False", "First", true},
        {"", "Third", true},
    };
    // A different label for each case, so the one found in the cube tells which update wrote it
    // last.
    const char* labels[] = {"Zeroth", "First", "Second", "Third"};
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        CategorySetLabel(notebooks, labels[i]);
        const Outcome error =
            ApplicationImportModelBuffer(std::string("updateDimvaults \"Sales\" ") + cases[i].switches);
        ASSERT_EQ(error, MessageId::None) << error.text();
        BuiltCube open(build.cubePath());
        // Empty at first, because the result of qmdsGetText isn't looked at: a failed read then
        // shows up as a wrong label.
        char label[256] = "";
        qmdsGetText(open.connection(), notebooks->id, static_cast<std::uint16_t>(qmds::TextKind::Label), label,
                    sizeof label);
        EXPECT_STREQ(label, cases[i].label) << cases[i].switches;
        QmdsDimension products;
        QmdsCategory sketchbook;
        ASSERT_EQ(qmdsFindDimension(open.connection(), "Products", &products), 0);
        EXPECT_EQ(qmdsFindCategory(open.connection(), products.id, "Sketchbook", &sketchbook) == 0,
                  cases[i].hasSketchbook)
            << cases[i].switches;
        EXPECT_EQ(open.cell("Revenue"), "15");
    }
}

}  // namespace
}  // namespace engine
