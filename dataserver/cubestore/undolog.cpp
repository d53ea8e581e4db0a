/*
 * Builds and runs the SQL that notes old rows and later copies them back. Each logged table has a
 * twin named `before_...`; begin() empties the twins, sets triggers that fill them, and stores a
 * random number as a row. holdsCommits() looks for that number, and restore() writes the noted
 * rows back. All statements take their key columns from one list, so the twins, triggers and
 * restoring agree on names and order.
 */
#include "dataserver/cubestore/undolog.h"

#include <random>
#include <vector>

#include "platform/result.h"

namespace cubestore {

using platform::Database;
using platform::fail;
using platform::Result;

namespace {

struct Table {
    const char* name;
    std::vector<const char*> keys;

    // "kind, key", each with `before` in front.
    std::string list(const std::string& before = {}) const {
        // For `record`, list("NEW.") gives "NEW.kind, NEW.key".
        std::string text;
        for (const char* key : keys) text += (text.empty() ? "" : ", ") + before + key;
        return text;
    }
    std::string log() const { return std::string("before_") + name; }
    std::string logDefinition() const {
        return log() + " (" + list() + ", data BLOB, PRIMARY KEY (" + list() + ")) WITHOUT ROWID";
    }
};

const std::array<Table, 2>& loggedTables() {
    static const std::array<Table, 2> tables{{
        {"bitmap", {"owner", "plane", "partition", "\"group\""}},
        {"record", {"kind", "key"}},
    }};
    return tables;
}

// Notes the row that is about to change, unless an older form of it is noted. The condition says so itself: statements
// that replace rows would replace those in the log as well.
std::string trigger(const Table& table, const std::string& event, const std::string& row) {
    // The inner SELECT yields NULL when no row has the key yet, which marks the row as new. If a
    // row goes from A to B to C, only A is noted.
    const std::string name = table.name, keys = table.list(row + ".");
    const std::string isRow = " WHERE (" + table.list() + ") = (" + keys + ")";
    return "CREATE TEMP TRIGGER IF NOT EXISTS " + name + "_" + event + " BEFORE " + event + " ON main." + name +
           " BEGIN INSERT INTO " + table.log() + " SELECT " + keys + ", (SELECT data FROM " + name + isRow +
           ") WHERE NOT EXISTS (SELECT 1 FROM " + table.log() + isRow + "); END;";
}

constexpr std::pair<const char*, const char*> Events[] = {{"INSERT", "NEW"}, {"UPDATE", "OLD"}, {"DELETE", "OLD"}};

}  // namespace

const std::array<std::string, 2>& UndoLog::tables() {
    static const auto statements = [] {
        std::array<std::string, 2> made;
        for (std::size_t i = 0; i < made.size(); ++i) made[i] = "CREATE TABLE " + loggedTables()[i].logDefinition();
        return made;
    }();
    return statements;
}

Result<void> UndoLog::begin(Database& database) {
    std::string sql;
    for (const Table& table : loggedTables()) {
        sql += "CREATE TABLE IF NOT EXISTS " + table.logDefinition() + "; DELETE FROM " + table.log() + ";";
        for (const auto& [event, row] : Events) sql += trigger(table, event, row);
    }
    std::random_device random;
    // Lies between 2^32 and 2^33 - 1, so it can't be 0, which means "not begun".
    const std::int64_t number = (std::int64_t{1} << 32) + random();
    sql += "INSERT INTO before_record VALUES (0, " + std::to_string(number) + ", NULL);";
    // The number is kept only on success; after an error the next change begins the log again.
    return database.execute(sql).map([&] { number_ = number; });
}

Result<bool> UndoLog::holdsCommits(Database& database) const {
    if (!isMarked_) return wasThere_;
    if (number_ == 0) return false;
    // Asks for the table first, since a query on a missing one would be an error rather than a
    // "no".
    const auto hasTable = TRY(database.integer("SELECT count(*) FROM sqlite_master WHERE name = 'before_record'"));
    if (hasTable == 0) return false;
    return database.integer("SELECT count(*) FROM before_record WHERE kind = 0 AND key = " + std::to_string(number_))
        .map([](std::int64_t rows) { return rows > 0; });
}

Result<void> UndoLog::restore(Database& database) {
    std::string sql;
    for (const Table& table : loggedTables()) {
        const std::string name = table.name;
        // Dropped first, so that putting rows back isn't noted, nor any change before the next
        // begin().
        for (const auto& [event, row] : Events) sql += "DROP TRIGGER IF EXISTS temp." + name + "_" + event + ";";
        // Removes every noted row, new ones included; only those with old data return. The
        // number's row has none and so never gets into `record`.
        sql += "DELETE FROM " + name + " WHERE (" + table.list() + ") IN (SELECT " + table.list() + " FROM " +
               table.log() + ");";
        sql += "INSERT INTO " + name + " SELECT * FROM " + table.log() + " WHERE data IS NOT NULL;";
        sql += "DELETE FROM " + table.log() + ";";
    }
    return database.execute(sql);
}

}  // namespace cubestore
