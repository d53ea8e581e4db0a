// Dimensions, levels, measures and currency tables name their columns. All columns of a name, and all associations that
// name them, hang on one record, so that neither side has to search the model for the other.
#pragma once

#include "builder/engine/model/association.h"
#include "builder/engine/model/source.h"

namespace engine {

struct ColumnName {
    Tag name;
    Ref<Column> columns;
    Ref<Association> associations;
    ROOT_RECORD(ColumnName, name, columns, associations)
};
inline const Index<ColumnName> columnNames([](Ref<ColumnName> record) { return Key(record->name); });
inline constexpr List columnsNamed{&ColumnName::columns, &Column::sameName};
inline constexpr List associationsNaming{&ColumnName::associations, &Association::sameReference};

// To be called after the name by which the others know it has changed: a column's name, or its reference name if it
// belongs to a package query. `gone`: it is about to be deleted.
void bindColumn(Ref<Column> column, bool gone = false);
void bindAssociation(Ref<Association> association, bool gone = false);

}  // namespace engine
