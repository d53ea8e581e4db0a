/*
 * Reads a run of consecutive blocks with a single step of one SQL statement. read sets up a Reader
 * over the caller's record and lets the statement call takeRow for each stored row in the range;
 * takeRow finds the Reader through reader_ and passes the row to add. The Reader packs the heads
 * and data of the blocks it finds at the front of the caller's buffers. reader_ is set only while
 * the statement runs.
 */
#include "dataserver/cubestore/bitmapruns.h"

#include <sqlite3.h>

#include <algorithm>
#include <span>

#include "dataserver/cubestore/grouprow.h"

namespace cubestore {

using platform::Result;

// Puts the blocks of a run side by side, row by row.
class BitmapRuns::Reader {
  public:
    // The record's size tells how many blocks are wanted: 280 bytes are 10 heads, so a run that
    // begins at block 5 ends at block 14. first_ is a copy, as add overwrites the head it came
    // from.
    explicit Reader(StorageRecord& run)
        : run_(run),
          heads_(static_cast<BitmapHead*>(run.record), run.recordSize / sizeof(BitmapHead)),
          first_(heads_.front()),
          lastBlock_(first_.block + heads_.size() - 1) {
        run.dataSize = 0;
    }

    const BitmapHead& first() const { return first_; }
    std::size_t lastBlock() const { return lastBlock_; }
    std::size_t found() const { return found_; }

    // False: the row is damaged.
    bool add(std::uint16_t group, std::span<const std::uint8_t> bytes) {
        auto key = groupOf(first_);
        key.group = group;
        GroupRow row;
        if (!row.read(key, bytes)) return false;
        const std::size_t begin = std::size_t{group} * GroupBlocks;
        const std::uint8_t* data = nullptr;  // of all wanted blocks: in a row they lie side by side
        std::size_t size = 0;
        for (int i = 0; i < GroupBlocks; ++i) {
            const auto number = begin + static_cast<std::size_t>(i);
            if (!row.has(i) || number < first_.block || number > lastBlock_) continue;
            auto& head = heads_[found_++];
            head = first_;
            head.block = static_cast<std::uint16_t>(number);
            fillHead(head, row, i);
            if (!data) data = row.blocks[i].data.data();
            size += row.blocks[i].data.size();
        }
        // A row's data are copied whole or not at all, but dataSize grows either way. Once it has
        // passed the capacity no later row is copied, and at the end it tells how much room the
        // run needs.
        if (run_.dataSize + size <= run_.capacity)
            std::copy_n(data, size, static_cast<std::uint8_t*>(run_.data) + run_.dataSize);
        run_.dataSize += static_cast<std::uint32_t>(size);
        return true;
    }
    // Marks the end of the heads when some blocks are missing: with 7 found of 10, the eighth head
    // says NotStored and the last two stay as they were.
    void end() {
        if (found_ == heads_.size()) return;
        heads_[found_] = first_;
        heads_[found_].status = NotStored;
    }

  private:
    StorageRecord& run_;
    std::span<BitmapHead> heads_;
    BitmapHead first_;
    std::size_t lastBlock_;
    std::size_t found_ = 0;
};

void BitmapRuns::takeRow(sqlite3_context* context, int, sqlite3_value** values) {
    const auto& runs = *static_cast<BitmapRuns*>(sqlite3_user_data(context));
    const auto* bytes = static_cast<const std::uint8_t*>(sqlite3_value_blob(values[1]));
    const auto size = static_cast<std::size_t>(sqlite3_value_bytes(values[1]));
    if (!runs.reader_ || !runs.reader_->add(static_cast<std::uint16_t>(sqlite3_value_int(values[0])), {bytes, size}))
        sqlite3_result_error_code(context, SQLITE_CORRUPT);
}

Result<std::unique_ptr<BitmapRuns>> BitmapRuns::over(platform::Database& database) {
    auto runs = std::make_unique<BitmapRuns>();
    // Must come before prepare, which looks up take by name.
    sqlite3_create_function_v2(database.handle(), "take", 2, SQLITE_UTF8 | SQLITE_DIRECTONLY, runs.get(), takeRow,
                               nullptr, nullptr, nullptr);
    runs->take_ =
        TRY(database.prepare("SELECT count(take(\"group\", data)) FROM bitmap "
                             "WHERE owner=?1 AND plane=?2 AND partition=?3 AND \"group\" BETWEEN ?4 AND ?5"));
    return runs;
}

Result<bool> BitmapRuns::read(StorageRecord& run) {
    Reader reader(run);
    bindGroup(take_, groupOf(reader.first()));
    // Blocks 5 to 14 lie in groups 0 and 1, as 14 / 8 is 1. add then leaves out the blocks of
    // these rows that are outside the run.
    take_.bind(5, static_cast<std::int64_t>(reader.lastBlock() / GroupBlocks));
    reader_ = &reader;
    const auto done = take_.run();
    reader_ = nullptr;
    if (!done) return platform::fail(done.error());
    reader.end();
    return reader.found() > 0;
}

}  // namespace cubestore
