#include "builder/engine/sources/read/sqlreader.h"

#include <algorithm>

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
    if (rest[0] == '\'' || rest[0] == '"' || rest[0] == '`') return behind(rest.substr(0, 1), 1);
    return at;
}

}  // namespace

BoundStatement bindUser(std::string_view sql, const std::string& userName, const std::string& userClasses) {
    const std::pair<std::string_view, const std::string&> Names[] = {{":user_name", userName},
                                                                     {":user_classes", userClasses}};
    BoundStatement bound;
    for (std::size_t at = 0; at < sql.size();) {
        std::size_t end = skipQuoted(sql, at);
        const auto name = std::ranges::find_if(Names, [&](const auto& row) {
            const std::size_t behind = at + row.first.size();
            return end == at && sql.substr(at).starts_with(row.first) &&
                   (behind == sql.size() || !isNameByte(sql[behind])) && (at == 0 || sql[at - 1] != ':');
        });
        if (name != std::end(Names)) {
            bound.text += '?';
            bound.parameters.push_back(name->second);
            at += name->first.size();
            continue;
        }
        end = std::max(end, at + 1);
        bound.text += sql.substr(at, end - at);
        at = end;
    }
    return bound;
}

Outcome SqlReader::failed(Outcome outcome, const sql::SqlFailure& failure) {
    if (tell_ && !failure.text.empty()) tell_(failure.text);
    close();
    return outcome;
}

Outcome SqlReader::cannotRead(const SourceSpec& spec, const sql::SqlFailure& failure) {
    const std::string name = spec.connections.empty() ? std::string() : spec.connections.front().name;
    const MessageId message = spec.path.empty() ? MessageId::CannotReadDatabase : MessageId::CannotReadDatabaseOfFile;
    return failed({message, name, spec.path}, failure);
}

Outcome SqlReader::open(const SourceSpec& spec) {
    close();
    tell_ = spec.tell;
    decoder_ = TextDecoder(spec.characters);
    if (spec.connections.empty())
        return cannotRead(spec, {{},
                                 "Data source '" + spec.name +
                                     "' has neither a sign-on nor a definition file that names its database."});
    if (spec.connections.size() > 1)
        return cannotRead(
            spec, {{}, "A data source can read one database, not " + std::to_string(spec.connections.size()) + "."});
    auto connection = sql::Connection::open(spec.connections.front().text, isolation(spec.isolationLevel));
    if (!connection)
        return connection.error().isRefusedLogin() ? failed(MessageId::LoginInvalid, connection.error())
                                                   : cannotRead(spec, connection.error());
    connection_ = std::move(*connection);

    BoundStatement statement = bindUser(spec.sql, spec.userName, spec.userClasses);
    auto cursor = connection_->run(statement.text, std::move(statement.parameters), LongestText + LongestCharacter);
    if (!cursor)
        return cursor.error().state == sql::Connection::WrongParameters
                   ? failed({MessageId::ProcedureParametersNotSupported, spec.connections.front().name, spec.path},
                            cursor.error())
                   : cannotRead(spec, cursor.error());
    if (cursor->columns().empty())
        return failed({MessageId::DatabaseHasNoColumns, spec.connections.front().name, spec.path}, {});
    if (std::ranges::find(cursor->columns(), sql::Type::Binary, &sql::Column::type) != cursor->columns().end())
        return failed({MessageId::QueryDefinitionHasBlobs, spec.path}, {});
    cursor_ = std::move(*cursor);
    return MessageId::None;
}

Outcome SqlReader::describe(std::vector<FieldDescription>& fields) {
    for (const sql::Column& column : cursor_->columns()) {
        const TypeRow& type = rowOf(column.type);
        FieldDescription& field = fields.emplace_back();
        field.name = column.name;
        field.offset = static_cast<std::uint32_t>(fields.size() - 1);
        field.width = static_cast<std::uint32_t>(std::min<std::size_t>(column.size, LongestText));
        field.storage = type.storage;
        field.dataClass = type.dataClass;
        field.inputScale = std::max(-column.scale, 0);
        field.scale = type.code == SqlType::Decimal ? static_cast<unsigned>(std::max(column.scale, 0)) : 0;
        field.sqlType = type.code;
        field.nullable = column.nullable;
    }
    return MessageId::None;
}

Field SqlReader::field(RowBlock& block, std::size_t row, std::size_t column, std::size_t longestText) const {
    const sql::Value value = cursor_->value(row, column);
    if (value.isNull) return {};
    const FieldKind kind = fieldKind(rowOf(cursor_->columns()[column].type).code);
    switch (kind) {
        case FieldKind::Text: {
            // Half a character at the end would make it a text of another code page.
            std::string_view text = decoder_.decode(platform::cutAtCharacter(value.text, longestText), buffer_);
            text = platform::cutAtCharacter(text, longestText);
            return Field::of(text.data() == value.text.data() ? text : block.keep(text));
        }
        case FieldKind::Decimal:
            return Field::of(value.text, kind);
        case FieldKind::Real:
            return Field::ofReal(value.real);
        default:
            return value.text.empty() ? Field::ofInteger(value.integer, kind)
                                      : Field::of(value.text, FieldKind::Decimal);
    }
}

Outcome SqlReader::next(RowBlock& block, RowLimits limits) {
    block.clear();
    if (!cursor_) return MessageId::None;
    const auto rows = cursor_->fetch();
    if (!rows) return failed(MessageId::DatabaseReadFailed, rows.error());
    const std::size_t count = cursor_->columns().size();
    for (std::size_t row = 0; row < *rows; ++row) {
        Field* const fields = block.room(count);
        for (std::size_t column = 0; column < count; ++column)
            fields[column] = field(block, row, column, limits.text - 1);
        block.endRow(count);
    }
    return MessageId::None;
}

Outcome SqlReader::close() {
    cursor_.reset();
    connection_.reset();
    return MessageId::None;
}

}  // namespace engine
