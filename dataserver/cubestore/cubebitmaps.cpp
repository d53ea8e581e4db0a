// How a cube file keeps and finds its value bitmaps.
#include <sqlite3.h>

#include <algorithm>
#include <cstring>

#include "dataserver/cubestore/cubefile.h"
#include "platform/result.h"

namespace cubestore {

using platform::fail;
using platform::Result;
using platform::Statement;

namespace {

BitmapHead& headOf(const StorageRecord& record) {
    return *static_cast<BitmapHead*>(record.record);
}

// dataSize gets the block's full length even if the capacity lets only a part be copied, so a
// caller can tell that its buffer was too small. Without a data pointer only the head and the
// length are filled in.
void fillBlock(StorageRecord& record, const GroupRow& row, int index) {
    fillHead(headOf(record), row, index);
    const auto data = row.has(index) ? row.blocks[index].data : std::span<const std::uint8_t>();
    record.dataSize = static_cast<std::uint32_t>(data.size());
    if (record.data && !data.empty())
        std::memcpy(record.data, data.data(), std::min<std::size_t>(data.size(), record.capacity));
}

// The length of the run of blocks at the front that lie in one group.
std::size_t groupRun(std::span<const StorageRecord> blocks) {
    // Needs at least one block and returns at least 1, so the loops that cut off such runs move
    // on. Blocks 6, 7 and 8 of one bitmap give 2, as block 8 begins the next group.
    const auto key = groupOf(headOf(blocks.front()));
    return static_cast<std::size_t>(
        std::find_if(blocks.begin(), blocks.end(), [&](const auto& record) { return groupOf(headOf(record)) != key; }) -
        blocks.begin());
}

// How many records at the front ask for a run each.
std::size_t wholeRuns(std::span<const StorageRecord> blocks) {
    // A record with room for more than one head asks for a run.
    return static_cast<std::size_t>(
        std::ranges::find_if(blocks, [](const auto& one) { return one.recordSize <= sizeof(BitmapHead); }) -
        blocks.begin());
}

// The length of the run of blocks at the front that one range query finds without reading much else.
std::size_t rangeRun(std::span<const StorageRecord> blocks) {
    // Each key must equal the one before it or be the next group of the same bitmap: groups 3, 3,
    // 4, 5, 7 give 4. So the groups in the range never go down, which getBitmaps relies on when it
    // walks rows and records side by side.
    auto last = groupOf(headOf(blocks.front()));
    std::size_t length = 1;
    for (; length < blocks.size(); ++length) {
        const auto key = groupOf(headOf(blocks[length]));
        auto next = last;
        ++next.group;
        if (key != last && key != next) break;
        last = key;
    }
    return length;
}

}  // namespace

// Brings a caller's block into the form that rows keep. NotStored is dropped, as it is an answer
// to a reader; an empty block gets the range 0 to -1 and no data, whatever the record holds. The
// data are not copied, so the record's buffer must outlive the result.
GroupRow::Block storedBlock(const StorageRecord& record) {
    const auto& head = headOf(record);
    const bool empty = head.lastByte < 0;
    std::uint32_t status = head.status & StatusMask & ~static_cast<std::uint32_t>(NotStored);
    // In the first value plane emptyBlocks is a count of planes, which travels in the upper bits
    // of the status.
    if (head.plane == FirstValuePlane) status |= static_cast<std::uint32_t>(head.emptyBlocks) << ValuePlanesShift;
    return {status, empty ? std::int16_t{0} : head.firstByte, empty ? std::int16_t{-1} : head.lastByte,
            std::span(static_cast<const std::uint8_t*>(record.data), empty ? 0 : record.dataSize)};
}

Result<bool> CubeFile::storeGroup(Statement& statement, const GroupKey& key, const GroupRow& row) {
    TRY(beforeChange());
    // All blocks are checked before the row is encoded, so one unsound block keeps the whole group
    // from being stored.
    for (int i = 0; i < GroupBlocks; ++i)
        if (row.has(i) && !isSound(row.blocks[i])) return fail(storageFailure(BadRecord, path()));
    row.write(key, written_);
    bindGroup(statement, key);
    statement.bind(5, std::span<const std::uint8_t>(written_));
    return change(statement);
}

Result<bool> CubeFile::insertGroup(const GroupKey& key, const GroupRow& row) {
    return storeGroup(statements_.insertGroup, key, row);
}

Result<void> CubeFile::putGroup(const GroupKey& key, const GroupRow& row) {
    // Most groups are new: read only those that aren't.
    const auto isNew = TRY(insertGroup(key, row));
    if (isNew) return {};
    // The old row's data lie in read_ while storeGroup encodes into written_, so the merged row
    // can be written without overwriting its own source.
    auto whole = TRY(readGroup(key));
    whole.merge(row);
    return storeGroup(statements_.replaceGroup, key, whole).map([](bool) {});
}

// An absent row is one without blocks.
Result<GroupRow> CubeFile::readGroup(const GroupKey& key) {
    auto& statement = statements_.getGroups;
    bindGroup(statement, key);
    // The query takes a range of groups; with the same group at both ends it finds one row at
    // most.
    statement.bind(5, static_cast<std::int64_t>(key.group));
    const auto found = TRY(named(statement.step()));
    GroupRow row;
    if (!found) return row;
    const auto bytes = statement.blob(1);
    // The statement's blob is gone after the reset, so the bytes move to read_ first. The row
    // returned points into read_ and is good only until the next readGroup.
    read_.assign(bytes.begin(), bytes.end());
    statement.reset();
    if (!row.read(key, read_)) return fail(storageFailure(Damaged, path()));
    return row;
}

// False when a block is there already or comes twice within its group. The groups before it have
// been written by then.
Result<bool> CubeFile::insertBitmaps(std::span<const StorageRecord> blocks) {
    while (!blocks.empty()) {
        const auto group = blocks.first(groupRun(blocks));
        const auto key = groupOf(headOf(group.front()));
        GroupRow added;
        for (const auto& record : group) {
            const int index = headOf(record).block % GroupBlocks;
            if (added.has(index)) return false;
            added.set(index, storedBlock(record));
        }
        // Most groups are new: read only those that aren't.
        const auto isNew = TRY(insertGroup(key, added));
        if (!isNew) {
            auto row = TRY(readGroup(key));
            // present has one bit per block. With blocks 0 and 1 stored and 1 and 2 added, the bit
            // of block 1 is in both, and nothing of this group is changed.
            if (row.present & added.present) return false;
            row.merge(added);
            TRY(storeGroup(statements_.replaceGroup, key, row));
        }
        blocks = blocks.subspan(group.size());
    }
    return true;
}

Result<void> CubeFile::putBitmaps(std::span<const StorageRecord> blocks) {
    while (!blocks.empty()) {
        const auto group = blocks.first(groupRun(blocks));
        const auto key = groupOf(headOf(group.front()));
        GroupRow row;
        // When a block comes twice, the later record takes the place of the earlier one.
        for (const auto& record : group) row.set(headOf(record).block % GroupBlocks, storedBlock(record));
        TRY(putGroup(key, row));
        blocks = blocks.subspan(group.size());
    }
    return {};
}

Result<bool> CubeFile::removeBitmaps(std::span<const StorageRecord> blocks) {
    while (!blocks.empty()) {
        const auto group = blocks.first(groupRun(blocks));
        const auto key = groupOf(headOf(group.front()));
        auto row = TRY(readGroup(key));
        for (const auto& record : group) {
            const int index = headOf(record).block % GroupBlocks;
            // Also the answer for a block named twice, as the first mention has dropped it. This
            // group's row is still untouched then, while earlier groups have been changed.
            if (!row.has(index)) return false;
            row.drop(index);
        }
        Result<bool> done = true;
        // A group that has lost its last block is deleted, so that no row without blocks stays
        // behind.
        if (row.present) {
            done = storeGroup(statements_.replaceGroup, key, row);
        } else {
            TRY(beforeChange());
            bindGroup(statements_.removeGroup, key);
            done = change(statements_.removeGroup);
        }
        // This asks whether there was an error, not whether the value inside is false.
        if (!done) return done;
        blocks = blocks.subspan(group.size());
    }
    return true;
}

// Records with room for several heads go to lanes_ as runs; the others are gathered into ranges of
// neighbouring groups, one query each. True when at least one block was found.
Result<bool> CubeFile::getBitmaps(std::span<StorageRecord> blocks) {
    auto& statement = statements_.getGroups;
    bool any = false;
    while (!blocks.empty()) {
        if (const std::size_t runs = wholeRuns(blocks); runs > 0) {
            any |= TRY(named(lanes_->read(blocks.first(runs))));
            blocks = blocks.subspan(runs);
            continue;
        }
        auto wanted = blocks.first(rangeRun(blocks));
        blocks = blocks.subspan(wanted.size());
        const auto first = groupOf(headOf(wanted.front()));
        bindGroup(statement, first);
        statement.bind(5, static_cast<std::int64_t>(groupOf(headOf(wanted.back())).group));
        while (!wanted.empty()) {
            const auto found = TRY(named(statement.step()));
            // Only the group differs between the rows of a range. The rest of the key comes from
            // the first record.
            auto key = first;
            GroupRow row;
            if (found) {
                key.group = static_cast<std::uint16_t>(statement.integer(0));
                if (!row.read(key, statement.blob(1))) {
                    statement.reset();
                    return fail(storageFailure(Damaged, path()));
                }
            }
            // Groups that the query passed over aren't there; nor is anything after its end.
            const GroupRow nothing;
            // Serves all records up to and including the row's group, then lets the query step on.
            // If groups 3, 4 and 5 are wanted and 4 isn't stored, the second step brings row 5:
            // the record for 4 is filled from nothing, the one for 5 from the row. This must
            // happen before the next step, as the row points into the statement's blob.
            for (; !wanted.empty(); wanted = wanted.subspan(1)) {
                const auto group = groupOf(headOf(wanted.front())).group;
                if (found && group > key.group) break;
                const bool here = found && group == key.group;
                const int index = headOf(wanted.front()).block % GroupBlocks;
                fillBlock(wanted.front(), here ? row : nothing, index);
                any |= here && row.has(index);
            }
        }
        // The loop ends with the last record, which may be before the query has reported its end.
        statement.reset();
    }
    return any;
}

}  // namespace cubestore
