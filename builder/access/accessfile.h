// An Access database: the rows of its tables, its own catalog among them.
#pragma once

#include <memory>

#include "builder/access/tablefile.h"

namespace tables {

class AccessFile {
  public:
    static Result<std::shared_ptr<AccessFile>> open(const std::string& path);
    virtual ~AccessFile() = default;

    virtual std::vector<std::string> tables() = 0;  // of the user
    virtual Result<std::unique_ptr<TableRows>> rows(const std::string& table) = 0;
};

// The queries that are kept in the database. They run on copies of the tables that they name.
std::vector<std::string> queriesOf(AccessFile& file);
Result<std::unique_ptr<TableRows>> runQuery(AccessFile& file, const std::string& name);

}  // namespace tables
