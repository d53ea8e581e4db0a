// What binds objects to columns of sources, or to items of packages.
#include "builder/modelaccess/association.h"

#include "builder/automation/items.h"
#include "builder/automation/lists.h"

namespace loomauto {
namespace {

std::string columnName(const Object& self) {
    const Edit<LwAssociation> edit = sessionOf(self).settings<LwAssociation>(self);
    // An empty reference lets the label stand in: with reference "" and label "Sales" the name is
    // "Sales".
    return edit->reference.empty() ? edit->label : edit->reference;
}

Object context(const Object& self) {
    Session& session = sessionOf(self);
    const LwDrillDown path = session.settings<LwAssociation>(self)->context;
    // Without a context, or with one of a kind that a drill-down can't hold, the script gets an
    // empty object.
    return path && LwDrillDown::holds(path.kind()) ? session.object(path) : Object();
}
void setContext(const Object& self, const LwObject& context) {
    // The kind is checked before the edit is asked for, so a wrong one changes nothing. An empty
    // object passes and is stored as an empty drill-down.
    if (context && !LwDrillDown::holds(context.kind())) throw Trouble(Problem::WrongProperty, "Context");
    sessionOf(self).edit<LwAssociation>(self)->context = LwDrillDown(context);
}

Object add(const Object& owner) {
    const LwObject handle = handleOf<LwObject>(owner);
    return sessionOf(owner).add(classes::association(), newAssociation(handle), owner);
}

}  // namespace

// Listing and removing get the same membersOf, so that what scripts see is also what they can
// remove; change both together.
const Class& classes::associations() {
    static const Class made{"lwAssociations",
                            61,
                            {
                                collection(membersOf<ObjectType::Association>),
                                removes(membersOf<ObjectType::Association>),
                                adds(add),
                            }};
    return made;
}

// A script that writes Name gets no error, but the value is dropped. Writing Label does count, and
// shows in Name as long as the reference is empty.
const Class& classes::association() {
    static const Class made{"lwAssociation",
                            30,
                            {item(), deletes()},
                            {
                                // The column's; a name of its own has no use.
                                property("Name", columnName, [](const Object&, std::string_view) {}),
                                fields<LwAssociation>({"Description", "AssociationType", "AssociationRole", "Label"}),
                                property("Context", context, setContext, {.arguments = {"SetContext"}}),
                            }};
    return made;
}

}  // namespace loomauto
