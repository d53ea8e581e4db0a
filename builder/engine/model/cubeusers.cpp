// The user classes that may open a cube, and how their tree is shown.
#include "builder/engine/model/cubeedit.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/session/message.h"

namespace engine {
namespace {

// Keeps two lists of references for a cube: the user classes that may open it, and those whose
// tree nodes are shown open. The access list is kept free of overlap: CubyAddUser skips a class
// already covered from above and replaces those below a new one, and CubyRemoveUser takes out a
// whole branch. Changes of access are announced through noteUsers, while opening or closing a node
// announces nothing.
constexpr List expandedOf{&CubeDefinition::expandedUsers, &UserReference::links};
using UserList = List<CubeDefinition, UserReference>;

Ref<UserReference> find(const UserList& list, Ref<CubeDefinition> cube, Ref<UserClass> user) {
    for (Ref<UserReference> reference : list.of(cube))
        if (reference->user == user) return reference;
    return {};
}
void add(const UserList& list, Ref<CubeDefinition> cube, Ref<UserClass> user) {
    const Ref<UserReference> reference = make<UserReference>();
    edit(reference).user = user;
    list.addLast(cube, reference);
}
// Unlinked first and dropped second, since the list still works on the reference's links.
void remove(const UserList& list, Ref<CubeDefinition> cube, Ref<UserReference> reference) {
    list.remove(cube, reference);
    drop(reference);
}

// Tells whether anything went, so that CubyRemoveUser can save a needless note. The loop removes
// the reference it stands on, so it depends on `of` allowing that.
bool removeBelow(Ref<CubeDefinition> cube, Ref<UserClass> user) {
    bool any = false;
    for (Ref<UserReference> reference : usersOf.of(cube))
        if (userIsBelow(reference->user, user)) {
            remove(usersOf, cube, reference);
            any = true;
        }
    return any;
}
void noteUsers(Ref<CubeDefinition> cube) {
    repaint({VisualKind::CubeGroupSheet, VisualKind::CubeSheet, VisualKind::CubeList});
    ObjectNoteUpdate(cube, UpdateAction::CubeUserList);
}

}  // namespace

Ref<UserReference> CubyNextUserRef(Ref<CubeDefinition> cube, Ref<UserReference> previous) {
    return nextIn(usersOf, cube, previous);
}
// A cube in a group follows the group's list until it has a class of its own.
Ref<CubeDefinition> cubeOfUsers(Ref<CubeDefinition> cube) {
    const Ref<Cube> member = as<Cube>(cube);
    return member && member->group && usersOf.empty(cube) ? Ref<CubeDefinition>(member->group) : cube;
}
Ref<UserReference> CubyFindUserRefByUser(Ref<CubeDefinition> cube, Ref<UserClass> user) {
    return find(usersOf, cube, user);
}
// Counts the index down to 0: with 2, two references pass and the third matches. A negative index,
// or one past the end, gives null.
Ref<UserClass> CubyGetUserByIndex(Ref<CubeDefinition> cube, int index) {
    if (cube && index >= 0)
        for (Ref<UserReference> reference : usersOf.of(cube))
            if (index-- == 0) return reference->user;
    return {};
}

void CubyAddUser(Ref<CubeDefinition> cube, Ref<UserClass> user) {
    for (Ref<UserReference> reference : usersOf.of(cube))
        if (userIsBelow(user, reference->user)) return;
    // With X and Y listed and both below Z, adding Z leaves Z alone. Adding X after that returns
    // above, without a note.
    removeBelow(cube, user);
    add(usersOf, cube, user);
    noteUsers(cube);
}
// Adds nothing in its place: no class above it could open the cube before.
Outcome CubyRemoveUser(Ref<CubeDefinition> cube, Ref<UserClass> user) {
    if (removeBelow(cube, user)) noteUsers(cube);
    // Forgets the open state of this class itself; entries for classes below it stay.
    if (const Ref<UserReference> shown = find(expandedOf, cube, user)) remove(expandedOf, cube, shown);
    return MessageId::None;
}

// Does nothing while a class is left or when making the cube is already off.
void CubyKeepClosed(Ref<CubeDefinition> cube, Ref<UserClass> lost) {
    if (!usersOf.empty(cube) || CubyMakeCube(cube) == MakeCube::Off) return;
    CubySetMakeCube(cube, MakeCube::Off);
    Outcome(MessageId::CubeLostItsUserClasses, CubyGetName(cube), UserGetUserName(lost));
    Message_PutMessage(MessageId::CubeLostItsUserClasses, cube);
}

// The check keeps one entry for each class, which CubyCollapseUser counts on, as it removes a
// single one.
void CubyExpandUser(Ref<CubeDefinition> cube, Ref<UserClass> user) {
    if (!CubyIsUserExpanded(cube, user)) add(expandedOf, cube, user);
}
void CubyCollapseUser(Ref<CubeDefinition> cube, Ref<UserClass> user) {
    if (const Ref<UserReference> shown = find(expandedOf, cube, user)) remove(expandedOf, cube, shown);
}
bool CubyIsUserExpanded(Ref<CubeDefinition> cube, Ref<UserClass> user) {
    return bool(find(expandedOf, cube, user));
}

}  // namespace engine
