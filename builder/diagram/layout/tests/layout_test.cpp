/*
 * Checks where boxes stand and how a window moves and zooms over them. drawn() turns the boxes of
 * a diagram into text, so that layouts can be compared as strings: once with a fixed text, and
 * then, while random work changes the model, with a diagram opened afresh. The viewport tests use
 * plain numbers and need no model.
 */
#include "builder/diagram/layout/layout.h"

#include "builder/modelaccess/tests/randomwork.h"

namespace diagram {
namespace {

using testing::ElementsAre;

constexpr Area Everything{-1'000'000, -1'000'000, 1'000'000, 1'000'000};

// A line for each box: its column and half rows, and what it shows.
std::string drawn(const LwDiagram& diagram) {
    // Half rows keep the places whole: a parent over rows 5 and 6 has its middle between them, at
    // 11.
    std::string text;
    for (const Box& box : DiagramLayout(diagram).picture(Everything).boxes) {
        text += std::to_string(box.centre.x / ColumnWidth) + "," + std::to_string(2 * box.centre.y / RowHeight) + " " +
                box.object().name();
        if (box.kind == BoxKind::Category) text += " " + std::to_string(static_cast<int>(box.node.kind));
        text += "\n";
    }
    return text;
}

// Products covers twelve rows, 0 to 11, so its middle is half row 11. The row for names of levels
// doesn't count for By line: its children fill rows 1 to 4, half rows 2 to 8, and it stands at 5.
TEST(Layout, PutsCategoriesInTheMiddleOfTheirRows) {
    const TestModel test;
    const LwDimension products = test.model.dimensions().find("Products");
    const LwDiagram diagram = LwDiagram::open(products.root());
    diagram.unfoldTo(diagram.base(), 3);
    // Both drill paths begin with a row for the names of their levels.
    EXPECT_EQ(drawn(diagram),
              "0,11 Products 1\n"
              "1,5 By line 5\n2,0 Line\n3,0 Product\n"
              "2,4 Notebooks 1\n3,2 Lined 1\n3,4 Sketchbook 1\n3,6 Share of notebooks 1\n2,8 Pens 1\n3,8 Fountain 1\n"
              "1,11 Favourites 1\n2,10 Lined 1\n2,12 Fountain 1\n"
              "1,19 By colour 2\n2,14 Colour\n3,14 Product\n"
              "2,18 Red 1\n3,16 Sketchbook 1\n3,18 Lined 1\n3,20 Share of notebooks 1\n2,22 Blue 1\n3,22 Fountain 1\n");
}

// Whatever was done before, a diagram looks like one that was opened just now.
TEST(Layout, StaysRightWhileTheModelChanges) {
    constexpr int Steps = 2000;
    TestModel test;
    // One seed feeds both the work and the choice of boxes, so the two repeat together.
    const unsigned seed = static_cast<unsigned>(testing::UnitTest::GetInstance()->random_seed());
    RandomWork work(test, seed);
    std::mt19937 random(seed);
    // These stay open through all steps, so each has to follow changes that were made while others
    // were looked at.
    std::vector<std::pair<LwCategory, LwDiagram>> diagrams;
    for (const LwDimension& dimension : test.model.dimensions()) {
        diagrams.emplace_back(dimension.root(), LwDiagram::open(dimension.root()));
        const LwCategory below = dimension.levels()[0].categories()[0];
        diagrams.emplace_back(below, LwDiagram::open(below));
        for (const LwView& view : dimension.views())
            diagrams.emplace_back(dimension.root(), LwDiagram::open(dimension.root(), view));
    }
    for (int step = 0; step < Steps; ++step) {
        try {
            work.step();
        } catch (const LwError&) {
            // Refused: nothing has changed.
        }
        const auto& [base, diagram] = diagrams[random() % diagrams.size()];
        // An earlier step may have deleted the category that this diagram starts from.
        if (!base.exists()) continue;
        const std::vector<Box> boxes = DiagramLayout(diagram).picture(Everything).boxes;
        const Box& box = boxes[random() % boxes.size()];
        if (box.kind == BoxKind::Category) diagram.setFolded(box.node, random() % 4 == 0);

        const std::string shown = drawn(diagram);  // before another one is opened, which works all rows out anew
        const LwDiagram fresh = LwDiagram::open(base, diagram.view());
        // What is folded shows in the text too, so the fresh diagram first gets the same branches.
        fresh.unfold(diagram.branches());
        ASSERT_EQ(shown, drawn(fresh)) << "after step " << step << ", " << work.doing;
        fresh.close();
    }

    // A file with whatever is left of diagrams can be opened again.
    const std::string path = test.file("after.lmi");
    test.model.save(path);
    EXPECT_NO_THROW(test.application.openModel(path));
}

TEST(Viewport, ZoomsInToldSteps) {
    Viewport view{.extents = {0, 0, 3'000'000, 3'000'000}, .size = {1000, 1000}, .scale = {6, 6}};
    const auto scales = [&view](void (Viewport::*zoom)(Point), int times) {
        std::vector<std::int64_t> scales;
        for (int i = 0; i < times; ++i) {
            (view.*zoom)({10, 20});
            scales.push_back(view.scale.y);
        }
        return scales;
    };
    // 6 is halved to 3, then the scale goes down by ones and stays at 1. On the way out 5 is
    // doubled, so 10 follows.
    EXPECT_THAT(scales(&Viewport::zoomIn, 4), ElementsAre(3, 2, 1, 1));
    EXPECT_THAT(scales(&Viewport::zoomOut, 5), ElementsAre(2, 3, 4, 5, 10));
    view.fit();
    EXPECT_EQ(view.scale, (Point{3000, 3000}));
    // 3,000,000 units on 1000 pixels fit at 3000, and from there zooming out changes nothing.
    view.zoomOut({0, 0});
    EXPECT_EQ(view.scale, (Point{3000, 3000}));
}

TEST(Viewport, StaysWhereThereIsSomething) {
    Viewport view{.extents = {-750, 0, 10'000, 2'000'000'000'000}, .size = {2000, 1000}, .scale = {10, 10}};
    view.centre({5000, 1'999'999'999'000});
    // 1000 pixels at scale 10 show 10,000 units, so the origin stops that far above the lower
    // edge. The width of 10,750 units is less than the 20,000 shown, so the left edge wins.
    EXPECT_EQ(view.origin, (Point{-750, 2'000'000'000'000 - 10'000}));
    const Point below = view.toWorld({100, 100});
    view.zoomIn({100, 100});
    EXPECT_NEAR(static_cast<double>(view.toWorld({100, 100}).y - below.y), 0, 10);
    view.moveBy({0, -3'000'000'000'000});
    EXPECT_EQ(view.origin.y, 0);
}

}  // namespace
}  // namespace diagram
