// Making the queries of a package source: the package computes the SQL, the connections and the result columns.
#include <algorithm>
#include <map>

#include "builder/engine/dimension/dimension.h"
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/level.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/columnname.h"
#include "builder/engine/model/currency.h"
#include "builder/engine/model/measure.h"
#include "builder/engine/model/subset.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/session/changescope.h"
#include "builder/engine/session/message.h"
#include "builder/engine/sources/packages.h"
#include "platform/result.h"

namespace engine {
namespace {

// ---- What the queries hold

struct PlannedItem {
    enum class Kind : std::uint8_t { Level, Measure, Property };
    Kind kind;
    std::string object;
    std::string owner{};  // of a property
    // All three members count: one property under two levels makes two items, but the same level
    // added twice makes one.
    bool operator==(const PlannedItem&) const = default;
};
// Describes a query without touching the model. The name ties a plan to its query from one run to
// the next: generatedQuery and isPlanned search by it. Items keep the order in which they were
// first added.
struct QueryPlan {
    std::string name;
    std::vector<PlannedItem> items;
    void add(PlannedItem item) {
        if (std::ranges::find(items, item) == items.end()) items.push_back(std::move(item));
    }
};

// The package is asked only about associations that are package items. Without a host each of
// those counts as valid.
bool isOfPackage(Ref<Association> association) {
    return AssociationTypeOf(association) == AssociationType::PackageItem &&
           ask(packageHost().IsObjectValid, true, AssociationGetObjectReferenceName(association));
}

// The first source association that the package confirms wins. An empty text means that the level
// isn't fed by the package, and the callers then pass over the level.
std::string levelObject(Ref<Level> level) {
    for (Ref<Association> source;
         (source = LevelNextAssociation(level, source, AssociationType::PackageItem, AssociationRole::Source));)
        if (isOfPackage(source)) return AssociationGetObjectReferenceName(source);
    return {};
}

// A dimension's levels with their labels, descriptions and other texts.
QueryPlan planOf(Ref<Dimension> dimension) {
    QueryPlan plan{DimensionGetName(dimension), {}};
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));) {
        const std::string object = levelObject(level);
        if (object.empty()) continue;
        plan.add({PlannedItem::Kind::Level, object});
        // Source associations are left out because the level's own item stands for them already.
        // The others carry the level's object as owner, which the service is given with the
        // property.
        for (Ref<Association> text; (text = UniqueNextAssociationFiltered(level->id, text));)
            if (AssociationRoleOf(text) != AssociationRole::Source && isOfPackage(text))
                plan.add({PlannedItem::Kind::Property, AssociationGetObjectReferenceName(text), object});
    }
    return plan;
}

QueryPlan planOf(Ref<CurrencyTable> table) {
    QueryPlan plan{table->name.str(), {}};
    // No level stands above these properties, so their owner stays empty.
    for (Ref<Association> part; (part = CurrencyTableNextAssociation(table, part));)
        if (isOfPackage(part)) plan.add({PlannedItem::Kind::Property, AssociationGetObjectReferenceName(part)});
    return plan;
}

// Works as levelObject does for levels; on an empty text addMeasures drops the measure.
std::string measureObject(Ref<Measure> measure) {
    for (Ref<Association> source;
         (source = MeasureNextAssociation(measure, source, AssociationType::PackageItem, AssociationRole::Source));)
        if (isOfPackage(source)) return AssociationGetObjectReferenceName(source);
    return {};
}

// Where the values of a measure arrive in a dimension: the level that the user gave, else the lowest one down to which
// the package relates both.
std::string leafObject(Ref<Measure> measure, Ref<Dimension> dimension) {
    // The user's choice is taken without asking for the scope. If that level has no object in the
    // package, the measure has no leaf in this dimension.
    if (const Ref<Level> given = MeasureGetOverrideLevel(measure, dimension)) return levelObject(given);
    std::string leaf;
    const Ref<Category> path = RootPrimaryDrill(dimension->root);
    for (Ref<Level> level; (level = DrillNextLevel(path, level));) {
        const std::string object = levelObject(level);
        if (object.empty()) continue;
        // The first level out of scope ends the search, whereas levels without an object are only
        // passed over. On a path Year, Quarter, Month with a measure that is related to Year and
        // Quarter, the leaf is Quarter. Without a host there is no leaf.
        if (!ask(packageHost().isMeasureInScope, false, measureObject(measure), object)) break;
        leaf = object;
    }
    return leaf;
}

// Measures of one group that arrive at the same levels share a query.
void addMeasures(std::vector<QueryPlan>& plans) {
    // The key holds the leaves in the order of the model's dimensions, which is the same for each
    // measure, so equal sets compare equal. If Revenue and Cost of one group both arrive at Month
    // and Product, they share a query; Units, arriving at Day and Product, gets another.
    std::map<std::pair<std::uint16_t, std::vector<std::string>>, QueryPlan> groups;
    for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));) {
        const std::string object = measureObject(measure);
        if (object.empty()) continue;
        std::vector<std::string> leaves;
        for (Ref<Dimension> dimension : modelDimensions.of(session().application))
            if (std::string leaf = leafObject(measure, dimension); !leaf.empty()) leaves.push_back(std::move(leaf));
        QueryPlan& plan = groups[{measure->group, leaves}];
        // An empty name marks a plan that operator[] has just made. The first measure of the group
        // names the query, so when that measure is renamed or removed the plan gets a new name,
        // and cleanQueries deletes the old query unless the user has edited it.
        if (plan.name.empty()) plan.name = MeasureGetName(measure);
        for (const std::string& leaf : leaves) plan.add({PlannedItem::Kind::Level, leaf});
        plan.add({PlannedItem::Kind::Measure, object});
    }
    // The plans come out sorted by group and leaves, not in the order of the measures.
    for (auto& [group, plan] : groups) plans.push_back(std::move(plan));
}

// Asks the host about objects and scopes, so the result depends on which package is open. It
// changes nothing in the model.
std::vector<QueryPlan> planQueries() {
    std::vector<QueryPlan> plans;
    for (Ref<Dimension> dimension : modelDimensions.of(session().application)) plans.push_back(planOf(dimension));
    addMeasures(plans);
    for (Ref<CurrencyTable> table; (table = ApplicationNextCurrencyTable(table));) plans.push_back(planOf(table));
    // A dimension or currency table without package items leaves an empty plan, which must not
    // become a query.
    std::erase_if(plans, [](const QueryPlan& plan) { return plan.items.empty(); });
    return plans;
}

// ---- Making them

// What the user has added to a query, in the package's own language.
std::vector<Ref<Column>> calculatedItems(Ref<Query> query, const QueryPlan& plan) {
    // A column with an expression whose reference is also a planned item is left out, because the
    // plan adds that item itself.
    std::vector<Ref<Column>> items;
    for (Ref<Column> column; (column = QueryNextColumn(query, column));)
        if (!AttributeGetExp(column).empty() &&
            std::ranges::find(plan.items, ColumnGetRefName(column), &PlannedItem::object) == plan.items.end())
            items.push_back(column);
    return items;
}

Outcome serviceFailed() {
    const std::string text = ask(packageHost().getFlarelError, {});
    return text.empty() ? MessageId::CannotConnectToPackage : Outcome(MessageId::PackageServiceError, text);
}

// One specification, given back when it goes.
class Specification {
  public:
    // Begins a specification at the host. The host keeps only one, so no second object may be made
    // while this one lives.
    Specification() { tell(packageHost().initializeQuerySpecification); }
    // Runs on every way out of generate, also when a step fails. Copying is forbidden because a
    // copy would release the same specification twice.
    ~Specification() { tell(packageHost().releaseQuerySpecification); }
    Specification(const Specification&) = delete;

    bool add(const PlannedItem& item) {
        switch (item.kind) {
            case PlannedItem::Kind::Level:
                return ask(packageHost().addLeveltoQuerySpecification, false, item.object);
            case PlannedItem::Kind::Measure:
                return ask(packageHost().addMeasuretoQuerySpecification, false, item.object);
            case PlannedItem::Kind::Property:
                return ask(packageHost().addPropertytoQuerySpecification, false, item.object, item.owner);
        }
        return false;
    }
    bool add(Ref<Column> calculated) {
        return ask(packageHost().addCalculationtoQuerySpecification, false, ColumnGetRefName(calculated),
                   AttributeGetExp(calculated));
    }
    void addFilters(Ref<Query> query) {
        // A filter can have an object of the package, a condition, or both, and each is passed on
        // by itself. No answer comes back, so a filter can't make this step fail.
        for (Ref<Filter> filter; (filter = QueryNextFilter(query, filter));) {
            const std::string object = FilterGetOrgName(filter), condition = FilterGetExp(filter);
            if (!object.empty()) tell(packageHost().addFiltertoQuerySpecification, object);
            if (!condition.empty()) tell(packageHost().addFilterExpressiontoQuerySpecification, condition);
        }
    }
    bool makeSql() {
        // SQL is generated only for a specification that the service calls valid; a missing
        // callback counts as a failure in either place.
        return ask(packageHost().isQuerySpecificationValid, false) &&
               ask(packageHost().generateQuerySpecificationSQL, false);
    }
};

// Replaces the query's sign-ons by those of the specification, which must still be alive. The old
// ones are removed by fetching the first again and again, since a removed one can't serve to find
// the next.
Outcome storeConnections(Ref<Query> query) {
    const PackageHost& package = packageHost();
    while (const Ref<SignOn> old = DmsNextDb(QueryDms(query), {})) removeSignOn(QueryDms(query), old);
    for (int i = 0; i < ask(package.getQuerySpecificationConnectionCount, 0); ++i) {
        const std::string name = ask(package.getQuerySpecificationConnectionLogicalName, {}, i);
        // A sign-on that the model already knows by this name is updated in place rather than
        // doubled.
        Ref<SignOn> signOn = FindDBByName(name);
        const bool isNew = !signOn;
        if (isNew) signOn = DatabaseCreate();
        if (!signOn) return GetErrorNumberVar();
        // Starting from the present settings keeps those that the package says nothing about.
        SignOnSettings settings = signOnSettings(signOn);
        settings.name = name;
        settings.userId = ask(package.getQuerySpecificationConnectionUserId, {}, i);
        settings.password = ask(package.getQuerySpecificationConnectionPassword, {}, i);
        // The user is asked for a password only when the package gives none.
        settings.promptForPassword = settings.password.empty();
        TRY(DatabaseOk(signOn, settings));
        DatabaseSetType(signOn, ask(package.getQuerySpecificationConnectionDatabaseType, {}, i));
        DatabaseSetQualifiedDatabaseNameEncrypt(signOn, ask(package.getQuerySpecificationConnectionString, {}, i));
        // A new sign-on enters the list only after DatabaseOk has accepted its settings.
        if (isNew) DatabaseListLink(signOn);
        addSignOn(QueryDms(query), signOn);
    }
    return MessageId::None;
}

// Columns that are known by their reference stay, with what the user set for them.
Outcome storeColumns(Ref<Query> query) {
    const int count = ask(packageHost().getQuerySpecificationColumnCount, 0);
    std::vector<Ref<Column>> old;
    for (Ref<Column> column; (column = QueryNextColumn(query, column));)
        if (!ColumnExpVal(column)) old.push_back(column);
    for (int i = 0; i < count; ++i) {
        const std::string name = ask(packageHost().getQuerySpecificationColumnName, {}, i);
        const std::string reference = ask(packageHost().getQuerySpecificationColumnRefName, {}, i);
        // A match is taken out of `old`, so each column is matched once and what remains is gone
        // from the package. With old columns A, B, C and an answer of B, A, D, B gets offset 0, A
        // gets 1, D is created at 2, and C is left over.
        const auto known = std::ranges::find_if(
            old, [&reference](Ref<Column> column) { return ColumnGetRefName(column) == reference; });
        Ref<Column> column;
        if (known != old.end()) {
            column = *known;
            old.erase(known);
        } else {
            column = ColumnCreate(0, query, name, ColumnOrigin::Generated);
            if (!column) return GetErrorNumberVar();
            ColumnSetRefName(column, reference);
            ColumnListLink(column, static_cast<unsigned>(i));
        }
        ColumnSettings settings = columnSettings(column);
        // A column with an expression keeps its name; the others take the one that the service
        // gives.
        if (AttributeGetExp(column).empty()) settings.name = ReplaceDoublequotes(NormalizeName(name));
        settings.offset = static_cast<std::uint32_t>(i);
        TRY(ElementUpdate(column, settings));
    }
    for (Ref<Column> gone : old) {
        // A left-over column with an expression means that the service didn't return something the
        // user has added. That is reported as a failure instead of deleting the user's work.
        if (!AttributeGetExp(gone).empty()) return serviceFailed();
        ColumnRemove(gone);
    }
    QuerySetColumnsLoaded(query);
    return MessageId::None;
}

// Returns the source's query of this name, or a new one with the settings of the source. Null
// means failure, and the caller fetches the reason with GetErrorNumberVar.
Ref<Query> generatedQuery(Ref<PackageSource> source, const std::string& name) {
    for (Ref<Query> query; (query = FlarelNextQuery(source, query));)
        if (QueryGetName(query) == name) return query;
    const Ref<Query> query = QueryCreate();
    if (!query) return {};
    QuerySettings settings = querySettings(query);
    settings.name = name;
    settings.sourceType = SourceType::DataSource;
    settings.status = source->status;
    settings.onServer = source->onServer;
    settings.multiProcess = source->multiProcess;
    settings.setsCurrentPeriod = source->setsCurrentPeriod;
    settings.deepDrillDown = source->deepDrillDown;
    if (QueryUpdate(query, settings) != MessageId::None) return {};
    FlarelLinkQuery(source, query);  // not before: an update of a package's query makes the queries
    return query;
}

// A model that was saved with its package open may have met another service since.
Outcome openService(Ref<PackageSource> source) {
    // Both must hold, or the repository is opened anew. Without a callback the service counts as
    // not alive.
    const bool isOpen = FlarelOpen(source) && ask(packageHost().IsFlarelAlive, false);
    return isOpen ? MessageId::None : FlarelOpenRepository(source);
}

// Whether the query has a column for each item, and no others.
bool holds(Ref<Query> query, const QueryPlan& plan) {
    // A query without loaded columns or without SQL is always made again.
    if (!QueryColumnsLoaded(query) || QueryGetSql(query).empty()) return false;
    std::vector<std::string> columns, items;
    for (Ref<Column> column; (column = QueryNextColumn(query, column));)
        if (!ColumnExpVal(column)) columns.push_back(ColumnGetRefName(column));
    for (const PlannedItem& item : plan.items) items.push_back(item.object);
    for (Ref<Column> item : calculatedItems(query, plan)) items.push_back(ColumnGetRefName(item));
    // The order doesn't matter, but the number of equal references does. Names and filters aren't
    // compared.
    return std::ranges::is_permutation(columns, items);
}

Outcome generate(Ref<PackageSource> source, const QueryPlan& plan) {
    const Ref<Query> query = generatedQuery(source, plan.name);
    if (!query) return GetErrorNumberVar();
    // Stands before openService, so queries that are edited or complete need no service at all.
    if (DmsUserEditable(QueryDms(query)) || holds(query, plan)) return MessageId::None;
    TRY(openService(source));
    // Must live to the end of the function: the SQL, the connections and the columns are all read
    // from it after makeSql.
    Specification specification;
    for (const PlannedItem& item : plan.items)
        if (!specification.add(item)) return serviceFailed();
    for (Ref<Column> item : calculatedItems(query, plan))
        if (!specification.add(item)) return serviceFailed();
    specification.addFilters(query);
    if (!specification.makeSql()) return serviceFailed();
    QuerySetSql(query, ask(packageHost().getQuerySpecificationSQL, {}));
    TRY(storeConnections(query));
    return storeColumns(query);
}

bool isPlanned(Ref<Query> query, const std::vector<QueryPlan>& plans) {
    return std::ranges::find(plans, QueryGetName(query), &QueryPlan::name) != plans.end();
}

// Queries that nothing needs any more go, unless the user has edited them.
Outcome cleanQueries(Ref<PackageSource> source, const std::vector<QueryPlan>& plans) {
    // Gathered first and deleted afterwards, because the loop needs the present query to find the
    // next.
    std::vector<Ref<Query>> gone;
    for (Ref<Query> query; (query = FlarelNextQuery(source, query));)
        if (!isPlanned(query, plans) && !DmsUserEditable(QueryDms(query))) gone.push_back(query);
    for (Ref<Query> query : gone) TRY(QueryDelete(query));
    return MessageId::None;
}

bool areSeveralPackages() {
    const Ref<Source> first = ApplicationNextFlarelSource({});
    // The first source is tested before it is passed on, as a null reference would start again at
    // the first one and not look for a second.
    return first && ApplicationNextFlarelSource(first);
}

// After so many generations in a session the user hears how to do without.
void adviseOnce() {
    constexpr int Many = 10;
    static int generations = 0;
    // Counts calls, whether or not the generation succeeds afterwards. The comparison with ==
    // shows the advice at the tenth call and at no later one.
    if (++generations == Many) Message_PutMessage(MessageId::AdviceRemoteProcessing);
}

}  // namespace

bool FlarelCanHaveQueries(Ref<PackageSource> source) {
    // The plans, which need questions to the host, are computed only when no query exists yet.
    return FlarelNextQuery(source, {}) || !planQueries().empty();
}

// The column needn't belong to a measure itself: a level's column counts too when some measure
// uses the same query.
bool FlarelIsAttributeInMeasureQuery(Ref<Column> column) {
    const Ref<Query> query = ColumnQuery(column);
    if (!QueryIsFlarelQuery(query)) return false;
    for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));)
        for (Ref<Query> of; (of = MeasureNextQuery(measure, of));)
            if (of == query) return true;
    return false;
}

// No source, a remote package that shall stay, and a user who declines all end without an error
// and without a change. Otherwise unneeded queries go first, then each plan is made or found
// complete.
Outcome FlarelGenerateQueries(Ref<PackageSource> source, bool question, RemotePackages remote) {
    if (!source || (FlarelRemote(source) && remote == RemotePackages::Stay)) return MessageId::None;
    if (question && !userAgrees(MessageId::GeneratePackageSql, source)) return MessageId::None;
    // Which items belong to which package only the open one can tell.
    if (areSeveralPackages()) TRY(openService(source));
    // Must follow openService, because planQueries leaves out what the open package doesn't
    // confirm. With a single package the service isn't opened here; generate does it for the first
    // query that needs it.
    const std::vector<QueryPlan> plans = planQueries();
    adviseOnce();
    const Outcome error = allOrNothing([&]() -> Outcome {
        TRY(cleanQueries(source, plans));
        for (const QueryPlan& plan : plans) TRY(generate(source, plan));
        return MessageId::None;
    });
    // Told after success and failure alike, once allOrNothing has ended.
    tell(packageHost().endTransaction);
    return error;
}

Outcome FlarelResetQueries(Ref<PackageSource> source) {
    if (!source || FlarelRemote(source)) return MessageId::None;
    // This outer allOrNothing also covers the flags, which are set before the one in
    // FlarelGenerateQueries begins.
    return allOrNothing([source] {  // without the service the queries stay as they are
        for (Ref<Query> query; (query = FlarelNextQuery(source, query));) QuerySetSQLneedsSynch(query, false);
        return FlarelGenerateQueries(source);
    });
}

Outcome refreshPackageQueries() {
    const bool isOnLine = ask(packageHost().IsFlarelOnLine, false);
    for (Ref<Source> next; ApplicationUsesFlarel() && (next = ApplicationNextFlarelSource(next));) {
        const Ref<PackageSource> source = as<PackageSource>(next);
        // The flags are reset only while the service is on line. Off line, generate still leaves
        // complete and edited queries alone. The first error stops the remaining sources.
        TRY(isOnLine ? FlarelResetQueries(source) : FlarelGenerateQueries(source));
    }
    return MessageId::None;
}

// Valid means that each package query has its columns and that there are at least as many planned
// queries as plans. With five plans and four queries bearing their names the answer is false. A
// model that uses no package passes the count in any case.
bool ApplicationCheckFlarelDataSourceValid() {
    const std::vector<QueryPlan> plans = planQueries();
    std::size_t planned = 0;
    for (Ref<Source> source; (source = ApplicationNextFlarelSource(source));)
        for (Ref<Query> query; (query = FlarelNextQuery(as<PackageSource>(source), query));) {
            if (!QueryColumnsLoaded(query)) return false;
            planned += isPlanned(query, plans);
        }
    return !ApplicationUsesFlarel() || planned >= plans.size();
}

// Does nothing when the service is off line, or when the check finds the queries complete already.
Outcome completePackageQueries() {
    if (!ApplicationUsesFlarel() || !ask(packageHost().IsFlarelOnLine, false) ||
        ApplicationCheckFlarelDataSourceValid())
        return MessageId::None;
    for (Ref<Source> source; (source = ApplicationNextFlarelSource(source));)
        TRY(FlarelResetQueries(as<PackageSource>(source)));
    return MessageId::None;
}

// ---- Security

namespace {

// A custom view that belongs to the class alone.
Ref<View> ownView(Ref<UserClass> user, Ref<Dimension> dimension, Outcome& error) {
    // The outcome goes back through `error`, as the returned view can be null for a failure as
    // well as for a class without a scope.
    error = UserSetEffectiveView(dimension, {}, user, ViewKind::Custom, true);
    return error == MessageId::None && user->scope ? SubsetView(user->scope, dimension) : Ref<View>();
}

// The view is made at the first level that is denied, so a class that may see all levels of a
// dimension gets none from here. Levels without a package object are passed over, and without a
// host access counts as granted.
Outcome denyLevels(Ref<UserClass> user, Ref<Dimension> dimension) {
    Ref<View> view;
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));) {
        const std::string object = levelObject(level);
        if (object.empty() || ask(packageHost().SecurityhasAccess, true, user->directoryClass, object)) continue;
        Outcome error = MessageId::None;
        if (!view) view = ownView(user, dimension, error);
        if (error != MessageId::None || !view) return error;
        error = LevelViewSetStatus(level, view, ViewStatus::Filtered);
        if (error != MessageId::None) return error;
    }
    return MessageId::None;
}

// One denied source is enough to exclude a measure. The class gets a subset only when something is
// denied, and a measure with access is left as it was.
void denyMeasures(Ref<UserClass> user) {
    for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));)
        for (Ref<Association> source; (source = MeasureNextAssociation(measure, source, AssociationType::PackageItem,
                                                                       AssociationRole::Source));) {
            const std::string object = AssociationGetObjectReferenceName(source);
            if (ask(packageHost().SecurityhasAccess, true, user->directoryClass, object)) continue;
            if (!user->scope) edit(user).scope = makeSubset(user);
            if (!SubsetFindMeasure(user->scope, measure)) SubsetAddMeasure(user->scope, measure);
            SubsetSetMeasureInclude(user->scope, measure, MeasureInclusion::No);
        }
}

}  // namespace

// The order matters: the items are added, refreshSecurity follows, and only then is access asked
// for class by class. A service that can't be opened ends this before initializeSecurity, so there
// is nothing to release.
Outcome FlarelGenerateSecurityViews(Ref<PackageSource> source) {
    TRY(openService(source));
    tell(packageHost().initializeSecurity);
    // The plans name each package object that the model uses. A level that occurs in several plans
    // is passed on more than once.
    for (const QueryPlan& plan : planQueries())
        for (const PlannedItem& item : plan.items) tell(packageHost().addItemtoSecurity, item.object);
    tell(packageHost().refreshSecurity);
    const Outcome error = allOrNothing([]() -> Outcome {
        for (Ref<UserClass> user; (user = UserNextUser(user));) {
            for (Ref<Dimension> dimension : modelDimensions.of(session().application)) TRY(denyLevels(user, dimension));
            denyMeasures(user);
        }
        return MessageId::None;
    });
    // Released only after the views are made, since denyLevels and denyMeasures ask for access
    // until then, and also when they fail.
    tell(packageHost().releaseSecurity);
    return error;
}

}  // namespace engine
