/*
 * Filters the sales cube by share and checks which rows the masks mark as dispensable.
 */
#include "client/cube/cellfilter.h"
#include "client/cube/tests/cubefixture.h"

namespace cube {
namespace {

using namespace salescube;
using testing::ElementsAre;

using CubeCells = CubeTest;

TEST_F(CubeCells, TellWhichRowsMayGo) {
    const Cube& cube = sales();
    CellFilter filter;
    for (const QmdsId product : {Tea, Ale, Bread}) filter.rows.add(std::vector<QmdsId>{product});
    filter.rows.addStaying();
    for (const QmdsId year : {Year2024, Year2025}) filter.columns.add(std::vector<QmdsId>{year});
    filter.fixed = {Sales};
    // Sixty percent of 132 is 79.2: bread's 66 falls short, and ale brings it to 110, so tea can
    // go.
    filter.shares = {{5, 60}};
    const FilterMasks masks = cube.filter(filter);
    constexpr std::uint32_t surplus = 1 << 5;
    ASSERT_EQ(masks.rows.size(), 4u);
    // Tea 22, ale 44 and bread 66 of 132: 60 percent need the last two.
    EXPECT_THAT((std::vector<std::uint32_t>{masks.rows[0] & surplus, masks.rows[1] & surplus, masks.rows[2] & surplus}),
                ElementsAre(surplus, 0, 0));
    // The staying row was added last, so it has index 3, and no condition may mark it.
    EXPECT_EQ(masks.rows[3], 0u);
    EXPECT_EQ(masks.rows[0] & FilterMasks::Empty, 0u);
}

}  // namespace
}  // namespace cube
