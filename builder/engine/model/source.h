// Data sources: queries with their columns and filters, package sources with the queries made from them, and folders.
#pragma once

#include "builder/engine/expr/calc/sourcekinds.h"
#include "builder/engine/model/object.h"

namespace engine {

struct Association;
struct ColumnName;
struct DatabaseDefinition;
struct SignOn;
struct Visual;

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
// Those in a list.
inline const Index<Query> queriesByName([](Ref<Query> query) { return query->links.next ? Key(query->name) : Key(); });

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
    Ref<Calculation> calculation;
    Text expression;  // as typed
    Ref<Column> timeColumn;
    Ref<ColumnName> boundTo;
    Links<Column> sameName;
    Links<Column> links;
    RECORD(Column, Object, kind, storage, dataClass, origin, dateInput, dateDetail, timeArray, timeArrayStartMonth,
           attribute, scale, decimals, inputScale, offset, width, query, originalName, referenceName, detailLevel,
           calculation, expression, timeColumn, boundTo, sameName, links)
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

// ---- Sources: what queries and package sources have in common. A null one has the defaults.

SourceStatus SourceStatusOf(Ref<Source> source);
bool SourceServer(Ref<Source> source);
bool SourceMultiProcess(Ref<Source> source);
bool SourceUseDeepDrilldown(Ref<Source> source);
bool SourceSetsCurrentPeriod(Ref<Source> source);
// The column that an association of a measure or level names. None of data class Ignore.
Ref<Column> SourceFindElementByAssociation(Ref<Source> source, Ref<Association> association);

// ---- Queries

// All queries: the model's own, and those of a package source in its place. Null gives the first, the last gives null.
Ref<Query> QueryNextQuery(Ref<Query> previous);
int QueryGetIndex(Ref<Query> query);  // in that order; -1 for null
Ref<Query> QueryGetQueryId(std::string_view name);

std::string QueryGetName(Ref<Query> query);
std::string QueryGetClientPath(Ref<Query> query);
std::string QueryGetServerPath(Ref<Query> query);
std::string QueryServerPath(Ref<Query> query);
std::string QueryGetPath(Ref<Query> query);
void QuerySetClientPath(Ref<Query> query, std::string_view path);
void QuerySetServerPath(Ref<Query> query, std::string_view path);
std::string QueryGetColumnsRange(Ref<Query> query);
void QuerySetColumnsRange(Ref<Query> query, std::string_view range);
std::string QueryGetDataRange(Ref<Query> query);
void QuerySetDataRange(Ref<Query> query, std::string_view range);
SourceType QuerySourceType(Ref<Query> query);
void QuerySetSourceType(Ref<Query> query, SourceType type);
CharacterType QueryCharacterType(Ref<Query> query);
char QueryFieldSeparator(Ref<Query> query);
char QueryDecimalPoint(Ref<Query> query);
char QueryThousandPoint(Ref<Query> query);
SourceStatus QueryStatus(Ref<Query> query);
bool QueryServer(Ref<Query> query);
bool QueryPreAggregate(Ref<Query> query);
bool QueryPreSummarized(Ref<Query> query);
bool QueryCanPreAggregate(Ref<Query> query);
TimeArray QueryTimeArrayType(Ref<Query> query);
unsigned QueryTimeArrayStartMonth(Ref<Query> query);
unsigned QueryTimeArraySize(Ref<Query> query);
unsigned timeArraySize(TimeArray type);  // 1 without one
void QuerySetTimeArrayType(Ref<Query> query, TimeArray type, unsigned startMonth);
bool QueryColumnsLoaded(Ref<Query> query);
void QuerySetColumnsLoaded(Ref<Query> query);
void QueryClearColumnsLoaded(Ref<Query> query);
Ref<PackageSource> QueryParent(Ref<Query> query);
void QuerySetParent(Ref<Query> query, Ref<PackageSource> parent);
bool QueryIsFlarelQuery(Ref<Query> query);  // made from a package

// Its database definition.
Ref<DatabaseDefinition> QueryDms(Ref<Query> query);
Ref<SignOn> QueryNextDb(Ref<Query> query, Ref<SignOn> previous);
std::string QueryGetSql(Ref<Query> query);
void QuerySetSql(Ref<Query> query, std::string_view sql);
std::string QueryGetDefaultReportName(Ref<Query> query);
// The SQL of a package query no longer fits its columns and filters: it goes, to be made anew. Without `force` one that
// the user may edit stays, and so does that of a remote package; true when it stays.
bool QuerySetSQLneedsSynch(Ref<Query> query, bool force);
// Reads the query-definition file again.
Outcome QueryKelvaneSyncDms(Ref<Query> query, bool force);
// Whether package queries are made at all; gives what it was.
bool SetGenerateFlarelQuery(bool on);
bool generatesPackageQueries();

// Its columns. By index: one past the end gives the last.
Ref<Column> QueryNextColumn(Ref<Query> query, Ref<Column> previous);
std::uint32_t QueryColumnCount(Ref<Query> query);
Ref<Column> QueryFindColumnByName(Ref<Query> query, std::string_view name);
Ref<Column> QueryFindColumnByOrgName(Ref<Query> query, std::string_view originalName);
Ref<Column> QueryFindColumnByIndex(Ref<Query> query, std::size_t index);
Ref<Column> QueryFindColumnByAssociation(Ref<Query> query, Ref<Association> association);
int QueryGetColumnIndex(Ref<Query> query, Ref<Column> column);  // -1 without a column
void QueryMoveColumn(Ref<Query> query, Ref<Column> column, unsigned position);
void QueryRemoveColumnName(Ref<Column> column);

Ref<Filter> QueryNextFilter(Ref<Query> query, Ref<Filter> previous);
void QueryAddFilter(Ref<Query> query, Ref<Filter> filter);
void QueryRemoveFilter(Ref<Query> query, Ref<Filter> filter);

// The new query is in no list yet. `id` is the one to give, 0 draws one. Null with the session's error.
Ref<Query> QueryCreate(ObjectId id = 0);
char defaultFieldSeparator();
void QueryListLink(Ref<Query> query, unsigned position = LastPosition);  // of the model
void QueryListMove(Ref<Source> source, unsigned position);  // of the model, or of its package
Outcome QueryDelete(Ref<Query> query);

struct QuerySettings {
    Ref<Source> pathOwner;  // the package source that the path belongs to
    std::string name, serverPath, clientPath, dataRange, columnsRange;
    SourceType sourceType = SourceType::DataSource;
    CharacterType characterType = CharacterType::Ansi;
    char fieldSeparator = ',';
    char decimalPoint = '.';
    char thousandsSeparator = ',';
    SourceStatus status = SourceStatus::PopulateCreateDefault;
    bool deepDrillDown = false;
    bool setsCurrentPeriod = true;
    bool preSummarized = false;
    bool onServer = false;
    bool multiProcess = false;
    bool preAggregate = false;
    bool promptForSignOn = true;
};
QuerySettings querySettings(Ref<Query> query);
Outcome QueryVerify(Ref<Query> query, QuerySettings& settings);
Outcome QueryUpdate(Ref<Query> query, const QuerySettings& settings);
Outcome QueryOk(Ref<Query> query, QuerySettings settings);  // checks the name, then updates

// Whether a path will do; asks about a file that is missing or doesn't look like its type.
bool QueryCheckNewPath(Ref<Query> query, std::string_view path, SourceType type);
// What the user changed for one query, offered for all others: directory and location.
void QueryChangeAllDataSource(Ref<Query> query, std::string_view oldClientPath, std::string_view newClientPath,
                              std::string_view oldServerPath, std::string_view newServerPath);
void QueryChangeAllLocation(Ref<Query> query, bool oldOnServer, bool newOnServer);

Ref<Visual> QueryPSCreate();
Ref<Visual> QueryLWCreate();
void QueryLWDelete(Ref<Visual> list);

// ---- Columns. A null one has the defaults.

std::string ColumnGetName(Ref<Column> column);
void ColumnSetName(Ref<Column> column, std::string_view name);
std::string ColumnGetOrgName(Ref<Column> column);  // in the source
void ColumnSetOrgName(Ref<Column> column, std::string_view name);
std::string ColumnGetRefName(Ref<Column> column);  // of the package item
void ColumnSetRefName(Ref<Column> column, std::string_view name);
std::string ColumnGetDegreeofDetailLevelName(Ref<Column> column);
Ref<Query> ColumnQuery(Ref<Column> column);
ColumnStorage ColumnStoreType(Ref<Column> column);
DataClass ColumnDataClass(Ref<Column> column);
Outcome ColumnSetDataClass(Ref<Column> column, DataClass dataClass);
ColumnOrigin ColumnOriginOf(Ref<Column> column);
int ColumnInputScale(Ref<Column> column);
unsigned ColumnScale(Ref<Column> column);
unsigned ColumnDecimals(Ref<Column> column);
std::uint32_t ColumnOffset(Ref<Column> column);
void ColumnSetOffset(Ref<Column> column, std::uint32_t offset);
std::uint32_t ColumnSourceSize(Ref<Column> column);
DateInput ColumnFormat(Ref<Column> column);
DateDetail ColumnDateLevel(Ref<Column> column);
Ref<Calculation> ColumnExpVal(Ref<Column> column);
Outcome ColumnSetExpVal(Ref<Column> column, Ref<Calculation> calculation, bool force = false);
bool ColumnReferencedByCalc(Ref<Column> column, Ref<Calculation> calculation);  // directly or through others

// Time arrays: one column for each month or quarter, the first of which is the head.
TimeArray ColumnTimeArrayType(Ref<Column> column);
unsigned ColumnTimeArrayStartMonth(Ref<Column> column);
Ref<Column> ColumnGetTimeColumn(Ref<Column> column);
bool ColumnIsInArray(Ref<Column> column);
Ref<Column> ColumnFirstArrayMember(Ref<Column> head);
Ref<Column> ColumnNextArrayMember(Ref<Column> member);

// Who uses it. Objects name columns; the same name in several queries serves all of them.
bool ColumnIsUsedByMeasure(Ref<Column> column);
Outcome ColumnIsReferenced(Ref<Column> column);
Ref<Column> ColumnFindFirstByName(std::string_view name);
Ref<Column> ColumnNextUniqueColumn(Ref<Column> previous, std::string_view alongside = {});
Ref<Association> ColumnNextAssociation(Ref<Column> column, Ref<Association> previous);

// The new column belongs to the query, in no place yet. `id` is the one to give, 0 draws one. Null with the session's
// error.
Ref<Column> ColumnCreate(ObjectId id, Ref<Query> query, std::string_view originalName, ColumnOrigin origin);
void ColumnListLink(Ref<Column> column, unsigned position = LastPosition);
void ColumnListMove(Ref<Column> column, unsigned position);
void ColumnRemove(Ref<Column> column);  // without questions
// With the whole time array that it belongs to. `synchronizing`: it is gone from the model that it came from.
Outcome ColumnDelete(Ref<Column> column, bool synchronizing = false);
Ref<Visual> ColumnPSCreate();

struct ColumnSettings {
    std::string name;
    ColumnStorage storage = ColumnStorage::Default;
    DateDetail dateDetail = DateDetail::Unspecified;
    int inputScale = 0;
    std::uint32_t scale = 0;
    std::uint32_t decimals = 0;
    std::uint32_t offset = 0;
    std::uint32_t width = 0;  // 0 keeps the one it has
    DataClass dataClass = DataClass::Default;
    DateInput dateInput = DateInput::Predefined;
    TimeArray timeArray = TimeArray::Off;
    std::string timeColumn;
    unsigned timeArrayStartMonth = 1;
    std::string detailLevel;
    bool force = false;  // its data class changes though calculations use it
};
ColumnSettings columnSettings(Ref<Column> column);
Outcome ColumnVerify(Ref<Column> column, const ColumnSettings& settings);
Outcome ColumnUpdate(Ref<Column> column, const ColumnSettings& settings);
Outcome ColumnOk(Ref<Column> column, const ColumnSettings& settings);  // verifies, then updates

// ---- Elements: columns, package items and attributes alike

SourceKind ElementType(Ref<Column> element);
std::string ElementGetName(Ref<Column> element);
std::string ElementGetOrgName(Ref<Column> element);
void ElementSetOrgName(Ref<Column> element, std::string_view name);
std::string ElementGetRefName(Ref<Column> element);
void ElementSetRefName(Ref<Column> element, std::string_view name);
std::string ElementGetSourceName(Ref<Column> element);  // by which the source knows it
std::uint32_t ElementOffset(Ref<Column> element);
unsigned ElementDecimals(Ref<Column> element);
int ElementInputScale(Ref<Column> element);
unsigned ElementScale(Ref<Column> element);
DataClass ElementDataClass(Ref<Column> element);
DateInput ElementFormat(Ref<Column> element);
Ref<Query> ElementSource(Ref<Column> element);
Ref<Association> ElementNextAssociation(Ref<Column> element, Ref<Association> previous);
void ElementListLink(Ref<Column> element, unsigned position = LastPosition);
// As for columns, without the checks of name, time array and use.
Outcome ElementVerify(Ref<Column> element, const ColumnSettings& settings);
Outcome ElementUpdate(Ref<Column> element, const ColumnSettings& settings);

// ---- Attributes: calculated columns

Ref<Column> AttributeCreate(ObjectId id, Ref<Query> query, std::string_view name, ColumnOrigin origin);
void AttributeListLink(Ref<Column> attribute, unsigned position = LastPosition);
Outcome AttributeDelete(Ref<Column> attribute);
std::string AttributeGetName(Ref<Column> attribute);
std::string AttributeRefName(Ref<Column> attribute);
void AttributeSetRefName(Ref<Column> attribute, std::string_view name);
void AttributeSetOrgName(Ref<Column> attribute, std::string_view name);
std::string AttributeGetExp(Ref<Column> attribute);  // as typed
void AttributeSetExp(Ref<Column> attribute, std::string_view expression);
void AttributeDeleteExp(Ref<Column> attribute);

struct AttributeSettings : ColumnSettings {
    std::string referenceName;  // none: the name
    std::string expression;     // none: stays
};
Outcome AttributeVerify(Ref<Column> attribute, const AttributeSettings& settings);
Outcome AttributeUpdate(Ref<Column> attribute, const AttributeSettings& settings);

// ---- Filters

std::string FilterGetName(Ref<Filter> filter);
std::string FilterGetOrgName(Ref<Filter> filter);
void FilterSetOrgName(Ref<Filter> filter, std::string_view name);
Ref<Query> FilterQuery(Ref<Filter> filter);
void FilterSetQuery(Ref<Filter> filter, Ref<Query> query);
bool FilterGetBooleanAnd(Ref<Filter> filter);
void FilterSetBooleanAnd(Ref<Filter> filter, bool on);
std::string FilterGetExp(Ref<Filter> filter);
void FilterAddExp(Ref<Filter> filter, std::string_view condition);  // replaces the one it has
void FilterDeleteExp(Ref<Filter> filter);

Ref<Filter> FilterCreate(ObjectId id = 0);
void FilterListLink(Ref<Filter> filter, unsigned position = LastPosition);  // of its query
void FilterDelete(Ref<Filter> filter);

struct FilterSettings {
    std::string name, originalName, condition;
    Ref<Query> query;
};
Outcome FilterEditName(Ref<Filter> filter, std::string_view name, Ref<Query> query);
Outcome FilterVerify(Ref<Filter> filter, const FilterSettings& settings);
Outcome FilterUpdate(Ref<Filter> filter, const FilterSettings& settings);

// ---- Folders

Ref<Folder> FolderCreate(ObjectId id = 0);
void FolderDelete(Ref<Folder> folder);
std::string FolderGetName(Ref<Folder> folder);
std::uint32_t FolderItemCount(Ref<Folder> folder);
bool FolderIsExpanded(Ref<Folder> folder);
// Walks the items; the cursor is null before the first and after the last.
Ref<Object> FolderNextItem(Ref<Folder> folder, Ref<FolderItem>& cursor);
Ref<Folder> FolderNextSubFolder(Ref<Folder> folder, Ref<Folder> previous);
Ref<Object> FolderObject(Ref<FolderItem> item);
void FolderAddItem(Ref<Folder> folder, Ref<Object> object);
void FolderRemoveItem(Ref<Folder> folder, Ref<Object> object);
bool FolderExpand(Ref<Folder> folder);  // a package's folder fills itself
bool FolderCollapse(Ref<Folder> folder);

}  // namespace engine
