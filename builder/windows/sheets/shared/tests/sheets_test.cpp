// What holds for the sheet of every kind of object, on a model that has something of each.
#include "builder/windows/tests/builderfixture.h"

#include <fstream>

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTabBar>

#include "builder/windows/sheets/shared/numberformat.h"
#include "desktop/text.h"
#include "testfiles/sourcefolder.h"

namespace windows {
namespace {

using namespace desktop;

// A builder window opened on a copy of the sample model. The object numbers used in the tests are
// those of that model.
struct Everything : Builder {
    Everything() {
        std::ifstream all(MIRVANE_SOURCE_DIR "/builder/engine/text/tests/everything.mdl");
        std::ofstream model(file("everything.mdl"));
        for (std::string line; std::getline(all, line);)
            if (!line.starts_with("KelvaneManager")) model << line << "\n";  // such can be read, but no longer opened
        // Closing writes out what is still buffered; the window reads the file next.
        model.close();
        window.open(file("everything.mdl"));
        test::settle();
    }
    // The handler is set before the sheet opens, since it has to work the sheet while
    // showProperties() is still running. The tests below expect true after OK and false after
    // Cancel.
    bool show(std::uint32_t id, std::function<void(QWidget&)> use) {
        test::onDialog(std::move(use));
        return window.showProperties(model().find(id));
    }
};

// An object of the sample model and the beginning of its sheet's title.
struct Kind {
    std::uint32_t id;
    std::string title;
};
// Titles are compared as prefixes, so those that end in "- " check the kind and leave the object's
// name open.
const Kind kinds[] = {
    {301, "Dimension - Dates"},
    {401, "Dimension - Products"},
    {307, "Level - Year"},
    {309, "Level - Month"},
    {409, "Level - Product"},
    {303, "Root Category - All dates"},
    {313, "Category - January"},
    {413, "Category - "},
    {421, "Calculated Category - "},
    {317, "Special Category - "},
    {423, "Special Category - "},
    {305, "Drill Category - By date"},
    {425, "Drill Category - By colour"},
};

// Turns to the enabled tabs in order and hands each page to `use`. The sheet must have a tab bar,
// as the pointer is not checked.
void forEachPage(QWidget& sheet, const std::function<void(QWidget&)>& use) {
    auto& tabs = *sheet.findChild<QTabBar*>();
    for (int tab = 0; tab < tabs.count(); ++tab) {
        if (!tabs.isTabEnabled(tab)) continue;
        tabs.setCurrentIndex(tab);
        test::settle();
        // A page can refuse to be left, and then the old one would be handed on under the new tab.
        // The assertion leaves this function only; the calling test goes on.
        ASSERT_EQ(tabs.currentIndex(), tab) << "leaving a page was refused";
        use(test::find("pages"));
    }
}

// Every control of the page gets another value, as far as it can be used.
void changeAll(QWidget& page) {
    // Asked when each control's turn comes, as a change made just before may have enabled,
    // disabled or hidden it.
    const auto usable = [](const QWidget* widget) { return widget->isVisible() && widget->isEnabled(); };
    // The second item is picked if the first is current, otherwise the first, so the choice moves
    // to another place.
    for (auto* list : page.findChildren<QComboBox*>())
        if (usable(list) && list->count() > 1)
            test::pick(list->objectName().toStdString(),
                       list->itemText(list->currentIndex() == 0 ? 1 : 0).toStdString());
    for (auto* box : page.findChildren<QCheckBox*>())
        if (usable(box)) {
            // The answer is laid ready before the press, and only when the box is about to be
            // checked.
            if (box->objectName() == "Unique" && !box->isChecked()) test::answer("Yes");
            test::press(box->objectName().toStdString());
        }
    // Fields are addressed by name, so nameless ones are passed over, and so are names with 'q',
    // which Qt gives to inner fields such as "qt_spinbox_lineedit". The text "3" also reads as a
    // number, so it suits numeric fields.
    for (auto* edit : page.findChildren<QLineEdit*>())
        if (usable(edit) && !edit->isReadOnly() && !edit->objectName().isEmpty() && edit->objectName()[0] != 'q')
            test::enter(edit->objectName().toStdString(), "3");
    for (auto* edit : page.findChildren<QPlainTextEdit*>())
        if (usable(edit) && !edit->isReadOnly()) test::enter(edit->objectName().toStdString(), "Something else");
}

// Each kind is opened twice: once to walk through the pages and press OK, once to change what can
// be changed and press Cancel. An equal model text afterwards shows that pages write nothing just
// by being shown or left, and that edits stay in the copy until OK.
TEST(Sheets, LeaveNoTraceWithoutAChangeAndAfterCancel) {
    Everything builder;
    // Taken once for all kinds, so a trace left by one of them also shows in the rounds that
    // follow.
    const std::string before = builder.text();
    for (const Kind& kind : kinds) {
        SCOPED_TRACE(kind.id);
        EXPECT_TRUE(builder.show(kind.id, [&](QWidget& sheet) {
            EXPECT_TRUE(utf8(sheet.windowTitle()).starts_with(kind.title)) << utf8(sheet.windowTitle());
            forEachPage(sheet, [&](QWidget&) { test::checkWindow(sheet); });
            test::press("OK");
        }));
        EXPECT_EQ(builder.text(), before);
        EXPECT_FALSE(builder.show(kind.id, [&](QWidget& sheet) {
            test::enter(sheet.findChild<QLineEdit*>()->objectName().toStdString(), "Another name");
            forEachPage(sheet, changeAll);
            test::press("Cancel");
        }));
        EXPECT_EQ(builder.text(), before);
    }
}

// What was typed stands in the model, and in the sheet when it is opened again.
TEST(Sheets, KeepWhatWasTyped) {
    // `page` and `field` say where `text` is typed; `exported` is the piece of model text that
    // must then be found.
    struct Typed {
        std::uint32_t id;
        const char* page;
        const char* field;
        const char* text;
        const char* exported;
    };
    // The exported form can differ from what was typed: the category "Pens" is written as the
    // number 417, the ranking 35 without quotes, the order value 11 with them.
    constexpr Typed typed[] = {
        {401, "General", "Default category", "Pens", "DimDefaultCategory 417"},
        {309, "General", "Blank substitution", "no month", "\"no month\""},
        {309, "Time", "Time level ranking", "35", "TimeRank 35"},
        {413, "General", "Short name", "D", "ShortName \"D\""},
        {413, "Order By", "Order value", "11", "Value \"11\""},
        {423, "General", "Code", "Loved", "\"Loved\""},
        {425, "General", "Code", "Colours", "\"Colours\""},
        {303, "General", "Short name", "all", "ShortName \"all\""},
    };
    Everything builder;
    // The rows share one builder, so changes add up in one model. Object 309, for one, is edited
    // on two pages in turn.
    for (const Typed& each : typed) {
        SCOPED_TRACE(each.text);
        // A label that matches no tab leaves the sheet on the page it is showing.
        const auto go = [&](QWidget& sheet) {
            auto& tabs = *sheet.findChild<QTabBar*>();
            for (int tab = 0; tab < tabs.count(); ++tab)
                if (tabs.tabText(tab) == each.page) tabs.setCurrentIndex(tab);
            test::settle();
        };
        EXPECT_TRUE(builder.show(each.id, [&](QWidget& sheet) {
            go(sheet);
            test::enter(each.field, each.text);
            test::press("OK");
        }));
        // The whole model text is searched, so a piece is not tied to the object it was typed for.
        EXPECT_NE(builder.text().find(each.exported), std::string::npos);
        // Read from a second sheet, so the value has to come from the model and not from the
        // control it was typed into.
        builder.show(each.id, [&](QWidget& sheet) {
            go(sheet);
            EXPECT_EQ(utf8(test::find<QLineEdit>(each.field).text()), each.text);
            test::press("Cancel");
        });
    }
}

// A name already taken makes OK fail. The sheet must then stay open with its entries, and Cancel
// must still leave the model as it was.
TEST(Sheets, StayAsTypedWhenOkIsRefused) {
    Everything builder;
    const std::string before = builder.text();
    EXPECT_FALSE(builder.show(401, [](QWidget& sheet) {
        test::enter("Dimension name", "Staff");  // another one has it
        test::press("Exclude the dimension from auto-partitioning");
        // Done twice to show that the first refusal neither spoils the entries nor lets the second
        // OK through.
        for (int i = 0; i < 2; ++i) {
            test::answer("OK");
            test::press("OK");
            EXPECT_TRUE(sheet.isVisible());
            EXPECT_EQ(utf8(test::find<QLineEdit>("Dimension name").text()), "Staff");
            EXPECT_TRUE(test::find<QCheckBox>("Exclude the dimension from auto-partitioning").isChecked());
        }
        test::press("Cancel");
    }));
    EXPECT_EQ(builder.text(), before);
}

TEST(Sheets, ShowValuesAsTheRegionWritesThem) {
    // Place 3 puts the currency behind with a blank, which only the pattern with '$' below shows.
    const NumberSigns german{",", ".", ",", ".", "€", 3};
    EXPECT_EQ(displayed("#,##0^", 2, german), "#.##0,00");
    EXPECT_EQ(displayed("$1,000,000,000^", 2, german), "1.000.000.000,00 €");
    // With 0 decimals, '^' leaves nothing behind, not even a decimal sign.
    EXPECT_EQ(displayed("K1,000,000^", 0, german), "K1.000.000");
    const NumberSigns english{".", ",", ".", ",", "£", 0};
    // Place 0 puts the pound sign in front without a blank. '^' becomes ".0" where it stands, so M
    // still follows the decimals.
    EXPECT_EQ(displayed("$1000^M", 1, english), "£1000.0M");
}

}  // namespace
}  // namespace windows
