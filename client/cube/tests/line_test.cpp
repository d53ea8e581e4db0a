// The dimension line, and the window of cells to fetch.
#include "client/cube/fetchwindow.h"
#include "client/cube/tests/cubefixture.h"

namespace cube {
namespace {

using namespace salescube;
using testing::ElementsAre;

using Line = CubeTest;

// Checks what decides which cells are asked for. The dimension line keeps one category for each
// place, and its context completes queries that name only some dimensions. The fetch window starts
// from one cell or a range and grows over cells that a predicate reports as missing, within the
// axes and a budget of cells. The window tests need no cube, because Missing plays the cache.
TEST_F(Line, ShowsACategoryOfEachDimension) {
    Cube& cube = sales();
    DimensionLine& line = cube.line();
    EXPECT_THAT(line.context(), ElementsAre(AllProducts, AllYears, Sales));
    const std::uint32_t before = line.version();
    // A year at the place of the products, an empty category and a product at the place of the
    // measures are all refused. The version has to stay as it was, or whoever compares it would
    // see a change where there was none.
    EXPECT_FALSE(line.choose(0, cube.category(Year2024)));
    EXPECT_FALSE(line.choose(0, Category()));
    EXPECT_FALSE(line.choose(2, cube.category(Tea)));
    EXPECT_EQ(line.version(), before);
    EXPECT_THAT(line.context(), ElementsAre(AllProducts, AllYears, Sales));
    EXPECT_TRUE(line.choose(0, cube.category(Tea)));
    EXPECT_NE(line.version(), before);
    EXPECT_THAT(line.context(), ElementsAre(Tea, AllYears, Sales));
    EXPECT_EQ(line.find(cube.category(Tea)), 0u);
    EXPECT_EQ(line.find(cube.dimension("Years")), 1u);
    EXPECT_EQ(line.find(cube.category(Bread)), DimensionLine::None);
    EXPECT_EQ(line.initial(0).id(), QmdsId{AllProducts});
}

TEST_F(Line, HasSeveralPlacesForMeasures) {
    Cube& cube = sales();
    DimensionLine& line = cube.line();
    // Two dimensions and three places for measures make 5. Place 3 is the second of the measures'
    // places, while the context keeps its length of 3 and names only the active measure.
    line.setMeasurePlaces(3);
    EXPECT_EQ(line.size(), 5u);
    EXPECT_EQ(line.shown(3).id(), QmdsId{Costs});
    EXPECT_EQ(line.measure().id(), QmdsId{Sales});
    line.activateMeasure(4);
    EXPECT_THAT(line.context(), ElementsAre(AllProducts, AllYears, Costs));
    EXPECT_THAT(numbers(cube.values({Ids{Tea}})), ElementsAre(11));
    // Zero still leaves one place for a measure, hence 2 + 1, and Sales is active again although
    // place 4 was.
    line.setMeasurePlaces(0);
    EXPECT_EQ(line.size(), 3u);
    EXPECT_THAT(line.context(), ElementsAre(AllProducts, AllYears, Sales));
}

// ---- Windows. "there" is what the cache holds.

struct Missing {
    CellArea there;
    bool operator()(std::int64_t row, std::int64_t column) const {
        // Right and bottom are exclusive, so an area of {0, 0, 0, 0} holds nothing and every cell
        // counts as missing.
        return row < there.top || row >= there.bottom || column < there.left || column >= there.right;
    }
};

TEST(FetchWindow, GrowsOverMissingNeighboursOnly) {
    FetchWindow window(10, 5, 100, 20, 60);
    const Missing missing{{0, 0, 20, 8}};  // the first eight rows
    EXPECT_TRUE(window.growDown(4, missing));
    EXPECT_TRUE(window.growRight(3, missing));
    EXPECT_TRUE(window.growUp(2, missing));
    // From row 10 and column 5 the window now has rows 8 to 14 and columns 5 to 8, which is 7 * 4
    // = 28 cells. Nine more rows would make 16 * 4 = 64, over the budget of 60.
    EXPECT_EQ(window.area(), (CellArea{5, 8, 9, 15}));
    EXPECT_FALSE(window.growUp(1, missing)) << "that row is there";
    EXPECT_FALSE(window.growUp(9, missing)) << "no such row";
    EXPECT_FALSE(window.growRight(12, missing)) << "no such column";
    EXPECT_FALSE(window.growDown(9, missing)) << "too many cells";
    window.grow(1, 1, missing);
    EXPECT_LE(window.area().cells(), 60);
    EXPECT_GT(window.area().cells(), 28);
    EXPECT_FALSE(FetchWindow(0, 0, 100, 20, 1).growDown(1, missing));
}

TEST(FetchWindow, TakesFewColumnsOfALargeAxis) {
    const Missing all{{0, 0, 0, 0}};
    FetchWindow window(0, 0, 100, 20, 120);
    window.fitBudget();
    while (window.growRight(1, all)) continue;
    while (window.growDown(1, all)) continue;
    // 11 columns and 9 rows are 99 cells. Without fitBudget the columns, which grow first here,
    // could take all 20 and leave few rows.
    EXPECT_EQ(window.area(), (CellArea{0, 0, 11, 9}));
    FetchWindow small(0, 0, 10, 12, 120);
    small.fitBudget();
    while (small.growRight(1, all)) continue;
    EXPECT_EQ(small.area().right, 12);
}

TEST(FetchWindow, KnowsWhichSummariesAreMissing) {
    const Missing all{{0, 0, 0, 0}}, none{{0, 0, 1000, 1000}};
    // Both ranges include their ends: rows 0 to 9 and columns 2 to 4. Summaries lie in the last
    // row, 99, and the last column, 19.
    const FetchWindow window({0, 9}, {2, 4}, 100, 20, 60), atEnd({90, 99}, {2, 4}, 100, 20, 60);
    EXPECT_EQ(window.summaryRow({true, true}, all), (CellArea{2, 99, 5, 100}));
    EXPECT_EQ(window.summaryColumn({true, true}, all), (CellArea{19, 0, 20, 10}));
    EXPECT_EQ(window.summaryCorner({true, true}, all), (CellArea{19, 99, 20, 100}));
    // An empty area means nothing to fetch: the summary isn't wanted, the cache has it, or the
    // window itself reaches row 99. The corner needs both flags.
    for (const CellArea& area : {window.summaryRow({false, true}, all), window.summaryColumn({true, false}, all),
                                 window.summaryCorner({true, false}, all), window.summaryRow({true, true}, none),
                                 atEnd.summaryRow({true, true}, all), atEnd.summaryCorner({true, true}, all)})
        EXPECT_EQ(area.cells(), 0);
}

}  // namespace
}  // namespace cube
