/*
 * Builds a small cube from comma-separated rows and checks its sums at several depths of the
 * dimensions.
 */
#include "builder/engine/port/tests/buildmodel.h"

namespace engine {
namespace {

TEST(Build, MakesACubeOfSourceRows) {
    const BuildModel build;
    build.source("Sales", {"Line", "Product", "Store", "Revenue"},
                 "Line,Product,Store,Revenue\n"
                 "Tents,Dome,Boston,10\nTents,Tunnel,Boston,20\nLamps,Gas,Dallas,5\nTents,Dome,Boston,7\n");
    makeDimension("Products", {"Line", "Product"});
    makeDimension("Stores", {"Store"});
    makeMeasure("Revenue", "Revenue");
    makeCube("Sales", build.cubePath());

    ASSERT_EQ(ILActBuildCubes(), MessageId::None) << language::Message_SubstituteParameters(session().error).text;
    BuiltCube cube(build.cubePath());
    // All four rows: 10 + 20 + 5 + 7.
    EXPECT_EQ(cube.cell("Revenue"), "42");
    EXPECT_EQ(cube.cell("Revenue", {{"Products", "Tents"}}), "37");
    // The first and the last row fall into one cell: 10 + 7.
    EXPECT_EQ(cube.cell("Revenue", {{"Products", "Dome"}, {"Stores", "Boston"}}), "17");
    // Gas occurs only in Dallas; a cell without rows reads as 0.
    EXPECT_EQ(cube.cell("Revenue", {{"Products", "Gas"}, {"Stores", "Boston"}}), "0");
}

}  // namespace
}  // namespace engine
