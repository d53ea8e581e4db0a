// Anything that a user may do, in any order: the page stays whole, and so does the report.
#include <random>

#include <QImage>

#include "client/page/crosstab/crosstab.h"
#include "client/page/tests/pagefixture.h"

namespace page {
namespace {

using grid::AxisId;

// Each kind of use draws its choices from the one generator random_, so a seed fixes the whole
// run. A further call of below() anywhere shifts all that is drawn after it, and a failure seen
// with a seed then can't be repeated with that seed.
class UseTest : public PageTest {
  protected:
    // From 0 to count - 1; the count must be above 0, as it divides.
    int below(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }
    // Braces are evaluated from left to right, so x is drawn before y with whatever compiler; the
    // arguments of a call would have no fixed order.
    Point anywhere() { return {below(size.width), below(size.height)}; }

    void usePointer() {
        // Three of the five entries are empty, so that most presses come without a modifier.
        const Qt::KeyboardModifiers keys[] = {{}, {}, {}, Qt::ShiftModifier, Qt::ControlModifier};
        const Qt::KeyboardModifiers held = keys[below(5)];
        const Point from = anywhere();
        page().pointer(Pointer::Act::Press, from, held);
        for (int moves = below(4); moves > 0; --moves) {
            page().pointer(Pointer::Act::Move, anywhere(), held);
            if (below(3) == 0) page().moveAgain();
            if (below(2) == 0) settle();
        }
        // Escape may come between press and release. The release follows all the same, so the page
        // must bear one whose drag has ended already.
        if (below(20) == 0) press(Qt::Key_Escape);
        page().pointer(Pointer::Act::Release, below(3) == 0 ? anywhere() : from, held);
        if (below(3) == 0) page().pointer(Pointer::Act::DoubleClick, from);
        if (below(8) == 0) page().pointer(Pointer::Act::Menu, anywhere());
    }
    void useKeys() {
        const int keys[] = {Qt::Key_Up,    Qt::Key_Down,   Qt::Key_Left,   Qt::Key_Right,
                            Qt::Key_Home,  Qt::Key_End,    Qt::Key_PageUp, Qt::Key_M,
                            Qt::Key_Space, Qt::Key_Return, Qt::Key_Escape, Qt::Key_PageDown};
        const Qt::KeyboardModifiers held[] = {{}, {}, Qt::ShiftModifier, Qt::ControlModifier, Qt::AltModifier};
        page().key({.key = keys[below(12)], .keys = held[below(5)]});
    }
    void useDrag() {
        const QmdsId categories[] = {salescube::Drinks,   salescube::Tea,   salescube::AllProducts, salescube::Year2024,
                                     salescube::AllYears, salescube::Sales, salescube::AllMeasures};
        const Ids category{categories[below(7)]};
        // Packed and unpacked again, so that the page gets what has been through the report's own
        // packed form.
        const Dragged dragged{report().unpack(report().pack(category, {})), below(2) == 0};
        if (below(12) == 0) {
            page().dropOnLayers(dragged);
            return;
        }
        page().dragOver(anywhere(), dragged);
        if (below(3) == 0) settle();
        // The second move may meet a page that has settled since the first, so a target found
        // before the layout must not be relied on after it.
        page().dragOver(anywhere(), dragged);
        if (below(4) == 0)
            page().dragLeave();
        else
            page().drop();
    }
    void useCommand() {
        // Opened before the choice and done after it, so that whatever a case does to report or
        // page is one change, even where it does nothing.
        grid::Change change(report());
        grid::Settings settings = report().settings();
        const auto axis = static_cast<AxisId>(below(2));
        CrosstabSettings look;
        switch (below(9)) {
            case 0:
                report().edit().setMode(static_cast<grid::Mode>(below(2)));
                break;
            case 1:
                report().edit().swapAxes(AxisId::Rows, AxisId::Columns);
                break;
            case 2:
                report().edit().hide(page().selection().members(axis));
                break;
            case 3:
                report().edit().unhide(axis);
                break;
            case 4:
                report().edit().remove(page().selection().members(axis));
                break;
            case 5:
                report().edit().insertBlanks(page().selection().members(axis));
                break;
            case 6:
                settings.shares = static_cast<grid::Directions>(below(4));
                report().set(settings);
                break;
            case 7:
                look.layout = static_cast<CrosstabLayout>(below(3));
                look.showRowSummary = below(2) == 0;
                look.showNestedSummaries = below(2) == 0;
                // From -1 to 2.
                look.floatingRowBoundary = below(4) - 1;
                // The cast gives null for a frame of another kind and for no active frame at all;
                // then the look is dropped.
                if (auto* crosstab = dynamic_cast<Crosstab*>(page().active())) crosstab->set(look);
                break;
            // Adds frames up to four, then removes the active one. It may be dereferenced there,
            // as each round asserts that a page with frames has an active one.
            default:
                if (page().frames().size() < 4)
                    page().add("Crosstab");
                else
                    page().remove(*page().active());
        }
        change.done();
    }

  private:
    // Other seeds: --gtest_shuffle --gtest_random_seed=N
    std::mt19937 random_{17u + static_cast<unsigned>(testing::UnitTest::GetInstance()->random_seed())};
};

TEST_F(UseTest, NothingBreaksThePage) {
    size = {420, 230};
    pugi::xml_document start;
    report().writeUndo(start);
    QImage image(size.width, size.height, QImage::Format_RGB32);
    int shown = 0;
    for (int round = 0; round < 4000; ++round) {
        SCOPED_TRACE(round);
        const auto isLarge = [&](AxisId axis) { return report().axis(axis).count() > 150; };
        // Starts afresh every 100 rounds, and as soon as an axis has more than 150 members, so
        // that random drilling can't let the report grow without end. Reading replaces the report
        // behind the page's back, hence the hint that anything may have changed.
        if (round % 100 == 0 || isLarge(AxisId::Rows) || isLarge(AxisId::Columns)) {
            report().read(start);
            page().hear(grid::Hint::Anything);
        }
        const int what = below(10);
        // Of ten rounds, on average four use the pointer, three the keys, two a drag and one a
        // command.
        what < 4 ? usePointer() : what < 7 ? useKeys() : what < 9 ? useDrag() : useCommand();
        // From -80 to 119, so that scrolling drifts forward but goes back often enough.
        if (below(5) == 0) page().scrollBy(below(2) == 0 ? Direction::Down : Direction::Across, below(200) - 80);
        if (below(9) == 0) page().scrollTo(below(2) == 0 ? Direction::Down : Direction::Across, below(900));
        settle();
        ASSERT_TRUE(page().frames().empty() || page().active() != nullptr);
        // Drawing is left to every eighth round, which makes 500 of the 4000; more than 200 of
        // these must hit something.
        if (round % 8 != 0) continue;
        Surface surface(image, Target::Screen, Theme::paper(), Scale::screen());
        page().draw(surface);
        page().tip(anywhere());
        shown += page().hit(anywhere()) ? 1 : 0;
    }
    // Most of the time there was something to be used.
    EXPECT_GT(shown, 200);
    EXPECT_GT(changes, 700);
}

}  // namespace
}  // namespace page
