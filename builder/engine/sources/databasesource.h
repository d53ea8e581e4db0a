// Queries that read a database: where the connection and the SQL come from, and signing on.
#pragma once

#include "builder/engine/sources/datasource.h"
#include "builder/engine/sources/querydefinition.h"

namespace engine {

bool isDatabase(SourceType kind);

// Adds what a query's database definition says to what its reader needs to know. Other kinds stay as they are.
Outcome addDatabase(Ref<Query> query, SourceSpec& spec);
// Opens a source, and again when the database refuses the user and he signs on anew.
Outcome openSigningOn(Ref<Query> query, SourceSpec& spec, const std::function<Outcome(const SourceSpec&)>& open);

// Gives the fields of a query with a definition file the names that they have there.
Outcome nameFields(Ref<Query> query, const std::string& path, std::vector<FieldDescription>& fields);
// Asks the user when the file names another number of columns than the database gives.
bool agreesToColumns(Ref<Query> query, std::size_t fields);

// Takes over the decimals that the database's columns have now, also into the measures that read them.
Outcome UpdateSourceColumnScalesQuery(Ref<Query> query);

}  // namespace engine
