/*
 * Builds the rows that reading, updating, deleting and moving have in common across classes of
 * model objects, and works out what an association binds to. The rows get the object as callers
 * hold it and ask its session for the handle or the settings behind it, so what lasts between
 * calls lies in the session. A move first turns its Before or After into a neighbour, then changes
 * the order in the model, and then may update the object. Arguments that don't fit leave as
 * Trouble, with the argument's name as the detail.
 */
#include "builder/automation/items.h"

#include "builder/automation/packages.h"

namespace loomauto {
namespace {

using automation::integerIn;

// Where an object comes to lie: beside another one, on this side of it.
struct Place {
    LwObject beside{};  // none: it stays where it is
    bool before = true;
    bool byObject = false;
};

// Places count from 1 in the list that the object lies in. Levels stay where they are when there is no such place.
LwObject siblingAt(const LwObject& object, std::int64_t place, const char* detail) {
    // Tested before the cast below, where place 0 would become -1 and wrap to a huge index.
    if (place <= 0) throw Trouble(Problem::OutOfRange, detail);
    const LwObject owner = object.parent();
    const bool isSource = LwDataSource::holds(object.kind()) && owner.kind() == ObjectType::Model;
    const ObjectType listed = isSource ? ObjectType::Source : object.kind();
    const LwObject found = owner.members(listed)[static_cast<std::size_t>(place - 1)];
    // A level gets the empty handle back, and moves() takes that for staying put.
    if (!found && !LwLevel::holds(object.kind())) throw Trouble(Problem::OutOfRange, detail);
    return found;
}

// Before wins when both are given, and After isn't looked at then. With Before absent and After =
// 3, the object goes behind the third in its list.
Place placeIn(const Object& self, const LwObject& object, const Optional& before, const Optional& after) {
    if (before.isAbsent() && after.isAbsent()) throw Trouble(Problem::WrongArguments, "Before,After");
    const AutomationValue& given = before.isAbsent() ? after : before;
    const char* detail = before.isAbsent() ? "After" : "Before";
    Place place{.before = !before.isAbsent(), .byObject = given.as<Object>() != nullptr};
    if (place.byObject) {
        place.beside = take<LwObject>(self, given, detail);
    } else {
        const auto number = integerIn(given);
        if (!number) throw Trouble(Problem::WrongType, detail);
        place.beside = siblingAt(object, *number, detail);
    }
    return place;
}

}  // namespace

Members item() {
    Members rows = basics();
    // A new object has no handle in the model to ask for a parent, so the session's note of its
    // owner answers instead.
    join(rows, reads("Parent", [](const Object& self) {
             Session& session = sessionOf(self);
             return session.isNew(self) ? session.owner(self) : session.object(session.handle(self).parent());
         }));
    join(rows, updates("Update"));
    return rows;
}

Members updates(const std::string& detail) {
    return calls("Update", [](const Object& self) { sessionOf(self).update(self); }, {.failure = detail});
}

Members deletes() {
    return calls("Delete", [](const Object& self) {
        Session& session = sessionOf(self);
        // A new object has nothing in the model to remove. The handle is needed for the removal,
        // so the session forgets the object last.
        if (!session.isNew(self)) session.handle(self).remove();
        session.forget(self);
    });
}

Members moves(MoveUpdates updates) {
    const auto move = [updates](const Object& self, const Optional& before, const Optional& after) {
        const LwObject object = handleOf<LwObject>(self);
        const Place place = placeIn(self, object, before, after);
        // An object isn't moved beside itself, as when the one at place 2 is sent before place 2.
        // The update below can still follow.
        if (place.beside && !(place.beside == object))
            place.before ? object.moveBefore(place.beside) : object.moveAfter(place.beside);
        if (updates == MoveUpdates::Always || place.byObject) sessionOf(self).update(self);
    };
    return calls("Move", move, {.failure = ""});
}

Association associationWith(const Object& self, const Object& reference, int role, const Optional& context) {
    constexpr int LastRole = 11;
    // An empty object, one without a handle and one with an empty handle all end as Gone. The
    // session isn't asked about an empty object.
    const auto handleIn = [&](const Object& object, const char* detail) {
        const auto handle = object ? sessionOf(self).record(object) : std::nullopt;
        if (!handle || !*handle) throw Trouble(Problem::Gone, detail);
        return *handle;
    };
    Association made{.role = static_cast<AssociationRole>(role)};
    if (const auto item = packageItem(reference)) {
        made.type = AssociationType::PackageItem;
        made.label = item->name;
        made.reference = item->reference;
    } else {
        const LwObject column = handleIn(reference, "ReferenceObject");
        if (!LwColumn::holds(column.kind())) throw Trouble(Problem::UnexpectedObject, "ReferenceObject");
        // An attribute counts as a package item here, too, but only its label is filled in, not
        // the reference.
        if (column.kind() == ObjectType::Attribute) made.type = AssociationType::PackageItem;
        made.label = column.name();
    }
    if (!context.isAbsent()) {
        if (!context.as<Object>()) throw Trouble(Problem::WrongType, "ContextObject");
        const LwObject path = handleIn(*context.as<Object>(), "ContextObject");
        if (!LwDrillDown::holds(path.kind())) throw Trouble(Problem::UnexpectedObject, "ContextObject");
        made.context = LwDrillDown(path);
    }
    // The cast above took the number unchecked, so this test must come before the result leaves. 0
    // to 11 pass.
    if (role < 0 || role > LastRole) throw Trouble(Problem::WrongArguments, "Role");
    return made;
}

}  // namespace loomauto
