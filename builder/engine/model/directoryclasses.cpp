// Takes the directory's tree of user classes over into the model.
#include <unordered_map>
#include <unordered_set>

#include "builder/engine/dimension/view.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/directorysession.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/progress.h"
#include "builder/language/preferences.h"
#include "platform/result.h"

namespace engine {
namespace {

using platform::DirectoryClass;
using platform::SecurityDirectory;

// The upper half of a generation changes with the tree, the lower one with names and descriptions.
bool sameTree(std::uint32_t a, std::uint32_t b) {
    return a >> 16 == b >> 16;
}

void takeTexts(Ref<UserClass> user, const DirectoryClass& from) {
    UserSetUserName(user, from.name);
    UserSetUserDescription(user, from.description);
}

Ref<UserClass> makeUser(const DirectoryClass& from) {
    const Ref<UserClass> user = UserCreate();
    if (!user) return {};
    UserSetUserClass(user, from.id);
    takeTexts(user, from);
    UserListLink(user);
    return user;
}

Outcome makeRoot(const DirectoryClass& top) {
    Ref<UserClass> user = UserFindByUserClass(top.id);
    if (!user) user = UserFindByUserName(top.name);
    if (!user) user = makeUser(top);
    if (!user) return session().error;
    UserSetUserClass(user, top.id);
    moveTo(modelUserClasses, session().application, user, 0);
    ApplicationSetWDRootUser(user);
    return MessageId::None;
}

// ---- Loading the tree

class TreeLoad {
  public:
    explicit TreeLoad(const SecurityDirectory& directory) : directory_(directory), browsed_(ApplicationUseUCB()) {}

    Outcome run(const DirectoryClass& top) {
        const Ref<UserClass> root = UserFindByUserClass(top.id);
        if (!root) return MessageId::DirectoryError;
        for (Ref<UserClass> user : modelUserClasses.of(session().application))
            if (user->parent) UserRemoveSubUser(user->parent, user);
        takeTexts(root, top);
        known_.insert(top.id);
        std::vector<std::pair<std::uint32_t, Ref<UserClass>>> open{{top.id, root}};
        for (std::size_t i = 0; i < open.size(); ++i) {
            const auto [id, parent] = open[i];
            const auto children = directory_.childClasses(id);
            if (!children) return directoryError(children);
            for (const DirectoryClass& child : *children) {
                known_.insert(child.id);
                Ref<UserClass> user;
                TRY(find(child, user));
                if (user) {
                    takeTexts(user, child);
                    UserAddSubUser(parent, user);
                }
                // What lies below a class that the model leaves out belongs to the next one above.
                open.emplace_back(child.id, user ? user : parent);
            }
        }
        return removeUnknown();
    }

  private:
    Outcome find(const DirectoryClass& from, Ref<UserClass>& user) const {
        user = UserFindByUserClass(from.id);
        if (user) return MessageId::None;
        user = UserFindByUserName(from.name);
        if (browsed_) {
            // The user chose classes of the directory; one that only has the name isn't among them.
            const Ref<UserClass> other = std::exchange(user, {});
            return other && !known_.contains(other->directoryClass) ? UserDelete(other) : MessageId::None;
        }
        if (user && !known_.contains(user->directoryClass))
            UserSetUserClass(user, from.id);
        else
            user = makeUser(from);
        return user ? MessageId::None : session().error;
    }

    Outcome removeUnknown() const {
        std::vector<Ref<UserClass>> gone;
        for (Ref<UserClass> user : modelUserClasses.of(session().application))
            if (!known_.contains(user->directoryClass)) gone.push_back(user);
        for (const Ref<UserClass> user : gone) {
            const Message message(MessageId::UserClassNotInDirectory, user->name.str());
            BatchLogFile_LogMessage(message.text, message.level, user);
            TRY(UserDelete(user));
        }
        return MessageId::None;
    }

    const SecurityDirectory& directory_;
    bool browsed_;
    std::unordered_set<std::uint32_t> known_;  // classes of the directory
};

// Views that were read for a class belong to it from now on; what no class uses any more goes.
Outcome bindViews() {
    std::unordered_map<Number, Ref<UserClass>> users;
    for (Ref<UserClass> user : modelUserClasses.of(session().application))
        for (Ref<SubsetDimension> entry : subsetDimensions.of(user->scope)) users.emplace(entry->view.number, user);
    for (Ref<Dimension> dimension : modelDimensions.of(session().application))
        for (Ref<View> view : viewsOf.of(dimension)) {
            if (view->kind != ViewKind::Custom || !(view->userView || view->user)) continue;
            const auto user = users.find(view.number);
            if (user == users.end())
                ViewRemove(view);
            else if (!view->user)
                TRY(ViewSetUser(view, user->second));
        }
    return MessageId::None;
}

Outcome reload(const SecurityDirectory& directory, const DirectoryClass& top, std::uint32_t generation) {
    return allOrNothing([&]() -> Outcome {
        TRY(TreeLoad(directory).run(top));
        TRY(recomputeEffectiveViews());
        TRY(bindViews());
        ApplicationSetWdGeneration(generation);
        ApplicationSetModified(true);
        return MessageId::None;
    });
}

void refreshTexts(const SecurityDirectory& directory) {
    for (Ref<UserClass> user : modelUserClasses.of(session().application))
        if (const auto from = directory.userClass(user->directoryClass)) takeTexts(user, *from);
    ApplicationSetModified(true);
}

// Nothing when the user wants to keep the model's classes: it then works without the directory.
Outcome followDirectory() {
    const SecurityDirectory& directory = *GetAppSecurityKnob();
    const auto top = directory.rootClass();
    if (!top) return directoryError(top);
    const auto generation = directory.generation();
    if (!generation) return directoryError(generation);

    const Ref<UserClass> root = ApplicationWDRootUser();
    const bool otherRoot = root && root->directoryClass != top->id;
    if (!root || otherRoot) {
        // Throws away what the model's own classes may see, so nobody's silence is a yes.
        if (UserNextUser({}) && !userAgrees(MessageId::RebuildUserClasses, {}, Answer::No)) {
            ApplicationTurnOffSecurity();
            return MessageId::None;
        }
        return allOrNothing([&] {
            if (otherRoot) TRY(DeleteAllUserClasses());
            TRY(makeRoot(*top));
            return reload(directory, *top, *generation);
        });
    }
    const std::uint32_t own = ApplicationWdGeneration();
    if (own == *generation) return MessageId::None;
    if (sameTree(own, *generation)) {
        refreshTexts(directory);
        ApplicationSetWdGeneration(*generation);
        return MessageId::None;
    }
    const bool browsed = ApplicationUseUCB();
    if (!userAgrees(browsed ? MessageId::UpdateBrowsedUserClasses : MessageId::UpdateUserClasses)) {
        ApplicationTurnOffSecurity();
        return browsed ? fail(MessageId::Cancelled) : MessageId::None;
    }
    return reload(directory, *top, *generation);
}

// ---- When a model was opened

std::string textOf(Outcome error) {
    return error.text();
}

// A failure is shown, and the session goes on without the directory.
Outcome openUserClasses() {
    const Outcome error = UILoadUserClasses(true);
    if (error == MessageId::None) return error;
    if (!session().interactive && language::GetPrefStructPtr()->haltOnSecurityError != 0)
        return Outcome(MessageId::CannotLoadUserClasses, textOf(error));
    if (error != MessageId::LoginCancelled) Message_PutMessage(error);
    session().skipAuthentication = true;
    return MessageId::None;
}

Outcome afterLoad() {
    if (!session().skipAuthentication && ApplicationGetIncludeUsers() && UserNextUser({})) TRY(openUserClasses());
    if (session().skipAuthentication || !ApplicationUseAuthenticator()) return MessageId::None;
    for (const auto step : {UpdateCubeFromWD, UpdateDbFromWD, LoadWDAutoAccessInformation})
        if (const Outcome error = step(); error != MessageId::None)
            return error == MessageId::LoginCancelled ? error : Outcome(MessageId::CannotLoadAutoAccess, textOf(error));
    return MessageId::None;
}

const FamilyRow directory{{
    .order = 1,  // the other families have their objects by then
    .afterLoad = afterLoad,
    .modelClosed =
        [] {
            FreeWDAutoAccessInformation();
            ResetSecurity();
        },
    .stop = TerminateSecurity,
}};

}  // namespace

Outcome UILoadUserClasses(bool interactive) {
    TRY(ApplicationTurnOnSecurity(interactive, true));
    return GetAppSecurityKnob() ? followDirectory() : MessageId::None;
}

Outcome UpdateAthenticatorInfo(bool interactive) {
    if (ApplicationGetIncludeUsers()) TRY(UILoadUserClasses(interactive));
    if (ApplicationUseAuthenticator()) {
        for (const auto step : {UpdateCubeFromWD, UpdateDbFromWD, LoadWDAutoAccessInformation}) TRY(step());
    } else {
        FreeWDAutoAccessInformation();
    }
    if (const Ref<UserClass> first = UserNextUser({})) ObjectNoteUpdate(first, UpdateAction::UserClassList);
    return MessageId::None;
}

Outcome PreprocessingForLoadingUserClasses(bool interactive) {
    if (!GetAppSecurityKnob()) {
        ResetSecurity();
        if (const Outcome error = ApplicationTurnOnSecurity(interactive); error != MessageId::None) {
            Message_PutMessage(error, {}, Answer::Yes);
            return error;
        }
    }
    return UpdateAthenticatorInfo(interactive);
}

Outcome PostprocessingForLoadingUserClasses(bool changed) {
    const SecurityDirectory* directory = GetAppSecurityKnob();
    if (!directory) return MessageId::None;
    if (!changed) return allOrNothing(bindViews);
    const auto top = directory->rootClass();
    if (!top) return directoryError(top);
    const auto generation = directory->generation();
    if (!generation) return directoryError(generation);
    return reload(*directory, *top, *generation);
}

Outcome AddUserClassToModel(std::uint32_t id, Ref<UserClass> parent, Ref<UserClass>& user) {
    user = UserFindByUserClass(id);
    const SecurityDirectory* directory = GetAppSecurityKnob();
    if (!user) {
        if (!directory) return fail(MessageId::CannotLoadDirectoryLibraries);
        const auto from = directory->userClass(id);
        if (!from) return directoryError(from);
        user = makeUser(*from);
        if (!user) return session().error;
    }
    if (parent) UserAddSubUser(parent, user);
    return MessageId::None;
}
Outcome DeleteUserClassFromModel(std::uint32_t id) {
    const Ref<UserClass> user = UserFindByUserClass(id);
    return user ? UserDelete(user) : MessageId::None;
}
Outcome DeleteAllUserClasses() {
    return allOrNothing([]() -> Outcome {
        while (const Ref<UserClass> user = modelUserClasses.last(session().application)) TRY(UserDelete(user));
        return MessageId::None;
    });
}

void StartAniminationForUCB(std::uint32_t total) {
    constexpr std::uint32_t UserClasses = 7, GaugeSteps = 10;  // the animation's kind
    EntertainOn();
    AnimateSetValue(1, UserClasses);
    AnimateSetCounter1Label(language::LoadStringT(MessageId::ProcessingRequest));
    AnimateSetCounter2Label(language::LoadStringT(MessageId::PleaseWait));
    GetAnimationDetails().step = static_cast<int>(total / GaugeSteps);
    AnimateSetGauge(0, true);
}
void SetAnimateGasGaugeValueForUCB(std::uint32_t value) {
    AnimateSetGauge(value, true);
}
void EndAniminationForUCB() {
    EntertainOff();
}

}  // namespace engine
