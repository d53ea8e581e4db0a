// The program's start: with files, after a crash, and for the first time.
#include <filesystem>
#include <fstream>

#include <QLabel>
#include <QThread>
#include <QTimer>
#include <QtTest/QTest>

#include "client/support/archive.h"
#include "client/windows/program/help.h"
#include "client/windows/program/oldmenu.h"
#include "client/windows/program/startoptions.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/tests/windowfixture.h"
#include "desktop/commands/toolbars.h"
#include "desktop/dialogs/busy.h"
#include "platform/settings/settings.h"

namespace windows {
namespace {

using namespace desktop;

TEST(StartOptions, LeaveNamesWhole) {
    // "-may" and "-dde" also occur inside the names. Only an argument that is a switch as a whole
    // may be taken out; the files stay complete and in order. The cast is needed because the
    // parser takes arguments of the type that `main` gets.
    const char* arguments[] = {"-nologo", "/E=/my cubes/sales-may.mdc", "x-dde.qmx", "-dde"};
    const StartOptions options = StartOptions::parse({const_cast<char* const*>(arguments), 4});
    EXPECT_EQ(options.files, (std::vector<std::string>{"/E=/my cubes/sales-may.mdc", "x-dde.qmx"}));
    EXPECT_TRUE(options.handsOver);
    EXPECT_FALSE(options.showsSplash);
}

// Only builds the cube file, in place of the set-up of the base class, so that a test opens the
// window and starts the program itself.
class StartTest : public WindowTest {
  protected:
    void SetUp() override { salescube::build(cube::DataServer().client(), path); }
};

TEST_F(StartTest, WelcomesAndRemembersWhatIsPreferred) {
    test::open(window, 1000, 700);
    test::onDialog([](QWidget& dialog) {
        test::checkWindow(dialog);
        // The box is ticked at first, so the press clears it, and closing the dialog is enough to
        // store that.
        test::press("Show this dialog at startup");
        test::press("Close");
    });
    window.start({});
    EXPECT_FALSE(report::Preferences::read().showsWelcome);
    window.start({});  // no dialog comes

    test::onDialog([](QWidget& sheet) {
        test::checkWindow(sheet);
        test::press("Create an explorer report by default");
        test::press("OK");
    });
    test::choose(ShowPreferences);
    // No mode is given, so the preferred one decides.
    ASSERT_TRUE(window.open(path));
    EXPECT_EQ(grid().mode(), grid::Mode::Explorer);
}

// A copy whose program no longer holds it is what a crash leaves.
TEST_F(StartTest, OffersWhatACrashLeft) {
    namespace fs = std::filesystem;
    test::open(window, 1000, 700);
    window.start({"/E=" + path}, false);
    test::doubleClick(paper(), heading("Drinks"));
    const std::string drilled = text();
    test::key("Ctrl+Z");  // a change waits for the copy of the one before
    const fs::path folder = fs::path(settings.path()) / "recovery", left = folder / "left.qmx.save";
    // Takes the first file in the folder, which is the copy of the report open now. Under another
    // name it stays behind when the report is closed.
    fs::copy_file(fs::directory_iterator(folder)->path(), left);
    test::answer("Discard");
    test::key("Ctrl+W");
    ASSERT_FALSE(window.active());

    // The answers are used in the order in which the dialogs come: first the question about the
    // copy, then the welcome. "Later" must keep the file for the next start.
    test::answer("Later");
    test::answer("Close");  // the welcome
    window.start({});
    EXPECT_TRUE(fs::exists(left));
    test::answer("Bring Back");
    window.start({});
    test::settle();
    ASSERT_TRUE(window.active());
    // The copy was taken before the undo reached it, so the drilled report comes back.
    EXPECT_EQ(text(), drilled);
    // It counts as changed, so that closing it asks whether to save.
    EXPECT_TRUE(report().report().isModified());
}

TEST_F(StartTest, TellsThatACopyIsDamaged) {
    test::open(window, 1000, 700);
    std::filesystem::create_directories(settings.file("recovery"));
    // Three kinds of damage: no markup at all, markup that breaks off, and a complete document
    // with no report in it.
    for (const char* content : {"half", "<Document><QuellmarkReport>", "<Document/>"}) {
        // The stream is a temporary and closes at the end of the statement, so the file is
        // complete before the start reads it.
        std::ofstream(settings.file("recovery/half.qmx.save")) << content;
        test::answer("Bring Back");
        test::onDialog([](QWidget&) {
            EXPECT_TRUE(test::find<QLabel>("text").text().contains("is damaged"));
            test::press("OK");
        });
        window.start({});
        EXPECT_FALSE(window.active());
    }
}

// He is asked once for each cube in a run of the program, and giving up opens nothing.
TEST_F(StartTest, SignsOnToAProtectedCube) {
    const cube::DataServer server;
    const QmdsConnection cube = qmdsAlter(server.client(), path.c_str(), nullptr, qmds::CreateSubcube, nullptr, nullptr,
                                          nullptr, nullptr, nullptr, nullptr);
    // The password holds for the file once it is committed, and the connection is closed before
    // the window opens the cube.
    ASSERT_EQ(qmdsSetPassword(cube, server.client(), "sesame"), qmds::StatusOk);
    ASSERT_EQ(qmdsCommit(cube), qmds::StatusOk);
    ASSERT_EQ(qmdsClose(cube), qmds::StatusOk);
    test::open(window, 1000, 700);
    const auto enter = [](const char* password) {
        // Copies the pointer, since the steps run only after `enter` has returned.
        test::onDialog([=](QWidget& dialog) {
            test::checkWindow(dialog);
            test::picture(dialog, "signon");
            test::type(password);
            test::press("Sign On");
        });
    };
    test::answer("Cancel");
    EXPECT_FALSE(window.open(path));
    // Two sign-ons wait in order: the wrong password brings the dialog up again for the right one,
    // all within one opening.
    enter("hushhush");
    enter("sesame");
    ASSERT_TRUE(window.open(path));
    // No steps wait for a dialog any more, so this opening has to do without asking.
    EXPECT_TRUE(window.open(path, grid::Mode::Explorer));
    window.active()->report().refreshFromCube();  // asks nobody
}

TEST(Help, OffersTheBooksThatAreThere) {
    const platform::SettingsFolder settings;
    platform::SettingsTree machine(platform::SettingsRoot::Machine);
    ASSERT_TRUE(machine.write("Software\\Mirvane\\Rendition Locations", "Documentation", settings.path()));
    // The folder is known but holds no book yet, and a book that isn't there must not be offered.
    EXPECT_TRUE(bookEntries().empty());
    std::ofstream(settings.file("qm_usr_gd.pdf")) << "%PDF";
    ASSERT_EQ(bookEntries().size(), 1u);
    EXPECT_EQ(bookEntries().front().caption, "&User Guide");
}

TEST(OldMenu, HandsOverItsLaunchItemsOnce) {
    const platform::SettingsFolder settings;
    support::ArchiveWriter file;
    // Writes one item of the menu file: a fixed head with the first name, then its kind and the
    // texts belonging to that kind. The types given to `put` fix how many bytes are written, so
    // they must match what the reader expects.
    const auto item = [&file](std::uint16_t kind, std::initializer_list<const char*> texts) {
        file.put<std::uint8_t>(1);
        file.put<std::uint16_t>(40'000);
        file.putText("&First name");
        file.put<std::uint16_t>(kind);
        for (const char* text : texts) file.putText(text);
    };
    file.put<std::uint16_t>(1000);
    // Three items follow on this level: the group, one without texts and Save. The launch item is
    // counted inside the group.
    file.put<std::uint16_t>(3);
    item(2, {"&Tools"});  // a group with a key, and a launch item in it
    file.put<std::uint16_t>(1);
    for (const int byte : {1, 2, 3}) file.put<std::uint8_t>(static_cast<std::uint8_t>(byte));
    file.put<std::uint16_t>(1);
    item(3, {"/usr/bin/calculator", "&Calculator\tCtrl+K"});
    file.put<std::uint16_t>(0);
    item(1, {});
    item(0, {"&Save"});
    file.put<std::uint16_t>(0);
    // Without its last byte the file ends in the middle of a 16-bit number. That must be an error
    // and not a shorter list.
    EXPECT_THROW(launchItemsOf(std::span(file.bytes()).first(file.size() - 1)), support::BytesError);

    const std::string path = settings.file("menuset.mnu");
    std::ofstream(path).write(reinterpret_cast<const char*>(file.bytes().data()), std::ssize(file.bytes()));
    ASSERT_TRUE(platform::IniFile("quellmark.ini").set("MENU", "MenuName", path));
    const Registry registry = allParts();
    // The second start finds the same menu file again and must still show one item, not two.
    for (int start = 0; start < 2; ++start) {
        ClientWindow window(registry);
        ASSERT_EQ(window.toolbars().launchItems().size(), 1u);
        // The caption ends at the tab, so the key written after it is dropped.
        EXPECT_EQ(window.toolbars().launchItems().front(),
                  (desktop::LaunchItem{.caption = "&Calculator", .program = "/usr/bin/calculator", .arguments = {}}));
    }
}

// Nobody tells the end of a query: the window is free again as soon as it gets events.
TEST(WindowUser, EndsLongWorkOnEscape) {
    QWidget window;
    desktop::test::open(window, 300, 200);
    WindowUser user;
    // The timer fires only when events are handled, and nothing but `cancelled` can do that in the
    // loop below.
    QTimer::singleShot(0, &window, [&window] { QTest::keyClick(&window, Qt::Key_Escape); });
    int asked = 0;
    while (!user.cancelled() && ++asked < 2000) QThread::msleep(1);
    // If Escape were never noticed, the loop would end with exactly 2000, after two seconds or
    // more.
    EXPECT_LT(asked, 2000);
    EXPECT_TRUE(desktop::Busy::running());
    // Handling events ends the long work and also forgets the Escape, so the next query doesn't
    // start out cancelled.
    desktop::test::settle();
    EXPECT_FALSE(desktop::Busy::running());
    EXPECT_FALSE(user.cancelled());
}

// A recovery copy would hold half a change.
TEST(WindowUser, LeavesIdleWorkWhileAChangeAsks) {
    QWidget window;
    desktop::test::open(window, 300, 200);
    WindowUser user;
    bool isDone = false;
    // Sets the flag and returns false in one expression.
    user.whenIdle([&isDone] { return !(isDone = true); });
    desktop::test::onDialog([&isDone](QWidget&) {
        // Handling events inside the dialog gives idle work its chance to run, and it must not
        // take it until the dialog is closed.
        desktop::test::settle();
        EXPECT_FALSE(isDone);
        desktop::test::press("OK");
    });
    user.tell("Some categories are missing.");
    EXPECT_TRUE(QTest::qWaitFor([&isDone] { return isDone; }));
}

}  // namespace
}  // namespace windows
