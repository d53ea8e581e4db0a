// The gallery, used as a person would use it.
#include <gtest/gtest.h>
#include <QApplication>
#include <QTimer>

#include "desktop/testing/testing.h"
#include "examples/gallery.h"

namespace gallery {
namespace {

using namespace desktop;

// The steps inside the sheet are handed to onDialog before Properties is chosen, because the sheet
// runs while choose() is still at work and would otherwise find nobody to answer it.
TEST(Gallery, ChangesALevelInItsSheet) {
    Gallery window;
    test::open(window, 1000, 700);
    auto& tree = test::find<Tree>("tree");
    tree.select(12);  // Month
    test::checkWindow(window);

    test::onDialog([](QWidget& sheet) {
        test::checkWindow(sheet);
        test::enter("Source", "");
        // The answer to the message is laid ready before the press that brings it up. The empty
        // source is refused, so the sheet stays open for the next entry.
        test::answer("OK");
        test::press("OK");  // refused
        test::enter("Source", "Day");
        test::key("Ctrl+PgDown");
        test::checkWindow(sheet);
        test::enter("Time level ranking", "30 d");
        // "30 d" is no ranking, so leaving the page with Ctrl+PgUp raises a message that needs
        // this answer. The page stays, and "31" replaces the text.
        test::answer("OK");
        test::key("Ctrl+PgUp");
        test::enter("Time level ranking", "31");
        test::press("OK");
    });
    test::choose(Properties);
    EXPECT_EQ(window.shop().level(12).source, "Day");
    EXPECT_EQ(window.shop().level(12).ranking, 31);
}

TEST(Gallery, AsksForANewLevel) {
    Gallery window;
    test::open(window, 1000, 700);
    test::onDialog([](QWidget&) {
        test::answer("OK");
        test::press("Next");  // a level needs a name
        test::type("Week");
        test::key("Return");
        test::type("Date");
        test::key("Return");
        test::pick("Date function", "Quarter");
        test::key("Return");
    });
    test::chooseEntry("File/New Level...");
    // An assertion that stops the test, since the lines below would otherwise judge some older
    // level as the new one.
    ASSERT_EQ(window.shop().levels.size(), 8u);
    EXPECT_EQ(window.shop().levels.back().name, "Week");
    EXPECT_EQ(window.shop().levels.back().function, 2);
}

TEST(Gallery, ShowsMessagesProgressAndToolbars) {
    Gallery window;
    test::open(window, 1000, 700);
    window.area().find(Sales)->widget()->setFocus();
    test::key("Ctrl+Home");
    test::key("Shift+Down");
    test::checkWindow(window);
    EXPECT_TRUE(window.commands().action(Copy)->isEnabled());
    window.area().active()->showMaximized();
    test::settle();
    test::picture(window, "maximised");
    window.area().active()->showNormal();
    test::onDialog([](QWidget& message) {
        test::press("Details");
        test::checkWindow(message);
        test::press("OK");
    });
    test::chooseEntry("Help/About");
    test::onDialog([](QWidget& dialog) {
        test::checkWindow(dialog);
        test::press("Cancel");
    });
    test::chooseEntry("View/Customize...");
    // A timer serves here because Stop must be pressed while choose(ReadSales) is still running.
    // It has to be started first, and a modal window must be up after its 200 ms, as the pointer
    // to it is used unchecked.
    QTimer::singleShot(200, [] {
        test::picture(*QApplication::activeModalWidget(), "Progress");
        test::press("Stop");
    });
    test::choose(ReadSales);
    EXPECT_FALSE(Busy::running());
}

}  // namespace
}  // namespace gallery
