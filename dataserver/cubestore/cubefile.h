// A cube file, and the one way to its records.
//
// The file is an SQLite database with pages of 64 KB and two tables without row ids:
//
//     record (kind, key, data)                        all small records, such as categories and texts; kind 0: the
//                                                     number of the last commit
//     bitmap (owner, plane, partition, "group", data) the values: which rows have which bit, for all rows of a cube
//
// A record that callers hand over begins with its key. That becomes the column `key`, as a number when it has at most
// eight bytes; the rest becomes `data`, with a checksum over the whole record at its end. A bitmap is cut into blocks,
// and eight blocks that follow each other are one row (grouprow.h), so that a whole bitmap is read in one go. In the
// database's header `application_id` says that this is a cube file, and `user_version` which form it has.
//
// - Many programs may read a cube at once, or one may update it. Who comes too late is refused at once.
// - All changes since the file was opened, or since the last commit, become permanent together at the next commit. When
//   a process dies, the last commit is what stays, and its locks go with it.
// - A new cube is there as a whole or not at all (newcube.h).
// - What was damaged on disk gives an error, never a wrong value.
#pragma once

#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "dataserver/cubestore/grouprow.h"
#include "dataserver/cubestore/readlanes.h"
#include "dataserver/cubestore/storageerror.h"
#include "dataserver/cubestore/storageops.h"
#include "dataserver/cubestore/undolog.h"
#include "platform/sqlite/sqlite.h"

namespace cubestore {

// The numbers are stored.
enum class RecordKind : std::uint8_t {
    Application = 1,
    Dimension = 2,
    Measure = 3,
    Partition = 4,
    Category = 5,
    Drill = 6,
    CategoryIndex = 7,
    Text = 8,
    Class = 9,
    Level = 10,
    Access = 11,
    Allocation = 12,
    Currency = 13,
    ExchangeRate = 14,
    Application60 = 15,
    Cell = 16,
    Filter = 17,
    List = 18,
    Extension = 19,
};

// A bitmap block as it is stored.
GroupRow::Block storedBlock(const StorageRecord& record);

class CubeFile {
  public:
    // An empty cube, open for update. It is at its path once it was committed and closed, and gone when it is closed
    // without a commit. Fails when the file exists, unless it is empty.
    static platform::Result<std::unique_ptr<CubeFile>> create(const std::string& path);
    // Deletes the file with all that belongs to it, unless somebody uses it or it is no cube.
    static platform::Result<void> destroy(const std::string& path);
    static platform::Result<std::unique_ptr<CubeFile>> open(const std::string& path, CubeMode mode);
    // Drops what wasn't committed. Only a new cube can fail, when another file has come to its path: it stays open.
    platform::Result<void> close();
    ~CubeFile();  // closes

    // True: done. False: the record was there already (insert), or isn't there.
    platform::Result<bool> insert(RecordKind kind, const StorageRecord& record);
    platform::Result<bool> get(RecordKind kind, StorageRecord& record);
    platform::Result<bool> update(RecordKind kind, const StorageRecord& record);
    platform::Result<bool> remove(RecordKind kind, const StorageRecord& record);
    platform::Result<void> removeAll(RecordKind kind);

    // Bitmap blocks: `record` is a BitmapHead. Batches in the order of their blocks touch each row once.
    // False from insert: a block was there already. False from get: not one was there. Whole runs may be got by several
    // threads at once.
    platform::Result<bool> insertBitmaps(std::span<const StorageRecord> blocks);
    platform::Result<bool> getBitmaps(std::span<StorageRecord> blocks);
    platform::Result<void> putBitmaps(std::span<const StorageRecord> blocks);
    platform::Result<bool> removeBitmaps(std::span<const StorageRecord> blocks);
    // A whole new row; false: it was there already.
    platform::Result<bool> insertGroup(const GroupKey& key, const GroupRow& row);
    // Adds the blocks of `row` to those that are there, or replaces them.
    platform::Result<void> putGroup(const GroupKey& key, const GroupRow& row);

    // Marks the last commit as the state to which rollback() returns, whatever is committed until the next mark; in a
    // new file that is the empty one. Without a mark rollback() only drops what wasn't committed. A file that is opened
    // again still knows its mark. Nothing is written before the next change.
    platform::Result<void> startTransaction();
    platform::Result<void> commit();
    platform::Result<void> rollback();

    const std::string& path() const { return path_; }
    CubeMode mode() const { return mode_; }

  private:
    // Readers often ask for records one behind the other. One statement that goes on finds them in a fraction of the
    // time that a search for each takes.
    struct Walk {
        platform::Statement up, down;
        std::int64_t at = 0;     // key of the row on which it stands
        std::int64_t step = 0;   // 1 or -1; 0: it stands nowhere
        std::int64_t asked = 0;  // key of the record that was asked for last
        platform::Statement& statement() { return step > 0 ? up : down; }
    };
    struct Statements {
        platform::Statement insert, get, update, remove, removeAll;
        platform::Statement insertGroup, getGroups, replaceGroup, removeGroup;
        std::map<RecordKind, Walk> walks;
    };
    CubeFile(std::string path, platform::Database database, CubeMode mode)
        : path_(std::move(path)), database_(std::move(database)), mode_(mode) {}
    platform::Result<void> lock();
    platform::Result<void> checkForm();
    platform::Result<void> prepare();
    platform::Result<void> checkWritable() const;
    platform::Result<void> beforeChange();

    // The same result. Its failure names this file and says what it means for it.
    template <class T>
    platform::Result<T> named(platform::Result<T> result) const {
        return std::move(result).map_error([this](const auto& failure) { return storageFailure(failure, path()); });
    }
    // The same for a result of writing. What couldn't be stored whole is given up: then further changes are refused
    // until the caller rolls back.
    template <class T>
    platform::Result<T> written(platform::Result<T> result) {
        if (!result) giveUp();
        return named(std::move(result));
    }
    void giveUp();
    bool hasCommit(std::int64_t number);  // then the next transaction has begun
    platform::Result<void> clear();
    platform::Result<bool> change(platform::Statement& statement);  // whether a row was changed
    // The statement stands on the record's row. Null: there is none.
    platform::Result<platform::Statement*> find(RecordKind kind, const void* key);
    platform::Result<bool> walkTo(Walk& walk, RecordKind kind, std::int64_t key);
    platform::Result<bool> store(platform::Statement& statement, RecordKind kind, const StorageRecord& record);
    platform::Result<bool> storeGroup(platform::Statement& statement, const GroupKey& key, const GroupRow& row);
    platform::Result<GroupRow> readGroup(const GroupKey& key);  // into read_

    std::string path_;
    platform::Database database_;
    UndoLog undo_;
    bool isNew_ = false;       // it isn't at its path yet
    bool isWhole_ = false;     // a new cube that was committed
    bool beganEmpty_ = false;  // rollback() returns to the empty file
    Statements statements_;    // end before the database
    CubeMode mode_;
    std::vector<std::uint8_t> read_, written_;  // the bytes of the row at hand
    std::unique_ptr<ReadLanes> lanes_;
};

}  // namespace cubestore
