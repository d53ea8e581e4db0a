// An Access database: the rows of its tables, its own catalog among them.
#pragma once

#include <algorithm>
#include <array>
#include <memory>

#include "builder/access/tablefile.h"
#include "platform/result.h"

namespace tables {

class AccessFile {
  public:
    static Result<std::shared_ptr<AccessFile>> open(const std::string& path);
    virtual ~AccessFile() = default;

    // Of the user, with those that are linked from other files.
    virtual Result<std::vector<std::string>> tables() = 0;
    enum class Links : bool { Refuse, Follow };
    virtual Result<std::unique_ptr<TableRows>> rows(const std::string& table, Links links = Links::Follow) = 0;
};

// The named fields of every row of a table. Fails when it lacks one, or when the rows don't come to their end.
template <std::size_t Count, class Use>
Result<bool> forEachRow(AccessFile& file, const std::string& table, const std::array<const char*, Count>& names,
                        Use use) {
    const auto rows = TRY(file.rows(table, AccessFile::Links::Refuse));
    std::array<std::size_t, Count> places;
    for (std::size_t i = 0; i < Count; ++i) {
        const std::vector<std::string>& fields = rows->fields();
        places[i] = static_cast<std::size_t>(std::ranges::find(fields, names[i]) - fields.begin());
        if (places[i] == fields.size()) return platform::fail("Table \"" + table + "\" lacks a field.");
    }
    for (bool more = TRY(rows->next()); more; more = TRY(rows->next())) {
        std::array<Value, Count> values;
        for (std::size_t i = 0; i < Count; ++i) values[i] = rows->value(places[i]);
        use(values);
    }
    return true;
}

// The same for the database's catalog.
template <std::size_t Count, class Use>
Result<bool> forEachObject(AccessFile& file, const std::array<const char*, Count>& names, Use use) {
    if (forEachRow(file, "MSysObjects", names, use)) return true;
    return platform::fail(std::string("The database's list of tables and queries can't be read whole."));
}

// Kinds of objects in the database's catalog.
enum CatalogObject { ServerTable = 4, StoredQuery = 5, FileTable = 6 };

// Tables that the database only shows: they lie in other databases, desktop files or spreadsheets.
struct LinkedTable {
    std::string name;
    std::string product;  // "Excel 8.0;HDR=YES"; empty: another Access database
    std::string file;     // or the folder of a dBase or Paradox table
    std::string table;    // its name there
    bool isOnServer = false;
};
Result<std::vector<LinkedTable>> linkedTables(AccessFile& file);
// The file is looked for at its place and, as databases move, beside this one.
Result<std::unique_ptr<TableRows>> openLinked(const LinkedTable& link, const std::string& databasePath);

// The queries that are kept in the database. They run on copies of the tables that they name.
Result<std::vector<std::string>> queriesOf(AccessFile& file);
Result<std::unique_ptr<TableRows>> runQuery(AccessFile& file, const std::string& name);

}  // namespace tables
