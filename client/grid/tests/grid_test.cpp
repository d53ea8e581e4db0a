/*
 * Takes a filled report on the sales cube through drilling, refused edits and a round trip through
 * XML, and compares the results as plain text. Each edit runs while a Change is open: done()
 * completes it and the host is told, while a Change that ends its scope without done() takes the
 * edit back. The checks of text and host therefore come after the closing brace.
 */
#include "client/grid/tests/gridfixture.h"

namespace grid {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr char allProducts[] =
    " 2024 2025 All years|"
    "Drinks 6 60 66|"
    "Bread 6 60 66|"
    "All products 12 120 132|";

TEST_F(GridTest, ShowsACubeAndDrillsIntoIt) {
    Grid& grid = report();
    EXPECT_EQ(text(grid), allProducts);
    {
        Change change(grid, UndoText::DrillDown);
        ASSERT_EQ(grid.edit().drillDown({AxisId::Rows, 0, 0}), Outcome::Done);
        change.done();
    }
    // The rows are now the parts of Drinks with Drinks as their sum: for 2024, 2 + 4 = 6. Bread
    // and All products are out of view until the drill-up.
    EXPECT_EQ(text(grid), " 2024 2025 All years|Tea 2 20 22|Ale 4 40 44|Drinks 6 60 66|");
    EXPECT_THAT(host.hints, ElementsAre(30, 3, 16, 9, 10, 31, 4, 17, 21));
    EXPECT_THAT(host.changes, ElementsAre(UndoText::DrillDown));
    {
        Change change(grid, UndoText::DrillUp);
        ASSERT_EQ(grid.edit().drillUp({AxisId::Rows, 0, 0}), Outcome::Done);
        change.done();
    }
    EXPECT_EQ(text(grid), allProducts);
}

TEST_F(GridTest, ARefusedEditLeavesNoTrace) {
    Grid& grid = report();
    {
        Change change(grid, UndoText::DrillDown);
        EXPECT_EQ(grid.edit().drillDown({AxisId::Rows, 1, 0}), Outcome::Refused);  // bread has nothing below it
        EXPECT_EQ(grid.edit().drillDown({AxisId::Rows, 9, 0}), Outcome::NoMember);
    }
    EXPECT_THAT(host.hints, IsEmpty());
    EXPECT_THAT(host.changes, IsEmpty());
    // What was done is taken back when the change isn't completed.
    {
        Change change(grid, UndoText::DrillDown);
        ASSERT_EQ(grid.edit().drillDown({AxisId::Rows, 0, 0}), Outcome::Done);
    }
    EXPECT_EQ(text(grid), allProducts);
    EXPECT_THAT(host.changes, IsEmpty());
}

TEST_F(GridTest, IsReadAsItWasWritten) {
    Grid& grid = report();
    {
        Change change(grid, UndoText::DrillDown);
        ASSERT_EQ(grid.edit().drillDown({AxisId::Rows, 0, 0}), Outcome::Done);
        change.done();
    }
    pugi::xml_document file;
    pugi::xml_node report = file.append_child("QuellmarkReport");
    grid.write(report.append_child("ReportSpecification"));
    grid.writeNames(report.append_child("QMDSConnection"));

    // Another Grid on another Cube reads the report, so nothing but the XML carries it over. The
    // names have to be read before the specification.
    cube::Cube again(server, {.source = path});
    Grid read(again, host);
    read.readNames(report.child("QMDSConnection"));
    EXPECT_THAT(read.missing(), IsEmpty());
    read.read(report.child("ReportSpecification"));
    EXPECT_EQ(text(read), text(grid));
    EXPECT_EQ(stored(read), stored(grid));
}

}  // namespace
}  // namespace grid
