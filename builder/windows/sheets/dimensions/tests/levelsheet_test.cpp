// The sheet of a level, used as a person would use it.
#include "builder/windows/tests/builderfixture.h"


#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>

#include "builder/modelaccess/calendar.h"
#include "builder/windows/sheets/dimensions/levelsheet.h"

namespace windows {
namespace {

using namespace desktop;

// Opens the shop model for each test. Places count from 0, so level("Dates", 2) is the third level
// from the top. show() prepares the script before the sheet opens and gives true after OK, false
// after Cancel.
struct Levels : Builder {
    Levels() { openShop(); }
    LwLevel level(const char* dimension, std::size_t place) {
        return model().dimensions().find(dimension).levels()[place];
    }
    bool show(const LwObject& object, std::function<void()> use) {
        test::onDialog([use](QWidget&) { use(); });
        return window.showProperties(object);
    }
};

void go(const char* key, int times) {
    while (times-- > 0) test::key(key);
}

TEST(LevelSheet, GetsItsColumnsWithTheKeyboardAlone) {
    Levels builder;
    const LwLevel line = builder.level("Products", 0);
    EXPECT_TRUE(builder.show(line, [] {
        EXPECT_EQ(test::find("Level name").hasFocus(), true);
        test::find("associations").setFocus();
        // On the heading "Label", below "Source" and its column.
        go("Home", 1);
        go("Down", 2);
        test::onDialog([](QWidget& dialog) {
            test::checkWindow(dialog);
            // Four letters are enough, as the completion makes "Product" of them, which is checked
            // at the end. The first Return is used up by that, so closing the dialog takes a
            // second one.
            test::type("Prod");
            test::key("Return");  // takes the completion
            test::key("Return");
        });
        test::key("Return");
        test::checkWindow(*test::find("associations").window());
        go("Ctrl+PgDown", 2);  // General, Order By: no time here
        test::find("associations").setFocus();
        // Prepared before the Return below, which opens the dialog for a column and waits until it
        // has ended.
        test::onDialog([](QWidget&) {
            test::type("Line");
            test::key("Return");
        });
        test::key("Return");
        // Has to follow the choice of a column, because the order buttons can't be used while the
        // list is empty. The press makes the page store Int16 for the path.
        test::press("Numeric");
        test::checkWindow(*test::find("associations").window());
        test::find("OK").setFocus();
        test::key("Return");
    }));
    const Edit<LwLevel> level(line);
    // The source column that was there before, the new label and the new order column, in this
    // sequence.
    ASSERT_EQ(level->associations.size(), 3u);
    EXPECT_EQ(level->associations[1].role, AssociationRole::Label);
    EXPECT_EQ(level->associations[1].label, "Product");
    EXPECT_EQ(level->associations[2].role, AssociationRole::OrderBy);
    EXPECT_EQ(level->orders[0].storage, ColumnStorage::Int16);
}

TEST(LevelSheet, LeavesNoTraceOfACancelledOrUnchangedVisit) {
    Levels builder;
    const LwLevel month = builder.level("Dates", 2);
    // The whole model as text, so that a trace in any part of it would show in the comparisons
    // below.
    const std::string before = builder.text();
    const auto visit = [](bool changes, const char* end) {
        return [=] {
            // The names must follow the order of the tabs. They don't select a page: each round
            // moves on by one key press, and the name only decides which changes are made.
            for (const char* page : {"Source", "General", "Time", "Order By", "Description"}) {
                test::checkWindow(*test::find("pages").window());
                // One side has to be a std::string; two plain character pointers would be compared
                // by address.
                if (changes && page == std::string("General")) {
                    test::enter("Blank substitution", "none");
                    // What is picked for the inclusion on this page is meant to be lost again,
                    // since choosing a date function on the later Time page overwrites it.
                    test::pick("Inclusion", "Include When Needed");
                    test::press("Prohibit automatic creation of new categories");
                }
                if (changes && page == std::string("Time")) {
                    test::pick("Date function", "Week");
                    EXPECT_EQ(test::find<QLineEdit>("Time level ranking").text(), "40");
                }
                test::key("Ctrl+PgDown");
            }
            test::press(end);
        };
    };
    // Goes through each page and ends with OK, which shows that filling the fields alone writes
    // nothing back, not even a box that stands for several stored values.
    EXPECT_TRUE(builder.show(month, visit(false, "OK")));
    EXPECT_EQ(builder.text(), before);
    EXPECT_FALSE(builder.show(month, visit(true, "Cancel")));
    EXPECT_EQ(builder.text(), before);
    EXPECT_TRUE(builder.show(month, visit(true, "OK")));
    const Edit<LwLevel> changed(month);
    EXPECT_EQ(changed->period.function, DateFunction::Week);
    EXPECT_EQ(changed->period.labelFormat, defaultDateFormat(DateFunction::Week));
    EXPECT_EQ(changed->blankSubstitute, "none");
    EXPECT_EQ(changed->inclusion, Inclusion::Generate);  // the date function brings it along
    EXPECT_TRUE(changed->unique);
    // A single undo must take back the changes from both pages.
    builder.document.undo();
    EXPECT_EQ(builder.text(), before);
}

TEST(LevelSheet, OffersTheFormatsThatTheUserHasTyped) {
    Levels builder;
    const LwLevel month = builder.level("Dates", 2);
    // Opens the Time page, two steps after Source, and runs the given script in the format dialog.
    // The script closes that dialog itself, and the OK after it ends the sheet.
    const auto edit = [&](std::function<void()> use) {
        return builder.show(month, [use] {
            go("Ctrl+PgDown", 2);
            test::onDialog([use](QWidget& dialog) {
                test::checkWindow(dialog);
                use();
            });
            test::press("Modify Format");
            test::press("OK");
        });
    };
    edit([] {
        test::enter("Code", "MMM YYYY");
        // The sample follows the code as it is typed, before the dialog is closed.
        EXPECT_EQ(test::find<QLabel>("Sample").text(), "Nov 1996");
        test::press("OK");
    });
    EXPECT_EQ(Edit<LwLevel>(month)->period.labelFormat, "MMM YYYY");
    edit([] {
        auto& formats = test::find<QListWidget>("Format codes");
        // In the second visit the typed format is one of those in the list and the one selected.
        ASSERT_EQ(formats.selectedItems().size(), 1);
        EXPECT_EQ(formats.selectedItems().front()->text(), "MMM YYYY");
        // Moves on by one row, and from the last to the first: with five rows, row 4 gives 5 % 5 =
        // 0. So the row differs as long as there are two.
        formats.setCurrentRow((formats.currentRow() + 1) % formats.count());
        EXPECT_NE(test::find<QLineEdit>("Code").text(), "MMM YYYY");
        test::press("OK");
    });
    EXPECT_NE(Edit<LwLevel>(month)->period.labelFormat, "MMM YYYY");
}

TEST(LevelSheet, RefusesColumnsThatWouldLeaveOpenWhichOneCounts) {
    Levels builder;
    const auto refuses = [](const char* column, const char* reason) {
        test::onDialog([=](QWidget&) {
            test::type(column);
            // Prepared inside the column dialog and before its OK, which is what brings up the
            // message.
            test::onDialog([=](QWidget& message) {
                // indexOf() gives -1 when the code isn't in the title; the title is printed on a
                // failure.
                EXPECT_NE(message.windowTitle().indexOf(reason), -1) << message.windowTitle().toStdString();
                test::press("OK");
            });
            test::press("OK");
            EXPECT_TRUE(test::find("Name").isVisible());  // as typed, for another try
            // Closes the dialog that the refusal left open, so that the next column starts from
            // the sheet again.
            test::press("Cancel");
        });
        test::press("Add");
    };
    builder.show(builder.level("Products", 0), [&] {
        refuses("Line", "LW0624");
        refuses("Product", "LW0623");
        test::press("Cancel");
    });
}

}  // namespace
}  // namespace windows
