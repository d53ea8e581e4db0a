// The one session with the security directory.
#include "builder/engine/model/directorysession.h"

#include "builder/engine/model/fields.h"
#include "builder/engine/session/message.h"
#include "platform/cipher/cipher.h"
#include "platform/result.h"

namespace engine {
namespace {

using platform::DirectoryFailure;
using platform::DirectoryStatus;
using platform::SecurityDirectory;

struct Security {
    std::optional<SecurityDirectory> directory;  // while somebody is logged on
    bool inherited = false;                      // the host's log-on
    std::uint32_t userClass = 0;
};
Security security;

// Statuses that the platform has no names for: the directory can't be used.
bool worksWithout(DirectoryStatus status) {
    return status == DirectoryStatus::NotPresent || status == DirectoryStatus::NotPermitted;
}
bool worthAnotherTry(DirectoryStatus status) {
    return status == DirectoryStatus::TicketRefused || status == DirectoryStatus::SignOnRefused ||
           status == DirectoryStatus::Cancelled;
}

DirectoryFailure failureOf(const platform::DirectoryResult<platform::SignedOnUser>& result) {
    return result ? DirectoryFailure() : result.error();
}

DirectoryFailure logOn(SecurityDirectory& directory, bool interactive, bool askUser) {
    if (const auto usable = directory.check(); !usable) return usable.error();
    const AuthenticatorValues& values = authenticator().login.empty() ? oleAuthenticator() : authenticator();
    if (!interactive || (!askUser && !values.login.empty()))
        return failureOf(directory.signOn(values.login, values.password, values.userClass));
    std::string login = values.login, password, userClass = values.userClass;
    if (callHost(host().logOn, 0, login, password, userClass) == 0) return {DirectoryStatus::Cancelled, {}};
    const DirectoryFailure failure = failureOf(directory.signOn(login, password, userClass));
    platform::wipe(password);
    return failure;
}

void forget(AuthenticatorValues& values) {
    platform::wipe(values.password);
    values = {};
}

// A model whose classes come from another tree isn't mixed with this one.
Outcome checkRoot(const SecurityDirectory& directory) {
    const Ref<UserClass> own = ApplicationWDRootUser();
    if (!own) return MessageId::None;
    const auto top = directory.rootClass();
    if (!top) return directoryError(top);
    if (top->id == own->directoryClass) return MessageId::None;
    return fail(ApplicationUseUCB() ? MessageId::BrowsedWithOtherRootUser : MessageId::OpenedWithOtherRootUser);
}

}  // namespace

Outcome directoryError(const DirectoryFailure& failure) {
    switch (failure.status) {
        case DirectoryStatus::Ok:
            return MessageId::None;
        case DirectoryStatus::NotPresent:
            return fail(MessageId::CannotLoadDirectoryLibraries);
        case DirectoryStatus::Cancelled:
            return fail(MessageId::LoginCancelled);
        default:
            return fail(MessageId::AuthenticationError, failure.text);
    }
}
bool isUnknown(const DirectoryFailure& failure) {
    return failure.status == DirectoryStatus::NoSignOn || failure.status == DirectoryStatus::NotFound;
}
SecurityDirectory openDirectory() {
    return SecurityDirectory(ApplicationGetRegisterName());
}

Outcome ApplicationTurnOnSecurity(bool interactive, bool keepRoot) {
    if (security.directory) return MessageId::None;
    SecurityDirectory directory = openDirectory();
    for (bool askUser = false;;) {
        const DirectoryFailure failure = logOn(directory, interactive, askUser);
        if (failure.status == DirectoryStatus::Ok) break;
        if (!interactive && worksWithout(failure.status)) return MessageId::None;
        if (failure.status == DirectoryStatus::MustChangePassword && !interactive) {
            Message_PutMessage(directoryError(failure));
            return fail(MessageId::PasswordChangeNeeded);
        }
        const bool again = worthAnotherTry(failure.status) && host().logOn &&
                           Message_PutMessage(MessageId::LogOnToDirectory, {}, Answer::No) == Answer::Yes;
        if (!again) return directoryError(failure);
        interactive = askUser = true;
    }
    if (!keepRoot) TRY(checkRoot(directory));
    if (interactive) security.userClass = directory.user()->userClass;
    security.directory = std::move(directory);
    return MessageId::None;
}
void ApplicationTurnOffSecurity() {
    if (!security.inherited) security.directory.reset();
}
void ResetSecurity() {
    ApplicationTurnOffSecurity();
    forget(authenticator());
    if (!security.inherited) security.userClass = 0;
}
void TerminateSecurity() {
    security.inherited = false;
    ResetSecurity();
}

Outcome InheritSecurity(const SecurityDirectory& session) {
    FreeWDAutoAccessInformation();
    TerminateSecurity();
    if (!session.user() || session.user()->name.empty()) return fail(MessageId::DirectoryLogonFailed);
    security = {session, true, session.user()->userClass};
    ApplicationSetRegisterName(session.user()->nameSpace);
    return MessageId::None;
}

const SecurityDirectory* GetAppSecurityKnob() {
    return security.directory ? &*security.directory : nullptr;
}
bool GetLogOnUserClass(std::uint32_t& directoryClass) {
    directoryClass = security.userClass;
    return directoryClass != 0;
}
std::string GetAuthDefaultNameSpace() {
    return openDirectory().defaultNamespace().value_or(std::string());
}
std::string logOnUserName() {
    return security.directory ? security.directory->user()->name : std::string();
}
std::vector<std::string> logOnUserClasses() {
    std::vector<std::string> names;
    if (security.directory)
        if (const auto classes = security.directory->userClasses())
            for (const platform::DirectoryClass& userClass : *classes) names.push_back(userClass.name);
    return names;
}

}  // namespace engine
