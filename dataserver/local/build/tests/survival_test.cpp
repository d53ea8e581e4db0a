// What kills, full disks and second processes do to cubes that are made or changed through the data-server API.
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>

#include <array>
#include <csignal>
#include <filesystem>
#include <fstream>

#include "dataserver/api/qmds.h"
#include "dataserver/cubestore/tests/failingdisk.h"
#include "dataserver/local/build/tests/thingscube.h"
#include "dataserver/local/check/tests/soundcube.h"
#include "dataserver/local/subcube/tests/subcubes.h"
#include "dataserver/local/tests/filesinmemory.h"
#include "platform/threads/tests/quietfork.h"

namespace local::testing {
namespace {

using cubestore::testing::DiskFault;
using cubestore::testing::FailingDisk;
using namespace thingscube;

void makeCube(const std::string& path, const char* options) {
    CubeBuild build(path, options);
    addStructure(build);
    build.row({One}, {QmdsValue::int32(5)});
    build.close();
}

// Counts by the start of the name, so partition files and leftovers count as well as the cube
// itself, whatever their endings are.
std::size_t filesBeside(const std::string& path) {
    const std::filesystem::directory_iterator files(platform::splitPath(path).folder);
    return static_cast<std::size_t>(std::ranges::count_if(
        files, [](const auto& file) { return file.path().filename().string().starts_with("built"); }));
}

// Runs `work` in a process of its own, which it ends by dieNow().
void dieNow() {
    ::raise(SIGKILL);
}
// Work that returns instead of dying ends with exit code 1, which the last assertion rejects, so a
// test can't pass because the kill was missed. SIGKILL runs no destructors: what `work` has open
// stays as it was at that moment.
template <class Work>
void runKilled(Work work) {
    const pid_t child = ::testing::quietFork();
    if (child == 0) {
        work();
        ::_exit(1);
    }
    int status = 0;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    ASSERT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL);
}

// Reaches cubes through the public qmds functions, while CubeBuild calls the driver directly. The
// constructor initializes the process before it asks for a client, and the destructor terminates
// it, so connections have to be closed while the object lives.
class DataServer {
  public:
    DataServer() {
        EXPECT_EQ(qmdsProcessInitialize("test"), qmds::StatusOk);
        client_ = qmdsInitial();
    }
    ~DataServer() { EXPECT_EQ(qmdsProcessTerminate("test"), qmds::StatusOk); }

    QmdsConnection create(const std::string& path, const std::string& options = {}) const {
        return qmdsCreate(client_, path.c_str(), ("Local;" + path + options).c_str(), "Built", nullptr, 0, nullptr,
                          nullptr, nullptr, nullptr);
    }
    // Gets the path alone, without options, so the partition files of a cube must be found without
    // being told how many there are.
    QmdsStatus drop(const std::string& path) const {
        return qmdsDrop(client_, path.c_str(), nullptr, nullptr, nullptr, nullptr, nullptr);
    }
    static std::string explain() {
        char text[512] = "";
        qmdsExplain(0, text, sizeof text);
        return text;
    }
    // Closes what it has opened, so asking leaves no reader behind that could hinder a later drop.
    bool opens(const std::string& path) const {
        const auto cube = qmdsOpen(client_, path.c_str(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
        return cube != 0 && qmdsClose(cube) == qmds::StatusOk;
    }

  private:
    QmdsClient client_;
};

// A creation that was killed leaves the path free, for a new cube as for a removal.
TEST(KilledCreation, LeavesNoCubeBeforeItsFirstCommit) {
    // Two kills, since there are two ways on from the leftovers. After the first they are dropped,
    // and a second drop fails because nothing is left. After the other, a new cube is created
    // straight over them.
    for (const char* options : {"", ";MultiFile=3"}) {
        SCOPED_TRACE(options);
        NewPath path;
        const auto createKilled = [&] {
            runKilled([&] {
                CubeBuild build(*path, options);
                addStructure(build);
                dieNow();
            });
        };
        createKilled();
        const DataServer server;
        EXPECT_FALSE(server.opens(*path));
        EXPECT_EQ(server.drop(*path), qmds::StatusOk) << server.explain();
        EXPECT_EQ(filesBeside(*path), 0u);
        EXPECT_EQ(server.drop(*path), qmds::StatusFailed);

        createKilled();
        const auto cube = server.create(*path, options);
        ASSERT_NE(cube, 0);
        EXPECT_EQ(qmdsClose(cube), qmds::StatusOk);
        EXPECT_TRUE(server.opens(*path));
    }
}

TEST(KilledCreation, LeavesWhatWasCommitted) {
    for (const char* options : {"", ";MultiFile=3"}) {
        SCOPED_TRACE(options);
        NewPath path;
        // The row of 5 is committed and the row of 7 is not when the process dies. The total must
        // be 5: 12 would mean that uncommitted rows were stored, and a missing cube that the
        // commit was lost.
        runKilled([&] {
            CubeBuild build(*path, options);
            addStructure(build);
            build.row({One}, {QmdsValue::int32(5)});
            build.commit();
            build.row({Two}, {QmdsValue::int32(7)});
            dieNow();
        });
        Driver driver;
        EXPECT_EQ(qmdsmvCreate(driver, nullptr, 1, ("Local;" + *path).c_str(), nullptr, 0, "", ""), 0);
        EXPECT_EQ(driver.errorNumber(), Error::CubeExists);
        EXPECT_EQ(total(*path), 5);
    }
}

// A file turns up at the path while the cube is being built. The close must fail and leave that
// file as it is, but also keep the build, because a second close on the same connection stores the
// row once the path is free.
TEST(Creation, NeverReplacesAFileThatHasComeMeanwhile) {
    NewPath path;
    CubeBuild build(*path);
    addStructure(build);
    build.row({One}, {QmdsValue::int32(5)});
    std::ofstream(*path) << "somebody's file";
    EXPECT_EQ(qmdsmvClose(build.driver(), build.connection()), qmds::StatusFailed);
    EXPECT_EQ(*platform::readFile(*path), "somebody's file");
    std::filesystem::remove(*path);
    build.close();
    EXPECT_EQ(total(*path), 5);
}

// The disk is full when the partition files have their commit and the main file hasn't.
TEST(CubeOfSeveralFiles, HasAllOfACommitOrNothing) {
    const auto changeOnFullDisk = [](CubeBuild& build) {
        ::signal(SIGXFSZ, SIG_IGN);
        // The limit holds for each file by itself. The 30000 categories take one file past 2 MiB,
        // while files that just get the new row stay below it.
        const rlimit limit{2 << 20, RLIM_INFINITY};
        ::setrlimit(RLIMIT_FSIZE, &limit);
        build.row({Two}, {QmdsValue::int32(7)});
        for (QmdsId id = 10'000; id < 40'000; ++id) build.category(id, Things, One);
        EXPECT_EQ(qmdsmvCommit(build.driver(), build.connection()), qmds::StatusFailed);
    };
    NewPath path;
    makeCube(*path, ";MultiFile=3");
    // Dies directly after the failed commit, without a rollback, so whoever opens the cube next
    // has to deal with the half commit.
    runKilled([&] {
        CubeBuild build(CubeBuild::Existing(), *path);
        changeOnFullDisk(build);
        dieNow();
    });
    // Many find the half commit at the same time.
    std::array<pid_t, 8> readers;
    for (pid_t& reader : readers)
        if ((reader = ::testing::quietFork()) == 0) ::_exit(total(*path) == 5 ? 0 : 1);
    // A status of 0 means a normal exit with the right total. A reader that crashed or found
    // something other than 5 gives another value.
    for (const pid_t reader : readers) {
        int status = 0;
        EXPECT_EQ(::waitpid(reader, &status, 0), reader);
        EXPECT_EQ(status, 0);
    }
    // The same failure, but now the process lives on and rolls back. The file limit still holds at
    // the close, so the categories must really be gone for it to succeed. 5 and 1 make 6; a 7 that
    // came back would make 13.
    inAnotherProcess([&] {
        CubeBuild build(CubeBuild::Existing(), *path);
        changeOnFullDisk(build);
        build.done(qmdsmvRollback(build.driver(), build.connection()));
        build.row({Two}, {QmdsValue::int32(1)});
        build.close();
    });
    EXPECT_EQ(total(*path), 6);
}

constexpr const char* SeveralFiles = ";MultiFile=4";

// One and Two have partitions of their own, so their rows may go to different files. Returns whether it could be
// stored.
bool makeDividedCube(const std::string& path, const char* options = SeveralFiles, FailingDisk* disk = nullptr,
                     int write = 0, DiskFault fault = {}) {
    CubeBuild build(path, options);
    build.dimension(Things, AllThings);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    for (const QmdsId id : {One, Two}) build.category(id, Things, AllThings, 1 << 2);
    build.measure(Amount, qmds::RollupKind::Sum);
    for (const QmdsId id : {One, Two}) build.row({id}, {QmdsValue::int32(1)});
    // The fault is set up after all rows are in, so it can strike no earlier than the close. Its
    // result is returned and not asserted, because failing is a regular outcome here.
    if (disk) disk->failAt(write, fault);
    return qmdsmvClose(build.driver(), build.connection()) == qmds::StatusOk;
}

// What a process has stored, for the one that waits for its end.
struct Progress {
    // `tried` runs ahead of `certain` while a commit is under way, and the two are equal once it
    // has succeeded. After a kill, the cube may hold either number.
    int certain, tried;  // rows
    bool hasFailed;      // the disk
};

// Adds rows to both files, commit by commit, while the disk fails. Then it ends, or goes on with a sound disk.
void addRowsOnFailingDisk(const std::string& path, int write, DiskFault fault, Progress& progress) {
    // Declared before the build, so it is destroyed after it and is there for whatever the build
    // still does at its end.
    FailingDisk disk;
    CubeBuild build(CubeBuild::Existing(), path);
    const auto addRows = [&] {
        const QmdsValue value = QmdsValue::int32(1);
        bool added = true;
        // &= doesn't stop at a failure, so the second insertion is tried even if the first was
        // refused.
        for (const QmdsId id : {One, Two})
            added &= qmdsmvInsertData(build.driver(), build.connection(), &id, &value) == qmds::StatusOk;
        // Must be set before the commit. If the process is killed inside it, the parent then sees,
        // for example, 4 tried and 2 certain, and accepts both.
        progress.tried = progress.certain + 2;
        if (!added || qmdsmvCommit(build.driver(), build.connection()) != qmds::StatusOk) return false;
        progress.certain = progress.tried;
        return true;
    };
    disk.failAt(write, fault);
    const bool stored = addRows() && addRows();
    progress.hasFailed = disk.hasFailed();
    // Splits the failures into two halves. One kind of fault gets writes 4 apart, so they take
    // turns: 1 ends here, 5 goes on to recover, 9 ends here again.
    if (!stored && write % 8 < 4) return;
    if (!stored) (void)qmdsmvRollback(build.driver(), build.connection());  // may fail as well
    disk.mend();
    // On the mended disk a rollback must succeed, whatever became of the one before, and the
    // connection must then be able to commit again.
    if (!stored) build.done(qmdsmvRollback(build.driver(), build.connection()));
    EXPECT_TRUE(addRows()) << build.driver().error();
}

// Tries `work` in processes of their own, each with another write failing, until one has no such write. Each kind of
// fault takes every fourth write.
class EachWriteFails : public ::testing::TestWithParam<DiskFault> {
  protected:
    ~EachWriteFails() override { ::munmap(&progress, sizeof progress); }
    // Each round forks a child that runs `work`, waits for it, and lets `check` look at the files
    // from the parent. The files carry over from round to round, so `check` must leave them ready
    // for the next one.
    void forEachWrite(const auto& work, const auto& check) {
        progress.hasFailed = true;
        const DiskFault fault = GetParam();
        for (int write = static_cast<int>(fault); progress.hasFailed; write += 4) {
            SCOPED_TRACE("write " + std::to_string(write));
            // A killed child can't report anything, so its failure is assumed beforehand. If the
            // write doesn't exist, the child lives to store false here, and the loop ends. With
            // the other faults the child reports for itself.
            progress.hasFailed = fault == DiskFault::Killed;
            const pid_t child = ::testing::quietFork();
            if (child == 0) {
                // Failed expectations in the child are unknown to the parent's copy of the test,
                // so they travel in the exit code.
                work(write, fault);
                ::_exit(HasFailure() ? 1 : 0);
            }
            int status = 0;
            ASSERT_EQ(::waitpid(child, &status, 0), child);
            ASSERT_TRUE(status == 0 || (fault == DiskFault::Killed && WIFSIGNALED(status)));
            check(WIFSIGNALED(status));
            // A fatal assertion in `check` leaves just that function, so the loop has to look for
            // it here.
            if (HasFatalFailure()) return;
        }
    }

    const FilesInMemory memory;
    // Shared between parent and child. An ordinary member would be copied by the fork, and what
    // the child writes would be lost to the parent.
    Progress& progress = *static_cast<Progress*>(
        ::mmap(nullptr, sizeof(Progress), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
};

INSTANTIATE_TEST_SUITE_P(Disk, EachWriteFails,
                         ::testing::Values(DiskFault::Full, DiskFault::Refused, DiskFault::Unconfirmed,
                                           DiskFault::Killed));

TEST_P(EachWriteFails, AnUpdateIsStoredOrNot) {
    for (const char* options : {"", SeveralFiles}) {
        const NewPath path;
        ASSERT_TRUE(makeDividedCube(*path, options));
        progress.certain = progress.tried = 2;
        forEachWrite([&](int write, DiskFault fault) { addRowsOnFailingDisk(*path, write, fault, progress); },
                     [&](bool wasKilled) {
                         const double found = total(*path);
                         // Without a kill the answer is exact. A kill may also come after the
                         // commit took effect but before `certain` was raised, so `tried` is right
                         // as well.
                         ASSERT_TRUE(found == progress.certain || (wasKilled && found == progress.tried))
                             << options << ": " << found << " rows instead of " << progress.certain;
                         // The next round starts from what is really stored: with 4 certain, 6
                         // tried and 6 found, it goes on from 6.
                         progress.certain = static_cast<int>(found);
                     });
    }
}

// Its rows stay with both things above it.
TEST_P(EachWriteFails, ACategoryIsRemovedOrThere) {
    constexpr QmdsId First = 100, Last = 200;
    const NewPath path;
    {
        CubeBuild build(*path);
        addStructure(build);
        for (QmdsId id = First; id < Last; ++id) {
            build.category(id, Things, One);
            // Gives each category a second parent. Its row then counts under One and under Two,
            // but once under AllThings, so all three totals are 100.
            build.done(qmdsmvInsertDrill(build.driver(), build.connection(), Two, id, 0));
            build.row({id}, {QmdsValue::int32(1)});
        }
        build.close();
    }
    QmdsId next = First;
    const auto remove = [&](int write, DiskFault fault) {
        FailingDisk disk;
        CubeBuild build(CubeBuild::Existing(), *path);
        disk.failAt(write, fault);
        // Used as a yes or no here: whether both the removal and its commit succeeded.
        progress.certain = qmdsmvDeleteCategory(build.driver(), build.connection(), next) == qmds::StatusOk &&
                           qmdsmvCommit(build.driver(), build.connection()) == qmds::StatusOk;
        progress.hasFailed = disk.hasFailed();
        disk.mend();
    };
    forEachWrite(remove, [&](bool wasKilled) {
        ReadCube cube(*path);
        const bool isThere = (*cube).categories.get(next).has_value();
        // After a kill, `certain` may still hold the answer of an earlier round, so it is compared
        // only if the child ended by itself.
        ASSERT_TRUE(wasKilled || isThere != (progress.certain != 0));
        // A category that is still there is tried again with the next write. The assertion below
        // makes sure that the 100 categories last for all rounds.
        next += isThere ? 0 : 1;
        ASSERT_LT(next, Last);
        // Removing a category takes none of its rows away from the things above it, so the totals
        // stay at 100 however many are gone.
        for (const QmdsId id : {AllThings, One, Two}) ASSERT_EQ(total(*path, id), Last - First) << id;
    });
    expectSound(*path);
}

TEST_P(EachWriteFails, APartIsWholeOrNotThere) {
    const NewPath path, part;
    makeCube(*path, "");
    const DataServer server;
    const auto take = [&](int write, DiskFault fault) {
        // The source cube is opened before the fault is set up, so the failing write falls into
        // the extraction.
        ReadCube cube(*path);
        FailingDisk disk;
        disk.failAt(write, fault);
        progress.certain = extract(*cube, {One}, *part) == qmds::StatusOk;
        progress.hasFailed = disk.hasFailed();
        disk.mend();
    };
    forEachWrite(take, [&](bool wasKilled) {
        const bool isThere = server.opens(*part);
        ASSERT_TRUE(wasKilled || isThere == (progress.certain != 0)) << server.explain();
        if (isThere) {
            ASSERT_EQ(total(*part, One), 5);
        }
        // Taking a part out, whether it works or not, must leave the source as it was. The part is
        // then dropped to free its path for the next round.
        ASSERT_EQ(total(*path), 5);
        (void)server.drop(*part);
    });
}

TEST_P(EachWriteFails, ANewCubeOfSeveralFilesIsWholeOrNotThere) {
    const NewPath path;
    const DataServer server;
    const auto make = [&](int write, DiskFault fault) {
        FailingDisk disk;
        // Reset first, because a killed child would otherwise leave the 2 of an earlier round.
        progress.certain = 0;
        progress.certain = makeDividedCube(*path, SeveralFiles, &disk, write, fault) ? 2 : 0;
        progress.hasFailed = disk.hasFailed();
    };
    forEachWrite(make, [&](bool wasKilled) {
        const bool isThere = server.opens(*path);
        ASSERT_TRUE(isThere == (progress.certain > 0) || wasKilled) << server.explain();
        // A creation that failed but wasn't killed must clean up after itself. After a kill files
        // may remain, and the next line then builds over them without a drop.
        ASSERT_TRUE(isThere || wasKilled || filesBeside(*path) == 0);
        ASSERT_TRUE(isThere || makeDividedCube(*path));
        ASSERT_EQ(total(*path), 2);
        ASSERT_EQ(server.drop(*path), qmds::StatusOk) << server.explain();
        ASSERT_EQ(filesBeside(*path), 0u);
    });
}

TEST_P(EachWriteFails, ACreationThatDoesNotBeginLeavesItsNameFree) {
    const NewPath path;
    const DataServer server;
    const auto create = [&](int write, DiskFault fault) {
        FailingDisk disk;
        // Set up before the creation, unlike in makeDividedCube, so this is about the first writes
        // of a cube that has no structure yet.
        disk.failAt(write, fault);
        if (const auto cube = server.create(*path, SeveralFiles)) (void)qmdsClose(cube);
        progress.hasFailed = disk.hasFailed();
    };
    forEachWrite(create, [&](bool wasKilled) {
        // Dropping a path with no files fails, so it is tried only if something was left. Whatever
        // is left must be removable, and the name must then serve for a new cube.
        if (filesBeside(*path) != 0) {
            ASSERT_EQ(server.drop(*path), qmds::StatusOk) << wasKilled << server.explain();
        }
        ASSERT_EQ(filesBeside(*path), 0u);
        ASSERT_TRUE(makeDividedCube(*path));
        ASSERT_EQ(server.drop(*path), qmds::StatusOk) << server.explain();
    });
}

// As a disk that was full may leave them.
TEST(CubeOfSeveralFiles, GoesWithoutItsMainFile) {
    const NewPath path;
    ASSERT_TRUE(makeDividedCube(*path));
    // Takes away the main file alone. The drop must still find the partition files from the path,
    // or they would stay behind.
    std::filesystem::remove(*path);
    const DataServer server;
    EXPECT_EQ(server.drop(*path), qmds::StatusOk) << server.explain();
    EXPECT_EQ(filesBeside(*path), 0u);
    EXPECT_TRUE(makeDividedCube(*path));
}

// Adds rows of 1, each with a commit, until it is killed; each commit sends a byte.
[[noreturn]] void commitForever(const std::string& path, int progress) {
    CubeBuild build(CubeBuild::Existing(), path);
    while (true) {
        build.row({One}, {QmdsValue::int32(1)});
        build.commit();
        // Sent after the commit has returned, so the number of bytes is at most one behind the
        // number of commits.
        if (::write(progress, "", 1) != 1) ::_exit(1);
    }
}

TEST(CubeOfSeveralFiles, SurvivesKillsAtAnyMoment) {
    NewPath path;
    makeCube(*path, ";MultiFile=3");
    double before = total(*path);
    // Sixteen rounds, with delays from 0 to 90 milliseconds, all on the same cube.
    for (int delay = 0; delay < 95; delay += 6) {
        std::array<int, 2> progress;
        ASSERT_EQ(::pipe(progress.data()), 0);
        const pid_t child = ::testing::quietFork();
        // The child has its own copy of the writing end. The parent closes its copy, because
        // reading would otherwise not come to an end when the child is dead.
        if (child == 0) commitForever(*path, progress[1]);
        ::close(progress[1]);
        char byte = 0;
        // Waits for the first commit, so the delay starts there and at least one commit is
        // certain. The bytes still in the pipe are counted after the kill.
        int committed = static_cast<int>(::read(progress[0], &byte, 1));  // however slow the machine is
        ::usleep(static_cast<useconds_t>(delay) * 1000);
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        while (::read(progress[0], &byte, 1) == 1) ++committed;
        ::close(progress[0]);
        const double stored = total(*path) - before;
        ASSERT_GT(committed, 0);
        // The kill may fall between a commit and its byte: 12 bytes allow 12 or 13 rows. Fewer
        // would be a lost commit, more would be rows without one.
        EXPECT_TRUE(stored == committed || stored == committed + 1) << stored << " of " << committed;
        before += stored;
    }
}

// Who updated the cube in place has died, or couldn't take back its mark: then the lock beside the cube is free.
TEST(DeadUpdate, EndsWhenTheCubeIsOpened) {
    NewPath path;
    makeCube(*path, "");
    // Sets the mark in the cube by a lock through the driver, which makes no difference between a
    // lock by hand and one left by a dead update. That depends on the lock file below.
    const auto mark = [&] {
        Driver driver;
        EXPECT_EQ(qmdsmvLockCube(driver, 1, (*path).c_str(), ("Local;" + *path).c_str(), "", "", "", 0, 1, nullptr), 0);
    };
    mark();
    const std::string lock = *path + ".lock";
    const DataServer server;
    EXPECT_FALSE(server.opens(*path)) << "a lock by hand stays";
    // Makes a lock file that no process holds. Together with the mark it stands for an update
    // whose process is gone, so opening the cube takes away both.
    std::ofstream(lock) << "";
    EXPECT_TRUE(server.opens(*path));
    EXPECT_FALSE(std::filesystem::exists(lock));
    // The lock file is gone now, and a mark alone would keep the cube shut as it did above.
    // Opening it again shows that the mark was cleared too.
    EXPECT_TRUE(server.opens(*path));
}

}  // namespace
}  // namespace local::testing
