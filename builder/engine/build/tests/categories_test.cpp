// What source rows do to the categories of a model.
#include <gmock/gmock.h>

#include "builder/engine/build/modelcheck.h"
#include "builder/engine/build/tests/buildmodel.h"
#include "builder/engine/sources/datasource.h"

namespace engine {
namespace {

using testing::HasSubstr;

// Fills the dimensions from their sources without building a cube, and compares the result as
// text. In it the children of a category stand in parentheses behind it, so "Paper(Letter)" is a
// line with one product.
class CategoryGeneration : public testing::Test {
  protected:
    // Lines with products that are unique, labelled by a column of names.
    void defineProducts() {
        const Ref<Dimension> dimension = makeDimension("Products", {"Line", "Product"});
        products = level(dimension, "Product");
        lines = level(dimension, "Line");
        ASSERT_EQ(LevelSetUnique(products, true), MessageId::None);
        // Where a source has no column Name, or an empty one, the products appear with their
        // codes.
        AssociationSetObjectReferenceName(
            AssociationCreate(0, products, AssociationType::Column, AssociationRole::Label), "Name");
    }
    // All that the dimension has after the rows of its sources.
    std::string populated(const char* dimension = "Products") {
        // A failure is returned as its text, so a test can compare either the tree or the message.
        // The dimension is looked up by name and shown along its primary path only.
        const Outcome error = ActPopulateAll();
        if (error != MessageId::None) return error.text();
        const Ref<Dimension> found = DimensionFindByName(dimension);
        return treeOf(RootPrimaryDrill(DimensionRoot(found)));
    }
    std::string said(MessageId message) const { return build.model.host.textOf(message); }

    BuildModel build;
    Ref<Level> lines, products;
};

TEST_F(CategoryGeneration, FindsUniqueCategoriesAnywhere) {
    // This source is read first and knows no lines, so its three products begin as orphans. The
    // list then takes Lined and Letter to their lines, and only New is left.
    build.source("Sales", {"Product"}, "Product\nLined\nLetter\nNew\n");
    build.source(
        "List", {"Line", "Product", "Name"},
        "Line,Product,Name\nNotebooks,Lined,Lined notebook\nNotebooks,Sketchbook,\nPaper,Letter,Letter paper\n");
    defineProducts();
    // What came first without its line moves there; what has none stays with the orphans.
    EXPECT_EQ(populated(), "Orphans of Products(New) Notebooks(Lined notebook Sketchbook) Paper(Letter paper)");
    // A second run finds the products where they now stand, although Sales still does not name
    // their lines.
    EXPECT_EQ(populated(), "Orphans of Products(New) Notebooks(Lined notebook Sketchbook) Paper(Letter paper)");
}

TEST_F(CategoryGeneration, TellsOfSourcesThatLeaveOutTheParents) {
    const Ref<Query> sales = build.source("Sales", {"Product"}, "Product\nLined\n");
    const Ref<Query> list =
        build.source("List", {"Line", "Product", "Name"}, "Line,Product,Name\nNotebooks,Lined,Lined notebook\n");
    defineProducts();
    EXPECT_EQ(LevelLeftOut(sales), MessageId::None);  // found wherever they stand
    ASSERT_EQ(LevelSetUnique(products, false), MessageId::None);
    // Once the same product may occur below several lines, a row without a line no longer tells
    // which one is meant. The list has both columns and stays in order.
    EXPECT_THAT(LevelLeftOut(sales).text(), HasSubstr("'Sales' are missing below level 'Line'"));
    EXPECT_EQ(LevelLeftOut(list), MessageId::None);
}

TEST_F(CategoryGeneration, GivesManualCategoriesTheirParentsOnOtherPaths) {
    build.source("List", {"Line", "Size", "Product"}, "Line,Size,Product\nNotebooks,Large,Lined\n");
    defineProducts();
    const Ref<Dimension> dimension = DimensionFindByName("Products");
    // A second path to the same products, with sizes in place of lines. A product then has a
    // parent on each path.
    const Ref<Category> sizes = DrillCreate(0, dimension->root, products);
    ASSERT_TRUE(sizes);
    const Ref<Level> size = LevelCreateBeforeInDrill(0, sizes, products);
    AssociationSetObjectReferenceName(AssociationCreate(0, size, AssociationType::Column, AssociationRole::Source),
                                      "Size");
    EXPECT_EQ(populated(), "Notebooks(Lined)");
    const Ref<Category> letter =
        CategoryCreate({.code = "Letter", .parent = category(dimension, "Notebooks"), .level = products});
    ASSERT_TRUE(letter);
    // Only its line was given when it was made by hand, so on the other path it hangs directly on
    // the drill until a row tells its size.
    EXPECT_EQ(CategoryMom(letter, sizes), sizes);
    build.write("List.csv", "Line,Size,Product\nNotebooks,Large,Lined\nNotebooks,Small,Letter\n");
    EXPECT_EQ(populated(), "Notebooks(Lined Letter)");
    // The new row moves Letter below Small and leaves it below Notebooks on the primary path.
    EXPECT_EQ(treeOf(sizes), "Large(Lined) Small(Letter)");
}

// Both paths lead to the city of a shop, which none of them tells.
TEST_F(CategoryGeneration, HasOneOrphanageWherePathsMeet) {
    build.source("Shops", {"City", "Shop"}, "City,Shop\nRome,A\n");
    build.source("Cities", {"Region", "Function", "City"}, "Region,Function,City\nSouth,Outlet,Rome\n");
    build.source("Sales", {"Shop"}, "Shop\nA\nB\n");
    const Ref<Dimension> places = makeDimension("Places", {"Region", "City", "Shop"});
    for (const char* name : {"City", "Shop"}) ASSERT_EQ(LevelSetUnique(level(places, name), true), MessageId::None);
    const Ref<Category> functions = DrillCreate(0, places->root, level(places, "City"));
    ASSERT_TRUE(functions) << session().error.text();
    const Ref<Level> function = LevelCreateBeforeInDrill(0, functions, level(places, "City"));
    AssociationSetObjectReferenceName(AssociationCreate(0, function, AssociationType::Column, AssociationRole::Source),
                                      "Function");
    // B needs a parent at two levels, so an orphanage for the city stands inside one for the
    // region. The trees of both paths show the same B in it. A is placed through Rome, whose
    // parents come from a source of their own.
    EXPECT_EQ(populated("Places"), "Orphans of Places(Orphans of Places(B)) South(Rome(A))");
    EXPECT_EQ(treeOf(functions), "Orphans of Places(Orphans of Places(B)) Outlet(Rome(A))");
    build.write("Shops.csv", "City,Shop\nRome,A\nRome,B\n");
    // As soon as the city of B is known, it moves there, and the empty orphanages are gone from
    // both paths.
    EXPECT_EQ(populated("Places"), "South(Rome(A B))");
    EXPECT_EQ(treeOf(functions), "Outlet(Rome(A B))");
}

TEST_F(CategoryGeneration, CountsUniqueValuesOnTwoPaths) {
    // The first row settles the place of Lined. The three that follow each try another line, and
    // the repeated Paper counts again, which makes 3 attempts.
    build.source("List", {"Line", "Product"}, "Line,Product\nNotebooks,Lined\nPaper,Lined\nPaper,Lined\nPens,Lined\n");
    defineProducts();
    EXPECT_THAT(populated(), HasSubstr("uniqueness violation"));
    EXPECT_THAT(said(MessageId::SourceValueInTwoPaths), HasSubstr("( Paper )"));
    EXPECT_THAT(said(MessageId::SourceValueInTwoPaths), HasSubstr("( Notebooks )"));
    EXPECT_THAT(said(MessageId::CategoriesInTwoPaths), HasSubstr("detected 3 attempts"));
}

TEST_F(CategoryGeneration, MovesWhereTheLevelSaysSo) {
    build.source("List", {"Line", "Product"}, "Line,Product\nNotebooks,Lined\nPaper,Letter\nPaper,Lined\n");
    defineProducts();
    edit(products).uniqueMove = true;
    // The third row takes Lined away from Notebooks instead of being an error. It comes after
    // Letter, which was there before, and Notebooks stays without children.
    EXPECT_EQ(populated(), "Notebooks Paper(Letter Lined)");
}

TEST_F(CategoryGeneration, LeavesLockedLevelsAlone) {
    build.source("List", {"Line", "Product"}, "Line,Product\nNotebooks,Lined\n");
    defineProducts();
    EXPECT_EQ(populated(), "Notebooks(Lined)");
    // Locked only after the first run, so Notebooks is there already. The products are not locked,
    // and Sketchbook can still be added below it.
    edit(lines).newCategoriesLocked = true;
    build.write("List.csv", "Line,Product\nPaper,Letter\nNotebooks,Sketchbook\nPens,Fountain\n");
    build.model.host.answer(MessageId::LevelLockedNoCategory, {Answer::No});
    EXPECT_EQ(populated(), "Notebooks(Lined Sketchbook)");
    EXPECT_THAT(said(MessageId::LevelLockedNoCategory), HasSubstr("'Paper' in level 'Line'"));
    // Paper and Pens are both refused, and their products with them, but after the answer No the
    // question is not put again.
    EXPECT_EQ(build.model.host.shown.size(), 1u);
}

TEST_F(CategoryGeneration, NamesBlanksAndKeepsTextsUpToDate) {
    build.source("List", {"Line", "Product", "Name"}, "Line,Product,Name\n,Lined,Old\nNotebooks,Sketchbook,Long\n");
    defineProducts();
    EXPECT_EQ(populated(), "( blank )(Old) Notebooks(Long)");
    build.write("List.csv", "Line,Product,Name\n,Lined,New\nNotebooks,Sketchbook,Short\nNotebooks,Sketchbook,Long\n");
    // Labels that are there stay as they are, whatever the rows say. The empty line has become a
    // category of its own and is found again.
    EXPECT_EQ(populated(), "( blank )(Old) Notebooks(Long)");
    edit(products).refreshLabels = true;
    // With two rows for Sketchbook the later one counts, so it ends as Long and not as Short.
    EXPECT_EQ(populated(), "( blank )(New) Notebooks(Long)");
}

TEST_F(CategoryGeneration, FilesDatesInPeriodsAndOutsideTheRange) {
    build.source("Days", {"Date"}, "Date\n2024-02-01\n2024-01-15\nyesterday\n1999-01-01\n2050-01-01\n2024-02-03\n");
    makeDates("Dates", "Date", {DateFunction::Year, DateFunction::Month}, 20230101, 20241231);
    // Periods are in order of time, though February came first. 1999 and 2050 lie outside the
    // range and the word is no date, so these three get categories of their own. There is no 2023,
    // as no row needs it.
    EXPECT_EQ(populated("Dates"), "Invalid Dates Early Dates 2024(2024/Jan 2024/Feb) Late Dates");
    // February is the latest month within the range. The row of 2050 does not move the current
    // period.
    EXPECT_EQ(CategoryGetCode(DimensionCurrentPeriod(DimensionFindByName("Dates"))), "202402");
}

TEST_F(CategoryGeneration, ReadsAsManyRowsAsATestWants) {
    const Ref<Query> query =
        build.source("List", {"Line", "Product"}, "Line,Product\nNotebooks,Lined\nPaper,Letter\nPens,Fountain\n");
    defineProducts();
    // Pens is in the third row and must not appear, whether or not the source is read with
    // multiProcess.
    SetTestBuildRecNumber(2);
    for (const bool multiProcess : {true, false}) {
        QuerySettings settings = querySettings(query);
        settings.multiProcess = multiProcess;
        ASSERT_EQ(QueryOk(query, settings), MessageId::None);
        EXPECT_EQ(populated(), "Notebooks(Lined) Paper(Letter)");
    }
    // The limit is not tied to a query or a model, so it has to be lifted for the tests that
    // follow.
    UnSetTestBuildRecNumber();
}

TEST_F(CategoryGeneration, StopsWhenTheUserWantsTo) {
    build.source("List", {"Line", "Product"}, "Line,Product\nNotebooks,Lined\n");
    defineProducts();
    build.model.host.abortAt(1);
    EXPECT_EQ(ILActPopulateAll(), MessageId::CategoryGenerationQuit);
    // The tree is asked for directly, since populated() would give only the text of the failure.
    // Nothing of the source may be left in it.
    EXPECT_EQ(treeOf(RootPrimaryDrill(DimensionRoot(DimensionFindByName("Products")))), "");
}

}  // namespace
}  // namespace engine
