// What queries of an Access database compute with: its functions, for SQLite.
//
// In translated SQL their names begin with FunctionPrefix. So none of SQLite's own is ever taken for one that has the
// same name and computes something else: a function that isn't here is an error.
#pragma once

#include "builder/access/tablefile.h"

struct sqlite3;

namespace tables {

inline const std::string FunctionPrefix = "Access";
inline constexpr const char* TextOrder = "access";  // without regard to case

void addFunctions(sqlite3* database);

// A value as calculations take it; a text by the number that it begins with.
double numberOf(const Value& value);

}  // namespace tables
