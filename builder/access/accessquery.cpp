// Runs the queries of an Access database: on copies of the tables that they name, in an SQLite database in memory.
#include <sqlite3.h>

#include <algorithm>
#include <array>
#include <set>

#include "builder/access/accessdates.h"
#include "builder/access/accessfile.h"
#include "builder/access/accessfunctions.h"
#include "builder/access/accesssql.h"
#include "builder/access/formats.h"
#include "platform/sqlite/sqlite.h"
#include "platform/text/text.h"

namespace tables {
namespace {

// The two ways a copied column is declared. SQLite reports the declared type again, which is how
// hasDates knows a date; the other form has no type, so SQLite stores numbers and texts
// unconverted.
const std::string DateType = "date", TextColumn = std::string("COLLATE ") + TextOrder;

// ---- The catalog

struct KeptQuery {
    std::string name;
    double id = 0;
};

// Names that begin with "~" are left out, so such queries can be neither listed nor run.
Result<std::vector<KeptQuery>> keptQueries(AccessFile& file) {
    std::vector<KeptQuery> queries;
    TRY(forEachObject(file, std::array{"Id", "Name", "Type"}, [&queries](const std::array<Value, 3>& row) {
        const std::string name = textOf(row[1]);
        if (static_cast<int>(numberOf(row[2])) == StoredQuery && !name.starts_with('~'))
            queries.push_back({name, numberOf(row[0])});
    }));
    return queries;
}

// A query that is read in part would give other rows.
Result<std::vector<QueryRow>> partsOf(AccessFile& file, const KeptQuery& query) {
    std::vector<QueryRow> parts;
    const auto read =
        forEachRow(file, "MSysQueries", std::array{"ObjectId", "Attribute", "Flag", "Expression", "Name1", "Name2"},
                   [&](const std::array<Value, 6>& row) {
                       // The table holds the parts of all queries, so those of others are passed
                       // over by their id.
                       if (numberOf(row[0]) != query.id) return;
                       parts.push_back({static_cast<int>(numberOf(row[1])),
                                        isNull(row[2]) ? 0 : static_cast<int>(numberOf(row[2])), textOf(row[3]),
                                        textOf(row[4]), textOf(row[5])});
                   });
    // No parts at all is a failure too, as there would be nothing to build a statement from.
    if (!read || parts.empty()) return platform::fail("The definition of query \"" + query.name + "\" can't be read.");
    return parts;
}

// ---- Rows

struct Finalize {
    void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};
using StatementHandle = std::unique_ptr<sqlite3_stmt, Finalize>;

class QueryRows : public TableRows {
  public:
    // prepare has to succeed before next or value is called. The database is shared because the
    // rows are read after the Copy that filled it is gone.
    QueryRows(std::shared_ptr<platform::Database> database, SelectStatement select)
        : database_(std::move(database)), select_(std::move(select)) {}

    Result<bool> prepare() {
        if (select_.topIsPercentage) {
            constexpr std::size_t All = 100;
            const auto rows = database_->integer("SELECT count(*) FROM (" + select_.sql + ")");
            if (!rows) return platform::fail(rows.error().text);
            // Rounds up: 25 percent of 7 rows is (175 + 99) / 100 = 2 in whole numbers. From here
            // on top is a number of rows.
            select_.top = (static_cast<std::size_t>(*rows) * select_.top + All - 1) / All;
        }
        statement_ = handleOf(select_.sql);
        if (!statement_) return platform::fail(std::string(sqlite3_errmsg(database_->handle())));
        // The columns to sort by stand last in the statement. They are needed to compare places in
        // next but aren't fields of the result.
        const std::size_t count =
            static_cast<std::size_t>(sqlite3_column_count(statement_.get())) - select_.orderColumns;
        for (std::size_t i = 0; i < count; ++i) {
            fields_.push_back(sqlite3_column_name(statement_.get(), static_cast<int>(i)));
            areDates_.push_back(hasDates(statement_.get(), i));
        }
        tellFieldsApart();
        // Comes after the loop because it adds to areDates_, which needs its entry for each field
        // by then.
        findComputedDates();
        return true;
    }

    Result<bool> next() override {
        const int status = sqlite3_step(statement_.get());
        if (status == SQLITE_DONE) return false;
        if (status != SQLITE_ROW) return platform::fail(std::string(sqlite3_errmsg(database_->handle())));
        // A top of 0 means that there is no limit.
        if (select_.top == 0) return true;
        std::vector<Value> order;
        for (std::size_t i = 0; i < select_.orderColumns; ++i) order.push_back(read(fields_.size() + i));
        // Rows that tie with the one before are still given. With a top of 2 and the sort values
        // 9, 8, 8, 7, the third row is beyond the limit but shares its place, and the fourth ends
        // the result. This relies on rows arriving sorted. For the first row order_ is empty and
        // so not equal.
        const bool sharesPlace =
            select_.orderColumns > 0 &&
            std::ranges::equal(order, order_, [](const Value& a, const Value& b) { return textOf(a) == textOf(b); });
        order_ = std::move(order);
        return ++given_ <= select_.top || sharesPlace;
    }
    Value value(std::size_t field) override {
        // Dates are stored as numbers, so a number in a date column is turned back into a date;
        // nulls and texts in it pass unchanged.
        const Value value = read(field);
        const auto* const day = std::get_if<double>(&value);
        return areDates_[field] && day ? Value(dateOfAccess(*day)) : value;
    }

  private:
    // Fields of several tables may have one name: then their tables' names stand before it, as in "Makers.Id".
    void tellFieldsApart() {
        // The names are compared as they were at first. Otherwise renaming the first of two equal
        // names would make the second look unique, and it would stay without its table.
        const std::vector<std::string> names = fields_;
        const auto isSame = [](const std::string& a) {
            return [&a](const std::string& b) { return platform::equalIgnoringCase(a, b); };
        };
        for (std::size_t i = 0; i < names.size(); ++i) {
            if (std::ranges::count_if(names, isSame(names[i])) < 2) continue;
            // A computed column has no table and keeps its bare name for now.
            if (const char* table = sqlite3_column_table_name(statement_.get(), static_cast<int>(i)))
                fields_[i] = std::string(table) + "." + names[i];
            const auto before = fields_.begin() + static_cast<std::ptrdiff_t>(i);
            const std::string name = fields_[i];
            // The table's name isn't enough if a table is joined with itself: the second
            // "Makers.Id" becomes "Makers.Id1", and a third "Makers.Id2".
            for (int number = 1; std::any_of(fields_.begin(), before, isSame(fields_[i])); ++number)
                fields_[i] = name + std::to_string(number);
        }
    }
    static bool hasDates(sqlite3_stmt* statement, std::size_t column) {
        // SQLite gives a declared type only for a column taken straight from a table and null for
        // an expression, so computed dates are left to findComputedDates.
        const char* const type = sqlite3_column_decltype(statement, static_cast<int>(column));
        return type && type == DateType;
    }
    void findComputedDates() {
        // Each sample that yields a date adds its sign to its column. A date plus a number sums to
        // 1 and is a date; a date minus a date sums to 1 - 1 = 0 and is a number. Samples are only
        // prepared, not run, and one that doesn't compile adds nothing.
        std::vector<int> dates(fields_.size());
        for (const SelectStatement::Sample& sample : select_.samples)
            if (const StatementHandle statement = handleOf(sample.sql); statement && hasDates(statement.get(), 0))
                dates[sample.column] += sample.sign;
        for (std::size_t i = 0; i < dates.size(); ++i) areDates_[i] = areDates_[i] || dates[i] == 1;
    }

    // Gives an empty handle if the SQL doesn't compile; the connection then holds the message
    // until the next call on it.
    StatementHandle handleOf(const std::string& sql) const {
        sqlite3_stmt* statement = nullptr;
        sqlite3_prepare_v2(database_->handle(), sql.c_str(), -1, &statement, nullptr);
        return StatementHandle(statement);
    }
    Value read(std::size_t field) const {
        const int column = static_cast<int>(field);
        switch (sqlite3_column_type(statement_.get(), column)) {
            case SQLITE_NULL:
                return {};
            case SQLITE_TEXT: {
                std::string text(reinterpret_cast<const char*>(sqlite3_column_text(statement_.get(), column)));
                // An empty text counts as null, so a field without content looks the same
                // whichever way it was stored.
                return text.empty() ? Value() : Value(std::move(text));
            }
            default:
                return sqlite3_column_double(statement_.get(), column);
        }
    }

    // Declared before statement_, so it is destroyed after it: a statement has to be finalized
    // before its connection closes.
    std::shared_ptr<platform::Database> database_;
    SelectStatement select_;
    StatementHandle statement_;
    std::vector<bool> areDates_;
    std::vector<Value> order_;
    std::size_t given_ = 0;
};

// ---- The copy

class Copy {
  public:
    explicit Copy(AccessFile& file) : file_(file) {}

    // Has to come before run. The functions are added before anything else is executed, because
    // the columns of the copies name the collation.
    Result<bool> make() {
        queries_ = TRY(keptQueries(file_));
        tables_ = TRY(file_.tables());
        auto database = platform::Database::inMemory();
        if (!database) return platform::fail(database.error().text);
        database_ = std::make_shared<platform::Database>(std::move(*database));
        addFunctions(database_->handle());
        if (const auto sample = database_->execute(SampleTable); !sample) return platform::fail(sample.error().text);
        return true;
    }

    RowsResult run(const std::string& name) {
        const auto query = std::ranges::find_if(
            queries_, [&name](const KeptQuery& one) { return platform::equalIgnoringCase(one.name, name); });
        if (query == queries_.end()) return platform::fail("There is no query \"" + name + "\" in the database.");
        // Marked before its parts are read, so a query that names itself, directly or through
        // others, isn't run again and the recursion ends.
        known_.insert(platform::toLower(name));
        const ValuesOf valuesOf = [this](const std::string& sql) { return this->valuesOf(sql); };
        const auto parts = TRY(partsOf(file_, *query));
        auto statement = TRY(selectOf(parts, valuesOf));
        return rowsOf(std::move(statement));
    }

  private:
    // Looks for the name as a whole word without regard to case: "Order" is found in "[Order]" but
    // not in "[OrderDetails]". A field of the same name counts as well and merely brings a copy
    // that the statement doesn't use.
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
    Result<bool> need(const std::string& name, const std::string& sql, RowsResult (Copy::*rows)(const std::string&)) {
        // The order matters: insert marks the name as known, which may happen only once the
        // statement really names it. Each table or query is therefore copied at most once, however
        // many statements read it.
        if (!names(sql, name) || !known_.insert(platform::toLower(name)).second) return true;
        const auto content = (this->*rows)(name);
        return content ? store(name, **content) : platform::fail(content.error());
    }
    RowsResult tableRows(const std::string& name) { return file_.rows(name); }

    // A statement's rows, with all that it reads.
    RowsResult rowsOf(SelectStatement statement) {
        // SQLite looks up tables when a statement is prepared, so everything it names has to be
        // stored first. A query that it reads is run through run, which comes back here for its
        // own statement, and its rows are stored as a table under its name.
        for (const std::string& table : tables_) TRY(need(table, statement.sql, &Copy::tableRows));
        for (const KeptQuery& other : queries_) TRY(need(other.name, statement.sql, &Copy::run));
        auto rows = std::make_unique<QueryRows>(database_, std::move(statement));
        TRY(rows->prepare());
        return rows;
    }
    Result<std::vector<Value>> valuesOf(const std::string& sql) {
        const auto rows = TRY(rowsOf({sql}));
        std::vector<Value> values;
        // A failure also enters the loop, so that it is reported there; only a plain false, the
        // end of the rows, leaves it.
        for (auto more = rows->next(); !more || *more; more = rows->next()) {
            if (!more) return platform::fail(more.error());
            values.push_back(rows->value(0));
        }
        return values;
    }

    Result<bool> store(const std::string& name, TableRows& rows) {
        const std::size_t count = rows.fields().size();
        // Dates are numbers that their column's type tells from others.
        std::vector<std::vector<Value>> content;
        std::vector<bool> areDates(count);
        // All rows are read before the table is made, because a date in the last one still decides
        // how its column is declared.
        for (auto more = rows.next(); !more || *more; more = rows.next()) {
            if (!more) return platform::fail(more.error());
            std::vector<Value>& row = content.emplace_back(count);
            for (std::size_t i = 0; i < count; ++i) {
                row[i] = rows.value(i);
                if (std::holds_alternative<Date>(row[i])) areDates[i] = true;
            }
        }
        std::string columns, places;
        for (std::size_t i = 0; i < count; ++i) {
            // Two fields Id and Born, the second with dates, give "[Id] COLLATE access, [Born]
            // date" and the places "?, ?".
            columns += (i ? ", [" : "[") + rows.fields()[i] + "] " + (areDates[i] ? DateType : TextColumn);
            places += i ? ", ?" : "?";
        }
        if (const auto made = database_->execute("CREATE TABLE [" + name + "] (" + columns + ")"); !made)
            return platform::fail(made.error().text);
        auto insert = database_->prepare("INSERT INTO [" + name + "] VALUES (" + places + ")");
        if (!insert) return platform::fail(insert.error().text);
        for (const std::vector<Value>& row : content) {
            // SQLite counts places from 1, fields are counted from 0.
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
            statement.bind(place, numberOf(value));
    }

    // Borrowed: the file has to outlive the Copy but not the rows that run gives, since what they
    // read has been copied by then.
    AccessFile& file_;
    std::vector<KeptQuery> queries_;
    std::vector<std::string> tables_;
    // In lower case, the tables and queries that are stored or being worked on.
    std::set<std::string> known_;
    std::shared_ptr<platform::Database> database_;
};

}  // namespace

Result<std::vector<std::string>> queriesOf(AccessFile& file) {
    const std::vector<KeptQuery> queries = TRY(keptQueries(file));
    std::vector<std::string> names;
    for (const KeptQuery& query : queries) names.push_back(query.name);
    return names;
}

Result<std::unique_ptr<TableRows>> runQuery(AccessFile& file, const std::string& name) {
    // Each call works on a new database, so nothing stored for one query is seen by another call.
    // The rows keep that database alive after copy is gone.
    Copy copy(file);
    TRY(copy.make());
    return copy.run(name);
}

}  // namespace tables
