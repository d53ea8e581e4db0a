// Looks and exceptions, chosen as a person would.
#include <QAbstractButton>
#include <QComboBox>
#include <QTabBar>

#include "client/formats/formateditor.h"
#include "client/windows/format/fontfields.h"
#include "client/windows/format/formatcommands.h"
#include "client/windows/tests/windowfixture.h"
#include "platform/settings/settings.h"

namespace windows {
namespace {

using namespace desktop;

class FormatsTest : public WindowTest {
  protected:
    // Rows Drinks, Bread and All products: 6, 60, 66 in the first two; columns 2024, 2025 and All years.
    const formats::CellLook& look(grid::Position row, grid::Position column) {
        // The look may depend on the figure, as exceptions do, so the value is read first: a range
        // of one row and one column into a span of one.
        QmdsValue value;
        grid().cells().read({row, row}, {column, column}, {&value, 1});
        return report().report().looks().cell(row, column, value);
    }
    // Gives the figure as its number format writes it, so a test sees format and value together.
    std::string shown(grid::Position row, grid::Position column) {
        QmdsValue value;
        grid().cells().read({row, row}, {column, column}, {&value, 1});
        return report().report().looks().cell(row, column, value).text(value);
    }
};

TEST_F(FormatsTest, ChangeWhatWasChosenAndNothingElse) {
    test::click(paper(), heading("2025"));
    // The steps for a dialog are handed over before the command that opens it, because the command
    // doesn't return until the dialog is closed.
    test::onDialog([](QWidget& dialog) {
        test::checkWindow(dialog);
        test::pick("Style", "Bold");
        auto& tabs = *dialog.findChild<QTabBar*>();
        // Starts at 1 because the first tab is in front already and was checked above.
        for (int tab = 1; tab < tabs.count(); ++tab) {
            tabs.setCurrentIndex(tab);
            test::checkWindow(dialog);
            test::picture(dialog, "format" + std::to_string(tab));
            // The number fields are on the second tab and can be filled only while it is shown.
            if (tab == 1) {
                test::pick("Format option", "0%");
                test::enter("Decimal places", "1");
            }
        }
        test::press("OK");
    });
    test::choose(FormatValues);
    EXPECT_TRUE(look(0, 1).font.isBold());
    EXPECT_FALSE(look(0, 0).font.isBold());
    // The click on the heading chose the column, but the command formats its values: the heading
    // itself must stay as it was.
    EXPECT_FALSE(report().report().looks().heading({grid::AxisId::Columns, 1, 0}).font.isBold());
    // Percent shows a hundredfold, so 60 with one decimal place becomes 6000.0%, while the 6 in
    // the next column keeps its plain form.
    EXPECT_EQ(shown(0, 1) + " " + shown(0, 0), "6000.0% 6");
    // Style and number format were set in one dialog, and one undo takes back the number format
    // with it.
    test::key("Ctrl+Z");
    EXPECT_EQ(shown(0, 1), "60");
}

TEST_F(FormatsTest, EditAFontOfItsOwn) {
    formats::Font font;
    test::onDialog([](QWidget& dialog) {
        test::checkWindow(dialog);
        test::pick("Style", "Bold Italic");
        test::enter("Size", "128");
        // Answers the message that the next press brings up. It must be set before the press, and
        // the font dialog stays open behind the message for another try.
        test::answer("OK");  // too large
        test::press("OK");
        test::enter("Size", "20");
        test::picture(dialog, "font");
        test::press("OK");
    });
    EXPECT_TRUE(editFont("Font", font, &window));
    EXPECT_TRUE(font.isBold() && font.italic);
    EXPECT_EQ(font.points(), 20);

    // The font is passed in and changed in place, so a copy is needed to see that Cancel leaves it
    // alone although another style was picked.
    const formats::Font before = font;
    test::onDialog([](QWidget&) {
        test::pick("Style", "Regular");
        test::press("Cancel");
    });
    EXPECT_FALSE(editFont("Font", font, &window));
    EXPECT_EQ(font, before);
}

TEST_F(FormatsTest, MarkFiguresByARangeUntilItIsCleared) {
    const formats::Color plain = look(0, 0).font.color;
    // Writes one sign for each column of the Drinks row, "!" where the colour differs from the one
    // at the start. The figures are 6, 60 and 66, so ".!." means that only 60 is marked.
    const auto colors = [&] {
        std::string marked;
        for (const grid::Position column : {0, 1, 2}) marked += look(0, column).font.color == plain ? '.' : '!';
        return marked;
    };
    test::onDialog([&](QWidget& dialog) {
        test::checkWindow(dialog);
        // Nothing has been entered yet, so there is nothing to apply.
        EXPECT_FALSE(test::find("Apply").isEnabled());
        test::enter("Exception name", "Weak");
        test::enter("From 1", "10");
        test::enter("To 1", "5");
        test::pick("Style 1", "Low Automatic Exceptions");
        test::answer("OK");  // the range is none
        test::press("Apply");
        EXPECT_EQ(colors(), "...");
        // From 10 to 60 takes in its upper bound: 60 is marked, 6 lies below and 66 above.
        test::enter("To 1", "60");
        test::press("Apply");
        test::picture(dialog, "exceptions");
        EXPECT_EQ(colors(), ".!.");
        // Clear works at once, without Apply, and the dialog stays open for the next try.
        test::press("Clear");
        EXPECT_EQ(colors(), "...");
        test::pick("Apply to", "Selection");  // in place of all, and nothing is selected
        test::press("Apply");
        EXPECT_EQ(colors(), "...");
        // The fields still hold the exception after the Apply that marked nothing, so only the
        // target has to be changed.
        test::pick("Apply to", "All rows");
        test::press("Apply");
        test::press("Close");
    });
    test::choose(EditExceptions);
    EXPECT_EQ(colors(), ".!.");
    test::key("Ctrl+Z");
    EXPECT_EQ(colors(), "...");
}

// As older reports have them, which name no style for it.
TEST_F(FormatsTest, GoOnHidingWhatAnExceptionHid) {
    // The rule is put straight into the formats, past the dialog. Apply is then pressed with no
    // field touched, so the dialog has to write back the hiding just as it read it.
    formats::FormatList& formats = report().report().formats();
    formats::FormatEditor(grid(), formats)
        .setException({.name = "Small", .ranges = {{.style = {}, .isHiding = true, .high = 10}}});
    test::onDialog([&](QWidget&) {
        test::press("Apply");
        test::press("Close");
    });
    test::choose(EditExceptions);
    EXPECT_TRUE(formats.findRule("Small")->ranges.at(0).hides());
}

// Each value in dollars is worth twice as many crowns.
void addCrowns(const std::string& path) {
    // The cube must not be open in a report meanwhile, so the caller closes its report first. The
    // changes count once they are committed.
    const cube::DataServer server;
    const QmdsConnection cube = qmdsAlter(server.client(), path.c_str(), nullptr, qmds::CreateSubcube, nullptr, nullptr,
                                          nullptr, nullptr, nullptr, nullptr);
    // A failed ASSERT leaves only this function. The test that called it goes on, and then fails
    // at its own checks.
    ASSERT_NE(cube, 0);
    constexpr QmdsId dollar = 1000, crown = 1001;
    for (const QmdsCurrency& each :
         {QmdsCurrency{"USA", dollar, 0, 0, 2, "Dollar"}, QmdsCurrency{"NOR", crown, 0, 0, 2, "Crown"}})
        ASSERT_EQ(qmdsInsertCurrency(cube, &each), qmds::StatusOk);
    ASSERT_EQ(qmdsSetDefaultCurrency(cube, dollar), qmds::StatusOk);
    // The rates go to the single years, and only for crowns: dollars are the default that they are
    // measured against.
    for (const QmdsId year : {salescube::Year2024, salescube::Year2025}) {
        const QmdsExchangeRate rate{year, crown, 2};
        ASSERT_EQ(qmdsInsertExchangeRate(cube, &rate), qmds::StatusOk);
    }
    ASSERT_EQ(qmdsCommit(cube), qmds::StatusOk);
    ASSERT_EQ(qmdsClose(cube), qmds::StatusOk);
}

TEST_F(FormatsTest, ShowMeasuresInAnotherCurrency) {
    // The cube has no currencies yet, so the command is off. The report is then closed, the cube
    // altered and a new report opened on it.
    EXPECT_FALSE(window.commands().state(ConvertCurrency).enabled);
    test::key("Ctrl+W");
    addCrowns(path);
    window.openArgument("/E=" + path);
    test::settle();
    test::onDialog([](QWidget& dialog) {
        test::checkWindow(dialog);
        // The list is worked by keys: Down moves from the currency shown first to the next one.
        test::find("Currency").setFocus();
        test::key("Down");
        test::press("OK");
    });
    test::choose(ConvertCurrency);
    // At a rate of 2 the figures 6, 60 and 66 become 12, 120 and 132.
    EXPECT_NE(text().find("Drinks 12 120 132"), std::string::npos) << text();
    test::key("Ctrl+Z");
    EXPECT_NE(text().find("Drinks 6 60 66"), std::string::npos) << text();
}

// Where a comma stands before the decimals, "0.5" would be read as 5.
TEST_F(FormatsTest, ShowBoundsAsTheRegionWritesThem) {
    // The region must be set before the dialog reads or writes a number.
    platform::IniFile region("locale.ini");
    ASSERT_TRUE(region.set("intl", "sDecimal", ",") && region.set("intl", "sThousand", "."));
    test::onDialog([&](QWidget&) {
        test::enter("Exception name", "Half");
        test::enter("From 1", "0,5");
        test::enter("To 1", "Maximum");
        test::pick("Style 1", "Low Automatic Exceptions");
        test::press("Apply");
        // The first Apply reads what was typed, the second what the dialog has written into the
        // field since. Only a bound that survives both ways is still 0.5 at the end.
        EXPECT_EQ(test::find<QComboBox>("From 1").currentText(), "0,5");
        test::press("Apply");
        test::press("Close");
    });
    test::choose(EditExceptions);
    EXPECT_EQ(report().report().formats().findRule("Half")->ranges.at(0).low, 0.5);
}

TEST_F(FormatsTest, GiveSelectedHeadingsAStyle) {
    test::click(paper(), heading("2025"));
    test::onDialog([&](QWidget& dialog) {
        test::checkWindow(dialog);
        test::enter("Style name", "Loud");
        test::press("Add");
        // Modify opens a second dialog from within the first, so its steps are handed over here,
        // just before the press.
        test::onDialog([](QWidget&) {
            test::pick("Style", "Bold");
            test::press("OK");
        });
        test::press("Modify...");
        // Bold was chosen in the inner dialog, and the style now counts the font among the things
        // it sets.
        EXPECT_TRUE(test::find<QAbstractButton>("Font").isChecked());
        test::picture(dialog, "styles");
        test::enter("Style name", "loud");  // there is one style for both
        EXPECT_FALSE(test::find("Add").isEnabled());
        test::press("OK");
    });
    test::choose(EditStyles);
    // Defining a style changes no figure, although the column was selected all the while. It takes
    // the menu entry below to apply it.
    EXPECT_FALSE(look(0, 1).font.isBold());
    // If no entry had this caption, nothing would run and the next check would fail.
    for (const MenuEntry& entry : styleEntries(report().scene()))
        if (entry.caption == "Loud") entry.run();
    EXPECT_TRUE(look(0, 1).font.isBold());
    // The key turns off the bold that came from the style, just as it would a bold set by hand.
    test::key("Ctrl+B");
    EXPECT_FALSE(look(0, 1).font.isBold());
}

}  // namespace
}  // namespace windows
