#include "builder/modelaccess/application.h"

#include "builder/engine/session/engine.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/language/preferences.h"
#include "builder/modelaccess/callbacks.h"
#include "builder/modelaccess/operation.h"
#include "platform/cipher/cipher.h"

namespace modelaccess {

struct LwApplication::State {
    explicit State(LwHost& host) : access{.host = &host} { setAccess(&access); }
    ~State() { setAccess(nullptr); }

    // A model that comes or goes ends all handles of the one before. Whoever still has a savepoint needs that one.
    void replace() {
        requireFree();
        if (!access.savepoints.empty()) raise(MessageId::OperationNotAllowed);
        ++access.changes;
        ++access.model;
    }

    Access access;
    Callbacks callbacks;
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

LwApplication::LwApplication(LwHost& host) : state_(std::make_unique<State>(host)) {
    language::GetMainPreferences().LoadPreferences();
    engine::session().interactive = host.hasUser();
    engine::session().userDetailLevel = AllMessages;
    check(engine::qmdInitialize());
    engine::UpdatePreferences();
}

LwApplication::~LwApplication() {
    engine::CloseModelIL();
    engine::ShutDownApp();
}

LwModel LwApplication::newModel() {
    state_->replace();
    check(engine::CreateQMDIL({}));
    tell({.everything = true});
    return current();
}

LwModel LwApplication::openModel(const std::string& path, const LogOn& logOn) {
    if (!exists(path)) raise(MessageId::ModelNotOpened);
    state_->replace();
    engine::ModelLogin login{logOn.login, std::string(logOn.password.view()), logOn.userClass};
    const MessageId error = engine::ModelFileOpenIL(path, login);
    platform::wipe(login.password);
    tell({.everything = true});
    check(error);
    return current();
}

LwModel LwApplication::model() const {
    return current();
}

void LwApplication::closeModel() {
    state_->replace();
    engine::CloseModelIL();
    tell({.everything = true});
}

}  // namespace modelaccess
