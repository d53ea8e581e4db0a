/*
 * Checks what callers of WorkPool rely on: each piece runs once, worker numbers are exclusive
 * while in use, nested and concurrent jobs end, and a pool survives both a failed job and a lack
 * of threads.
 */
#include "platform/threads/workpool.h"

#include <pthread.h>

#include <atomic>
#include <numeric>
#include <stdexcept>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

namespace platform {

TEST(WorkPool, DoesEachPieceOnceAndWorkersShareNoScratch) {
    WorkPool pool(4);
    // Plain ints suffice for both: a piece is the only one to touch its `done`, and a worker
    // number belongs to one running piece at a time.
    std::vector<int> done(10'000), busy(pool.threads());
    pool.run(done.size(), [&](std::size_t piece, unsigned worker) {
        ASSERT_LT(worker, pool.threads());
        ASSERT_EQ(busy[worker]++, 0) << "two pieces at once have one worker number";
        ++done[piece];
        --busy[worker];
    });
    EXPECT_EQ(std::count(done.begin(), done.end(), 1), 10'000);
}

TEST(WorkPool, JobsInsideJobsAndFromManyThreadsEnd) {
    WorkPool pool(3);
    std::atomic<int> leaves = 0;
    auto job = [&] {
        pool.run(8, [&](std::size_t, unsigned) {
            pool.run(8, [&](std::size_t, unsigned) { pool.run(8, [&](std::size_t, unsigned) { ++leaves; }); });
        });
    };
    std::thread other(job), another(job);
    job();
    other.join();
    another.join();
    // Three threads run the job, each with 8 * 8 * 8 = 512 leaves, so 1536 in all.
    EXPECT_EQ(leaves, 3 * 8 * 8 * 8);
}

TEST(WorkPool, ThrowsAPiecesExceptionAndWorksOn) {
    WorkPool pool(4);
    std::atomic<int> begun = 0;
    auto failing = [&](std::size_t piece, unsigned) {
        ++begun;
        if (piece == 5) throw std::runtime_error("piece 5");
    };
    EXPECT_THROW(pool.run(1'000'000, failing), std::runtime_error);
    EXPECT_LT(begun, 1'000'000) << "the other pieces were not given up";
    // The same pool must still deal out a whole job after the failed one: 0 to 99 add up to 4950.
    std::atomic<int> sum = 0;
    pool.run(100, [&](std::size_t piece, unsigned) { sum += static_cast<int>(piece); });
    EXPECT_EQ(sum, 4950);
}

// Threads whose stacks are larger than the memory can't be started.
TEST(WorkPool, DoesWithoutThreadsThatCannotStart) {
    pthread_attr_t usual, huge;
    ASSERT_EQ(pthread_getattr_default_np(&usual), 0);
    pthread_attr_init(&huge);
    pthread_attr_setstacksize(&huge, std::size_t{1} << 48);
    ASSERT_EQ(pthread_setattr_default_np(&huge), 0);
    WorkPool pool(4);
    // The default holds for the whole process, so it is put back before the checks below can end
    // the test.
    ASSERT_EQ(pthread_setattr_default_np(&usual), 0);
    EXPECT_EQ(pool.threads(), 1u);
    // Needs no atomic, as the caller does all pieces itself.
    int done = 0;
    pool.run(10, [&](std::size_t, unsigned) { ++done; });
    EXPECT_EQ(done, 10);
}

}  // namespace platform
