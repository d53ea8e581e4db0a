// Builds whose sources give no rows, or none that the cube can show.
#include <gmock/gmock.h>

#include "builder/engine/build/tests/updates.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/subset.h"

namespace engine {
namespace {

using testing::HasSubstr;

// A source with nothing but its header counts as an incomplete cube only while there is no file.
// Once a build has written 10, a later one without rows leaves that file and counts none. With the
// measure and the file both removed, the count is 1 again.
TEST_F(Updates, ACubeThatGetsNoRowsIsTold) {
    build.write("Sales.csv", "Line,Product,Revenue\n");
    ASSERT_EQ(made(), "");
    EXPECT_THAT(build.model.host.textOf(MessageId::CubeWithoutCategories), HasSubstr("Dimvault Sales has no"));
    EXPECT_EQ(lastBuild().incompleteCubes, 1u);  // there is no file
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,10\n");
    ASSERT_EQ(made(), "");
    build.write("Sales.csv", "Line,Product,Revenue\n");
    ASSERT_EQ(made(), "");
    EXPECT_EQ(lastBuild().incompleteCubes, 0u);
    EXPECT_EQ(cell(), "10");
    ASSERT_EQ(MeasureDelete(MeasureFindByRpName("Revenue")), MessageId::None);
    std::filesystem::remove(build.cubePath());
    ASSERT_EQ(made(), "");
    EXPECT_EQ(lastBuild().incompleteCubes, 1u);
}

// Its old figures would look like today's.
TEST_F(Updates, ACubeThatShowsNoneOfTheRowsHasFailed) {
    ASSERT_EQ(made(), "");
    const Ref<Dimension> products = DimensionFindByName("Products");
    const Ref<View> view = ViewCreate(0, products, ViewKind::Custom);
    ASSERT_EQ(ViewListLink(view), MessageId::None);
    // The view cuts Paper out and the only new row is one of Paper, so nothing is left to show.
    // The status becomes Failed, and the file keeps the 15 of the build before.
    ASSERT_EQ(ViewClipCategory(view, category(products, "Paper")), MessageId::None);
    SubsetSetView(CubeScope(cube), view);
    build.write("Sales.csv", "Line,Product,Revenue\nPaper,Letter,5\n");
    ASSERT_EQ(made(), "");
    EXPECT_THAT(build.model.host.textOf(MessageId::RowsOutsideCube), HasSubstr("the 1 rows"));
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Failed);
    EXPECT_EQ(cell(), "15");
}

// Both names have 256 characters and differ only in the last. Each is counted as a conversion
// error, yet their values are kept: 10 + 5 = 15.
TEST_F(Updates, ValuesThatAreLongerThanNamesAreTold) {
    const std::string begin(255, 'x');
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks," + begin + "1,10\nNotebooks," + begin + "2,5\n");
    ASSERT_EQ(made(), "");
    ASSERT_FALSE(build.model.host.shown.empty());
    EXPECT_EQ(lastBuild().conversionErrors, 2u);
    EXPECT_EQ(cell(), "15");
}

}  // namespace
}  // namespace engine
