// Finding headings and selecting them.
#include "client/grid/selection.h"

#include <algorithm>

#include "client/grid/tests/gridfixture.h"

namespace grid {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// rows() and row() ask the report again at each call, so the same arguments can name another
// member once an edit has changed the axis. A MemberRef kept in a variable goes on naming the
// member it was taken from.
class SelectionTest : public GridTest {
  protected:
    // Runs one edit inside a Change and closes it with done(), which is reached only when the
    // outcome is Done. The ASSERT leaves just this helper on a failure; the test that called it
    // goes on.
    template <class Edit>
    void edit(UndoText text, Edit&& edit) {
        Change change(report(), text);
        ASSERT_EQ(edit(report().edit()), Outcome::Done);
        change.done();
    }
    const Axis& rows() { return report().axis(AxisId::Rows); }
    MemberRef row(Position position, int level = 0) { return {AxisId::Rows, rows().at(position, level)}; }
};

TEST_F(SelectionTest, SearchGoesRoundAllHeadings) {
    // Rows Sales > Drinks, Bread, All products; Costs > the same. The columns are years.
    edit(UndoText::AddSubset, [](Editor& editor) {
        return editor.insert({AxisId::Rows, 0, 0}, std::vector<QmdsId>{salescube::AllMeasures}, Insert::OutsideAll);
    });
    const platform::Pattern pattern = *platform::Pattern::compile("a", platform::PatternPlainText);
    // The expected order comes from a walk of its own: rows before columns, positions in order,
    // and at each position the outer headings before the inner ones. So Sales at level 1 is listed
    // before Drinks at level 0. Joined headings and levels that a position lacks are left out.
    std::vector<Place> expected;
    for (const AxisId id : {AxisId::Rows, AxisId::Columns}) {
        const Axis& axis = report().axis(id);
        for (Position position = 0; position < axis.count(); ++position)
            for (int level = axis.starts(position); level >= 0; --level)
                if (level < axis.levels(position) && !axis.joined(position, level) &&
                    pattern.matches(axis.label(axis.at(position, level))))
                    expected.push_back({id, position, level});
    }
    // Two hits on a circle read the same in both directions, so more are needed to tell forwards
    // from backwards.
    ASSERT_GT(expected.size(), 4);
    for (const bool backwards : {false, true}) {
        for (std::size_t start = 0; start < expected.size(); ++start) {
            std::vector<Place> found;
            Place from = expected[start];
            // Each hit is the start of the next search. With as many steps as there are hits, the
            // last one has to arrive back at the start.
            for (std::size_t i = 0; i < expected.size(); ++i)
                found.push_back(from = *report().search(pattern, {.backwards = backwards}, from));
            std::vector<Place> order = expected;
            if (backwards) std::ranges::reverse(order);
            // The hit after the start moves to the front and the start itself to the end. For hits
            // A, B, C and start A this gives B, C, A forwards; backwards the reversed order C, B,
            // A already ends with A and stays.
            std::ranges::rotate(order, std::ranges::find(order, expected[start]) + 1);
            EXPECT_EQ(found, order) << start << backwards;
        }
    }
    const platform::Pattern nowhere = *platform::Pattern::compile("nowhere", platform::PatternPlainText);
    EXPECT_EQ(report().search(nowhere, {}, expected[0]), std::nullopt);
}

TEST_F(SelectionTest, HoldsMembersWhereverTheyStandUntilTheyLeave) {
    edit(UndoText::AddSubset, [](Editor& editor) {
        return editor.insert({AxisId::Rows, 0, 0}, std::vector<QmdsId>{salescube::AllMeasures}, Insert::OutsideAll);
    });
    Selection selection(report());
    selection.select(row(1));
    selection.select(row(0));
    selection.select(row(0, 1));
    // Bread was chosen first. Taking it out and choosing it again moves it behind Drinks and
    // Sales, which shows that members() keeps the order of selecting.
    selection.select(row(1), false);
    selection.select(row(1));
    EXPECT_THAT(selection.members(AxisId::Rows), ElementsAre(row(0), row(0, 1), row(1)));
    EXPECT_TRUE(selection.has(Place{AxisId::Rows, 3, 0})) << "the first product under the next measure";
    host.hints.clear();
    // The range runs backwards, from row 5 to row 1, and takes members out. Drinks was chosen at
    // row 0, outside the range, but it stands at row 3 too and so leaves with Bread. Two members
    // go, yet the host gets one pair of hints.
    selection.range({AxisId::Rows, 5, 0}, {AxisId::Rows, 1, 0}, false);
    EXPECT_THAT(selection.members(), ElementsAre(row(0, 1)));
    EXPECT_THAT(host.hints,
                ElementsAre(static_cast<int>(Hint::SelectionChanges), static_cast<int>(Hint::SelectionChanged)));

    selection.select(row(1));
    // Kept before the drill, because the positions are counted anew after it.
    const MemberRef stays = row(0, 1);
    edit(UndoText::DrillDown, [](Editor& editor) { return editor.drillDown({AxisId::Rows, 0, 0}); });
    EXPECT_THAT(selection.members(), ElementsAre(stays)) << "Bread isn't there any more";
    // Level 1 holds the measures, so Sales, the last member selected, goes with it.
    edit(UndoText::AddSubset, [](Editor& editor) { return editor.removeLevel(AxisId::Rows, 1); });
    EXPECT_TRUE(selection.isEmpty());
}

TEST_F(SelectionTest, OperandsBringWhatStandsAboveThem) {
    edit(UndoText::AddSubset, [](Editor& editor) { return editor.setMode(Mode::Reporter); });
    edit(UndoText::DrillDown, [](Editor& editor) { return editor.drillDown({AxisId::Rows, 0, 0}); });
    // Drinks > Tea, Ale, Drinks; Bread; All products
    const MemberRef drinks = row(0, 1), tea = row(0), ale = row(1), bread = row(3);
    Selection selection(report());
    for (const MemberRef& member : {bread, drinks, tea}) selection.select(member);
    // Drinks makes no operand of its own, since it stands above the selected Tea. Within an
    // operand the inner member comes first; the operands follow the order of selecting.
    EXPECT_THAT(selection.operands(AxisId::Rows), ElementsAre(ElementsAre(bread), ElementsAre(tea, drinks)));

    edit(UndoText::AddSubset, [](Editor& editor) {
        return editor.insert({AxisId::Rows, 0, 0}, std::vector<QmdsId>{salescube::Sales, salescube::Costs},
                             Insert::OutsideAll);
    });
    const MemberRef sales = row(0, 2), costs = {AxisId::Rows, rows().at(rows().count() - 1, rows().outermost(0))};
    selection.clear();
    // Two leaves under two measures make four operands. Costs was chosen before Sales and Tea
    // before Ale, which sets their order; Drinks, though chosen last, comes along with each of its
    // children.
    for (const MemberRef& member : {tea, costs, ale, sales, drinks}) selection.select(member);
    EXPECT_THAT(selection.operands(AxisId::Rows),
                ElementsAre(ElementsAre(tea, drinks, costs), ElementsAre(ale, drinks, costs),
                            ElementsAre(tea, drinks, sales), ElementsAre(ale, drinks, sales)));
    EXPECT_THAT(selection.operands(AxisId::Columns), IsEmpty());
}

}  // namespace
}  // namespace grid
