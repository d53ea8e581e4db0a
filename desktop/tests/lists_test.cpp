// Trees, lists and grids.
#include <map>
#include <random>

#include <gtest/gtest.h>
#include <QApplication>
#include <QClipboard>
#include <QHeaderView>
#include <QHelpEvent>
#include <QLineEdit>
#include <QMimeData>
#include <QScrollBar>
#include <QToolTip>
#include <QtTest/QTest>

#include "desktop/icons/icon.h"
#include "desktop/lists/checklist.h"
#include "desktop/lists/datagrid.h"
#include "desktop/lists/tree.h"
#include "desktop/testing/testing.h"
#include "desktop/text.h"

namespace desktop {
namespace {

// A source held in two maps, which the tests change directly before they call refresh().
// children() adds an empty list for an id it doesn't know, so below can gain entries just by being
// asked; hasChildren() and look() test with contains() first and add nothing.
struct Rows : RowSource {
    std::vector<RowId> children(RowId parent) override { return below[parent]; }
    bool hasChildren(RowId row) override { return below.contains(row) && !below[row].empty(); }
    Look look(RowId row, int) override {
        // A row without a name shows its id after a blank, as in "row 17". The test of random
        // changes reads the id back from that text.
        return {.text = names.contains(row) ? names[row] : "row " + std::to_string(row)};
    }
    bool canEdit(RowId row, int) override { return row != 2; }
    bool edit(RowId row, int, const std::string& text) override {
        if (text.empty()) return false;
        names[row] = text;
        return true;
    }
    std::unique_ptr<QMimeData> drag(std::span<const RowId> rows) override {
        auto data = std::make_unique<QMimeData>();
        // Only the first of the dragged rows travels, as its id in plain text, and drop() turns it
        // back into a number. The span must not be empty.
        data->setText(QString::number(rows.front()));
        return data;
    }
    bool accepts(const QMimeData& data, const DropPlace& place) override {
        return data.hasText() && place.where != DropPlace::On;
    }
    void drop(const QMimeData& data, const DropPlace& place) override {
        dropped = std::pair(data.text().toULongLong(), place);
    }
    // Stays empty until something is dropped, so a test can clear it and see afterwards whether
    // drop() was called.
    std::optional<std::pair<RowId, DropPlace>> dropped;
    std::map<RowId, std::vector<RowId>> below;
    std::map<RowId, std::string> names;
};

// What is open and selected, as ids.
struct State {
    std::vector<RowId> open, selected;
    bool operator==(const State&) const = default;
};
State stateOf(const Tree& tree, const Rows& rows) {
    State state;
    // The map is walked in the order of its ids, so open comes out sorted without further work.
    // Root is left out, as it is no row that could be opened.
    for (const auto& [row, below] : rows.below)
        if (row != Root && tree.isOpen(row)) state.open.push_back(row);
    state.selected = tree.selected();
    // Sorted because shuffled rows may be told in another order, and only the set of selected rows
    // is to be compared.
    std::ranges::sort(state.selected);
    return state;
}

// Rows that come, go and move leave all others as they were.
TEST(Trees, KeepOpenAndSelectedRowsThroughRandomChanges) {
    // A fixed seed gives the same changes on every run with the same library, so the round named
    // in a failure can be found again.
    std::mt19937 random(7);
    // Gives a number from 0 to size - 1. A size of 0 would wrap round to a huge range, so callers
    // pass at least 1. As a condition, pick(2) is true half the time and !pick(5) once in five.
    const auto pick = [&](std::size_t size) { return std::uniform_int_distribution<std::size_t>(0, size - 1)(random); };
    Rows rows;
    // The highest id given out so far. Ids are not used again, so a new row can't be taken for one
    // that was removed.
    RowId last = 0;
    for (int i = 0; i < 8; ++i) {
        rows.below[Root].push_back(++last);
        // The parent's id is kept before last moves on. The first top row is 1 with 2 to 9 below
        // it, the second is 10 with 11 to 18, and so on up to 72.
        for (int j = 0, parent = static_cast<int>(last); j < 8; ++j) rows.below[parent].push_back(++last);
    }
    Tree tree(rows);
    tree.setSeveral(true);
    test::open(tree, 300, 200);
    for (int round = 0; round < 300; ++round) {
        std::vector<RowId> chosen;
        for (const RowId top : rows.below[Root]) {
            tree.setOpen(top, pick(2));
            // Asking for below[top] may add an entry for a top row that came in an earlier round.
            // That is harmless to the outer loop, because a std::map leaves its other elements
            // where they are.
            for (const RowId row : rows.below[top])
                if (tree.isOpen(top) && !pick(5)) chosen.push_back(row);
        }
        tree.select(chosen);
        // Taken from the tree before the source changes. From here on, only the removal of a
        // selected row may alter what is expected.
        State expected = stateOf(tree, rows);

        for (auto& [parent, below] : rows.below) {
            if (!pick(3)) std::ranges::shuffle(below, random);
            // Top rows are not removed, and a list keeps at least one row, so an open branch has
            // no reason to close and expected.open needs no correction.
            if (!pick(2) && parent != Root && below.size() > 1) {
                // A copy, not a reference into the list: erasing shifts the elements, and the id
                // is needed once more for the expected selection.
                const RowId gone = below[pick(below.size())];
                std::erase(below, gone);
                std::erase(expected.selected, gone);
            }
            // Adds up to three rows, but none to a list that has twelve. The place is picked from
            // size + 1 possibilities, so a row can also come at the very end, and an empty list
            // can get its first.
            for (std::size_t i = pick(4); i > 0 && below.size() < 12; --i)
                below.insert(below.begin() + static_cast<std::ptrdiff_t>(pick(below.size() + 1)), ++last);
        }
        // One refresh has to cope with all the moves, removals and new rows of the round together.
        tree.refresh();
        ASSERT_EQ(stateOf(tree, rows), expected) << "round " << round;
        // What is shown is what the source has.
        std::vector<RowId> shown, real;
        // Builds the expected order from the source: each top row, followed by its own rows if it
        // is open. Deeper levels needn't be looked at, as the test opens top rows only.
        for (const RowId top : rows.below[Root]) {
            real.push_back(top);
            if (tree.isOpen(top)) real.insert(real.end(), rows.below[top].begin(), rows.below[top].end());
        }
        // indexBelow() goes from one visible row to the next, across branches. Of "row 17" the
        // section after the blank is the id 17.
        for (QModelIndex index = tree.model()->index(0, 0); index.isValid(); index = tree.indexBelow(index))
            shown.push_back(index.data().toString().section(u' ', 1).toULongLong());
        ASSERT_EQ(shown, real) << "round " << round;
    }
}

// Row 1 is opened while it has nothing below it. That first call must not leave the tree believing
// the branch is open already, or the second call would show nothing once row 2 has come.
TEST(Trees, ShowTheFirstRowsBelowOneThatHadNone) {
    Rows rows;
    rows.below[Root] = {1};
    Tree tree(rows);
    tree.setOpen(1, true);
    test::open(tree, 300, 200);
    rows.below[1] = {2};
    tree.refresh();
    tree.setOpen(1, true);
    EXPECT_TRUE(tree.indexBelow(tree.model()->index(0, 0)).isValid());
}

// The scroll bar counts rows, so the value 100 puts the row at place 100, which is id 101, at the
// top. Removing the first 50 moves that row to place 50 and the three new ones push it to 53; each
// time the view has to scroll along with it.
TEST(Trees, KeepTheTopRowWhereItIs) {
    Rows rows;
    for (RowId row = 1; row <= 200; ++row) rows.below[Root].push_back(row);
    Tree tree(rows);
    test::open(tree, 300, 200);
    tree.verticalScrollBar()->setValue(100);
    // Reads the row under a point just inside the upper left corner, which is whatever row is at
    // the top now.
    const auto top = [&] { return utf8(tree.indexAt({5, 5}).data().toString()); };
    EXPECT_EQ(top(), "row 101");
    rows.below[Root].erase(rows.below[Root].begin(), rows.below[Root].begin() + 50);
    tree.refresh();
    EXPECT_EQ(top(), "row 101");
    rows.below[Root].insert(rows.below[Root].begin() + 3, {501, 502, 503});
    tree.refresh();
    EXPECT_EQ(top(), "row 101");
}

TEST(Trees, AreUsedFromTheKeyboard) {
    Rows rows;
    rows.below = {{Root, {1, 2, 3}}, {1, {4, 5}}, {5, {6}}};
    rows.names = {{1, "Year"}, {2, "Month"}, {3, "Max"}, {4, "a"}, {5, "b"}, {6, "c"}};
    Tree tree(rows);
    tree.setObjectName("tree");
    RowId activated = Root;
    QObject::connect(&tree, &Tree::rowActivated, [&](RowId row) { activated = row; });
    test::open(tree, 300, 200);
    tree.select(1);
    // Letters typed one after the other are joined into one search. "m" finds Month, and "ma" goes
    // on to Max; taken alone, the "a" would not lead there.
    test::type("m");
    EXPECT_EQ(tree.current(), 2u);
    test::type("a");
    EXPECT_EQ(tree.current(), 3u);  // "ma"
    test::key("Return");
    EXPECT_EQ(activated, 3u);

    test::key("F2");
    // The editor opens with the old text selected, so typing replaces "Max" and doesn't add to it.
    test::type("Day");
    test::key("Return");
    EXPECT_EQ(rows.names[3], "Day");
    EXPECT_FALSE(tree.beginEdit(2));  // the source says no

    tree.select(1);
    // By default Qt's tree view opens everything below the current row on an asterisk. Here only
    // the row itself may open, so row 5, which has a row below it, must stay closed.
    QTest::keyClick(&tree, '*', Qt::KeypadModifier);
    EXPECT_TRUE(tree.isOpen(1));
    EXPECT_FALSE(tree.isOpen(5));  // not all below
}

// Without rows there is no current row, and a key that acted all the same would ask the source for
// the look of Root. Strict turns any such question into a failure.
TEST(Trees, WithoutRowsHaveNothingToCopy) {
    struct Strict : Rows {
        Look look(RowId row, int column) override {
            EXPECT_NE(row, Root);
            return Rows::look(row, column);
        }
    } rows;
    Tree tree(rows);
    test::open(tree, 300, 200);
    for (const char* each : {"Ctrl+C", "Ctrl+X", "F2", "Return", "Space", "Left", "Right", "Menu"}) test::key(each);
}

TEST(Trees, ShowCutTextsWholeAsTips) {
    Rows rows;
    rows.below = {{Root, {1, 2}}};
    rows.names = {{1, "short"}, {2, "a name that is far too long for this narrow window"}};
    Tree tree(rows);
    test::open(tree, 160, 100);
    // The long text comes first, so that the short one is tried after a tip has been up and must
    // not bring it back.
    for (const int place : {1, 0}) {
        const QPoint where = tree.visualRect(tree.model()->index(place, 0)).center();
        // The event is sent directly, which spares the wait for a resting pointer. It needs the
        // place both within the viewport and on the screen.
        QHelpEvent help(QEvent::ToolTip, where, tree.viewport()->mapToGlobal(where));
        QApplication::sendEvent(tree.viewport(), &help);
        EXPECT_EQ(QToolTip::isVisible() ? utf8(QToolTip::text()) : "", place ? rows.names[2] : "");
        QToolTip::hideText();
        // Qt takes a tip away with a short delay. Without waiting, the next pass could still see
        // the old one and take it for its own.
        EXPECT_TRUE(QTest::qWaitFor([] { return !QToolTip::isVisible(); }));
    }
}

TEST(Trees, DropWhereTheMarkIs) {
    Rows rows;
    rows.below = {{Root, {1, 2, 3, 4}}};
    Tree tree(rows);
    tree.setObjectName("rows");
    test::open(tree, 300, 200);
    const auto row = [&](int place) { return tree.visualRect(tree.model()->index(place, 0)); };
    QWidget& port = *tree.viewport();
    // Row 1 is let go two pixels above the lower edge of the third row. So near the edge the mark
    // stands between rows, and the place is told as behind row 3, not on it.
    EXPECT_NE(test::drag(port, row(0).center(), port, row(2).bottomLeft() + QPoint(30, -2),
                         [&] { test::picture(tree, "drag"); }),
              Qt::IgnoreAction);
    ASSERT_TRUE(rows.dropped);
    EXPECT_EQ(rows.dropped->first, 1u);
    EXPECT_EQ(rows.dropped->second, (DropPlace{3, DropPlace::Behind}));
    // A closed branch opens under the pointer.
    rows.below[3] = {31};
    tree.refresh();
    // The pointer rests on the middle of row 3 until the branch opens, for two seconds at most.
    // The result of the drag is of no interest here, since this source refuses to take anything on
    // a row.
    test::drag(port, row(0).center(), port, row(2).center(),
               [&] { EXPECT_TRUE(QTest::qWaitFor([&] { return tree.isOpen(3); }, 2000)); });
    // Below all rows this source takes nothing.
    rows.dropped = {};
    EXPECT_EQ(test::drag(port, row(0).center(), port, {40, 180}), Qt::IgnoreAction);
    EXPECT_FALSE(rows.dropped);
}

// A table of rates, edited in place.
TEST(Trees, EditCellsOfColumns) {
    struct Rates : Rows {
        std::vector<std::string> headings() override { return {"Currency", "Date", "Rate"}; }
        // Id 1 is the currency and 11 and 12 are its dates. The last digit makes the day, so 12
        // shows 2024-01-02, and ids from 10 on leave the first column blank.
        Look look(RowId row, int column) override {
            if (column == 0) return {.text = row < 10 ? "Swiss franc" : "", .icon = "measure"};
            if (column == 1) return {.text = "2024-01-0" + std::to_string(row % 10)};
            return {.text = rates[row], .right = true};
        }
        bool canEdit(RowId, int column) override { return column == 2; }
        bool edit(RowId row, int, const std::string& text) override {
            rates[row] = text;
            return true;
        }
        std::map<RowId, std::string> rates{{1, "0.9553"}, {11, "0.9553"}, {12, "0.9549"}};
    } rates;
    rates.below = {{Root, {1}}, {1, {11, 12}}};
    Tree tree(rates);
    tree.setOpen(1, true);
    test::open(tree, 420, 160);
    // Gives the cell in the second row below the currency, which is id 12.
    const auto cell = [&](int column) {
        return tree.visualRect(tree.model()->index(1, column, tree.model()->index(0, 0)));
    };
    // The click chooses the column as well as the row, and F2 then edits the cell in that column.
    test::click(*tree.viewport(), cell(2).center());
    test::picture(tree, "cells");
    test::key("F2");
    test::type("0.95");
    test::key("Return");
    EXPECT_EQ(rates.rates[12], "0.95");
    // Left goes from the rate to the date of the same row. The source refuses that column, so F2
    // must open no editor, and the one used before must be gone too.
    test::key("Left");
    test::key("F2");
    EXPECT_EQ(tree.findChild<QLineEdit*>(), nullptr);
}

TEST(CheckLists, TickWhatCanBeTicked) {
    CheckList list;
    list.setObjectName("days");
    list.setItems({{"Sunday"}, {.text = "Monday", .readOnly = true}, {.text = "Tuesday", .tick = Tick::All}});
    std::vector<int> told;
    QObject::connect(&list, &CheckList::ticked, [&](int place) { told.push_back(place); });
    test::open(list, 200, 120);
    // Clicks near the upper left corner of each row, where the box is. Monday is read-only: it
    // keeps its tick and isn't told of, which leaves the places 0 and 2.
    for (int place = 0; place < 3; ++place)
        test::click(*list.viewport(), list.visualRect(list.model()->index(place, 0)).topLeft() + QPoint(10, 10));
    EXPECT_EQ(told, (std::vector{0, 2}));
    EXPECT_EQ(list.items()[0].tick, Tick::All);
    EXPECT_EQ(list.items()[1].tick, Tick::None);
    EXPECT_EQ(list.items()[2].tick, Tick::None);
    list.setThreeStates(true);
    // The argument is not the place used by items(): 1 selects the item at place 0, as 2 selects
    // the one at place 1 in the next test. With three states, a ticked item goes on to Some.
    list.select(1);
    test::key("Space");
    EXPECT_EQ(list.items()[0].tick, Tick::Some);
}

TEST(CheckLists, MarkItemsAndTellOfThem) {
    constexpr std::uint32_t green = 0x0060c020;
    CheckList list;
    list.setObjectName("measures");
    list.setMarkColour(green);
    list.setItems({{.text = "Costs"}, {.text = "Sales", .marked = true, .tip = "Defined for the level 'Month'"}});
    test::open(list, 200, 120);
    // Reads one pixel near the right end of the row, just below its upper edge, where short texts
    // don't reach. What it returns is the ground and not a letter.
    const auto groundOf = [&](int place) {
        const QRect row = list.visualRect(list.model()->index(place, 0));
        const QImage seen = list.viewport()->grab().toImage();
        return colourNumber(seen.pixelColor(row.right() - 4, row.top() + 1));
    };
    EXPECT_NE(groundOf(0), green);
    EXPECT_EQ(groundOf(1), green);
    list.select(2);
    test::settle();
    EXPECT_EQ(groundOf(1), green) << "also while it is selected";
    const QPoint place = list.visualRect(list.model()->index(1, 0)).center();
    QHelpEvent event(QEvent::ToolTip, place, list.viewport()->mapToGlobal(place));
    QApplication::sendEvent(list.viewport(), &event);
    EXPECT_EQ(QToolTip::text(), "Defined for the level 'Month'");
    QToolTip::hideText();
}

// Sixty rows with odd spots that the tests rely on: dates that don't exist and one missing
// product.
RecordTable sales() {
    RecordTable table("Sales");
    table.addColumn({.id = 1, .name = "Day"});
    table.addColumn({.id = 2, .name = "Product"});
    table.addColumn({.id = 3, .name = "Revenue", .real = "%.2f"});
    for (int i = 0; i < 60; ++i) {
        const int row = table.addRow();
        // Row i gets day i + 1, so row 29 is the 30th of April and the rows from 30 on hold days
        // the month doesn't have.
        table.set(row, 1, Date{2003, 4, i + 1});
        // Row 1 has no product, so copying it has to leave an empty cell behind the tab.
        if (i != 1) table.set(row, 2, "Notebook " + std::to_string(i));
        table.set(row, 3, 1.5f * static_cast<float>(i));
    }
    return table;
}

TEST(Grids, CopyWhatTheyShow) {
    RecordTable table = sales();
    table.set(0, 2, std::string("Notebook\twith\nrope"));  // would fill further cells
    DataGrid grid;
    grid.setObjectName("grid");
    // The grid is given a pointer, so the table is declared before it and outlives it.
    grid.setRows(&table);
    test::open(grid, 500, 300);
    grid.setFocus();
    test::key("Down");  // nothing was selected: the first cell is
    test::key("Shift+Down");
    test::key("Shift+Right");
    test::key("Ctrl+C");
    // Headings come first, cells are parted by tabs and lines by CR LF. The tab and the line break
    // inside the first product have become blanks, and the missing product leaves the last tab
    // with nothing after it.
    EXPECT_EQ(utf8(QApplication::clipboard()->text()),
              "Day\tProduct\r\n01-Apr-2003\tNotebook with rope\r\n02-Apr-2003\t");
    test::picture(grid, "grid");
    grid.showMessage(
        "The file sales.csv can’t be read: it doesn’t exist. Choose it in the properties of the data source.");
    test::picture(grid, "message");
    // An empty message takes the message away, so that the keys below work on the rows again.
    grid.showMessage("");

    test::key("A");
    EXPECT_EQ(grid.selection(), (GridSelection{GridSelection::Rows, 0, 59, 0, 0}));
    // A heading and 60 rows make 61 lines with 60 breaks between them and none at the end. A break
    // left inside the first product would make it 61.
    EXPECT_EQ(std::ranges::count(grid.copyText(), '\n'), 60);
    // Twenty pixels into the heading, clear of the edge where Qt lets the width of a column be
    // dragged.
    test::click(*grid.horizontalHeader()->viewport(), {grid.columnViewportPosition(2) + 20, 5});
    // The first 21 characters are the heading and two values, with their line ends: 9 + 6 + 6.
    EXPECT_EQ(grid.copyText().substr(0, 21), "Revenue\r\n0.00\r\n1.50\r\n");
    EXPECT_EQ(table.text(30, 0), "Invalid DateTime");  // the 31st of April
}

TEST(Grids, CutTextsOnlyWhereRoomIsShort) {
    RecordTable table("Sales");
    table.addColumn({.id = 1, .name = "Salesperson"});
    table.set(table.addRow(), 1, std::string("Jo"));
    DataGrid grid;
    grid.setWidthRule(DataGrid::Texts);
    grid.setRows(&table);
    test::open(grid, 60, 300);
    // The narrow width is measured, not written down, as it depends on the font. Later it must
    // come back exactly when the window shrinks again.
    const int cut = grid.columnWidth(0);
    grid.resize(500, 300);
    EXPECT_GE(grid.columnWidth(0), grid.fontMetrics().horizontalAdvance("Salesperson"));
    grid.resize(60, 300);
    EXPECT_EQ(grid.columnWidth(0), cut);
    grid.setColumnWidth(0, 77);  // the user's own stays
    grid.resize(500, 300);
    EXPECT_EQ(grid.columnWidth(0), 77);
    grid.resize(60, 300);
    // Under this rule the heading sets the least width, even in a window of 60 pixels that is too
    // narrow for it.
    grid.setWidthRule(DataGrid::Heading);
    EXPECT_GE(grid.columnWidth(0), grid.fontMetrics().horizontalAdvance("Salesperson"));
}

TEST(Grids, ShowCutHeadingsWholeAsTips) {
    RecordTable table("Sales");
    table.addColumn({.id = 1, .name = "Day"});
    // The width of 40 is too small for the name. The line break in it must appear as a blank in
    // the tip.
    table.addColumn({.id = 2, .name = "Net\nrevenue", .width = 40});
    DataGrid grid;
    grid.setRows(&table);
    test::open(grid, 500, 300);
    QWidget& headings = *grid.horizontalHeader()->viewport();
    for (const int column : {1, 0}) {
        const QPoint where(grid.columnViewportPosition(column) + 5, 5);
        QHelpEvent help(QEvent::ToolTip, where, headings.mapToGlobal(where));
        QApplication::sendEvent(&headings, &help);
        EXPECT_EQ(QToolTip::isVisible() ? utf8(QToolTip::text()) : "", column == 1 ? "Net revenue" : "");
        QToolTip::hideText();
        EXPECT_TRUE(QTest::qWaitFor([] { return !QToolTip::isVisible(); }));
    }
}

// What the keys do to each kind of selection.
TEST(Grids, SelectByKeys) {
    using S = GridSelection;
    // A selection is written as kind, first row, last row, first column, last column. The first of
    // each pair stays put while Shift moves the last, so Shift+Up on row 5 gives 5 to 4, a range
    // that runs backwards. Equal before and after mean that the key must do nothing.
    const struct {
        S before, after;
        const char* key;
    } cases[] = {
        {{}, S::cell(0, 0), "Right"},
        {S::row(5), S::row(6), "Down"},
        {S::row(5), {S::Rows, 5, 4, 0, 0}, "Shift+Up"},
        {S::row(5), S::cell(5, 0), "Right"},
        {S::row(5), S::row(5), "Ctrl+Shift+End"},
        {S::column(1), S::cell(0, 1), "Down"},
        {S::column(1), {S::Columns, 0, 0, 1, 2}, "Shift+Right"},
        {S::cell(3, 1), S::cell(3, 2), "End"},
        {S::cell(3, 1), S::cell(59, 2), "Ctrl+End"},
        {S::cell(3, 1), {S::Cells, 3, 0, 1, 0}, "Ctrl+Shift+Home"},
        {S::cell(59, 2), S::cell(59, 2), "Down"},
        {S::row(5), S::row(5), "C"},
    };
    const RecordTable table = sales();
    DataGrid grid;
    grid.setRows(&table);
    test::open(grid, 500, 300);
    grid.setFocus();
    for (const auto& c : cases) {
        grid.select({});
        // Built from the first row and column alone, so before must be a single row, column or
        // cell, or nothing at all.
        grid.select({c.before.kind, c.before.firstRow, c.before.firstRow, c.before.firstColumn, c.before.firstColumn});
        int told = 0;
        // Connected only after the starting selection is made, so that isn't counted. It must be
        // disconnected again before told, which belongs to this pass alone, is gone.
        const auto heard = QObject::connect(&grid, &DataGrid::selected, [&] { ++told; });
        test::key(c.key);
        QObject::disconnect(heard);
        EXPECT_EQ(grid.selection(), c.after) << c.key;
        // One signal for a changed selection and none for an unchanged one: the comparison gives 1
        // or 0.
        EXPECT_EQ(told, c.before != c.after) << c.key;
    }
}

TEST(Grids, TellWhereADraggedColumnWouldLand) {
    const RecordTable table = sales();
    DataGrid grid;
    grid.setRows(&table);
    test::open(grid, 500, 300);
    // A point in the heading, part of the way across the column: 0.2 lies in its left half, 0.8 in
    // its right.
    const auto at = [&](int column, double part) {
        return QPoint(grid.columnViewportPosition(column) + static_cast<int>(grid.columnWidth(column) * part), 10);
    };
    // The result is the gap where the column would land, with 0 before the first column and 3
    // behind the last. The right half of column 1 means gap 2. Both gaps beside the dragged column
    // would leave it where it is, and so give -1.
    EXPECT_EQ(grid.columnPlaceAt(0, at(0, 0.8)), -1);
    EXPECT_EQ(grid.columnPlaceAt(0, at(1, 0.2)), -1);
    EXPECT_EQ(grid.columnPlaceAt(0, at(1, 0.8)), 2);
    EXPECT_EQ(grid.columnPlaceAt(2, at(0, 0.2)), 0);
    EXPECT_EQ(grid.columnPlaceAt(0, {490, 10}), 3);
    int dragged = -1;
    QObject::connect(&grid, &DataGrid::columnDragged, [&](int column) { dragged = column; });
    // The first click only selects the column. Not until it is pressed again, now selected, is it
    // told as dragged, which is why dragged is still -1 at the start of both passes.
    for (int click = 0; click < 2; ++click) {
        EXPECT_EQ(dragged, -1);
        test::click(*grid.horizontalHeader()->viewport(), at(1, 0.5));
    }
    EXPECT_EQ(dragged, 1);
}

}  // namespace
}  // namespace desktop
