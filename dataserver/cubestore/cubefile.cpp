#include "dataserver/cubestore/cubefile.h"

#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "dataserver/cubestore/checkedpages.h"
#include "dataserver/cubestore/checksum.h"
#include "dataserver/cubestore/packing.h"

namespace cubestore {

using platform::Database;
using platform::fail;
using platform::OpenMode;
using platform::Result;
using platform::Statement;

namespace {

constexpr int CubeFileMark = 0x4D766443;  // "MvdC"
constexpr int FileFormat = 1;
constexpr std::size_t ChecksumSize = sizeof(std::uint32_t);

const char* const RecordTable =
    "CREATE TABLE record (kind INTEGER NOT NULL, key NOT NULL, data BLOB NOT NULL, PRIMARY KEY (kind, key)) "
    "WITHOUT ROWID";
const char* const BitmapTable =
    "CREATE TABLE bitmap (owner INTEGER NOT NULL, plane INTEGER NOT NULL, partition INTEGER NOT NULL, "
    "\"group\" INTEGER NOT NULL, data BLOB NOT NULL, PRIMARY KEY (owner, plane, partition, \"group\")) WITHOUT ROWID";

constexpr std::size_t keySize(RecordKind kind) {
    switch (kind) {
        case RecordKind::Partition:
            return 2;
        case RecordKind::Filter:
            return 6;
        case RecordKind::Allocation:
        case RecordKind::ExchangeRate:
        case RecordKind::Extension:
            return 8;
        case RecordKind::List:
            return 10;
        default:
            return 4;
    }
}

// Whether records have data behind their fixed part.
constexpr bool varies(RecordKind kind) {
    switch (kind) {
        case RecordKind::Text:
        case RecordKind::Access:
        case RecordKind::Cell:
        case RecordKind::Filter:
        case RecordKind::List:
        case RecordKind::Extension:
            return true;
        default:
            return false;
    }
}

void bindKey(Statement& statement, RecordKind kind, const void* key) {
    const auto size = keySize(kind);
    statement.bind(1, static_cast<std::int64_t>(kind));
    std::uint64_t number = 0;
    if (size > sizeof number) {
        statement.bind(2, std::span(static_cast<const std::uint8_t*>(key), size));
        return;
    }
    std::memcpy(&number, key, size);
    statement.bind(2, static_cast<std::int64_t>(number));
}

std::uint32_t recordChecksum(RecordKind kind, const void* key, std::span<const std::uint8_t> data) {
    std::array<std::uint8_t, 16> whole{};  // kind and key
    whole[0] = static_cast<std::uint8_t>(kind);
    std::memcpy(&whole[1], key, keySize(kind));
    return checksum(whole.data(), 1 + keySize(kind), data.data(), data.size());
}

void bindKey(Statement& statement, const GroupKey& key) {
    statement.bind(1, static_cast<std::int64_t>(key.owner))
        .bind(2, static_cast<std::int64_t>(key.plane))
        .bind(3, static_cast<std::int64_t>(key.partition))
        .bind(4, static_cast<std::int64_t>(key.group));
}

BitmapHead& headOf(const StorageRecord& record) {
    return *static_cast<BitmapHead*>(record.record);
}

// Completes a head that holds its key with what the row tells of its block, present or not.
void fillHead(BitmapHead& head, const GroupRow& row, int index) {
    GroupRow::Block absent;
    absent.status = NotStored;
    const auto& block = row.has(index) ? row.blocks[index] : absent;
    head.emptyBlocks = index == 0 ? row.emptyBlocks() : 0;
    if (head.plane == FirstValuePlane) head.emptyBlocks = static_cast<std::uint8_t>(block.status >> ValuePlanesShift);
    head.status = block.status & StatusMask;
    head.firstByte = block.firstByte;
    head.lastByte = block.lastByte;
    head.packedLength = static_cast<std::int16_t>(block.data.size());
    head.unused = 0;
    setHeldRange(head);
}

void fillBlock(StorageRecord& record, const GroupRow& row, int index) {
    fillHead(headOf(record), row, index);
    const auto data = row.has(index) ? row.blocks[index].data : std::span<const std::uint8_t>();
    record.dataSize = static_cast<std::uint32_t>(data.size());
    if (record.data && !data.empty())
        std::memcpy(record.data, data.data(), std::min<std::size_t>(data.size(), record.capacity));
}

// The length of the run of blocks at the front that lie in one group.
std::size_t groupRun(std::span<const StorageRecord> blocks) {
    const auto key = groupOf(headOf(blocks.front()));
    return static_cast<std::size_t>(
        std::find_if(blocks.begin(), blocks.end(), [&](const auto& record) { return groupOf(headOf(record)) != key; }) -
        blocks.begin());
}

// The length of the run of blocks at the front that one range query finds without reading much else.
std::size_t rangeRun(std::span<const StorageRecord> blocks) {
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

// Puts the blocks of a run side by side, row by row.
class CubeFile::RunReader {
  public:
    explicit RunReader(StorageRecord& run)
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
        if (run_.dataSize + size <= run_.capacity)
            std::copy_n(data, size, static_cast<std::uint8_t*>(run_.data) + run_.dataSize);
        run_.dataSize += static_cast<std::uint32_t>(size);
        return true;
    }
    void end() {
        if (found_ == heads_.size()) return;
        heads_[found_] = first_;
        heads_[found_].status = NotStored;
    }

    // The SQL function take("group", data): the whole run is one step of the query, where a step for each row would
    // cost more than the row.
    static void take(sqlite3_context* context, int, sqlite3_value** values) {
        const auto& file = *static_cast<CubeFile*>(sqlite3_user_data(context));
        const auto* bytes = static_cast<const std::uint8_t*>(sqlite3_value_blob(values[1]));
        const auto size = static_cast<std::size_t>(sqlite3_value_bytes(values[1]));
        if (!file.reader_ ||
            !file.reader_->add(static_cast<std::uint16_t>(sqlite3_value_int(values[0])), {bytes, size}))
            sqlite3_result_error_code(context, SQLITE_CORRUPT);
    }

  private:
    StorageRecord& run_;
    std::span<BitmapHead> heads_;
    BitmapHead first_;
    std::size_t lastBlock_;
    std::size_t found_ = 0;
};

GroupRow::Block storedBlock(const StorageRecord& record) {
    const auto& head = headOf(record);
    const bool empty = head.lastByte < 0;
    std::uint32_t status = head.status & StatusMask & ~static_cast<std::uint32_t>(NotStored);
    if (head.plane == FirstValuePlane) status |= static_cast<std::uint32_t>(head.emptyBlocks) << ValuePlanesShift;
    return {status, empty ? std::int16_t{0} : head.firstByte, empty ? std::int16_t{-1} : head.lastByte,
            std::span(static_cast<const std::uint8_t*>(record.data), empty ? 0 : record.dataSize)};
}

Result<void> CubeFile::create(const std::string& path) {
    struct stat status {};
    const bool exists = ::stat(path.c_str(), &status) == 0;
    if (exists && status.st_size > 0) return fail(storageFailure(AlreadyExists, path));
    auto database = Database::open(path, exists ? OpenMode::Write : OpenMode::Create, checkedPages());
    if (!database) return fail(storageFailure(Unreadable, path, database.error().text));

    reservePageChecksums(database->handle());
    auto created = database->execute("PRAGMA page_size=" + std::to_string(PageSize) + "; BEGIN EXCLUSIVE;");
    // The file may have become a cube since we looked.
    if (created && database->integer("SELECT count(*) FROM sqlite_master").value_or(1) != 0)
        return fail(storageFailure(AlreadyExists, path));
    if (created)
        created = database->execute("PRAGMA application_id=" + std::to_string(CubeFileMark) + "; PRAGMA user_version=" +
                                    std::to_string(FileFormat) + "; " + RecordTable + "; " + BitmapTable + "; COMMIT;");
    if (created) return {};
    *database = {};
    if (!exists) ::unlink(path.c_str());
    return fail(storageFailure(created.error(), path));
}

Result<void> CubeFile::destroy(const std::string& path) {
    // The lock is held until the file is gone. Packed files have no users to lock out.
    const auto file = open(path, CubeMode::Update);
    if (!file && file.error().number != Packed) return fail(file.error());
    if (::unlink(path.c_str()) != 0) return fail(storageFailure(WriteProtected, path, std::strerror(errno)));
    return {};
}

Result<std::unique_ptr<CubeFile>> CubeFile::open(const std::string& path, CubeMode mode) {
    for (;;) {
        // Readers too may have to undo what a dead process left, so the file is opened for writing when it can be.
        auto database = Database::open(path, OpenMode::Write, checkedPages());
        if (!database) return fail(storageFailure(Unreadable, path));
        std::unique_ptr<CubeFile> file(new CubeFile(std::move(*database), mode));
        if (const auto locked = file->lock(); !locked) return fail(locked.error());
        // Packing may have replaced the file between our opening and locking it.
        int moved = 0;
        sqlite3_file_control(file->database_.handle(), "main", SQLITE_FCNTL_HAS_MOVED, &moved);
        if (moved) continue;
        return file->checkForm().and_then([&] { return file->prepare(); }).map([&] { return std::move(file); });
    }
}

CubeFile::~CubeFile() {
    statements_ = {};
    (void)database_.execute("ROLLBACK");
}

// Takes the locks that last until the file is closed.
Result<void> CubeFile::lock() {
    const bool update = mode_ == CubeMode::Update;
    if (update && sqlite3_db_readonly(database_.handle(), "main") == 1)
        return fail(storageFailure(WriteProtected, path()));
    sqlite3_busy_timeout(database_.handle(), 0);
    const auto locked =
        database_.execute(std::string("PRAGMA trusted_schema=OFF; PRAGMA cell_size_check=ON; PRAGMA secure_delete=OFF; "
                                      "PRAGMA cache_size=-131072;") +
                          (update ? "PRAGMA locking_mode=EXCLUSIVE; BEGIN EXCLUSIVE;"
                                  : "PRAGMA query_only=ON; BEGIN; SELECT count(*) FROM sqlite_master;"));
    if (!locked && (locked.error().number & 0xff) == SQLITE_NOTADB && isPacked(path()))
        return fail(storageFailure(Packed, path()));
    return told(locked);
}

Result<void> CubeFile::checkForm() {
    const auto mark = told(database_.integer("PRAGMA application_id"));
    if (!mark) return fail(mark.error());
    if (*mark != CubeFileMark) return fail(storageFailure(NotACube, path()));
    const auto pageSize = told(database_.integer("PRAGMA page_size"));
    if (!pageSize) return fail(pageSize.error());
    if (*pageSize != PageSize || !hasPageChecksums(database_.handle())) return fail(storageFailure(Damaged, path()));
    const auto format = told(database_.integer("PRAGMA user_version"));
    if (!format) return fail(format.error());
    if (*format != FileFormat) return fail(storageFailure(*format > FileFormat ? NewerFormat : Damaged, path()));

    // Exactly our two tables: a view or a trigger in their place could answer anything.
    auto schema = told(database_.prepare("SELECT sql FROM sqlite_master ORDER BY name"));
    if (!schema) return fail(schema.error());
    std::vector<std::string> tables;
    for (;;) {
        const auto row = told(schema->step());
        if (!row) return fail(row.error());
        if (!*row) break;
        tables.emplace_back(schema->text(0));
    }
    if (tables != std::vector<std::string>{BitmapTable, RecordTable}) return fail(storageFailure(Damaged, path()));
    return {};
}

Result<void> CubeFile::prepare() {
    sqlite3_create_function_v2(database_.handle(), "take", 2, SQLITE_UTF8 | SQLITE_DIRECTONLY, this, RunReader::take,
                               nullptr, nullptr, nullptr);
    const std::string group = " WHERE owner=?1 AND plane=?2 AND partition=?3 AND \"group\"";
    const std::pair<Statement*, std::string> all[] = {
        {&statements_.insert, "INSERT OR IGNORE INTO record (kind, key, data) VALUES (?1, ?2, ?3)"},
        {&statements_.get, "SELECT data FROM record WHERE kind=?1 AND key=?2"},
        {&statements_.update, "UPDATE record SET data=?3 WHERE kind=?1 AND key=?2"},
        {&statements_.remove, "DELETE FROM record WHERE kind=?1 AND key=?2"},
        {&statements_.removeAll, "DELETE FROM record WHERE kind=?1"},
        {&statements_.insertGroup, "INSERT OR IGNORE INTO bitmap VALUES (?1, ?2, ?3, ?4, ?5)"},
        {&statements_.getGroups,
         "SELECT \"group\", data FROM bitmap" + group + " BETWEEN ?4 AND ?5 ORDER BY \"group\""},
        {&statements_.takeGroups, "SELECT count(take(\"group\", data)) FROM bitmap" + group + " BETWEEN ?4 AND ?5"},
        {&statements_.replaceGroup, "REPLACE INTO bitmap VALUES (?1, ?2, ?3, ?4, ?5)"},
        {&statements_.removeGroup, "DELETE FROM bitmap" + group + "=?4"},
    };
    for (const auto& [statement, sql] : all) {
        auto prepared = told(database_.prepare(sql));
        if (!prepared) return fail(prepared.error());
        *statement = std::move(*prepared);
    }
    return {};
}

Result<void> CubeFile::checkWritable() const {
    if (mode_ != CubeMode::Update) return fail(storageFailure(OpenedForQuery, path()));
    // A grave failure, such as a full disk, ends the transaction. Changes after it would be stored without those
    // before.
    if (sqlite3_get_autocommit(database_.handle()))
        return fail(storageFailure(FileFailed, path(), "an earlier change failed: roll back first"));
    return {};
}

Result<bool> CubeFile::change(Statement& statement) {
    return told(statement.run()).map([this] { return sqlite3_changes(database_.handle()) > 0; });
}

// ---- Small records

Result<bool> CubeFile::store(Statement& statement, RecordKind kind, const StorageRecord& record) {
    if (auto writable = checkWritable(); !writable) return fail(writable.error());
    const auto* bytes = static_cast<const std::uint8_t*>(record.record);
    const auto key = keySize(kind);
    if (record.recordSize < key) return fail(storageFailure(BadRecord, path()));

    written_.assign(bytes + key, bytes + record.recordSize);
    const auto* data = static_cast<const std::uint8_t*>(record.data);
    if (record.dataSize > 0) written_.insert(written_.end(), data, data + record.dataSize);
    const auto sum = recordChecksum(kind, bytes, written_);
    written_.resize(written_.size() + ChecksumSize);
    std::memcpy(written_.data() + written_.size() - ChecksumSize, &sum, ChecksumSize);

    bindKey(statement, kind, bytes);
    statement.bind(3, std::span<const std::uint8_t>(written_));
    return change(statement);
}

Result<bool> CubeFile::insert(RecordKind kind, const StorageRecord& record) {
    return store(statements_.insert, kind, record);
}

Result<bool> CubeFile::update(RecordKind kind, const StorageRecord& record) {
    return store(statements_.update, kind, record);
}

Result<bool> CubeFile::get(RecordKind kind, StorageRecord& record) {
    auto* bytes = static_cast<std::uint8_t*>(record.record);
    const auto key = keySize(kind);
    if (record.recordSize < key) return fail(storageFailure(BadRecord, path()));
    auto& statement = statements_.get;
    bindKey(statement, kind, bytes);
    const auto found = told(statement.step());
    if (!found || !*found) return found;

    const auto row = statement.blob(0);
    const std::size_t fixed = record.recordSize - key;
    bool sound = row.size() >= fixed + ChecksumSize;
    if (sound) {
        const auto content = row.first(row.size() - ChecksumSize);
        std::uint32_t sum;
        std::memcpy(&sum, row.data() + content.size(), ChecksumSize);
        const auto data = content.subspan(fixed);
        // A record of fixed length has nothing behind it.
        sound = sum == recordChecksum(kind, bytes, content) && (data.empty() || varies(kind));
        if (sound) {
            std::copy_n(content.begin(), fixed, bytes + key);
            record.dataSize = static_cast<std::uint32_t>(data.size());
            std::copy_n(data.begin(), std::min<std::size_t>(data.size(), record.capacity),
                        static_cast<std::uint8_t*>(record.data));
        }
    }
    statement.reset();
    if (!sound) return fail(storageFailure(Damaged, path()));
    return true;
}

Result<bool> CubeFile::remove(RecordKind kind, const StorageRecord& record) {
    if (auto writable = checkWritable(); !writable) return fail(writable.error());
    if (record.recordSize < keySize(kind)) return fail(storageFailure(BadRecord, path()));
    bindKey(statements_.remove, kind, record.record);
    return change(statements_.remove);
}

Result<void> CubeFile::removeAll(RecordKind kind) {
    if (auto writable = checkWritable(); !writable) return writable;
    statements_.removeAll.bind(1, static_cast<std::int64_t>(kind));
    return told(statements_.removeAll.run());
}

// ---- Bitmaps

Result<bool> CubeFile::storeGroup(Statement& statement, const GroupKey& key, const GroupRow& row) {
    if (auto writable = checkWritable(); !writable) return fail(writable.error());
    for (int i = 0; i < GroupBlocks; ++i)
        if (row.has(i) && !isSound(row.blocks[i])) return fail(storageFailure(BadRecord, path()));
    row.write(key, written_);
    bindKey(statement, key);
    statement.bind(5, std::span<const std::uint8_t>(written_));
    return change(statement);
}

Result<bool> CubeFile::insertGroup(const GroupKey& key, const GroupRow& row) {
    return storeGroup(statements_.insertGroup, key, row);
}

Result<void> CubeFile::putGroup(const GroupKey& key, const GroupRow& row) {
    // Most groups are new: read only those that aren't.
    const auto isNew = insertGroup(key, row);
    if (!isNew) return fail(isNew.error());
    if (*isNew) return {};
    auto whole = readGroup(key);
    if (!whole) return fail(whole.error());
    whole->merge(row);
    return storeGroup(statements_.replaceGroup, key, *whole).map([](bool) {});
}

// An absent row is one without blocks.
Result<GroupRow> CubeFile::readGroup(const GroupKey& key) {
    auto& statement = statements_.getGroups;
    bindKey(statement, key);
    statement.bind(5, static_cast<std::int64_t>(key.group));
    const auto found = told(statement.step());
    if (!found) return fail(found.error());
    GroupRow row;
    if (!*found) return row;
    const auto bytes = statement.blob(1);
    read_.assign(bytes.begin(), bytes.end());
    statement.reset();
    if (!row.read(key, read_)) return fail(storageFailure(Damaged, path()));
    return row;
}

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
        const auto isNew = insertGroup(key, added);
        if (!isNew) return isNew;
        if (!*isNew) {
            auto row = readGroup(key);
            if (!row) return fail(row.error());
            if (row->present & added.present) return false;
            row->merge(added);
            if (auto stored = storeGroup(statements_.replaceGroup, key, *row); !stored) return stored;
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
        for (const auto& record : group) row.set(headOf(record).block % GroupBlocks, storedBlock(record));
        if (auto stored = putGroup(key, row); !stored) return stored;
        blocks = blocks.subspan(group.size());
    }
    return {};
}

Result<bool> CubeFile::removeBitmaps(std::span<const StorageRecord> blocks) {
    while (!blocks.empty()) {
        const auto group = blocks.first(groupRun(blocks));
        const auto key = groupOf(headOf(group.front()));
        auto row = readGroup(key);
        if (!row) return fail(row.error());
        for (const auto& record : group) {
            const int index = headOf(record).block % GroupBlocks;
            if (!row->has(index)) return false;
            row->drop(index);
        }
        Result<bool> done = true;
        if (row->present) {
            done = storeGroup(statements_.replaceGroup, key, *row);
        } else {
            if (auto writable = checkWritable(); !writable) return fail(writable.error());
            bindKey(statements_.removeGroup, key);
            done = change(statements_.removeGroup);
        }
        if (!done) return done;
        blocks = blocks.subspan(group.size());
    }
    return true;
}

Result<bool> CubeFile::getBitmapRun(StorageRecord& run) {
    RunReader reader(run);
    auto& statement = statements_.takeGroups;
    bindKey(statement, groupOf(reader.first()));
    statement.bind(5, static_cast<std::int64_t>(reader.lastBlock() / GroupBlocks));
    reader_ = &reader;
    const auto read = told(statement.run());
    reader_ = nullptr;
    if (!read) return fail(read.error());
    reader.end();
    return reader.found() > 0;
}

Result<bool> CubeFile::getBitmaps(std::span<StorageRecord> blocks) {
    auto& statement = statements_.getGroups;
    bool any = false;
    while (!blocks.empty()) {
        if (blocks.front().recordSize > sizeof(BitmapHead)) {
            const auto found = getBitmapRun(blocks.front());
            if (!found) return found;
            any |= *found;
            blocks = blocks.subspan(1);
            continue;
        }
        auto wanted = blocks.first(rangeRun(blocks));
        blocks = blocks.subspan(wanted.size());
        const auto first = groupOf(headOf(wanted.front()));
        bindKey(statement, first);
        statement.bind(5, static_cast<std::int64_t>(groupOf(headOf(wanted.back())).group));
        while (!wanted.empty()) {
            const auto found = told(statement.step());
            if (!found) return found;
            auto key = first;
            GroupRow row;
            if (*found) {
                key.group = static_cast<std::uint16_t>(statement.integer(0));
                if (!row.read(key, statement.blob(1))) {
                    statement.reset();
                    return fail(storageFailure(Damaged, path()));
                }
            }
            // Groups that the query passed over aren't there; nor is anything after its end.
            const GroupRow nothing;
            for (; !wanted.empty(); wanted = wanted.subspan(1)) {
                const auto group = groupOf(headOf(wanted.front())).group;
                if (*found && group > key.group) break;
                const bool here = *found && group == key.group;
                const int index = headOf(wanted.front()).block % GroupBlocks;
                fillBlock(wanted.front(), here ? row : nothing, index);
                any |= here && row.has(index);
            }
        }
        statement.reset();
    }
    return any;
}

// ---- Transactions

Result<void> CubeFile::commit() {
    if (auto writable = checkWritable(); !writable) return writable;
    if (const auto done = told(database_.execute("COMMIT")); !done) {
        // What couldn't be stored whole is given up; further changes are refused until the caller rolls back.
        if (!sqlite3_get_autocommit(database_.handle())) (void)database_.execute("ROLLBACK");
        return done;
    }
    return told(database_.execute("BEGIN EXCLUSIVE"));
}

Result<void> CubeFile::rollback() {
    if (mode_ != CubeMode::Update) return {};
    // After a grave failure there is nothing left to roll back.
    if (!sqlite3_get_autocommit(database_.handle()))
        if (auto done = told(database_.execute("ROLLBACK")); !done) return done;
    return told(database_.execute("BEGIN EXCLUSIVE"));
}

}  // namespace cubestore
