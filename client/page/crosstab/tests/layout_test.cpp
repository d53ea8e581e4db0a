// Where everything stands, held against a plain walk over all positions.
#include <random>

#include "client/page/crosstab/crosstab.h"
#include "client/page/tests/pagefixture.h"

namespace page {
namespace {

using grid::AxisId;
using grid::Insert;
using grid::Position;

// Holds the layout of a crosstab against a second, slower reckoning. LayoutTest edits the report
// at random, lays it out, and adds up the extents of all positions to learn where each line and
// heading must stand; the report goes back to its start after some rounds, so edits pile up only
// so far. ArrangementTest turns small layouts into text and compares them with what is written
// down. Both reach the Layout by casting the Drawing that layOut returns to CrosstabDrawing.
class LayoutTest : public PageTest {
  protected:
    int below(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }

    // Whatever a user may do to the axes of a report. Most of it is possible at most places.
    void changeSomething() {
        const QmdsId categories[] = {salescube::Drinks,   salescube::Bread,    salescube::Tea,  salescube::AllProducts,
                                     salescube::Year2024, salescube::AllYears, salescube::Sales};
        const auto axis = static_cast<AxisId>(below(2));
        const Position count = report().axis(axis).count();
        // Has to come before the draws below, as below(0) would divide by zero.
        if (count == 0) return;
        grid::Place place{axis, below(count), 0};
        // Drawn after the position, since the number of levels may differ from one position to the
        // next.
        place.level = below(report().axis(axis).levels(place.position));
        const grid::MemberRef member{axis, report().axis(axis).at(place.position, place.level)};
        grid::Change change(report());
        grid::Editor& edit = report().edit();
        const std::vector<grid::MemberRef> members{member};
        // Three draws in eight insert something, the others take one case each. Results aren't
        // looked at: an edit that is refused is as good as any. The 7 and the 5 below must follow
        // the lengths of the two arrays.
        switch (below(8)) {
            case 0:
                edit.insertBlanks(members);
                break;
            case 1:
                edit.setExtent(members, below(90));
                break;
            case 2:
                edit.hide(members);
                break;
            case 3:
                edit.unhide(axis);
                break;
            case 4:
                edit.setLevelExtent(place, 20 + below(90));
                break;
            default:
                const Insert how[] = {Insert::Before, Insert::After, Insert::InsideHere, Insert::OutsideAll,
                                      Insert::Replace};
                edit.insert(place, std::vector{categories[below(7)]}, how[below(5)]);
        }
        // An edit that leaves the axis with 200 positions or more isn't completed with done().
        if (report().axis(axis).count() < 200) change.done();
    }

    // `usual` is the size of whatever has no extent of its own, which the axis tells as a negative
    // number. An extent of 0 is a real size and stays 0.
    void check(const Side& side, int usual) {
        const grid::Axis& axis = report().axis(side.axis);
        const auto sized = [&](int told) { return told < 0 ? usual : told; };
        const Position count = axis.count();
        // begins[i] is where position i starts, counted from the first, and has one entry more
        // than there are positions; own[i] is its size without the blanks behind it. With extents
        // of 20 and -1, a usual size of 15 and a blank of 10 behind the first, begins is 0, 30, 45
        // and own is 20, 15.
        std::vector<int> begins{0}, own;
        std::vector<std::vector<int>> blanks;  // behind each position, by level
        for (Position position = 0; position < count; ++position) {
            own.push_back(sized(axis.extent(axis.at(position, 0))));
            int size = own.back();
            auto& behind = blanks.emplace_back(static_cast<std::size_t>(axis.levels(position)));
            // Goes from the innermost level outwards and stops at the first heading that continues
            // beyond this position, because blanks stand behind the last position of a heading.
            for (int level = 0; level < axis.levels(position) && axis.span(position, level).last == position; ++level) {
                if (axis.joined(position, level)) continue;
                for (const grid::Blank& blank : axis.blanks(axis.at(position, level)))
                    behind[static_cast<std::size_t>(level)] += sized(blank.extent);
                size += behind[static_cast<std::size_t>(level)];
            }
            begins.push_back(begins.back() + size);
        }
        const Band band = side.band(Part::Members);
        // Where position 0 would start if nothing were cut. With a band from 50 on, scrolled by
        // 30, it is 20: a first position of 20 pixels then ends at 40, out of sight, and one that
        // begins at 30 stands at 50.
        const int origin = band.begin - static_cast<int>(side.scrolled);
        // When there is a band for the total, the last position stands in it and doesn't scroll
        // with the members.
        const Position members = count - (side.band(Part::Total).size() > 0 ? 1 : 0);
        for (Position position = 0; position < members; ++position) {
            const auto i = static_cast<std::size_t>(position);
            const Band expected{origin + begins[i], origin + begins[i] + own[i]};
            const Line* line = side.find(position);
            // Checks both ways: what is in sight must have a line, and what is out of sight or has
            // no size must have none.
            ASSERT_EQ(line != nullptr, (expected & band).size() > 0) << position;
            if (line != nullptr) {
                ASSERT_EQ(line->along, expected) << position;
            }
        }
        for (const Heading& heading : side.headings) {
            if (heading.part != Part::Members || heading.blank != 0) continue;
            const grid::Span span = axis.span(heading.index, heading.level);
            const auto last = static_cast<std::size_t>(span.last);
            // A heading also covers the blanks of the levels inside it, but not those of its own
            // level, which follow behind. It is compared in full, even where part of it is
            // scrolled out of sight.
            int end = origin + begins[last] + own[last];
            for (int level = 0; level < heading.level; ++level) end += blanks[last][static_cast<std::size_t>(level)];
            ASSERT_EQ(heading.along, (Band{origin + begins[static_cast<std::size_t>(span.first)], end}))
                << heading.index << " " << heading.level;
        }
    }

  private:
    std::mt19937 random_{11};
};

// Where all headings of rows share one column, no figure gets lost.
TEST_F(LayoutTest, IndentedLayoutsShowEachRow) {
    pugi::xml_document start;
    report().writeUndo(start);
    Crosstab crosstab(page());
    const Surface surface = Surface::measuring({6, 15});
    for (int round = 0; round < 400; ++round) {
        SCOPED_TRACE(round);
        // Edits pile up for 20 rounds, then the report starts afresh, every other time in Reporter
        // mode.
        if (round % 20 == 0) {
            report().read(start);
            grid::Change change(report());
            if (round % 40 == 0) report().edit().setMode(grid::Mode::Reporter);
            change.done();
        }
        changeSomething();
        CrosstabSettings settings;
        settings.layout = round % 2 == 0 ? CrosstabLayout::Indented : CrosstabLayout::Outline;
        crosstab.set(settings);
        // The room is this large because a row that didn't fit would count as lost.
        const auto drawing = crosstab.layOut(surface, {0, 0, 4000, 100'000}, {});
        // Counts on how many lines the figures of each row appear. Lines without figures have
        // NoPosition and are passed over, as it can't serve as an index.
        std::vector<int> shown(static_cast<std::size_t>(report().axis(AxisId::Rows).count()));
        for (const Line& line : static_cast<const CrosstabDrawing&>(*drawing).layout().rows.lines)
            if (line.cells != grid::NoPosition) ++shown[static_cast<std::size_t>(line.cells)];
        for (std::size_t row = 0; row < shown.size(); ++row) {
            const int size =
                report().axis(AxisId::Rows).extent(report().axis(AxisId::Rows).at(static_cast<Position>(row), 0));
            // Rows without height may be left out of the layout.
            if (size == 0) continue;
            ASSERT_GE(shown[row], 1) << row;
            // Indented shows each row exactly once; in an outline the figures of a row may stand
            // on several lines.
            ASSERT_LE(shown[row], settings.layout == CrosstabLayout::Indented ? 1 : 9) << row;
        }
    }
}

TEST_F(LayoutTest, AgreesWithAPlainWalk) {
    Crosstab crosstab(page());
    const Surface surface = Surface::measuring({6, 15});
    pugi::xml_document start;
    report().writeUndo(start);
    std::int64_t nested = 0, blank = 0;
    for (int round = 0; round < 1500; ++round) {
        SCOPED_TRACE(round);
        if (round % 25 == 0) {
            report().read(start);
            grid::Change change(report());
            if (round % 50 == 0) report().edit().setMode(grid::Mode::Reporter);
            change.done();
        }
        changeSomething();
        // This crosstab is made by the test and isn't the page's active one, so the test tells it
        // about the edits itself.
        crosstab.hear(grid::Hint::Anything, {});
        for (const Direction direction : {Direction::Across, Direction::Down}) {
            // From -150 to 249, so it moves on more often than back. The jump below may aim far
            // beyond the end, which scrolling has to bear.
            if (below(2) == 0) crosstab.scrollBy(direction, below(400) - 150);
            if (below(4) == 0) crosstab.scrollTo(direction, below(2000));
        }
        // The room doesn't begin at 0, 0, so a place reckoned without its corner would show up.
        const auto drawing = crosstab.layOut(surface, {10, 20, 410, 200}, {});
        const Layout& layout = static_cast<const CrosstabDrawing&>(*drawing).layout();
        // An ASSERT inside check leaves check alone; the macro makes it end the test as well.
        ASSERT_NO_FATAL_FAILURE(check(layout.rows, crosstab.scrolling(Direction::Down).step));
        ASSERT_NO_FATAL_FAILURE(check(layout.columns, crosstab.scrolling(Direction::Across).step));
        nested += layout.rows.depth > 1 && layout.rows.scrolled > 0 ? 1 : 0;
        blank += std::ranges::count_if(layout.rows.lines, [](const Line& line) { return line.blank > 0; });
        // What is hit covers the pointer, and is what stands there.
        for (int i = 0; i < 20; ++i) {
            const Point point{10 + below(400), 20 + below(180)};
            const Hit hit = drawing->hit(point);
            // A point beyond the table hits nothing, which is allowed.
            if (!hit) continue;
            ASSERT_TRUE(hit.area.has(point)) << point.x << " " << point.y;
            if (hit.what == Hit::What::Cell) {
                ASSERT_EQ(hit.area, layout.area(*layout.rows.find(hit.row), *layout.columns.find(hit.column)));
            }
        }
    }
    // Makes sure that the random edits did lead to scrolled nested rows and to blanks often enough
    // for the checks to mean something.
    EXPECT_GT(nested, 100);
    EXPECT_GT(blank, 100);
}

// rows() must run before layout(), which reads the drawing that rows() keeps. The next rows()
// replaces that drawing, so a reference got from layout() must not be used after it.
class ArrangementTest : public PageTest {
  protected:
    // Each row with the label on its line and its first figure.
    std::vector<std::string> rows(const CrosstabSettings& settings) {
        auto& crosstab = static_cast<Crosstab&>(*page().active());
        crosstab.set(settings);
        const Surface surface = Surface::measuring({6, 15});
        drawing_ = crosstab.layOut(surface, {0, 0, 800, 600}, {});
        const auto& drawing = static_cast<const CrosstabDrawing&>(*drawing_);
        std::vector<std::string> rows;
        for (std::size_t line = 0; line < drawing.layout().rows.lines.size(); ++line) {
            std::string& row = rows.emplace_back();
            // A heading belongs to a line when both cover the same stretch; one that spans several
            // lines would match none of them.
            for (std::size_t i = 0; i < drawing.layout().rows.headings.size(); ++i)
                if (drawing.layout().rows.headings[i].along == drawing.layout().rows.lines[line].along)
                    row += drawing.texts().heading(drawing.layout().rows, i).text;
            row += " " + drawing.texts().cell(line, 0).text;
        }
        return rows;
    }
    const Layout& layout() { return static_cast<const CrosstabDrawing&>(*drawing_).layout(); }
    void nest(AxisId axis) {
        grid::Change change(report());
        const Ids measures{salescube::AllMeasures};
        ASSERT_EQ(report().edit().insert({axis, 0, 0}, measures, Insert::OutsideAll), grid::Outcome::Done);
        change.done();
    }

  private:
    std::unique_ptr<Drawing> drawing_;
};

// Each heading has a line of its own, and in an outline the total of a group stands there.
TEST_F(ArrangementTest, HeadingsCanShareOneColumn) {
    nest(AxisId::Rows);
    CrosstabSettings settings;
    settings.layout = CrosstabLayout::Indented;
    // Indented, each group takes a line for its heading and three for its rows, 8 in all. An
    // outline moves the total up to the heading, as in "Sales 12", which leaves 6.
    EXPECT_THAT(rows(settings), testing::ElementsAre("Sales ", "Drinks 6", "Bread 6", "All products 12", "Costs ",
                                                     "Drinks 3", "Bread 3", "All products 6"));
    settings.layout = CrosstabLayout::Outline;
    EXPECT_THAT(rows(settings),
                testing::ElementsAre("Sales 12", "Drinks 6", "Bread 6", "Costs 6", "Drinks 3", "Bread 3"));
    EXPECT_EQ(layout().rows.levels.size(), 1);
}

TEST_F(ArrangementTest, RowHeadingsCanStandBetweenTwoGroupsOfColumns) {
    nest(AxisId::Columns);  // sales by year, costs by year
    CrosstabSettings settings;
    const std::vector<std::string> usual = rows(settings);
    // Copied as a number, as the next call of rows() replaces the layout it comes from.
    const int depth = layout().columns.band(Part::Headings).size();
    settings.floatingRowBoundary = 1;
    EXPECT_EQ(rows(settings), usual);
    const Side& columns = layout().columns;
    const Band headings = columns.band(Part::Headings);
    EXPECT_EQ(headings.size(), depth);
    // Sales takes the columns 0 to 2 and costs 3 to 5, so a boundary of 1 puts the headings of the
    // rows between columns 2 and 3. The figures stay the same; just the places move.
    EXPECT_EQ(columns.find(2)->along.end, headings.begin);  // behind the total of sales
    EXPECT_EQ(columns.find(3)->along.begin, headings.end);
    EXPECT_EQ(layout().rows.levels.front().end, headings.end);
    for (const Heading& heading : columns.headings) EXPECT_EQ((heading.along & headings).size() > 0, false);
}

}  // namespace
}  // namespace page
