/*
 * Runs statements on databases through ODBC and hands out their rows in arrays. Connection::open
 * checks the connection text and connects. prepare makes a Cursor, whose statement is executed
 * once, either there or at the first fetch, and which then binds an array for each column. fetch
 * lets the driver fill these arrays, and value turns one place in them into a number, a date or a
 * text. Cursors share the connection's state, so it stays open until the last of them is gone; the
 * statement prepared last is noted there under a lock, for cancel.
 */
#include "platform/sql/sql.h"

#include <sql.h>
#include <sqlext.h>
#include <string.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <chrono>
#include <cmath>
#include <cstring>
#include <mutex>
#include <tuple>

#include "platform/sql/connectiontext.h"
#include "platform/text/plainnumbers.h"
#include "platform/text/text.h"

namespace platform::sql {
namespace {

// A bound for the arrays of all columns together, but one row is fetched even if it's larger.
constexpr std::size_t BytesOfArray = 1 << 20;
constexpr std::size_t MostRows = 1024;       // so many steps of the server are whole arrays (connectiontext.cpp)
constexpr std::size_t LongestDecimal = 400;  // what loses digits before its point can't be a double anyway
// The longest 64-bit number has 20 characters with its sign, which leaves room for the closing
// zero.
constexpr std::size_t LongestWhole = 32, LongestTimestamp = 64;
constexpr unsigned LastYear = 9999;

// A success with a warning counts, too.
bool succeeded(SQLRETURN result) {
    return SQL_SUCCEEDED(result);
}

// Joins the handle's messages, one to a line, and keeps the state of the first, which ODBC ranks
// highest. It must come before the next call on the same handle, which discards them.
SqlFailure failureOf(SQLSMALLINT kind, SQLHANDLE handle) {
    SqlFailure failure;
    SQLCHAR state[6] = {}, text[1024];
    SQLINTEGER number = 0;
    SQLSMALLINT length = 0;
    for (SQLSMALLINT i = 1; succeeded(SQLGetDiagRec(kind, handle, i, state, &number, text, sizeof text, &length));
         ++i) {
        if (failure.state.empty()) failure.state = reinterpret_cast<const char*>(state);
        if (!failure.text.empty()) failure.text += '\n';
        failure.text += reinterpret_cast<const char*>(text);
    }
    return failure;
}

// What drivers call a database's type.
struct TypeRow {
    SQLSMALLINT sqlType;
    Type type;
};
// Types that aren't here are intervals or Unknown, see typeOf.
constexpr TypeRow Types[] = {
    {SQL_CHAR, Type::Char},
    {SQL_WCHAR, Type::Char},
    {SQL_GUID, Type::Char},
    {SQL_VARCHAR, Type::VarChar},
    {SQL_WVARCHAR, Type::VarChar},
    {SQL_LONGVARCHAR, Type::LongText},
    {SQL_WLONGVARCHAR, Type::LongText},
    {SQL_BIT, Type::SmallInt},
    {SQL_TINYINT, Type::SmallInt},
    {SQL_SMALLINT, Type::SmallInt},
    {SQL_INTEGER, Type::Integer},
    {SQL_BIGINT, Type::BigInt},
    {SQL_DECIMAL, Type::Decimal},
    {SQL_NUMERIC, Type::Decimal},
    {SQL_REAL, Type::Real},
    {SQL_FLOAT, Type::Double},
    {SQL_DOUBLE, Type::Double},
    {SQL_TYPE_DATE, Type::Date},
    {SQL_TYPE_TIME, Type::Time},
    {SQL_TYPE_TIMESTAMP, Type::Timestamp},
    {SQL_BINARY, Type::Binary},
    {SQL_VARBINARY, Type::Binary},
    {SQL_LONGVARBINARY, Type::Binary},
};

Type typeOf(SQLSMALLINT sqlType) {
    const auto row = std::ranges::find(Types, sqlType, &TypeRow::sqlType);
    if (row != std::end(Types)) return row->type;
    // SQL_INTERVAL_YEAR_TO_MONTH has the code 107, in the midst of the range from 103 to 113, so
    // it must be taken out by name.
    const bool ofDays = sqlType >= SQL_INTERVAL_DAY && sqlType <= SQL_INTERVAL_MINUTE_TO_SECOND &&
                        sqlType != SQL_INTERVAL_YEAR_TO_MONTH;
    return ofDays ? Type::Interval : Type::Unknown;
}

// Empty when the driver doesn't say, since the name starts as zeros.
std::string databaseOf(SQLHDBC connection) {
    SQLCHAR name[32] = {};
    SQLGetInfo(connection, SQL_DBMS_NAME, name, sizeof name, nullptr);
    return reinterpret_cast<char*>(name);
}

// SQLite's driver lets every statement load libraries, and statements come in files from strangers, too.
bool loadsCode(SQLHDBC connection, std::string_view statement) {
    // The text is searched first, so the driver is asked only about statements that have the word.
    // One that has it only inside a string is refused as well.
    return toLower(statement).find("load_extension") != std::string::npos && databaseOf(connection) == "SQLite";
}

// Kinds of values that a driver calls texts, known by the name that the database gives them.
Type typeByName(SQLHDBC connection, std::string_view name) {
    constexpr std::string_view Decimals[] = {"dec", "decimal", "money", "number"};  // of SQLite
    if (std::ranges::any_of(Decimals, [name](std::string_view one) { return equalIgnoringCase(one, name); }))
        return Type::Decimal;
    // PostgreSQL's driver may leave the name of an interval's type empty, so the database is asked
    // only then.
    const bool isInterval = name.starts_with("interval") || (name.empty() && databaseOf(connection) == "PostgreSQL");
    return isInterval ? Type::Interval : Type::VarChar;
}

// How a value is fetched. Drivers make something of whatever a column holds when they are asked for a whole number or a
// date: 12 of 12.5, today of "infinity". As texts they come as they are.
struct Fetched {
    SQLSMALLINT as;
    std::size_t size;
};
// The size is that of one value in the array, with the closing zero of a text.
Fetched fetched(Type type, std::size_t longestText) {
    switch (type) {
        case Type::SmallInt:
        case Type::Integer:
        case Type::BigInt:
            return {SQL_C_CHAR, LongestWhole};
        case Type::Real:
        case Type::Double:
            return {SQL_C_DOUBLE, sizeof(SQLDOUBLE)};
        case Type::Date:
        case Type::Timestamp:
        case Type::Interval:
            return {SQL_C_CHAR, LongestTimestamp};
        case Type::Time:
            // A timestamp has a fraction of a second, which ODBC's plain time structure lacks.
            return {SQL_C_TYPE_TIMESTAMP, sizeof(SQL_TIMESTAMP_STRUCT)};
        case Type::Decimal:
            return {SQL_C_CHAR, LongestDecimal};
        default:
            return {SQL_C_CHAR, longestText};
    }
}

template <class T>
T read(const char* bytes) {
    T value;
    // The bytes lie in an array of char, which can't be read through a pointer to another type.
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

// A date is written 2003-12-01, with or without a time behind it; some databases also keep 20031201.
std::int64_t dateNumber(std::string_view text) {
    const char* at = text.data();
    const char* const end = at + text.size();
    unsigned parts[3] = {};
    // "2003-12-01 10:00" gives 2003, 12 and 1: the blank behind the day ends the reading.
    // "20031201" is one number that leaves month and day at 0.
    for (unsigned& part : parts) {
        const auto [stop, failure] = std::from_chars(at, end, part);
        if (failure != std::errc{}) break;
        at = stop != end && *stop == '-' ? stop + 1 : end;
    }
    auto [year, month, day] = parts;
    // 20031201 becomes 2003, 12 and 1. The tuple is complete before anything is assigned, so the
    // three are taken from the same old year. "infinity" gives zeros, which are no date.
    if (month == 0) std::tie(year, month, day) = std::tuple(year / 10000, year / 100 % 100, year % 100);
    const std::chrono::year_month_day date{std::chrono::year(static_cast<int>(year)), std::chrono::month(month),
                                           std::chrono::day(day)};
    // The year is compared as it was read, since std::chrono::year holds at most 32767 and a
    // larger one would come out as another.
    return date.ok() && year <= LastYear ? year * 10000LL + month * 100LL + day : NoDate;
}

// The digits of the clock followed by milliseconds: 14:05:09.25 gives 140509250.
std::int64_t timeNumber(const SQL_TIMESTAMP_STRUCT& time) {
    constexpr unsigned NanosecondsOfMillisecond = 1'000'000;
    return (time.hour * 10000LL + time.minute * 100LL + time.second) * 1000 + time.fraction / NanosecondsOfMillisecond;
}

// "1 day 02:03:04.5", "-1 02:03:04" or "25:00:00". False for months and years, which have no length.
bool readInterval(std::string_view text, std::int64_t& milliseconds) {
    constexpr std::int64_t Day = 86'400'000;
    while (!text.empty()) {
        const std::string_view word = text.substr(0, text.find(' '));
        text.remove_prefix(std::min(word.size() + 1, text.size()));
        // A sign holds for its own word only: "-1 02:03:04" is a day back and two hours forth,
        // -79016000.
        const bool isNegative = word.starts_with('-');
        const char* at = word.data() + (isNegative || word.starts_with('+'));
        const char* const end = word.data() + word.size();
        if (word.find(':') == word.npos) {
            std::int64_t days = 0;
            if (std::from_chars(at, end, days).ptr != end) return false;
            milliseconds += (isNegative ? -days : days) * Day;
            // Skips "day" or "days" with the blank behind it, or up to the end if nothing follows.
            if (text.starts_with("day")) text.remove_prefix(std::min(text.find(' '), text.size() - 1) + 1);
            continue;
        }
        double seconds = 0;
        while (at < end) {
            double part = 0;
            const auto [stop, failure] = std::from_chars(at, end, part);
            if (failure != std::errc{} || (stop != end && *stop != ':')) return false;
            // Each further part makes the earlier ones sixty times larger: 02:03:04 goes 2, 123,
            // 7384. "25:00:00" needs no case of its own.
            seconds = seconds * 60 + part;
            at = stop + 1;
        }
        milliseconds += std::llround((isNegative ? -seconds : seconds) * 1000);
    }
    return true;
}

SQLCHAR* text(const std::string& from) {
    return reinterpret_cast<SQLCHAR*>(const_cast<char*>(from.c_str()));  // ODBC doesn't write there
}

}  // namespace

bool SqlFailure::isRefusedLogin() const {
    // States of class 28 are refused logins. Those of class 08 also stand for servers that can't
    // be reached, so there the message has to speak of a login.
    if (state.starts_with("28")) return true;
    // The PostgreSQL driver calls every failure to connect one of the connection.
    return state.starts_with("08") && (text.find("authentication") != text.npos || text.find("password") != text.npos ||
                                       text.find("role \"") != text.npos);
}

// ---- Connections

struct Connection::State {
    // The connection belongs to the environment, so it's made after it and freed before it.
    SQLHENV environment = SQL_NULL_HENV;
    SQLHDBC connection = SQL_NULL_HDBC;
    bool isConnected = false;
    std::mutex lock;  // of the next one
    // The statement prepared last, which cancel() stops. Its cursor takes it out before freeing
    // it.
    SQLHSTMT statement = SQL_NULL_HSTMT;

    State() {
        SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment);
        // ODBC wants the version before it gives a connection. If that fails, the connection stays
        // null, which open() checks.
        SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
        SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
    }
    State(const State&) = delete;
    ~State() {
        // ODBC doesn't free a connection that is still open, so it's closed first.
        if (isConnected) {
            SQLDisconnect(connection);
        }
        if (connection != SQL_NULL_HDBC) SQLFreeHandle(SQL_HANDLE_DBC, connection);
        if (environment != SQL_NULL_HENV) SQLFreeHandle(SQL_HANDLE_ENV, environment);
    }
};

// Meant for another thread while a statement runs. Executing and fetching don't take the lock, so
// this doesn't wait for them; the lock only keeps the cursor from freeing the handle during the
// call.
void Connection::cancel() const {
    const std::scoped_lock guard(state_->lock);
    if (state_->statement != SQL_NULL_HSTMT) SQLCancel(state_->statement);
}

Connection::Connection(std::shared_ptr<State> state) : state_(std::move(state)) {}
Connection::Connection(Connection&&) noexcept = default;
Connection& Connection::operator=(Connection&&) noexcept = default;
Connection::~Connection() = default;

Result<Connection> Connection::open(const std::string& connectionText, Isolation isolation) {
    auto state = std::make_shared<State>();
    if (state->connection == SQL_NULL_HDBC) return fail(SqlFailure{"HY001", "ODBC can't be started."});
    // Comes before connecting, so a refused text doesn't reach a driver.
    const std::string sound = TRY(soundConnection(connectionText));
    if (!succeeded(SQLDriverConnect(state->connection, nullptr, text(sound), SQL_NTS, nullptr, 0, nullptr,
                                    SQL_DRIVER_NOPROMPT)))
        return fail(failureOf(SQL_HANDLE_DBC, state->connection));
    // Set only now, since a connection that wasn't made must not be closed.
    state->isConnected = true;

    // Indexed by the value of Isolation, so the order must be that of its enumerators.
    constexpr SQLUINTEGER Levels[] = {0, SQL_TXN_READ_UNCOMMITTED, SQL_TXN_READ_COMMITTED, SQL_TXN_REPEATABLE_READ,
                                      SQL_TXN_SERIALIZABLE};
    if (isolation != Isolation::Default)  // a database without the level keeps its own
        SQLSetConnectAttr(state->connection, SQL_ATTR_TXN_ISOLATION,
                          reinterpret_cast<SQLPOINTER>(std::uintptr_t{Levels[static_cast<unsigned>(isolation)]}), 0);
    return Connection(std::move(state));
}

// ---- Cursors

struct Cursor::State {
    // One column's array: the value of row n starts at n * size, and its length or null mark is
    // lengths[n].
    struct Bound {
        std::size_t size = 0;  // of a value
        std::vector<char> values;
        std::vector<SQLLEN> lengths;
    };
    // Keeps the connection open while the cursor lives, even when the Connection object is gone.
    std::shared_ptr<Connection::State> connection;
    SQLHSTMT statement = SQL_NULL_HSTMT;
    // The driver reads these where they lie when the statement is executed, so they must not
    // change once they are bound.
    std::vector<std::string> parameters;
    std::vector<Column> columns;
    std::vector<Bound> bound;
    std::vector<SQLUSMALLINT> statuses;
    std::size_t longestText = 0;
    // The driver writes here at each fetch. The state lies on the heap, so the address stays right
    // when its Cursor is moved.
    SQLULEN fetchedRows = 0;
    bool countsRows = true;  // else each fetch is one row
    bool hasRun = false, hasEnded = false;

    ~State() {
        if (statement == SQL_NULL_HSTMT) return;
        const std::scoped_lock guard(connection->lock);
        // A later prepare may have noted its own statement, which must stay. Taking out and
        // freeing happen under one lock, so cancel() can't meet a freed handle.
        if (connection->statement == statement) connection->statement = SQL_NULL_HSTMT;
        SQLFreeHandle(SQL_HANDLE_STMT, statement);
    }
    SqlFailure failure() const { return failureOf(SQL_HANDLE_STMT, statement); }

    bool bindParameters();
    bool skipToColumns(SQLSMALLINT& count);
    bool describe(SQLSMALLINT count);
    bool bind();
    bool run();
};

bool Cursor::State::bindParameters() {
    for (std::size_t i = 0; i < parameters.size(); ++i) {
        const std::string& value = parameters[i];
        // Without a length pointer, ODBC reads the value up to its closing zero. So a parameter
        // can't be null, and it ends at the first zero byte. An empty text is given the size 1, as
        // drivers may refuse 0.
        if (!succeeded(SQLBindParameter(statement, static_cast<SQLUSMALLINT>(i + 1), SQL_PARAM_INPUT, SQL_C_CHAR,
                                        SQL_VARCHAR, std::max<std::size_t>(value.size(), 1), 0, text(value),
                                        static_cast<SQLLEN>(value.size() + 1), nullptr)))
            return false;
    }
    return true;
}

// A statement may count changed rows before it gives some. `count` is 0 when none follow.
bool Cursor::State::skipToColumns(SQLSMALLINT& count) {
    // For an insert followed by a select, the first turn finds no columns, SQLMoreResults moves
    // on, and the second turn finds those of the select.
    while (succeeded(SQLNumResultCols(statement, &count))) {
        if (count > 0) return true;
        const SQLRETURN more = SQLMoreResults(statement);
        if (more == SQL_NO_DATA) return true;  // some drivers answer no more questions then
        if (!succeeded(more)) return false;
    }
    return false;
}

bool Cursor::State::describe(SQLSMALLINT count) {
    // prepare and run may both describe the same statement, so the second time starts afresh.
    columns.clear();
    for (SQLSMALLINT i = 1; i <= count; ++i) {
        SQLCHAR name[256] = {};
        SQLSMALLINT length = 0, type = 0, scale = 0, nullable = 0;
        SQLULEN size = 0;
        if (!succeeded(SQLDescribeCol(statement, static_cast<SQLUSMALLINT>(i), name, sizeof name, &length, &type, &size,
                                      &scale, &nullable)))
            return false;
        Type known = typeOf(type);
        SQLCHAR typeName[64] = {};
        // Asks for the database's own name only where the driver says text, which may hide a
        // decimal or an interval.
        if (known == Type::VarChar &&
            succeeded(SQLColAttribute(statement, static_cast<SQLUSMALLINT>(i), SQL_DESC_TYPE_NAME, typeName,
                                      sizeof typeName, &length, nullptr)))
            known = typeByName(connection->connection, reinterpret_cast<const char*>(typeName));
        // Where the driver doesn't know whether nulls can occur, the column counts as one that has
        // them.
        columns.push_back({reinterpret_cast<const char*>(name), known, size, scale, nullable != SQL_NO_NULLS});
    }
    return true;
}

bool Cursor::State::bind() {
    // Starts at 1, so a statement without columns doesn't divide by zero.
    std::size_t bytes = 1;
    for (const Column& column : columns) bytes += fetched(column.type, longestText).size;
    // Two texts of 4000 bytes give 1048576 / 8001 = 131, rounded down to 128. Powers of two up to
    // 1024 divide the 4096 rows that connectiontext.cpp asks of PostgreSQL. A row beyond the whole
    // size makes it 1.
    SQLULEN rows = std::bit_floor(std::clamp<std::size_t>(BytesOfArray / bytes, 1, MostRows));
    const auto takesRows = [this](SQLULEN count) {
        return succeeded(SQLSetStmtAttr(statement, SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<SQLPOINTER>(count), 0));
    };
    countsRows = succeeded(SQLSetStmtAttr(statement, SQL_ATTR_ROWS_FETCHED_PTR, &fetchedRows, 0));
    // Without a count of rows, it couldn't be told how much of an array is filled, so rows then
    // come one by one.
    if (!countsRows || !takesRows(rows)) takesRows(rows = 1);
    // Sized before its address is given away, since growing later would move it.
    statuses.resize(rows);
    SQLSetStmtAttr(statement, SQL_ATTR_ROW_STATUS_PTR, statuses.data(), 0);

    for (const Column& column : columns) {
        const auto [as, size] = fetched(column.type, longestText);
        // When the outer vector grows, the columns are moved but their arrays stay in place, so
        // addresses bound earlier remain right.
        Bound& place = bound.emplace_back(Bound{size, std::vector<char>(size * rows), std::vector<SQLLEN>(rows)});
        if (!succeeded(SQLBindCol(statement, static_cast<SQLUSMALLINT>(bound.size()), as, place.values.data(),
                                  static_cast<SQLLEN>(size), place.lengths.data())))
            return false;
    }
    return true;
}

bool Cursor::State::run() {
    // Later calls do nothing, so prepare, run and fetch can each call this. After a failure the
    // statement isn't executed a second time either.
    if (std::exchange(hasRun, true)) return true;
    const PlainNumbers plain;
    const SQLRETURN result = SQLExecute(statement);
    SQLSMALLINT count = 0;
    return (succeeded(result) || result == SQL_NO_DATA) &&  // a statement that changed no row
           skipToColumns(count) && describe(count) && bind();
}

// A statement whose columns are known beforehand is only described here and runs at the first
// fetch. One without columns, such as an insert, is executed at once.
Result<Cursor> Connection::prepare(const std::string& statement, std::vector<std::string> parameters,
                                   std::size_t longestText) {
    if (loadsCode(state_->connection, statement))
        return fail(SqlFailure{"42000", "The statement calls load_extension, which runs foreign code."});
    auto state = std::make_unique<Cursor::State>();
    state->connection = state_;
    state->longestText = longestText;
    // There is no statement to ask for the reason yet, so the connection is asked.
    if (!succeeded(SQLAllocHandle(SQL_HANDLE_STMT, state_->connection, &state->statement)))
        return fail(failureOf(SQL_HANDLE_DBC, state_->connection));
    {
        const std::scoped_lock guard(state_->lock);
        // Noted before SQLPrepare, so cancel() reaches that call, too.
        state_->statement = state->statement;
    }
    // Moved to their final place before they are bound, because the driver keeps their addresses.
    state->parameters = std::move(parameters);
    SQLSMALLINT wanted = 0, columns = 0;
    if (!succeeded(SQLPrepare(state->statement, text(statement), SQL_NTS))) return fail(state->failure());
    // A driver that can't count parameters is let through; the statement then fails later if they
    // don't fit.
    if (succeeded(SQLNumParams(state->statement, &wanted)) &&
        static_cast<std::size_t>(wanted) != state->parameters.size())
        return fail(SqlFailure{std::string(WrongParameters), "The statement has other parameters than it is given."});
    if (!state->bindParameters()) return fail(state->failure());
    if (!succeeded(SQLNumResultCols(state->statement, &columns))) return fail(state->failure());
    if (!(columns > 0 ? state->describe(columns) : state->run())) return fail(state->failure());
    return Cursor(std::move(state));
}

Result<Cursor> Connection::run(const std::string& statement, std::vector<std::string> parameters,
                               std::size_t longestText) {
    Cursor cursor = TRY(prepare(statement, std::move(parameters), longestText));
    // Does nothing more when prepare has executed the statement already.
    if (!cursor.state_->run()) return fail(cursor.state_->failure());
    return cursor;
}

Cursor::Cursor(std::unique_ptr<State> state) : state_(std::move(state)) {}
Cursor::Cursor(Cursor&&) noexcept = default;
Cursor& Cursor::operator=(Cursor&&) noexcept = default;
Cursor::~Cursor() = default;

const std::vector<Column>& Cursor::columns() const {
    // A reference to the cursor's own list, which run() fills anew when it executes the statement.
    return state_->columns;
}

// Gives the number of rows now in the arrays, and 0 at the end or for a statement without columns.
// The rows of the fetch before are overwritten.
Result<std::size_t> Cursor::fetch() {
    if (!state_->run()) return fail(state_->failure());
    // Once the end is reached, the driver isn't asked again.
    if (state_->columns.empty() || state_->hasEnded) return 0;
    const PlainNumbers plain;
    const SQLRETURN result = SQLFetch(state_->statement);
    state_->hasEnded = result == SQL_NO_DATA;
    if (state_->hasEnded) return 0;
    if (!succeeded(result)) return fail(state_->failure());
    const std::size_t rows = state_->countsRows ? state_->fetchedRows : 1;
    // A row that can't be read isn't passed over.
    if (std::ranges::count(state_->statuses.begin(), state_->statuses.begin() + rows, SQL_ROW_ERROR) > 0)
        return fail(state_->failure());
    return rows;
}

// The row must be below what the last fetch gave, and the column below the number of columns;
// neither is checked. A text points into the arrays, so it's good only until the next fetch.
Value Cursor::value(std::size_t row, std::size_t column) const {
    const State::Bound& bound = state_->bound[column];
    const SQLLEN length = bound.lengths[row];
    const char* const bytes = bound.values.data() + row * bound.size;
    if (length == SQL_NULL_DATA) return {};
    // Without a length, or with that of the whole text, it was cut and ends in a zero.
    const bool whole = length >= 0 && static_cast<std::size_t>(length) < bound.size;
    // With a size of 8, a text of 20 characters arrives as 7 and a zero, with the length 20. That
    // isn't below 8, so the zero is searched for and 7 characters are given.
    const auto text = [&] {
        return std::string_view(bytes, whole ? static_cast<std::size_t>(length) : ::strnlen(bytes, bound.size - 1));
    };
    switch (state_->columns[column].type) {
        case Type::SmallInt:
        case Type::Integer:
        case Type::BigInt: {
            Value value{.isNull = text().empty(), .text = text()};
            const auto [end, failure] = std::from_chars(value.text.begin(), value.text.end(), value.integer);
            // "12" gives the number and no text. "12.5" keeps its text, which tells the caller
            // that the integer isn't the whole value.
            if (failure == std::errc{} && end == value.text.end()) value.text = {};
            return value;
        }
        case Type::Real:
        case Type::Double:
            return {.isNull = false, .real = read<SQLDOUBLE>(bytes)};
        case Type::Date:
        case Type::Timestamp:
            // A date that can't be read isn't null but has the number NoDate.
            return {.isNull = text().empty(), .integer = dateNumber(text())};
        case Type::Time:
            return {.isNull = false, .integer = timeNumber(read<SQL_TIMESTAMP_STRUCT>(bytes))};
        case Type::Interval: {
            Value value{.isNull = text().empty(), .text = text()};
            // As with whole numbers, a text that is left, such as "1 mon", says that the number
            // doesn't hold.
            if (readInterval(value.text, value.integer)) value.text = {};
            return value;
        }
        default:
            // An empty text is a value here, not a null as it is for numbers and dates.
            return {.isNull = false, .text = text()};
    }
}

}  // namespace platform::sql
