/*
 * Reads the rows of one statement, with each step that talks to the database on a detached thread
 * of its own. begin() starts a step and keeps its future in step_; wait() lets the caller's
 * callback watch it and gives the step up when the callback says no. open() connects, prepares and
 * checks the columns, so it must succeed before describe(). next() takes the rows of a finished
 * fetch and may start another one ahead. Both threads share the Conversation through a shared
 * pointer, and the caller touches its rows and columns only when no step runs.
 */
#include "builder/engine/sources/read/sqlreader.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <thread>

#include "builder/engine/sources/read/textdecoder.h"
#include "platform/text/text.h"

namespace engine {
namespace {

namespace sql = platform::sql;

struct TypeRow {
    sql::Type type;
    SqlType code;
    ColumnStorage storage;
    DataClass dataClass;
};
// The row of Unknown must stay last, because rowOf() falls back to the last row for types that the
// table doesn't list. So a type without a row is described as DataClass::Ignore.
constexpr TypeRow Types[] = {
    {sql::Type::Char, SqlType::Char, ColumnStorage::Text, DataClass::Description},
    {sql::Type::VarChar, SqlType::VarChar, ColumnStorage::Text, DataClass::Description},
    {sql::Type::LongText, SqlType::LongText, ColumnStorage::Text, DataClass::Description},
    {sql::Type::SmallInt, SqlType::SmallInt, ColumnStorage::Int16, DataClass::Quantity},
    {sql::Type::Integer, SqlType::Integer, ColumnStorage::Int32, DataClass::Quantity},
    {sql::Type::BigInt, SqlType::BigInt, ColumnStorage::Float64, DataClass::Quantity},
    {sql::Type::Decimal, SqlType::Decimal, ColumnStorage::Float64, DataClass::Quantity},
    {sql::Type::Real, SqlType::Real, ColumnStorage::Float64, DataClass::Quantity},
    {sql::Type::Double, SqlType::Float, ColumnStorage::Float64, DataClass::Quantity},
    {sql::Type::Date, SqlType::Date, ColumnStorage::Int32, DataClass::Date},
    {sql::Type::Time, SqlType::Time, ColumnStorage::Int32, DataClass::Quantity},
    {sql::Type::Timestamp, SqlType::Timestamp, ColumnStorage::Int32, DataClass::Date},
    {sql::Type::Interval, SqlType::Interval, ColumnStorage::Int32, DataClass::Quantity},
    {sql::Type::Unknown, SqlType::None, ColumnStorage::Default, DataClass::Ignore},
};
const TypeRow& rowOf(sql::Type type) {
    const auto row = std::ranges::find(Types, type, &TypeRow::type);
    return row != std::end(Types) ? *row : Types[std::size(Types) - 1];
}

// Levels from 0 to 5 are places in the table, and both 2 and 3 mean ReadCommitted. Anything below
// 1 gives Default and 9 gives Serializable. The sign is tested before the cast, since -1 as a
// size_t would be huge and end up as Serializable.
sql::Isolation isolation(int level) {
    constexpr sql::Isolation Levels[] = {sql::Isolation::Default,        sql::Isolation::ReadUncommitted,
                                         sql::Isolation::ReadCommitted,  sql::Isolation::ReadCommitted,
                                         sql::Isolation::RepeatableRead, sql::Isolation::Serializable};
    return Levels[std::clamp<std::size_t>(level > 0 ? static_cast<std::size_t>(level) : 0, 0, std::size(Levels) - 1)];
}

bool isNameByte(char byte) {
    return std::isalnum(static_cast<unsigned char>(byte)) || byte == '_';
}

// Where a text, a name in quotes or a comment that begins at `at` ends; `at` when none begins there.
std::size_t skipQuoted(std::string_view sql, std::size_t at) {
    const auto behind = [sql, at](std::string_view end, std::size_t opening) {
        const std::size_t found = sql.find(end, at + opening);
        return found == sql.npos ? sql.size() : found + end.size();
    };
    const std::string_view rest = sql.substr(at);
    if (rest.starts_with("--")) return behind("\n", 2);
    if (rest.starts_with("/*")) return behind("*/", 2);
    // Needs `at` to lie within the statement, which the loop in bindUser() ensures.
    if (rest[0] == '\'' || rest[0] == '"' || rest[0] == '`') return behind(rest.substr(0, 1), 1);
    return at;
}

// The SQLSTATE for a cancelled operation. wait() uses it for its own failure too, so failed()
// needs only one test for both.
constexpr std::string_view Cancelled = "HY008";

}  // namespace

// Copies the statement and puts a question mark for each name. "a = :user_name AND b =
// ':user_name'" becomes "a = ? AND b = ':user_name'" with one parameter. A name that occurs twice
// adds its value twice, so parameters and question marks stay in the same order.
BoundStatement bindUser(std::string_view sql, const std::string& userName, const std::string& userClasses) {
    const std::pair<std::string_view, const std::string&> Names[] = {{":user_name", userName},
                                                                     {":user_classes", userClasses}};
    BoundStatement bound;
    for (std::size_t at = 0; at < sql.size();) {
        std::size_t end = skipQuoted(sql, at);
        const auto name = std::ranges::find_if(Names, [&](const auto& row) {
            const std::size_t behind = at + row.first.size();
            // The byte behind must not go on with the name, so ":user_names" stays as it is. A
            // colon in front means a cast such as "x::user_name", which is no parameter either.
            return end == at && sql.substr(at).starts_with(row.first) &&
                   (behind == sql.size() || !isNameByte(sql[behind])) && (at == 0 || sql[at - 1] != ':');
        });
        if (name != std::end(Names)) {
            bound.text += '?';
            bound.parameters.push_back(name->second);
            at += name->first.size();
            continue;
        }
        // Outside quotes and comments `end` equals `at`, so one byte is copied; without this the
        // loop would stand still.
        end = std::max(end, at + 1);
        bound.text += sql.substr(at, end - at);
        at = end;
    }
    return bound;
}

// ---- The other thread

class SqlReader::Conversation {
  public:
    explicit Conversation(CharacterType characters) : decoder_(characters) {}

    Step connect(const std::string& text, sql::Isolation isolation) {
        connection_ = TRY(sql::Connection::open(text, isolation));
        // Set after connection_ has its value, since cancel() on the caller's thread uses the
        // connection as soon as it sees this flag.
        isConnected_ = true;
        return {};
    }
    Step prepare(const BoundStatement& statement) {
        cursor_ = TRY(connection_->prepare(statement.text, statement.parameters, LongestText + LongestCharacter));
        return {};
    }
    Step fetch(RowLimits limits);
    // Called by the caller's thread while a step may be running. Before the connection stands it
    // does nothing, which is one reason why giveUp() tries repeatedly.
    void cancel() const {
        if (isConnected_) connection_->cancel();
    }

    // Needs a cursor, so a prepare() that succeeded.
    const std::vector<sql::Column>& columns() const { return cursor_->columns(); }
    // Belongs to the step while one runs; next() takes them after wait() has succeeded.
    RowBlock rows;  // the last ones that were fetched

  private:
    Field field(std::size_t row, std::size_t column, std::size_t longestText);

    // Declared before the cursor, so that it is destroyed after it.
    std::optional<sql::Connection> connection_;
    std::optional<sql::Cursor> cursor_;
    std::atomic<bool> isConnected_ = false;
    TextDecoder decoder_;
    std::string buffer_;
};

// The column's type chooses the kind of field, and a null gives an empty Field whatever the type
// is.
Field SqlReader::Conversation::field(std::size_t row, std::size_t column, std::size_t longestText) {
    const sql::Value value = cursor_->value(row, column);
    if (value.isNull) return {};
    const FieldKind kind = fieldKind(rowOf(cursor_->columns()[column].type).code);
    switch (kind) {
        // Cut twice, because decoding can lengthen a text: 3999 bytes of ü in a Windows code page
        // are 7998 bytes in UTF-8. The first cut spares work, the second keeps the limit.
        case FieldKind::Text: {
            // Half a character at the end would make it a text of another code page.
            const std::string_view text = decoder_.decode(platform::cutAtCharacter(value.text, longestText), buffer_);
            return Field::of(rows.keep(platform::cutAtCharacter(text, longestText)));
        }
        case FieldKind::Decimal:
            return Field::of(rows.keep(value.text), kind);
        case FieldKind::Real:
            return Field::ofReal(value.real);
        default:
            // A whole number that the driver gave as text is kept as a decimal; only without text
            // does value.integer count.
            return value.text.empty() ? Field::ofInteger(value.integer, kind)
                                      : Field::of(rows.keep(value.text), FieldKind::Decimal);
    }
}

// Without allAtHand one batch of the cursor is enough. Otherwise batches are added until there are
// limits.rows rows, 16 MiB of fields or no more rows. The limits are tested between batches, so
// the last batch may go beyond them.
SqlReader::Step SqlReader::Conversation::fetch(RowLimits limits) {
    constexpr std::size_t MostText = 16 << 20;
    rows.clear();
    const std::size_t count = columns().size();
    for (std::size_t text = 0; text < MostText;) {
        const std::size_t fetched = TRY(cursor_->fetch());
        for (std::size_t row = 0; row < fetched; ++row) {
            Field* const fields = rows.room(count);
            for (std::size_t column = 0; column < count; ++column) {
                // limits.text must be at least 1, or the subtraction wraps around.
                fields[column] = field(row, column, limits.text - 1);
                text += fields[column].length;
            }
            rows.endRow(count);
        }
        if (fetched == 0 || !limits.allAtHand || rows.rows() >= limits.rows) break;
    }
    return {};
}

// ---- The caller's

void SqlReader::begin(std::function<Step(Conversation&)> step) {
    // The task holds its own pointer to the conversation, so a step that was given up can finish
    // after the reader is gone. The future has to be taken before the task moves into the thread.
    // Unlike one of std::async, it doesn't block when it is dropped.
    std::packaged_task<Step()> task([talk = talk_, step = std::move(step)] { return step(*talk); });
    step_ = task.get_future();
    std::thread(std::move(task)).detach();
}

SqlReader::Step SqlReader::wait() {
    static constexpr std::chrono::milliseconds Moment{50};
    // The callback gets a question that takes up to 50 ms to answer. get() also makes step_
    // invalid, and that is how next() and close() know that nothing is under way.
    if (wait_([this] { return step_.wait_for(Moment) == std::future_status::ready; })) return step_.get();
    giveUp();
    // Without a text, so failed() has nothing to tell.
    return platform::fail(sql::SqlFailure{std::string(Cancelled), {}});
}

// A statement that begins just now is cancelled with the next attempt. What doesn't end at all, such as a connection to
// a machine that isn't there, goes on without anybody, and cleans up behind itself.
void SqlReader::giveUp() {
    constexpr std::chrono::milliseconds BetweenAttempts{50};
    constexpr int MostAttempts = 40;
    // The first look doesn't wait and the other 39 wait up to 50 ms each, so this takes about two
    // seconds at most.
    for (int i = 0; i < MostAttempts && step_.wait_for(BetweenAttempts * (i > 0)) != std::future_status::ready; ++i)
        talk_->cancel();
    // From here on the thread alone holds the conversation, and its end destroys it.
    step_ = {};
    talk_.reset();
}

// A cancelled step is reported as Cancelled, whatever outcome the caller passed. The failure must
// not live in talk_, since close() drops that before the state is read.
Outcome SqlReader::failed(Outcome outcome, const sql::SqlFailure& failure) {
    if (tell_ && !failure.text.empty()) tell_(failure.text);
    close();
    return failure.state == Cancelled ? MessageId::Cancelled : outcome;
}

Outcome SqlReader::cannotRead(const SourceSpec& spec, const sql::SqlFailure& failure) {
    const std::string name = spec.connections.empty() ? std::string() : spec.connections.front().name;
    const MessageId message = spec.path.empty() ? MessageId::CannotReadDatabase : MessageId::CannotReadDatabaseOfFile;
    return failed({message, name, spec.path}, failure);
}

Outcome SqlReader::open(const SourceSpec& spec) {
    close();
    tell_ = spec.tell;
    wait_ = spec.wait;
    if (spec.connections.empty())
        return cannotRead(spec, {{},
                                 "Data source '" + spec.name +
                                     "' has neither a sign-on nor a definition file that names its database."});
    if (spec.connections.size() > 1)
        return cannotRead(
            spec, {{}, "A data source can read one database, not " + std::to_string(spec.connections.size()) + "."});
    const SourceSpec::Connection& database = spec.connections.front();
    talk_ = std::make_shared<Conversation>(spec.characters);
    // The step gets copies, because it may outlive `spec` when it is given up. The same goes for
    // the bound statement below.
    begin([text = database.text, level = isolation(spec.isolationLevel)](Conversation& talk) {
        return talk.connect(text, level);
    });
    if (const Step connected = wait(); !connected)
        return connected.error().isRefusedLogin() ? failed(MessageId::LoginInvalid, connected.error())
                                                  : cannotRead(spec, connected.error());

    begin([statement = bindUser(spec.sql, spec.userName, spec.userClasses)](Conversation& talk) {
        return talk.prepare(statement);
    });
    if (const Step prepared = wait(); !prepared)
        return prepared.error().state == sql::Connection::WrongParameters
                   ? failed({MessageId::ProcedureParametersNotSupported, database.name, spec.path}, prepared.error())
                   : cannotRead(spec, prepared.error());
    if (talk_->columns().empty()) return failed({MessageId::DatabaseHasNoColumns, database.name, spec.path}, {});
    // Types has no row for Binary, so such columns are refused here before describe() could see
    // them.
    if (std::ranges::find(talk_->columns(), sql::Type::Binary, &sql::Column::type) != talk_->columns().end())
        return failed({MessageId::QueryDefinitionHasBlobs, spec.path}, {});
    return MessageId::None;
}

Outcome SqlReader::describe(std::vector<FieldDescription>& fields) {
    for (const sql::Column& column : talk_->columns()) {
        const TypeRow& type = rowOf(column.type);
        FieldDescription& field = fields.emplace_back();
        field.name = column.name;
        // The column's place in the row, provided that `fields` came in empty.
        field.offset = static_cast<std::uint32_t>(fields.size() - 1);
        field.width = static_cast<std::uint32_t>(std::min<std::size_t>(column.size, LongestText));
        field.storage = type.storage;
        field.dataClass = type.dataClass;
        // A scale below zero goes to inputScale: -2 gives inputScale 2 and scale 0. A decimal with
        // scale 2 gives 0 and 2.
        field.inputScale = std::max(-column.scale, 0);
        field.scale = type.code == SqlType::Decimal ? static_cast<unsigned>(std::max(column.scale, 0)) : 0;
        field.sqlType = type.code;
        field.nullable = column.nullable;
    }
    return MessageId::None;
}

// An empty block means the end, and so does a reader that is closed or has failed.
Outcome SqlReader::next(RowBlock& block, RowLimits limits) {
    block.clear();
    if (!talk_) return MessageId::None;
    const auto fetch = [limits](Conversation& talk) { return talk.fetch(limits); };
    // A fetch that the last call started is used as it is, with the limits of that call.
    if (!step_.valid()) begin(fetch);
    if (const Step fetched = wait(); !fetched) return failed(MessageId::DatabaseReadFailed, fetched.error());
    // Must come before the next begin(), because fetch() clears and fills the same rows on its
    // thread.
    std::swap(block, talk_->rows);
    if (limits.allAtHand && block.rows() > 0) begin(fetch);
    return MessageId::None;
}

// May be called again at any time. With a step under way it first tries to cancel it, which can
// take as long as giveUp() does.
Outcome SqlReader::close() {
    if (step_.valid()) giveUp();
    talk_.reset();
    return MessageId::None;
}

}  // namespace engine
