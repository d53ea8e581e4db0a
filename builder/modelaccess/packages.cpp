/*
 * Wraps the engine's package functions for the rest of the library: listing package models and
 * their packages, opening a package, making its queries and security views, and taking over edited
 * SQL and filters. Engine calls report by outcome, which check() and operate() deal with, while
 * openService() answers failure to open with null. What must hold just for the length of a call,
 * such as the remote flag, is set by an object and restored when it goes.
 */
#include "builder/modelaccess/packages.h"

#include <algorithm>

#include "builder/engine/model/directory.h"
#include "builder/engine/sources/packages.h"
#include "builder/engine/sources/sqlservices.h"
#include "builder/modelaccess/filters.h"
#include "builder/modelaccess/operation.h"
#include "builder/modelaccess/packageadapter.h"
#include "builder/modelaccess/savepoint.h"

namespace modelaccess {
namespace {

using engine::PackageSource;
using engine::Ref;

// Remote packages take part while this lives.
class NotRemote {
  public:
    // The old flag is read before it is changed, so that the destructor can put back that value
    // and not simply true; nested use thus works.
    explicit NotRemote(Ref<PackageSource> source) : source_(source), before_(engine::FlarelRemote(source)) {
        engine::FlarelSetRemote(source_, false);
    }
    ~NotRemote() { engine::FlarelSetRemote(source_, before_); }
    NotRemote(const NotRemote&) = delete;
    NotRemote& operator=(const NotRemote&) = delete;

  private:
    Ref<PackageSource> source_;
    bool before_;
};

using Columns = std::unique_ptr<engine::DAReference, decltype(&engine::APP_Free_DAReference)>;
Columns columnsOf(Ref<engine::Query> query) {
    // May hold null, which callers have to check; the deleter isn't called then.
    return {engine::APP_GetSQL_DAReference(query), engine::APP_Free_DAReference};
}

}  // namespace

std::vector<std::string> packageModels(const LwModel& model) {
    Record::of(model);
    requireFree();
    std::vector<std::string> names;
    for (std::optional<std::string> name;;) {
        // The first argument is true as long as nothing has been collected, which makes the first
        // call start the listing and the later ones continue it. An unset name ends it.
        check(engine::LoadWDMetaDataObjectsIL(names.empty(), name));
        if (!name) return names;
        names.push_back(*name);
    }
}

std::vector<std::string> packagesOf(const LwModel& model, const std::string& packageModel) {
    Record::of(model);
    requireFree();
    std::uint32_t id = 0;
    check(engine::GetMetaDataObjectIdIL(packageModel, id));
    int count = 0;
    check(engine::GetFlarelPackageCount(packageModel, id, count));
    std::vector<std::string> names;
    for (int index = 0; index < count; ++index) {
        std::string name;
        check(engine::GetFlarelPackageName(packageModel, id, index, name));
        // Packages without a name are left out, so places in the result needn't match the engine's
        // indexes.
        if (!name.empty()) names.push_back(std::move(name));
    }
    return names;
}

bool isOpen(const LwDataSource& package) {
    return engine::FlarelOpen(recordOf<PackageSource>(package));
}
PackageService* openService(const LwDataSource& source) {
    PackageService* const service = access().packages;
    if (!service || !service->isOnline()) return nullptr;
    // A query is replaced by the package it belongs to; a source without one is taken as the
    // package itself.
    const auto package = recordOf<PackageSource>(source.package() ? source.package() : source);
    // The condition ends before the question mark: opening is tried just when the package isn't
    // open yet.
    return engine::FlarelOpen(package) || openPackage(package) == MessageId::None ? service : nullptr;
}
bool canHaveQueries(const LwDataSource& package) {
    return engine::FlarelCanHaveQueries(recordOf<PackageSource>(package));
}

void generateQueries(const LwDataSource& package, Queries queries) {
    const Ref<PackageSource> source = recordOf<PackageSource>(package);
    operate([&] {
        // Covers opening as well as generating, and restores the flag on every way out of the
        // operation.
        const NotRemote here(source);
        if (!engine::FlarelOpen(source)) TRY(openPackage(source));
        return queries == Queries::All ? engine::FlarelResetQueries(source) : engine::FlarelGenerateQueries(source);
    });
}

void importSecurity(const LwDataSource& package) {
    const Ref<PackageSource> source = recordOf<PackageSource>(package);
    operate([&] { return engine::FlarelGenerateSecurityViews(source); });
}

void applyEditedSql(Edit<LwDataSource>& query) {
    const Ref<engine::Query> record = recordOf<engine::Query>(query.object());
    if (!engine::QueryIsFlarelQuery(record)) raise(MessageId::ChangesNotApplied);
    const ChangeGuard together;
    // Keeps the update below from having package queries emptied or made anew, which could discard
    // the edited SQL.
    const StillQueries still;
    Savepoint savepoint(handleOf<LwModel>(engine::ApplicationId()));
    // Taken before the update, to compare with the columns that the edited SQL gives. If they
    // differ, keep() isn't reached and the savepoint undoes the edit.
    const Columns before = columnsOf(record);
    query->sqlEditable = true;
    query.update();
    const Columns now = columnsOf(record);
    if (!before || !now) raise(MessageId::ChangesNotApplied);
    if (engine::APP_Compare_DAReference(before.get(), now.get()) != 0) raise(MessageId::ColumnExpected);
    savepoint.keep();
}

Filter importedFilter(const LwDataSource& query, const LwFilter& filter) {
    const Ref<engine::Filter> record = recordOf<engine::Filter>(filter);
    const std::vector<Filter> own = filtersOf(recordOf<engine::Source>(query));
    const std::string original = record->originalName.str();
    // The query's own filter wins when both have the same original name. An empty one doesn't
    // count as a match, or unrelated filters without original names would be taken for each other.
    if (const auto known = std::ranges::find(own, original, &Filter::originalName);
        !original.empty() && known != own.end())
        return *known;
    return {.name = record->name.str(), .originalName = original, .condition = record->condition.str()};
}

}  // namespace modelaccess
