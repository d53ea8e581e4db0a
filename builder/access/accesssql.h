// The SQL of queries that an Access database keeps, as SQLite understands it.
#pragma once

#include <functional>

#include "builder/access/tablefile.h"

namespace tables {

// A query is kept in rows, each with a part of the statement.
struct QueryRow {
    int part = 0, flag = 0;
    std::string expression, name1, name2;
};

struct SelectStatement {
    std::string sql;
    // Tell which columns have dates, by statements that need not run. Each has a part of a column, which is added or
    // taken away: one date is left of "day + 30", none of "day - other day".
    struct Sample {
        std::size_t column;
        int sign;
        std::string sql;
    };
    std::vector<Sample> samples{};
    // Result columns behind the query's own: what it is ordered by, to tell which rows share the last place.
    std::size_t orderColumns = 0;
    std::size_t top = 0;  // so many rows, and all that are equal to the last one; 0: all
    bool topIsPercentage = false;
};

// The values that a statement with one column gives, for the headings of cross-tabs.
using ValuesOf = std::function<Result<std::vector<Value>>(const std::string& sql)>;

// Fails for queries that change data, ask for parameters or are written in a way that isn't read.
Result<SelectStatement> selectOf(const std::vector<QueryRow>& rows, const ValuesOf& valuesOf);

// A table with one column of dates, for samples.
inline constexpr const char* SampleTable = "CREATE TABLE AccessSample (aDate date)";

}  // namespace tables
