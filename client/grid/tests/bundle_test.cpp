// Members that go to another place or report.
#include "client/grid/bundle.h"

#include "client/grid/tests/gridfixture.h"

namespace grid {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class BundleTest : public GridTest {
  protected:
    static void fill(Grid& grid, AxisId axis, const std::vector<QmdsId>& categories) {
        // A grid made with Mode::Reporter and not filled has no rows yet, so position -1 with
        // Insert::After serves as the place for the first ones.
        change(grid, [&](Editor& editor) { return editor.insert({axis, -1, 0}, categories, Insert::After); });
    }
    template <class Edit>
    static void change(Grid& grid, Edit&& edit, Outcome expected = Outcome::Done) {
        // The Change must be open before the edit runs. Unless the edit is Done as expected,
        // done() is skipped and the end of the scope takes the edit back. A failed ASSERT leaves
        // only this helper; the calling test goes on.
        Change change(grid, UndoText::AddSubset);
        const Outcome outcome = edit(grid.edit());
        ASSERT_EQ(outcome, expected);
        if (outcome == Outcome::Done) change.done();
    }
    static std::string rows(const Grid& grid) {
        std::string labels;
        for (Position row = 0; row < grid.axis(AxisId::Rows).count(); ++row)
            labels += (row == 0 ? "" : " ") + grid.axis(AxisId::Rows).fullLabel(row);
        return labels;
    }
    // Level 0 is the innermost; once row 0 is drilled into, level 1 there is its heading. The
    // result names the member and not the position, so it still fits after rows have shifted.
    static MemberRef row(const Grid& grid, Position position, int level = 0) {
        return {AxisId::Rows, grid.axis(AxisId::Rows).at(position, level)};
    }
};

TEST_F(BundleTest, BringMembersToAnotherReport) {
    Grid from(sales(), host, Mode::Reporter), to(sales(), host, Mode::Reporter);
    fill(from, AxisId::Rows, {salescube::Drinks, salescube::Bread});
    change(from, [&](Editor& editor) { return editor.drillDown({AxisId::Rows, 0, 0}); });
    change(from, [&](Editor& editor) { return editor.rename(row(from, 1), "Beer"); });
    ASSERT_EQ(rows(from), "Drinks.Tea Drinks.Beer Drinks.Drinks Bread");
    fill(to, AxisId::Rows, {salescube::Year2024, salescube::Year2025});

    // A heading takes along what stands below it.
    const MemberRef chosen[] = {row(from, 3), row(from, 0, 1), row(from, 1)};
    // Beer stands below the chosen Drinks heading, so three chosen members give two categories.
    // They keep the order of the choice: Bread first, though Drinks comes first in the report.
    const Bundle bundle = to.unpack(from.pack(chosen));
    ASSERT_TRUE(bundle);
    EXPECT_THAT(bundle.categories, ElementsAre(salescube::Bread, salescube::Drinks));
    EXPECT_THAT(bundle.originals, IsEmpty()) << "they aren't its own to be moved";
    change(to, [&](Editor& editor) {
        return editor.insert({AxisId::Rows, 0, 0}, bundle, Insert::After, Editor::Take::Copy);
    });
    EXPECT_EQ(rows(to), "2024 Bread Drinks.Tea Drinks.Beer Drinks.Drinks 2025");

    // The blank behind a heading takes nothing along.
    const MemberRef blankAndBeer[] = {{AxisId::Rows, row(from, 0, 1).member, 1}, row(from, 1)};
    // Without the heading itself, Beer counts on its own. It comes out as Ale, since renaming
    // changes the label and not the category.
    EXPECT_THAT(to.unpack(from.pack(blankAndBeer)).categories, ElementsAre(salescube::Ale));

    EXPECT_FALSE(to.unpack("Tea"));
    EXPECT_FALSE(to.unpack("<ReportCategories Cube='another'/>"));
    // All products is packed as what lies lowest below it: Tea, Ale and Bread. Replace at position
    // -1 then leaves nothing of the six rows that were there.
    const AddOptions lowest{AddOptions::LowestDescendants, {}};
    const QmdsId all = salescube::AllProducts;
    change(to, [&](Editor& editor) {
        return editor.insert({AxisId::Rows, -1, 0}, to.unpack(from.pack({&all, 1}, lowest)), Insert::Replace,
                             Editor::Take::Copy);
    });
    EXPECT_EQ(rows(to), "Tea Ale Bread");
}

TEST_F(BundleTest, MoveMembersWithAllTheyHave) {
    Grid grid(sales(), host, Mode::Reporter);
    fill(grid, AxisId::Rows, {salescube::Drinks, salescube::Bread, salescube::Year2024});
    change(grid, [&](Editor& editor) { return editor.drillDown({AxisId::Rows, 0, 0}); });
    const MemberRef drinks = row(grid, 0, 1), tea = row(grid, 0), year = row(grid, 4, 1);
    const Bundle bundle = grid.unpack(grid.pack({&drinks, 1}));
    change(grid, [&](Editor& editor) {
        return editor.insert({AxisId::Rows, 4, 1}, bundle, Insert::After, Editor::Take::Move);
    });
    // Three rows leave the front, so 2024 goes from row 4 to row 1 and Drinks starts at row 2. The
    // old references still match, because Take::Move keeps the members and makes no new ones.
    EXPECT_EQ(rows(grid), "Bread 2024 Drinks.Tea Drinks.Ale Drinks.Drinks");
    EXPECT_EQ(row(grid, 2, 1), drinks);
    EXPECT_EQ(row(grid, 2), tea);
    // Into what it moves itself it can't go.
    change(
        grid,
        [&](Editor& editor) {
            // Row 2 at level 0 is Tea, which stands below the very heading that is to be moved.
            return editor.move({&drinks, 1}, {AxisId::Rows, 2, 0}, Insert::Before);
        },
        Outcome::Refused);
    // To an axis of its own.
    change(grid, [&](Editor& editor) { return editor.move({&year, 1}, {AxisId::Columns, -1, 0}, Insert::After); });
    EXPECT_EQ(rows(grid), "Bread Drinks.Tea Drinks.Ale Drinks.Drinks");
    EXPECT_EQ(grid.axis(AxisId::Columns).at(0, 0), year.member);
}

}  // namespace
}  // namespace grid
