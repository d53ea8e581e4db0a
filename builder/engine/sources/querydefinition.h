// Query-definition files (.rqd): text files that name databases, the SQL to run there, and the columns that it gives.
//
//     MIRVANE QUERY
//     STRUCTURE,1,3                       the layout: 3, else the old one
//     TITLE,Sales
//     DATABASE,2                          so many lines follow; in the old layout the name of the one database
//     Sales=^User ID:^?Password:;LOCAL;PG;Servername=db1;UID=%s;PWD=%s
//     Stock
//     DATASOURCENAME,Report
//     ISOLATIONLEVEL,2
//     BEGIN SQL
//     select name, price from product
//     END SQL
//     COLUMN,C1,Name                      or AGGREGATE; the name stands behind the second comma
//     COLUMN,C2,Price
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "builder/engine/model/signon.h"
#include "builder/engine/model/source.h"

namespace engine {

struct QueryDefinition {
    struct Column {
        bool isAggregate = false;
        std::string name, text;
    };
    struct Database {
        std::string name;
        std::string connection;  // "x;y;type;rest"; empty when it must be looked up
    };
    std::string fileName;
    std::int64_t stamp = 0;  // when the file was changed
    std::string title, reportName, sql;
    std::string isolationLevel;
    std::vector<Column> columns;
    std::vector<Database> databases;
    std::size_t nextDatabase = 0;  // of those who walk through them
};

// `isolationLevel`: the one that the caller reads with; when the file has another one, the user gets a message and the
// caller's holds. `otherPath`: the source that has it.
Outcome parseQueryDefinition(std::string_view text, const std::string& path, std::uint32_t isolationLevel,
                             const std::string& otherPath, QueryDefinition& definition);
// Reads the file of a query that has one; asks the user when it can't be opened.
Outcome LoadQueryDefinition(Ref<Query> query, const std::string& otherPath, const std::string& path,
                            std::uint32_t isolationLevel, QueryDefinition& definition);
Outcome ReadQueryDefinitionFile(const std::string& path, std::uint32_t isolationLevel, const std::string& otherPath,
                                QueryDefinition& definition);

// How to connect to a database: by the settings, else by the definition, else by the security directory, which then has
// the user's sign-on, too. Nothing when none of them knows it.
struct DatabaseConnectInfo {
    std::string text;
    std::uint32_t directoryDatabase = 0;  // when it comes from there
};
std::optional<DatabaseConnectInfo> GetDatabaseConnectInfo(const QueryDefinition& definition, std::string_view name);

// ---- For programs around the engine: a definition that they fill and read by functions. Texts that these give are
// good until the definition changes. A null one has nothing.

QueryDefinition* AllocateQueryFileBuffer();
Outcome InitializeQueryFileBuffer(QueryDefinition* buffer);  // empties it
void FreeQueryFileBuffer(QueryDefinition* buffer);

// `kind`: "C" for a column, "A" for one that sums up.
Outcome registerQueryColumn(char kind, std::string_view name, std::string_view text, QueryDefinition* buffer);
// Without blanks around the connection text; a database needs a name.
Outcome registerQueryQDB(std::string_view name, std::string_view connection, QueryDefinition* buffer);
Outcome registerQuerySQL(std::string_view text, QueryDefinition* buffer);
Outcome registerQueryTitle(std::string_view text, QueryDefinition* buffer);
Outcome registerQueryFileName(std::string_view text, QueryDefinition* buffer);
Outcome registerQueryDbReport(std::string_view text, QueryDefinition* buffer);
Outcome registerQueryIsolationLevel(std::string_view text, QueryDefinition* buffer);
Outcome registerQueryStamp(std::int64_t stamp, QueryDefinition* buffer);

std::int64_t GetQueryStamp(const QueryDefinition* buffer);
const char* GetQueryTitle(const QueryDefinition* buffer);
const char* GetQueryDbReport(const QueryDefinition* buffer);
const char* GetQuerySQL(const QueryDefinition* buffer);
const char* GetQueryIsolationLevel(const QueryDefinition* buffer);
const char* GetQueryFileName(const QueryDefinition* buffer);
std::size_t GetQueryColumnCount(const QueryDefinition* buffer);
bool GetQueryColumn(std::size_t index, bool& isAggregate, const char*& name, const char*& text,
                    const QueryDefinition* buffer);
// The first database's name, then one after the other; null behind the last.
const char* GetQueryNextQDB(bool first, const char*& connection, QueryDefinition* buffer);

}  // namespace engine
