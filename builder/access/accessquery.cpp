// Runs the queries of an Access database: on copies of the tables that they name, in an SQLite database in memory.
#include <sqlite3.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <set>

#include "builder/access/accessfile.h"
#include "builder/access/accesssql.h"
#include "platform/pattern/pattern.h"
#include "platform/sqlite/sqlite.h"
#include "platform/text/text.h"

namespace tables {
namespace {

// ---- Functions of expressions

using Arguments = std::vector<Value>;

double number(const Value& value) {
    if (const auto* whole = std::get_if<std::int64_t>(&value)) return static_cast<double>(*whole);
    if (const auto* real = std::get_if<double>(&value)) return *real;
    return std::strtod(textOf(value).c_str(), nullptr);
}
bool isNull(const Value& value) {
    return std::holds_alternative<std::monostate>(value);
}
// Some characters of a text, counted from 0.
std::string characters(const std::string& text, double from, double count) {
    std::string found;
    std::size_t at = 0;
    for (double index = 0; at < text.size() && index < from + count; ++index) {
        const std::size_t length = platform::characterLength(text, at);
        if (index >= from) found.append(text, at, length);
        at += length;
    }
    return found;
}
Value datePart(const Value& value, int divisor, int modulus) {
    return static_cast<double>(dateOfAccess(number(value)).number / divisor % modulus);
}

bool like(const std::string& text, const std::string& wildcards) {
    std::string expression;
    for (std::size_t at = 0; at < wildcards.size(); ++at) {
        const char byte = wildcards[at];
        if (byte == '*') {
            expression += "[\\s\\S]*";
        } else if (byte == '?') {
            expression += "[\\s\\S]";
        } else if (byte == '#') {
            expression += "[0-9]";
        } else if (const std::size_t end = wildcards.find(']', at); byte == '[' && end != wildcards.npos) {
            std::string set = wildcards.substr(at, end - at + 1);
            if (set.size() > 2 && set[1] == '!') set[1] = '^';
            expression += set;
            at = end;
        } else {
            if (std::ispunct(static_cast<unsigned char>(byte))) expression += '\\';
            expression += byte;
        }
    }
    const auto pattern = platform::Pattern::compile(expression, platform::PatternAtStart | platform::PatternAtEnd);
    return pattern && pattern->matches(text);
}

struct Function {
    const char* name;
    int arguments;
    bool takesNull;
    Value (*compute)(const Arguments&);
};
constexpr Function Functions[] = {
    {"TextOf", 1, true, [](const Arguments& a) -> Value { return textOf(a[0]); }},
    {"like", 2, false, [](const Arguments& a) -> Value { return like(textOf(a[1]), textOf(a[0])) ? -1.0 : 0.0; }},
    {"IsNull", 1, true, [](const Arguments& a) -> Value { return isNull(a[0]) ? -1.0 : 0.0; }},
    {"Nz", 2, true, [](const Arguments& a) -> Value { return isNull(a[0]) ? a[1] : a[0]; }},
    {"Left", 2, false, [](const Arguments& a) -> Value { return characters(textOf(a[0]), 0, number(a[1])); }},
    {"Right", 2, false,
     [](const Arguments& a) -> Value {
         const std::string text = textOf(a[0]);
         const auto length = static_cast<double>(platform::characterCount(text));
         return characters(text, std::max(length - number(a[1]), 0.0), length);
     }},
    {"Mid", 2, false, [](const Arguments& a) -> Value { return characters(textOf(a[0]), number(a[1]) - 1, 1e9); }},
    {"Mid", 3, false,
     [](const Arguments& a) -> Value { return characters(textOf(a[0]), number(a[1]) - 1, number(a[2])); }},
    {"Len", 1, false,
     [](const Arguments& a) -> Value { return static_cast<double>(platform::characterCount(textOf(a[0]))); }},
    {"UCase", 1, false, [](const Arguments& a) -> Value { return platform::toUpper(textOf(a[0])); }},
    {"LCase", 1, false, [](const Arguments& a) -> Value { return platform::toLower(textOf(a[0])); }},
    {"CStr", 1, false, [](const Arguments& a) -> Value { return textOf(a[0]); }},
    {"Val", 1, false, [](const Arguments& a) -> Value { return number(a[0]); }},
    {"CDbl", 1, false, [](const Arguments& a) -> Value { return number(a[0]); }},
    {"CInt", 1, false, [](const Arguments& a) -> Value { return std::nearbyint(number(a[0])); }},
    {"CLng", 1, false, [](const Arguments& a) -> Value { return std::nearbyint(number(a[0])); }},
    {"Int", 1, false, [](const Arguments& a) -> Value { return std::floor(number(a[0])); }},
    {"Fix", 1, false, [](const Arguments& a) -> Value { return std::trunc(number(a[0])); }},
    {"Year", 1, false, [](const Arguments& a) { return datePart(a[0], 10000, 10000); }},
    {"Month", 1, false, [](const Arguments& a) { return datePart(a[0], 100, 100); }},
    {"Day", 1, false, [](const Arguments& a) { return datePart(a[0], 1, 100); }},
};

void give(sqlite3_context* context, const Value& value) {
    if (const auto* text = std::get_if<std::string>(&value))
        sqlite3_result_text(context, text->data(), static_cast<int>(text->size()), SQLITE_TRANSIENT);
    else if (isNull(value))
        sqlite3_result_null(context);
    else
        sqlite3_result_double(context, number(value));
}

void call(sqlite3_context* context, int count, sqlite3_value** values) {
    const auto& function = *static_cast<const Function*>(sqlite3_user_data(context));
    Arguments arguments;
    for (int i = 0; i < count; ++i) {
        const int type = sqlite3_value_type(values[i]);
        if (type == SQLITE_NULL && !function.takesNull) return sqlite3_result_null(context);
        if (type == SQLITE_NULL)
            arguments.emplace_back();
        else if (type == SQLITE_TEXT)
            arguments.emplace_back(std::string(reinterpret_cast<const char*>(sqlite3_value_text(values[i])),
                                               static_cast<std::size_t>(sqlite3_value_bytes(values[i]))));
        else
            arguments.emplace_back(sqlite3_value_double(values[i]));
    }
    give(context, function.compute(arguments));
}

int compareTexts(void*, int sizeA, const void* a, int sizeB, const void* b) {
    return platform::compareIgnoringCase({static_cast<const char*>(a), static_cast<std::size_t>(sizeA)},
                                         {static_cast<const char*>(b), static_cast<std::size_t>(sizeB)});
}

// ---- The catalog

constexpr double QueryObject = 5;

struct KeptQuery {
    std::string name;
    double id = 0;
};

std::size_t fieldIndex(const TableRows& rows, std::string_view name) {
    return static_cast<std::size_t>(std::ranges::find(rows.fields(), name) - rows.fields().begin());
}

// The named fields of every row of a table.
template <std::size_t Count, class Use>
void forEachRow(AccessFile& file, const std::string& table, const std::array<const char*, Count>& names, Use use) {
    auto rows = file.rows(table);
    if (!rows) return;
    std::array<std::size_t, Count> places;
    for (std::size_t i = 0; i < Count; ++i) {
        places[i] = fieldIndex(**rows, names[i]);
        if (places[i] == (*rows)->fields().size()) return;
    }
    for (auto more = (*rows)->next(); more && *more; more = (*rows)->next()) {
        std::array<Value, Count> values;
        for (std::size_t i = 0; i < Count; ++i) values[i] = (*rows)->value(places[i]);
        use(values);
    }
}

std::vector<KeptQuery> keptQueries(AccessFile& file) {
    std::vector<KeptQuery> queries;
    forEachRow(file, "MSysObjects", std::array{"Id", "Name", "Type"}, [&queries](const std::array<Value, 3>& row) {
        const std::string name = textOf(row[1]);
        if (number(row[2]) == QueryObject && !name.starts_with('~')) queries.push_back({name, number(row[0])});
    });
    return queries;
}

std::vector<QueryRow> partsOf(AccessFile& file, const KeptQuery& query) {
    std::vector<QueryRow> parts;
    forEachRow(
        file, "MSysQueries", std::array{"ObjectId", "Attribute", "Flag", "Expression", "Name1", "Name2"},
        [&](const std::array<Value, 6>& row) {
            if (number(row[0]) != query.id) return;
            parts.push_back({static_cast<int>(number(row[1])), isNull(row[2]) ? 0 : static_cast<int>(number(row[2])),
                             textOf(row[3]), textOf(row[4]), textOf(row[5])});
        });
    return parts;
}

// ---- The copy

class Copy {
  public:
    explicit Copy(AccessFile& file) : file_(file), queries_(keptQueries(file)), tables_(file.tables()) {}

    Result<bool> make() {
        auto database = platform::Database::inMemory();
        if (!database) return platform::fail(database.error().text);
        database_ = std::move(*database);
        sqlite3* const handle = database_.handle();
        for (const Function& function : Functions)
            sqlite3_create_function_v2(handle, function.name, function.arguments, SQLITE_UTF8 | SQLITE_DETERMINISTIC,
                                       const_cast<Function*>(&function), call, nullptr, nullptr, nullptr);
        sqlite3_create_collation(handle, "access", SQLITE_UTF8, nullptr, compareTexts);
        return true;
    }
    platform::Database take() { return std::move(database_); }

    // Makes a query's statement, with everything that it reads.
    Result<SelectStatement> prepare(const std::string& name) {
        const auto query = std::ranges::find_if(
            queries_, [&name](const KeptQuery& one) { return platform::equalIgnoringCase(one.name, name); });
        if (query == queries_.end()) return platform::fail("There is no query \"" + name + "\" in the database.");
        auto statement = selectOf(partsOf(file_, *query));
        if (!statement) return statement;
        known_.insert(platform::toLower(name));
        for (const std::string& table : tables_)
            if (const auto copied = need(table, statement->sql, &Copy::copyTable); !copied)
                return platform::fail(copied.error());
        for (const KeptQuery& other : queries_)
            if (const auto copied = need(other.name, statement->sql, &Copy::makeView); !copied)
                return platform::fail(copied.error());
        return statement;
    }

  private:
    static bool names(const std::string& sql, const std::string& name) {
        const std::string text = platform::toLower(sql), word = platform::toLower(name);
        for (std::size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1)) {
            const auto isPart = [&text](std::size_t place) {
                return place < text.size() &&
                       (std::isalnum(static_cast<unsigned char>(text[place])) || text[place] == '_');
            };
            if ((at == 0 || !isPart(at - 1)) && !isPart(at + word.size())) return true;
        }
        return false;
    }
    Result<bool> need(const std::string& name, const std::string& sql, Result<bool> (Copy::*make)(const std::string&)) {
        if (!names(sql, name) || !known_.insert(platform::toLower(name)).second) return true;
        return (this->*make)(name);
    }

    Result<bool> makeView(const std::string& name) {
        const auto statement = prepare(name);
        if (!statement) return platform::fail(statement.error());
        if (statement->top)
            return platform::fail("Query \"" + name + "\" gives its first rows only; others can't read it.");
        return execute("CREATE VIEW [" + name + "] AS " + statement->sql);
    }

    Result<bool> copyTable(const std::string& name) {
        auto rows = file_.rows(name);
        if (!rows) return platform::fail(rows.error());
        const std::size_t count = (*rows)->fields().size();
        // Dates are numbers that their column's type tells from others.
        std::vector<std::vector<Value>> content;
        std::vector<bool> areDates(count);
        for (auto more = (*rows)->next(); !more || *more; more = (*rows)->next()) {
            if (!more) return platform::fail(more.error());
            std::vector<Value>& row = content.emplace_back(count);
            for (std::size_t i = 0; i < count; ++i) {
                row[i] = (*rows)->value(i);
                if (std::holds_alternative<Date>(row[i])) areDates[i] = true;
            }
        }
        std::string columns, places;
        for (std::size_t i = 0; i < count; ++i) {
            columns += (i ? ", [" : "[") + (*rows)->fields()[i] + (areDates[i] ? "] date" : "] COLLATE access");
            places += i ? ", ?" : "?";
        }
        if (const auto made = execute("CREATE TABLE [" + name + "] (" + columns + ")"); !made) return made;
        auto insert = database_.prepare("INSERT INTO [" + name + "] VALUES (" + places + ")");
        if (!insert) return platform::fail(insert.error().text);
        for (const std::vector<Value>& row : content) {
            for (std::size_t i = 0; i < count; ++i) bind(*insert, static_cast<int>(i) + 1, row[i]);
            if (const auto stored = insert->run(); !stored) return platform::fail(stored.error().text);
        }
        return true;
    }
    static void bind(platform::Statement& statement, int place, const Value& value) {
        if (const auto* text = std::get_if<std::string>(&value))
            statement.bind(place, std::string_view(*text));
        else if (const auto* date = std::get_if<Date>(&value); date && date->isValid)
            statement.bind(place, static_cast<double>(dayOf(*date)));
        else if (isNull(value) || date)
            statement.bindNull(place);
        else
            statement.bind(place, number(value));
    }
    Result<bool> execute(const std::string& sql) {
        if (const auto done = database_.execute(sql); !done) return platform::fail(done.error().text);
        return true;
    }

    AccessFile& file_;
    std::vector<KeptQuery> queries_;
    std::vector<std::string> tables_;
    std::set<std::string> known_;
    platform::Database database_;
};

// ---- Rows

class QueryRows : public TableRows {
  public:
    QueryRows(platform::Database database, SelectStatement select)
        : database_(std::move(database)), select_(std::move(select)) {}
    ~QueryRows() override { sqlite3_finalize(statement_); }

    Result<bool> prepare() {
        if (sqlite3_prepare_v2(database_.handle(), select_.sql.c_str(), -1, &statement_, nullptr) != SQLITE_OK)
            return platform::fail(std::string(sqlite3_errmsg(database_.handle())));
        const std::size_t count = static_cast<std::size_t>(sqlite3_column_count(statement_)) - select_.orderColumns;
        for (std::size_t i = 0; i < count; ++i) {
            const int column = static_cast<int>(i);
            const char* const type = sqlite3_column_decltype(statement_, column);
            fields_.push_back(sqlite3_column_name(statement_, column));
            areDates_.push_back(type && std::string_view(type) == "date");
        }
        return true;
    }

    Result<bool> next() override {
        const int status = sqlite3_step(statement_);
        if (status == SQLITE_DONE) return false;
        if (status != SQLITE_ROW) return platform::fail(std::string(sqlite3_errmsg(database_.handle())));
        if (select_.top == 0) return true;
        std::vector<Value> order;
        for (std::size_t i = 0; i < select_.orderColumns; ++i) order.push_back(read(fields_.size() + i));
        const bool sharesPlace =
            select_.orderColumns > 0 &&
            std::ranges::equal(order, order_, [](const Value& a, const Value& b) { return textOf(a) == textOf(b); });
        order_ = std::move(order);
        return ++given_ <= select_.top || sharesPlace;
    }
    Value value(std::size_t field) override {
        const Value value = read(field);
        return areDates_[field] && !isNull(value) ? Value(dateOfAccess(number(value))) : value;
    }

  private:
    Value read(std::size_t field) const {
        const int column = static_cast<int>(field);
        switch (sqlite3_column_type(statement_, column)) {
            case SQLITE_NULL:
                return {};
            case SQLITE_TEXT: {
                std::string text(reinterpret_cast<const char*>(sqlite3_column_text(statement_, column)));
                return text.empty() ? Value() : Value(std::move(text));
            }
            default:
                return sqlite3_column_double(statement_, column);
        }
    }

    platform::Database database_;
    SelectStatement select_;
    sqlite3_stmt* statement_ = nullptr;
    std::vector<bool> areDates_;
    std::vector<Value> order_;
    std::size_t given_ = 0;
};

}  // namespace

std::vector<std::string> queriesOf(AccessFile& file) {
    std::vector<std::string> names;
    for (const KeptQuery& query : keptQueries(file)) names.push_back(query.name);
    return names;
}

Result<std::unique_ptr<TableRows>> runQuery(AccessFile& file, const std::string& name) {
    Copy copy(file);
    if (const auto made = copy.make(); !made) return platform::fail(made.error());
    auto statement = copy.prepare(name);
    if (!statement) return platform::fail(statement.error());
    auto rows = std::make_unique<QueryRows>(copy.take(), std::move(*statement));
    if (const auto prepared = rows->prepare(); !prepared) return platform::fail(prepared.error());
    return rows;
}

}  // namespace tables
