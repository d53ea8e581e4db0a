/*
 * Owns SQLite's connections, prepared statements and transactions by objects that move but don't
 * copy, and turns status numbers into Results. A Database opens the connection and prepares
 * Statements on it; a Statement keeps the first bind that fails and reports it at the next step().
 * A Transaction only borrows the handle, so the connection must stay open until it ends.
 * failureOf() reads the connection's latest error, so it must come before another call there.
 */
#include "platform/sqlite/sqlite.h"

#include <cassert>
#include <cerrno>
#include <utility>

#include <fcntl.h>
#include <sqlite3.h>
#include <unistd.h>

namespace platform {

namespace {

// The longest wait for another connection's lock: 10 seconds, then SQLITE_BUSY.
constexpr int busyMilliseconds = 10'000;

Failure failureOf(sqlite3* database, std::string_view doing) {
    const char* path = database ? sqlite3_db_filename(database, "main") : nullptr;
    std::string text = "Can't " + std::string(doing) + " " + (path && *path ? path : "a database in memory");
    return {database ? sqlite3_extended_errcode(database) : SQLITE_NOMEM,
            text + ": " + (database ? sqlite3_errmsg(database) : "out of memory")};
}

// Whether a row is there, and has this column.
[[maybe_unused]] bool hasColumn(sqlite3_stmt* statement, int column) {
    return column >= 0 && column < sqlite3_data_count(statement);
}

}  // namespace

// The static makes this happen once, whichever thread comes first. SQLite refuses the setting once
// it is initialized, which opening a connection does.
void startSqlite() {
    // Nobody asks how much memory it takes, and to count that, all its threads would wait for each other.
    [[maybe_unused]] static const int done = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
}

Statement::Statement(Statement&& other) noexcept {
    *this = std::move(other);
}

Statement& Statement::operator=(Statement&& other) noexcept {
    std::swap(statement_, other.statement_);
    std::swap(badBinding_, other.badBinding_);
    return *this;
}

Statement::~Statement() {
    sqlite3_finalize(statement_);
}

// Keeps the first failure: after bind(9, ...) on a statement with one parameter, a good bind(1,
// ...) leaves SQLITE_RANGE in place for step().
Statement& Statement::bound(int status) {
    if (status != SQLITE_OK && badBinding_ == SQLITE_OK) badBinding_ = status;
    return *this;
}

Statement& Statement::bind(int parameter, std::int64_t value) {
    return bound(sqlite3_bind_int64(statement_, parameter, value));
}

Statement& Statement::bind(int parameter, double value) {
    return bound(sqlite3_bind_double(statement_, parameter, value));
}

// An empty view may have no address, which SQLite would store as NULL.
Statement& Statement::bind(int parameter, std::string_view text) {
    return bound(sqlite3_bind_text64(statement_, parameter, text.data() ? text.data() : "", text.size(), SQLITE_STATIC,
                                     SQLITE_UTF8));
}

Statement& Statement::bind(int parameter, std::span<const std::uint8_t> blob) {
    return bound(sqlite3_bind_blob64(statement_, parameter, blob.data() ? static_cast<const void*>(blob.data()) : "",
                                     blob.size(), SQLITE_STATIC));
}

Statement& Statement::bindNull(int parameter) {
    return bound(sqlite3_bind_null(statement_, parameter));
}

Result<bool> Statement::step() {
    if (badBinding_ != SQLITE_OK) {
        // Cleared as it is reported, so it fails one step() only. The text comes from the number,
        // since the connection may have had other calls since.
        int number = std::exchange(badBinding_, SQLITE_OK);
        return fail(Failure{number, "Can't bind a value of \"" + std::string(sqlite3_sql(statement_)) +
                                        "\": " + sqlite3_errstr(number)});
    }
    int status = sqlite3_step(statement_);
    if (status == SQLITE_ROW) return true;
    if (status == SQLITE_DONE) {
        // SQLite refuses binds on a statement that was stepped and not reset. The bound values
        // stay.
        sqlite3_reset(statement_);
        return false;
    }
    Failure failure = failureOf(sqlite3_db_handle(statement_), "work on");
    sqlite3_reset(statement_);
    return fail(std::move(failure));
}

Result<void> Statement::run() {
    // Must stop at the first false: step() has reset the statement by then, and one more call
    // would run it again.
    for (;;) {
        const bool hasRow = TRY(step());
        if (!hasRow) return {};
    }
}

void Statement::reset() {
    sqlite3_reset(statement_);
}

std::int64_t Statement::integer(int column) const {
    assert(hasColumn(statement_, column));
    return sqlite3_column_int64(statement_, column);
}
double Statement::real(int column) const {
    assert(hasColumn(statement_, column));
    return sqlite3_column_double(statement_, column);
}
bool Statement::isNull(int column) const {
    assert(hasColumn(statement_, column));
    return sqlite3_column_type(statement_, column) == SQLITE_NULL;
}

std::string_view Statement::text(int column) const {
    assert(hasColumn(statement_, column));
    auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
    // The length is asked after the text, which SQLite may have to convert first: the number 123
    // becomes 3 bytes. NULL gives an empty view.
    return {text ? text : "", static_cast<std::size_t>(sqlite3_column_bytes(statement_, column))};
}

std::span<const std::uint8_t> Statement::blob(int column) const {
    assert(hasColumn(statement_, column));
    auto* bytes = static_cast<const std::uint8_t*>(sqlite3_column_blob(statement_, column));
    // SQLite gives no address for an empty blob, nor for NULL; only isNull() tells them apart.
    return {bytes, bytes ? static_cast<std::size_t>(sqlite3_column_bytes(statement_, column)) : 0};
}

Result<Database> Database::open(const std::string& path, OpenMode mode, const char* vfs) {
    if (mode == OpenMode::Create) {
        // O_EXCL fails if the file exists, which SQLite's own create flag would not. SQLite takes
        // the empty file as an empty database.
        int descriptor = ::open(path.c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, 0666);
        if (descriptor < 0) return fail(systemFailure("create", path));
        ::close(descriptor);
    }
    startSqlite();
    // SQLite would take ":memory:" and "file:...?..." for more than names.
    std::string file = path.starts_with('/') ? path : "./" + path;
    Database database;
    int flags = mode == OpenMode::Read ? SQLITE_OPEN_READONLY : SQLITE_OPEN_READWRITE;
    int status = sqlite3_open_v2(file.c_str(), &database.handle_, flags | SQLITE_OPEN_EXRESCODE, vfs);
    if (status != SQLITE_OK) {
        // Even a failed open usually leaves a handle. It has the message, and the destructor of
        // database closes it on return.
        std::string reason = database.handle_ ? sqlite3_errmsg(database.handle_) : "out of memory";
        return fail(Failure{status, "Can't open " + path + ": " + reason});
    }
    database.path_ = path;
    sqlite3_busy_timeout(database.handle_, busyMilliseconds);
    return database;
}

Result<Database> Database::inMemory() {
    startSqlite();
    Database database;
    if (sqlite3_open_v2(":memory:", &database.handle_,
                        SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_EXRESCODE, nullptr) != SQLITE_OK)
        return fail(failureOf(database.handle_, "open"));
    return database;
}

Database::Database(Database&& other) noexcept {
    *this = std::move(other);
}

// The handle changes its owner but not its address, so statements and transactions from before the
// move go on working. The old connection closes with other.
Database& Database::operator=(Database&& other) noexcept {
    std::swap(handle_, other.handle_);
    std::swap(path_, other.path_);
    return *this;
}

Database::~Database() {
    // With statements left, the v2 form puts off the closing until the last is finalized, so a
    // Statement may outlive its Database.
    sqlite3_close_v2(handle_);
}

Result<void> Database::execute(const std::string& sql) {
    // Runs the statements of the text in turn up to the first failure. Outside a transaction,
    // those before it stay done.
    if (sqlite3_exec(handle_, sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK) return fail(failure("change"));
    return {};
}

Result<Statement> Database::prepare(std::string_view sql) {
    Statement statement;
    if (sqlite3_prepare_v3(handle_, sql.data(), static_cast<int>(sql.size()), SQLITE_PREPARE_PERSISTENT,
                           &statement.statement_, nullptr) != SQLITE_OK)
        return fail(failure("query"));
    return statement;
}

Result<std::int64_t> Database::integer(const std::string& sql) {
    auto statement = TRY(prepare(sql));
    const bool hasRow = TRY(statement.step());
    // No row is a failure, but NULL isn't: sum() over an empty table gives one row with NULL,
    // which becomes 0.
    if (!hasRow) return fail(Failure{SQLITE_DONE, "\"" + sql + "\" gives no row in " + path_});
    return statement.integer(0);
}

Failure Database::failure(std::string_view doing) const {
    return failureOf(handle_, doing);
}

Result<void> Database::close() {
    // Unlike the destructor, this fails with SQLITE_BUSY while statements are left. The handle
    // then stays, for another try.
    int status = sqlite3_close(handle_);
    if (status != SQLITE_OK) return fail(failure("close"));
    handle_ = nullptr;
    return {};
}

Result<Transaction> Transaction::begin(Database& database, bool immediate) {
    // IMMEDIATE takes the write lock here and not at the first change. SQLite doesn't nest BEGIN:
    // a second one on the connection fails.
    TRY(database.execute(immediate ? "BEGIN IMMEDIATE" : "BEGIN"));
    return Transaction(database.handle());
}

Transaction::Transaction(Transaction&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}

Transaction::~Transaction() {
    // A grave failure, such as a full disk, may have rolled back already.
    if (handle_ && !sqlite3_get_autocommit(handle_)) sqlite3_exec(handle_, "ROLLBACK", nullptr, nullptr, nullptr);
}

Result<void> Transaction::commit() {
    // After a failure the handle stays: commit() can be tried again, or the destructor rolls back.
    if (sqlite3_exec(handle_, "COMMIT", nullptr, nullptr, nullptr) != SQLITE_OK)
        return fail(failureOf(handle_, "commit to"));
    handle_ = nullptr;
    return {};
}

}  // namespace platform
