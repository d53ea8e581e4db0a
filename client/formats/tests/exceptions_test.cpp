/*
 * Checks how exceptions and styles show in the cells, headings and row count of a small sales
 * report. Most tests set a rule through the editor, apply it to the whole report or to chosen
 * members, and read the outcome back through the looks. Font colours are read as one letter a
 * cell, so a whole row can be compared at once. The last two tests do without the fixture's
 * coloured styles and make an editor of their own.
 */
#include "client/formats/formateditor.h"
#include "client/formats/tests/looksfixture.h"

namespace formats {
namespace {

using Where = ExceptionRule::Where;

// Rows Drinks, Bread and All products, columns 2024, 2025 and All years: 6, 60, 66 in the first two rows.
class ExceptionsTest : public LooksTest {
  protected:
    // The editor works on the report and the list of formats, so it is made only after the base
    // has set up.
    void SetUp() override {
        LooksTest::SetUp();
        editor.emplace(report(), *formats);
        for (const auto& [name, color] : {std::pair{"Bad", red}, {"Good", green}})
            editor->setStyle(name, {.font = Font{.color = color}});
    }
    // The colours of a row's cells: r, g or a point.
    std::string colors(grid::Position row) {
        // One letter for each column now on the axis, so the text gets shorter when a column is
        // hidden. A style that sets only a pattern leaves a point.
        std::string colors;
        for (grid::Position column = 0; column < report().axis(AxisId::Columns).count(); ++column) {
            const Color color = look(row, column).font.color;
            colors += color == red ? 'r' : color == green ? 'g' : '.';
        }
        return colors;
    }
    static constexpr Color red = rgb(255, 0, 0), green = rgb(0, 128, 0);
    std::optional<FormatEditor> editor;
};

TEST_F(ExceptionsTest, ColoursWhatLiesInTheirRanges) {
    // Both limits belong to a range, and the first range that fits wins: 6 is Bad though Good
    // begins there too, 60 is still Good, and 66 lies in neither.
    editor->setException(
        {.name = "Size", .ranges = {{"Bad", false, -ExceptionRange::Open, 6}, {"Good", false, 6, 60}}});
    // Names of exceptions are told apart by case, while those of styles are not, as
    // findStyle("bad") shows below.
    EXPECT_FALSE(editor->applyException("size"));
    EXPECT_TRUE(editor->applyException("Size"));
    EXPECT_EQ(colors(0), "rg.");
    EXPECT_EQ(looks->explain(0, 0, value(0, 0)),
              "Exception Name:\t\tSize\nValue Range:\t\tMinimum, 6.000\nDisplay Style:\t\tBad\n\n");
    // For one measure only.
    change([](grid::Editor& edit) { return edit.choose(salescube::Costs); });
    EXPECT_EQ(colors(0), "...");
    change([](grid::Editor& edit) { return edit.choose(salescube::Sales); });
    // The style is taken from the list directly and not through the editor, so the looks must
    // forget what they hold. After that 6 falls to the next range that has it, Good.
    formats->removeStyle(formats->findStyle("bad"));
    looks->forget();
    EXPECT_EQ(colors(0), "gg.");
    editor->clearExceptions();
    EXPECT_EQ(colors(0), "...");
}

// The rule of a selected row goes before that of all columns, and keeps the row's own font.
TEST_F(ExceptionsTest, MeetFormatsInOneCell) {
    editor->toggleBold({member(AxisId::Rows, 1)});
    editor->setStyle("Filled", {.pattern = Pattern{.style = 4}});
    editor->setException({.name = "Columns", .where = Where::Columns, .ranges = {{"Bad"}}});
    // Bread's 60 and 66 lie in 10 to 100 and get the pattern without the red of the other rule, as
    // the two aren't merged. Its 6 lies outside, so the rule for columns still colours it.
    editor->setException({.name = "Row", .where = Where::Selection, .ranges = {{"Filled", false, 10, 100}}});
    editor->applyException("Columns");
    editor->applyException("Row", {member(AxisId::Rows, 1)});
    EXPECT_EQ(colors(0) + colors(1), "rrrr..");
    EXPECT_TRUE(look(1, 1).font.isBold());
    EXPECT_EQ(look(1, 1).pattern.style, 4);
    editor->removeException("Row");
    EXPECT_EQ(colors(1), "rrr");
    EXPECT_EQ(look(1, 1).pattern.style, 0);
}

// 2024 decides for all years, and for the headings of the rows.
TEST_F(ExceptionsTest, FollowTheirDriver) {
    // The driver is noted by its number in the pool and not by its place on the axis, so it can be
    // found when its column is hidden.
    const grid::PoolNumber driver = report().axis(AxisId::Columns).expression(member(AxisId::Columns, 0).member);
    editor->setException(
        {.name = "Driven", .where = Where::Rows, .ranges = {{"Good", false, 10, 20}}, .driver = driver});
    editor->applyException("Driven");
    // In 2024 the rows have 6, 6 and 12. Only 12 lies in 10 to 20, so the whole last row turns
    // green, though its other figures are 120 and 132.
    EXPECT_EQ(colors(0) + colors(2), "...ggg");
    EXPECT_EQ(looks->heading({AxisId::Rows, 2, 0}).font.color, green);
    EXPECT_NE(looks->heading({AxisId::Rows, 0, 0}).font.color, green);
    EXPECT_EQ(looks->explain({AxisId::Rows, 2, 0}),
              "Exception Name:\t\tDriven\nDriving Category:\t\t2024\nValue Range:\t\t10.000, 20.000\n"
              "Display Style:\t\tGood\n\n");
    editor->hide({member(AxisId::Columns, 0)});  // and still does
    EXPECT_EQ(colors(2), "gg");
}

// Also from members that come back later.
TEST_F(ExceptionsTest, GoWhenTheyAreCleared) {
    editor->setException({.name = "Mine", .where = Where::Selection, .ranges = {{"Bad"}}});
    editor->applyException("Mine", {member(AxisId::Rows, 0), member(AxisId::Rows, 1)});
    EXPECT_EQ(colors(0) + colors(1), "rrrrrr");
    // Drilling down leaves Tea, Ale and Drinks as rows, so Bread is away while the exceptions are
    // cleared. It must come back without its colour.
    change([](grid::Editor& edit) { return edit.drillDown({AxisId::Rows, 0, 0}); });
    editor->clearExceptions();
    change([](grid::Editor& edit) { return edit.drillUp({AxisId::Rows, 0, 0}); });
    EXPECT_EQ(colors(0) + colors(1), "......");
}

TEST_F(ExceptionsTest, HideRowsWhoseFiguresAllLieInARange) {
    change([](grid::Editor& edit) { return edit.drillDown({AxisId::Rows, 0, 0}); });  // Tea 2, 20; Ale 4, 40
    // Tea has 2, 20 and 22, all within 0 to 30, and goes. Ale stays, since one figure outside, its
    // 40, is enough.
    editor->setException({.name = "Small", .where = Where::Rows, .ranges = {{"Hidden style", false, 0, 30}}});
    editor->applyException("Small");
    EXPECT_EQ(text(report()), " 2024 2025 All years|Ale 4.00 40.00 44.00|Drinks 6.00 60.00 66.00|");
    editor->clearException("Small");
    EXPECT_EQ(report().axis(AxisId::Rows).count(), 3);
    editor->setException({.name = "One", .where = Where::Selection, .ranges = {{"Any", true, 0, 100}}});
    // Row 1 is Ale here, as the report is still drilled down. Its 4, 40 and 44 lie in 0 to 100,
    // and the range hides it by its true, without naming the hidden style. Drinks would fit as
    // well but isn't selected.
    editor->applyException("One", {member(AxisId::Rows, 1)});
    EXPECT_EQ(report().axis(AxisId::Rows).count(), 2);
}

TEST_F(LooksTest, FollowStylesAndForgetThem) {
    FormatEditor editor(report(), *formats);
    editor.setStyle("Loud", {.font = Font{.weight = Font::Bold}, .number = NumberFormat{NumberMask::Plain, 1}});
    EXPECT_TRUE(editor.applyStyle({member(AxisId::Rows, 0)}, "LOUD"));
    EXPECT_FALSE(editor.applyStyle({member(AxisId::Rows, 0)}, "Quiet"));
    EXPECT_TRUE(look(0, 1).font.isBold());
    EXPECT_EQ(formats->styleOf(editor.commonFormat({member(AxisId::Rows, 0)})), formats->findStyle("Loud"));
    EXPECT_EQ(cellText(0, 1), "60.0");
    // Setting a style again changes the cells that already have it; it isn't applied a second
    // time.
    editor.setStyle("Loud", {.font = Font{.italic = true}, .number = NumberFormat{NumberMask::Money, 0}});
    EXPECT_TRUE(look(0, 1).font.italic);
    EXPECT_EQ(cellText(0, 1), "$60");
    // Without the style the cell falls back to the plain font and to the two decimals of its
    // measure.
    editor.removeStyle(formats->findStyle("Loud"));
    EXPECT_EQ(look(0, 1).font, Font());
    EXPECT_EQ(cellText(0, 1), "60.00");
    editor.applyStyle({member(AxisId::Rows, 0)}, "Hidden Style");
    EXPECT_EQ(report().axis(AxisId::Rows).count(), 2);
    editor.unhideAll();
    EXPECT_EQ(report().axis(AxisId::Rows).count(), 3);
}

TEST_F(LooksTest, SwitchBackAndForth) {
    FormatEditor editor(report(), *formats);
    const std::vector rows{member(AxisId::Rows, 0), member(AxisId::Rows, 1)};
    editor.toggleBold(rows);
    editor.toggleItalic({rows[1]});
    editor.showAsMoney(rows);
    EXPECT_TRUE(look(0, 0).font.isBold() && look(1, 0).font.isBold() && look(1, 0).font.italic);
    EXPECT_EQ(cellText(0, 0), "$6.00");
    // Both rows are bold by now, so the same call takes it away from both.
    editor.toggleBold(rows);
    EXPECT_FALSE(look(0, 0).font.isBold() || look(1, 0).font.isBold());
    EXPECT_EQ(host.changes.back().undo, support::TextId::UndoFormat);
}

}  // namespace
}  // namespace formats
