/*
 * Keeps the records of package sources in the model and talks to the package service for them. The
 * service is reached through the callbacks in packageHost(), which the generated setters fill in.
 * A source is made by FlarelCreate, listed by FlarelListLink and opened by FlarelOpenRepository,
 * which selects its package in the service. After that FlarelGetEffectiveRootFolder can make the
 * folder for the package's content, and fillFolder fills folders one level at a time. The service
 * has a single package open, so opening one source also clears the open flag of the others.
 */
#include "builder/engine/sources/packages.h"

#include "builder/engine/model/application.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/directory.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/model/services.h"
#include "builder/engine/session/changescope.h"
#include "builder/engine/session/message.h"
#include "platform/directory/directory.h"
#include "platform/result.h"

namespace engine {

// The host is a local static, so it is constructed on first use and can be reached while other
// static objects are still being initialised.
PackageHost& packageHost() {
    static PackageHost host;
    return host;
}
// Makes one setter for each entry of ENGINE_PACKAGE_CALLBACKS. The signature is taken as a
// variadic argument because its own commas would otherwise split it into several macro arguments.
#define ENGINE_PACKAGE_SET(name, ...)                              \
    void SetCallBack_##name(std::function<__VA_ARGS__> callback) { \
        packageHost().name = std::move(callback);                  \
    }
ENGINE_PACKAGE_CALLBACKS(ENGINE_PACKAGE_SET)
#undef ENGINE_PACKAGE_SET

namespace {

constexpr std::initializer_list<VisualKind> ShownIn = {VisualKind::QuerySheet, VisualKind::QueryList,
                                                       VisualKind::DataSourceList};

// Turns the service's last error text into an outcome. With a text the result is withText; with
// none it is `without`, except that CannotOpenPackageModel stands even with an empty text. So
// PackageServiceError without a text becomes CannotConnectToPackage, while CannotOpenPackageModel
// stays as it is.
Outcome failure(MessageId withText, MessageId without) {
    const std::string text = ask(packageHost().getFlarelError, {});
    return text.empty() && withText != MessageId::CannotOpenPackageModel ? without : Outcome(withText, text);
}

void startService() {
    if (!ask(packageHost().IsFlarelAlive, false)) tell(packageHost().InitializeFlarel);
}

// Opens a repository's model in the service. The offline check comes before startService, so an
// offline service is not initialised. `refusal` picks the message for a model that doesn't open,
// and through failure() also decides whether a missing error text changes that message.
Outcome openModel(std::string_view repository, std::uint32_t id,
                  MessageId refusal = MessageId::CannotOpenPackageModel) {
    if (!ask(packageHost().IsFlarelOnLine, false)) return MessageId::PackageServiceOffline;
    startService();
    const bool opened =
        ask(packageHost().ModelOpen, false, repository, id, GetAppSecurityKnob() != nullptr, std::string_view());
    return opened ? MessageId::None : failure(refusal, MessageId::CannotConnectToPackage);
}

// Looks the id up by exact name among the directory's objects; 0 means that there is no list or no
// such name. The logon is dereferenced unchecked, so the caller must first make sure that
// GetAppSecurityKnob() isn't null, as FlarelOpenRepository does.
std::uint32_t repositoryId(const std::string& name) {
    const auto objects = GetAppSecurityKnob()->metadataObjects();
    if (objects)
        for (const platform::DirectoryObject& object : *objects)
            if (object.name == name) return object.id;
    return 0;
}

// The objects of a collection, which is given back.
std::vector<std::string> itemsOf(std::uintptr_t collection) {
    std::vector<std::string> items;
    // Collection 0 stands for no collection, so there is nothing to count or to release.
    if (!collection) return items;
    for (int i = 0; i < ask(packageHost().getCollectionCount, 0, collection); ++i)
        items.push_back(ask(packageHost().getCollectionItem, {}, collection, i));
    // The names have been copied into the vector by now; the handle must not be used after this
    // call.
    tell(packageHost().ReleaseCollection, collection);
    return items;
}

// A package's folder holds folders and items of the package.
Outcome fillFolder(Ref<Folder> folder) {
    const std::string path = folder->packagePath.str();
    return allOrNothing([&]() -> Outcome {
        for (const std::string& object : itemsOf(ask(packageHost().getSubFolderCollection, 0, path))) {
            const Ref<Folder> inner = FolderCreate();
            if (!inner) return GetErrorNumberVar();
            setTag(edit(inner).name, ask(packageHost().getObjectName, object, object));
            // The path is what a later fillFolder of this inner folder reads, so a package's tree
            // is fetched level by level and not in one go.
            setTag(edit(inner).packagePath, object);
            FolderAddItem(folder, inner);
        }
        for (const std::string& object : itemsOf(ask(packageHost().getItemCollection, 0, path))) {
            const Ref<Column> item = createObject<Column>(ObjectType::Column, 0);
            if (!item) return GetErrorNumberVar();
            edit(item).kind = SourceKind::Package;  // of no query
            setTag(edit(item).name, ask(packageHost().getObjectName, object, object));
            setTag(edit(item).referenceName, object);
            FolderAddItem(folder, item);
        }
        return MessageId::None;
    });
}

// Runs during static initialisation and puts this code's functions into sourceServices(), through
// which they can be called without including this header. The lambda for generateQueries passes
// just the source, so the defaults hold: the user isn't asked and remote packages stay.
const bool registered = [] {
    sourceServices().fillFolder = fillFolder;
    sourceServices().generateQueries = [](Ref<PackageSource> source) { return FlarelGenerateQueries(source); };
    sourceServices().resetQueries = [](Ref<PackageSource> source) { FlarelResetQueries(source); };
    return true;
}();

}  // namespace

// ---- The record

Ref<PackageSource> FlarelCreate(std::string_view name, ObjectId id) {
    // A package source is created under ObjectType::Query; what tells it apart are the kind and
    // sourceType set below.
    const Ref<PackageSource> source = createObject<PackageSource>(ObjectType::Query, id);
    if (!source) return {};
    PackageSource& fields = edit(source);
    fields.kind = SourceKind::Package;
    fields.sourceType = SourceType::Package;
    changeName(source, &PackageSource::name, cleanName(name));
    noteChanged(source);
    return source;
}

void FlarelListLink(Ref<PackageSource> source, unsigned position) {
    addAt(modelSources, session().application, Ref<Source>(source), position);
    repaint(ShownIn);
}

// Deletes the queries first, then the root folder, the list entry and the source itself. The loop
// takes the first query again and again, so it ends only because QueryDelete removes the query
// from packageQueries; a failing QueryDelete leaves at once with its error.
Outcome FlarelDelete(Ref<PackageSource> source) {
    return allOrNothing([source]() -> Outcome {
        while (const Ref<Query> query = as<Query>(packageQueries.first(source))) TRY(QueryDelete(query));
        repaint(ShownIn);
        if (source->rootFolder) FolderDelete(source->rootFolder);
        // A source that was created but not yet passed to FlarelListLink is in no list, so
        // membership is tested before removing.
        if (modelSources.contains(source)) modelSources.remove(session().application, source);
        ObjectNoteUpdate(source, UpdateAction::Delete);
        deleteObject(source);
        return MessageId::None;
    });
}

// A copy of the editable fields, in the form that FlarelUpdate takes back. The designated
// initialisers must keep the order in which PackageSettings declares its members.
PackageSettings packageSettings(Ref<PackageSource> source) {
    return {.name = source->name.str(),
            .repository = source->repository.str(),
            .package = source->package.str(),
            .description = source->description.str(),
            .status = source->status,
            .deepDrillDown = source->deepDrillDown,
            .setsCurrentPeriod = source->setsCurrentPeriod,
            .onServer = source->onServer,
            .multiProcess = source->multiProcess,
            .remote = source->remote};
}

// Checks without changing anything. The name is tested in its normalised form, so one of which
// normalising leaves nothing counts as missing.
Outcome FlarelVerify(Ref<PackageSource> source, SourceType type, const PackageSettings& settings) {
    if (source->sourceType != type) return MessageId::CannotConnectToPackage;
    return NormalizeName(settings.name).empty() ? MessageId::PackageSourceNameNeeded : MessageId::None;
}

Outcome FlarelUpdate(Ref<PackageSource> source, const PackageSettings& settings) {
    return allOrNothing([&] {
        changeName(source, &PackageSource::name, cleanName(settings.name));
        FlarelSetRepository(source, settings.repository);
        changeName(source, &PackageSource::package, settings.package);
        changeName(source, &PackageSource::description, settings.description);
        change(source, &PackageSource::status, settings.status);
        change(source, &PackageSource::deepDrillDown, settings.deepDrillDown);
        FlarelSetCurrentPeriod(source, settings.setsCurrentPeriod);
        // Goes through the setter because that also passes the flag on to the source's queries; a
        // plain change of the field would leave them with the old value.
        FlarelSetServer(source, settings.onServer);
        FlarelSetMultiProcess(source, settings.multiProcess);
        FlarelSetRemote(source, settings.remote);
        repaint(ShownIn);
        return MessageId::None;
    });
}

bool FlarelOpen(Ref<PackageSource> source) {
    return fieldOf(source, &PackageSource::open);
}
void FlarelSetOpen(Ref<PackageSource> source, bool open) {
    if (source && source->open != open) edit(source).open = open;  // no change of the model
}
bool FlarelRemote(Ref<PackageSource> source) {
    return fieldOf(source, &PackageSource::remote);
}
void FlarelSetRemote(Ref<PackageSource> source, bool remote) {
    if (source) change(source, &PackageSource::remote, remote);
}
bool FlarelServer(Ref<PackageSource> source) {
    return SourceServer(source);
}
void FlarelSetServer(Ref<PackageSource> source, bool onServer) {
    if (source) change(source, &PackageSource::onServer, onServer);
    // Stands outside the null check because FlarelNextQuery gives nothing for a null source, so
    // the loop then ends at once.
    for (Ref<Query> query; (query = FlarelNextQuery(source, query));) change(query, &Query::onServer, onServer);
}
bool FlarelMultiProcess(Ref<PackageSource> source) {
    return SourceMultiProcess(source);
}
void FlarelSetMultiProcess(Ref<PackageSource> source, bool multiProcess) {
    if (source) change(source, &PackageSource::multiProcess, multiProcess);
}
bool FlarelSetsCurrentPeriod(Ref<PackageSource> source) {
    return SourceSetsCurrentPeriod(source);
}
void FlarelSetCurrentPeriod(Ref<PackageSource> source, bool setsCurrentPeriod) {
    if (source) change(source, &PackageSource::setsCurrentPeriod, setsCurrentPeriod);
}
bool FlarelUseDeepDrilldown(Ref<PackageSource> source) {
    return SourceUseDeepDrilldown(source);
}
std::string FlarelGetRepository(Ref<PackageSource> source) {
    return textOf(source, &PackageSource::repository);
}
void FlarelSetRepository(Ref<PackageSource> source, std::string_view repository) {
    if (source) changeName(source, &PackageSource::repository, repository);
}
std::string FlarelGetPackage(Ref<PackageSource> source) {
    return textOf(source, &PackageSource::package);
}
void FlarelLinkQuery(Ref<PackageSource> source, Ref<Query> query) {
    QuerySetParent(query, source);
    QueryListLink(query);
}
// Steps through a source's queries: a null `previous` gives the first one, and a null result ends
// the walk.
Ref<Query> FlarelNextQuery(Ref<PackageSource> source, Ref<Query> previous) {
    if (!source) return {};
    return as<Query>(previous ? packageQueries.next(source, previous) : packageQueries.first(source));
}

// ---- The service

Outcome FlarelOpenRepository(Ref<PackageSource> source) {
    if (!ask(packageHost().IsFlarelOnLine, false)) return MessageId::PackageServiceOffline;
    // Has to come before repositoryId below, which uses the logon without checking it.
    if (!GetAppSecurityKnob()) return MessageId::DirectoryLogonFailed;
    startService();
    tell(packageHost().FlarelSetGetRuntimeAccessKeys, GetRuntimeAccessKeys);
    const std::string repository = FlarelGetRepository(source);
    TRY(openModel(repository, repositoryId(repository)));
    if (!ask(packageHost().selectPackage, false, FlarelGetPackage(source))) {
        const Outcome error = failure(MessageId::PackageServiceError, MessageId::CannotConnectToPackage);
        // This message comes back here when the service refused the package without giving a text;
        // only then is the session told to back out.
        if (error == MessageId::CannotConnectToPackage) session().backOut = true;
        return error;
    }
    for (Ref<Source> other; (other = ApplicationNextFlarelSource(other));)  // the service has one package open
        FlarelSetOpen(as<PackageSource>(other), other == Ref<Source>(source));
    return MessageId::None;
}

int GetFlarelRepositoryCount() {
    startService();
    return ask(packageHost().getRepositoryCount, 0);
}
std::string GetFlarelRepositoryName(int index) {
    startService();
    return ask(packageHost().getRepositoryName, {}, index);
}
Outcome GetFlarelPackageCount(std::string_view repository, std::uint32_t id, int& count) {
    count = 0;
    // PackageServiceError as the refusal means that a model that fails to open without a text is
    // reported as CannotConnectToPackage. The count stays 0 on failure.
    const Outcome error = openModel(repository, id, MessageId::PackageServiceError);
    if (error == MessageId::None) count = ask(packageHost().getPackageCount, 0);
    return error;
}
Outcome GetFlarelPackageName(std::string_view repository, std::uint32_t id, int index, std::string& name) {
    name.clear();
    const Outcome error = openModel(repository, id, MessageId::PackageServiceError);
    if (error == MessageId::None) name = ask(packageHost().getPackageName, {}, index);
    return error;
}
// With the service shut down no package is open any more, so the flags are cleared too; a source
// needs FlarelOpenRepository again before its package can be read.
void RefreshFlarel() {
    tellHost(host().shutDownPackages);
    for (Ref<Source> source; (source = ApplicationNextFlarelSource(source));)
        FlarelSetOpen(as<PackageSource>(source), false);
}

// Makes the folder on first need and keeps it in the source, so later calls give the same one. The
// service is asked for a root without naming a source and answers for the package it has selected,
// so this source should be the open one.
Ref<Folder> FlarelGetEffectiveRootFolder(Ref<PackageSource> source) {
    if (source->rootFolder) return source->rootFolder;
    const std::string object = ask(packageHost().PackageGetRootFolder, {});
    const Ref<Folder> folder = object.empty() ? Ref<Folder>() : FolderCreate();
    // Nothing has been stored at this point, so a later call tries again.
    if (!folder) return {};
    setTag(edit(folder).name, ask(packageHost().getObjectName, object, object));
    setTag(edit(folder).packagePath, object);
    if (const Ref<Folder> root = modelFolders.first(session().application)) FolderAddItem(root, folder);
    edit(source).rootFolder = folder;
    noteChanged(source);
    return folder;
}

}  // namespace engine
