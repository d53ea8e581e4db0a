// A crosstab used with the pointer and with keys.
#include "client/page/crosstab/crosstab.h"
#include "client/page/tests/pagefixture.h"

namespace page {
namespace {

using grid::AxisId;
using testing::ElementsAre;
using testing::IsEmpty;

// Plays clicks, drags and keys on a crosstab and checks what is selected, what is current, what is
// shown and how many changes were made. Points are looked up through headings, cells and edges,
// not written down as pixels. The steps of a test build on each other: a selection or a count left
// by one is what the next starts from. Edits that don't come from a gesture go through
// grid::Change, and they count in `changes` too.
class GesturesTest : public PageTest {
  protected:
    grid::Place current(AxisId axis) { return report().current(axis); }
    // The end of a row or column, where it can be sized.
    Point edge(AxisId axis, grid::Position position, Cursor cursor) {
        // The edge of a level of headings is an Edge as well, so isLevelEdge has to be ruled out
        // to get the end of a row or column.
        return find([&](const Hit& hit) {
            return hit.what == Hit::What::Edge && hit.cursor == cursor && !hit.isLevelEdge && hit.place.axis == axis &&
                   hit.place.position == position;
        });
    }
    int widthOf(grid::Position column) { return page().hit(cell(0, column)).area.width(); }
};

TEST_F(GesturesTest, ClicksSelectCellsAndHeadings) {
    click(cell(0, 0));
    EXPECT_THAT(selected(AxisId::Rows), ElementsAre("Drinks"));
    EXPECT_THAT(selected(AxisId::Columns), ElementsAre("2024"));
    // Shift extends from the cell clicked before, on both axes at once.
    click(cell(1, 1), Qt::ShiftModifier);
    EXPECT_THAT(selected(AxisId::Rows), ElementsAre("Drinks", "Bread"));
    EXPECT_THAT(selected(AxisId::Columns), ElementsAre("2024", "2025"));

    click(heading(AxisId::Rows, "Bread"));
    EXPECT_THAT(selected(AxisId::Rows), ElementsAre("Bread"));
    EXPECT_THAT(selected(AxisId::Columns), IsEmpty());
    // Control adds a heading or takes it away again. What is selected keeps the order of the
    // clicks: Bread comes first here, though Drinks stands above it.
    click(heading(AxisId::Rows, "Drinks"), Qt::ControlModifier);
    EXPECT_THAT(selected(AxisId::Rows), ElementsAre("Bread", "Drinks"));
    click(heading(AxisId::Rows, "Bread"), Qt::ControlModifier);
    EXPECT_THAT(selected(AxisId::Rows), ElementsAre("Drinks"));

    // The click on Bread had cleared the columns, so this drag starts on a heading that isn't
    // selected and selects up to where it ends. The next one starts on a selected heading and
    // carries both years.
    drag(heading(AxisId::Columns, "2024"), heading(AxisId::Columns, "2025"));
    EXPECT_THAT(selected(AxisId::Columns), ElementsAre("2024", "2025"));
    EXPECT_THAT(drags, IsEmpty());
    drag(heading(AxisId::Columns, "2024"), cell(1, 1));  // what is selected leaves as a drag
    ASSERT_EQ(drags.size(), 1);
    EXPECT_EQ(report().unpack(drags[0]).categories, (Ids{salescube::Year2024, salescube::Year2025}));

    // The last pixel at the lower right lies beyond the table; a click there clears the selection
    // and the current place. Nothing so far has changed the report.
    click({size.width - 1, size.height - 1});
    EXPECT_THAT(selected(AxisId::Columns), IsEmpty());
    EXPECT_EQ(current(AxisId::Rows).position, grid::NoPosition);
    EXPECT_EQ(changes, 0);
}

TEST_F(GesturesTest, ADoubleClickDrillsDownAndBackUp) {
    doubleClick(heading(AxisId::Rows, "Drinks"));
    EXPECT_EQ(text(), " 2024 2025 All years|Tea 2 20 22|Ale 4 40 44|Drinks 6 60 66|");
    // Tea is shown below Drinks, so a double click on it leads back up. Before that, Tea 2 and Ale
    // 4 add up to Drinks 6.
    doubleClick(heading(AxisId::Rows, "Tea"));
    EXPECT_EQ(text(), " 2024 2025 All years|Drinks 6 60 66|Bread 6 60 66|All products 12 120 132|");
    EXPECT_EQ(changes, 2);
}

TEST_F(GesturesTest, EdgesSizeAllThatIsSelectedInOneStep) {
    const int usual = widthOf(0);
    const std::string before = stored();
    const Point end = edge(AxisId::Columns, 1, Cursor::ColumnWidth);
    // No column is selected yet, so the drag sizes column 1 alone.
    drag(end, {end.x + 30, end.y});
    EXPECT_EQ(widthOf(0), usual);
    EXPECT_EQ(widthOf(1), usual + 30);
    EXPECT_EQ(changes, 1);

    drag(heading(AxisId::Columns, "2024"), heading(AxisId::Columns, "2025"));
    const Point first = edge(AxisId::Columns, 0, Cursor::ColumnWidth);
    drag(first, {first.x - 200, first.y});  // never less than a pixel
    EXPECT_EQ(changes, 2);
    // Both selected columns get the extent 1, though the edge of the first alone was dragged, and
    // it counts as one change.
    EXPECT_EQ(report().axis(AxisId::Columns).special({0, 1}).size(), 2);
    EXPECT_EQ(report().axis(AxisId::Columns).special({0, 1})[1].extent, 1);

    doubleClick(edge(AxisId::Columns, 0, Cursor::ColumnWidth));  // to its contents
    EXPECT_EQ(changes, 3);
    EXPECT_GT(widthOf(0), 4 * 6);

    // What is given up leaves no trace.
    const std::string now = stored();
    const Point row = edge(AxisId::Rows, 0, Cursor::RowHeight);
    const int height = page().hit(cell(0, 1)).area.height();
    // No Release follows: Escape has to end the gesture while the button is still held, and what
    // was seen meanwhile must not have reached the stored report.
    page().pointer(Pointer::Act::Press, row);
    page().pointer(Pointer::Act::Move, {row.x, row.y + 40});
    EXPECT_EQ(page().hit(cell(0, 1)).area.height(), height + 40);  // the edge follows the pointer
    press(Qt::Key_Escape);
    EXPECT_EQ(page().hit(cell(0, 1)).area.height(), height);
    EXPECT_EQ(stored(), now);
    EXPECT_EQ(changes, 3);
}

// Keys reach the report while the button is held.
TEST_F(GesturesTest, ADragEndsWithWhatItHeld) {
    // An edit made behind the gesture's back. A failed ASSERT leaves just this lambda, before
    // done() is reached.
    const auto change = [this](auto&& edit) {
        grid::Change change(report());
        ASSERT_EQ(edit(report().edit()), grid::Outcome::Done);
        change.done();
    };
    change([](grid::Editor& edit) {
        return edit.insert({AxisId::Rows, 0, 0}, Ids{salescube::AllMeasures}, grid::Insert::OutsideAll);
    });
    const Point level = find([](const Hit& hit) {
        return hit.isLevelEdge && hit.place == grid::Place{AxisId::Rows, grid::NoPosition, 1};
    });
    page().pointer(Pointer::Act::Press, level);
    page().pointer(Pointer::Act::Move, {level.x + 30, level.y});
    // Takes away the very level whose edge is being dragged. The Release must then do nothing: the
    // 2 changes are the insertion and this removal.
    change([](grid::Editor& edit) { return edit.removeLevel(AxisId::Rows, 1); });
    settle();
    page().pointer(Pointer::Act::Release, level);
    EXPECT_EQ(changes, 2);

    click(heading(AxisId::Columns, "2024"));
    page().pointer(Pointer::Act::Press, heading(AxisId::Columns, "2024"));
    // A press on a selected heading followed by a move would start a drag; with the selection
    // cleared in between there is nothing left to carry.
    page().selection().clear();
    page().pointer(Pointer::Act::Move, cell(1, 1));
    EXPECT_THAT(drags, IsEmpty());
}

TEST_F(GesturesTest, ATipTellsWhatIsGathered) {
    grid::Change change(report());
    grid::Settings settings = report().settings();
    settings.shares = grid::Directions::Columns;  // 2025 has more than 80 % of all sales
    report().set(settings);
    change.done();
    // Of the 132 for all products 120 belong to 2025, about 91 %, so 2024 is rolled up and the
    // first column's heading is the gathered one.
    const Point at = find([&](const Hit& hit) {
        return hit.what == Hit::What::Heading && hit.place == grid::Place{AxisId::Columns, 0, 0};
    });
    EXPECT_THAT(page().tip(at), testing::EndsWith("Rolled up categories:\n2024"));
}

TEST_F(GesturesTest, ASliderLeadsToOneOfManyLayers) {
    // The cast to a reference throws if the active frame isn't a crosstab, so the test fails there
    // and not later. Indented is set while the report isn't yet in Reporter mode, since the switch
    // is what has to turn it into Outline.
    auto& crosstab = dynamic_cast<Crosstab&>(*page().active());
    CrosstabSettings indented;
    indented.layout = CrosstabLayout::Indented;
    crosstab.set(indented);
    {
        grid::Change change(report());
        ASSERT_EQ(report().edit().setMode(grid::Mode::Reporter), grid::Outcome::Done);
        // Twelve layers, positions 0 to 11. Only the last holds Costs, so the text differs from
        // the first there.
        Ids layers(11, salescube::Sales);
        layers.push_back(salescube::Costs);
        ASSERT_EQ(report().edit().insert({AxisId::Layers, -1, 0}, layers, grid::Insert::After), grid::Outcome::Done);
        change.done();
    }
    EXPECT_EQ(crosstab.settings().layout, CrosstabLayout::Outline) << "the other one is for Explorer reports";
    const std::string first = text();
    // Setting up made a change of its own; from here on just the two drags count.
    changes = 0;
    const Point arrow = find([](const Hit& hit) { return hit.what == Hit::What::Content && hit.area.width() == 24; });
    const Point track{arrow.x - 120, arrow.y};
    // Both drags end at the border of the window, beyond the slider, and so lead to its last and
    // its first layer.
    drag(track, {size.width, track.y});
    EXPECT_EQ(current(AxisId::Layers).position, 11);
    EXPECT_NE(text(), first);
    drag({track.x + 2, track.y}, {0, track.y});
    EXPECT_EQ(text(), first);
    EXPECT_EQ(changes, 2);
}

TEST_F(GesturesTest, EndShowsTheEndAlsoWhenItIsCurrent) {
    // So narrow that the columns don't all fit; otherwise there would be nothing to scroll.
    size.width = 200;
    // The first End makes the last column current. The second finds it current already, but
    // scrolled out of sight, and must still bring it back.
    for (const bool isCurrent : {false, true}) {
        page().scrollTo(Direction::Across, 0);
        settle();
        EXPECT_EQ(page().scrolling(Direction::Across).place, 0);
        press(Qt::Key_End);
        EXPECT_GT(page().scrolling(Direction::Across).place, 0) << isCurrent;
    }
}

TEST_F(GesturesTest, KeysReachEveryCellAndHeading) {
    {
        grid::Change change(report());
        const Ids measures{salescube::AllMeasures};
        ASSERT_EQ(report().edit().insert({AxisId::Rows, 0, 0}, measures, grid::Insert::OutsideAll),
                  grid::Outcome::Done);
        change.done();
    }
    settle();
    click(cell(0, 0));
    // Each step starts where the one before ended, so their order matters. Level 0 is the
    // innermost. Column -1 means that a row's heading is current, row -1 a column's. The measures
    // make two groups of three rows, so Down from the outer heading at row 1 goes to row 3.
    struct {
        int key;
        grid::Place row, column;
    } const steps[] = {
        {Qt::Key_Right, {AxisId::Rows, 0, 0}, {AxisId::Columns, 1, 0}},
        {Qt::Key_End, {AxisId::Rows, 0, 0}, {AxisId::Columns, 2, 0}},
        {Qt::Key_Right, {AxisId::Rows, 0, 0}, {AxisId::Columns, 2, 0}},
        {Qt::Key_Home, {AxisId::Rows, 0, 0}, {AxisId::Columns, 0, 0}},
        {Qt::Key_Down, {AxisId::Rows, 1, 0}, {AxisId::Columns, 0, 0}},
        {Qt::Key_Left, {AxisId::Rows, 1, 0}, {AxisId::Columns, -1, 0}},  // the heading of the row
        {Qt::Key_Left, {AxisId::Rows, 1, 1}, {AxisId::Columns, -1, 0}},  // the one round it
        {Qt::Key_Left, {AxisId::Rows, 1, 1}, {AxisId::Columns, -1, 0}},
        {Qt::Key_Down, {AxisId::Rows, 3, 1}, {AxisId::Columns, -1, 0}},  // the next group
        {Qt::Key_Right, {AxisId::Rows, 3, 0}, {AxisId::Columns, -1, 0}},
        {Qt::Key_Right, {AxisId::Rows, 3, 0}, {AxisId::Columns, 0, 0}},
        {Qt::Key_PageUp, {AxisId::Rows, 0, 0}, {AxisId::Columns, 0, 0}},
        {Qt::Key_Up, {AxisId::Rows, -1, 0}, {AxisId::Columns, 0, 0}},
        {Qt::Key_Right, {AxisId::Rows, -1, 0}, {AxisId::Columns, 1, 0}},
    };
    for (const auto& step : steps) {
        press(step.key);
        EXPECT_EQ(current(AxisId::Rows), step.row) << step.key;
        EXPECT_EQ(current(AxisId::Columns), step.column) << step.key;
    }
    // The walk ended on the heading of 2025; Space selects it, and Shift with Left takes in 2024.
    press(Qt::Key_Space);
    press(Qt::Key_Left, Qt::ShiftModifier);
    EXPECT_THAT(selected(AxisId::Columns), ElementsAre("2024", "2025"));
    page().key({.key = Qt::Key_N, .text = "N"});  // typed on a heading, it begins a new label
    // Has to stop the test here, as the next line calls it; that call stands for the user
    // finishing the label.
    ASSERT_TRUE(rename);
    rename("New");
    settle();
    EXPECT_EQ(selected(AxisId::Columns).front(), "New");
    press(Qt::Key_Home, Qt::ControlModifier);
    press(Qt::Key_Return);
    // The insertion of the measures, the new label and what Return did; moving and selecting add
    // nothing.
    EXPECT_EQ(changes, 3);
}

}  // namespace
}  // namespace page
