/*
 * Reads the tree of user classes from the security directory, and brings classes, sign-ons and
 * cube settings from there into the model. Browsing uses the one session that the engine holds,
 * which directory() fetches anew at each call, so DirectoryClasses works only while that session
 * lasts. Its constructor turns security on, and logOn() does so for a given user. Failed lookups
 * in the tree are thrown through found(), while changes to the model run inside operate().
 */
#include "builder/modelaccess/directoryclasses.h"

#include "builder/engine/model/application.h"
#include "builder/engine/model/directory.h"
#include "builder/engine/model/directorysession.h"
#include "builder/modelaccess/operation.h"

namespace modelaccess {
namespace {

const platform::SecurityDirectory& directory() {
    const platform::SecurityDirectory* const session = engine::GetAppSecurityKnob();
    // The session belongs to the engine and may be absent, so callers get a reference for
    // immediate use or an exception, never null.
    if (!session) raise(MessageId::CannotLoadDirectoryLibraries);
    return *session;
}

template <class T>
T found(platform::DirectoryResult<T> result) {
    if (!result) raise(engine::directoryError(result.error()));
    return std::move(*result);
}

DirectoryClass described(const platform::DirectoryClass& from) {
    // The number of children costs a lookup of its own for each class described: children() of a
    // class with 20 children asks the directory 21 times.
    return {from.id, from.name, found(directory().childClasses(from.id)).size()};
}

}  // namespace

void logOn(const LwModel& model, const LogOn& user) {
    Record::of(model);
    requireFree();
    engine::ResetSecurity();
    engine::authenticator() = {user.login, std::string(user.password.view()), user.userClass};
    const Outcome error = engine::ApplicationTurnOnSecurity(engine::session().interactive);
    // The reset has to come before check(), which throws on an error and would otherwise leave the
    // refused user's state behind.
    if (error != MessageId::None) engine::ResetSecurity();
    check(error);
}

DirectoryClasses::DirectoryClasses(const LwModel& model) {
    Record::of(model);
    requireFree();
    check(engine::ApplicationTurnOnSecurity(true, true));
    // Called only for its exception: without a session the constructor fails here, not some later
    // call.
    directory();
}

std::string DirectoryClasses::nameSpace() const {
    return directory().user()->nameSpace;
}
DirectoryClass DirectoryClasses::root() const {
    return described(found(directory().rootClass()));
}
DirectoryClass DirectoryClasses::find(std::uint32_t id) const {
    return described(found(directory().userClass(id)));
}
std::vector<DirectoryClass> DirectoryClasses::children(std::uint32_t id) const {
    std::vector<DirectoryClass> children;
    for (const platform::DirectoryClass& child : found(directory().childClasses(id)))
        children.push_back(described(child));
    return children;
}
std::uint32_t DirectoryClasses::stamp() const {
    return found(directory().generation());
}

bool isSignOnInDirectory(std::string_view name) {
    std::uint32_t database = 0;
    // The engine also hands back the database's number, which isn't needed here.
    return engine::FindWDDatabaseByName(std::string(name), database);
}

void chooseUserClasses(const LwModel& model, const UserClassChoice& choice) {
    Record::of(model);
    operate([&]() -> Outcome {
        engine::Ref<engine::UserClass> user;
        for (const UserClassChoice::Added& each : choice.added) {
            const auto parent =
                each.parent ? engine::UserFindByUserClass(each.parent) : engine::Ref<engine::UserClass>();
            // Parents are looked up among the model's classes, so each must be there already or
            // come earlier in the list. With {{5}, {8, 5}} class 5 becomes the root and 8 finds
            // it; the other way round, 8 ends with ObjectNotFound unless the model had 5 before.
            if (each.parent && !parent) return MessageId::ObjectNotFound;
            TRY(engine::AddUserClassToModel(each.id, parent, user));
            if (!parent) engine::ApplicationSetWDRootUser(user);
        }
        for (const std::uint32_t id : choice.removed) TRY(engine::DeleteUserClassFromModel(id));
        // Asked after all additions and removals, since both settings below depend on whether the
        // model still has a class at all. Removing the last one turns them off and passes false to
        // the postprocessing, although something changed.
        const bool any = bool(engine::UserNextUser({}));
        engine::ApplicationSetIncludeUsers(any);
        engine::ApplicationSetUCB(any);
        const bool changed = !choice.added.empty() || !choice.removed.empty();
        return engine::PostprocessingForLoadingUserClasses(changed && any);
    });
}

void updateFromDirectory(const LwModel& model) {
    Record::of(model);
    operate([] { return engine::UpdateAthenticatorInfo(true); });
}

std::vector<DirectoryCube> directoryCubes(const LwModel& model) {
    Record::of(model);
    std::vector<DirectoryCube> cubes;
    std::uint32_t id = 0;
    // True starts the list and false goes on from there, with `id` set by each call. The name only
    // tells whether there was another cube.
    for (auto name = engine::LoadWDCubesComboIL(true, id); name; name = engine::LoadWDCubesComboIL(false, id)) {
        engine::DirectoryCubeInfo info;
        // A cube without details is left out, and the walk goes on.
        if (!engine::GetWDAutoCubeInfo(id, info)) continue;
        cubes.push_back({.id = id,
                         .name = info.name,
                         .container = info.container,
                         .description = info.description,
                         .userClass = info.userClass,
                         .password = info.password});
    }
    return cubes;
}

}  // namespace modelaccess
