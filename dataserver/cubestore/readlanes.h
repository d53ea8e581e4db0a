// Reads runs of bitmap blocks for several threads at once. Unpacking pages and checking rows takes the processor longer
// than the disk: so each thread gets a connection of its own to a file that is only read. A file that changes has one,
// and threads wait for each other.
#pragma once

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
    struct Lane {
        platform::Database database;
        std::unique_ptr<BitmapRuns> runs;
    };
    explicit ReadLanes(platform::Database& own, CubeMode mode) : own_(own), mayOpen_(mode == CubeMode::Query) {}
    std::unique_ptr<Lane> take();
    std::unique_ptr<Lane> open() const;

    platform::Database& own_;
    std::mutex lock_;
    std::condition_variable freed_;
    std::vector<std::unique_ptr<Lane>> free_;
    bool mayOpen_;
};

}  // namespace cubestore
