// A query with a small text file.
#pragma once

#include <fstream>

#include "builder/engine/model/tests/testsource.h"
#include "builder/engine/sources/datasource.h"

namespace engine {

// Writes the given text into a file of the test model's own folder and points a new query at it;
// tests can replace the text later through path.
struct Sales {
    explicit Sales(std::string_view text, std::initializer_list<const char*> columns)
        : query(makeQuery("Sales", columns)) {
        path = model.file("sales.csv");
        std::ofstream(path) << text;
        QuerySetClientPath(query, path);
    }
    Ref<Column> column(std::string_view name) const { return QueryFindColumnByName(query, name); }

    // Declared first, so that it is built before the query and outlives it.
    TestModel model;
    Ref<Query> query;
    std::string path;
};

}  // namespace engine
