// Titles, headers and footers, written as a person would.
#include <filesystem>

#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QImage>
#include <QLineEdit>
#include <QMenu>
#include <QMimeData>
#include <QTest>

#include "client/page/actions/reportactions.h"
#include "client/texts/markup.h"
#include "client/windows/charts/chartcommands.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/tests/windowfixture.h"
#include "client/windows/texts/textcommands.h"
#include "client/windows/texts/textdialog.h"
#include "client/windows/texts/texteditor.h"

namespace windows {
namespace {

using namespace desktop;
using texts::Place;

// Adds to the window what tests of texts need: the texts of the active report, a plain form of
// them to compare, and a picture file.
class TextsTest : public WindowTest {
  protected:
    texts::PageTexts& texts() { return report().view().texts(); }
    std::string shown(Place place) {
        // Puts variables in brackets, so that a variable Date, shown as [Date], differs from the
        // typed word.
        return plainText(texts().text(place), [](const std::string& name) { return '[' + name + ']'; });
    }
    // The logo of a company, in the folder of the test.
    std::string logo() {
        // The size counts: the places of pictures expected below are reckoned from 64 by 32.
        QImage image(64, 32, QImage::Format_RGB32);
        image.fill(Qt::darkCyan);
        const std::string path = settings.file("logo.png");
        image.save(QString::fromStdString(path));
        return path;
    }
};

// Finds the editor by the object name that the text dialog gives it, so it can be called while
// that dialog is open.
TextEditor& editor() {
    return test::find<TextEditor>("text");
}

// "V P": entries by their keys, from the menu that is open.
void choose(std::string_view keys) {
    // The menu may open a little after the key or click that asks for it.
    EXPECT_TRUE(QTest::qWaitFor([] { return QApplication::activePopupWidget() != nullptr; }));
    for (const char key : keys) {
        // The active popup is asked for again at each key, because a key can open a submenu, which
        // then takes the next one. A space presses nothing and just lets the menus settle.
        if (key != ' ') QTest::keyClick(QApplication::activePopupWidget(), key);
        test::settle();
    }
}

TEST_F(TextsTest, AreWrittenByPointer) {
    const std::string path = logo();
    // The handler is set before the command that opens the dialog, since the command does not
    // return until the dialog closes. The dialogs within it follow the same rule: first the
    // handler, then the click that opens the window.
    test::onDialog([&](QWidget& dialog) {
        test::checkWindow(dialog);
        test::press("Center");
        test::press("Bold");
        test::pick("Size", "20");
        test::type("Sales ");
        test::press("Bold");
        test::pick("Size", "10");
        // OK without a choice takes the first entry, the usual form, so the text below has [Date]
        // with no picture behind the name.
        test::onDialog([](QWidget& dates) {
            test::checkWindow(dates);
            test::press("OK");
        });
        test::press("Insert");
        test::picture(*QApplication::activePopupWidget(), "insert");
        choose("V D");
        test::type(" ");
        test::onDialog([](QWidget& dimensions) {
            test::checkWindow(dimensions);
            // Nothing is chosen yet in this list, which takes many, and OK would be disabled; the
            // key makes a choice.
            test::key("Down");
            test::press("OK");
        });
        test::press("Insert");
        choose("D I");
        test::onDialog([&](QWidget&) {
            test::type(path);
            test::key("Return");
        });
        test::press("Insert");
        // Pressed 30 to the right and 20 down, let go at 230 and 30: the picture moves by 200 and
        // 10. From the corner at (0, 0) its 64 by 32 pixels come to 200, 10, 264, 42, as checked
        // below.
        choose("P");
        // The picture goes to the right by its middle.
        test::slide(*editor().viewport(), {30, 20}, {230, 30});
        test::picture(dialog, "title");
        test::press("OK");
    });
    test::choose(EditTitle);
    EXPECT_EQ(shown(Place::Title), "Sales [Date] [Dimension2]");
    const texts::RichText title = texts().text(Place::Title);
    ASSERT_EQ(title.paragraphs.size(), 1U);
    EXPECT_EQ(title.paragraphs[0].align, formats::Align::Center);
    // The first run is what was typed in bold at 20 points; the last one comes after both were set
    // back.
    EXPECT_EQ(title.paragraphs[0].runs.front().font.points(), 20);
    EXPECT_TRUE(title.paragraphs[0].runs.front().font.isBold());
    EXPECT_FALSE(title.paragraphs[0].runs.back().font.isBold());
    ASSERT_EQ(title.pictures.size(), 1U);
    EXPECT_EQ(title.pictures[0].place, (page::Rect{200, 10, 264, 42}));
    test::picture(window, "titled");
    // Text, looks and picture were put in as one change, so one undo takes them all away.
    test::key("Ctrl+Z");
    EXPECT_TRUE(texts().text(Place::Title).isEmpty());
}

TEST_F(TextsTest, AreWrittenByKeysAlone) {
    const std::string path = logo();
    // The same work without the pointer: the texts, a variable, two pictures of which one is
    // deleted, and the remaining one moved and widened.
    test::onDialog([&](QWidget&) {
        test::key("Ctrl+R");
        test::type("a");
        test::key("Ctrl+B");
        test::type("b");
        test::key("Return");
        test::key("Tab");
        test::key("Alt+N");
        choose("V R");
        // One step to the left takes in the whole variable, so that the next key slants all of it
        // but not the tab before it.
        test::key("Shift+Left");
        test::key("Ctrl+I");
        for (int i = 0; i < 2; ++i) {
            // Set before the menu is opened, as its entry P brings up the window that asks for the
            // file.
            test::onDialog([&](QWidget&) {
                test::type(path);
                test::key("Return");
            });
            test::key("Alt+N");
            choose("P");
        }
        test::key("Delete");  // the second one
        test::key("F6");
        // Each arrow counts 4 pixels: one to the right and two down move the corner to (4, 8), and
        // Shift widens the picture from 64 to 68. That gives the right edge 72 and the lower edge
        // 40 expected below.
        for (const char* key : {"Right", "Down", "Down", "Shift+Right", "Escape"}) test::key(key);
        // Agrees to the dialog from within the editor, where Return alone begins a paragraph.
        test::key("Ctrl+Return");
    });
    test::choose(EditFooter);
    EXPECT_EQ(shown(Place::Footer), "ab\n\t[Current Row]");
    const texts::RichText footer = texts().text(Place::Footer);
    EXPECT_EQ(footer.paragraphs[0].align, formats::Align::Right);
    EXPECT_TRUE(footer.paragraphs[1].runs.back().font.italic);
    EXPECT_FALSE(footer.paragraphs[1].runs.front().font.italic);
    ASSERT_EQ(footer.pictures.size(), 1U);
    EXPECT_EQ(footer.pictures[0].place, (page::Rect{4, 8, 72, 40}));
}

TEST_F(TextsTest, StayAsTheyWereWhenNothingIsChanged) {
    // The state in the history, which must be the same after OK on an untouched text and after
    // Cancel on a changed one. Neither may leave anything to undo.
    const std::string before = report().report().history().present();
    for (const char* button : {"OK", "Cancel"}) {
        test::onDialog([&](QWidget&) {
            // One side must be a string_view: two plain char pointers would be compared by
            // address, not by their letters.
            if (button == std::string_view("Cancel")) test::type("x");
            test::press(button);
        });
        test::choose(EditTitle);
        EXPECT_EQ(report().report().history().present(), before) << button;
        EXPECT_FALSE(report().report().history().can(report::UndoHistory::Way::Undo)) << button;
    }
}

TEST_F(TextsTest, TakeOnlySizesThatTextsHave) {
    test::onDialog([&](QWidget&) {
        test::type("abc");
        test::key("Ctrl+A");
        // Each size starts from the one before: 5 and 128 are refused, so 24 stays, while 127 is
        // taken.
        for (const auto& [typed, expected] : {std::pair("24", 24), {"5", 24}, {"128", 24}, {"127", 127}}) {
            test::find("Size").setFocus();
            // What is typed must replace the size that is shown, not be added to its digits.
            test::find<QComboBox>("Size").lineEdit()->selectAll();
            test::type(typed);
            // Takes the size and leaves the dialog open for the next round.
            test::key("Return");
            EXPECT_EQ(editor().font().points(), expected) << typed;
        }
        test::press("Cancel");
    });
    test::choose(EditTitle);
}

// Whatever is selected, deleted, cut or pasted, a variable is there whole or not at all.
TEST_F(TextsTest, NeverHalveAVariable) {
    // An editor by itself, without the dialog, so the keys below go straight to it.
    TextEditor editor({600, 200}, texts::usualFont());
    test::open(editor, 640, 240);
    // A fixed seed gives the same row of keys in each run with the same library, so a failure can
    // be repeated.
    std::srand(55);
    constexpr const char* keys[] = {
        "Left",   "Right",  "Shift+Left", "Shift+Right", "Shift+Home",      "Delete", "Backspace", "Ctrl+X", "Ctrl+C",
        "Ctrl+V", "Ctrl+Z", "Return",     "Ctrl+Right",  "Shift+Ctrl+Left", "Home",   "Ctrl+B",    "A",      "Ctrl+V"};
    for (int i = 0; i < 600; ++i) {
        // Every twentieth round, 30 times in all, so that there are variables left to work on
        // after the deletions.
        if (i % 20 == 0) editor.putVariable("Current Row");
        test::key(keys[std::rand() % std::size(keys)]);
        for (const texts::Paragraph& paragraph : editor.text().paragraphs)
            for (const texts::Run& run : paragraph.runs)
                ASSERT_EQ(run.isVariable, run.text == "Current Row") << run.text;
    }
}

TEST_F(TextsTest, ComeFromOtherPrograms) {
    TextEditor editor({600, 200}, texts::usualFont());
    test::open(editor, 640, 240);
    const auto pasted = [&](const char* form, const char* text) {
        // Made with new and not deleted here, because the clipboard takes ownership of it.
        auto* data = new QMimeData;
        data->setData(form, text);
        QApplication::clipboard()->setMimeData(data);
        // Each form is pasted into an empty editor, so nothing remains of the one before.
        editor.setText({});
        test::key("Ctrl+V");
        return toMarkup(editor.text());
    };
    // Read and written again, so that both sides of the comparison are in the same spelling.
    const std::string expected = toMarkup(texts::fromMarkup("<P>a <B>b</B></P>"));
    EXPECT_EQ(pasted("text/html", "<p style='font-family:Arial;font-size:10pt;color:#000000'>a <b>b</b></p>"),
              expected);
    // RTF counts sizes in half points: fs20 is the same 10 points as in the HTML above.
    EXPECT_EQ(pasted("text/rtf", "{\\rtf1{\\fonttbl{\\f0 Arial;}}\\f0\\fs20 a {\\b b}}"), expected);
    EXPECT_EQ(pasted("text/plain", "a b"), toMarkup(texts::fromMarkup("<P>a b</P>")));
}

TEST_F(TextsTest, AreShownAndHidden) {
    // Tells whether the title takes up room: without it a row of the display lies at this point,
    // with it the row is further down.
    const auto rowAtTop = [&] { return page().hit({300, 10}).what == page::Hit::What::Content; };
    {
        grid::Change change(grid(), {support::TextId::UndoTitle, support::TextId::RedoTitle});
        texts().set(Place::Title, texts::fromMarkup("<P>Sales</P>"));
        change.done();
    }
    test::settle();
    // Giving the title a text does not yet show it; that is a change of its own, which is undone
    // by itself below.
    EXPECT_TRUE(rowAtTop());
    test::choose(ShowTitle);
    EXPECT_FALSE(rowAtTop());
    test::key("Ctrl+Z");
    EXPECT_TRUE(rowAtTop());
    test::onDialog([](QWidget&) {
        test::type("2025: ");
        test::press("OK");
    });
    // The title is hidden again, yet a double-click at the top left opens its window. What is
    // typed there goes behind the old text.
    test::doubleClick(paper(), {20, 10});
    EXPECT_EQ(shown(Place::Title), "Sales2025: ");
}

// From the top down header, title, layers and displays, at the bottom the footer; on the screen title and layers only.
TEST_F(TextsTest, StandRoundTheDisplays) {
    {
        grid::Change change(grid(), {support::TextId::UndoTitle, support::TextId::RedoTitle});
        texts().set(Place::Header,
                    texts::fromMarkup("<P Align=Right><I>Confidential</I>, <Var>Date(yyyy-MM-dd)</Var></P>"));
        texts().set(Place::Title,
                    texts::fromMarkup("<P Align=Center><Font Size=5><B>Sales of <Var>Current Row</Var> in "
                                      "<Var>Current Layer</Var></B></Font></P><P Align=Center>What all "
                                      "branches have sold, before returns and discounts, as the shops "
                                      "have told it on the last day of each month, and as it was counted "
                                      "again at the end of the year</P>"));
        texts().set(Place::Footer, texts::fromMarkup("<P Align=Center><Var>Page #</Var></P>"));
        change.done();
    }
    // The last dimension of the cube goes into the layers, so that there is something to show
    // between title and display.
    const QmdsId years = grid().cube().dimensions().back().root().id();
    grid::Change layers(grid(), grid::UndoText::AddCategory);
    ASSERT_EQ(grid().edit().insert({grid::AxisId::Layers, -1, 0}, {&years, 1}, grid::Insert::Replace),
              grid::Outcome::Done);
    layers.done();
    // What is met from the top down, by the middle of the paper.
    const auto met = [&] {
        test::settle();
        std::vector<const page::Frame*> frames;
        // Points without a frame are passed over, and a frame met several times running counts
        // once. A frame lower than 4 pixels could be missed.
        for (int y = 0; y < paper().height(); y += 4)
            if (const page::Frame* frame = page().hit(report().view().point({paper().width() / 2.0, double(y)})).frame)
                if (frames.empty() || frames.back() != frame) frames.push_back(frame);
        return frames;
    };
    test::picture(window, "screen");
    // Title, layers and the one display; header and footer do not show on the screen.
    EXPECT_EQ(met().size(), 3U);
    test::choose(AddDisplay);
    test::picture(window, "two displays");
    test::choose(ViewPageLayout);
    test::picture(window, "page");
    const std::vector<const page::Frame*> frames = met();
    // The checks below read the second frame and the last one, so the list must be long enough.
    ASSERT_GE(frames.size(), 4U);
    EXPECT_EQ(frames.front()->role(), page::Role::Strip);
    EXPECT_EQ(frames[1]->role(), page::Role::Strip);
    EXPECT_EQ(frames.back()->role(), page::Role::Footer);
}

TEST_F(TextsTest, BeginNewReports) {
    test::onDialog([](QWidget& dialog) {
        // Five pages on from the first, where the Header button is expected; another page put in
        // before it changes this number.
        for (int page = 0; page < 5; ++page) test::key("Ctrl+PgDown");
        test::checkWindow(dialog);
        test::onDialog([](QWidget&) {
            test::type("Confidential");
            test::press("OK");
        });
        test::press("Header");
        test::picture(dialog, "preferences");
        test::press("OK");
    });
    test::choose(ShowPreferences);
    const std::string other = settings.file("other.mdc");
    // The preferences serve new reports, not the one already open, so a copy of the cube is opened
    // to begin one.
    std::filesystem::copy_file(path, other);
    ReportWindow* report = window.openArgument("/R=" + other);
    ASSERT_TRUE(report);
    EXPECT_EQ(toMarkup(report->view().texts().text(Place::Header)), toMarkup(texts::fromMarkup("<P>Confidential</P>")));
}

}  // namespace
}  // namespace windows
