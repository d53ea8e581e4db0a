/*
 * Lets the engine work with packages through a `PackageService` by filling the engine's tables of
 * callbacks. The adapter's constructor sets them and its destructor empties them. Each callback
 * turns the engine's views, indexes and numbered lists into calls of the service. A query goes
 * through three stages: its items are gathered in `request_`, the service makes `query_` from
 * them, and the engine then reads the result piece by piece. The callbacks hold the adapter's
 * address, so it must stay where it is while they are set, and an `Access` must be in place when
 * it is made and when it goes.
 */
#include "builder/modelaccess/packageadapter.h"

#include "builder/engine/model/directory.h"
#include "builder/engine/sources/packages.h"

namespace modelaccess {
namespace {

template <class T>
T at(const std::vector<T>& list, int index) {
    // A negative index becomes a very large number, so -1 fails the test just like an index past
    // the end, and both give an empty value.
    const auto place = static_cast<std::size_t>(index);
    return place < list.size() ? list[place] : T();
}

}  // namespace

PackageService& packageService() {
    if (!access().packages) raise(MessageId::PackageServiceOffline);
    return *access().packages;
}

Outcome openPackage(engine::Ref<engine::PackageSource> source) {
    // Called only for its check: without a service it throws before the engine is touched.
    packageService();
    const Outcome error = engine::ApplicationTurnOnSecurity(engine::session().interactive, true);
    // The repository is opened only when security could be turned on; otherwise that error is
    // returned.
    return error == MessageId::None ? engine::FlarelOpenRepository(source) : error;
}

PackageAdapter::PackageAdapter(PackageService& service)
    : service_(service), generatedBefore_(engine::SetGenerateFlarelQuery(true)) {
    // Only the address is kept, so the service has to outlive the adapter.
    access().packages = &service;
    passLife();
    passObjects();
    passQueries();
    passMadeQuery();
    passSecurity();
}
PackageAdapter::~PackageAdapter() {
    // The callbacks go first, so that the engine can't reach an adapter that is being destroyed.
    engine::packageHost() = {};
    // This one lies in the engine's general host, not in the package host, and has to be emptied
    // separately.
    engine::host().shutDownPackages = {};
    // Puts back the setting that the constructor replaced.
    engine::SetGenerateFlarelQuery(generatedBefore_);
    access().packages = nullptr;
}

void PackageAdapter::passLife() {
    engine::PackageHost& host = engine::packageHost();
    host.IsFlarelOnLine = [this] { return service_.isOnline(); };
    host.IsFlarelAlive = [this] { return service_.isRunning(); };
    host.InitializeFlarel = [this] { service_.start(); };
    engine::host().shutDownPackages = [this] { service_.stop(); };
    host.getFlarelError = [this] { return service_.error(); };
    host.endTransaction = [this] { service_.endTransaction(); };
    host.FlarelSetGetRuntimeAccessKeys = [this](const engine::SignOnRoutine& keys) {
        // The routine is copied into the inner function, because the service may keep that
        // function beyond this call, when the reference `keys` would be gone. User and password
        // are filled in through the references, and true means that the engine had a sign-on for
        // the database.
        service_.useSignOns([keys](const std::string& database, std::string& user, ClearText& password) {
            return keys(database, user, password) == MessageId::None;
        });
    };
    host.ModelOpen = [this](std::string_view model, std::uint32_t id, bool secured, std::string_view) {
        return service_.openModel(std::string(model), id, secured);
    };
    host.selectPackage = [this](std::string_view package) { return service_.selectPackage(std::string(package)); };
    host.getRepositoryCount = [this] { return static_cast<int>(service_.models().size()); };
    // The list is fetched anew for each name. If it has become shorter since the engine asked for
    // the count, the name is empty.
    host.getRepositoryName = [this](int index) { return at(service_.models(), index); };
    host.getPackageCount = [this] { return static_cast<int>(service_.packages().size()); };
    host.getPackageName = [this](int index) { return at(service_.packages(), index); };
}

std::uintptr_t PackageAdapter::keep(std::vector<std::string> items) {
    // The engine gets a number in place of the list. Numbers only go up, so one that was released
    // isn't given to a later list. The list stays until `ReleaseCollection` is called with its
    // number.
    collections_[++lastCollection_] = std::move(items);
    return lastCollection_;
}

void PackageAdapter::passObjects() {
    engine::PackageHost& host = engine::packageHost();
    host.PackageGetRootFolder = [this] { return service_.rootFolder(); };
    host.IsObjectValid = [this](std::string_view object) { return service_.isValid(std::string(object)); };
    host.getObjectName = [this](std::string_view object) { return service_.name(std::string(object)); };
    host.getObjectType = [this](std::string_view object) { return service_.type(std::string(object)); };
    host.getItemCollection = [this](std::string_view folder) {
        return keep(service_.items(std::string(folder), PackageItems::All, PackageGrouping::BySubject));
    };
    host.getSubFolderCollection = [this](std::string_view folder) {
        return keep(service_.folders(std::string(folder), PackageItems::All, PackageGrouping::BySubject));
    };
    // A number that isn't known counts as an empty list, so the count is 0 and items are empty
    // strings.
    host.getCollectionCount = [this](std::uintptr_t list) { return static_cast<int>(collections_[list].size()); };
    host.getCollectionItem = [this](std::uintptr_t list, int index) { return at(collections_[list], index); };
    host.ReleaseCollection = [this](std::uintptr_t list) { collections_.erase(list); };
    host.isMeasureInScope = [this](std::string_view measure, std::string_view item) {
        return service_.isInScope(std::string(measure), std::string(item));
    };
    host.isMeasureScopeIdentical = [this](std::string_view measure, std::string_view other) {
        return service_.hasSameScope(std::string(measure), std::string(other));
    };
}

// The engine tells a query item by item; the service hears it whole.
void PackageAdapter::passQueries() {
    engine::PackageHost& host = engine::packageHost();
    // Clears the made query along with the request, so nothing of an earlier query can be read
    // while a new one is told. It serves both the beginning and the end of a query.
    const auto reset = [this] {
        request_ = {};
        query_.reset();
    };
    // Makes one callback for each kind of item that consists of a reference alone. The kind is
    // copied into it, since the callback outlives this function.
    const auto adder = [this](PackageQueryItem::Kind kind) {
        return [this, kind](std::string_view reference) {
            request_.items.push_back({.kind = kind, .reference = std::string(reference)});
            return true;
        };
    };
    host.initializeQuerySpecification = reset;
    host.releaseQuerySpecification = reset;
    host.addLeveltoQuerySpecification = adder(PackageQueryItem::Kind::Level);
    host.addMeasuretoQuerySpecification = adder(PackageQueryItem::Kind::Measure);
    host.addPropertytoQuerySpecification = [this](std::string_view property, std::string_view owner) {
        request_.items.push_back({PackageQueryItem::Kind::Property, std::string(property), std::string(owner)});
        return true;
    };
    host.addCalculationtoQuerySpecification = [this](std::string_view reference, std::string_view expression) {
        request_.items.push_back({.kind = PackageQueryItem::Kind::Calculation,
                                  .reference = std::string(reference),
                                  .expression = std::string(expression)});
        return true;
    };
    host.addFiltertoQuerySpecification = [this](std::string_view filter) { request_.filters.emplace_back(filter); };
    host.addFilterExpressiontoQuerySpecification = [this](std::string_view condition) {
        request_.conditions.emplace_back(condition);
    };
    // At least one item is needed; filters or conditions alone don't make a query.
    host.isQuerySpecificationValid = [this] { return !request_.items.empty(); };
}

// What the engine reads of a query that the service has made.
void PackageAdapter::passMadeQuery() {
    engine::PackageHost& host = engine::packageHost();
    host.generateQuerySpecificationSQL = [this] {
        // The result is kept because the functions below read it one value at a time. They must be
        // called after this one: until then, or when the service made no query, they give empty
        // values and counts of 0.
        query_ = service_.makeQuery(request_);
        return query_.has_value();
    };
    host.getQuerySpecificationSQL = [this] { return query_ ? query_->sql : std::string(); };

    // Makes a reader for one field from a pointer to that field. The fields may differ in type, so
    // the value for a missing query is taken from an empty `PackageConnection`. The value is
    // returned as a copy, because the connection it comes from is temporary.
    const auto connection = [this](auto field) {
        return [this, field](int index) {
            return query_ ? at(query_->connections, index).*field : PackageConnection().*field;
        };
    };
    host.getQuerySpecificationConnectionCount = [this] {
        return query_ ? static_cast<int>(query_->connections.size()) : 0;
    };
    host.getQuerySpecificationConnectionLogicalName = connection(&PackageConnection::name);
    host.getQuerySpecificationConnectionString = connection(&PackageConnection::connection);
    host.getQuerySpecificationConnectionDatabaseType = connection(&PackageConnection::databaseType);
    host.getQuerySpecificationConnectionUserId = connection(&PackageConnection::userId);
    host.getQuerySpecificationConnectionPassword = connection(&PackageConnection::password);

    // The same for columns, whose fields read here are strings, so an empty string does for a
    // missing query.
    const auto column = [this](auto field) {
        return [this, field](int index) { return query_ ? at(query_->columns, index).*field : std::string(); };
    };
    host.getQuerySpecificationColumnCount = [this] { return query_ ? static_cast<int>(query_->columns.size()) : 0; };
    host.getQuerySpecificationColumnName = column(&PackageQueryColumn::name);
    host.getQuerySpecificationColumnRefName = column(&PackageQueryColumn::reference);
}

void PackageAdapter::passSecurity() {
    engine::PackageHost& host = engine::packageHost();
    // Objects are gathered one by one after this, and the service gets them all at once in
    // `refreshSecurity`. Without clearing, those of an earlier round would be handed over again.
    host.initializeSecurity = [this] { secured_.clear(); };
    host.addItemtoSecurity = [this](std::string_view object) { secured_.emplace_back(object); };
    host.refreshSecurity = [this] { service_.prepareSecurity(secured_); };
    host.releaseSecurity = [this] { secured_.clear(); };
    // Asks the service directly and doesn't look into `secured_`, so the answer doesn't depend on
    // whether that list has been released.
    host.SecurityhasAccess = [this](std::uint32_t userClass, std::string_view object) {
        return service_.hasAccess(userClass, std::string(object));
    };
}

}  // namespace modelaccess
