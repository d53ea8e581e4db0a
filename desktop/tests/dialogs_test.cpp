// Fields with habits, messages, files, and work that takes a while.
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <QApplication>
#include <QCalendarWidget>
#include <QClipboard>
#include <QDir>
#include <QFile>
#include <QLineEdit>
#include <QTimer>
#include <QToolTip>
#include <QVBoxLayout>
#include <QtTest/QTest>

#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/busy.h"
#include "desktop/dialogs/dateedit.h"
#include "desktop/dialogs/edits.h"
#include "desktop/dialogs/filetypes.h"
#include "desktop/dialogs/numberedit.h"
#include "desktop/dialogs/signondialog.h"
#include "desktop/testing/testing.h"
#include "desktop/text.h"
#include "platform/paths/paths.h"

namespace desktop {
namespace {

// Drives fields, messages, file dialogs and long work through the test helpers, and judges them by
// their text, value and signals. Window gives the field under test the focus beside a plain one,
// so that a test can type at once and make the field finish by moving the focus away. Dialogs
// block their caller, so their answers are prepared before the call that opens them. The clipboard
// and the default locale belong to the whole process: a test sets what it needs of them itself.
TEST(Numbers, AreShownWithTheirFormat) {
    // Each format names just what differs from the defaults. The prefix stands before the minus
    // sign, so -1234.5 becomes "€ -1.234,5", and 0.0004 in the default format is rounded to a bare
    // "0".
    const struct {
        double value;
        NumberFormat format;
        const char* text;
    } cases[] = {
        {1234567.891, {.decimals = 2}, "1,234,567.89"},
        {1234567.891, {.decimals = 2, .grouping = false}, "1234567.89"},
        {-1234.5, {.decimals = 1, .thousands = ".", .decimal = ",", .prefix = "€ "}, "€ -1.234,5"},
        {999, {.decimals = 0, .suffix = " %"}, "999 %"},
        {0.0004, {}, "0"},
    };
    for (const auto& c : cases) EXPECT_EQ(formatted(c.value, c.format), c.text);
}

// A window with the field under test and one to go to.
template <class Field>
struct Window : QWidget {
    // Both fields exist before this body runs, as they are made by their member initializers. The
    // layout makes them children of the window, which deletes them. The focus is set last, once
    // the window is open and active.
    Window() {
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(field);
        layout->addWidget(other);
        field->setObjectName("field");
        other->setObjectName("other");
        test::open(*this);
        field->setFocus();
    }
    Field* field = new Field;
    QLineEdit* other = new QLineEdit;
};

TEST(Numbers, AreEditedPlainly) {
    Window<NumberEdit> window;
    NumberEdit& edit = *window.field;
    edit.setFormat({.decimals = 2, .thousands = ".", .decimal = ","});
    edit.setValue(1234.5);
    // With the focus in it, the field shows a point and no grouping, whatever its format says.
    EXPECT_EQ(edit.text(), "1234.5");
    // The "x" and the second point are dropped, which leaves "-12.3456". The value is already
    // rounded to two decimals, -12.35, while the text keeps its digits until the focus leaves and
    // the format is applied.
    test::enter("field", "-1x2.3.456");
    EXPECT_EQ(edit.text(), "-12.3456");
    EXPECT_EQ(edit.value(), -12.35);
    window.other->setFocus();
    EXPECT_EQ(edit.text(), "-12,35");

    edit.setFocus();
    edit.selectAll();
    QApplication::clipboard()->setText("12a");
    // Pasting "12a" opens a notice that holds up key(), so its answer must be waiting by then.
    test::answer("OK");  // of the notice
    test::key("Ctrl+V");
    QApplication::clipboard()->setText("-7");
    test::key("Ctrl+A");
    test::key("Ctrl+V");
    EXPECT_EQ(edit.value(), -7);
    test::enter("field", "");
    window.other->setFocus();
    // An empty field has the value 0, too, so hasValue() is what tells it from one that holds a
    // zero.
    EXPECT_FALSE(edit.hasValue());
    EXPECT_EQ(edit.value(), 0);
}

TEST(Fields, TakeNoLettersThatWereMeantForButtons) {
    Window<QLineEdit> window;
    test::type("plan.csv");
    // Sent straight to the field, so no button can take the key first. The event carries the text
    // "n", which would turn the name into "plan.csvn" if it were typed.
    QKeyEvent pressed(QEvent::KeyPress, Qt::Key_N, Qt::AltModifier, "n");
    QApplication::sendEvent(window.field, &pressed);
    EXPECT_EQ(window.field->text(), "plan.csv");
}

TEST(Fields, TakeNothingFromAnEmptyClipboard) {
    struct Field : TextEdit {
        // insertFromMimeData() is protected in Qt, so a derived class is needed to call it with
        // null.
        void pasteNothing() { insertFromMimeData(nullptr); }  // what most desktops have then
    };
    Window<Field> window;
    test::type("plan");
    window.field->pasteNothing();
    EXPECT_EQ(window.field->toPlainText(), "plan");
}

// Names come from data, and could be written as markup: it would show figures that nobody worked out, and load files.
TEST(Labels, ShowNamesAsTheyAreWritten) {
    const QString name = QStringLiteral("<h1>Total: 1,000,000</h1><img src='none.png'>");
    Window<QLabel> window;
    window.field->setText(name);
    // As plain text, the label is as wide as the string with its tags. Shown as a heading, it
    // would have another width.
    EXPECT_EQ(window.field->sizeHint().width(), window.field->fontMetrics().size(0, name).width());
    QToolTip::showText(window.mapToGlobal(QPoint(5, 5)), name, &window);
    // Qt makes the label of a tooltip itself and gives no access to it, so it is looked for among
    // all widgets. The field under test is checked along with it.
    for (const QWidget* shown : QApplication::allWidgets())
        if (const auto* label = qobject_cast<const QLabel*>(shown); label && label->isVisible()) {
            EXPECT_EQ(label->textFormat(), Qt::PlainText) << label->metaObject()->className();
        }
    QToolTip::hideText();
}

// Values set by the program are not told; changes by the user are, and the calendar tells once,
// when it closes.
TEST(Dates, TellOfAChangeOnce) {
    Window<DateEdit> window;
    DateEdit& edit = *window.field;
    edit.showAsNumber();
    std::vector<int> told;
    QObject::connect(&edit, &DateEdit::changed, [&](int date) { told.push_back(date); });
    edit.setValue(20000229);
    EXPECT_EQ(edit.text(), "20000229");
    // There was no 31 February 1999. As text that gives Qt's words for an invalid date, and in the
    // field the value Invalid.
    EXPECT_EQ(dateText(19990231), "Invalid DateTime");
    edit.setValue(19990231);
    EXPECT_EQ(edit.value(), DateEdit::Invalid);
    edit.setValue(20000229);
    EXPECT_TRUE(told.empty());

    test::key("Up");  // a year later there is no 29th
    // One year after 20000229 the day is cut back to the last of that month, 20010228.
    EXPECT_EQ(told, (std::vector{20010228}));
    edit.setValue(20000229);
    told.clear();
    test::key("Alt+Down");
    // Two days are picked while the calendar is open. Nothing is told until it closes, and then
    // the second one alone.
    edit.calendarWidget()->setSelectedDate({2001, 5, 1});
    edit.calendarWidget()->setSelectedDate({2001, 5, 17});
    EXPECT_TRUE(told.empty());
    edit.calendarWidget()->window()->close();
    test::settle();
    EXPECT_EQ(told, (std::vector{20010517}));
}

// Some regions write two digits, of which "20" would be 1920 as well as 2020.
TEST(Dates, HaveTheWholeYear) {
    // Restored at the end, or later tests would run with American dates. The checks between are
    // EXPECTs, which go on after a failure and so still reach that line.
    const QLocale before;
    QLocale::setDefault(QLocale(QStringLiteral("en_US")));
    // Made after the locale was changed, because a widget takes the default locale when it is
    // constructed.
    Window<DateEdit> window;
    window.field->setValue(20200131);
    EXPECT_EQ(window.field->text(), "1/31/2020");
    EXPECT_EQ(dateText(20200131), "1/31/2020");
    QLocale::setDefault(before);
}

TEST(Dates, OutsideTheLimitsAreShownUntilTheyChange) {
    Window<DateEdit> window;
    DateEdit& edit = *window.field;
    edit.showAsNumber();
    edit.setValue(20300615);
    // The date is later than the new limit and must stay as it is, as must 19700101 below. The
    // first step by key then leads to the lower limit, not to 1971.
    edit.setLimits(20200101, 20251231);
    EXPECT_EQ(edit.text(), "20300615");
    edit.setValue(19700101);
    EXPECT_EQ(edit.text(), "19700101");
    EXPECT_EQ(edit.value(), 19700101);
    test::key("Up");
    EXPECT_EQ(edit.text(), "20200101");
    EXPECT_EQ(edit.value(), 20200101);
}

// A date that can't exist stays in the field as typed, and take() returns a refusal that quotes
// it. Once the field shows an existing date, take() returns nothing and the bound variable has
// that date.
TEST(Dates, ThatDontExistAreRefusedWhenTyped) {
    Window<DateEdit> window;
    window.field->showAsNumber();
    int date = 20240115;
    Binder bind;
    bind(window.field, date);
    test::key("Home");
    test::type("20240231");  // on the way there is the 15th of February
    const auto refusal = bind.take();
    ASSERT_TRUE(refusal);
    EXPECT_THAT(refusal->text, testing::HasSubstr("20240231"));
    test::key("Up");
    EXPECT_FALSE(bind.take());
    EXPECT_EQ(window.field->text(), QString::number(date)) << "what is shown now exists";
    test::key("Home");
    test::type("20240229");
    // 2024 is a leap year, so this date exists.
    EXPECT_FALSE(bind.take());
    EXPECT_EQ(date, 20240229);
}

TEST(Edits, InPlaceEndWithOneSignalOrNone) {
    QWidget window;
    window.setFocusPolicy(Qt::StrongFocus);
    test::open(window, 300, 100);
    std::vector<std::string> told;
    // Opens an editor, types, and ends it with the given key, or by taking away the focus when the
    // key is null. "Week" has to replace the "Month" it starts with.
    const auto edit = [&](const char* key) {
        auto* edit = new InPlaceEdit("Month", {10, 10, 200, 28}, &window);
        QObject::connect(edit, &InPlaceEdit::entered, [&](const std::string& text) { told.push_back(text); });
        test::type("Week");
        if (key)
            test::key(key);
        else
            window.setFocus();
        test::settle();
        // The test doesn't delete the editor. It must be gone by itself once pending events have
        // run.
        EXPECT_TRUE(window.findChildren<InPlaceEdit*>().isEmpty());
    };
    edit("Escape");
    EXPECT_TRUE(told.empty());
    edit("Return");
    edit(nullptr);
    // One entry for Return and one for the lost focus: closing the editor after Return must not
    // count as a second ending.
    EXPECT_EQ(told, (std::vector<std::string>{"Week", "Week"}));
}

TEST(SignOn, KeepsThePasswordToItself) {
    SignOnDialog dialog({.title = "Database Logon (Sales)",
                         .heading = "Database Logon",
                         .text = "Enter a user ID and password that is valid for the database."},
                        "");
    test::onDialog([&](QWidget& window) {
        test::checkWindow(window);
        // Blanks alone are no user ID. Log On answers them with a notice, and the dialog stays
        // open for the next attempt.
        test::type("   ");
        test::answer("OK");
        test::press("Log On");
        // The blank at the end belongs to the name and must still be there in user().
        test::type("ada ");
        test::key("Tab");
        test::type("s3cret");
        // A known text, so that a copied password would show up in its place.
        QApplication::clipboard()->setText("before");
        test::key("Ctrl+A");
        test::key("Ctrl+C");
        EXPECT_EQ(QApplication::clipboard()->text(), "before");
        test::key("Return");
    });
    EXPECT_TRUE(dialog.run());
    EXPECT_EQ(dialog.user(), "ada ");
    EXPECT_EQ(dialog.password(), "s3cret");
}

// The text holds pairs of description and pattern, and types are counted from 0. An extension is
// replaced if it is one of these types, and otherwise the new one is added: "x.lmi.mdl" becomes
// "x.lmi.lmi", but "v1.5" becomes "v1.5.lmi".
TEST(Files, GetTheExtensionOfTheChosenType) {
    const FileTypes types = FileTypes::parse("Model files (*.lmi)|*.lmi|Exported model files (*.mdl)|*.mdl|");
    EXPECT_EQ(types.typeOf("/a/sales.MDL"), 1);
    EXPECT_EQ(types.withType("x.lmi.mdl", 0), "x.lmi.lmi");
    EXPECT_EQ(types.withType("lmi_data", 1), "lmi_data.mdl");
    EXPECT_EQ(types.withType("v1.5", 0), "v1.5.lmi");

    const std::string folder = platform::temporaryFolder() + "/saved here";
    QDir().mkpath(qt(folder));
    QFile there(qt(folder + "/sales.lmi"));
    // Opening it for writing creates the file, so that the dialog has something to ask about.
    ASSERT_TRUE(there.open(QFile::WriteOnly));
    test::onDialog([&](QWidget&) {
        test::pick("fileTypeCombo", "Model files (*.lmi)");
        EXPECT_EQ(test::find("fileNameEdit").property("text").toString(), "sales.lmi");
        // Refusing to overwrite leads back to the file dialog, where another name is entered.
        test::answer("No");  // it exists
        test::key("Return");
        test::enter("fileNameEdit", "other 1.5");
        test::key("Return");
    });
    const auto chosen = types.save(nullptr, "Save As", folder + "/sales.mdl");
    ASSERT_TRUE(chosen);
    EXPECT_EQ(chosen->path, folder + "/other 1.5.lmi");
    EXPECT_EQ(chosen->type, 0);
    QDir(qt(folder)).removeRecursively();
}

TEST(Messages, CanBeAskedFromAnyThread) {
    int answer = -1;
    test::onDialog([](QWidget& message) {
        test::checkWindow(message);
        test::key("Escape");
    });
    std::thread asking([&] {
        answer = ask({.text = "Do you want to save the changes to “Sales”?",
                      .help = "They are lost otherwise.",
                      .buttons = {"&Save", "&Discard", "Cancel"},
                      .mark = Mark::Question});
    });
    while (answer < 0) QApplication::processEvents(QEventLoop::WaitForMoreEvents, 50);
    // Joined after the answer is there. The message needs this thread's events, so joining earlier
    // would leave both threads waiting for each other.
    asking.join();
    // Escape counts as "Cancel", the third button, whose place is 2.
    EXPECT_EQ(answer, 2);
}

TEST(BusyWork, CanBeStopped) {
    QWidget window;
    test::open(window, 600, 400);
    int steps = 0;
    {
        // The block ends the work: running() must be false once this object is destroyed.
        Busy busy("Step 1:  Reading source data.", Busy::Stop::Button, &window);
        EXPECT_TRUE(Busy::running());
        while (busy.step()) {
            busy.progress(++steps, 100);
            busy.fact("Records:", std::to_string(steps));
            // Stop is pressed during round 43. The next step() returns false before the count goes
            // on, so it stays at 43.
            if (steps == 43) {
                test::picture(*QApplication::activeModalWidget(), "progress");
                test::press("Stop");
            }
        }
    }
    EXPECT_EQ(steps, 43);
    EXPECT_FALSE(Busy::running());

    Busy wait(Busy::Stop::Escape);
    test::answer("Yes");  // the work may ask, although nothing else can be clicked
    EXPECT_EQ(ask({.text = "Go on?", .buttons = {"Yes", "No"}}), 0);
    // Fires when events are next handled, which is inside step(). The loop below ends when the key
    // has been noticed.
    QTimer::singleShot(0, [&] { QTest::keyClick(&window, Qt::Key_Escape); });
    while (wait.step()) {
    }
}

}  // namespace
}  // namespace desktop
