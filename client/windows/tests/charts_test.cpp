// Charts in the report's window, used as a person would.
#include <QApplication>

#include "client/charts/displays.h"
#include "client/page/actions/reportactions.h"
#include "client/windows/charts/chartcommands.h"
#include "client/windows/dimensions/flyout.h"
#include "client/windows/tests/windowfixture.h"

namespace windows {
namespace {

using namespace desktop;

// Switches the report between the crosstab and the charts, and puts a chart beside the crosstab.
// The menu commands follow the order of allDisplays, so number turns a caption into the offset
// from ChangeDisplay or AddDisplay, and change checks that the active display is the one asked
// for.
class ChartsTest : public WindowTest {
  protected:
    // The place of a display in the menus.
    static int number(std::string_view caption) {
        // The caption must match to the letter, ampersand included. An unknown one gives the
        // number of displays, one past the last offset.
        const auto all = charts::allDisplays();
        return static_cast<int>(std::ranges::find(all, caption, &charts::Display::caption) - all.begin());
    }
    void change(std::string_view caption) {
        test::choose(ChangeDisplay + number(caption));
        test::settle();
        EXPECT_EQ(charts::displayOf(*page().active()),
                  &charts::allDisplays()[static_cast<std::size_t>(number(caption))]);
    }
    QPoint measureTitle() {
        return find([](const page::Hit& hit) { return hit.what == page::Hit::What::Content && hit.part == 1; });
    }
};

TEST_F(ChartsTest, GoFromOneDisplayToTheNextAndBack) {
    for (const charts::Display& each : charts::allDisplays()) {
        if (std::string_view(each.kind) == "Crosstab") continue;
        change(each.caption);
        test::picture(window, each.icon);
    }
    // Counting from 1 leaves out the crosstab, which was skipped above: there is one undo for each
    // change made. A single redo then leads to the first chart of the round, the pie.
    for (std::size_t i = 1; i < charts::allDisplays().size(); ++i) test::key("Ctrl+Z");
    test::settle();
    EXPECT_EQ(page().active()->kind(), "Crosstab");
    test::key("Ctrl+Y");
    test::settle();
    EXPECT_EQ(page().active()->kind(), "Pie");
}

TEST_F(ChartsTest, TheMeasureIsChosenOnItsTitle) {
    change("Cl&ustered Bar");
    const QmdsId before = grid().currentMeasure();
    test::doubleClick(paper(), measureTitle());
    test::settle();
    auto* flyout = dynamic_cast<Flyout*>(QApplication::activePopupWidget());
    ASSERT_NE(flyout, nullptr);
    test::picture(*flyout, "measures");
    // The last entry is taken, so the measure chosen before must not be the last one.
    test::click(*flyout, flyout->placeOf(flyout->count() - 1).center());
    test::settle();
    EXPECT_NE(grid().currentMeasure(), before);
}

TEST_F(ChartsTest, StandBesideTheCrosstabWithItsSelection) {
    test::choose(AddDisplay + number("Stac&ked Bar"));
    test::settle();
    test::click(paper(), heading("Drinks"));
    test::picture(window, "beside the crosstab");
    EXPECT_FALSE(page().selection().isEmpty());
    test::choose(actions::DeleteDisplay);  // the crosstab, on which the click was
    EXPECT_EQ(page().active()->kind(), "Stacked");
}

}  // namespace
}  // namespace windows
