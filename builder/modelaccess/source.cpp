// Data sources: their fields, and how they are made.
#include "builder/modelaccess/source.h"

#include <algorithm>

#include "builder/engine/session/message.h"
#include "builder/engine/session/paths.h"
#include "builder/engine/sources/packages.h"
#include "builder/engine/sources/sourcecolumns.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/filters.h"
#include "builder/modelaccess/model.h"
#include "builder/modelaccess/packageadapter.h"
#include "builder/modelaccess/sourcekinds.h"

namespace modelaccess {

// What the engine keeps of a query and of a package source, in one.
struct StoredSource : engine::QuerySettings {
    // Set for packages alone: stored() leaves these at their defaults for a query, and
    // storeQuery() copies just the QuerySettings part, so they never reach a query.
    std::string repository{}, package{}, packageDescription{};
    bool remote = false;
};

template <>
struct EditedKind<LwDataSource> {
    using Record = engine::Source;
    using Stored = StoredSource;
    static const std::vector<Field<SourceSettings, Record, Stored>> fields;
    static Stored stored(engine::Ref<Record> source);
    static Outcome store(engine::Ref<Record> source, const Stored& settings);
    static constexpr Touches touches = Touches::Others;
};

namespace {

using engine::as;
using engine::PackageSource;
using engine::Query;
using engine::Ref;
using engine::Source;
using Kind = EditedKind<LwDataSource>;
using Stored = Kind::Stored;
using S = SourceSettings;
using Maker = FieldMaker<S, Source, Stored>;
using Row = Maker::Row;

bool isFixed(SourceType type) {
    return type == SourceType::FixedText || type == SourceType::FixedTextWithoutLineEnds;
}

// The setting is a string but the engine keeps a single character. Reading makes a string of
// length one, and storing refuses any other length, so both "" and ";;" end in OperationNotAllowed
// and the stored separator stays as it was.
Row fieldSeparator() {
    Row row = Maker::bare("FieldSeparator", &S::fieldSeparator);
    row.read = [](S& settings, Ref<Source>, const Stored& from) {
        settings.fieldSeparator.assign(1, from.fieldSeparator);
    };
    row.store = [](Stored& to, Ref<Source>, const S& settings) {
        if (settings.fieldSeparator.size() != 1) return MessageId::OperationNotAllowed;
        to.fieldSeparator = settings.fieldSeparator.front();
        return MessageId::None;
    };
    return row;
}

// Packages keep theirs among their own settings.
Row description() {
    Row row = Maker::description(&S::description);
    // The row's first reader is kept in the capture and runs before the override, so a query keeps
    // what that reader found and a package gets the text from its own settings instead.
    row.read = [read = row.read](S& settings, Ref<Source> source, const Stored& from) {
        read(settings, source, from);
        if (as<PackageSource>(source)) settings.description = from.packageDescription;
    };
    // Filled for every source, but it matters to packages alone, since storePackage() passes it on
    // and storeQuery() drops it with the rest of the package part.
    row.store = [](Stored& to, Ref<Source>, const S& settings) {
        to.packageDescription = settings.description;
        return MessageId::None;
    };
    return row;
}

// ---- What scripts know the status by: two settings in one code

constexpr unsigned CubeChoices = 4;
// The row is the choice for cubes, the column whether categories are made (0 no, 1 yes). Scripts
// see the row number plus one, so the order of the rows is part of what scripts rely on.
// CreateOnly is row 2, column 0: cubes 3, categories false.
constexpr SourceStatus Statuses[CubeChoices][2] = {
    {SourceStatus::CreateDefault, SourceStatus::PopulateCreateDefault},
    {SourceStatus::CreateWhenPopulating, SourceStatus::PopulateCreateWhenPopulating},
    {SourceStatus::CreateOnly, SourceStatus::PopulateCreate},
    {SourceStatus::Neither, SourceStatus::PopulateOnly}};

// The default of CubeChoices is one past the last row of Statuses and marks a status that the
// table doesn't hold. Check it before using cubes as an index.
struct StatusParts {
    unsigned cubes = CubeChoices;
    bool categories = false;
};
// Looks the status up backwards, from the value to its row and column. PopulateOnly gives {3,
// true}; a status in neither column gives {4, false}.
StatusParts partsOf(SourceStatus status) {
    for (unsigned cubes = 0; cubes < CubeChoices; ++cubes)
        for (const bool categories : {false, true})
            if (Statuses[cubes][categories] == status) return {cubes, categories};
    return {};
}

Row generatesCategories() {
    Row row = Maker::bare("GenerateCategories", &S::status);
    row.get = [](const S& settings) { return partsOf(settings.status).categories; };
    // Changes the column and keeps the row, so the choice for cubes survives: CreateOnly set to
    // true becomes PopulateCreate. A status outside the table has no row to keep and stays
    // unchanged, though the value is still accepted.
    row.set = [](S& settings, const Value& value) {
        bool wanted = false;
        if (!assign(wanted, value)) return false;
        const StatusParts parts = partsOf(settings.status);
        if (parts.cubes < CubeChoices) settings.status = Statuses[parts.cubes][wanted];
        return true;
    };
    // The row for Stored::status already fills settings.status, which this row shares, so there is
    // nothing left to read.
    row.read = [](S&, Ref<Source>, const Stored&) {};
    return row;
}
// 1: as its measures need, 2: when categories are made, 3: always, 4: never.
Row generatesCubes() {
    Row row = Maker::bare("GenerateDimvault", &S::status);
    // Rows 0 to 3 become 1 to 4. The marker for an unknown status, 4, becomes (4 + 1) % 5 = 0, a
    // code that the setter below doesn't accept.
    row.get = [](const S& settings) { return std::int64_t{(partsOf(settings.status).cubes + 1) % (CubeChoices + 1)}; };
    // Changes the row and keeps the column: 3 on a status that makes categories gives
    // Statuses[2][1], PopulateCreate. The range is checked first because wanted - 1 is used as an
    // index. A status outside the table counts as making no categories.
    row.set = [](S& settings, const Value& value) {
        unsigned wanted = 0;
        if (!assign(wanted, value) || wanted < 1 || wanted > CubeChoices) return false;
        settings.status = Statuses[wanted - 1][partsOf(settings.status).categories];
        return true;
    };
    row.read = [](S&, Ref<Source>, const Stored&) {};
    return row;
}

// ---- Databases

// Settings that lie in the query's database definition; other sources have none.
template <class Read, class Write>
Row ofDatabase(std::string_view name, auto place, Read read, Write write) {
    using T = std::remove_cvref_t<std::invoke_result_t<decltype(place), S&>>;
    // T is the plain type of the member that place refers to. Without a database definition the
    // read gives an empty T and the write does nothing, so these rows can stand in the one list
    // that serves every kind of source.
    return Maker::own(
        name, place,
        [read](Ref<Source> source) {
            const Ref<engine::DatabaseDefinition> definition = engine::QueryDms(as<Query>(source));
            return definition ? T(read(definition)) : T();
        },
        [write](Ref<Source> source, const T& value) {
            const Ref<engine::DatabaseDefinition> definition = engine::QueryDms(as<Query>(source));
            if (definition) write(definition, value);
        });
}

std::vector<LwSignOn> signOnsOf(Ref<engine::DatabaseDefinition> definition) {
    std::vector<LwSignOn> signOns;
    // An empty reference asks for the first sign-on, and an empty answer ends the walk.
    for (Ref<engine::SignOn> signOn; (signOn = engine::DmsNextDb(definition, signOn));)
        signOns.push_back(handleOf<LwSignOn>(signOn));
    return signOns;
}
void setSignOns(Ref<engine::DatabaseDefinition> definition, const std::vector<LwSignOn>& wanted) {
    // signOnsOf() has copied the list before the first removal, so removing doesn't disturb the
    // walk. With A and B present and B and C wanted, A is removed, then addSignOn is called for B
    // as well as C.
    for (const LwSignOn& signOn : signOnsOf(definition))
        if (std::ranges::find(wanted, signOn) == wanted.end())
            engine::removeSignOn(definition, recordOf<engine::SignOn>(signOn));
    for (const LwSignOn& signOn : wanted) engine::addSignOn(definition, recordOf<engine::SignOn>(signOn));
}

// The row reads the text from the definition, but it is written through the query that owns the
// definition.
void setSql(Ref<engine::DatabaseDefinition> definition, const std::string& sql) {
    engine::QuerySetSql(engine::DmsOwner(definition), sql);
}

// ---- Packages

Outcome storePackage(Ref<PackageSource> source, const Stored& settings) {
    const engine::PackageSettings package{.name = settings.name,
                                          .repository = settings.repository,
                                          .package = settings.package,
                                          .description = settings.packageDescription,
                                          .status = settings.status,
                                          .deepDrillDown = settings.deepDrillDown,
                                          .setsCurrentPeriod = settings.setsCurrentPeriod,
                                          .onServer = settings.onServer,
                                          .multiProcess = settings.multiProcess,
                                          .remote = settings.remote};
    // Has to be compared before FlarelUpdate, which is handed the new repository; afterwards the
    // old one could no longer be told.
    const bool moved = source->repository.view() != settings.repository;
    // Verifying comes first so that refused settings end the store before the source is updated.
    TRY(engine::FlarelVerify(source, settings.sourceType, package));
    TRY(engine::FlarelUpdate(source, package));
    // The source is asked for remote after the update, so this goes by the new state. A remote
    // package, or one without a repository, is stored but not opened.
    const bool known = !source->remote && !settings.repository.empty();
    // A changed repository leads straight to openPackage() without asking FlarelOpen; with the
    // same repository, openPackage() is called just when FlarelOpen says no.
    return known && (moved || !engine::FlarelOpen(source)) ? openPackage(source) : MessageId::None;
}

Outcome storeQuery(Ref<Query> query, const Stored& given) {
    engine::QuerySettings settings = given;
    // Taken before QueryUpdate, because the steps after it need the old name, paths and location.
    const engine::QuerySettings before = engine::querySettings(query);
    // A source that already has one of these types can still be stored as long as its type stays
    // the same; changing to one is refused.
    if (isKelvane(settings.sourceType) && settings.sourceType != before.sourceType)
        return MessageId::OperationNotAllowed;
    TRY(engine::QueryVerify(query, settings));
    const bool moved = settings.clientPath != before.clientPath || settings.sourceType != before.sourceType;
    // The new place is checked just when path or type differ, and a refusal ends the store before
    // the query is updated.
    if (moved && !engine::QueryCheckNewPath(query, settings.clientPath, settings.sourceType))
        return MessageId::SilentCancel;
    TRY(engine::QueryUpdate(query, settings));
    // Without an earlier name there is no old path or location that others could be moved away
    // from, so the two calls below are skipped.
    if (before.name.empty()) return MessageId::None;  // a new one
    // A file that is only named in full now hasn't moved.
    const bool stays =
        engine::SetFullSourcePathName(before.clientPath) == engine::SetFullSourcePathName(settings.clientPath);
    engine::QueryChangeAllDataSource(query, stays ? settings.clientPath : before.clientPath, settings.clientPath,
                                     before.serverPath, settings.serverPath);
    engine::QueryChangeAllLocation(query, before.onServer, settings.onServer);
    return MessageId::None;
}

Row columnsLoaded() {
    return Maker::own(
        "ColumnsLoaded", &S::columnsLoaded,
        [](Ref<Source> source) { return engine::QueryColumnsLoaded(as<Query>(source)); },
        [](Ref<Source> source, bool loaded) {
            // The engine has one call to set the mark and another to clear it. A source that is no
            // query is left alone.
            if (const Ref<Query> query = as<Query>(source))
                loaded ? engine::QuerySetColumnsLoaded(query) : engine::QueryClearColumnsLoaded(query);
        });
}

// A source gets its columns from the file or database that it reads, as soon as it knows which. Those of fixed width
// are for the modeller to make.
Row columns() {
    Row row;
    // This row has no setting of its own, so it compares the settings that decide which columns a
    // source gets. A setting that comes to matter for loading belongs here too.
    row.same = [](const S& a, const S& b) {
        return a.type == b.type && a.path == b.path && a.dataRange == b.dataRange && a.sql == b.sql &&
               a.signOns == b.signOns && a.columnsLoaded == b.columnsLoaded;
    };
    row.read = [](S&, Ref<Source>, const Stored&) {};
    row.writeAfter = [](Ref<Source> source, const S& settings) -> Outcome {
        const Ref<Query> query = as<Query>(source);
        // A path is enough; SQL text counts only together with at least one sign-on, since without
        // one there is no database to ask.
        const bool known = !settings.path.empty() || (!settings.sql.empty() && !settings.signOns.empty());
        if (!query || isFixed(settings.type) || !known || engine::QueryColumnsLoaded(query) ||
            engine::QueryColumnCount(query) != 0)  // what became of columns it has is for "Check Columns"
            return MessageId::None;
        const Outcome error = engine::DoLoadColumns(query);
        // A silent cancel would tell the caller nothing, so it becomes an error that names the
        // path. Other outcomes pass through unchanged.
        return error == MessageId::SilentCancel ? Outcome(MessageId::CannotOpenFile, settings.path) : error;
    };
    return row;
}

}  // namespace

Stored Kind::stored(Ref<Source> source) {
    Stored stored;
    const Ref<PackageSource> package = as<PackageSource>(source);
    if (!package) {
        // Assigns the QuerySettings part alone; the package members keep their empty defaults.
        static_cast<engine::QuerySettings&>(stored) = engine::querySettings(as<Query>(source));
        return stored;
    }
    const engine::PackageSettings settings = engine::packageSettings(package);
    // PackageSettings bring no type along, so it is set here. storePackage() hands it to
    // FlarelVerify as a separate argument.
    stored.sourceType = SourceType::Package;
    stored.name = settings.name;
    stored.repository = settings.repository;
    stored.package = settings.package;
    stored.packageDescription = settings.description;
    stored.status = settings.status;
    stored.deepDrillDown = settings.deepDrillDown;
    stored.setsCurrentPeriod = settings.setsCurrentPeriod;
    stored.onServer = settings.onServer;
    stored.multiProcess = settings.multiProcess;
    stored.remote = settings.remote;
    return stored;
}

Outcome Kind::store(Ref<Source> source, const Stored& settings) {
    const Ref<PackageSource> package = as<PackageSource>(source);
    return package ? storePackage(package, settings) : storeQuery(as<Query>(source), settings);
}

// GenerateCategories and GenerateDimvault are two views of the status that the row before them
// reads and stores, so the three belong together. Some names differ from the engine's:
// MaximizeSpeed is stored as deepDrillDown, External as preSummarized.
const std::vector<Row> Kind::fields{
    Maker::field("Name", &S::name, &Stored::name),
    description(),
    Maker::field("SourceType", &S::type, &Stored::sourceType),
    Maker::field("LocalPath", &S::path, &Stored::clientPath),
    Maker::field("ServerPath", &S::serverPath, &Stored::serverPath),
    Maker::field("DataRange", &S::dataRange, &Stored::dataRange),
    Maker::field("RangeName", &S::columnsRange, &Stored::columnsRange),
    Maker::field("CharacterType", &S::characterType, &Stored::characterType),
    fieldSeparator(),
    Maker::field("DecimalPoint", &S::decimalPoint, &Stored::decimalPoint),
    Maker::field("ThousandPoint", &S::thousandsSeparator, &Stored::thousandsSeparator),
    Maker::field("", &S::status, &Stored::status),
    generatesCategories(),
    generatesCubes(),
    Maker::field("SetsCurrentPeriod", &S::setsCurrentPeriod, &Stored::setsCurrentPeriod),
    Maker::field("MaximizeSpeed", &S::maximizeSpeed, &Stored::deepDrillDown),
    Maker::field("External", &S::preSummarized, &Stored::preSummarized),
    Maker::field("MultiProcess", &S::multiProcess, &Stored::multiProcess),
    Maker::field("ServerQuery", &S::onServer, &Stored::onServer),
    Maker::field("PreAggregate", &S::preAggregate, &Stored::preAggregate),
    Maker::field("FramewellModel", &S::packageModel, &Stored::repository),
    Maker::field("FramewellPackage", &S::package, &Stored::package),
    Maker::field("", &S::remotePackage, &Stored::remote),
    ofDatabase("", &S::sqlEditable, engine::DmsUserEditable, engine::DmsSetUserEditable),
    ofDatabase(
        "SQLExpression", &S::sql, [](Ref<engine::DatabaseDefinition> definition) { return definition->sql.str(); },
        setSql),
    ofDatabase("IsolationLevel", &S::isolationLevel, engine::DmsIsolationLevel, engine::DmsSetIsolationLevel),
    ofDatabase("", &S::signOns, signOnsOf, setSignOns),
    filterField<Maker>(&S::filters),
    columnsLoaded(),
    columns(),
};

template class Edit<LwDataSource>;

Edit<LwDataSource> LwModel::newSource(SourceType type) const {
    Record::of(*this);
    // The lambda makes the engine's object by the type in the settings it is given, and links it
    // into the engine's list if making it succeeded; otherwise it returns the empty reference. The
    // second argument holds the starting settings, with separators from the engine's and the
    // system's defaults.
    return EditState::begin<LwDataSource>(
        [](const S& settings) -> Ref<engine::Object> {
            if (isKelvane(settings.type)) raise(MessageId::OperationNotAllowed);  // they can't be read any more
            if (settings.type == SourceType::Package) {
                const Ref<PackageSource> package = engine::FlarelCreate({});
                if (package) engine::FlarelListLink(package);
                return package;
            }
            const Ref<Query> query = engine::QueryCreate();
            if (query) engine::QueryListLink(query);
            return query;
        },
        {.type = type,
         .fieldSeparator = std::string(1, engine::defaultFieldSeparator()),
         .decimalPoint = engine::SystemDefaultDecimalPoint(),
         .thousandsSeparator = engine::SystemDefaultThousandSep()});
}

bool LwDataSource::canPreAggregate() const {
    return engine::QueryCanPreAggregate(engine::as<Query>(Record::of(*this)));
}

// The wanted name comes back unchanged when no query has it. Otherwise numbers are put after the
// wanted name, not after the last try: with "Sales" and "Sales~1" taken the result is "Sales~2".
std::string LwModel::freeSourceName(const std::string& wanted) const {
    Record::of(*this);
    std::string name = wanted;
    for (int number = 1; engine::ApplicationFindQueryByName(name); ++number)
        name = wanted + "~" + std::to_string(number);
    return name;
}

}  // namespace modelaccess
