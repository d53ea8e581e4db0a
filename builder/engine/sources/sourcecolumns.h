// The columns of a query against what its source has: loading them, and whether they still fit.
#pragma once

#include <optional>

#include "builder/engine/sources/datasource.h"

namespace engine {

enum class FieldNames : bool { OfSource, OfDefinitionFile };  // a definition file may name a database's columns anew

// What the source tells of its fields, in their order. Closes an open source first. An empty path means the query's
// own.
Outcome describeSource(std::string_view path, Ref<Query> query, std::vector<FieldDescription>& fields,
                       FieldNames names = FieldNames::OfDefinitionFile);

// Makes columns from the source's own description: all of them, or the one at a position. A failure makes none.
Outcome DoLoadColumns(Ref<Query> query, std::optional<std::size_t> which = {}, ObjectId* newColumn = nullptr);

// The columns of the query that don't find their field, by name and place, among these.
std::vector<Ref<Column>> columnsWithoutField(Ref<Query> query, const std::vector<FieldDescription>& fields);
// Whether the query can be read by its columns as they are.
bool columnsFit(Ref<Query> query, const std::vector<FieldDescription>& fields);
// Brings the columns in line with these fields: those that have moved follow, those that are gone go, new ones come.
Outcome matchColumns(Ref<Query> query, const std::vector<FieldDescription>& fields);
// One by one.
Outcome matchColumn(Ref<Column> column, const FieldDescription& field);
Outcome addColumn(Ref<Query> query, const FieldDescription& field, unsigned position, ObjectId& made);
// Whether the source no longer has the fields that the query's columns name. A source that can't be read doesn't fit
// either; the session's error says why. Kinds without names always fit.
bool IsAnySourceColumnMismatched(Ref<Query> query, std::string_view path = {});
// The message for a file that can't stand in for the query's own.
Outcome columnsDiffer(Ref<Query> query, const std::string& path);

// Gives the source's fields to the host's list: name, label, position, size.
Outcome LoadFieldNamesListbox(int list, Ref<Query> query);

}  // namespace engine
