// Drags over a crosstab.
#include <random>

#include "client/page/crosstab/dropzones.h"
#include "client/page/tests/pagefixture.h"

namespace page {
namespace {

using grid::AxisId;
using grid::Insert;
using grid::Outcome;

// Plays drags over a crosstab and checks where they land. One test hands choose and zoneOf a
// DropTarget built by hand; the others go through the page, where dragOver makes the offer that
// drop then carries out, or dragLeave gives up. The report's state is compared as stored() text,
// and `changes` counts what was really done. Points come from hits on the page or are drawn at
// random.
class DropsTest : public PageTest {
  protected:
    // Packs the category and unpacks it again, so the drag holds a bundle that has been through
    // the packed form. The false makes it a move and not a copy.
    Dragged carrying(QmdsId category) { return {report().unpack(report().pack(Ids{category}, {})), false}; }
    // Answers 0 where the point isn't on a heading, so a comparison with a real category fails
    // there instead of reading a wrong member.
    QmdsId categoryAt(Point point) {
        const Hit hit = page().hit(point);
        const grid::Axis& axis = report().axis(hit.place.axis);
        return hit.what == Hit::What::Heading ? axis.category(axis.at(hit.place.position, hit.place.level)) : 0;
    }
    // From 0 to count - 1; count must be above 0, as it divides. The bare engine is used because
    // the standard fixes its sequence, while that of the distributions differs between libraries.
    int below(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }

  private:
    std::mt19937 random_{3};
};

// The place under the pointer decides, the outermost zone first.
TEST_F(DropsTest, ZonesShareAHeading) {
    DropTarget column{.area = {0, 0, 120, 48}, .axis = AxisId::Columns, .allowed = grid::Inserts::ofWord(0x7F)};
    // The area is 120 by 48, and the zones at the sides reach one pixel past it, to 121 and 49.
    // Before ends at 21 and After begins at 100, just where Replace begins and ends.
    EXPECT_EQ(zoneOf(column, Insert::Before), (Rect{0, 0, 21, 49}));
    EXPECT_EQ(zoneOf(column, Insert::After), (Rect{100, 0, 121, 49}));
    EXPECT_EQ(zoneOf(column, Insert::Replace), (Rect{21, 7, 100, 37}));
    EXPECT_EQ(choose(column, {60, 3}), Insert::OutsideAll);
    EXPECT_EQ(choose(column, {60, 38}), Insert::InsideHere);
    EXPECT_EQ(choose(column, {60, 44}), Insert::InsideAll);
    // On rows the two directions change roles: levels are told apart by x, neighbours by y. So {5,
    // 20}, which lies within Before on the column, means OutsideAll here.
    DropTarget row = column;
    row.axis = AxisId::Rows;
    EXPECT_EQ(choose(row, {5, 20}), Insert::OutsideAll);
    EXPECT_EQ(choose(row, {15, 20}), Insert::OutsideHere);
    EXPECT_EQ(choose(row, {60, 5}), Insert::Before);
    // With Replace alone allowed, {60, 5} changes from Before to Replace, but {5, 20} at the side
    // gets no offer at all.
    row.allowed = Insert::Replace;
    EXPECT_EQ(choose(row, {60, 5}), Insert::Replace);
    EXPECT_EQ(choose(row, {5, 20}), std::nullopt);
}

// Whatever is dropped wherever: the new heading stands where the mark was, undone all is as before, and what isn't
// dropped changes nothing.
TEST_F(DropsTest, MembersStandWhereTheMarkWas) {
    using namespace salescube;
    const Ids categories{Drinks, Tea, Bread, AllProducts, Year2024, AllYears, Sales, Costs, AllMeasures};
    int done = 0;
    for (int round = 0; round < 400; ++round) {
        SCOPED_TRACE(round);
        // The mode changes every 8 rounds: 0 to 7 run in Reporter mode, 8 to 15 in Explorer mode,
        // and so on.
        if (round % 8 == 0) {
            grid::Change change(report());
            report().edit().setMode(round % 16 == 0 ? grid::Mode::Reporter : grid::Mode::Explorer);
            change.done();
        }
        settle();
        const QmdsId category = categories[static_cast<std::size_t>(below(static_cast<int>(categories.size())))];
        const Point point{below(500), below(250)};
        pugi::xml_document before;
        report().writeUndo(before);
        const std::string was = stored();
        const bool isOffered = page().dragOver(point, carrying(category));
        ASSERT_EQ(stored(), was);
        // About one offered drag in four is given up as well. After dragLeave a drop must find no
        // target, even if there was an offer before.
        if (!isOffered || below(4) == 0) {
            page().dragLeave();
            ASSERT_EQ(page().drop(), Outcome::NoTarget);
            ASSERT_EQ(stored(), was);
            continue;
        }
        // Hit, mode and count are taken before the drop, since afterwards something else may stand
        // at the point.
        const Hit hit = page().hit(point);
        const grid::Mode mode = report().mode();
        const int changed = changes;
        const Outcome outcome = page().drop();
        // An offer may still be refused when it is carried out; then neither the state nor the
        // count may move.
        if (outcome != Outcome::Done) {
            ASSERT_EQ(stored(), was);
            ASSERT_EQ(changes, changed);
            continue;
        }
        ++done;
        ASSERT_EQ(changes, changed + 1);
        settle();
        // In Reporter reports a single category joins where the pointer was, or right behind it.
        if (mode == grid::Mode::Reporter && hit.what == Hit::What::Heading) {
            const grid::Axis& axis = report().axis(hit.place.axis);
            bool isThere = false;
            for (grid::Position position = 0; position < axis.count() && !isThere; ++position)
                for (int level = 0; level < axis.levels(position); ++level)
                    isThere = isThere || axis.category(axis.at(position, level)) == category;
            ASSERT_TRUE(isThere);
        }
        report().read(before);
        page().hear(grid::Hint::Anything);
        ASSERT_EQ(stored(), was);
        if (report().axis(AxisId::Rows).count() * report().axis(AxisId::Columns).count() > 300) break;
    }
    // Guards against a run in which hardly a drop succeeds and the checks above are skipped.
    EXPECT_GT(done, 60);
}

TEST_F(DropsTest, MarksShowWhereAMemberWillStand) {
    {
        grid::Change change(report());
        ASSERT_EQ(report().edit().setMode(grid::Mode::Reporter), Outcome::Done);
        change.done();
    }
    settle();
    const Hit bread = page().hit(heading(AxisId::Rows, "Bread"));
    // The middle keeps clear of the zones for levels at the sides, so 3 pixels below the top edge
    // means before Bread.
    const int middle = (bread.area.left + bread.area.right) / 2;
    ASSERT_TRUE(page().dragOver({middle, bread.area.top + 3}, carrying(salescube::Sales)));
    EXPECT_EQ(page().drop(), Outcome::Done);
    settle();
    EXPECT_EQ(categoryAt({middle, bread.area.top + 3}), salescube::Sales);
    EXPECT_EQ(page().hit(heading(AxisId::Rows, "Bread")).area.top, bread.area.bottom);
}

// Columns dropped at the left of the corner stand before the headings of the rows, and stay there.
TEST_F(DropsTest, ColumnsCanStandBeforeTheHeadingsOfTheRows) {
    {
        grid::Change change(report());
        ASSERT_EQ(report().edit().setMode(grid::Mode::Reporter), Outcome::Done);
        change.done();
    }
    settle();
    ASSERT_TRUE(page().dragOver({3, 10}, carrying(salescube::Sales)));
    EXPECT_EQ(page().drop(), Outcome::Done);
    const Rect sales = page().hit(heading(AxisId::Columns, "Sales")).area;
    const Rect drinks = page().hit(heading(AxisId::Rows, "Drinks")).area;
    EXPECT_EQ(sales.left, 0);
    EXPECT_EQ(sales.right, drinks.left);
    EXPECT_EQ(page().hit(heading(AxisId::Columns, "2024")).area.left, drinks.right);
    {
        grid::Change change(report());
        const Ids costs{salescube::Costs};
        // Costs goes in before Sales, which moves to position 1. The headings of the rows must
        // stay behind both, hence twice the width of one column.
        ASSERT_EQ(report().edit().insert({AxisId::Columns, 0, 0}, costs, Insert::Before), Outcome::Done);
        change.done();
    }
    EXPECT_EQ(page().hit(heading(AxisId::Rows, "Drinks")).area.left, 2 * sales.width());
}

TEST_F(DropsTest, KeysCarryWhatIsSelectedFromPlaceToPlace) {
    click(heading(AxisId::Rows, "Drinks"));
    const std::string before = text();
    press(Qt::Key_M, Qt::ControlModifier);
    press(Qt::Key_Right);
    press(Qt::Key_Escape);
    EXPECT_EQ(text(), before);
    press(Qt::Key_M, Qt::ControlModifier);  // the first place: a level outside the columns
    press(Qt::Key_Return);
    EXPECT_NE(text(), before);
    // The move given up with Escape doesn't count; the one ended with Return is the single change.
    EXPECT_EQ(changes, 1);
}

}  // namespace
}  // namespace page
