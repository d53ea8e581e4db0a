// The calculated columns of a query, compiled for the rows of its source.
#pragma once

#include "builder/engine/expr/calc/columns.h"
#include "builder/engine/expr/expression.h"

namespace engine {

struct Column;
struct Query;

// Whose values a ColumnSet has, by its numbers. One column can be two inputs, when it is read as number and as text.
struct ColumnsOfSet {
    std::vector<Ref<Column>> inputs;
    std::vector<Ref<Column>> calculated;  // in the order of the query
};

// Compiles all calculated columns of a query into an empty set and prepares it. A column that can't be calculated fails
// with its name as parameter.
Outcome columnSetOf(Ref<Query> query, calc::ColumnSet& set, ColumnsOfSet& columns);

}  // namespace engine
