/*
 * Keeps the records of a cube in an SQLite database that stays locked from opening to closing.
 * create() and open() both go through lock() and prepare(), and open() runs checkForm() in
 * between, because the statements rely on the tables being exactly ours. A changed record passes
 * beforeChange(), gets a checksum in store() and goes through a prepared statement; get() finds
 * the row and checks that sum before the caller sees a byte. A writer works inside an open
 * transaction that lock(), commit() and rollback() begin anew. A failed write ends it, and changes
 * are then refused until rollback().
 */
#include "dataserver/cubestore/cubefile.h"

#include <sqlite3.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <random>

#include "dataserver/cubestore/checkedpages.h"
#include "dataserver/cubestore/checksum.h"
#include "dataserver/cubestore/newcube.h"
#include "dataserver/cubestore/packing.h"
#include "platform/result.h"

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

// SQLite keeps this text in its schema table, and checkForm() compares it letter for letter. Even
// a changed space makes existing files count as damaged.
const char* const RecordTable =
    "CREATE TABLE record (kind INTEGER NOT NULL, key NOT NULL, data BLOB NOT NULL, PRIMARY KEY (kind, key)) "
    "WITHOUT ROWID";
// The group comes last in the primary key, so the groups of one plane and partition lie side by
// side and a BETWEEN over them is one short scan.
const char* const BitmapTable =
    "CREATE TABLE bitmap (owner INTEGER NOT NULL, plane INTEGER NOT NULL, partition INTEGER NOT NULL, "
    "\"group\" INTEGER NOT NULL, data BLOB NOT NULL, PRIMARY KEY (owner, plane, partition, \"group\")) WITHOUT ROWID";

// Bytes at the front of a record that form its key. These sizes are part of the file's form: they
// decide where key and data are cut, and whether the key is stored as a number or as bytes.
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

// Binds ?1 and ?2. A short key is copied into a zeroed 64-bit number, so its missing bytes count
// as 0: on a little-endian machine the two bytes 05 01 become 261. The ten bytes of a List key
// don't fit and are bound as a blob; the column has no type and takes both.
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

// Kind and key go into the sum although they aren't in the data column, so a row that turns up
// under another kind or key fails too. The longest key needs 1 + 10 of the 16 bytes.
std::uint32_t recordChecksum(RecordKind kind, const void* key, std::span<const std::uint8_t> data) {
    std::array<std::uint8_t, 16> whole{};  // kind and key
    whole[0] = static_cast<std::uint8_t>(kind);
    std::memcpy(&whole[1], key, keySize(kind));
    return checksum(whole.data(), 1 + keySize(kind), data.data(), data.size());
}

}  // namespace

// ---- The file

Result<std::unique_ptr<CubeFile>> CubeFile::create(const std::string& path) {
    TRY(endCreation(path, Remove::HalfCubes));
    if (isTaken(path)) return fail(storageFailure(AlreadyExists, path));
    auto database = Database::open(unfinishedName(path), OpenMode::Create, checkedPages());
    if (!database) {
        // Another process can take the unfinished name after the checks above. That is told as a
        // cube in use, not as an unreadable file.
        const bool justMade = database.error().number == EEXIST;
        return fail(storageFailure(justMade ? InUse : Unreadable, path, justMade ? "" : database.error().text));
    }
    reservePageChecksums(database->handle());
    std::unique_ptr<CubeFile> file(new CubeFile(path, std::move(*database), CubeMode::Update));
    file->isNew_ = true;
    const std::string tables = "PRAGMA application_id=" + std::to_string(CubeFileMark) + "; " + RecordTable + "; " +
                               BitmapTable + "; COMMIT; BEGIN EXCLUSIVE;";
    // The order counts. SQLite takes a page size only before the database has content, lock()
    // begins the transaction in which the tables are made, and prepare() needs those tables.
    // user_version stays 0 until the first commit().
    return file->named(file->database_.execute("PRAGMA page_size=" + std::to_string(PageSize)))
        .and_then([&] { return file->lock(); })
        .and_then([&] { return file->named(file->database_.execute(tables)); })
        .and_then([&] { return file->prepare(); })
        .map([&] { return std::move(file); });
}

Result<void> CubeFile::destroy(const std::string& path) {
    const bool wasBegun = ::access(unfinishedName(path).c_str(), F_OK) == 0;
    TRY(endCreation(path, Remove::All));
    // A file at the path that doesn't count as taken is an empty one, and it can go without being
    // opened as a cube.
    const bool hadEmptyFile = !isTaken(path) && ::unlink(path.c_str()) == 0;
    if (hadEmptyFile || (wasBegun && !isTaken(path))) return {};
    // The lock is held until the file is gone. Packed files have no users to lock out.
    const auto file = open(path, CubeMode::Update);
    // Opening for update has shown that it is a cube and that nobody uses it. The journal goes
    // before the file, because one left alone could be played back into a later database of the
    // same name.
    if (!file && file.error().number != Packed) return fail(file.error());
    ::unlink((path + "-journal").c_str());
    if (::unlink(path.c_str()) != 0) return fail(storageFailure(WriteProtected, path, std::strerror(errno)));
    return {};
}

Result<std::unique_ptr<CubeFile>> CubeFile::open(const std::string& path, CubeMode mode) {
    if (!isTaken(path)) TRY(endCreation(path, Remove::Nothing));
    for (;;) {
        // Readers too may have to undo what a dead process left, so the file is opened for writing when it can be.
        auto database = Database::open(path, OpenMode::Write, checkedPages());
        if (!database) return fail(storageFailure(Unreadable, path));
        std::unique_ptr<CubeFile> file(new CubeFile(path, std::move(*database), mode));
        TRY(file->lock());
        // Packing may have replaced the file between our opening and locking it.
        int moved = 0;
        // The lock belongs to the file that was opened, not to its name. If the name now leads to
        // another file, this one is closed and the loop starts over with the new one.
        sqlite3_file_control(file->database_.handle(), "main", SQLITE_FCNTL_HAS_MOVED, &moved);
        if (moved) continue;
        return file->checkForm().and_then([&] { return file->prepare(); }).map([&] { return std::move(file); });
    }
}

// A second call finds no database and does nothing, so the destructor may follow an explicit
// close().
Result<void> CubeFile::close() {
    if (!database_) return {};
    (void)database_.execute("ROLLBACK");
    const std::string unfinished = unfinishedName(path_);
    // The cube moves to its path while its database is still open and locked. If that fails, a
    // transaction is begun again, so the caller still has a cube to work with and may call close()
    // once more.
    if (isNew_ && isWhole_)
        if (auto placed = takePlace(path_); !placed) {
            (void)database_.execute("BEGIN EXCLUSIVE");
            return placed;
        }
    if (isNew_ && !isWhole_) ::unlink(unfinished.c_str());
    // Nobody else had the file until now.
    statements_ = {};
    // Statements and lanes were made from the database and have to end before it.
    lanes_ = {};
    database_ = {};
    // With exclusive locking SQLite may keep its journal file beyond the end of a transaction.
    // Whatever is left under the unfinished name goes once the database is closed.
    if (isNew_) ::unlink((unfinished + "-journal").c_str());
    return {};
}

// A failure to reach the path can't be told from here. Who has to know whether a new cube was
// placed calls close() first.
CubeFile::~CubeFile() {
    (void)close();
}

// Takes the locks that last until the file is closed.
Result<void> CubeFile::lock() {
    const bool update = mode_ == CubeMode::Update;
    if (update && sqlite3_db_readonly(database_.handle(), "main") == 1)
        return fail(storageFailure(WriteProtected, path()));
    // No waiting: a lock held by somebody else fails at once.
    sqlite3_busy_timeout(database_.handle(), 0);
    // A plain BEGIN takes no lock, so a reader also runs a SELECT, whose shared lock then lasts as
    // long as the transaction. For a writer locking_mode=EXCLUSIVE keeps the lock between
    // transactions, so nobody slips in at a commit. The negative cache size counts KiB: 131072 of
    // them are 128 MiB.
    const auto locked =
        database_.execute(std::string("PRAGMA trusted_schema=OFF; PRAGMA cell_size_check=ON; PRAGMA secure_delete=OFF; "
                                      "PRAGMA cache_size=-131072;") +
                          (update ? "PRAGMA locking_mode=EXCLUSIVE; BEGIN EXCLUSIVE;"
                                  : "PRAGMA query_only=ON; BEGIN; SELECT count(*) FROM sqlite_master;"));
    // These statements are the first to read the file's header, so a packed file shows itself
    // here. The mask reduces an extended SQLite error code to its primary one.
    if (!locked && (locked.error().number & 0xff) == SQLITE_NOTADB && isPacked(path()))
        return fail(storageFailure(Packed, path()));
    return named(locked);
}

Result<void> CubeFile::checkForm() {
    // The mark is checked first, so that a foreign SQLite database is called no cube instead of a
    // damaged one.
    const auto mark = TRY(named(database_.integer("PRAGMA application_id")));
    if (mark != CubeFileMark) return fail(storageFailure(NotACube, path()));
    const auto pageSize = TRY(named(database_.integer("PRAGMA page_size")));
    if (pageSize != PageSize || !hasPageChecksums(database_.handle())) return fail(storageFailure(Damaged, path()));
    const auto format = TRY(named(database_.integer("PRAGMA user_version")));
    // A file that had no first commit still has format 0 and counts as damaged; a higher number
    // than ours means a newer program wrote it.
    if (format != FileFormat) return fail(storageFailure(format > FileFormat ? NewerFormat : Damaged, path()));

    // Exactly our two tables: a view or a trigger in their place could answer anything.
    auto schema = TRY(named(database_.prepare("SELECT sql FROM sqlite_master ORDER BY name")));
    std::vector<std::string> tables;
    for (;;) {
        const auto row = TRY(named(schema.step()));
        if (!row) break;
        tables.emplace_back(schema.text(0));
    }
    // Sorted by name, the tables of the undo log stand in front of bitmap and record. They are
    // taken off when they match exactly; what is left must be our two, so an extra or altered
    // entry is refused below.
    const bool hasLog = tables.size() > UndoLog::tables().size() &&
                        std::ranges::equal(std::span(tables).first(UndoLog::tables().size()), UndoLog::tables());
    if (hasLog) tables.erase(tables.begin(), tables.begin() + UndoLog::tables().size());
    if (tables != std::vector<std::string>{BitmapTable, RecordTable}) return fail(storageFailure(Damaged, path()));
    undo_ = UndoLog(hasLog);
    return {};
}

Result<void> CubeFile::prepare() {
    // Ends in the column name, so that a statement can go on with either a range or =?4.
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
        {&statements_.replaceGroup, "REPLACE INTO bitmap VALUES (?1, ?2, ?3, ?4, ?5)"},
        {&statements_.removeGroup, "DELETE FROM bitmap" + group + "=?4"},
    };
    // INSERT OR IGNORE passes over a key that is there already without an error. change() then
    // counts no row, and insert() gives false.
    for (const auto& [statement, sql] : all) *statement = TRY(named(database_.prepare(sql)));
    lanes_ = TRY(named(ReadLanes::over(database_, mode_)));
    // An updater gets no walks, so find() searches for each of its records. A walk keeps a
    // statement open on the table between calls, which suits a file that doesn't change meanwhile.
    if (mode_ == CubeMode::Update) return {};
    const std::string next = "SELECT data, key FROM record WHERE kind=?1 AND key";
    // These kinds have keys of four bytes, as find() takes for granted when it reads the number.
    // The data is column 0 here as in the plain search, so get() can read from either statement.
    for (const RecordKind kind : {RecordKind::Category, RecordKind::Drill, RecordKind::Text}) {
        Walk& walk = statements_.walks[kind];
        walk.up = TRY(named(database_.prepare(next + ">=?2 ORDER BY key")));
        walk.down = TRY(named(database_.prepare(next + "<=?2 ORDER BY key DESC")));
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

// The undo log gets its turn before the change, while the old state is still there. If it fails,
// the transaction is given up, since the change couldn't be taken back later.
Result<void> CubeFile::beforeChange() {
    return checkWritable().and_then([this] { return written(undo_.beforeChange(database_)); });
}

void CubeFile::giveUp() {
    // SQLite may have rolled back by itself after a grave error, and then there is nothing to end.
    // Either way no transaction is open afterwards, by which checkWritable() knows that changes
    // must wait for rollback().
    if (!sqlite3_get_autocommit(database_.handle())) (void)database_.execute("ROLLBACK");
}

Result<bool> CubeFile::change(Statement& statement) {
    // Counts rows that were touched, not whether their bytes differ: an update with the same
    // content gives true, an ignored insert or a missing key false.
    return written(statement.run()).map([this] { return sqlite3_changes(database_.handle()) > 0; });
}

// ---- Small records

Result<bool> CubeFile::store(Statement& statement, RecordKind kind, const StorageRecord& record) {
    TRY(beforeChange());
    const auto* bytes = static_cast<const std::uint8_t*>(record.record);
    const auto key = keySize(kind);
    // A record shorter than its key would put the start of the copy below behind its end.
    if (record.recordSize < key) return fail(storageFailure(BadRecord, path()));

    // The row is the fixed part without its key, then the data, then the sum. A Text record of 12
    // bytes with 5 bytes of data gives 8 + 5 + 4 = 17. The sum is taken before the buffer grows,
    // so it doesn't cover itself.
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

// False: the row lies elsewhere, or isn't there.
Result<bool> CubeFile::walkTo(Walk& walk, RecordKind kind, std::int64_t key) {
    // A walk starts when two requests in a row have neighbouring keys. After 7, a request for 8
    // starts one upwards; 11 is then 3 ahead and is reached by stepping. 10 after that lies
    // behind, but is next to 11, so a walk downwards starts. A key more than 8 ahead isn't worth
    // the steps, and without a neighbour it is left to a search.
    constexpr std::int64_t Near = 8;
    const std::int64_t ahead = (key - walk.at) * walk.step, distance = key - std::exchange(walk.asked, key);
    if (walk.step != 0 && ahead == 0) return true;
    if (ahead <= 0 || ahead > Near) {
        if (std::abs(distance) != 1) return false;
        walk.statement().reset();
        walk.step = distance;
        walk.statement().bind(1, static_cast<std::int64_t>(kind)).bind(2, key);
    }
    // Taken before step becomes 0, because statement() chooses the direction by it.
    Statement& statement = walk.statement();
    const std::int64_t step = std::exchange(walk.step, 0);  // where it ends or fails, it stands nowhere
    do {
        if (!TRY(named(statement.step()))) return false;
        walk.at = statement.integer(1);
    } while ((key - walk.at) * step > 0);
    // With rows 5 and 9, a request for 6 stops on 9 and gives false. The walk keeps standing
    // there, and a request for 9 is answered without a step.
    walk.step = step;
    return walk.at == key;
}

Result<Statement*> CubeFile::find(RecordKind kind, const void* key) {
    if (const auto found = statements_.walks.find(kind); found != statements_.walks.end()) {
        Walk& walk = found->second;
        std::uint32_t number;
        std::memcpy(&number, key, sizeof number);
        if (TRY(walkTo(walk, kind, number))) return &walk.statement();
    }
    // Reached too when a walk gave false, since that alone doesn't prove that the record is
    // missing.
    bindKey(statements_.get, kind, key);
    const bool found = TRY(named(statements_.get.step()));
    return found ? &statements_.get : nullptr;
}

Result<bool> CubeFile::get(RecordKind kind, StorageRecord& record) {
    auto* bytes = static_cast<std::uint8_t*>(record.record);
    const auto key = keySize(kind);
    if (record.recordSize < key) return fail(storageFailure(BadRecord, path()));
    Statement* const found = TRY(find(kind, bytes));
    if (found == nullptr) return false;

    const auto row = found->blob(0);
    // The caller's recordSize decides where the fixed part ends and the data begins. For the Text
    // record of 12 bytes, a row of 17 splits into 8 fixed bytes, 5 of data and the sum.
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
            // The full length is told even when the buffer is smaller: of 100 bytes with a
            // capacity of 40, 40 are copied and dataSize is 100. The caller sees from this that
            // something was cut off.
            record.dataSize = static_cast<std::uint32_t>(data.size());
            std::copy_n(data.begin(), std::min<std::size_t>(data.size(), record.capacity),
                        static_cast<std::uint8_t*>(record.data));
        }
    }
    // A walk keeps its place for the next request, while the search is done. The reset waits until
    // here because the row's bytes belong to the statement.
    if (found == &statements_.get) found->reset();
    if (!sound) return fail(storageFailure(Damaged, path()));
    return true;
}

Result<bool> CubeFile::remove(RecordKind kind, const StorageRecord& record) {
    TRY(beforeChange());
    if (record.recordSize < keySize(kind)) return fail(storageFailure(BadRecord, path()));
    bindKey(statements_.remove, kind, record.record);
    return change(statements_.remove);
}

Result<void> CubeFile::removeAll(RecordKind kind) {
    TRY(beforeChange());
    statements_.removeAll.bind(1, static_cast<std::int64_t>(kind));
    return written(statements_.removeAll.run());
}

// ---- Transactions

Result<void> CubeFile::startTransaction() {
    if (mode_ != CubeMode::Update) return fail(storageFailure(OpenedForQuery, path()));
    // In a new file without a commit the state to return to is the empty one. clear() gets there
    // without an undo log, so nothing is marked.
    beganEmpty_ = isNew_ && !isWhole_;
    if (!beganEmpty_) undo_.mark();
    return {};
}

// Each commit leaves a number of its own. By it one is known again that reached the file although the disk failed: told
// as failed, its rows would come twice.
Result<void> CubeFile::commit() {
    TRY(checkWritable());
    // The number goes into the one row of kind 0, which no RecordKind uses, and each commit
    // replaces it within its own transaction.
    const std::int64_t number = std::random_device{}();
    std::string sql = "REPLACE INTO record VALUES (0, 0, " + std::to_string(number) + "); ";
    if (isNew_ && !isWhole_) sql += "PRAGMA user_version=" + std::to_string(FileFormat) + "; ";
    // A failed COMMIT is first given up, then the file is read again. If the number is there, the
    // commit counts as done, and hasCommit() has already begun the next transaction.
    if (const auto done = written(database_.execute(sql + "COMMIT")); !done && !hasCommit(number)) return done;
    isWhole_ = true;
    // Where no transaction begins, the next change is refused.
    if (sqlite3_get_autocommit(database_.handle())) (void)database_.execute("BEGIN EXCLUSIVE");
    return {};
}

// A read that fails compares unequal and counts as not found. The transaction is then ended again,
// so that changes stay refused until rollback().
bool CubeFile::hasCommit(std::int64_t number) {
    if (!database_.execute("BEGIN EXCLUSIVE")) return false;
    if (database_.integer("SELECT data FROM record WHERE kind = 0") == number) return true;
    giveUp();
    return false;
}

Result<void> CubeFile::rollback() {
    if (mode_ != CubeMode::Update) return {};
    // After a grave failure there is nothing left to roll back.
    if (!sqlite3_get_autocommit(database_.handle())) TRY(named(database_.execute("ROLLBACK")));
    TRY(named(database_.execute("BEGIN EXCLUSIVE")));
    if (beganEmpty_) return clear();
    // A first commit may have reached the file although it failed.
    if (isNew_ && !isWhole_) isWhole_ = database_.integer("PRAGMA user_version").value_or(0) == FileFormat;
    // ROLLBACK can't reach what was committed after the mark. restore() takes that back, and its
    // work is committed at once to make the old state permanent. The log is told so only after
    // this has succeeded.
    const auto holdsCommits = TRY(written(undo_.holdsCommits(database_)));
    if (holdsCommits)
        if (const auto restored = written(
                undo_.restore(database_).and_then([this] { return database_.execute("COMMIT; BEGIN EXCLUSIVE"); }));
            !restored)
            return restored;
    undo_.restored();
    return {};
}

// A new file that is closed now goes, even when it can't be emptied.
Result<void> CubeFile::clear() {
    // Set before the SQL runs, so that close() deletes the file whatever happens there. The next
    // commit() then counts as the first again and writes the format number anew.
    isWhole_ = false;
    return written(
        database_.execute("PRAGMA user_version=0; DELETE FROM record; DELETE FROM bitmap; COMMIT; BEGIN EXCLUSIVE"));
}

}  // namespace cubestore
