/*
 * Lends SQLite connections to threads that read bitmap runs, from a pool that grows on demand.
 * read borrows a lane through a Loan, whose destructor puts it back and wakes one waiter; take
 * hands out a free lane, opens another or waits. lock_ guards free_ and mayOpen_. After one failed
 * open mayOpen_ stays false, and threads share the lanes there are.
 */
#include "dataserver/cubestore/readlanes.h"

#include <sqlite3.h>

#include <filesystem>

#include "dataserver/cubestore/checkedpages.h"

namespace cubestore {

using platform::Database;
using platform::Result;

namespace {

bool hasMoved(const Database& database) {
    // Starts at 1, so a file control that fails counts as moved.
    int moved = 1;
    sqlite3_file_control(database.handle(), "main", SQLITE_FCNTL_HAS_MOVED, &moved);
    return moved != 0;
}

}  // namespace

Result<std::unique_ptr<ReadLanes>> ReadLanes::over(Database& own, CubeMode mode) {
    constexpr std::uintmax_t SmallFile = 1 << 20;
    std::error_code unknown;
    const std::uintmax_t size = std::filesystem::file_size(own.path(), unknown);
    std::unique_ptr<ReadLanes> lanes(new ReadLanes(own, mode == CubeMode::Query && !unknown && size > SmallFile));
    auto first = std::make_unique<Lane>();
    first->runs = TRY(BitmapRuns::over(own));
    lanes->free_.push_back(std::move(first));
    return lanes;
}

// Null: there can't be another one, as when another file has come to the path.
std::unique_ptr<ReadLanes::Lane> ReadLanes::open() const {
    auto lane = std::make_unique<Lane>();
    lane->handle = std::make_unique<Handle>();
    if (!lane->handle->isFree()) return nullptr;
    auto database = Database::open(own_.path(), platform::OpenMode::Read, checkedPages());
    if (!database) return nullptr;
    lane->database = std::move(*database);
    // BEGIN alone takes no lock; the SELECT makes SQLite take the shared lock, which the open
    // transaction then keeps.
    const auto locked = lane->database.execute(
        "PRAGMA trusted_schema=OFF; PRAGMA cell_size_check=ON; PRAGMA query_only=ON; PRAGMA cache_size=-1024; "
        "BEGIN; SELECT count(*) FROM sqlite_master");
    // Both must still be the file at the path, or the two connections would read different files.
    if (!locked || hasMoved(lane->database) || hasMoved(own_)) return nullptr;
    auto runs = BitmapRuns::over(lane->database);
    if (!runs) return nullptr;
    lane->runs = std::move(*runs);
    return lane;
}

std::unique_ptr<ReadLanes::Lane> ReadLanes::take() {
    std::unique_lock guard(lock_);
    while (free_.empty()) {
        if (!mayOpen_) {
            freed_.wait(guard);
            continue;
        }
        // Others can give back or take lanes while this one opens. If that fails, the loop looks
        // at free_ again before it waits.
        guard.unlock();
        if (auto lane = open()) return lane;
        guard.lock();
        mayOpen_ = false;
    }
    auto lane = std::move(free_.back());
    free_.pop_back();
    return lane;
}

// Gives a lane back, whatever happens: others may wait for it.
struct ReadLanes::Loan {
    ReadLanes& lanes;
    std::unique_ptr<Lane> lane;

    ~Loan() {
        {
            const std::scoped_lock guard(lanes.lock_);
            lanes.free_.push_back(std::move(lane));
        }
        lanes.freed_.notify_one();
    }
};

Result<bool> ReadLanes::read(std::span<StorageRecord> runs) {
    const Loan loan{*this, take()};
    bool any = false;
    for (StorageRecord& run : runs) any |= TRY(loan.lane->runs->read(run));
    return any;
}

}  // namespace cubestore
