/*
 * Joins ModelSettings to the engine's application record and carries out the model's steps as a
 * file. Settings with a place in Stored are read together by applicationSettings() and handed back
 * together to ApplicationOk(); the rest go through single engine functions. The functions of
 * LwModel put the handle through Record::of() before they use the engine, whose session holds the
 * file's path and the modified flag. Saving, marking and going back also call requireFree() before
 * they change anything.
 */
#include "builder/modelaccess/model.h"

#include "builder/engine/session/modelfiles.h"
#include "builder/modelaccess/editing.h"
#include "platform/paths/paths.h"

namespace modelaccess {

template <>
struct EditedKind<LwModel> {
    using Record = engine::Application;
    using Stored = engine::ApplicationSettings;
    static const std::vector<Field<ModelSettings, Record, Stored>> fields;
    // The record is ignored here and in store(), since these engine functions work on the one open
    // model.
    static Stored stored(engine::Ref<Record>) { return engine::applicationSettings(); }
    static Outcome store(engine::Ref<Record>, const Stored& settings) { return engine::ApplicationOk(settings); }
    static constexpr Touches touches = Touches::Categories;
};

namespace {

using Kind = EditedKind<LwModel>;
using S = ModelSettings;
using Stored = Kind::Stored;
using Maker = FieldMaker<S, engine::Application, Stored>;

// What the engine asks and tells of the one model that is open.
template <auto get, auto set>
Maker::Row ofModel(std::string_view name, auto S::*place) {
    // The engine's functions take no record, while own() passes one, so these lambdas drop it.
    return Maker::own(
        name, place, [](auto) { return get(); }, [](auto, const auto& value) { set(value); });
}

}  // namespace

const std::vector<Maker::Row> Kind::fields{
    Maker::field("Name", &S::name, &Stored::name),
    Maker::description(&S::description),
    Maker::field("ServerModelPath", &S::serverPath, &Stored::serverPath),
    Maker::field("ServerConnect", &S::serverConnection, &Stored::serverConnection),
    Maker::field("SynchOnConnect", &S::synchronizeOnConnect, &Stored::synchronizeOnConnect),
    Maker::field("", &S::autoUpdate, &Stored::autoUpdate),
    ofModel<engine::ApplicationOrderDefault, engine::ApplicationSetOrderDefault>("DefaultCategoryOrderBy",
                                                                                 &S::orderDefault),
    ofModel<engine::ApplicationUseAuthenticator, engine::ApplicationSetUseAuthenticator>("UseAutoAccess",
                                                                                         &S::useDirectory),
    ofModel<engine::ApplicationGetIncludeUsers, engine::ApplicationSetIncludeUsers>("UseUserClasses",
                                                                                    &S::includeUserClasses),
    ofModel<engine::ApplicationUseUCB, engine::ApplicationSetUCB>("", &S::useUserClassBrowser),
    ofModel<engine::ApplicationGetRegisterName, engine::ApplicationSetRegisterName>("WardholdConfiguration",
                                                                                    &S::directoryNamespace),
};

template class Edit<LwModel>;

LwObject LwModel::find(std::uint32_t id) const {
    Record::of(*this);
    return Record::handle(engine::UniqueObject(id));
}

LwUserClass LwModel::rootUserClass() const {
    Record::of(*this);
    return handleOf<LwUserClass>(engine::ApplicationWDRootUser());
}
bool LwModel::hasPartitionedCube() const {
    Record::of(*this);
    return engine::ApplicationHasVirtualCube();
}
Outcome LwModel::canHavePartitionedCube() const {
    Record::of(*this);
    return engine::ApplicationCanHaveVirtualCube();
}

std::string LwModel::path() const {
    Record::of(*this);
    return engine::session().modelFile;
}
ModelFile LwModel::file() const {
    const std::string path = this->path();
    // A model whose file has since been moved or deleted gets the same empty answer as one that
    // was never saved.
    if (path.empty() || !engine::ModelFileExists(path)) return {};
    const engine::DocumentStatus status = engine::GetDocumentStatus(path);
    const std::string extension = platform::splitPath(path).extension;
    // The extension comes with its dot, so ".lmi" gives "lmi". An empty one is kept as it is,
    // because substr(1) would throw on it.
    return {.path = path,
            .modified = status.date,
            .size = status.size,
            .format = extension.empty() ? extension : extension.substr(1)};
}
bool LwModel::isChanged() const {
    Record::of(*this);
    return engine::session().modified;
}

void LwModel::save(const std::string& path) const {
    Record::of(*this);
    requireFree();
    const std::string target = path.empty() ? this->path() : path;
    // Reached when the model has no file yet and the caller gave no path either.
    if (target.empty()) raise(MessageId::SaveFailed);
    // The session takes the new path and counts as unchanged only after this check, so a failed
    // save leaves both as they were.
    check(engine::PromptForSavedQMDIL(target));
    engine::session().modelFile = engine::MakeFullyQualifiedName(target);
    engine::session().modified = false;
}

void LwModel::checkpoint() const {
    Record::of(*this);
    requireFree();
    check(engine::Checkpoint());
}

void LwModel::backOut() const {
    Record::of(*this);
    requireFree();
    // Counted before and after the engine's work, so that places noted under an earlier count,
    // such as those in ListState, are not taken for current ones.
    ++access().changes;
    ++access().backOuts;
    // The outcome is held back until the count and the session's flag are in order, so these are
    // also right when check() refuses it.
    const Outcome error = engine::DoBackout();
    ++access().changes;
    engine::session().backOut = false;
    check(error);
    // Comes after the check, so only a back-out that succeeded is announced and has the windows
    // restored.
    tellEverything();
    // Lives to the end of the function and so spans the call to the host.
    const HostCall call;
    access().host->restoreWindows();
}

}  // namespace modelaccess
