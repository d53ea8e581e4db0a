// Calculations and ranks, asked for as a person would.
#include <QAbstractButton>

#include "client/grid/categorysets.h"
#include "client/page/actions/reportactions.h"
#include "client/page/actions/subsets.h"
#include "client/windows/calculate/calculationcommands.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/tests/windowfixture.h"

namespace windows {
namespace {

using namespace desktop;

// Runs calculations and ranks through the window and compares the whole report as one line of
// text, where bars end the rows and spaces part the cells. A test first selects headings with
// select, then calculate answers the dialog of the command. The order counts: a calculation takes
// the selection made just before it, and its result stays in the report for the steps that follow.
class CalculationsTest : public WindowTest {
  protected:
    // The first click has no modifier and starts a new selection; from the second label on, Ctrl
    // adds to it.
    void select(const std::vector<std::string>& labels) {
        Qt::KeyboardModifiers keys;
        for (const std::string& label : labels) {
            test::click(paper(), heading(label), Qt::LeftButton, keys);
            keys = Qt::ControlModifier;
        }
    }
    // The handler is set before the command is chosen, as the dialog is answered while choose is
    // running. An answer only fills in the dialog: the picture and the final OK follow here.
    // Without one the dialog's own settings are taken.
    void calculate(int command, const std::function<void()>& answer = {}) {
        test::onDialog([&](QWidget& dialog) {
            test::checkWindow(dialog);
            if (answer) answer();
            test::picture(dialog, "calculation" + std::to_string(command));
            test::press("OK");
        });
        test::choose(command);
    }
};

// Drinks against bread says nothing among the drinks, where there is no bread.
TEST_F(CalculationsTest, CompareCategoriesWhereBothAreInSight) {
    test::onDialog([](QWidget&) {
        test::pick("Sorting", "By label");
        test::press("OK");
    });
    test::choose(SortReport);
    select({"Drinks", "Bread"});
    calculate(CalculateGrowth);
    // Sorting put Bread first, so the growth runs from Bread to Drinks, although Drinks was
    // clicked first. Both rows hold 6, 60 and 66, hence 0.00% throughout.
    EXPECT_EQ(text(),
              " 2024 2025 All years|Bread 6 60 66|Drinks 6 60 66|Percent Growth(Bread, Drinks) 0.00% 0.00% "
              "0.00%|All products 12 120 132|");
    test::doubleClick(paper(), heading("Drinks"));
    EXPECT_EQ(text(), " 2024 2025 All years|Tea 2 20 22|Ale 4 40 44|Drinks 6 60 66|");
    test::key("Alt+Up");
    EXPECT_NE(text().find("Percent Growth(Bread, Drinks) 0.00%"), std::string::npos) << text();
}

TEST_F(CalculationsTest, TakeANumberAndAnotherOrder) {
    select({"2025"});
    calculate(CalculateQuotient, [] {
        EXPECT_FALSE(test::find("OK").isEnabled());
        test::enter("Number", "120");
        test::enter("Number", "12,0");  // 120, as there is no comma before decimals here
        test::answer("OK");
        test::press("OK");
        // The dialog is still open after the first OK. The order is switched here, and calculate
        // presses OK again, which gives 120 / 60 = 2 and 120 / 120 = 1.
        test::find<QAbstractButton>("the other way").click();
        EXPECT_TRUE(test::find("OK").isEnabled());
    });
    EXPECT_EQ(text(), " 2024 2025 120 / 2025 All years|Drinks 6 60 2 66|Bread 6 60 2 66|All products 12 120 1 132|");
}

// A blank column names the one before it, which would count twice.
TEST_F(CalculationsTest, LeaveSelectedBlanksOut) {
    test::choose(actions::ChangeMode);
    select({"2025"});
    test::choose(actions::InsertBlanks);
    // Read before the next select, which starts a new selection.
    const grid::MemberId year = page().selection().members().front().member;
    select({"2024", "2025"});
    page().selection().select({grid::AxisId::Columns, year, 1});
    calculate(CalculateSum);
    // Had the blank counted as 2025 once more, the sum for Drinks would be 6 + 60 + 60 = 126, not
    // 66.
    EXPECT_EQ(text(),
              " 2024 2025 2024 + 2025 All years|Drinks 6 60 66 66|Bread 6 60 66 66|All products 12 120 132 132|");
}

// One calculation over all, or one for each.
TEST_F(CalculationsTest, CalculateEachMemberOfReporterReports) {
    test::choose(actions::ChangeMode);
    select({"2024", "2025"});
    calculate(CalculateSum, [] { test::enter("Label", "Both"); });
    select({"2024", "2025"});
    calculate(CalculateProduct, [] {
        // This gives each year a product of its own, 6 * 10 = 60 and 60 * 10 = 600, in place of
        // one over both.
        test::press("Group");
        test::enter("Number", "10");
    });
    EXPECT_EQ(text(),
              " 2024 2025 2024 * 10 2025 * 10 Both All years|Drinks 6 60 60 600 66 66|Bread 6 60 60 600 66 66|"
              "All products 12 120 120 1200 132 132|");
    // One undo takes back both products, as they came from one command.
    test::key("Ctrl+Z");
    select({"Bread"});
    test::choose(CalculateRunningTotal);
    select({"Drinks"});
    calculate(CalculatePercentOfBase, [] {
        test::enter("Label", "");
        test::type("Growth");
    });
    // The base is the first column: 60 / 6 gives 1000.00% and 66 / 6 gives 1100.00%. The running
    // total adds up the years, 6 + 60 = 66, and has no value in the columns after them.
    EXPECT_EQ(text(),
              " 2024 2025 Both All years|Drinks 6 60 66 66|Growth 100.00% 1000.00% "
              "1100.00% 1100.00%|Bread 6 60 66 66|Accumulate(Bread) 6 66 na na|All products 12 120 132 132|");
}

// Whatever the subset finds later.
TEST_F(CalculationsTest, FollowASubset) {
    test::choose(actions::ChangeMode);
    const actions::Scene scene = report().scene();
    const auto subset =
        actions::addSubset(scene, queries::ParentageQuery{salescube::AllProducts, queries::Reach::NextLevel});
    {
        // The block ends the change before the next click.
        grid::Change change(grid(), grid::UndoText::AddSubset);
        EXPECT_EQ(grid().sets().insert({grid::AxisId::Rows, -1, 0}, *subset, grid::Insert::Replace),
                  grid::Outcome::Done);
        change.done();
    }
    test::click(paper(), heading("Bread"));
    test::choose(actions::SelectSubset);
    calculate(CalculateMaximum);
    EXPECT_EQ(text(), " 2024 2025 All years|Drinks 6 60 66|Bread 6 60 66|Maximum(Drinks, Bread) 6 60 66|");
    actions::editSubset(scene, *subset, queries::ParentageQuery{salescube::Drinks, queries::Reach::NextLevel});
    // The maximum now compares Tea with Ale, 2 with 4 and 20 with 40, and its label names them.
    EXPECT_EQ(text(), " 2024 2025 All years|Tea 2 20 22|Ale 4 40 44|Maximum(Tea, Ale) 4 40 44|");
}

TEST_F(CalculationsTest, RankAndKeepTheTop) {
    test::doubleClick(paper(), heading("Drinks"));
    select({"2025"});
    calculate(RankReport, [] {
        test::press("Top (e.g. 1, 2, 3)");
        test::enter("Number of ordinals", "1");
    });
    EXPECT_EQ(text(), " 2024 2025 Rank(2025) All years|Ale 4 40 1 44|Drinks 6 60 na 66|");
    // Ranking by the rank column replaces it instead of adding a second. Tea keeps rank 2, counted
    // among both drinks, though Ale is gone from sight.
    select({"Rank(2025)"});
    calculate(RankReport, [] { test::press("Bottom (e.g. 4, 5, 6)"); });
    EXPECT_EQ(text(), " 2024 2025 Rank(2025) All years|Tea 2 20 2 22|Drinks 6 60 na 66|");
    EXPECT_FALSE(window.commands().state(RankAgain).enabled);
}

}  // namespace
}  // namespace windows
