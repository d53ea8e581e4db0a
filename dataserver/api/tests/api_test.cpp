/*
 * Runs whole life cycles of a cube through the C interface: build, open, read, change and close,
 * against the test driver and against the one that ships with the suite. Every test starts its own
 * server through the fixture, and the sales cube helpers write a cube and later compare its
 * structure and cells with what was written. Besides the plain round trip, the tests cover a close
 * that can't store its changes and a change of user class on an open connection. The expected
 * connection number is 1 throughout, so a connection left open by an earlier step makes the next
 * open fail the test.
 */
#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "dataserver/api/tests/apifixture.h"
#include "dataserver/api/tests/salescube.h"
#include "platform/stream/stream.h"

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

// The same on the driver that ships with the suite. Cubes that live in memory have files named .dmc.
TEST_F(ApiTest, BuildsALocalCubeAndReadsItsCells) {
    setting("Quellmark Server - Dimvault", "Library", "");
    start();
    const auto folder = settings.file("not.dmc.but");
    std::filesystem::create_directory(folder);
    const auto path = folder + "/sales.mdc";
    salescube::build(client, path);
    const auto cube = open(path);
    ASSERT_EQ(cube, 1) << explain(0);
    salescube::checkStructure(cube);
    salescube::checkCells(cube);
    EXPECT_EQ(qmdsClose(cube), StatusOk);
}

// A cube that can't be stored is as it was before, and the caller may try again at once.
TEST_F(ApiTest, FreesACubeWhoseCloseFails) {
    using namespace salescube;
    setting("Quellmark Server - Dimvault", "Library", "");
    start();
    const auto path = settings.file("sales.mdc");
    build(client, path);
    // Used before and after the failed close, so that both attempts open the cube in exactly the
    // same way.
    const auto alter = [&] {
        return qmdsAlter(client, path.c_str(), nullptr, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    };
    auto cube = alter();
    ASSERT_EQ(cube, 1) << explain(0);
    const auto kind = static_cast<std::uint16_t>(ObjectKind::Category);
    // A rejected call must leave the connection usable, as the update after it shows.
    EXPECT_EQ(qmdsInsertCategory(cube, nullptr), StatusFailed);
    EXPECT_EQ(error(cube), Error::InvalidArgument);
    // Makes sure there is a change to store, and that it is far larger than the 1000 bytes a file
    // may have below.
    EXPECT_EQ(qmdsUpdateText(cube, kind, Tea, 0, std::string(60000, 't').c_str()), StatusOk) << explain(cube);

    ::signal(SIGXFSZ, SIG_IGN);
    // Going over the file size limit raises SIGXFSZ, which ends a process by default. Now that it
    // is ignored, the write fails with an error instead, much like on a full disk.
    rlimit limit;
    ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &limit), 0);
    // Only the soft limit is lowered. A process without special rights could not raise the hard
    // limit again.
    const rlimit fullDisk{1000, limit.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &fullDisk), 0);
    EXPECT_EQ(qmdsClose(cube), StatusFailed);
    // Put back right after the close, before anything else has to write a file.
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &limit), 0);
    // The failed close has given up the connection, so the reason is asked from the process with
    // number 0.
    EXPECT_NE(explain(0).find(path), std::string::npos);

    cube = alter();
    ASSERT_EQ(cube, 1) << explain(0);
    checkStructure(cube);
    checkCells(cube);
    EXPECT_EQ(qmdsClose(cube), StatusOk);
}

// What one user class has read stays in caches of the server, and must not be seen by the next.
TEST_F(ApiTest, UserClassesShareNothingThatWasRead) {
    using namespace salescube;
    setting("Quellmark Server - Dimvault", "Library", "");
    start();
    const auto path = settings.file("sales.mdc");
    build(client, path);
    constexpr QmdsId Bakers = 50;
    auto cube = qmdsAlter(client, path.c_str(), nullptr, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    ASSERT_EQ(cube, 1) << explain(0);
    const std::uint32_t rights = RightOpen;
    ASSERT_EQ(qmdsInsertClass(cube, Bakers, &rights), StatusOk) << explain(cube);
    // Takes away the drinks and the total above them. Bread is the product that the class can
    // still see.
    for (const QmdsId id : {AllProducts, Drinks, Tea, Ale})
        ASSERT_EQ(qmdsRevokeAccess(cube, Bakers, id, static_cast<std::uint16_t>(ObjectKind::Category)), StatusOk);
    ASSERT_EQ(qmdsClose(cube), StatusOk);

    enum Token : unsigned { SourceFollows = 10, WithoutClasses = 74 };
    platform::StreamWriter request(7, 1);
    request.putToken(SourceFollows);
    request.putString(path);
    request.putToken(WithoutClasses);
    request.close();
    // The cube has a class now, and an ordinary open would be refused, hence the message that asks
    // for no class.
    cube = qmdsOpenEx2(client, request.bytes().data(), nullptr);
    ASSERT_EQ(cube, 1) << explain(0);
    // Reads everything without restrictions first, which fills the caches that the class must not
    // profit from.
    checkStructure(cube);
    checkCells(cube);
    ASSERT_EQ(qmdsSetUserClass(cube, "Bakers", Bakers), StatusOk) << explain(cube);
    QmdsCategory category;
    EXPECT_EQ(qmdsGetCategory(cube, Tea, &category), StatusFailed);
    EXPECT_EQ(text(cube, Tea), "(none)");
    // Bread alone: 6 in 2024 and 60 in 2025.
    EXPECT_EQ(cell(cube, {Sales}), 66);
    const QmdsId tea[] = {Tea, Sales, 0};
    QmdsValue value;
    // A denied cell is not a failed query: the call succeeds and the state of the value tells.
    EXPECT_EQ(qmdsQuery(cube, tea, &value), StatusOk);
    EXPECT_EQ(value.state, State::Denied);

    QmdsCubeInfo cubeInfo;
    QmdsOpenInfo info;
    ASSERT_EQ(qmdsGetOpenInfo(cube, "", &cubeInfo, &info), StatusOk) << explain(cube);
    // With the total hidden, the dimension starts at the first category the class may see.
    EXPECT_EQ(info.dimensions[0].rootCategory, Bread);
    EXPECT_EQ(info.categories[0].id, Bread);
    EXPECT_EQ(qmdsDestroyAllocatedObject(cube, 3, &info), StatusOk);
    // Takes the class off again. The full checks after it show that the restricted answers have
    // not stayed in the caches either.
    ASSERT_EQ(qmdsSetUserClass(cube, nullptr, 0), StatusOk);
    checkStructure(cube);
    checkCells(cube);
    EXPECT_EQ(qmdsClose(cube), StatusOk);
}

}  // namespace
