// The tree of user classes.
#include "builder/engine/model/userclass.h"

#include "builder/engine/dimension/view.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/message.h"
#include "platform/result.h"
#include "platform/text/text.h"

namespace engine {
namespace {

// The limit holds for the stored text: UserSetUserDescription cuts before it compares, so setting
// the same overlong text again counts as no change.
constexpr std::size_t LongestClassDescription = 4'000;
// UserEditUserName hands these numbers to ProgramError as they are, while renameUserClass turns
// them into messages for people.
enum NameFault { NoFault = 0, NameTaken = 311, NameMissing = 312 };  // internal errors

// The views that a class has for itself go with it.
void dropOwnViews(Ref<UserClass> user) {
    for (Ref<SubsetDimension> entry : subsetDimensions.of(user->scope))
        if (ViewUser(entry->view) == user) ViewRemove(entry->view);
}

// The collapse is done even for a cube that holds no reference to the class. The removal and what
// follows it need a reference, so without one this ends as a success.
Outcome leaveCube(Ref<CubeDefinition> cube, Ref<UserClass> user) {
    CubyCollapseUser(cube, user);
    if (!CubyFindUserRefByUser(cube, user)) return MessageId::None;
    TRY(CubyRemoveUser(cube, user));
    CubyKeepClosed(cube, user);
    return MessageId::None;
}

// Cubes and cube groups can both name user classes, so both lists are walked. A null start gives
// the first, a null result ends the loop, and the first failure ends everything.
Outcome leaveCubes(Ref<UserClass> user) {
    for (Ref<Cube> cube; (cube = CubeNextCube(cube));) TRY(leaveCube(cube, user));
    for (Ref<CubeGroup> group; (group = BorgNextBorg(group));) TRY(leaveCube(group, user));
    return MessageId::None;
}

// Judges the cleaned name, the form in which UserSetUserName stores it. A class that already holds
// the name is no conflict with itself, so giving a class its present name again passes.
NameFault faultOf(Ref<UserClass> user, std::string_view text) {
    const std::string name = cleanName(text);
    if (name.empty()) return NameMissing;
    const Ref<UserClass> other = UserFindByUserName(name);
    return other && other != user ? NameTaken : NoFault;
}

// The list is changed while the parent field still tells whose list it is. For a class without a
// parent only the field is written, so callers needn't ask first.
void unlinkFromParent(Ref<UserClass> user) {
    if (user->parent) subClassesOf.remove(user->parent, user);
    edit(user).parent = nullptr;
}

// The check ignores its first object, because a name is looked for among all indexed classes and
// not just among those under one parent.
const FamilyRow userClasses{{
    .types = {ObjectType::UserClass},
    .setName = [](Ref<Object> object, std::string_view name) { UserSetUserName(as<UserClass>(object), name); },
    .checkName = [](Ref<Object>, Ref<Object> object,
                    std::string_view name) { return UserEditUserName(as<UserClass>(object), name); },
}};

}  // namespace

// ---- Finding

Ref<UserClass> UserNextUser(Ref<UserClass> previous) {
    return nextIn(modelUserClasses, root(), previous);
}
Ref<UserClass> UserNextSubUser(Ref<UserClass> parent, Ref<UserClass> previous) {
    return nextIn(subClassesOf, parent, previous);
}
// Counts from 0. With index 2 the first two children lower it to 1 and then 0, and the third is
// returned. A null parent, a negative index or one past the end gives null.
Ref<UserClass> UserGetUserByIndex(Ref<UserClass> parent, int index) {
    if (parent && index >= 0)
        for (Ref<UserClass> user : subClassesOf.of(parent))
            if (index-- == 0) return user;
    return {};
}
Ref<UserClass> UserParent(Ref<UserClass> user) {
    return fieldOf(user, &UserClass::parent);
}
// The leading 0 must match the key that userClassesByDirectory builds for its entries, or nothing
// would be found.
Ref<UserClass> UserFindByUserClass(std::uint32_t directoryClass) {
    return userClassesByDirectory.find({0, directoryClass});
}
Ref<UserClass> UserFindByUserName(std::string_view name) {
    return userClassesByName.find(Key(findTag(cleanName(name))));
}
// Climbs from the class to the top of its tree and stops early at the ancestor. A null class or a
// null ancestor gives false. It relies on the tree having no rings, which UserAddSubUser keeps
// out.
bool userIsBelow(Ref<UserClass> user, Ref<UserClass> ancestor) {
    while (user && user != ancestor) user = user->parent;
    return bool(user);
}

// ---- Settings

std::string UserGetUserName(Ref<UserClass> user) {
    return textOf(user, &UserClass::name);
}
// Checks neither for an empty name nor for a taken one; callers do that before with
// UserEditUserName or renameUserClass.
void UserSetUserName(Ref<UserClass> user, std::string_view text) {
    const std::string name = cleanName(text);
    if (user->name.view() == name) return;
    // The index takes its key from the name, so the class leaves it under the old name and comes
    // back under the new one.
    userClassesByName.remove(user);
    changeName(user, &UserClass::name, name, {VisualKind::UserClassList, VisualKind::UserClassSheet});
    userClassesByName.add(user);
    if (user->scope)
        for (Ref<SubsetDimension> entry : subsetDimensions.of(user->scope))
            if (entry->view && entry->view->user == user)
                ViewSetUser(entry->view, user);  // it is called like its class
}
Outcome UserEditUserName(Ref<UserClass> user, std::string_view name) {
    const NameFault fault = faultOf(user, name);
    return fault == NoFault ? MessageId::None : ProgramError(fault);
}
// A faulty name leaves the class as it was, since the setter is reached only after the check.
Outcome renameUserClass(Ref<UserClass> user, std::string_view name) {
    if (const NameFault fault = faultOf(user, name); fault != NoFault)
        return fail(fault == NameMissing ? MessageId::UserClassNameMissing : MessageId::UserClassNameTaken);
    UserSetUserName(user, name);
    return MessageId::None;
}
std::string UserGetUserDescription(Ref<UserClass> user) {
    return user ? user->description.str() : std::string();
}
void UserSetUserDescription(Ref<UserClass> user, std::string_view text) {
    const std::string_view description = platform::cutAtCharacter(text, LongestClassDescription);
    if (user->description.view() == description) return;
    setText(edit(user).description, description);
    repaint({VisualKind::UserClassSheet}, Paint::NameChanged);
    noteChanged(user);
}
std::uint32_t UserDirectoryClass(Ref<UserClass> user) {
    return fieldOf(user, &UserClass::directoryClass);
}
void UserSetUserClass(Ref<UserClass> user, std::uint32_t directoryClass) {
    if (user->directoryClass == directoryClass) return;
    // As with the name, the key is read from the field, so the entry must go before the field
    // changes.
    userClassesByDirectory.remove(user);
    change(user, &UserClass::directoryClass, directoryClass);
    userClassesByDirectory.add(user);
}
Ref<Subset> UserScope(Ref<UserClass> user) {
    return fieldOf(user, &UserClass::scope);
}

// ---- Life cycle

Ref<UserClass> UserCreate(ObjectId id) {
    const Ref<UserClass> user = createObject<UserClass>(ObjectType::UserClass, id);
    if (!user) {
        // Besides giving null, a failure marks the session to back out.
        session().backOut = true;
        return {};
    }
    // Each class gets a subset of its own here; its views and measures hang on it until UserDelete
    // deletes it.
    edit(user).scope = makeSubset(user);
    // Counts from creation and not from UserListLink; UserDelete lowers it again, whether the
    // class was listed or not.
    ++edit(root()).userClassCount;
    noteChanged(user);
    return user;
}

void UserListLink(Ref<UserClass> user) {
    modelUserClasses.addLast(root(), user);
    repaint({VisualKind::UserClassList}, Paint::NameChanged);
}

void UserAddSubUser(Ref<UserClass> parent, Ref<UserClass> child) {
    // The second test keeps rings out. If A is above B, putting A below B finds B below A and does
    // nothing; the same holds for putting a class below itself.
    if (child->parent == parent || userIsBelow(parent, child)) return;
    // A class has one set of sibling links, so it must leave its old parent's list before it
    // enters another.
    unlinkFromParent(child);
    subClassesOf.addLast(parent, child);
    // Must be set before the views are recomputed, because they are narrowed by the scope of this
    // parent.
    edit(child).parent = parent;
    edit(child).removed = false;
    ObjectNoteUpdate(child, UpdateAction::UserClassList);
    // An import brings the views itself.
    if (!session().batchSpecifications) recomputeEffectiveViews(child);
}
// The class lives on without a parent, marked as removed until UserAddSubUser places it again.
void UserRemoveSubUser(Ref<UserClass> parent, Ref<UserClass> child) {
    if (child->parent == parent) unlinkFromParent(child);
    edit(child).removed = true;
}

Outcome UserDelete(Ref<UserClass> user) {
    return allOrNothing([user]() -> Outcome {
        repaint({VisualKind::CubeList, VisualKind::UserClassList});
        TRY(leaveCubes(user));
        // Kept because unlinking clears parent fields, and the children still need to know where
        // to go.
        const Ref<UserClass> parent = user->parent;
        for (Ref<UserClass> child : subClassesOf.of(user)) {
            unlinkFromParent(child);
            // Children go to the end of the grandparent's list. Those of a top class become top
            // classes themselves, with a null parent.
            if (parent) subClassesOf.addLast(parent, child);
            edit(child).parent = parent;
        }
        unlinkFromParent(user);
        // The views are found through the scope, so they go before it does.
        dropOwnViews(user);
        deleteSubset(user->scope);
        // A class fresh from UserCreate is in no list until UserListLink, so deleting it must not
        // assume one.
        if (modelUserClasses.contains(user)) modelUserClasses.remove(root(), user);
        // The model must not keep a deleted class as its security root.
        if (root()->securityRoot == user) ApplicationSetWDRootUser({});
        // Both indexes read their keys from the class, so it leaves them while it still exists.
        userClassesByName.remove(user);
        userClassesByDirectory.remove(user);
        --edit(root()).userClassCount;
        ObjectNoteUpdate(user, UpdateAction::Delete);
        deleteObject(user);
        return MessageId::None;
    });
}

void markUsersOfCube(Ref<CubeDefinition> cube) {
    // Marks of an earlier cube must be gone before the climb below, which takes a marked class as
    // a sign that all above it are done.
    for (Ref<UserClass> user : modelUserClasses.of(root()))
        if (user->usedByCube) edit(user).usedByCube = false;
    cube = cubeOfUsers(cube);
    // Climbs from each named class until it meets a mark. With A above B and C, naming B marks B
    // and A; naming C then marks C and stops at A.
    for (Ref<UserReference> reference; (reference = CubyNextUserRef(cube, reference));)
        for (Ref<UserClass> user = reference->user; user && !user->usedByCube; user = user->parent)
            edit(user).usedByCube = true;
}

Ref<Visual> UserPSCreate() {
    return windowOf(VisualKind::UserClassSheet);
}
Ref<Visual> UserLWCreate() {
    return addWindow(VisualKind::UserClassList);
}
void UserLWDelete(Ref<Visual> list) {
    removeWindow(list);
}

}  // namespace engine
