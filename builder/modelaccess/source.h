// Data sources of every kind, their columns and filters, and sign-ons of databases. Their settings stand in settings.h.
#pragma once

#include "builder/modelaccess/list.h"

namespace modelaccess {

class LwColumn;
class LwFilter;
struct ColumnSettings;
struct Filter;
struct SignOnSettings;
struct SourceSettings;

// A file, table, database query or package; `kind()` and the settings' type tell which.
class LwDataSource : public HandleOf<ObjectType::Source, ObjectType::CrosstabQuery, ObjectType::DatabaseQuery,
                                     ObjectType::FileQuery, ObjectType::DefinitionQuery, ObjectType::KelvaneModel,
                                     ObjectType::KelvaneQuery, ObjectType::PackageQuery, ObjectType::PackageSource> {
  public:
    using Settings = SourceSettings;
    using HandleOf::HandleOf;

    ObjectList<LwColumn> columns() const { return {*this, ObjectType::Column}; }
    ObjectList<LwFilter> filters() const { return {*this, ObjectType::Filter}; }
    ObjectList<LwDataSource> queries() const {
        return {*this, ObjectType::PackageQuery};
    }  // that were made from a package

    // Sources get their columns from what they read; those of fixed width, and calculations, are made one by one.
    Edit<LwColumn> newColumn() const;
};

// A column of a source, a calculated column, or an item of a package.
class LwColumn
    : public HandleOf<ObjectType::Element, ObjectType::Column, ObjectType::CalculatedColumn, ObjectType::Attribute> {
  public:
    using Settings = ColumnSettings;
    using HandleOf::HandleOf;
};

class LwFilter : public HandleOf<ObjectType::Filter> {
  public:
    using Settings = Filter;
    using HandleOf::HandleOf;
};

class LwSignOn : public HandleOf<ObjectType::SignOn> {
  public:
    using Settings = SignOnSettings;
    using HandleOf::HandleOf;
};

}  // namespace modelaccess
