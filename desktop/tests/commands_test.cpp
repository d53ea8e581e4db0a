// Who answers commands, and where they appear.
#include <gtest/gtest.h>
#include <QAction>
#include <QApplication>
#include <QDir>
#include <QFile>
#include <QLineEdit>
#include <QMenu>
#include <QMenuBar>
#include <QPointer>
#include <QScreen>
#include <QTest>
#include <QToolBar>
#include <QtTest/QTest>

#include "desktop/commands/recentfiles.h"
#include "desktop/commands/toolbars.h"
#include "desktop/dialogs/busy.h"
#include "desktop/frames/framearea.h"
#include "desktop/frames/mainwindow.h"
#include "desktop/frames/remembered.h"
#include "desktop/lists/tree.h"
#include "desktop/testing/testing.h"
#include "desktop/text.h"
#include "platform/log/log.h"
#include "platform/paths/paths.h"

namespace desktop {
namespace {

// Runs a main window through keys, menus and dialogs, and compares what its commands write to a
// log with what is expected. Answering supplies handlers that write its name and the command's
// number. View sets one of these between an item and a document, and Window hands over those of
// the program, so a command goes to the first that answers it, from the selection through the view
// to the program. Settings outlive a window: the tests of arranged toolbars and menus destroy a
// first window at the end of a block and look at what a second one restores.
enum Id : int { EditMenu = 1, Remove, Rename, Save, Bars };
// The numbers turn up in the log: Remove is 2, Rename 3 and Save 4. Remove has a plain key that a
// text field uses as well, while Save has one with Ctrl; the first test relies on that difference.
constexpr Command Table[] = {{EditMenu, "&Edit"},
                             {Remove, "&Delete", "Deletes it.\nDelete", "Del", "edit-delete"},
                             {Rename, "&Rename", "", "F2"},
                             {Save, "&Save", "", "Ctrl+S"},
                             {Bars, "Toolbars"}};

// Notes which commands it was given.
struct Answering : CommandTarget {
    // Name and id are copied into the handler, but the log is held by reference and must outlive
    // it. The state is read through `this`, so a copy of the object would still report the state
    // of the original.
    Answering(std::string name, std::vector<std::string>& log, std::vector<int> ids) {
        for (const int id : ids)
            list.push_back(
                {id, [&log, name, id] { log.push_back(name + " " + std::to_string(id)); }, [this] { return state; }});
    }
    // The span points into the list. Tests add or clear handlers between calls, which makes a span
    // from before invalid.
    std::span<const Handler> handlers() override { return list; }
    std::vector<Handler> list;
    // Shared by the handlers made in the constructor, so one change here disables or renames them
    // all. Handlers that tests add themselves don't use it.
    CommandState state;
};

// `own` is used without a check and must be set before the view is opened in a window. `item` and
// `document` may stay null, which stands for no selection and nobody further to ask.
struct View : QWidget, CommandTarget {
    std::span<const Handler> handlers() override { return own->handlers(); }
    CommandTarget* selected() override { return item; }
    CommandTarget* next() override { return document; }
    Answering* own = nullptr;
    CommandTarget* item = nullptr;
    CommandTarget* document = nullptr;
};

class Window : public MainWindow {
  public:
    // The program is kept by reference, so tests declare it before the window and it is destroyed
    // after it.
    explicit Window(CommandTarget& program) : MainWindow("Commands"), program_(program) {
        commands().add(Table);
        commands().setMenu(EditMenu, {Remove, Rename, Save, Bars});
        // Filled by a function instead of a fixed list: where Bars stands in the menu, the
        // toolbars' own names appear, such as "Standard".
        commands().setList(Bars, [this] { return toolbars().entries(); });
        showMenus({EditMenu});
        // Makes three actions, as the separator counts as one. The tests below compare with this
        // 3, or with 4 after one item was added.
        bar = addToolbar("Standard", {Save, Separator, Remove});
    }
    std::span<const Handler> handlers() override { return program_.handlers(); }
    QToolBar* bar;

  private:
    CommandTarget& program_;
};

// Remove is known to item, view and program, Rename to view, document and program, Save to the
// program alone. The expected log thus shows for each command that the nearest one wins.
TEST(Commands, AreAnsweredFromTheSelectionToTheProgram) {
    std::vector<std::string> log;
    Answering item("item", log, {Remove}), own("view", log, {Remove, Rename}), document("document", log, {Rename}),
        program("program", log, {Remove, Rename, Save});
    Window window(program);
    auto* view = new View;
    view->own = &own;
    view->document = &document;
    view->setFocusPolicy(Qt::StrongFocus);
    auto* text = new QLineEdit(view);
    window.area().open(view, 1, "View");
    test::open(window, 600, 400);
    view->setFocus();

    view->item = &item;
    test::key("Del");
    view->item = nullptr;
    test::key("Del");
    test::chooseEntry("Edit/Rename");
    test::key("Ctrl+S");
    EXPECT_EQ(log, (std::vector<std::string>{"item 2", "view 2", "view 3", "program 4"}));

    // One state everywhere, asked anew once something has changed.
    own.state = CommandState(false);
    own.state.caption = "&Delete Level";
    // The state is plain data that reports nothing when it is written, so the window has to be
    // told. settle() then lets the actions catch up before they are looked at.
    window.commands().changed();
    test::settle();
    // The toolbar holds this very action, so its text and enabled state are those of the button,
    // too.
    QAction* remove = window.commands().action(Remove);
    EXPECT_TRUE(window.bar->actions().contains(remove));
    EXPECT_FALSE(remove->isEnabled());
    EXPECT_EQ(remove->text(), "&Delete Level");
    log.clear();
    // The view's disabled Remove ends the search. If it went on, the program would write "program
    // 2".
    test::key("Del");
    EXPECT_TRUE(log.empty());

    // While text is typed the key is the text's, also where the command could be run.
    own.state = {};
    text->setText("ab");
    text->setFocus();
    // With the cursor before "ab", Del takes the "a" and leaves "b".
    text->setCursorPosition(0);
    test::key("Del");
    EXPECT_EQ(text->text(), "b");
    EXPECT_TRUE(log.empty());
    // Keys come from the desktop's active window, also when Qt has missed which one that is.
    QApplication::setActiveWindow(nullptr);
    log.clear();
    // Sent to the native window itself, because QApplication names no active window at this point.
    QTest::keyClick(window.windowHandle(), Qt::Key_S, Qt::ControlModifier);
    EXPECT_EQ(log, std::vector<std::string>{"program 4"});
    view->setFocus();
    log.clear();
    // And with no view that answers it, a plain key does nothing, though the program would.
    own.list.clear();
    view->document = nullptr;
    view->setFocus();
    test::key("Del");
    EXPECT_TRUE(log.empty());
}

// The handler for Save throws an error that carries another one inside. Both texts must reach the
// details of the message and the log file, and a second dialog would fail the test, as none is
// awaited.
TEST(Commands, ThatThrowAreToldOnceAndTheWindowGoesOn) {
    std::vector<std::string> log;
    Answering program("program", log, {Rename});
    program.list.push_back({Save, [] {
                                try {
                                    throw std::runtime_error("no room");
                                } catch (...) {
                                    // Called inside the catch block, because it wraps the
                                    // exception that is being handled there: "not saved" outside,
                                    // "no room" within.
                                    std::throw_with_nested(std::runtime_error("not saved"));
                                }
                            }});
    Window window(program);
    test::open(window, 600, 400);
    test::onDialog([](QWidget&) {
        test::press("Details");
        EXPECT_NE(test::find("details").property("plainText").toString().indexOf("no room"), -1);
        test::press("OK");
    });
    test::choose(Save);
    test::choose(Rename);
    // Save threw before it could write anything, so the one entry is from Rename, which still runs
    // afterwards.
    EXPECT_EQ(log.size(), 1u);
    const auto logged = platform::readFile(platform::Log::ofProcess().files().back());
    EXPECT_NE(logged->find("\tnot saved\n"), std::string::npos);
    EXPECT_NE(logged->find("\tno room\n"), std::string::npos);
}

// Work that takes a while lets windows paint, and with that also go away.
TEST(Menus, StayUntilWhatTheyStartedHasEnded) {
    std::vector<std::string> log;
    Answering program("program", log, {});
    // Becomes null by itself when the menu is deleted, which lets the handler below see whether
    // its menu is still there.
    QPointer<QMenu> menu;
    program.list.push_back({Save, [&] {
                                Busy busy("Saving");
                                // Runs the event loop in the middle of the command, so a deletion
                                // that is due could happen here.
                                QTest::qWait(60);
                                busy.step();
                                log.push_back(menu ? "ended" : "gone");
                            }});
    Window window(program);
    test::open(window, 600, 400);
    for (int round = 0; round < 2; ++round) {
        // Has to return while the menu is still open, since the next lines find it and click its
        // entry.
        window.commands().popUp(std::array{int{Save}}, window.mapToGlobal(QPoint(50, 50)));
        menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        ASSERT_TRUE(menu);
        QTest::mouseClick(menu, Qt::LeftButton, {}, menu->actionGeometry(menu->actions().front()).center());
        test::settle();
    }
    EXPECT_EQ(log, (std::vector<std::string>{"ended", "ended"}));
    EXPECT_FALSE(menu);
}

TEST(Toolbars, AreThereAgainAsTheUserArrangedThem) {
    std::vector<std::string> log;
    Answering program("program", log, {Remove, Rename, Save});
    const std::string made = platform::joinPath(platform::temporaryFolder(), "launched file");
    // A file left by an earlier run would satisfy the wait at the end without anything having been
    // launched.
    QFile::remove(QString::fromStdString(made));
    {
        Window window(program);
        window.toolbars().setCopies({"Nothing", "Selections"}, {});
        test::open(window, 600, 400);
        // The inner dialog is prepared inside the outer one's handler, before the button that
        // opens it is pressed.
        test::onDialog([&](QWidget& dialog) {
            test::onDialog([&](QWidget& item) {
                test::checkWindow(item);
                test::pick("Copy first", "Selections");
                test::enter("Caption", "Touch");
                test::enter("Program", "touch");
                // The path has a space in it, so it is quoted to reach the program as one
                // argument.
                test::enter("Arguments", "\"" + made + "\"");
                test::press("OK");
            });
            test::press("New Launch Item");
            test::press("Add");
            test::press("Up");
            test::checkWindow(dialog);
            test::press("OK");
        });
        window.toolbars().customize(&window);
        EXPECT_EQ(window.bar->actions().size(), 4);
        window.toolbars().show("Standard", false);
    }
    Window window(program);
    test::open(window, 600, 400);
    EXPECT_TRUE(window.bar->isHidden());
    test::chooseEntry("Edit/Standard");
    EXPECT_FALSE(window.bar->isHidden());
    ASSERT_EQ(window.bar->actions().size(), 4);
    QAction* touch = nullptr;
    for (QAction* action : window.bar->actions())
        if (action->text() == "Touch") touch = action;
    ASSERT_TRUE(touch);
    std::size_t copied = 0;
    // "Selections" is the second choice, so its place is 1. The count starts at 0, which would
    // also be the place of "Nothing".
    window.toolbars().setCopies({"Nothing", "Selections"}, [&](std::size_t place) { copied = place; });
    touch->trigger();
    EXPECT_EQ(copied, 1u);
    // The program runs in a process of its own, so its file may appear some time after trigger()
    // has returned.
    EXPECT_TRUE(QTest::qWaitFor([&] { return QFile::exists(QString::fromStdString(made)); }));
    QFile::remove(QString::fromStdString(made));
}

TEST(Menus, AreThereAgainAsTheUserArrangedThem) {
    std::vector<std::string> log;
    Answering program("program", log, {Remove, Rename, Save});
    // Writes the menu as one line: a space after each text, and "|" for a separator, which has no
    // text. Mnemonics stay in, as in "&Delete &Save |Standard ".
    const auto entries = [](Window& window) {
        std::string texts;
        for (const QAction* action : window.menuBar()->actions()[0]->menu()->actions())
            texts += utf8(action->text()) + (action->isSeparator() ? "|" : " ");
        return texts;
    };
    // `arrange` is held by reference, which works because the dialog is run and closed before
    // customize() returns.
    const auto customize = [](Window& window, const std::function<void()>& arrange) {
        test::onDialog([&](QWidget&) {
            test::pick("toolbar", "Edit menu");
            arrange();
            test::press("OK");
        });
        window.toolbars().customize(&window);
    };
    {
        Window window(program);
        test::open(window, 600, 400);
        customize(window, [] {
            auto& shown = test::find<Tree>("shown");
            // Row 1 is Rename, between Delete and Save. Once it is removed, the separator is
            // expected behind Save.
            shown.setCurrentIndex(shown.model()->index(1, 0));
            test::press("Remove");
            test::press("Add Separator");
        });
        test::chooseEntry("Edit/Save");
        EXPECT_EQ(entries(window), "&Delete &Save |Standard ");
    }
    Window window(program);
    test::open(window, 600, 400);
    test::chooseEntry("Edit/Save");
    EXPECT_EQ(entries(window), "&Delete &Save |Standard ");
    customize(window, [] { test::press("Reset"); });
    test::chooseEntry("Edit/Rename");
    // Save was chosen once in each window. The last entry shows that Reset brought Rename back
    // into the menu.
    EXPECT_EQ(log, (std::vector<std::string>{"program 4", "program 4", "program 3"}));
}

// The damaged values are written before the window is made, so that it finds them when it restores
// itself. It must then have the three actions of its constructor and lie on the screen.
TEST(Toolbars, ComeBackAsTheyWereMadeWhenTheirSettingsAreDamaged) {
    std::vector<std::string> log;
    Answering program("program", log, {Save});
    Remembered("Toolbars").setText("Standard", "no|such|commands");
    Remembered("Main window").setText("Place", "AAAAnonsense");
    Remembered("Launch items").setText("Program1", "no caption");
    Window window(program);
    test::open(window);
    EXPECT_EQ(window.bar->actions().size(), 3);
    EXPECT_TRUE(QApplication::primaryScreen()->geometry().contains(window.geometry()));
}

TEST(RecentFiles, AreListedTheNewestFirst) {
    RecentFiles recent(3);
    // Five calls with four paths, and room for three: the fourth path pushes out old.mdl, and the
    // repeated b.mdl moves to the front instead of being listed twice. That leaves b, R&D, c.
    for (const char* path : {"/a/old.mdl", "/a/b.mdl", "/a/c.mdl", "/a/R&D.mdl", "/a/b.mdl"}) recent.add(path);
    std::string opened;
    // A second object reads the list, which shows that it is kept outside of the first.
    const auto entries = RecentFiles(3).entries([&](const std::string& path) { opened = path; });
    ASSERT_EQ(entries.size(), 3u);
    EXPECT_EQ(entries[0].caption, "&1 /a/b.mdl");
    // A single "&" would mark a mnemonic in a menu, so the one in the name is doubled. The handler
    // still gets the path as it is.
    EXPECT_EQ(entries[1].caption, "&2 /a/R&&D.mdl");
    entries[1].run();
    EXPECT_EQ(opened, "/a/R&D.mdl");
    recent.add(".");
    EXPECT_EQ(recent.paths().front(), utf8(QDir::currentPath())) << "the next start may be in another folder";
}

}  // namespace
}  // namespace desktop
