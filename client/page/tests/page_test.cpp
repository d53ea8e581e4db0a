// Frames on a page: how they share it, on paper, and in files.
#include <random>

#include <QImage>
#include <QPainter>

#include "client/page/crosstab/crosstab.h"
#include "client/page/tests/pagefixture.h"
#include "client/page/tiles.h"
#include "desktop/palette.h"

namespace page {
namespace {

using grid::AxisId;
using testing::ElementsAre;

// A display of its own, as a later library would bring it.
class Pie final : public Frame {
  public:
    using Frame::Frame;

    // Keeps the room it was given, so it draws without asking its frame again.
    class Slices final : public Drawing {
      public:
        explicit Slices(Rect room) : room_(room) {}
        void draw(Surface& surface) const override { surface.fill(room_, formats::rgb(200, 0, 0)); }

      private:
        Rect room_;
    };
    // Notes the room as well, for the test to compare with what tiling should give.
    std::unique_ptr<Drawing> layOut(const Surface&, Rect room, const PagePart&) override {
        place = room;
        return std::make_unique<Slices>(room);
    }
    // The base writes first and the own attribute follows, in the same order each time, so that
    // saving twice gives equal text.
    void write(pugi::xml_node element) const override {
        Frame::write(element);
        element.append_attribute("Slices") = slices;
    }
    // A missing attribute reads as 0.
    void read(pugi::xml_node element) override {
        Frame::read(element);
        slices = element.attribute("Slices").as_int();
    }

    Rect place;
    int slices = 0;
};

// Adds the way to files and back to the page fixture: what `saved` returns can be given to `open`,
// and saving again must give the same text.
class FramesTest : public PageTest {
  protected:
    // Raw format puts no white space between elements, so the result can be compared with a
    // literal written in one line.
    std::string saved() {
        pugi::xml_document document;
        page().write(document.append_child("View"));
        std::ostringstream out;
        document.print(out, "", pugi::format_raw);
        return out.str();
    }
    // Reads into the page that is already there, and lays it out before the test looks at it. A
    // failed parse ends only this function, not the test that called it.
    void open(const std::string& text) {
        pugi::xml_document document;
        ASSERT_TRUE(document.load_string(text.c_str()));
        page().read(document.first_child());
        settle();
    }
};

TEST_F(FramesTest, AKindOfAnotherLibraryIsAFrameLikeAnyOther) {
    // The kind has to be known before a frame is added by its name. The casts to Pie below rest on
    // this maker.
    kinds().add({.name = "Pie", .role = Role::Display, .make = [](Page& page) { return std::make_unique<Pie>(page); }});
    auto& pie = static_cast<Pie&>(*page().add("Pie"));
    pie.slices = 5;
    page().tile(Tiling::Beside);
    settle();
    // The fixture's crosstab is already on the page, so two frames share the width of 800 and the
    // second one begins at 400.
    EXPECT_EQ(pie.place, (Rect{400, 0, 800, 600}));
    EXPECT_EQ(page().active(), &pie);

    for (const Target target : {Target::Screen, Target::Preview, Target::Printer, Target::Pdf, Target::Picture}) {
        QImage image(800, 600, QImage::Format_RGB32);
        image.fill(Qt::white);
        {
            // The block ends the surface, and with it all painting, before a pixel is read.
            Surface surface(image, target, Theme::paper(), target == Target::Screen ? Scale::screen() : Scale::paper());
            page().layOut(surface, {0, 0, 800, 600});
            page().draw(surface);
        }
        // The point is in the right half, which is the pie's. Its red of 200 is c8 in the pixel.
        EXPECT_EQ(image.pixel(600, 300), 0xffc80000) << static_cast<int>(target);
    }

    const std::string text = saved();
    open(text);
    EXPECT_EQ(saved(), text);
    // The frame is asked for again instead of using `pie`, which reading may have replaced.
    EXPECT_EQ(static_cast<Pie&>(*page().active()).slices, 5);
}

TEST_F(FramesTest, WhatNobodyShowsIsKept) {
    // Scatter is a kind that this test never registers. Its attribute and children, and the
    // elements beside it, must come back letter for letter.
    const std::string text =
        R"(<View><ChartLayout TileStyle="2" AutoFitMode="2"><CompoundExtentList ExtentDim="col" square="true">)"
        R"(<Info Key="4294967295" Value="330"/></CompoundExtentList><CustomColor Idx="3" Value="255"/>)"
        R"(<Scatter Points="7"><Rect T="0" B="9" L="0" R="9"/><Axis Name="x"/></Scatter></ChartLayout></View>)";
    open(text);
    // Only Scatter counts as a frame: the extents and the colour beside it do not, and the
    // crosstab that the fixture added is gone.
    ASSERT_EQ(page().frames().size(), 1);
    EXPECT_EQ(saved(), text);
}

TEST_F(FramesTest, DamagedPagesOpenWithWhatIsSound) {
    auto& crosstab = static_cast<Crosstab&>(*page().active());
    // The text has quotes, a comma and a letter outside ASCII, so it also shows that escaping
    // works both ways.
    CrosstabSettings settings;
    settings.showNestedSummaries = settings.cellLines = false;
    settings.rowSummaryText = "Sum, \"all\" \u00fc";
    settings.setsPattern = 3;
    crosstab.set(settings);
    const std::string text = saved();
    open(text);
    EXPECT_EQ(static_cast<Crosstab&>(*page().active()).settings(), settings);
    EXPECT_EQ(saved(), text);

    // A fixed seed gives the same damage in each run, so a round that fails can be repeated.
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        std::string damaged = text;
        // The 12 characters are chosen to hurt: digits and the minus change numbers, quotes and
        // brackets break the structure, letters spoil names. Each round starts from the sound
        // text, but the page keeps what earlier rounds left in it.
        for (int i = 0; i < 3; ++i) damaged[random() % damaged.size()] = "0189-\"<>xTL "[random() % 12];
        pugi::xml_document document;
        // The result is not checked on purpose. Even when no element is left and the first child
        // is a null node, the page must end up with an active frame.
        document.load_string(damaged.c_str());  // whatever of it can be read
        page().read(document.first_child());
        settle();
        ASSERT_NE(page().active(), nullptr);
        ASSERT_FALSE(page().frames().empty());
    }
}

// Each cell is on one sheet, below its own headings.
TEST_F(FramesTest, SheetsHoldEachCellOnce) {
    {
        // With the measures outside, the rows have two levels, so a sheet can begin inside a group
        // and must then repeat the outer heading.
        grid::Change change(report());
        const Ids measures{salescube::AllMeasures};
        ASSERT_EQ(report().edit().insert({AxisId::Rows, 0, 0}, measures, grid::Insert::OutsideAll),
                  grid::Outcome::Done);
        change.done();
    }
    // The printable area is only 460 by 140, too small for the report, so it is split both across
    // and down.
    page().setPaper({.size = {480, 160}, .printable = {10, 10, 470, 150}});
    const Surface surface = Surface::measuring({6, 12}, Scale::paper());
    // Counts how often each pair of row and column is drawn. A lost cell makes the map too small,
    // a repeated one has a count above 1.
    std::map<std::pair<grid::Position, grid::Position>, int> cells;
    const std::vector<Page::Sheet> sheets = page().sheets(surface);
    EXPECT_GT(sheets.size(), 3);
    for (const Page::Sheet& sheet : sheets) {
        // The crosstab is the only frame here, so the first entry of a sheet is all there is on
        // it.
        const Page::Shown& shown = sheet.front();
        const auto drawing = shown.frame->layOut(surface, shown.place, shown.part);
        // The layout belongs to the drawing, which therefore has to live as long as the reference
        // is used.
        const Layout& layout = static_cast<const CrosstabDrawing&>(*drawing).layout();
        for (const Line& row : layout.rows.lines)
            for (const Line& column : layout.columns.lines) {
                ++cells[{row.cells, column.cells}];
                const Rect area = layout.area(row, column);
                // What the cell and the frame's place have in common is the whole cell, so none is
                // cut at the edge of a sheet.
                EXPECT_EQ(area & shown.place, area);
            }
        for (const Side* side : {&layout.rows, &layout.columns})
            for (const Line& line : side->lines)
                for (int level = 0; level < side->depth; ++level)
                    EXPECT_TRUE(std::ranges::any_of(side->headings, [&](const Heading& heading) {
                        // The visible part of the heading must span the whole line, from begin to
                        // end. A heading that was cut by the sheet's edge counts only for the
                        // lines it still covers.
                        return heading.level >= level && heading.seen.begin <= line.along.begin &&
                               heading.seen.end >= line.along.end;
                    }));
    }
    const auto all =
        static_cast<std::size_t>(report().axis(AxisId::Rows).count() * report().axis(AxisId::Columns).count());
    EXPECT_EQ(cells.size(), all);
    EXPECT_TRUE(std::ranges::all_of(cells, [](const auto& cell) { return cell.second == 1; }));
}

// Whatever stands on the last one: names and figures are often longer there.
TEST_F(FramesTest, SheetsHaveRoomForTheLongestText) {
    const std::string name = "All products of all our stores";
    {
        grid::Change change(report());
        const Ids measures{salescube::AllMeasures};
        ASSERT_EQ(report().edit().insert({AxisId::Rows, 0, 0}, measures, grid::Insert::OutsideAll),
                  grid::Outcome::Done);
        const grid::Axis& rows = report().axis(AxisId::Rows);
        // Renames the outer member of the last row. Its text is first met on the last sheet, so
        // widths taken from the first rows alone would be too small.
        ASSERT_EQ(report().edit().rename({AxisId::Rows, rows.at(rows.count() - 1, 0)}, name), grid::Outcome::Done);
        change.done();
    }
    // Wide enough for all columns but only 100 high, so that the rows need more than one sheet.
    page().setPaper({.size = {800, 120}, .printable = {10, 10, 790, 110}});
    const Surface surface = Surface::measuring({6, 12}, Scale::paper());
    const std::vector<Page::Sheet> sheets = page().sheets(surface);
    ASSERT_GT(sheets.size(), 1);
    const Page::Shown& last = sheets.back().front();
    const auto drawing = last.frame->layOut(surface, last.place, last.part);
    const Side& rows = static_cast<const CrosstabDrawing&>(*drawing).layout().rows;
    for (const Heading& heading : rows.headings)
        if (heading.level == 0) {
            // The name has 30 characters of width 6, so the outer headings need at least 180.
            EXPECT_GE(heading.across.size(), static_cast<int>(6 * name.size()));
        }
}

// On paper frames are moved by their borders; a drag is one step.
TEST_F(FramesTest, FramesAreMovedInThePageView) {
    QImage image(850, 1100, QImage::Format_RGB32);
    Surface surface(image, Target::Preview, Theme::paper(), Scale::paper());
    // Called again in the middle of the drag below, as a window would when it repaints: the drag
    // must outlast a new layout.
    const auto layOut = [&] { page().layOut(surface, page().paper().printable); };
    layOut();
    const Rect whole = page().paper().printable;
    // The bottom right corner is held, so the frame changes its size and its top left corner
    // stays.
    page().pointer(Pointer::Act::Press, {whole.right, whole.bottom});
    page().pointer(Pointer::Act::Move, {whole.right - 300, whole.bottom - 500});
    layOut();
    page().pointer(Pointer::Act::Release, {whole.right - 300, whole.bottom - 500});
    const Rect smaller{whole.left, whole.top, whole.right - 300, whole.bottom - 500};
    EXPECT_EQ(page().active()->properties().in(View::Page), smaller);
    // Counted after a move and a release, which together make one change.
    EXPECT_EQ(changes, 1);
    page().pointer(Pointer::Act::Press, {smaller.left + 60, smaller.top});
    // Held at the top border away from the corners, the frame moves as a whole. It is 500 shorter
    // than the printable area, so of the 2000 down only 500 are left; the 100 across fit into the
    // 300 that are free.
    page().pointer(Pointer::Act::Move, {smaller.left + 160, smaller.top + 2000});
    page().pointer(Pointer::Act::Release, {smaller.left + 160, smaller.top + 2000});
    EXPECT_EQ(page().active()->properties().in(View::Page), smaller.moved(100, 500));
}

TEST_F(FramesTest, TilesHoldWholeGroups) {
    {
        grid::Change change(report());
        const Ids measures{salescube::AllMeasures};
        ASSERT_EQ(report().edit().insert({AxisId::Rows, 0, 0}, measures, grid::Insert::OutsideAll),
                  grid::Outcome::Done);
        change.done();
    }
    const grid::AxisView rows(report().axis(AxisId::Rows)), columns(report().axis(AxisId::Columns));
    // The six rows form two groups, 0 to 2 and 3 to 5, and any row finds the group around it. With
    // 4 as the last argument the tile begins there instead of at 3, and row 6 is past the end.
    EXPECT_EQ(tileAt(rows, 1), (Tile{0, 2}));
    EXPECT_EQ(tileAt(rows, 3), (Tile{3, 5}));
    EXPECT_EQ(tileAt(rows, 4, 4), (Tile{4, 5}));
    EXPECT_EQ(tileAt(rows, 6), std::nullopt);
    TileExtents::Extents extents;
    // No extent is stored yet, so the size follows from the number of lines: 3 * 60 + 170 is 350
    // for the rows. Leaving out the total makes three columns count as two, which gives 220.
    EXPECT_EQ((HeaderTiles{extents}.size(rows, {0, 2})), 3 * 60 + 170);
    EXPECT_EQ((HeaderTiles{extents, false, false}.size(columns, {0, 2})), 2 * 60 + 100);  // without the total
    EXPECT_EQ((HeaderTiles{extents, true}.size(rows, {0, 2})), 330);
    EXPECT_EQ((LegendTiles{extents, [](auto, int) { return 20; }}.size(rows, {0, 2})), 300);
    // An extent kept under the tile's key takes the place of the computed one: the same tile was
    // 350 and is now 470.
    extents[tileKey(rows, {0, 2})] = HeaderTiles{extents}.kept(rows, {0, 2}, 470);
    EXPECT_EQ((HeaderTiles{extents}.size(rows, {0, 2})), 470);
}

// As prints do, which begin each page themselves.
TEST(Surfaces, PaintTheSameForSomebodyWhoPaintsAlready) {
    // Takes the surface by value, so it is gone when the call is over, and texts it had gathered
    // are painted before the images are compared.
    const auto draw = [](Surface surface) {
        surface.text({10, 10, 90, 40}, "1,234.50");
        surface.fill({0, 50, 50, 60}, Tone::Heading);
    };
    QImage own(200, 100, QImage::Format_RGB32);
    own.fill(Qt::white);
    QImage shared = own;
    draw(Surface(own, Target::Printer, Theme::paper(), Scale::paper()));
    QPainter painter(&shared);
    draw(Surface(painter, Target::Printer, Theme::paper(), Scale::paper()));
    // The painter was begun here and is ended here; the surface only borrowed it.
    painter.end();
    EXPECT_EQ(own, shared);
}

TEST(Themes, TextsStandOutOnADarkDesktop) {
    const Theme dark(desktop::darkColours());
    const QColor ground = dark.color(Tone::Ground);
    // Black on the theme's own ground is taken as the default and becomes the theme's text colour.
    EXPECT_EQ(dark.text(formats::Black, ground), dark.color(Tone::Text));  // nobody chose it
    const formats::Color green = formats::rgb(0, 128, 0), bright = formats::rgb(255, 220, 0);
    // The green is too dark for this ground and is changed until it can be read. The bright yellow
    // in the next check can be read already and stays exactly as chosen.
    EXPECT_GE(contrast(dark.text(green, ground), ground), 4.5);
    EXPECT_EQ(dark.text(bright, ground), QColor(255, 220, 0));
    EXPECT_EQ(dark.text(formats::Black, dark.color(Ink(bright))), QColor(Qt::black));  // on a ground that was chosen
    EXPECT_EQ(Theme::paper().text(green, Qt::white), QColor(0, 128, 0));
    // Light dots on white, which somebody chose together, keep their white and get black figures.
    const formats::Pattern dots{.style = 4, .foreground = formats::rgb(160, 200, 255)};
    EXPECT_EQ(dark.color(dots, dots.background), QColor(Qt::white));
    EXPECT_EQ(dark.text(formats::Black, dark.color(dots, dots.background)), QColor(Qt::black));
}

TEST(Places, TilesFillTheirAreaAndDragsStayInside) {
    // Two gaps of 1 leave 98 for three tiles, which become 32, 33 and 33 wide, so the last one
    // ends exactly at 100. In the square tiling the third tile has a row to itself and takes its
    // full width.
    EXPECT_THAT(tile({0, 0, 100, 50}, 3, Tiling::Beside, 1),
                ElementsAre(Rect{0, 0, 32, 50}, Rect{33, 0, 66, 50}, Rect{67, 0, 100, 50}));
    EXPECT_THAT(tile({0, 0, 101, 101}, 3, Tiling::Square, 1),
                ElementsAre(Rect{0, 0, 50, 50}, Rect{51, 0, 101, 50}, Rect{0, 51, 101, 101}));

    // The place keeps its size of 20 by 20 and is pushed inside, and the result tells that it
    // changed. The size already fits into 40 by 40, so the second call has nothing to do.
    Rect place{0, 0, 20, 20};
    EXPECT_TRUE(BoundRectToRect(place, {10, 10, 50, 50}));
    EXPECT_EQ(place, (Rect{10, 10, 30, 30}));
    EXPECT_FALSE(BoundRectSizeToRect(place, {10, 10, 50, 50}));
    const Rect bound{0, 0, 200, 200};
    // The corner is pulled 40 to the right, so the width grows from 40 to 80. The ratio of 0.5
    // then sets the height to 40, though the pointer did not move down.
    EXPECT_EQ(dragged({10, 10, 50, 30}, {1, 1}, {40, 0}, bound, 0.5), (Rect{10, 10, 90, 50}));
    // An empty handle moves the whole rectangle. It keeps its 40 by 20 and stops at the right and
    // top edges of the bound.
    EXPECT_EQ(dragged({10, 10, 50, 30}, {}, {900, -900}, bound), (Rect{160, 0, 200, 20}));
    // The point is 2 and 1 away from the bottom right corner, within the reach of 5.
    EXPECT_EQ(handleAt({10, 10, 50, 30}, {48, 29}, 5), (Handle{1, 1}));
}

}  // namespace
}  // namespace page
