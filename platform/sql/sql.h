// Reading databases through ODBC: connect, run a statement, take its rows some hundred at a time.
//
//     auto connection = platform::sql::Connection::open("Driver=SQLite3;Database=sales.db");
//     auto cursor = connection->run("select name, price from product where maker = ?", {"Nuts & Co"});
//     for (auto rows = cursor->fetch(); rows && *rows > 0; rows = cursor->fetch())
//         for (std::size_t row = 0; row < *rows; ++row) use(cursor->value(row, 0).text);
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/result.h"

namespace platform::sql {

struct SqlFailure {
    std::string state;  // SQLSTATE of the first message
    std::string text;   // of all messages
    // Whether the database refused user or password; not all drivers have the state for it.
    bool isRefusedLogin() const;
};
template <class T>
using Result = platform::Result<T, SqlFailure>;

enum class Type : std::uint8_t {
    Unknown,
    Char,
    VarChar,
    LongText,
    SmallInt,
    Integer,
    BigInt,
    Decimal,
    Real,
    Double,
    Date,
    Time,
    Timestamp,
    Interval,
    Binary,
};

struct Column {
    std::string name;
    Type type = Type::Unknown;
    std::size_t size = 0;  // characters, digits or bytes, as the database tells it
    int scale = 0;
    bool nullable = true;
};

inline constexpr std::int64_t NoDate = 99999999;

struct Value {
    bool isNull = true;
    // Of texts (cut at the longest one that was asked for) and of Decimal, with "."; and what a column of whole numbers
    // or intervals has that is none.
    std::string_view text{};
    // Of whole numbers; YYYYMMDD of dates and timestamps, NoDate for what is none; HHMMSSmmm of times; milliseconds of
    // intervals.
    std::int64_t integer = 0;
    double real = 0;
};

enum class Isolation : std::uint8_t { Default, ReadUncommitted, ReadCommitted, RepeatableRead, Serializable };

// The rows of a statement. The values of a row are good until the next fetch.
class Cursor {
  public:
    Cursor(Cursor&&) noexcept;
    Cursor& operator=(Cursor&&) noexcept;
    ~Cursor();

    const std::vector<Column>& columns() const;
    Result<std::size_t> fetch();  // the number of rows; 0 at the end
    Value value(std::size_t row, std::size_t column) const;

  private:
    friend class Connection;
    struct State;
    explicit Cursor(std::unique_ptr<State> state);
    std::unique_ptr<State> state_;
};

class Connection {
  public:
    static Result<Connection> open(const std::string& connectionText, Isolation isolation = Isolation::Default);
    Connection(Connection&&) noexcept;
    Connection& operator=(Connection&&) noexcept;
    ~Connection();

    // The rows of the first result that has columns; without one the cursor has none. `parameters` take the places of
    // the statement's question marks; without one for each the state is WrongParameters.
    static constexpr std::string_view WrongParameters = "07001";
    Result<Cursor> run(const std::string& statement, std::vector<std::string> parameters = {},
                       std::size_t longestText = 4000);
    // The same, but a statement that has columns runs only when its rows are fetched.
    Result<Cursor> prepare(const std::string& statement, std::vector<std::string> parameters = {},
                           std::size_t longestText = 4000);
    // Asks the database to end what its last statement does. The one function that any thread may call at any time.
    void cancel() const;

  private:
    friend class Cursor;
    struct State;
    explicit Connection(std::shared_ptr<State> state);
    std::shared_ptr<State> state_;  // cursors keep it, too
};

// The kinds of databases that this machine can open: its installed ODBC drivers.
std::vector<std::string> drivers();

// A value as a connection text takes it, whatever characters it has.
enum class Quoted : bool { Value, Password };
std::string quoted(std::string_view value, Quoted what = Quoted::Password);

}  // namespace platform::sql
