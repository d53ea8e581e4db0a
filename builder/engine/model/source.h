// Data sources: queries with their columns and filters, package sources with the queries made from them, and folders.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

struct DatabaseDefinition;
struct ItemObject;

enum class SourceKind : std::uint8_t { None, Package, Query };
enum class SourceType : std::uint8_t {
    None,
    DelimitedWithNames,
    Delimited,
    Package,
    DataSource,  // a query-definition file or a database
    Access,
    AccessQuery,
    DBase,
    Paradox,
    LotusCrosstab,
    ExcelCrosstab,
    LotusDatabase,
    ExcelDatabase,
    PortableFile,
    FoxPro,
    Clipper,
    FixedText,
    FixedTextWithoutLineEnds,
    Dictionary,
    ManualSql,
    PackageRecord,
    KelvaneQuery,
};
// Whether the source makes categories (Populate) and gives data to cubes (Create; Default: when it has a measure).
enum class SourceStatus : std::uint8_t {
    None,
    Neither,
    PopulateOnly,
    CreateDefault,
    PopulateCreateDefault,
    CreateWhenPopulating,
    PopulateCreateWhenPopulating,
    CreateOnly,
    PopulateCreate,
};
enum class CharacterType : std::uint8_t { None, Default, Oem, Ansi, Multibyte };
enum class TimeArray : std::uint8_t { None, Off, Quarter, Month, Month13, Quarter6, Month18, Quarter8, Month24 };

struct PackageSource;

struct Source : Object {
    SourceKind kind = SourceKind::None;
    SourceType sourceType = SourceType::DataSource;
    SourceStatus status = SourceStatus::PopulateCreateDefault;
    bool onServer = false;
    bool setsCurrentPeriod = true;
    bool multiProcess = false;
    bool deepDrillDown = false;
    Tag clientPath;
    Tag serverPath;
    Links<Source> links;  // the model's sources, or the queries of a package source
    RECORD(Source, Object, kind, sourceType, status, onServer, setsCurrentPeriod, multiProcess, deepDrillDown,
           clientPath, serverPath, links)
};

struct Column;
struct Filter;

struct Query : Source {
    TimeArray timeArray = TimeArray::Off;
    std::uint8_t timeArrayStartMonth = 1;
    bool preAggregate = false;
    bool preSummarized = false;
    bool columnsLoaded = false;
    CharacterType characterType = CharacterType::Ansi;
    char decimalPoint = '.';
    char thousandsSeparator = ',';
    Tag fieldSeparator;
    Tag columnsRange;
    Tag dataRange;
    Ref<DatabaseDefinition> database;
    Ref<PackageSource> parent;
    Ref<Column> columns;
    Ref<Filter> filters;
    std::uint32_t columnCount = 0;
    RECORD(Query, Source, timeArray, timeArrayStartMonth, preAggregate, preSummarized, columnsLoaded, characterType,
           decimalPoint, thousandsSeparator, fieldSeparator, columnsRange, dataRange, database, parent, columns,
           filters, columnCount)
};

struct Folder;
struct PackageSource : Source {
    bool open = false;
    bool remote = false;  // never made anew by itself
    Tag description;
    Tag repository;
    Tag package;
    Ref<Folder> rootFolder;
    Ref<Source> queries;
    RECORD(PackageSource, Source, open, remote, description, repository, package, rootFolder, queries)
};
inline constexpr List packageQueries{&PackageSource::queries, &Source::links};

enum class ColumnStorage : std::uint8_t { None, Default, Int16, Int32, Float64, Text };
enum class DataClass : std::uint8_t { None, Default, Description, Date, Quantity, Ignore, Member };
enum class ColumnOrigin : std::uint8_t { None, Source, Generated, Calculated, Manual };
enum class DateInput : std::uint8_t { None, Predefined, Ymd, Dmy, Mdy, Ym, My, Y };
enum class DateDetail : std::uint8_t { None, Unspecified, Year, Quarter, Month, Week, Day };

// A column of a source, a calculated column (attribute), or an item of a package.
struct Column : Object {
    SourceKind kind = SourceKind::Query;  // Package: a column of a package query
    ColumnStorage storage = ColumnStorage::Default;
    DataClass dataClass = DataClass::Default;
    ColumnOrigin origin = ColumnOrigin::None;
    DateInput dateInput = DateInput::Predefined;
    DateDetail dateDetail = DateDetail::Unspecified;
    TimeArray timeArray = TimeArray::Off;
    std::uint8_t timeArrayStartMonth = 1;
    bool attribute = false;
    std::uint8_t scale = 0;
    std::uint8_t decimals = 0;
    std::int8_t inputScale = 0;
    std::uint32_t offset = 0;
    std::uint32_t width = 1;
    Ref<Query> query;
    Tag originalName;
    Tag referenceName;
    Tag detailLevel;  // the level that the column tells of in a pre-summarized query
    Ref<ItemObject> item;
    Ref<Calculation> calculation;
    Text expression;  // as typed
    Ref<Column> timeColumn;
    Links<Column> links;
    RECORD(Column, Object, kind, storage, dataClass, origin, dateInput, dateDetail, timeArray, timeArrayStartMonth,
           attribute, scale, decimals, inputScale, offset, width, query, originalName, referenceName, detailLevel, item,
           calculation, expression, timeColumn, links)
};
inline constexpr List columnsOf{&Query::columns, &Column::links};
inline const Index<Column> columnsByName([](Ref<Column> column) { return Key(column->query, column->name); });

struct Filter : Object {
    bool combineWithAnd = true;
    Ref<Query> query;
    Text condition;
    Tag originalName;
    Links<Filter> links;
    RECORD(Filter, Object, combineWithAnd, query, condition, originalName, links)
};
inline constexpr List filtersOf{&Query::filters, &Filter::links};

struct FolderItem {
    Ref<Object> item;
    Links<FolderItem> links;
    ROOT_RECORD(FolderItem, item, links)
};
struct Folder : Object {
    bool expanded = false;
    Tag packagePath;
    std::uint32_t itemCount = 0;
    Ref<FolderItem> items;
    Links<Folder> links;
    RECORD(Folder, Object, expanded, packagePath, itemCount, items, links)
};
inline constexpr List folderItems{&Folder::items, &FolderItem::links};

}  // namespace engine
