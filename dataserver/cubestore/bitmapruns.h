// Reads whole bitmaps over one connection to a cube file: a run is some blocks that follow one another in a bitmap, as
// storageops.h tells. One thread at a time; further ones have connections of their own.
#pragma once

#include <cstdint>
#include <memory>

#include "dataserver/cubestore/storageops.h"
#include "platform/sqlite/sqlite.h"

struct sqlite3_context;
struct sqlite3_value;

namespace cubestore {

class BitmapRuns {
  public:
    // The connection must live longer.
    static platform::Result<std::unique_ptr<BitmapRuns>> over(platform::Database& database);

    // False: not one of the blocks is there.
    platform::Result<bool> read(StorageRecord& run);

  private:
    class Reader;
    // The SQL function take("group", data): a whole run of rows is one step of the query, where a step for each row
    // would cost more than the row.
    static void takeRow(sqlite3_context*, int, sqlite3_value**);

    platform::Statement take_;
    Reader* reader_ = nullptr;  // of the run at hand
};

}  // namespace cubestore
