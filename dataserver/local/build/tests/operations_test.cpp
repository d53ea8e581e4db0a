// The life of a cube file that is being built: made, locked, filled, dropped, and what a failure leaves.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "dataserver/local/build/tests/thingscube.h"
#include "platform/threads/tests/quietfork.h"

namespace local::testing {
namespace {

using namespace thingscube;

// Each case creates a cube in its own NewPath, closes it and counts the files whose names start
// with "built". A missing, empty or zero MultiFile gives one file, 3 gives three, and 99 is cut
// down to 32.
TEST(Create, MakesAsManyFilesAsTheNameSays) {
    const struct {
        const char* option;
        int files;
    } cases[] = {
        {"", 1}, {";MultiFile=0", 1}, {";MultiFile=", 1}, {";MultiFile=3", 3}, {";MultiFile=99", 32},
    };
    for (const auto& [option, files] : cases) {
        SCOPED_TRACE(option);
        NewPath path;
        Driver driver;
        const std::string source = "Local;" + *path + option;
        const auto cube = qmdsmvCreate(driver, nullptr, 1, source.c_str(), nullptr, 0, "", "");
        ASSERT_NE(cube, 0) << driver.error();
        // The first cube is still open in the same driver here, which is why the error is
        // CubeStillOpen and not the CubeExists that a finished cube gives.
        EXPECT_EQ(qmdsmvCreate(driver, nullptr, 1, source.c_str(), nullptr, 0, "", ""), 0);
        EXPECT_EQ(driver.errorNumber(), Error::CubeStillOpen);
        EXPECT_EQ(qmdsmvClose(driver, cube), qmds::StatusOk) << driver.error();
        int found = 0;
        for (const auto& file : std::filesystem::directory_iterator(platform::splitPath(*path).folder))
            found += file.path().stem().string().starts_with("built");
        EXPECT_EQ(found, files);
    }
}

// A refused creation must not touch the finished cube. The total of 5 is read after the refusal
// and before the drop, so it would show a file that had been emptied or replaced.
TEST(Create, LeavesWhatIsThere) {
    NewPath path;
    CubeBuild build(*path);
    addStructure(build);
    build.row({One}, {QmdsValue::int32(5)});
    build.close();
    Driver driver;
    EXPECT_EQ(qmdsmvCreate(driver, nullptr, 1, ("Local;" + *path).c_str(), nullptr, 0, "", ""), 0);
    EXPECT_EQ(driver.errorNumber(), Error::CubeExists);
    EXPECT_EQ(total(*path), 5);
    EXPECT_EQ(qmdsmvDrop(driver, 1, ("Local;" + *path).c_str(), "", "", "", "", ""), qmds::StatusOk) << driver.error();
    EXPECT_FALSE(std::filesystem::exists(*path));
}

// The lock belongs to the cube's path and not to a driver or process: one process sets it and
// ends, and others then find it, build under it and take it off. Every step depends on the state
// that the step before has left.
TEST(LockCube, LocksThatOutliveTheirProcess) {
    NewPath path;
    const std::string source = "Local;" + *path;
    // Each call has a driver of its own, so nothing remembered in a driver can explain the result.
    // The connection is 0, which means that the cube is named by its path and not by an open
    // handle.
    const auto lock = [&](std::uint8_t on, std::uint8_t* previous) {
        Driver driver;
        const auto status =
            qmdsmvLockCube(driver, 1, (*path).c_str(), source.c_str(), nullptr, nullptr, nullptr, 0, on, previous);
        return status == qmds::StatusOk ? Error::None : driver.errorNumber();
    };
    // Neither 0 nor 1, so a later check can tell a value that was written from one that was left
    // alone.
    std::uint8_t previous = 9;
    EXPECT_EQ(lock(0, &previous), Error::NothingToUnlock);
    inAnotherProcess([&] { EXPECT_EQ(lock(1, &previous), Error::None); });
    // Locking a locked cube succeeds. That it was locked before shows only in `previous`.
    EXPECT_EQ(lock(1, &previous), Error::None);
    EXPECT_EQ(previous, 1);
    {
        CubeBuild build(*path);  // takes over the empty locked cube
        addStructure(build);
        build.close();
    }
    Driver driver;
    // Closing the build has not removed the lock, so the finished cube can't be opened until
    // somebody unlocks it.
    EXPECT_EQ(qmdsmvOpen(driver, nullptr, 1, source.c_str(), "", "", "", "", "", nullptr, nullptr, 0), 0);
    EXPECT_EQ(driver.errorNumber(), Error::BeingUpdated);
    EXPECT_EQ(lock(0, &previous), Error::None);
    EXPECT_EQ(previous, 1);
    // This connection stays open on purpose: the next lock must fail because of it.
    EXPECT_NE(qmdsmvOpen(driver, nullptr, 1, source.c_str(), "", "", "", "", "", nullptr, nullptr, 0), 0);
    EXPECT_EQ(lock(1, &previous), Error::CubeLocked);  // somebody reads it
    // The handle wasn't kept above. This driver's one successful open is the front entry of its
    // list.
    const auto reader = driver.context().cubes.front()->number;
    // The same request through the reader's own handle fails for another reason: that handle was
    // not opened for update.
    EXPECT_EQ(qmdsmvLockCube(driver, 1, (*path).c_str(), source.c_str(), "", "", "", reader, 1, &previous),
              qmds::StatusFailed);
    EXPECT_EQ(driver.errorNumber(), Error::NotOpenForUpdate);
    qmdsmvClose(driver, reader);
    // The temporary stream is closed at the end of this statement, so all 10000 bytes are in the
    // file before the lock is tried. The reader had to be closed first, or its presence could have
    // caused the failure.
    std::ofstream(*path, std::ios::trunc) << std::string(10000, 'x');
    EXPECT_EQ(lock(1, &previous), Error::DriverFailed);  // no cube
}

// A refused row must leave nothing behind. Eight insertions are tried, one is accepted, and the
// row count after the commit has to be 1.
TEST(InsertData, RefusesWholeRows) {
    NewPath path;
    CubeBuild build(*path);
    addStructure(build);
    const auto insert = [&](QmdsId category, QmdsValue value) {
        const auto status = qmdsmvInsertData(build.driver(), build.connection(), &category, &value);
        return status == qmds::StatusOk ? Error::None : build.driver().errorNumber();
    };
    EXPECT_EQ(insert(0, QmdsValue::int32(3)), Error::NotFound);
    EXPECT_EQ(insert(One, QmdsValue::int32(3)), Error::None);
    EXPECT_EQ(insert(77, QmdsValue::int32(3)), Error::NotFound);
    // Amount is an id that exists, but as a measure. It is therefore an invalid argument here,
    // while the unknown ids 0 and 77 are not found.
    EXPECT_EQ(insert(Amount, QmdsValue::int32(3)), Error::InvalidArgument);
    // 1e30 is far beyond the largest 64-bit integer, about 9.2e18. A value that already arrives in
    // the Overflow state gets the same error, but NaN counts as a bad argument.
    EXPECT_EQ(insert(Two, QmdsValue::float64(1e30)), Error::ValueOverflow);
    EXPECT_EQ(insert(Two, QmdsValue::absent(qmds::State::Overflow)), Error::ValueOverflow);
    EXPECT_EQ(insert(Two, QmdsValue::float64(NAN)), Error::InvalidArgument);
    const QmdsId category = One;
    const QmdsValue value = QmdsValue::int32(1);
    // Rows have already gone in without a partition, and the two ways of inserting can't be mixed
    // in one build.
    EXPECT_EQ(qmdsmvInsertPartitionData(build.driver(), build.connection(), 0, 0, &category, &value),
              qmds::StatusFailed);
    EXPECT_EQ(build.driver().errorNumber(), Error::InsertionMixed);
    build.commit();
    EXPECT_EQ(build.cube().partitions[0].rows, 1u);
    build.close();

    Driver reader;
    const auto cube =
        qmdsmvOpen(reader, nullptr, 1, ("Local;" + *path).c_str(), "", "", "", "", "", nullptr, nullptr, 0);
    EXPECT_EQ(qmdsmvInsertData(reader, cube, &category, &value), qmds::StatusFailed);
    EXPECT_EQ(reader.errorNumber(), Error::NotOpenForUpdate);
}

// The first commit holds 5. The row of 7 and category 14 are rolled back, and a row of 1 follows,
// so the total must be 6. It would be 13 if the 7 had come back with the later close.
TEST(Rollback, BringsBackTheLastCommit) {
    NewPath path;
    CubeBuild build(*path);
    addStructure(build);
    build.row({One}, {QmdsValue::int32(5)});
    build.commit();
    build.row({Two}, {QmdsValue::int32(7)});
    build.category(14, Things, One);
    build.done(qmdsmvRollback(build.driver(), build.connection()));
    build.row({Two}, {QmdsValue::int32(1)});
    build.close();
    EXPECT_EQ(total(*path), 6);
    ReadCube cube(*path);
    EXPECT_FALSE((*cube).categories.get(14));
}

TEST(Commit, RollsBackWhenTheUserStopsIt) {
    NewPath path;
    CubeBuild build(*path);
    addStructure(build);
    build.row({One}, {QmdsValue::int32(5)});
    build.commit();
    build.row({Two}, {QmdsValue::int32(7)});
    for (QmdsId id = 100; id < 200; ++id) build.category(id, Things, One);
    // A callback that returns 0 asks for a stop, and the commit then fails with Interrupted.
    build.done(qmdsmvRegisterCallback(build.driver(), build.connection(),
                                      [](std::uint32_t, void*) -> std::uint8_t { return 0; }));
    EXPECT_EQ(qmdsmvCommit(build.driver(), build.connection()), qmds::StatusFailed);
    EXPECT_EQ(build.driver().errorNumber(), Error::Interrupted);
    // The callback has to go before the close, which stores the cube too and could be stopped in
    // the same way.
    build.done(qmdsmvDeregisterCallback(build.driver(), build.connection()));
    // Nobody has called rollback: the failed commit has itself gone back to the one row of the
    // commit before.
    EXPECT_EQ(build.cube().partitions[0].rows, 1u);
    build.close();
    EXPECT_EQ(total(*path), 5);
}

// A child process adds rows until it is killed.
TEST(Build, AKillLeavesTheLastCommit) {
    constexpr int Rows = 20000;
    NewPath path;
    {
        CubeBuild build(*path);
        addStructure(build);
        build.row({One}, {QmdsValue::int32(1)});
        build.close();
    }
    std::uint32_t before = 1;
    // Five rounds, killed after 5, 28, 51, 74 and 97 milliseconds. Each goes on with the cube that
    // the last kill left, so damage would add up.
    for (int delay = 5; delay < 120; delay += 23) {
        const pid_t child = ::testing::quietFork();
        if (child == 0) {
            // The child never leaves the loop below, so no destructor or close tidies up after it.
            CubeBuild build(CubeBuild::Existing(), *path);
            while (true) {
                for (int i = 0; i < Rows; ++i) build.row({i % 2 ? One : Two}, {QmdsValue::int32(1)});
                build.commit();
            }
        }
        ::usleep(static_cast<useconds_t>(delay) * 1000);
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        // The child has been waited for by now, so nobody is still writing while the cube is read.
        ReadCube cube(*path);
        const std::uint32_t rows = (*cube).partitions[0].rows;
        // Rows arrive in commits of 20000. From 1 row, 40001 is fine, but 25001 would leave a
        // remainder of 5000. Lost rows show as well, because the unsigned difference wraps: 20000
        // fewer rows give a remainder of 7296.
        EXPECT_EQ((rows - before) % Rows, 0u);
        // Each row holds 1, so the sum over all things must equal the number of rows. This ties
        // the values and category bitmaps to the row count.
        EXPECT_EQ(StoredCells(*cube).value(Amount, {AllThings}), rows);
        before = rows;
    }
}

TEST(Build, AFullDiskLeavesTheLastCommit) {
    NewPath path;
    {
        CubeBuild build(*path);
        addStructure(build);
        build.row({One}, {QmdsValue::int32(5)});
        build.close();
    }
    // The limit lowers the hard maximum too, which an ordinary process can't raise again, so it is
    // set in a process that ends afterwards. With SIGXFSZ ignored, a write past the limit returns
    // an error instead of killing the process.
    inAnotherProcess([&] {
        ::signal(SIGXFSZ, SIG_IGN);
        const rlimit limit{1 << 20, 1 << 20};
        ::setrlimit(RLIMIT_FSIZE, &limit);
        CubeBuild build(CubeBuild::Existing(), *path);
        // Values reach 9972 * 7919 = 78968268, which still fits an int. Of every 13 rows, 6 go to
        // One and 7 to Two.
        for (int i = 0; i < 500000; ++i) build.row({i % 13 % 2 ? One : Two}, {QmdsValue::int32(i % 9973 * 7919)});
        // Once rows are lost, no later commit may succeed without them.
        for (int i = 0; i < 3; ++i) EXPECT_EQ(qmdsmvCommit(build.driver(), build.connection()), qmds::StatusFailed);
    });
    EXPECT_EQ(total(*path), 5);
}

TEST(CubeRecords, KeepStatusAndPassword) {
    NewPath path;
    char password[256], found[256];
    // As 7 is odd, the 256 products modulo 256 are all different, so every byte value occurs once.
    // The first is zero, which would end the password at once if it were handled as a C string.
    // The comparisons give a length of 255 for the same reason.
    for (int i = 0; i < 256; ++i) password[i] = static_cast<char>(i * 7);
    QmdsCubeStatus status{};
    status.creationStamp = 42;
    {
        CubeBuild build(*path);
        build.done(qmdsmvGetPassword(build.driver(), build.connection(), found));
        EXPECT_EQ(std::string(found, 255), std::string(255, '\0'));
        build.done(qmdsmvSetPassword(build.driver(), build.connection(), 1, password));
        build.done(qmdsmvSetStatus(build.driver(), build.connection(), &status));
        build.close();
    }
    CubeBuild build(CubeBuild::Existing(), *path);
    build.done(qmdsmvGetPassword(build.driver(), build.connection(), found));
    EXPECT_EQ(std::string(found, 255), std::string(password, 255));
    // Cleared, so that the 42 below can come from the stored cube alone.
    status = {};
    build.done(qmdsmvGetStatus(build.driver(), build.connection(), &status));
    EXPECT_EQ(status.creationStamp, 42u);
    EXPECT_TRUE(build.cube().main.format & Format::HasStatus);
    // A null password removes the stored one, and reading it gives zero bytes again.
    build.done(qmdsmvSetPassword(build.driver(), build.connection(), 1, nullptr));
    build.done(qmdsmvGetPassword(build.driver(), build.connection(), found));
    EXPECT_EQ(std::string(found, 255), std::string(255, '\0'));
}

}  // namespace
}  // namespace local::testing
