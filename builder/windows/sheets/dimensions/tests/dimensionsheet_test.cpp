// The sheet of a dimension: new ones that are to show time, and calculation definitions.
#include "builder/windows/tests/builderfixture.h"

#include <QListWidget>
#include <QTabBar>

#include "builder/modelaccess/calendar.h"
#include "builder/windows/sheets/dimensions/dimensionsheet.h"
#include "builder/windows/shell/objectsheet.h"
#include "desktop/dialogs/dateedit.h"
#include "desktop/text.h"

namespace windows {
namespace {

using namespace desktop;

// Opens the shop model for each test. show() and insert() hand their script to test::onDialog()
// before they open the sheet, because the call that opens it returns only when the sheet has
// ended. Their result is true after OK and false after Cancel.
struct Dimensions : Builder {
    Dimensions() { openShop(); }
    LwDimension products() { return model().dimensions().find("Products"); }
    bool show(const LwObject& object, std::function<void(QWidget&)> use) {
        test::onDialog(std::move(use));
        return window.showProperties(object);
    }
    // As the dimension map does it.
    bool insert(std::function<void(QWidget&)> use) {
        const ObjectKind& kind = registry.kind(ObjectType::Dimension);
        test::onDialog(std::move(use));
        // The selected object can be empty, since DimensionKind::insert() doesn't look at it and
        // takes the new dimension from the window's document.
        return ObjectSheet(window, kind, kind.insert({}, window)).run();
    }
};

TEST(DimensionSheet, GivesANewTimeDimensionItsLevels) {
    Dimensions builder;
    EXPECT_TRUE(builder.insert([](QWidget& sheet) {
        test::enter("Dimension name", "Ordered");
        test::press("Time");
        // Cancelled, the sheet stays; so it does without a column.
        test::answer("Cancel");
        // The answer was given in advance, as this press brings up the question about the levels
        // and waits for it.
        test::press("OK");
        EXPECT_TRUE(sheet.isVisible());
        // Again prepared before the press on OK further down, which opens the dialog that the
        // script works in.
        test::onDialog([](QWidget& levels) {
            test::checkWindow(levels);
            // An empty column is refused with a message, which the prepared answer closes. The
            // dialog stays open, so the same script can go on and enter a real column.
            test::enter("Source column", "");
            test::answer("OK");
            test::press("OK");
            test::enter("Source column", "Date");
            test::press("OK");
        });
        test::press("OK");
    }));
    const LwDimension made = builder.model().dimensions().find("Ordered");
    // This kind shows that update() had a date dimension made; the plain way would be taken
    // without a source label.
    ASSERT_EQ(made.kind(), ObjectType::DateDimension);
    std::vector<std::string> names;
    for (const LwLevel& level : made.levels()) names.push_back(level.name());
    EXPECT_EQ(names, (std::vector<std::string>{"Year", "Quarter", "Month"}));
    // The third level, Month, is the lowest of the three and must carry the column that was
    // entered in the dialog.
    EXPECT_EQ(made.levels()[2].columnName(AssociationRole::Source), "Date");
}

TEST(DimensionSheet, LeadsToTheFieldThatTheModelRefuses) {
    Dimensions builder;
    EXPECT_FALSE(builder.show(builder.model().dimensions().find("Dates"), [](QWidget&) {
        auto& tabs = test::find<QTabBar>("tabs");
        test::enter("Dimension name", "Days");
        while (tabs.tabText(tabs.currentIndex()) != "Time") test::key("Ctrl+PgDown");
        // Far earlier than the earliest date, so the range is turned round and the model has to
        // refuse it.
        test::find<DateEdit>("Latest date").setDate(QDate(1900, 1, 1));
        // Leaves the Time page before OK. The focus on a field of that page then proves that the
        // sheet has gone back to it by itself.
        tabs.setCurrentIndex(0);
        test::answer("OK");  // the earliest date is later
        test::press("OK");
        EXPECT_TRUE(test::find("Latest date").hasFocus());
        // The refused sheet is still open and must be ended, which is why show() gives false.
        test::press("Cancel");
    }));
}

TEST(DimensionSheet, KeepsTheColumnsOfANewTimeDimension) {
    Dimensions builder;
    // Works on the copy directly, without a sheet, so the levels that the dialog would have
    // decided are filled in by hand.
    DimensionCopy copy(builder.model().newDimension());
    copy.edit->name = "Ordered";
    copy.edit->time = true;
    // A column of the dimension itself, unlike the "Date" that fills its levels.
    // createDateDimension() isn't given it, so it arrives only if update() carries it over
    // afterwards.
    copy.edit->associations = {{.label = "Country"}};
    copy.levels = {.decided = true, .standard = true, .source = {.label = "Date"}};
    copy.update();
    const LwDimension made = builder.model().dimensions().find("Ordered");
    EXPECT_EQ(made.levels().count(), 3u);
    ASSERT_EQ(made.associations().count(), 1u);
    EXPECT_EQ(made.associations()[0].name(), "Country");
}

// A definition over a set, from the sheet to the category that it makes.
TEST(DimensionSheet, HasCalculationsWrittenInTheExpressionEditor) {
    Dimensions builder;
    // The set further down is filled with existing categories, so they have to be there before the
    // sheet opens.
    builder.document.generateCategories();
    const LwLevel products = builder.products().levels()[1];
    const std::size_t before = products.categories().count();
    EXPECT_TRUE(builder.show(builder.products(), [&](QWidget&) {
        test::key("Ctrl+PgDown");
        // The scripts are nested like the dialogs: the outer one works in the definition, the
        // inner one in the expression editor that it opens.
        test::onDialog([&](QWidget&) {
            test::onDialog([&](QWidget&) {
                test::type("max ( catset ( \"Best\" ) )");
                // The definition and its set are read from the model while the editor is still
                // open, so typing the expression has already put them there.
                const LwCategorySet set = builder.products().calculations()[0].sets()[0];
                for (int i = 0; i < 2; ++i) set.addCategory(products.categories()[static_cast<std::size_t>(i)]);
                test::press("OK");
            });
            test::press("Expression editor");
            test::press("OK");
        });
        test::press("Add");
        test::press("OK");
    }));
    // The set holds two categories, but their maximum is one value and so makes one category.
    EXPECT_EQ(products.categories().count(), before + 1);
    test::choose(Undo);
    EXPECT_EQ(builder.products().levels()[1].categories().count(), before);
}

TEST(DimensionSheet, TakesBackCalculationsWithCancel) {
    Dimensions builder;
    builder.document.generateCategories();
    // Returns the same visit with a different end, so that Cancel and OK can be compared after
    // equal steps.
    const auto define = [](const char* end) {
        return [=](QWidget&) {
            test::key("Ctrl+PgDown");
            test::onDialog([](QWidget& dialog) {
                test::checkWindow(dialog);
                test::enter("Label", "Half");
                test::enter("Calculation", "\"Notebooks\" / 2");
                test::press("OK");
            });
            test::press("Add");
            EXPECT_EQ(utf8(test::find<QListWidget>("definitions").item(0)->text()), "Half");
            test::press(end);
        };
    };
    EXPECT_FALSE(builder.show(builder.products(), define("Cancel")));
    EXPECT_TRUE(builder.products().calculations().empty());
    EXPECT_TRUE(builder.show(builder.products(), define("OK")));
    EXPECT_EQ(builder.products().calculations().count(), 1u);
    test::choose(Undo);  // one step, though the sheet changed the model at once
    EXPECT_TRUE(builder.products().calculations().empty());
    // The categories were generated before the sheet was opened, so an undo that emptied this
    // level would have gone back too far.
    EXPECT_FALSE(builder.products().levels()[0].categories().empty());

    EXPECT_TRUE(builder.show(builder.products(), define("OK")));
    // A change deletes what the definition has made; without one it is there again.
    const std::size_t made = builder.products().categoryCount();
    EXPECT_TRUE(builder.show(builder.products(), [](QWidget&) {
        test::key("Ctrl+PgDown");
        auto& list = test::find<QListWidget>("definitions");
        list.setCurrentRow(0);
        // Both answers are prepared before Modify is pressed, since the press returns only when
        // its questions and dialogs are done.
        test::answer("Yes");
        test::answer("Cancel");
        test::press("Modify");
        test::press("OK");
    }));
    EXPECT_EQ(builder.products().categoryCount(), made);
}

}  // namespace
}  // namespace windows
