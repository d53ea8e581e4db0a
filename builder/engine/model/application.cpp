/*
 * Gives access to the one Application record the session works on, which root() returns, and to
 * the lists of dimensions, sources, folders and the like that hang on it. The templates at the top
 * carry the work: a setter built on them writes only when a record is current, and the searches
 * run over a list of that record. A new record comes from ApplicationCreate, gets its mark from
 * ApplicationLink so that ApplicationFind can find it again, and becomes current through
 * ApplicationSetApp. Settings go out as a bundle from applicationSettings and come back through
 * ApplicationOk, which checks them before it stores them.
 */
#include "builder/engine/model/application.h"

#include <ctime>

#include "builder/engine/dimension/special.h"
#include "builder/engine/expr/expression.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/session/progress.h"
#include "builder/language/preferences.h"
#include "platform/result.h"

namespace engine {
namespace {

// The mark that ApplicationLink writes into rootName and by which ApplicationFind recognizes the
// record; the two must use the same text.
constexpr std::string_view RootName = "MainApp";
// Highest category count that raises no question; ApplicationAddCategories asks when the count
// passes it.
constexpr std::uint32_t SupportedCategories = 2'000'000;

template <class Value>
Value get(Value Application::*field, Value otherwise = {}) {
    return fieldOf(root(), field, otherwise);
}
std::string getText(Tag Application::*field, Ref<Application> of = {}) {
    return textOf(of ? of : root(), field);
}
// The value's type is taken from the field alone, so a plain 0 can be passed for an unsigned
// field. edit is called only when the value differs, so setting the same value again leaves the
// record alone.
template <class Value>
void set(Value Application::*field, std::type_identity_t<Value> value) {
    if (root() && (*root()).*field != value) edit(root()).*field = value;
}
void setText(Tag Application::*field, std::string_view text) {
    if (root()) TagUpdate(edit(root()).*field, text);
}

// Paths and connections are names of any length.
void setPath(Tag Application::*field, std::string_view text) {
    // The text is compared first, so an unchanged path does not open the record for editing.
    if (root() && ((*root()).*field).view() != text) setTag(edit(root()).*field, text);
}

template <class List, class Matches>
auto findFirst(const List& list, Matches matches) -> decltype(list.first(root())) {
    if (root())
        for (auto member : list.of(root()))
            if (matches(member)) return member;
    return {};
}
// Runs through the whole list instead of stopping at a match: when several members bear the name,
// the last one wins, whereas findFirst returns the earliest.
template <class List>
auto findLastNamed(const List& list, std::string_view name) -> decltype(list.first(root())) {
    decltype(list.first(root())) found;
    if (root())
        for (auto member : list.of(root()))
            if (member->name.view() == name) found = member;
    return found;
}
// Counts from zero, and an index beyond the end gives the last member instead of nothing. With
// three members, index 1 gives the second and index 7 the third. A caller can't use an empty
// result to detect the end of a list that has members.
template <class List>
auto at(const List& list, std::size_t index) -> decltype(list.first(root())) {
    if (!root()) return {};
    for (auto member : list.of(root()))
        if (index-- == 0) return member;
    return list.last(root());
}
template <class List, class Member>
Member next(const List& list, Member previous) {
    return nextIn(list, root(), previous);
}

bool isPackage(Ref<Source> source) {
    return source->kind == SourceKind::Package;
}

// Without a server there is nothing to be in step with.
void tidyServerLink() {
    if (!root()->serverConnection.view().empty()) return;
    set(&Application::synchronizedCycle, 0);
    ObjectNoteUpdate({}, UpdateAction::Cycle);
    set(&Application::synchroStamp, 0);
    setText(&Application::serverLink, "");
}

}  // namespace

// The new record is neither marked nor current yet: until ApplicationLink has run, ApplicationFind
// passes it over, and until ApplicationSetApp has run the other functions still work on the
// previous one.
Ref<Application> ApplicationCreate() {
    const Ref<Application> created = make<Application>();
    Application& fields = edit(created);
    fields.id = RootId;
    fields.modelStamp = static_cast<std::uint32_t>(std::time(nullptr));
    TagUpdate(fields.name, language::LoadStringT(MessageId::NewModel));
    return created;
}

void ApplicationLink(Ref<Application> created) {
    TagUpdate(edit(created).rootName, RootName);
}

// Goes through the stored records and not through the session, so it also finds a record that
// isn't current. If several carry the mark, the one visited last is returned.
Ref<Application> ApplicationFind() {
    Ref<Application> found;
    recordstore::forEach<Application>([&found](Ref<Application> candidate) {
        if (candidate->rootName.view() == RootName) found = candidate;
    });
    return found;
}

void ApplicationSetApp(Ref<Application> application) {
    session().application = application;
}
Ref<Application> ApplicationId() {
    return root();
}

void ApplicationDelete(Ref<Application> application) {
    // The session lets go of the record before it is dropped; otherwise it would keep referring to
    // a dropped record. Deleting another record leaves the current one in place.
    if (root() == application) session().application = {};
    drop(application);
}

Ref<Visual> ApplicationPSCreate() {
    return windowOf(VisualKind::ModelSheet);
}

// Needs a current record. A store from a newer version is refused before anything in it is
// changed.
Outcome ApplicationUpgradeVersion() {
    if (storeFromNewerVersion()) return fail(MessageId::NewerModelVersion);
    // A value beyond the last known choice falls back to AsPreferred, and the mark that the order
    // has been applied is withdrawn with it.
    if (root()->orderDefault > OrderDefault::AsPreferred) {
        set(&Application::orderDefault, OrderDefault::AsPreferred);
        set(&Application::defaultOrdered, false);
    }
    // The mark may stand only while ordering by default is in force, which can also depend on the
    // user's preferences.
    if (root()->defaultOrdered && !ApplicationGetOrderByDefault()) set(&Application::defaultOrdered, false);
    return MessageId::None;
}

void ApplicationCleanRunTimeTables() {
    for (const Family& family : families())
        if (family.clearRunTimeFields) family.clearRunTimeFields();
}

std::uint32_t ApplicationCycle() {
    return get(&Application::updateCycle);
}
void ApplicationSetCycle(std::uint32_t cycle) {
    set(&Application::updateCycle, cycle);
    // The update is noted even when the cycle already had this value.
    ObjectNoteUpdate({}, UpdateAction::Cycle);
}
void ApplicationSetSynchroStamp(std::uint32_t stamp) {
    set(&Application::synchroStamp, stamp);
}
std::uint32_t ApplicationClientStamp() {
    return get(&Application::clientStamp);
}
void ApplicationSetClientStamp(std::uint32_t stamp) {
    set(&Application::clientStamp, stamp);
}
std::uint32_t ApplicationServerStamp() {
    return get(&Application::serverStamp);
}
void ApplicationSetServerStamp(std::uint32_t stamp) {
    set(&Application::serverStamp, stamp);
}

OrderDefault ApplicationOrderDefault() {
    const OrderDefault order = get(&Application::orderDefault);
    // Callers see No for a choice never made, while the stored field keeps Undefined.
    return order == OrderDefault::Undefined ? OrderDefault::No : order;
}
void ApplicationSetOrderDefault(OrderDefault order) {
    set(&Application::orderDefault, order);
}
bool ApplicationDefaultOrdered() {
    return get(&Application::defaultOrdered);
}
void ApplicationSetDefaultOrdered(bool ordered) {
    set(&Application::defaultOrdered, ordered);
}
bool ApplicationGetOrderByDefault() {
    const OrderDefault order = get(&Application::orderDefault);
    // Undefined counts as no here as well; only AsPreferred looks at the user's preference, so the
    // answer can change without any change to the model.
    return order == OrderDefault::Yes ||
           (order == OrderDefault::AsPreferred && language::GetPrefStructPtr()->orderCategoriesByDefault != 0);
}

bool ApplicationUseUCB() {
    return get(&Application::useUserClassBuilder);
}
void ApplicationSetUCB(bool use) {
    set(&Application::useUserClassBuilder, use);
    // Switching off also puts the security generation back to 0, even if the switch was off
    // before.
    if (!use) set(&Application::securityGeneration, 0);
}

std::string ApplicationGetName() {
    return getText(&Application::name);
}
std::string ApplicationGetServerConnect() {
    return getText(&Application::serverConnection);
}
void ApplicationSetServerConnect(std::string_view connection) {
    setPath(&Application::serverConnection, connection);
}
std::string ApplicationGetRegisterName() {
    return getText(&Application::registerName);
}
void ApplicationSetRegisterName(std::string_view name) {
    setText(&Application::registerName, name);
}
// An empty reference stands for the current record; another one can be passed to read its path
// without making it current.
std::string ApplicationGetClientPath(Ref<Application> of) {
    return getText(&Application::clientPath, of);
}
void ApplicationSetClientPath(std::string_view path) {
    setPath(&Application::clientPath, ReplaceDoublequotes(path));
}
std::string ApplicationGetServerPath(Ref<Application> of) {
    return getText(&Application::serverPath, of);
}
void ApplicationSetServerPath(std::string_view path) {
    setPath(&Application::serverPath, ReplaceDoublequotes(path));
}
std::string ApplicationGetRegisterPath() {
    return getText(&Application::dataWorkPath);
}
void ApplicationSetRegisterPath(std::string_view paths) {
    // Stored as given, unlike the client and server paths, which pass through ReplaceDoublequotes
    // first.
    setPath(&Application::dataWorkPath, paths);
}

Ref<UserClass> ApplicationWDRootUser() {
    return get(&Application::securityRoot);
}
void ApplicationSetWDRootUser(Ref<UserClass> user) {
    set(&Application::securityRoot, user);
}
std::uint32_t ApplicationWdGeneration() {
    return get(&Application::securityGeneration);
}
void ApplicationSetWdGeneration(std::uint32_t generation) {
    set(&Application::securityGeneration, generation);
}
std::uint32_t ApplicationWDKeyGen() {
    return get(&Application::securityKeyGeneration);
}
void ApplicationSetWDKeyGen(std::uint32_t generation) {
    set(&Application::securityKeyGeneration, generation);
}
bool ApplicationAutoUpdate() {
    return get(&Application::autoUpdate);
}
bool ApplicationSynchOnConnect() {
    return get(&Application::synchronizeOnConnect);
}
bool ApplicationGetIncludeUsers() {
    return get(&Application::includeUsers);
}
void ApplicationSetIncludeUsers(bool include) {
    // Returning early on an unchanged value spares the diagrams a repaint.
    if (!root() || root()->includeUsers == include) return;
    set(&Application::includeUsers, include);
    ChangeScope::repaint(VisualKind::DiagramList, Paint::StructureChanged);
}
bool ApplicationUseAuthenticator() {
    return get(&Application::useAuthenticator);
}
void ApplicationSetUseAuthenticator(bool use) {
    set(&Application::useAuthenticator, use);
}
Ref<Cube> ApplicationGetLastCube() {
    return get(&Application::lastCube);
}
bool ApplicationBuildCubesByQuery() {
    return get(&Application::buildCubesByQuery);
}
bool ApplicationModified() {
    return session().modified;
}
void ApplicationSetModified(bool modified) {
    session().modified = modified;
}

// One set of values for the whole process, made at the first call and handed out by reference, so
// a change by one caller is seen by the others. It isn't part of the model and stays when another
// model becomes current. oleAuthenticator keeps a separate set in the same way.
AuthenticatorValues& authenticator() {
    static AuthenticatorValues values;
    return values;
}
AuthenticatorValues& oleAuthenticator() {
    static AuthenticatorValues values;
    return values;
}

std::uint32_t ApplicationCategoryCount() {
    return get(&Application::categoryCount);
}
std::uint32_t ApplicationCubyCount() {
    return get(&Application::cubeCount);
}
std::uint32_t ApplicationDimensionCount() {
    return get(&Application::dimensionCount);
}
std::uint32_t ApplicationMeasureCount() {
    return get(&Application::measureCount);
}
std::uint32_t ApplicationQueryCount() {
    return get(&Application::queryCount);
}

// Adds a signed count to the stored number and asks the user when this carries it over the limit.
// The new number is stored before the question, so it stays in place when Cancelled is returned.
Outcome ApplicationAddCategories(std::int32_t count) {
    static bool warned = false;
    if (!root()) return MessageId::None;
    // The cast makes a negative count wrap, and the unsigned sum wraps back: 10 with a count of -3
    // gives 7.
    const std::uint32_t before = root()->categoryCount, now = before + static_cast<std::uint32_t>(count);
    edit(root()).categoryCount = now;
    // Single steps report progress only at multiples of 16, to keep the display from being updated
    // for each category; larger steps report at once.
    if (now % 16 == 0 || count < -1 || count > 1) progressSet(ProgressCounter::Category, now);
    // The mark is kept next to the limit only, so that going to and fro there asks once.
    if (now < SupportedCategories || now > SupportedCategories + 2) warned = false;
    // Asks only on the step across the limit. From 2,000,000 a count of 1 gives 2,000,001 and
    // asks; the next addition starts above the limit and passes silently.
    if (count <= 0 || before > SupportedCategories || now <= SupportedCategories || warned) return MessageId::None;
    if (Message_PutMessage(MessageId::TooManyCategories) != Answer::Ok) return MessageId::Cancelled;
    // After an Ok at 2,000,001 the mark is set, so going back to 2,000,000 and up again doesn't
    // ask; falling to 1,999,999 clears it. A jump to 2,000,090 sets no mark.
    warned = now <= SupportedCategories + 2;
    return MessageId::None;
}

Ref<Dimension> ApplicationFindDimensionByName(std::string_view name) {
    return findLastNamed(modelDimensions, name);
}
Ref<SignOn> ApplicationFindDatabaseByName(std::string_view name) {
    return findLastNamed(modelSignOns, name);
}
Ref<Measure> ApplicationFindMeasureByName(std::string_view name) {
    return MeasureFindByRpName(name);
}
// Queries come first; only then are sources of kind Package searched, leaving out those whose
// source type is Package too. An empty name finds nothing, so unnamed sources are never matched.
Ref<Source> ApplicationFindQueryByName(std::string_view name) {
    if (name.empty()) return {};
    const std::string wanted = ReplaceDoublequotes(name);
    if (const Ref<Query> query = QueryGetQueryId(wanted)) return query;
    return findFirst(modelSources, [&wanted](Ref<Source> source) {
        return isPackage(source) && source->sourceType != SourceType::Package && source->name.view() == wanted;
    });
}
Ref<CurrencyTable> ApplicationFindCurrencyTableByName(std::string_view name) {
    return findFirst(modelCurrencyTables, [name](Ref<CurrencyTable> table) { return table->name.view() == name; });
}
Ref<CurrencyTable> ApplicationFindCurrencyTableByType(CurrencyTableKind kind) {
    return findFirst(modelCurrencyTables, [kind](Ref<CurrencyTable> table) { return table->kind == kind; });
}
CurrencyTableKind ApplicationGetCurrencyTableType(Ref<CurrencyTable> table) {
    return table ? table->kind : CurrencyTableKind::None;
}
Ref<Dimension> ApplicationFindDimensionByIndex(std::size_t index) {
    return at(modelDimensions, index);
}
Ref<SignOn> ApplicationFindDatabaseByIndex(std::size_t index) {
    return at(modelSignOns, index);
}
Ref<Measure> ApplicationFindMeasureByIndex(std::size_t index) {
    return at(modelMeasures, index);
}
Ref<Source> ApplicationFindQueryByIndex(std::size_t index) {
    return at(modelSources, index);
}

Ref<Level> ApplicationNextLevel(Ref<Level> previous) {
    return next(modelLevels, previous);
}
Ref<Source> ApplicationNextSource(Ref<Source> previous) {
    return next(modelSources, previous);
}
Ref<Folder> ApplicationNextRootFolder(Ref<Folder> previous) {
    return next(modelFolders, previous);
}
Ref<CurrencyTable> ApplicationNextCurrencyTable(Ref<CurrencyTable> previous) {
    return next(modelCurrencyTables, previous);
}
Ref<Currency> ApplicationNextCurrency(Ref<Currency> previous) {
    return next(modelCurrencies, previous);
}
Ref<Source> ApplicationNextFlarelSource(Ref<Source> previous) {
    // Steps on before testing, so the source passed in is never returned again; the loop ends at a
    // match or when the list is exhausted.
    do previous = next(modelSources, previous);
    while (previous && !(isPackage(previous) && previous->sourceType == SourceType::Package));
    return previous;
}

// Finds its place by the dimension, not by the reference that holds it. With A, B, C in the list,
// an empty previous gives A, B gives C, and C or a dimension not in the list gives nothing. This
// works because ApplicationAddPartitionDimension admits each dimension once; with a duplicate, a
// caller's loop would go round forever.
Ref<Dimension> ApplicationNextPartitionDimension(Ref<Dimension> previous) {
    bool passed = !previous;
    if (root())
        for (Ref<DimensionReference> reference : modelPartitionDimensions.of(root())) {
            if (passed) return reference->dimension;
            passed = reference->dimension == previous;
        }
    return {};
}
void ApplicationAddPartitionDimension(Ref<Dimension> dimension) {
    const auto same = [dimension](Ref<DimensionReference> reference) { return reference->dimension == dimension; };
    if (!root() || findFirst(modelPartitionDimensions, same)) return;
    // The list holds small reference records, not the dimensions themselves, so each entry needs a
    // record of its own.
    const Ref<DimensionReference> reference = make<DimensionReference>();
    edit(reference).dimension = dimension;
    modelPartitionDimensions.addLast(root(), reference);
}
void ApplicationRemovePartitionDimension(Ref<Dimension> dimension) {
    const auto same = [dimension](Ref<DimensionReference> reference) { return reference->dimension == dimension; };
    if (const auto reference = findFirst(modelPartitionDimensions, same)) {
        // Taken out of the list first, then dropped, so that the list never holds a dropped
        // record. The dimension itself stays.
        modelPartitionDimensions.remove(root(), reference);
        drop(reference);
    }
}
// Takes the first partition again and again until the list is empty, so it relies on
// UniqueSetPartition with 0 removing that partition from modelPartitions. Afterwards the partition
// number of each level is set to 0 as well.
void ApplicationResetPartitions() {
    if (!root()) return;
    while (const Ref<Partition> partition = modelPartitions.first(root())) UniqueSetPartition(partition->object, 0);
    for (Ref<Level> level : modelLevels.of(root())) change(level, &Level::partition, 0);
}

Ref<Folder> ApplicationAddRootFolder(ObjectId id, std::string_view name) {
    const Ref<Folder> folder = createObject<Folder>(ObjectType::Folder, id, name);
    // createObject may return nothing; then the list stays as it was and the caller gets the empty
    // reference.
    if (folder) modelFolders.addLast(root(), folder);
    return folder;
}
// Only unlinks the folder; the record isn't dropped here.
void ApplicationRemoveRootFolder(Ref<Folder> folder) {
    modelFolders.remove(root(), folder);
}
// The last root folder is taken, so the order in which ApplicationAddRootFolder appends them
// decides the answer.
Ref<Folder> ApplicationGetDataSourcesFolder() {
    return root() ? modelFolders.last(root()) : Ref<Folder>();
}

bool ApplicationHasVirtualCube() {
    return bool(findFirst(modelCubes, [](Ref<CubeDefinition> cube) {
        // Only a cube group can qualify: for other cubes the cast gives an empty reference and the
        // search goes on.
        const Ref<CubeGroup> group = as<CubeGroup>(cube);
        return group && group->timePartitioned;
    }));
}
bool ApplicationHasPreSummarizedQuery() {
    return bool(findFirst(modelSources, [](Ref<Source> source) {
        const Ref<Query> query = as<Query>(source);
        return query && query->preSummarized;
    }));
}
// Only the first source that isn't a package decides; later ones aren't looked at.
bool ApplicationSourceNamed() {
    const auto query = findFirst(modelSources, [](Ref<Source> source) { return !isPackage(source); });
    return query && query->clientPath;
}
bool ApplicationUsesFlarel() {
    return bool(ApplicationNextFlarelSource({}));
}

Outcome ApplicationCanHaveVirtualCube() {
    int timeDimensions = 0;
    bool calculated = false;
    if (root())
        for (Ref<Dimension> dimension : modelDimensions.of(root())) {
            timeDimensions += dimension->time;
            calculated |= bool(dimension->calculationDefinitions);
        }
    // Checked first, so a model with two time dimensions and calculations is told about the time
    // dimensions. Without a current record the sum is 0 and the same message results.
    if (timeDimensions != 1) return MessageId::PartitionedNeedsOneTimeDimension;
    return calculated ? MessageId::NoPartitionedWithCalculations : MessageId::None;
}

ApplicationSettings applicationSettings() {
    // The values are given by position, so their order must match the members of
    // ApplicationSettings.
    return {ApplicationGetName(), ApplicationGetServerPath(), ApplicationGetServerConnect(), ApplicationAutoUpdate(),
            ApplicationSynchOnConnect()};
}

Outcome ApplicationVerify(const ApplicationSettings& settings) {
    if (!root()) return MessageId::None;
    const std::string name = NormalizeName(settings.name);
    if (name.empty()) return MessageId::ModelNameNeeded;
    // An unchanged name needs no further check; only renaming can affect what has been built, so
    // only then is ApplicationCheckIncremental asked.
    return name == root()->name.view() ? MessageId::None
                                       : ApplicationCheckIncremental(MessageId::MayInvalidateRenameModel);
}

void ApplicationUpdate(const ApplicationSettings& settings) {
    if (!root()) return;
    setText(&Application::name, settings.name);
    ApplicationSetServerPath(settings.serverPath);
    ApplicationSetServerConnect(settings.serverConnection);
    set(&Application::autoUpdate, settings.autoUpdate);
    set(&Application::synchronizeOnConnect, settings.synchronizeOnConnect);
    // Must come last: it looks at the connection stored just above to decide whether the link data
    // are to be cleared.
    tidyServerLink();
}

// Anything but None from the check, a cancelled question included, leaves the settings unstored.
Outcome ApplicationOk(const ApplicationSettings& settings) {
    const Outcome error = ApplicationVerify(settings);
    if (error == MessageId::None) ApplicationUpdate(settings);
    return error;
}

// Unlike tidyServerLink, this cuts the link whether or not a connection is named; the connection
// and the server path keep their texts.
void ApplicationDivorceServer() {
    if (!root()) return;
    setText(&Application::serverLink, "");
    set(&Application::synchronizedCycle, 0);
    set(&Application::synchroStamp, 0);
    set(&Application::serverLinked, false);
    for (Ref<Update> update : modelUpdates.of(root())) {
        modelUpdates.remove(root(), update);
        drop(update);
    }
}

Outcome ApplicationFinishUserAct() {
    // While specifications are run as a batch the families' closing steps are left out, but the
    // category sheet is still repainted.
    if (!session().batchSpecifications)
        for (const Family& family : families()) {
            // A family without a closing step counts as a success.
            TRY(family.finishUserAction ? family.finishUserAction() : MessageId::None);
        }
    ChangeScope::repaint(VisualKind::CategorySheet, Paint::NameChanged);
    return MessageId::None;
}

}  // namespace engine
