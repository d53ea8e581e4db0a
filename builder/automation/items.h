// Groups of rows that many classes of model objects share.
#pragma once

#include "builder/automation/rows.h"
#include "builder/modelaccess/expression.h"

namespace loomauto {

// A category of a level, and no drill path or special one.
using RegularCategory = HandleOf<ObjectType::Category>;

Members item();                              // Application, Parent, Type, Update
Members updates(const std::string& detail);  // Update, whose failures are told so
Members deletes();

// Move, to before or after another object or the one at a place. What was written into the moved one's settings enters
// the model, too, but at some only when the other is named by itself.
enum class MoveUpdates : bool { Always, BesideObject };
Members moves(MoveUpdates updates = MoveUpdates::Always);

// IsExpressionValid of the text that callers see.
template <class T>
Members checksExpression() {
    return reads("IsExpressionValid", [](const Object& self) {
        try {
            const Edit<T> edit = sessionOf(self).settings<T>(self);
            LwExpression(edit).verify(edit->expression);
            return true;
        } catch (const LwError&) {
            return false;
        }
    });
}

// What an AssociateWith binds its object to.
Association associationWith(const Object& self, const Object& reference, int role, const Optional& context);
// The association enters the model with the next Update.
template <class T>
Members associates() {
    return calls("AssociateWith", [](const Object& self, const Object& reference, int role, const Optional& context) {
        const Association made = associationWith(self, reference, role, context);
        sessionOf(self).edit<T>(self)->associations.push_back(made);
        return Object();
    });
}

}  // namespace loomauto
