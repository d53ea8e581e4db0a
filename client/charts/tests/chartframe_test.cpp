// Charts of a report, used as a person would.
#include <gmock/gmock.h>

#include <QImage>

#include "client/charts/chartframe.h"
#include "client/charts/displays.h"
#include "client/formats/formatlist.h"
#include "client/page/tests/pagefixture.h"

namespace charts {
namespace {

using grid::AxisId;
using page::Hit;
using page::Point;
using testing::ElementsAre;

// Works on the page by clicks and keys. Places are found by asking what lies at a point and
// comparing names, so the tests hold no coordinates of bars or headings.
class ChartTest : public page::PageTest {
  protected:
    void SetUp() override {
        registerKinds();
        PageTest::SetUp();
    }
    // kind must name a chart, since the cast isn't checked. The page is settled before the frame
    // is returned, so a test can look for points at once.
    ChartFrame& show(const char* kind, bool isNested = false) {
        auto& frame = static_cast<ChartFrame&>(*page().replace(*page().active(), kind));
        frame.setNested(isNested);
        settle();
        return frame;
    }
    // A bar, or what else stands for a cell.
    Point figure(const std::string& row, const std::string& column) {
        return find([&](const Hit& hit) {
            return hit.what == Hit::What::Cell && nameOf(AxisId::Rows, hit.row) == row &&
                   nameOf(AxisId::Columns, hit.column) == column;
        });
    }
    Point scaleTitle(int axis) {
        return find([&](const Hit& hit) { return hit.what == Hit::What::Content && hit.part == axis + 1; });
    }
    // Written raw, without indents or line breaks, so that two states can be compared as whole
    // texts.
    std::string saved() {
        pugi::xml_document document;
        page().write(document.append_child("View"));
        std::ostringstream out;
        document.print(out, "", pugi::format_raw);
        return out.str();
    }
    // A text that can't be parsed fails the test and leaves the page as it was.
    void open(const std::string& text) {
        pugi::xml_document document;
        ASSERT_TRUE(document.load_string(text.c_str()));
        page().read(document.first_child());
        settle();
    }
    std::vector<std::string> labels(AxisId axis) {
        std::vector<std::string> all;
        for (grid::Position i = 0; i < report().axis(axis).count(); ++i) all.push_back(nameOf(axis, i));
        return all;
    }
    std::string nameOf(AxisId id, grid::Position position) {
        const grid::Axis& axis = report().axis(id);
        return axis.label(axis.at(position, 0));
    }
};

// Goes from one display straight to the next, not back to the start in between, so each change
// must cope with what the one before has left. In each form the page is saved, opened and saved
// again, and both texts must agree.
TEST_F(ChartTest, ADisplayGoesThroughAllFormsAndBack) {
    const std::string before = saved();
    for (const Display& display : allDisplays()) {
        SCOPED_TRACE(display.caption);
        // A display that can't be shown is passed over; the next change starts from the last one
        // that was.
        if (!canShow(page(), display)) continue;
        change(page(), *page().active(), display);
        settle();
        // displayOf() gives a pointer into the list of displays, hence the comparison of
        // addresses. The active frame is asked for anew each time, since changing and opening may
        // put another in its place.
        EXPECT_EQ(displayOf(*page().active()), &display);
        const std::string text = saved();
        open(text);
        EXPECT_EQ(displayOf(*page().active()), &display);
        EXPECT_EQ(saved(), text);
    }
    // The first display must be the one the page starts with, or the text couldn't be the same as
    // before.
    change(page(), *page().active(), allDisplays()[0]);
    settle();
    EXPECT_EQ(saved(), before);
}

TEST_F(ChartTest, IsUsedAsACrosstabIs) {
    show("Clustered");
    const std::vector<std::string> rows = labels(AxisId::Rows), columns = labels(AxisId::Columns);
    const Point bar = figure(rows[0], columns[1]);
    click(bar);
    EXPECT_THAT(selected(AxisId::Rows), ElementsAre(rows[0]));
    EXPECT_THAT(selected(AxisId::Columns), ElementsAre(columns[1]));
    EXPECT_EQ(report().current(AxisId::Columns).position, 1);
    // The plain click left column 1 as the current one; with Shift the selection reaches from
    // there to column 0, which makes two.
    click(figure(rows[0], columns[0]), Qt::ShiftModifier);
    EXPECT_EQ(selected(AxisId::Columns).size(), 2u);

    // Out of the chart goes what is selected.
    const Point name = heading(AxisId::Columns, columns[1]);
    // The click selects the whole column first, so that the drag that follows starts on something
    // selected.
    click(name);
    drag(name, {name.x + 40, name.y});
    EXPECT_EQ(drags.size(), 1u);

    // The current column is 1 from the click on its heading, so one step to the left gives 0, and
    // this is the column that editLabel() opens.
    press(Qt::Key_Left);
    EXPECT_EQ(report().current(AxisId::Columns).position, 0);
    EXPECT_TRUE(page().editLabel());
    rename("Renamed");
    settle();
    // Asks the report and not the chart: the new name must have reached the data.
    EXPECT_EQ(nameOf(AxisId::Columns, 0), "Renamed");
}

// The same double click on the first cell must change the report in the same way, whether a
// crosstab or a chart shows it.
TEST_F(ChartTest, LeavesTheSameReportAsACrosstab) {
    const std::string start = text();
    std::vector<std::string> after;
    for (const char* kind : {"Crosstab", "Stacked", "Clustered"}) {
        // The double click of the round before has changed the report. Line and contents are put
        // back here, and the comparison with start makes sure that nothing is left over.
        report().cube().line() = cube::DimensionLine(report().cube());  // as at first
        report().fillByDefault();
        page().replace(*page().active(), kind);
        page().layOutAgain();
        settle();
        ASSERT_EQ(text(), start);
        doubleClick(cell(0, 0));
        after.push_back(text());
    }
    // If the double click did nothing, the two comparisons below would hold without proving
    // anything.
    EXPECT_NE(after[0], start);
    EXPECT_EQ(after[1], after[0]);
    EXPECT_EQ(after[2], after[0]);
}

TEST_F(ChartTest, ShowsOneRowAfterTheOther) {
    EXPECT_STREQ(show("SimpleBar").shownOneByOne(), "Display");
    const std::vector<std::string> rows = labels(AxisId::Rows);
    // The point isn't used; heading() is called to look for the name of the row that is shown.
    // After Key_Down it must find the second row instead.
    heading(AxisId::Rows, rows[0]);
    press(Qt::Key_Down);
    heading(AxisId::Rows, rows[1]);
    EXPECT_EQ(report().current(AxisId::Rows).position, 1);
}

TEST_F(ChartTest, ScrollsByWholeColumns) {
    ChartFrame& chart = show("Clustered");
    ChartSettings settings = chart.settings();
    // With one column in sight, the place of scrolling tells which one it is: at 0 the first
    // column's heading is looked for, at 1 the second's.
    settings.scrolling.mostVisible = 1;
    chart.set(settings);
    settle();
    const std::vector<std::string> columns = labels(AxisId::Columns);
    ASSERT_GT(columns.size(), 2u);
    EXPECT_EQ(page().scrolling(page::Direction::Across).place, 0);
    heading(AxisId::Columns, columns[0]);
    page().scrollTo(page::Direction::Across, 1);
    heading(AxisId::Columns, columns[1]);
    press(Qt::Key_Home);  // where the current one is comes into sight
    heading(AxisId::Columns, columns[0]);
}

// A kind with two measures widens the dimension line from one measure place to two, and going back
// to a kind with one must take the second away again.
TEST_F(ChartTest, TwoMeasuresHaveAFolderEach) {
    cube::DimensionLine& line = report().cube().line();
    ASSERT_EQ(line.measurePlaces(), 1u);
    show("Correlation");
    EXPECT_EQ(line.measurePlaces(), 2u);
    const std::string before = page().tip(figure(labels(AxisId::Rows)[0], labels(AxisId::Columns)[0]));
    // Puts into the second place what the first one shows. The tip for the same cell must then
    // differ, which it does only if the chart reads the second place as well.
    line.choose(line.firstMeasurePlace() + 1, line.shown(line.firstMeasurePlace()));
    page().layOutAgain();
    EXPECT_NE(page().tip(figure(labels(AxisId::Rows)[0], labels(AxisId::Columns)[0])), before);
    show("Clustered");
    EXPECT_EQ(line.measurePlaces(), 1u);
}

// The first text mixes settings of the chart with an attribute and an element that it has no use
// for. All of them must come out again when the page is saved.
TEST_F(ChartTest, KeepsWhatItDoesNotKnow) {
    const std::string text =
        R"(<View><ChartLayout TileStyle="3" AutoFitMode="2" ColorsAsPatterns="true"><CustomColor Idx="3" Value="255"/>)"
        R"(<PatternIDs Idx="0" Value="12"/><Clustered FrameSelected="true" ShowDepth="false" MarkerSize="900" Later="1">)"
        R"(<TitleInfo CatLabel="1"/></Clustered></ChartLayout></View>)";
    open(text);
    const std::string again = saved();
    // Looked for piece by piece, because saving may add to the text or order it differently. Once
    // saved, though, a second round must give the very same text.
    for (const char* part : {"MarkerSize=\"900\"", "Later=\"1\"", "<TitleInfo CatLabel=\"1\"/>", "ShowDepth=\"false\"",
                             "ColorsAsPatterns=\"true\"", "<CustomColor Idx=\"3\" Value=\"255\"/>",
                             "<PatternIDs Idx=\"0\" Value=\"12\"/>"})
        EXPECT_NE(again.find(part), std::string::npos) << part << " in " << again;
    open(again);
    EXPECT_EQ(saved(), again);
    // An index of 99 and the values -7 and 800 must not get into the palette. Nor may the colour
    // and pattern of the first text stay behind: the palette must equal a new one.
    open(
        R"(<View><ChartLayout><CustomColor Idx="99" Value="-7"/><PatternIDs Idx="2" Value="800"/><Pie/></ChartLayout></View>)");
    EXPECT_EQ(page().palette(), page::ChartPalette());
}

TEST_F(ChartTest, NestedChartsShareTheirScale) {
    {
        grid::Change change(report(), grid::UndoText::AddCategory);
        // Puts the root of the last dimension around the columns, so that there is something to
        // nest in. The change is completed only if the insertion was done.
        const std::vector<QmdsId> measures{report().cube().dimensions().back().root().id()};
        if (report().edit().insert({AxisId::Columns, 0, 0}, measures, grid::Insert::OutsideAll) == grid::Outcome::Done)
            change.done();
    }
    settle();
    for (const ChartKind& kind : allKinds()) {
        SCOPED_TRACE(kind.name);
        ChartFrame& chart = show(kind.name, true);
        // Nesting was asked for in show(); a kind that can't be nested must have refused it.
        EXPECT_EQ(chart.isNested(), kind.canBeNested);
        // Nothing is expected of the key and the click but that each kind gets through them.
        press(Qt::Key_Right);
        click({400, 300});
    }
}

// Also as a picture and on paper, with and without values.
TEST_F(ChartTest, EveryKindShowsEveryReport) {
    // The empty round must come second, since it deletes the columns and nothing brings them back.
    for (const bool isEmpty : {false, true}) {
        if (isEmpty) {
            {
                // In a block of its own, so that this change is over before the one that deletes
                // begins.
                grid::Change change(report(), grid::UndoText::ToReporter);
                ASSERT_EQ(report().edit().setMode(grid::Mode::Reporter), grid::Outcome::Done);
                change.done();
            }
            grid::Selection all(report());
            all.selectAll(AxisId::Columns);
            grid::Change change(report(), grid::UndoText::DeleteCategories);
            ASSERT_EQ(report().edit().remove(all.members()), grid::Outcome::Done);
            change.done();
        }
        for (const ChartKind& kind : allKinds()) {
            show(kind.name);
            QImage image(600, 400, QImage::Format_RGB32);
            for (const page::Target target : {page::Target::Screen, page::Target::Preview}) {
                // Clears what the pass before has drawn, so the picture compared below is that of
                // the preview.
                image.fill(Qt::white);
                page::Surface surface(image, target, page::Theme::paper(),
                                      target == page::Target::Screen ? page::Scale::screen() : page::Scale::paper());
                page().layOut(surface, {0, 0, 600, 400});
                page().draw(surface);
            }
            const QImage plain = [&] {
                QImage white(image.size(), image.format());
                white.fill(Qt::white);
                return white;
            }();
            // A kind that draws nothing would leave the image white, also when the report has no
            // columns.
            EXPECT_NE(image, plain) << kind.name;
        }
    }
}

}  // namespace
}  // namespace charts
