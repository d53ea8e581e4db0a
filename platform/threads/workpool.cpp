/*
 * Lets the caller and helper threads draw piece numbers from one counter per job until none are
 * left. run() puts a job that lives on its own stack into a shared list, works on it as worker 0,
 * then takes it off the list and waits until the helpers have left it. The pool's lock guards the
 * list and the jobs' bookkeeping, while the counter is atomic so that drawing a piece needs no
 * lock.
 */
#include "platform/threads/workpool.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstdlib>
#include <exception>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

namespace platform {

namespace {

struct Job {
    Job(std::size_t pieces, const std::function<void(std::size_t, unsigned)>& work) : pieces(pieces), work(work) {}

    const std::size_t pieces;
    const std::function<void(std::size_t, unsigned)>& work;
    std::atomic<std::size_t> next = 0;
    // Under the pool's lock. Who joins gets the next worker number and never joins twice, so numbers stay below the
    // pool's threads.
    unsigned joined = 1;
    unsigned busyHelpers = 0;
    std::exception_ptr failure;
    std::condition_variable helpersLeft;
};

}  // namespace

struct WorkPool::State {
    std::mutex lock;
    std::condition_variable jobsWaiting;
    std::vector<Job*> jobs;  // with pieces left; an inner job lies behind the one that waits for it
    bool closing = false;
    std::vector<std::thread> helpers;

    void takePieces(Job& job, unsigned worker) {
        for (;;) {
            // Relaxed order is enough because the counter only hands out numbers; the lock, taken
            // on joining and leaving, makes the job and its results visible. The counter may run
            // past `pieces`, once for each thread that finds nothing left.
            std::size_t piece = job.next.fetch_add(1, std::memory_order_relaxed);
            if (piece >= job.pieces) return;
            try {
                job.work(piece, worker);
            } catch (...) {
                // Later draws now start at `pieces` and end at once; pieces already drawn still
                // finish.
                job.next = job.pieces;
                std::lock_guard guard(lock);
                if (!job.failure) job.failure = std::current_exception();
                return;
            }
        }
    }

    void help() {
        std::unique_lock guard(lock);
        for (;;) {
            jobsWaiting.wait(guard, [&] { return closing || !jobs.empty(); });
            if (closing) return;
            // The newest job comes first, so an inner job gets help before the outer one whose
            // piece waits for it.
            Job& job = *jobs.back();
            unsigned worker = job.joined++;
            ++job.busyHelpers;
            guard.unlock();
            takePieces(job, worker);
            guard.lock();
            // No pieces are left to draw, so nobody else should join. Another thread may have
            // erased the job already, which does no harm.
            std::erase(jobs, &job);
            // Notifies while holding the lock: once it is released, run() may return and destroy
            // the job along with this condition variable.
            if (--job.busyHelpers == 0) job.helpersLeft.notify_one();
        }
    }
};

WorkPool::WorkPool(unsigned threads) : state_(std::make_unique<State>()) {
    if (threads == 0) {
        const char* wanted = std::getenv("MIRVANE_THREADS");
        long number = wanted ? std::strtol(wanted, nullptr, 10) : 0;
        // Text without a leading number, 0 and negative values fall back to the core count, and
        // 5000 becomes 1024. Should the core count be unknown, it is 0 and no helper starts.
        threads = number > 0 ? static_cast<unsigned>(std::min(number, 1024L)) : std::thread::hardware_concurrency();
    }
    try {
        for (unsigned helper = 1; helper < threads; ++helper)
            state_->helpers.emplace_back([state = state_.get()] { state->help(); });
    } catch (const std::system_error&) {
        // The system gives no more. Those that are there do the work, if need be the caller alone.
    }
}

WorkPool::~WorkPool() {
    {
        // Without the lock, a helper could check `closing`, miss the notification and then sleep
        // forever, blocking join().
        std::lock_guard guard(state_->lock);
        state_->closing = true;
    }
    state_->jobsWaiting.notify_all();
    for (std::thread& helper : state_->helpers) helper.join();
}

WorkPool& WorkPool::shared() {
    static WorkPool pool;
    return pool;
}

unsigned WorkPool::threads() const {
    return static_cast<unsigned>(state_->helpers.size()) + 1;
}

void WorkPool::run(std::size_t pieces, const std::function<void(std::size_t piece, unsigned worker)>& work) {
    // Here an exception leaves directly and later pieces don't run; with 0 pieces `work` isn't
    // called.
    if (pieces <= 1 || state_->helpers.empty()) {
        for (std::size_t piece = 0; piece < pieces; ++piece) work(piece, 0);
        return;
    }
    Job job(pieces, work);
    {
        std::lock_guard guard(state_->lock);
        state_->jobs.push_back(&job);
    }
    state_->jobsWaiting.notify_all();
    state_->takePieces(job, 0);

    std::unique_lock guard(state_->lock);
    // After this no helper can join, so `busyHelpers` can only fall and the wait below is final.
    // It must come before any return or throw, as the list points to this stack frame.
    std::erase(state_->jobs, &job);
    job.helpersLeft.wait(guard, [&] { return job.busyHelpers == 0; });
    if (job.failure) std::rethrow_exception(job.failure);
}

}  // namespace platform
