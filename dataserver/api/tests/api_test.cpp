#include "dataserver/api/tests/apifixture.h"
#include "dataserver/api/tests/salescube.h"

using namespace qmds;

namespace {

TEST_F(ApiTest, BuildsACubeAndReadsItBack) {
    start();
    const auto path = settings.file("sales.mdc");
    salescube::build(client, path);
    const auto cube = open(path);
    ASSERT_EQ(cube, 1) << explain(0);
    salescube::checkStructure(cube);
    salescube::checkCells(cube);
    EXPECT_EQ(qmdsClose(cube), StatusOk);
    EXPECT_EQ(qmdsFinal(client), StatusOk);
}

// The same on the driver that ships with the suite.
TEST_F(ApiTest, BuildsALocalCubeAndReadsItsCells) {
    setting("Quellmark Server - Dimvault", "Library", "");
    start();
    const auto path = settings.file("sales.mdc");
    salescube::build(client, path);
    const auto cube = open(path);
    ASSERT_EQ(cube, 1) << explain(0);
    salescube::checkStructure(cube);
    salescube::checkCells(cube);
    EXPECT_EQ(qmdsClose(cube), StatusOk);
}

}  // namespace
