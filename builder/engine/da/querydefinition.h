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
        std::string name;
    };
    struct Database {
        std::string name;
        std::string connection;  // "x;y;type;rest"; empty when it must be looked up
    };
    std::string title, reportName, sql;
    std::string isolationLevel;
    std::vector<Column> columns;
    std::vector<Database> databases;
};

// `isolationLevel`: the one that the caller reads with; another one in the file is told to the user and gives way.
// `otherPath`: the source that has it.
MessageId parseQueryDefinition(std::string_view text, const std::string& path, std::uint32_t isolationLevel,
                               const std::string& otherPath, QueryDefinition& definition);
// Asks the user about a file that can't be opened.
MessageId ReadQueryDefinitionFile(const std::string& path, std::uint32_t isolationLevel, const std::string& otherPath,
                                  QueryDefinition& definition);

// How to connect to a database: by the settings, else by the definition, else by the security directory, which then has
// the user's sign-on, too. Nothing when none of them knows it.
struct DatabaseConnectInfo {
    std::string text;
    std::uint32_t directoryDatabase = 0;  // when it comes from there
};
std::optional<DatabaseConnectInfo> GetDatabaseConnectInfo(const QueryDefinition& definition, std::string_view name);

}  // namespace engine
