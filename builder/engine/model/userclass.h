// User classes: a tree of groups of people, each with a view of the model no wider than its parent's.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

struct CubeDefinition;
struct Dimension;
struct Subset;
struct View;
struct Visual;

struct UserClass : Object {
    bool removed = false;     // taken out of its parent
    bool usedByCube = false;  // mark of a cube build
    Ref<Subset> scope;
    Text description;
    std::uint32_t directoryClass = 0;  // the class in the security directory
    Ref<UserClass> parent;
    Ref<UserClass> subClasses;
    Links<UserClass> siblings;
    Links<UserClass> links;  // the model's list
    RECORD(UserClass, Object, removed, usedByCube, scope, description, directoryClass, parent, subClasses, siblings,
           links)
};
inline constexpr List subClassesOf{&UserClass::subClasses, &UserClass::siblings};
inline const Index<UserClass> userClassesByName([](Ref<UserClass> user) { return Key(user->name); });
inline const Index<UserClass> userClassesByDirectory([](Ref<UserClass> user) { return Key(0, user->directoryClass); });

struct UserReference {
    Ref<UserClass> user;
    Links<UserReference> links;
    ROOT_RECORD(UserReference, user, links)
};

// ---- Finding. Null gives the first, the last gives null.

Ref<UserClass> UserNextUser(Ref<UserClass> previous);
Ref<UserClass> UserNextSubUser(Ref<UserClass> parent, Ref<UserClass> previous);
Ref<UserClass> UserGetUserByIndex(Ref<UserClass> parent, int index);
Ref<UserClass> UserParent(Ref<UserClass> user);
Ref<UserClass> UserFindByUserClass(std::uint32_t directoryClass);
Ref<UserClass> UserFindByUserName(std::string_view name);
bool userIsBelow(Ref<UserClass> user, Ref<UserClass> ancestor);  // or the same

// ---- Settings

std::string UserGetUserName(Ref<UserClass> user);
void UserSetUserName(Ref<UserClass> user, std::string_view name);
Outcome UserEditUserName(Ref<UserClass> user, std::string_view name);
// For what people type: tells them what is wrong with a name.
Outcome renameUserClass(Ref<UserClass> user, std::string_view name);
std::string UserGetUserDescription(Ref<UserClass> user);
void UserSetUserDescription(Ref<UserClass> user, std::string_view description);
std::uint32_t UserDirectoryClass(Ref<UserClass> user);
void UserSetUserClass(Ref<UserClass> user, std::uint32_t directoryClass);
Ref<Subset> UserScope(Ref<UserClass> user);

// ---- Life cycle

// The new class is in no list yet. `id` is the one to give, 0 draws one. Null with the session's error.
Ref<UserClass> UserCreate(ObjectId id = 0);
void UserListLink(Ref<UserClass> user);
// A class is never put below itself or one of its own subclasses.
void UserAddSubUser(Ref<UserClass> parent, Ref<UserClass> child);
void UserRemoveSubUser(Ref<UserClass> parent, Ref<UserClass> child);
Outcome UserDelete(Ref<UserClass> user);  // its subclasses go to its parent
// The one whose classes hold for a cube: a member of a group without any of its own goes by those of its group.
Ref<CubeDefinition> cubeOfUsers(Ref<CubeDefinition> cube);
// Marks the classes that a cube names, with all above them.
void markUsersOfCube(Ref<CubeDefinition> cube);

Ref<Visual> UserPSCreate();
Ref<Visual> UserLWCreate();
void UserLWDelete(Ref<Visual> list);

// ---- What a class sees, never more than its parent

// `view`: the one to share with others; none: the dimension's own of this kind. A custom one is made for the class
// alone.
Outcome UserSetEffectiveView(Ref<Dimension> dimension, Ref<View> view, Ref<UserClass> user, ViewKind kind,
                             bool withSubClasses);
Outcome UserRevertToParentUser(Ref<UserClass> user, Ref<Dimension> dimension, bool withSubClasses);
// Takes from a class and all below it what the classes above don't see; null: from all classes.
Outcome recomputeEffectiveViews(Ref<UserClass> top = {});

}  // namespace engine
