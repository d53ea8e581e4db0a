// User classes: a tree of groups of people, each with a view of the model no wider than its parent's.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

struct Subset;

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

struct UserReference {
    Ref<UserClass> user;
    Links<UserReference> links;
    ROOT_RECORD(UserReference, user, links)
};

}  // namespace engine
