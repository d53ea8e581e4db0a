/*
 * Sets paper, orientation and margins in the page dialog, has an impossible margin refused, and
 * undoes the accepted setup.
 */
#include "client/windows/report/reportcommands.h"
#include "client/windows/tests/windowfixture.h"

namespace windows {
namespace {

using namespace desktop;
using report::Paper;

TEST_F(WindowTest, SetsUpItsPage) {
    const auto& layout = report().report().pageLayout();
    test::onDialog([](QWidget& dialog) {
        test::checkWindow(dialog);
        test::pick("Paper type", "A4");
        test::press("Landscape");
        test::enter("Left", "50");
        test::answer("OK");  // no room is left
        test::press("OK");
        test::enter("Left", "1");
        test::press("OK");
    });
    test::choose(SetUpPage);
    EXPECT_EQ(layout.paper, (Paper{9, 2100, 2970, Paper::Landscape}));
    // The paper keeps its upright size in tenths of a millimetre; the sheet is turned, in
    // hundredths of an inch, rounded down: 2970 / 25.4 × 10 gives 1169.
    EXPECT_EQ(layout.sheet(), (report::PageSize{1169, 826}));
    test::key("Ctrl+Z");
    EXPECT_EQ(layout.paper, Paper());
}

}  // namespace
}  // namespace windows
