// Making, checking, changing and deleting queries.
#include <algorithm>
#include <fstream>

#include "builder/engine/model/association.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/model/services.h"
#include "builder/engine/model/sourceedit.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/session/paths.h"
#include "builder/language/preferences.h"

namespace engine {
namespace {

bool generatePackageQueries = false;

bool hasDefinitionFile(SourceType type) {
    return type == SourceType::DataSource || type == SourceType::KelvaneQuery;
}

bool exists(std::string_view path) {
    return ModelFileExists(SetFullSourcePathName(path));
}

Outcome checkName(Ref<Query> query, std::string_view text) {
    const std::string name = cleanName(text);
    if (name.empty()) return MessageId::DataSourceNameNeeded;
    const Ref<Query> other = QueryGetQueryId(name);
    bool taken = other && other != query;
    for (Ref<Source> source : modelSources.of(session().application))
        taken = taken || (source->kind == SourceKind::Package && source->sourceType != SourceType::Package &&
                          source->name.view() == name);
    return taken ? MessageId::DataSourceNameTaken : MessageId::None;
}

// The file of a model that was read together with its sources lies beside them.
void completeClientPath(QuerySettings& settings) {
    const Ref<Source> owner = settings.pathOwner;
    if (owner && owner->sourceType == SourceType::PackageRecord &&
        settings.sourceType == SourceType::DelimitedWithNames)
        settings.clientPath = directoryOf(owner->clientPath.view()) + fileNameOf(settings.clientPath);
}

void setName(Ref<Query> query, std::string_view text) {
    const std::string name = cleanName(text);
    if (query->name.view() == name) return;
    queriesByName.remove(query);
    changeName(query, &Query::name, name, {VisualKind::QuerySheet, VisualKind::QueryList});
    queriesByName.add(query);
}

Outcome readDefinition(Ref<Query> query, const std::string& definitionPath, const std::string& dataPath,
                       const std::string& dataRange) {
    if (!sourceServices().readDefinition) return MessageId::NoQueryDefinition;
    if (!query->database) edit(query).database = makeDatabaseDefinition(query);
    return sourceServices().readDefinition(query, query->database, definitionPath, dataPath, dataRange);
}

void dropDatabase(Ref<Query> query) {
    if (const Ref<DatabaseDefinition> definition = query->database) {
        edit(query).database = nullptr;
        deleteDatabaseDefinition(definition);
    }
}

Outcome update(Ref<Query> query, const QuerySettings& settings) {
    const bool typeChanged = query->sourceType != settings.sourceType;
    const bool ofKelvane = settings.sourceType == SourceType::KelvaneQuery;
    const bool oldDeep = query->deepDrillDown, oldPreAggregate = query->preAggregate;
    QuerySetSourceType(query, settings.sourceType);
    const bool readsDefinition = hasDefinitionFile(settings.sourceType) && !settings.clientPath.empty() &&
                                 !session().batchSpecifications && (!ofKelvane || typeChanged);
    const std::string definitionPath = ofKelvane ? QueryGetClientPath(query) : settings.clientPath;
    if (readsDefinition) TRY(readDefinition(query, definitionPath, settings.serverPath, settings.dataRange));

    setName(query, settings.name);
    if (!ofKelvane) {
        QuerySetClientPath(query, settings.clientPath);
        QuerySetServerPath(query, settings.serverPath);
    }
    QuerySetDataRange(query, settings.dataRange);
    QuerySetColumnsRange(query, settings.columnsRange);
    if (query->fieldSeparator.view() != std::string_view(&settings.fieldSeparator, 1)) {
        // Not a name: it may be a blank.
        setTag(edit(query).fieldSeparator, std::string_view(&settings.fieldSeparator, 1));
        noteChanged(query);
    }
    change(query, &Query::characterType, settings.characterType);
    change(query, &Query::decimalPoint, settings.decimalPoint);
    change(query, &Query::thousandsSeparator, settings.thousandsSeparator);
    change(query, &Query::deepDrillDown, settings.deepDrillDown);
    change(query, &Query::setsCurrentPeriod, settings.setsCurrentPeriod);
    change(query, &Query::onServer, settings.onServer);
    change(query, &Query::preSummarized, settings.preSummarized);
    change(query, &Query::status, settings.status);
    change(query, &Query::multiProcess, settings.multiProcess);
    change(query, &Query::preAggregate, settings.preAggregate);

    const bool ofPackage = QueryIsFlarelQuery(query);
    if ((ofPackage && oldDeep != settings.deepDrillDown) || oldPreAggregate != settings.preAggregate)
        QuerySetSQLneedsSynch(query, true);
    if (ofPackage && !query->columnsLoaded && generatesPackageQueries() && sourceServices().generateQueries)
        return sourceServices().generateQueries(query->parent);

    if (!hasDefinitionFile(settings.sourceType))
        dropDatabase(query);
    else if (!query->database)
        edit(query).database = makeDatabaseDefinition(query);
    if (query->database && !definitionPath.empty()) DmsSetRvrName(query->database, definitionPath);
    repaint({VisualKind::ColumnSheet, VisualKind::CubeSheet, VisualKind::DataSourceList, VisualKind::DataSourceSheet,
             VisualKind::DimensionMap, VisualKind::DimensionSheet, VisualKind::LevelSheet, VisualKind::MeasureSheet,
             VisualKind::QuerySheet, VisualKind::QueryList});
    return MessageId::None;
}

// A fixed-width file that has line ends although its type says that it has none.
bool hasLineEnds(const std::string& path) {
    constexpr std::size_t Looked = 2048;
    constexpr char EndOfFile = 26;
    std::string start(Looked, '\0');
    std::ifstream file(path, std::ios::binary);
    file.read(start.data(), Looked);
    start.resize(static_cast<std::size_t>(file.gcount()));
    return std::string_view(start).substr(0, start.find(EndOfFile)).find("\r\n") != std::string_view::npos;
}

// Takes the paths of all other queries along when the user has moved the files of one. False when he stops it.
bool moveOthers(Ref<Query> query, std::string_view from, std::string_view to, std::string (*get)(Ref<Query>),
                void (*set)(Ref<Query>, std::string_view), bool& agreed) {
    const std::string before = directoryOf(from), now = directoryOf(to);
    if (before == now) return true;
    for (Ref<Query> other; (other = QueryNextQuery(other));) {
        const std::string path = get(other);
        if (other == query || path.empty() || directoryOf(path) != before) continue;
        if (!agreed && !userAgrees(MessageId::ApplyPathToAllSources, query)) return false;
        agreed = true;
        const std::string moved = now + fileNameOf(path);
        if (!exists(moved)) {
            if (!userAgrees({MessageId::DataSourceNotFoundContinue, moved}, other)) return false;
        }
        set(other, moved);
    }
    return true;
}

}  // namespace

char defaultFieldSeparator() {
    const char separator = language::GetPrefStructPtr()->listSeparator;
    return separator == '\0' ? ',' : separator;
}

Ref<Query> QueryCreate(ObjectId id) {
    const Ref<Query> query = createObject<Query>(ObjectType::Query, id);
    if (!query) {
        session().backOut = true;
        return {};
    }
    Query& fields = edit(query);
    fields.kind = SourceKind::Query;
    fields.decimalPoint = SystemDefaultDecimalPoint();
    fields.thousandsSeparator = SystemDefaultThousandSep();
    const char separator = defaultFieldSeparator();
    setTag(fields.fieldSeparator, std::string_view(&separator, 1));
    ++edit(session().application).queryCount;
    noteChanged(query);
    return query;
}

QuerySettings querySettings(Ref<Query> query) {
    return {.pathOwner = {},
            .name = QueryGetName(query),
            .serverPath = QueryGetServerPath(query),
            .clientPath = QueryGetClientPath(query),
            .dataRange = QueryGetDataRange(query),
            .columnsRange = QueryGetColumnsRange(query),
            .sourceType = QuerySourceType(query),
            .characterType = QueryCharacterType(query),
            .fieldSeparator = QueryFieldSeparator(query),
            .decimalPoint = QueryDecimalPoint(query),
            .thousandsSeparator = QueryThousandPoint(query),
            .status = QueryStatus(query),
            .deepDrillDown = SourceUseDeepDrilldown(query),
            .setsCurrentPeriod = SourceSetsCurrentPeriod(query),
            .preSummarized = QueryPreSummarized(query),
            .onServer = QueryServer(query),
            .multiProcess = SourceMultiProcess(query),
            .preAggregate = QueryPreAggregate(query)};
}

Outcome QueryVerify(Ref<Query> query, QuerySettings& settings) {
    return guarded([&] {
        completeClientPath(settings);
        return checkName(query, settings.name);
    });
}

Outcome QueryUpdate(Ref<Query> query, const QuerySettings& settings) {
    return storeSettings([&] { return update(query, settings); });
}

Outcome QueryOk(Ref<Query> query, QuerySettings settings) {
    const Outcome error = QueryVerify(query, settings);
    return error == MessageId::None ? QueryUpdate(query, settings) : error;
}

Outcome QueryDelete(Ref<Query> query) {
    return allOrNothing([=] {
        if (!QueryIsFlarelQuery(query))
            for (Ref<Column> column : columnsOf.of(query)) {
                if (ColumnIsReferenced(column) == MessageId::None) continue;
                if (!userAgrees({MessageId::ColumnIsReferenced, column->name.view()}, column))
                    return MessageId::Cancelled;
                break;
            }
        while (const Ref<Column> column = columnsOf.last(query)) ColumnRemove(column);
        while (const Ref<Filter> filter = filtersOf.first(query)) FilterDelete(filter);
        while (const Ref<Association> own = UniqueNextAssociationFiltered(query->id, {})) AssociationDelete(own, false);
        repaint({VisualKind::DimensionMap, VisualKind::QueryList});
        for (Ref<CubeDefinition> cube; (cube = CubyNextCuby(cube));) {
            CubySetSource(cube, query, {}, {}, true);
            if (const Ref<CubeGroup> group = as<CubeGroup>(cube))
                for (Ref<Cube> member : cubesOf.of(group)) CubySetSource(member, query, {}, {}, true);
        }
        for (Ref<Folder> folder : modelFolders.of(session().application)) FolderRemoveItem(folder, query);
        queriesByName.remove(query);
        if (query->parent)
            packageQueries.remove(query->parent, query);
        else
            modelSources.remove(session().application, query);
        dropDatabase(query);
        --edit(session().application).queryCount;
        ObjectNoteUpdate(query, UpdateAction::Delete);
        deleteObject(query);
        return MessageId::None;
    });
}

// ---- Queries that are made from a model or package

bool SetGenerateFlarelQuery(bool on) {
    return std::exchange(generatePackageQueries, on);
}
bool generatesPackageQueries() {
    return generatePackageQueries;
}

bool QuerySetSQLneedsSynch(Ref<Query> query, bool force) {
    if (!QueryIsFlarelQuery(query)) return false;
    if (!force && (query->parent->remote || DmsUserEditable(query->database))) return true;
    if (!generatePackageQueries) return false;
    dropDatabase(query);
    edit(query).database = makeDatabaseDefinition(query);
    QueryClearColumnsLoaded(query);
    repaint({VisualKind::QuerySheet, VisualKind::QueryList});
    return false;
}

Outcome QueryKelvaneSyncDms(Ref<Query> query, bool force) {
    if (!hasDefinitionFile(query->sourceType) || (query->sourceType == SourceType::KelvaneQuery && !force))
        return MessageId::None;
    return allOrNothing([=]() -> Outcome {
        const std::string path = QueryGetClientPath(query);
        TRY(readDefinition(query, path, QueryGetServerPath(query), QueryGetDataRange(query)));
        // Cubes with files of their own for this query read those again.
        for (Ref<Cube> cube; (cube = CubeNextCube(cube));)
            for (Ref<AlternateSource> source : alternateSourcesOf.of(cube)) {
                if (source->source != Ref<Source>(query) || !source->database) continue;
                TRY(sourceServices().readDefinition(query, source->database, source->clientPath.str(),
                                                    source->serverPath.str(), QueryGetDataRange(query)));
            }
        return MessageId::None;
    });
}

// ---- Paths

bool QueryCheckNewPath(Ref<Query> query, std::string_view path, SourceType type) {
    if (path.empty()) return true;
    const std::string full = SetFullSourcePathName(path);
    if (!exists(path)) {
        return userAgrees({MessageId::DataSourceNotFoundContinue, full}, query);
    }
    return type != SourceType::FixedTextWithoutLineEnds || !hasLineEnds(full) ||
           userAgrees(MessageId::RecordsHaveLineEnds, query);
}

void QueryChangeAllDataSource(Ref<Query> query, std::string_view oldClientPath, std::string_view newClientPath,
                              std::string_view oldServerPath, std::string_view newServerPath) {
    bool agreed = false;
    if (moveOthers(query, oldClientPath, newClientPath, QueryGetClientPath, QuerySetClientPath, agreed))
        moveOthers(query, oldServerPath, newServerPath, QueryGetServerPath, QuerySetServerPath, agreed);
}

void QueryChangeAllLocation(Ref<Query> query, bool oldOnServer, bool newOnServer) {
    if (oldOnServer == newOnServer || ApplicationQueryCount() < 2) return;
    if (!userAgrees(MessageId::ApplyLocationToAllSources, query)) return;
    for (Ref<Query> other; (other = QueryNextQuery(other));)
        if (other != query) change(other, &Query::onServer, newOnServer);
}

}  // namespace engine
