/*
 * Runs the engine for the life of one object and exchanges the model that is open in it.
 * Construction installs the shared access, loads the preferences and then initializes the engine;
 * destruction closes the model while that access is still there. Opening and resuming follow one
 * path: refuse what can be refused, end the old handles, call the engine, tell the others, and
 * only then report an error. The remaining methods mostly pass questions on to the engine, the
 * host or the settings.
 */
#include "builder/modelaccess/application.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <map>

#include "builder/engine/model/directory.h"
#include "builder/engine/model/pendingprocess.h"
#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/session/workcopies.h"
#include "builder/language/installation.h"
#include "builder/language/preferences.h"
#include "builder/modelaccess/callbacks.h"
#include "builder/modelaccess/operation.h"
#include "builder/modelaccess/packageadapter.h"
#include "platform/cipher/cipher.h"
#include "platform/settings/settings.h"

namespace modelaccess {

struct LwApplication::State {
    State(LwHost& host, PackageService* service) : access{.host = &host} {
        setAccess(&access);
        if (service) packages.emplace(*service);
    }
    ~State() {
        // Members are destroyed only after this body, so the packages are dropped by hand while
        // the access is still installed.
        packages.reset();
        setAccess(nullptr);
    }

    // A model that comes or goes ends all handles of the one before. Whoever still has a savepoint needs that one.
    void replace() {
        requireFree();
        if (!access.savepoints.empty()) raise(MessageId::OperationNotAllowed);
        // Counted up only after both checks, so a refusal leaves the present handles valid.
        ++access.changes;
        ++access.model;
    }

    Access access;
    Callbacks callbacks;
    std::optional<PackageAdapter> packages;
};

namespace {

constexpr int AllMessages = 3;  // the highest severity

bool exists(const std::string& path) {
    return engine::ModelFileExists(engine::MakeFullyQualifiedName(path));
}

LwModel current() {
    return handleOf<LwModel>(engine::ApplicationId());
}

}  // namespace

LwApplication::LwApplication(LwHost& host, PackageService* packages) : state_(std::make_unique<State>(host, packages)) {
    language::GetMainPreferences().LoadPreferences();
    engine::session().interactive = host.hasUser();
    engine::session().userDetailLevel = AllMessages;
    check(engine::qmdInitialize());
    engine::UpdatePreferences();
}

LwApplication::~LwApplication() {
    // closeModel isn't used here, since its checks can raise, and an exception that leaves a
    // destructor ends the program. state_ is destroyed after this body, so the engine still has
    // its access.
    engine::CloseModelIL();
    engine::ShutDownApp();
}

LwModel LwApplication::newModel() {
    state_->replace();
    check(engine::CreateQMDIL({}));
    tellEverything();
    return current();
}

LwModel LwApplication::openModel(const std::string& path, const LogOn& logOn, bool keepsText) {
    if (!exists(path)) raise(MessageId::ModelNotOpened);
    state_->replace();
    engine::ModelLogin login{logOn.login, std::string(logOn.password.view()), logOn.userClass};
    const Outcome error =
        engine::ModelFileOpenIL(path, login, keepsText ? engine::TextUse::Kept : engine::TextUse::Read);
    // Wiped ahead of check, so that a failed opening can't skip it.
    platform::wipe(login.password);
    // The old handles have ended even if opening failed, so this comes before check can leave the
    // method.
    tellEverything();
    check(error);
    return current();
}

LwModel LwApplication::model() const {
    return current();
}

void LwApplication::closeModel() {
    state_->replace();
    engine::CloseModelIL();
    tellEverything();
}

// ---- Suspended models

std::vector<SuspendedModel> LwApplication::suspendedModels() const {
    // The latest first. Reading may write: it takes back what a killed program hadn't finished.
    std::multimap<std::filesystem::file_time_type, std::string, std::greater<>> copies;
    // A copy that vanishes meanwhile causes no exception here; it gets the earliest possible time
    // and so sorts last.
    std::error_code none;
    for (std::string copy = engine::FindFirstSuspendedModel(); !copy.empty(); copy = engine::FindNextSuspendedModel())
        copies.emplace(std::filesystem::last_write_time(copy, none), copy);
    std::vector<SuspendedModel> found;
    for (const auto& [time, copy] : copies) found.push_back({.workCopy = copy});
    for (SuspendedModel& model : found) {
        model.path = engine::GetModelPathFromQYFile(model.workCopy);
        model.size = engine::GetDocumentStatus(model.workCopy).size;
        // An empty path may also mean a model that was never saved, so it counts as damaged only
        // if its store can't be opened either.
        model.damaged = model.path.empty() && !recordstore::Store::open(model.workCopy, platform::OpenMode::Read);
    }
    return found;
}

LwModel LwApplication::openSuspended(const SuspendedModel& suspended, bool keepsFile) {
    if (!exists(suspended.workCopy)) raise(MessageId::ModelNotOpened);
    if (keepsFile && exists(suspended.path) && !engine::FileLock::existing(suspended.path))
        check(engine::cannotOpen(suspended.path));
    state_->replace();
    const Outcome error = engine::CheckResume(suspended.workCopy);
    // Cleared only after a resume without error and with no pending process; otherwise the flag
    // keeps its value.
    if (error == MessageId::None && !engine::ActCheckPendingProcess()) engine::session().restart = false;
    tellEverything();
    check(error);
    return current();
}

void LwApplication::removeSuspended(const SuspendedModel& suspended) {
    if (engine::DeleteSuspendedModelFile(suspended.workCopy)) return;
    raise(MessageId::CannotDeleteFile);
}

// ---- Around the models

std::vector<std::string> LwApplication::namespaces() const {
    std::vector<std::string> names;
    // True begins the list and false goes on with it, until the engine returns nothing.
    for (auto name = engine::LoadWDNameSpaceIL(true); name; name = engine::LoadWDNameSpaceIL(false))
        names.push_back(*name);
    return names;
}
std::string LwApplication::defaultNamespace() const {
    return engine::GetAuthDefaultNameSpace();
}

std::uint32_t LwApplication::logOnClass() const {
    // Only the out parameter is used, so this 0 remains the answer if the engine sets nothing.
    std::uint32_t directoryClass = 0;
    engine::GetLogOnUserClass(directoryClass);
    return directoryClass;
}

bool LwApplication::editConnection(DatabaseConnection& connection) {
    return state_->access.host->editConnection(connection);
}

Answer LwApplication::show(const Message& message) {
    // Shown first, because the answer belongs in the log. With a lone OK button there was no
    // choice, so None is logged.
    const Answer answer = state_->access.host->show(message);
    const bool question = message.buttons != Buttons::Ok;
    engine::BatchLogFile_LogMessage(message.text, message.severity, {}, question ? answer : Answer::None);
    return answer;
}

void LwApplication::updatePreferences() {
    language::GetMainPreferences().LoadPreferences();
    engine::UpdatePreferences();
}
platform::Separators LwApplication::separators() const {
    // Read afresh on each call, so a changed ini file counts at once. Without the key, or with a
    // value other than 0, the separators of the region apply.
    const platform::IniFile settings(language::GetLoomwrightIniFileName());
    const bool ofRegion = settings.number("Loomwright Locale Mode", "LocaleMode", 1) != 0;
    return ofRegion ? platform::regionSeparators() : platform::suiteSeparators();
}
std::string LwApplication::version() const {
    return engine::GetServicesVersionText();
}
int LwApplication::buildNumber() const {
    return engine::GetServicesBuildNumber();
}

}  // namespace modelaccess
