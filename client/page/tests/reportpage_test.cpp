// A page as a part of its report: in each step back, in its file, and beside the same members after a change.
#include "client/report/tests/reportfixture.h"

#include "client/page/calculating.h"
#include "client/page/crosstab/crosstab.h"
#include "client/page/page.h"

namespace page {
namespace {

using grid::AxisId;
using grid::UndoText;

// The fixture is itself the host of its pages, so a test hands *this to each Page it makes.
class ReportPageTest : public report::ReportTest, public PageHost {
  protected:
    // Repeats the layout for as long as the page asks for one, as a single pass may leave more to
    // do. A page that never settled would hang the test here.
    void layOut(Page& page) {
        while (page.needsLayout()) page.layOut(surface_, {0, 0, 600, 90});  // one row is in sight
    }
    // Goes down the line x = 300 through the 90 dots in sight and answers the first y at which the
    // current row is hit, or -1 when that row is out of sight.
    static int topOfCurrent(const Page& page) {
        for (int y = 0; y < 90; ++y)
            if (page.hit({300, y}).row == page.report().current(AxisId::Rows).position) return y;
        return -1;
    }

  private:
    Surface surface_ = Surface::measuring({6, 15});
};

TEST_F(ReportPageTest, GoesBackWithItsReportAndIntoItsFile) {
    const auto report = open(build());
    Page page(report->grid(), *this);
    page.use(report->looks(), report->formats());
    report->add(page);
    layOut(page);
    ASSERT_EQ(page.frames().size(), 1);
    const Frame* first = page.active();
    {
        // Both steps lie within one change, so the single Undo below has to bring the page back to
        // one frame, and the single Redo to two.
        grid::Change change(report->grid(), UndoText::AddCategory);
        page.add("Crosstab");
        page.tile(Tiling::Below);
        change.done();
    }
    report->go(report::UndoHistory::Way::Undo);
    ASSERT_EQ(page.frames().size(), 1);
    // Compared by address: going back must keep the frame that was there, not put an equal one in
    // its place.
    EXPECT_EQ(page.active(), first);
    report->go(report::UndoHistory::Way::Redo);
    EXPECT_EQ(page.frames().size(), 2);
    for (const char* name : {"two.qmx", "two.qmr"}) {
        report->save(file(name));
        const auto again = open(file(name));
        Page other(again->grid(), *this);
        again->add(other);
        layOut(other);
        EXPECT_EQ(other.frames().size(), 2) << name;
        EXPECT_EQ(other.tiling(), Tiling::Below) << name;
        // The page is declared after its report and so is destroyed before it; it leaves the
        // report first.
        again->remove(other);
    }
    report->remove(page);
}

TEST_F(ReportPageTest, TheCurrentMemberStaysWhereItWas) {
    const auto report = open(build());
    ASSERT_TRUE(place(*report, AxisId::Rows, "Products"));
    ASSERT_TRUE(place(*report, AxisId::Columns, "Years"));
    Page page(report->grid(), *this);
    report->add(page);
    layOut(page);
    report->grid().setCurrent({AxisId::Rows, 2, 0});
    layOut(page);
    const int top = topOfCurrent(page);
    ASSERT_GE(top, 0);
    // Looks up the current position anew at each call, so that the two labels compare the member
    // and not its place.
    const auto label = [&] {
        const grid::Axis& rows = report->grid().axis(AxisId::Rows);
        return rows.label(rows.at(report->grid().current(AxisId::Rows).position, 0));
    };
    const std::string before = label();
    ASSERT_TRUE(change(*report, UndoText::Sort, [](grid::Editor& edit) {
        return edit.sort(AxisId::Rows, {grid::SortBy::Label, grid::SortOrder::Ascending});
    }));
    layOut(page);
    EXPECT_EQ(label(), before);
    // The sort has to move the member away from position 2; otherwise the equal label and the
    // equal top would prove nothing.
    EXPECT_NE(report->grid().current(AxisId::Rows).position, 2);
    EXPECT_EQ(topOfCurrent(page), top);
    report->remove(page);
}

TEST_F(ReportPageTest, ExplorerReportsCalculateOnOneLevel) {
    const auto report = open(build());
    ASSERT_TRUE(place(*report, AxisId::Rows, "Products"));
    ASSERT_TRUE(place(*report, AxisId::Columns, "Years"));
    grid::Selection selection(report->grid());
    using Operation = grid::CalculationRequest::Operation;
    const auto ask = [&](Operation operation) { return refusal(report->grid(), selection, {operation}); };
    selection.range({AxisId::Rows, 0, 0}, {AxisId::Rows, 2, 0});
    EXPECT_EQ(ask(Operation::Add), std::nullopt);
    EXPECT_EQ(ask(Operation::Divide), support::TextId::TooManyOperands);
    EXPECT_EQ(ask(Operation::Rollup), std::nullopt);
    // A single column would be of one dimension, so the refusal expected here shows that the rows
    // selected before still count.
    selection.range({AxisId::Columns, 0, 0}, {AxisId::Columns, 0, 0});
    EXPECT_EQ(ask(Operation::Add), support::TextId::OperandsOfSeveralDimensions);
}

}  // namespace
}  // namespace page
