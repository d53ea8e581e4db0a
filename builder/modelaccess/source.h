// Data sources of every kind, their columns and filters, and sign-ons of databases. Their settings stand in settings.h,
// what a kind of source has in sourcekinds.h, and sourcerows.h reads rows.
#pragma once

#include "builder/modelaccess/list.h"

namespace modelaccess {

class LwColumn;
class LwFilter;
class LwSignOn;
struct ColumnSettings;
struct Filter;
struct SignOnSettings;
struct SourceSettings;

// A field that a source has, whether or not the model has a column for it.
struct SourceField {
    std::string name{}, label{};
    std::uint32_t position = 0, width = 0;  // in each row, counted from 0; the width only where fields have fixed ones
    ColumnStorage storage = ColumnStorage::Default;
    DataClass dataClass = DataClass::Default;
    int inputScale = 0;
    unsigned scale = 0;  // decimals that a database's numbers have
};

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
    }                                // that were made from a package
    LwDataSource package() const;    // that it was made from; empty for others
    unsigned timeArraySize() const;  // rows that a record makes: 1, 4 or 12
    bool canPreAggregate() const;    // its database can add up its rows

    // Sources get their columns from what they read; those of fixed width, and calculations, are made one by one.
    Edit<LwColumn> newColumn() const;
    Edit<LwFilter> newFilter() const;  // of a query from a package

    // Names the file that it reads in another way. Reads nothing, so that it can't fail.
    void nameFile(const std::string& path) const;

    // ---- Its columns beside what the source has by now

    std::vector<SourceField> fields() const;  // reads the source
    // The columns that find no field of their name and place any more. Without `fields` it reads the source.
    std::vector<LwColumn> mismatched(const std::vector<SourceField>& fields) const;
    bool isMismatched() const;
    // A column for a field, before the one at this place.
    LwColumn addColumn(const SourceField& field, std::size_t place = ~std::size_t{0}) const;
    // Columns whose fields have moved follow them, those of missing ones go, new ones come. Reads the source.
    void matchColumns() const;
    // Columns that are named like dates of other sources are read in the format of those, when that fits the first row.
    void readDatesLikeOthers() const;
};

// How an object uses a column.
enum class ColumnUse : std::uint8_t {
    Level = 1,
    OrderBy,
    Label,
    Description,
    CategoryCode,
    ShortName,
    Measure,
    Dimension,
    Currency,
    DrillThrough,
};
struct ColumnUser {
    ColumnUse use = ColumnUse::Level;
    LwObject object{};
};

// How a measure must keep a column's numbers, so that none is cut.
struct NumberForm {
    MeasureStorage storage = MeasureStorage::Default;  // whole numbers
    unsigned decimals = 0;
};

// A column of a source, a calculated column, or an item of a package.
class LwColumn
    : public HandleOf<ObjectType::Element, ObjectType::Column, ObjectType::CalculatedColumn, ObjectType::Attribute> {
  public:
    using Settings = ColumnSettings;
    using HandleOf::HandleOf;

    LwDataSource source() const;
    std::vector<ColumnUser> users() const;       // none when its data class is Ignore
    NumberForm measureStorage() const;           // looks at the source's first rows
    bool isInMeasureQuery() const;               // of a package
    void match(const SourceField& field) const;  // reads this field from now on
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

    bool isInDirectory() const;  // the security directory has a sign-on for a database of this name
};

// The tables and named ranges of a file.
std::vector<std::string> dataRanges(const std::string& path, SourceType type);
// The kinds of databases that this machine can open. Sign-ons name one; their connection text is ODBC's own.
std::vector<std::string> databaseKinds();

}  // namespace modelaccess
