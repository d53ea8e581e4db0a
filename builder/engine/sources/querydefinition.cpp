/*
 * Turns the text of a query definition into a QueryDefinition, finds connection texts for its
 * databases, and offers plain functions to fill and read such a structure. Loading runs from path
 * to file bytes to decoded text to a one-pass parser, whose handlers write straight into the
 * caller's definition. Columns and databases go through the same register functions that outside
 * callers use, so both get the same checks. Nothing here empties a definition before parsing:
 * entries are appended, and what was read before an error stays in it.
 */
#include "builder/engine/sources/querydefinition.h"

#include <algorithm>
#include <charconv>
#include <fstream>
#include <sstream>

#include "builder/engine/model/directory.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/paths.h"
#include "builder/engine/sources/databasesource.h"
#include "builder/language/installation.h"
#include "platform/directory/directory.h"
#include "platform/result.h"
#include "platform/text/text.h"

namespace engine {
namespace {

constexpr std::string_view Magic = "MIRVANE QUERY", Blanks = " \t\r\n\v\f";
constexpr std::string_view SqlBegins = "BEGIN SQL", SqlEnds = "END SQL";
constexpr int LayoutWithDatabaseLines = 3;

std::string_view withoutLeading(std::string_view text) {
    // For text of nothing but blanks the search gives npos, and substr would throw on that; the
    // clamp to size gives an empty view instead.
    return text.substr(std::min(text.find_first_not_of(Blanks), text.size()));
}

// Reads leading digits and ignores what follows, so "3,x" gives 3. Text without a number, or one
// too large for int, leaves the initial 0.
int numberOf(std::string_view text) {
    int number = 0;
    text = withoutLeading(text);
    std::from_chars(text.begin(), text.end(), number);
    return number;
}

// Holds a view of the text, not a copy, so the text must outlive the parser. Handlers share
// `rest_`: whatever one of them takes from it is gone for the main loop.
class Parser {
  public:
    Parser(std::string_view text, QueryDefinition& definition, std::string path, std::uint32_t isolationLevel,
           std::string otherPath)
        : rest_(withoutLeading(text)),
          definition_(definition),
          path_(std::move(path)),
          otherPath_(std::move(otherPath)),
          isolationLevel_(isolationLevel) {}

    // The first two lines have fixed places; after them the order is free, and the first error
    // ends the loop. Reaching the end isn't enough: a DATABASE line, all the database lines it
    // announced and a statement that isn't blank must have been seen.
    Outcome parse() {
        if (!rest_.starts_with(Magic)) return MessageId::QueryDefinitionInvalid;
        nextLine();
        Outcome error = readStructure();
        while (error == MessageId::None && !rest_.empty()) error = readLine(nextLine());
        if (error != MessageId::None) return error;
        const bool complete = hasDatabase_ && pendingDatabases_ == 0 && !withoutLeading(definition_.sql).empty();
        return complete ? MessageId::None : MessageId::QueryDefinitionIncomplete;
    }

  private:
    // A handler gets its line without leading blanks and may take further lines by itself, as
    // readSql does.
    struct Keyword {
        std::string_view word;
        Outcome (Parser::*read)(std::string_view line);
    };
    static const Keyword Keywords[];

    std::string_view nextLine() {
        // A last line without a line feed gives npos: substr then takes all that is left, and the
        // whole of `rest_` is dropped, which ends the loops that wait for it to become empty.
        const std::size_t end = rest_.find('\n');
        std::string_view line = rest_.substr(0, end);
        rest_.remove_prefix(end == rest_.npos ? rest_.size() : end + 1);
        if (line.ends_with('\r')) line.remove_suffix(1);
        return line;
    }

    // The text behind a line's first comma.
    static bool valueOf(std::string_view line, std::string_view& value) {
        // A missing comma and an empty value both count as failure. Later commas stay in the
        // value, so applying this twice to "COLUMN,C1,Net, total" gives first "C1,Net, total",
        // then "Net, total".
        const std::size_t comma = line.find(',');
        value = comma == line.npos ? std::string_view() : line.substr(comma + 1);
        return !value.empty();
    }
    static Outcome store(std::string_view line, std::string& text) {
        std::string_view value;
        if (!valueOf(line, value)) return MessageId::QueryDefinitionSyntax;
        text = value;
        return MessageId::None;
    }

    Outcome readStructure() {
        const std::string_view line = withoutLeading(nextLine());
        std::string_view value;
        if (!line.starts_with("STRUCTURE") || !valueOf(line, value)) return MessageId::QueryDefinitionSyntax;
        if (!value.starts_with("1,")) return MessageId::QueryDefinitionNotSupported;
        // For "STRUCTURE,1,3" the value is "1,3"; behind its first two characters stands 3, so
        // DATABASE will give a count. Any other number means that DATABASE gives a name.
        hasDatabaseLines_ = numberOf(value.substr(2)) == LayoutWithDatabaseLines;
        return MessageId::None;
    }

    Outcome readLine(std::string_view line);

    Outcome readDatabaseLine(std::string_view line) {
        // Counted down even when the line is then refused. Only the first equals sign splits,
        // since connection texts have their own: "Sales=A;UID=%s" gives "Sales" and "A;UID=%s".
        // Without one, the whole line is the name and the connection stays empty.
        --pendingDatabases_;
        const std::size_t equals = line.find('=');
        return registerQueryQDB(line.substr(0, equals),
                                equals == line.npos ? std::string_view() : line.substr(equals + 1), &definition_);
    }
    Outcome readDatabase(std::string_view line) {
        std::string_view value;
        if (!valueOf(line, value)) return MessageId::QueryDefinitionSyntax;
        hasDatabase_ = true;
        if (!hasDatabaseLines_) return registerQueryQDB(value, {}, &definition_);
        // A negative count, or one that is no number, becomes 0, so the next line is read as a
        // keyword line again.
        pendingDatabases_ = std::max(numberOf(value), 0);
        return MessageId::None;
    }
    Outcome readTitle(std::string_view line) { return store(line, definition_.title); }
    Outcome readReport(std::string_view line) { return store(line, definition_.reportName); }
    Outcome readMapFile(std::string_view) {
        Message_PutMessage(MessageId::MapFileNotSupported);
        return MessageId::None;
    }
    Outcome readIsolationLevel(std::string_view line) {
        const Outcome error = store(line, definition_.isolationLevel);
        // A caller's level of 0 means no demand, and the file's text stays as it is. With 2
        // demanded and "1" in the file, the user gets the message, "2" replaces the text, and
        // parsing goes on.
        if (error != MessageId::None || isolationLevel_ == 0 ||
            numberOf(definition_.isolationLevel) == static_cast<int>(isolationLevel_))
            return error;
        Message_PutMessage({MessageId::IsolationLevelsDiffer, otherPath_, path_});
        definition_.isolationLevel = std::to_string(isolationLevel_);
        return MessageId::None;
    }
    // Whatever the statement's own lines begin with, they are no keywords.
    Outcome readSql(std::string_view) {
        // The statement is cut out of the text as one piece, which works because each line is a
        // view into the same buffer. Its length is the distance from here to the start of the
        // closing line, so the last line feed is included: "select 1\r\n" before END SQL is 10
        // characters, 9 once the carriage return is erased.
        const char* const begin = rest_.data();
        while (!rest_.empty()) {
            const std::string_view line = nextLine();
            if (!withoutLeading(line).starts_with(SqlEnds)) continue;
            definition_.sql = std::string_view(begin, static_cast<std::size_t>(line.data() - begin));
            std::erase(definition_.sql, '\r');
            return definition_.sql.empty() ? MessageId::QueryDefinitionSyntax : MessageId::None;
        }
        // The text ran out before the closing line.
        return MessageId::QueryDefinitionIncomplete;
    }
    // Reached only by an END SQL without a beginning, as readSql takes the one that closes its
    // statement.
    Outcome refuseSqlEnd(std::string_view) { return MessageId::QueryDefinitionSyntax; }
    Outcome readColumn(std::string_view line) {
        std::string_view value, name;
        if (!valueOf(line, value) || !valueOf(value, name)) return MessageId::QueryDefinitionSyntax;
        // The keyword's first letter, C or A, serves as the kind. The file has one name per
        // column, which becomes both name and text.
        return registerQueryColumn(line[0], name, name, &definition_);
    }

    std::string_view rest_;
    QueryDefinition& definition_;
    std::string path_, otherPath_;
    std::uint32_t isolationLevel_;
    bool hasDatabaseLines_ = false, hasDatabase_ = false;
    int pendingDatabases_ = 0;
};

// Matched by prefix and by exact case. No word here begins with another, so the order doesn't
// matter; a new one that breaks this must stand before the shorter word.
const Parser::Keyword Parser::Keywords[] = {
    {"TITLE", &Parser::readTitle},
    {"MAPFILE", &Parser::readMapFile},
    {"DATABASE", &Parser::readDatabase},
    {"DATASOURCENAME", &Parser::readReport},
    {"ISOLATIONLEVEL", &Parser::readIsolationLevel},
    {SqlBegins, &Parser::readSql},
    {SqlEnds, &Parser::refuseSqlEnd},
    {"COLUMN", &Parser::readColumn},
    {"AGGREGATE", &Parser::readColumn},
};

Outcome Parser::readLine(std::string_view line) {
    line = withoutLeading(line);
    // Must come before the keywords: a database may be called "TITLE", and its line would
    // otherwise be taken for a title.
    if (pendingDatabases_ > 0) return readDatabaseLine(line);
    for (const Keyword& keyword : Keywords)
        if (line.starts_with(keyword.word)) return (this->*keyword.read)(line);
    // Blank lines and unknown keywords are skipped without an error.
    return MessageId::None;
}

}  // namespace

Outcome parseQueryDefinition(std::string_view text, const std::string& path, std::uint32_t isolationLevel,
                             const std::string& otherPath, QueryDefinition& definition) {
    return Parser(text, definition, path, isolationLevel, otherPath).parse();
}

Outcome LoadQueryDefinition(Ref<Query> query, const std::string& otherPath, const std::string& path,
                            std::uint32_t isolationLevel, QueryDefinition& definition) {
    // Only database queries that aren't Flarel queries get past this; others are answered as if
    // the file couldn't be opened. Mind the order of the two paths, which differs from that of
    // ReadQueryDefinitionFile.
    if (!isDatabase(QuerySourceType(query)) || QueryIsFlarelQuery(query))
        return Outcome(MessageId::CannotOpenFile, path, std::string());
    return ReadQueryDefinitionFile(path, isolationLevel, otherPath, definition);
}

Outcome ReadQueryDefinitionFile(const std::string& path, std::uint32_t isolationLevel, const std::string& otherPath,
                                QueryDefinition& definition) {
    std::string full;
    TRY(expandPath(SetFullSourcePathName(path), full));
    std::string text;
    const Outcome error = openAsking(full, [&]() -> Outcome {
        std::ifstream file(full, std::ios::binary);
        if (!file) return MessageId::CannotOpenFile;
        std::ostringstream content;
        content << file.rdbuf();
        // Replaces the whole text, so that a repeated attempt leaves nothing of an earlier one.
        text = std::move(content).str();
        return MessageId::None;
    });
    if (error != MessageId::None) return error;
    // An empty file opens without an error and is told apart only here.
    if (text.empty()) return MessageId::CannotReadDataFile;
    // The definition keeps the path as the caller gave it, while time stamp and messages use the
    // expanded one. Both fields are set before parsing, so they stay when it fails.
    definition.fileName = path;
    definition.stamp = getFileTimestamp(full);
    // Lives until parsing is over, because the decoded text may be a view into it.
    std::string buffer;
    return parseQueryDefinition(TextDecoder(CharacterType::Default).decode(text, buffer), full, isolationLevel,
                                otherPath, definition);
}

std::optional<DatabaseConnectInfo> GetDatabaseConnectInfo(const QueryDefinition& definition, std::string_view name) {
    std::string text = language::GetMirvaneIniString(language::LoadStringT(MessageId::DatabasesSection), name, "");
    if (!text.empty()) return DatabaseConnectInfo{text};
    // Ignores case, and the first of several equal names wins. An entry without a connection text
    // doesn't end the search; the directory is asked next.
    const auto database = std::ranges::find_if(definition.databases, [name](const QueryDefinition::Database& one) {
        return platform::equalIgnoringCase(one.name, name);
    });
    if (database != definition.databases.end() && !database->connection.empty())
        return DatabaseConnectInfo{database->connection};
    if (!GetAppSecurityKnob()) {
        // Without an interactive session no question is put, and the result is nothing. The same
        // holds when the user declines or security can't be turned on.
        const bool looks = session().interactive && Message_PutMessage({MessageId::LookForSignOnInDirectory, name}, {},
                                                                       Answer::No) == Answer::Yes;
        if (!looks || ApplicationTurnOnSecurity(true) != MessageId::None) return {};
    }
    // Fetched anew, since there may have been none before security was turned on above.
    const auto known = GetAppSecurityKnob()->database(name);
    if (!known || known->connection.empty()) return {};
    return DatabaseConnectInfo{known->connection, known->id};
}

// ---- Access by functions

QueryDefinition* AllocateQueryFileBuffer() {
    return new QueryDefinition;
}
// Resets the walk through the databases along with the contents.
Outcome InitializeQueryFileBuffer(QueryDefinition* buffer) {
    if (!buffer) return MessageId::OutOfMemory;
    *buffer = {};
    return MessageId::None;
}
void FreeQueryFileBuffer(QueryDefinition* buffer) {
    delete buffer;
}

// Any kind but 'A' makes a plain column. Unlike the reading functions, those that register need a
// buffer that isn't null.
Outcome registerQueryColumn(char kind, std::string_view name, std::string_view text, QueryDefinition* buffer) {
    buffer->columns.push_back({kind == 'A', std::string(name), std::string(text)});
    return MessageId::None;
}
Outcome registerQueryQDB(std::string_view name, std::string_view connection, QueryDefinition* buffer) {
    while (!name.empty() && Blanks.find(name.back()) != Blanks.npos) name.remove_suffix(1);
    // Trailing blanks are gone by now, so a name of nothing but blanks is refused as well.
    if (name.empty()) return MessageId::QueryDefinitionSyntax;
    buffer->databases.push_back({std::string(name), std::string(platform::trim(connection))});
    return MessageId::None;
}

namespace {

// One setter for all plain fields: the member pointer picks the field, and `value` has a type of
// its own so that a string_view can be assigned to a string.
template <class T>
Outcome store(QueryDefinition* buffer, T QueryDefinition::*field, const auto& value) {
    buffer->*field = value;
    return MessageId::None;
}
// Null means that there is no buffer; a field that was never set gives an empty text instead.
const char* textOf(const QueryDefinition* buffer, std::string QueryDefinition::*field) {
    return buffer ? (buffer->*field).c_str() : nullptr;
}

}  // namespace

Outcome registerQuerySQL(std::string_view text, QueryDefinition* buffer) {
    return store(buffer, &QueryDefinition::sql, text);
}
Outcome registerQueryTitle(std::string_view text, QueryDefinition* buffer) {
    return store(buffer, &QueryDefinition::title, text);
}
Outcome registerQueryFileName(std::string_view text, QueryDefinition* buffer) {
    return store(buffer, &QueryDefinition::fileName, text);
}
Outcome registerQueryDbReport(std::string_view text, QueryDefinition* buffer) {
    return store(buffer, &QueryDefinition::reportName, text);
}
Outcome registerQueryIsolationLevel(std::string_view text, QueryDefinition* buffer) {
    return store(buffer, &QueryDefinition::isolationLevel, text);
}
Outcome registerQueryStamp(std::int64_t stamp, QueryDefinition* buffer) {
    return store(buffer, &QueryDefinition::stamp, stamp);
}

std::int64_t GetQueryStamp(const QueryDefinition* buffer) {
    return buffer ? buffer->stamp : 0;
}
const char* GetQueryTitle(const QueryDefinition* buffer) {
    return textOf(buffer, &QueryDefinition::title);
}
const char* GetQueryDbReport(const QueryDefinition* buffer) {
    return textOf(buffer, &QueryDefinition::reportName);
}
const char* GetQuerySQL(const QueryDefinition* buffer) {
    return textOf(buffer, &QueryDefinition::sql);
}
const char* GetQueryIsolationLevel(const QueryDefinition* buffer) {
    return textOf(buffer, &QueryDefinition::isolationLevel);
}
const char* GetQueryFileName(const QueryDefinition* buffer) {
    return textOf(buffer, &QueryDefinition::fileName);
}

std::size_t GetQueryColumnCount(const QueryDefinition* buffer) {
    return buffer ? buffer->columns.size() : 0;
}
bool GetQueryColumn(std::size_t index, bool& isAggregate, const char*& name, const char*& text,
                    const QueryDefinition* buffer) {
    isAggregate = false;
    name = text = nullptr;
    // A null buffer counts 0 columns, so this test also keeps it from being dereferenced below.
    // The outputs are cleared before, and a failed call leaves no old values in them.
    if (index >= GetQueryColumnCount(buffer)) return false;
    const QueryDefinition::Column& column = buffer->columns[index];
    isAggregate = column.isAggregate;
    name = column.name.c_str();
    text = column.text.c_str();
    return true;
}
// The position is kept in the buffer, so two walks at once would disturb each other. With Sales
// and Stock, a call with `first` gives Sales, the next Stock, the one after null. A null
// connection beside a name means that it must be looked up.
const char* GetQueryNextQDB(bool first, const char*& connection, QueryDefinition* buffer) {
    connection = nullptr;
    if (buffer && first) buffer->nextDatabase = 0;
    if (!buffer || buffer->nextDatabase >= buffer->databases.size()) return nullptr;
    const QueryDefinition::Database& database = buffer->databases[buffer->nextDatabase++];
    if (!database.connection.empty()) connection = database.connection.c_str();
    return database.name.c_str();
}

}  // namespace engine
