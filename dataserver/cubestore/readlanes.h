// Reads runs of bitmap blocks for several threads at once. Unpacking pages and checking rows takes the processor longer
// than the disk: so each thread gets a connection of its own to a file that is only read. A small file, or one that
// changes, has one, and threads wait for each other.
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "dataserver/cubestore/bitmapruns.h"

namespace cubestore {

class ReadLanes {
  public:
    // The file's own connection must stay open, since its lock keeps the file as it is.
    static platform::Result<std::unique_ptr<ReadLanes>> over(platform::Database& own, CubeMode mode);

    // As BitmapRuns::read for each run. False: not one block is there.
    platform::Result<bool> read(std::span<StorageRecord> runs);

  private:
    // Each further connection takes a file handle, of which a process has few; cubes joined of many files need theirs.
    class Handle {
      public:
        Handle() : isFree_(++taken_ <= MostHandles) {}
        ~Handle() { --taken_; }
        Handle(const Handle&) = delete;
        Handle& operator=(const Handle&) = delete;
        bool isFree() const { return isFree_; }

      private:
        static constexpr int MostHandles = 64;
        static inline std::atomic<int> taken_ = 0;
        bool isFree_;
    };
    struct Lane {
        std::unique_ptr<Handle> handle;  // none: the file's own connection
        platform::Database database;
        std::unique_ptr<BitmapRuns> runs;
    };
    struct Loan;
    ReadLanes(platform::Database& own, bool mayOpen) : own_(own), mayOpen_(mayOpen) {}
    std::unique_ptr<Lane> take();
    std::unique_ptr<Lane> open() const;

    platform::Database& own_;
    std::mutex lock_;
    std::condition_variable freed_;
    std::vector<std::unique_ptr<Lane>> free_;
    bool mayOpen_;
};

}  // namespace cubestore
