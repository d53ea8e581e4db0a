// The gallery, used as a person would use it.
#include <gtest/gtest.h>

#include "desktop/testing/testing.h"
#include "examples/gallery.h"

namespace gallery {
namespace {

using namespace desktop;

TEST(Gallery, ChangesALevelInItsSheet) {
    Gallery window;
    test::open(window, 1000, 700);
    auto& tree = test::find<Tree>("tree");
    tree.select(12);  // Month
    test::checkWindow(window);

    test::onDialog([](QWidget& sheet) {
        test::checkWindow(sheet);
        test::enter("Source", "");
        test::answer("OK");
        test::press("OK");  // refused
        test::enter("Source", "Day");
        test::key("Ctrl+PgDown");
        test::checkWindow(sheet);
        test::enter("Time level ranking", "30 d");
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
    ASSERT_EQ(window.shop().levels.size(), 8u);
    EXPECT_EQ(window.shop().levels.back().name, "Week");
    EXPECT_EQ(window.shop().levels.back().function, 2);
}

}  // namespace
}  // namespace gallery
