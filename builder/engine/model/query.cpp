// Queries: what they are, where they stand, and finding their columns.
#include "builder/engine/model/association.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/model/sourceedit.h"
#include "builder/engine/session/paths.h"

namespace engine {
namespace {

// A Kelvane query has the paths of the source that it lies in.
Ref<Source> pathOwner(Ref<Query> query) {
    // Getters and setters of both paths come through here. Setting the path of one Kelvane query
    // with a parent therefore changes it for the other Kelvane queries of that parent as well. A
    // query of another type keeps its own paths even when it has a parent.
    const bool fromParent = query && query->sourceType == SourceType::KelvaneQuery && query->parent;
    return fromParent ? Ref<Source>(query->parent) : Ref<Source>(query);
}
void setPath(Ref<Source> source, Tag Source::*field, std::string_view path) {
    // An equal path ends here, so that the record is not edited and the source is not noted as
    // changed for nothing.
    if (((*source).*field).view() == path) return;
    setTag(edit(source).*field, path);
    noteChanged(source);
}

// A source that is itself a query stands for itself, a package for its first query. The result is
// null for a package without queries, and the caller has to go on to the next source.
Ref<Query> firstIn(Ref<Source> source) {
    const Ref<Query> query = as<Query>(source);
    return query ? query : as<Query>(packageQueries.first(as<PackageSource>(source)));
}

}  // namespace

SourceStatus SourceStatusOf(Ref<Source> source) {
    return fieldOf(source, &Source::status, SourceStatus::PopulateCreateDefault);
}
bool SourceServer(Ref<Source> source) {
    return fieldOf(source, &Source::onServer);
}
bool SourceMultiProcess(Ref<Source> source) {
    return fieldOf(source, &Source::multiProcess);
}
bool SourceUseDeepDrilldown(Ref<Source> source) {
    return fieldOf(source, &Source::deepDrillDown);
}
bool SourceSetsCurrentPeriod(Ref<Source> source) {
    return fieldOf(source, &Source::setsCurrentPeriod, true);
}

// A query is searched directly. Of the package sources, only those of type Package are searched,
// query by query in list order, and the first hit wins. Any other source gives null.
Ref<Column> SourceFindElementByAssociation(Ref<Source> source, Ref<Association> association) {
    if (const Ref<Query> query = as<Query>(source)) return QueryFindColumnByAssociation(query, association);
    const Ref<PackageSource> package = as<PackageSource>(source);
    if (!package || package->sourceType != SourceType::Package) return {};
    for (Ref<Source> query : packageQueries.of(package))
        if (const Ref<Column> item = QueryFindColumnByAssociation(as<Query>(query), association)) return item;
    return {};
}

// Walks the queries in the order of the model's sources, with those of a package in the package's
// place. With sources A, P (holding Q1 and Q2), an empty package E and B, the calls give A, Q1,
// Q2, B and then null.
Ref<Query> QueryNextQuery(Ref<Query> previous) {
    Ref<Source> source = previous;
    if (previous && previous->parent) {
        if (const Ref<Source> next = packageQueries.next(previous->parent, previous)) return as<Query>(next);
        // After the last query of a package the walk goes on from the package, because a query
        // with a parent is linked in the package's list and not in the model's.
        source = previous->parent;
    }
    while ((source = ApplicationNextSource(source)))
        if (const Ref<Query> query = firstIn(source)) return query;
    return {};
}

// Counts from zero in the order of QueryNextQuery, starting over at each call. Null gives -1. A
// query that the walk does not meet gets the number of queries walked, so with three listed
// queries it gets 3, not -1.
int QueryGetIndex(Ref<Query> query) {
    if (!query) return -1;
    int index = 0;
    for (Ref<Query> other; (other = QueryNextQuery(other)) && other != query;) ++index;
    return index;
}

Ref<Query> QueryGetQueryId(std::string_view name) {
    return name.empty() ? Ref<Query>() : queriesByName.find(Key(findTag(name)));
}

std::string QueryGetName(Ref<Query> query) {
    return textOf(query, &Query::name);
}
std::string QueryGetClientPath(Ref<Query> query) {
    return textOf(pathOwner(query), &Source::clientPath);
}
std::string QueryGetPath(Ref<Query> query) {
    return QueryGetClientPath(query);
}
std::string QueryGetServerPath(Ref<Query> query) {
    return textOf(pathOwner(query), &Source::serverPath);
}
std::string QueryServerPath(Ref<Query> query) {
    return QueryGetServerPath(query);
}
void QuerySetClientPath(Ref<Query> query, std::string_view path) {
    setPath(pathOwner(query), &Source::clientPath, path);
}
void QuerySetServerPath(Ref<Query> query, std::string_view path) {
    setPath(pathOwner(query), &Source::serverPath, path);
}
std::string QueryGetColumnsRange(Ref<Query> query) {
    return textOf(query, &Query::columnsRange);
}
void QuerySetColumnsRange(Ref<Query> query, std::string_view range) {
    changeName(query, &Query::columnsRange, range);
}
std::string QueryGetDataRange(Ref<Query> query) {
    return textOf(query, &Query::dataRange);
}
void QuerySetDataRange(Ref<Query> query, std::string_view range) {
    changeName(query, &Query::dataRange, range);
}
SourceType QuerySourceType(Ref<Query> query) {
    return fieldOf(query, &Query::sourceType, SourceType::Delimited);
}
void QuerySetSourceType(Ref<Query> query, SourceType type) {
    change(query, &Query::sourceType, type);
}
CharacterType QueryCharacterType(Ref<Query> query) {
    return fieldOf(query, &Query::characterType, CharacterType::Ansi);
}
char QueryFieldSeparator(Ref<Query> query) {
    if (!query) return defaultFieldSeparator();
    const std::string_view separator = query->fieldSeparator.view();
    // Only the first character counts: "||" gives '|'. A query with an empty separator gives a
    // blank, whereas no query at all gives the default separator above.
    return separator.empty() ? ' ' : separator.front();
}
char QueryDecimalPoint(Ref<Query> query) {
    return fieldOf(query, &Query::decimalPoint, SystemDefaultDecimalPoint());
}
char QueryThousandPoint(Ref<Query> query) {
    return fieldOf(query, &Query::thousandsSeparator, SystemDefaultThousandSep());
}
SourceStatus QueryStatus(Ref<Query> query) {
    return SourceStatusOf(query);
}
bool QueryServer(Ref<Query> query) {
    return SourceServer(query);
}
bool QueryPreAggregate(Ref<Query> query) {
    return fieldOf(query, &Query::preAggregate, true);
}
bool QueryPreSummarized(Ref<Query> query) {
    return fieldOf(query, &Query::preSummarized, true);
}
// One column that a measure uses is enough, but the query must lie in a source of type Package. A
// free-standing query gives false whatever its columns are.
bool QueryCanPreAggregate(Ref<Query> query) {
    if (!QueryIsFlarelQuery(query)) return false;
    for (Ref<Column> column : columnsOf.of(query))
        if (ColumnIsUsedByMeasure(column)) return true;
    return false;
}
TimeArray QueryTimeArrayType(Ref<Query> query) {
    return fieldOf(query, &Query::timeArray, TimeArray::Off);
}
unsigned QueryTimeArrayStartMonth(Ref<Query> query) {
    return fieldOf(query, &Query::timeArrayStartMonth, 1);
}
unsigned QueryTimeArraySize(Ref<Query> query) {
    return timeArraySize(QueryTimeArrayType(query));
}
void QuerySetTimeArrayType(Ref<Query> query, TimeArray type, unsigned startMonth) {
    change(query, &Query::timeArray, type);
    // The cast keeps eight bits, so the month must fit in them: 257 would be stored as 1.
    change(query, &Query::timeArrayStartMonth, static_cast<std::uint8_t>(startMonth));
}
bool QueryColumnsLoaded(Ref<Query> query) {
    return fieldOf(query, &Query::columnsLoaded);
}
void QuerySetColumnsLoaded(Ref<Query> query) {
    change(query, &Query::columnsLoaded, true);
}
// The query must not be null here. The flag is tested first so that a record that has it cleared
// already is not opened for editing.
void QueryClearColumnsLoaded(Ref<Query> query) {
    if (query->columnsLoaded) edit(query).columnsLoaded = false;
}
Ref<PackageSource> QueryParent(Ref<Query> query) {
    return fieldOf(query, &Query::parent);
}
// Sets only the query's own reference and links it into no list. QueryListLink reads the parent to
// choose the list, so the parent has to be set before that call.
void QuerySetParent(Ref<Query> query, Ref<PackageSource> parent) {
    if (query->parent != parent) edit(query).parent = parent;
}
// Having a parent is not enough: a query in a package source of another type gives false. The
// answer decides how QueryFindColumnByAssociation matches columns.
bool QueryIsFlarelQuery(Ref<Query> query) {
    const Ref<PackageSource> parent = QueryParent(query);
    return parent && parent->sourceType == SourceType::Package;
}

Ref<DatabaseDefinition> QueryDms(Ref<Query> query) {
    return fieldOf(query, &Query::database);
}
Ref<SignOn> QueryNextDb(Ref<Query> query, Ref<SignOn> previous) {
    return DmsNextDb(QueryDms(query), previous);
}
std::string QueryGetSql(Ref<Query> query) {
    const Ref<DatabaseDefinition> definition = QueryDms(query);
    return definition ? definition->sql.str() : std::string();
}
void QuerySetSql(Ref<Query> query, std::string_view sql) {
    const Ref<DatabaseDefinition> definition = QueryDms(query);
    // Without a database definition there is nowhere to keep the text, and the call does nothing.
    // The same text again causes neither a change note nor a repaint.
    if (!definition || definition->sql.view() == sql) return;
    setText(edit(definition).sql, sql);
    noteChanged(query);
    repaint({VisualKind::QuerySheet, VisualKind::QueryList});
}
std::string QueryGetDefaultReportName(Ref<Query> query) {
    return textOf(QueryDms(query), &DatabaseDefinition::reportName);
}

// ---- Columns and filters

Ref<Column> QueryNextColumn(Ref<Query> query, Ref<Column> previous) {
    return nextIn(columnsOf, query, previous);
}
std::uint32_t QueryColumnCount(Ref<Query> query) {
    return fieldOf(query, &Query::columnCount);
}
Ref<Column> QueryFindColumnByName(Ref<Query> query, std::string_view name) {
    return query && !name.empty() ? columnsByName.find({query, findTag(name)}) : Ref<Column>();
}
Ref<Column> QueryFindColumnByOrgName(Ref<Query> query, std::string_view originalName) {
    const Tag wanted = findTag(originalName);
    // The test of the tag matters: a null tag would equal that of a column without an original
    // name, and the search would return such a column.
    if (query && wanted)
        for (Ref<Column> column : columnsOf.of(query))
            if (column->originalName == wanted) return column;
    return {};
}
// Counts from zero. An index past the end gives the last column instead of null: in a query of
// three columns, index 1 gives the second and index 7 the third.
Ref<Column> QueryFindColumnByIndex(Ref<Query> query, std::size_t index) {
    if (!query) return {};
    for (Ref<Column> column : columnsOf.of(query))
        if (index-- == 0) return column;
    return columnsOf.last(query);
}

// What the association's reference is compared with depends on the query. Outside a package it is
// the column's name, found through the index. In a package it is the column's reference name,
// found by going through the columns in order.
Ref<Column> QueryFindColumnByAssociation(Ref<Query> query, Ref<Association> association) {
    if (!query || !association || !association->reference) return {};
    Ref<Column> found;
    if (!QueryIsFlarelQuery(query)) {
        found = columnsByName.find({query, association->reference});
    } else {
        for (Ref<Column> column : columnsOf.of(query))
            if (column->referenceName == association->reference) {
                found = column;
                break;
            }
    }
    // An ignored column counts as not found. The loop above stops at the first match before the
    // data class is looked at, so a later column with the same reference name is not tried in its
    // place.
    return found && found->dataClass != DataClass::Ignore ? found : Ref<Column>();
}

// The position from zero, or -1 when either argument is null or the column is not in this query's
// list.
int QueryGetColumnIndex(Ref<Query> query, Ref<Column> column) {
    int index = 0;
    if (query && column)
        for (Ref<Column> other : columnsOf.of(query)) {
            if (other == column) return index;
            ++index;
        }
    return -1;
}
void QueryMoveColumn(Ref<Query> query, Ref<Column> column, unsigned position) {
    moveTo(columnsOf, query, column, position);
    repaint({VisualKind::QueryList});
    ObjectNoteUpdate(column, UpdateAction::ColumnList);
}
// The index is searched by query and name together, so a column has to leave it before either of
// them changes.
void QueryRemoveColumnName(Ref<Column> column) {
    columnsByName.remove(column);
}

Ref<Filter> QueryNextFilter(Ref<Query> query, Ref<Filter> previous) {
    return nextIn(filtersOf, query, previous);
}
// The filter's reference to its query is set along with the list entry, and the two must agree. A
// changed set of filters also marks the query's SQL as needing to be brought into line.
void QueryAddFilter(Ref<Query> query, Ref<Filter> filter) {
    if (filter->query != query) edit(filter).query = query;
    filtersOf.addLast(query, filter);
    QuerySetSQLneedsSynch(query, true);
}
// The filter only leaves the list. Its record is not dropped and its reference to the query stays,
// so the caller has to deal with both.
void QueryRemoveFilter(Ref<Query> query, Ref<Filter> filter) {
    filtersOf.remove(query, filter);
    QuerySetSQLneedsSynch(query, true);
}

// ---- Lists and windows

void QueryListLink(Ref<Query> query, unsigned position) {
    // The parent decides where the query stands: in its package's list, or among the model's
    // sources and then also in the data sources folder if there is one.
    if (query->parent) {
        addAt(packageQueries, query->parent, query, position);
    } else {
        addAt(modelSources, session().application, query, position);
        if (const Ref<Folder> folder = ApplicationGetDataSourcesFolder()) FolderAddItem(folder, query);
    }
    // From here on QueryGetQueryId can find the query, so its name has to be set before it is
    // linked.
    queriesByName.add(query);
    repaint({VisualKind::QueryList});
    // This comes last, when the query stands in its list and in the name index and can be reached
    // through both.
    for (Ref<Column> column : columnsOf.of(query)) tellNamers(column);
}

void QueryListMove(Ref<Source> source, unsigned position) {
    // The argument can be a package too. The cast then gives null, and the package moves among the
    // model's sources just as a query without a parent does.
    if (const auto query = as<Query>(source); query && query->parent)
        moveTo(packageQueries, query->parent, source, position);
    else
        moveTo(modelSources, session().application, source, position);
    repaint({VisualKind::QueryList});
    ObjectNoteUpdate(source, UpdateAction::SourceList);
}

Ref<Visual> QueryPSCreate() {
    return windowOf(VisualKind::QuerySheet);
}
Ref<Visual> QueryLWCreate() {
    return windowOf(VisualKind::QueryList);
}
void QueryLWDelete(Ref<Visual> list) {
    removeWindow(list);
}

}  // namespace engine
