// Reading records that may be missing: a null object has the defaults of its kind.
#pragma once

#include "builder/engine/model/application.h"
#include "builder/engine/session/changescope.h"

namespace engine {

// The current model's own record; null without a model.
inline Ref<Application> root() {
    return session().application;
}

// A text as objects of the model are named: models write names between double quotes.
inline std::string cleanName(std::string_view text) {
    return ReplaceDoublequotes(NormalizeName(text));
}

template <class T, class Base, class Value>
Value fieldOf(Ref<T> record, Value Base::*field, std::type_identity_t<Value> otherwise = {}) {
    return record ? (*record).*field : otherwise;
}
template <class T, class Base>
std::string textOf(Ref<T> record, Tag Base::*field) {
    return record ? ((*record).*field).str() : std::string();
}

// The member after `previous`; null gives the first, the last gives null, and so does a missing owner.
template <class Head, class Member>
Ref<Member> nextIn(const List<Head, Member>& list, Ref<std::type_identity_t<Head>> owner,
                   Ref<std::type_identity_t<Member>> previous) {
    return owner ? list.next(owner, previous) : Ref<Member>();
}

// Puts a member at another place of its list.
template <class Head, class Member>
void moveTo(const List<Head, Member>& list, Ref<std::type_identity_t<Head>> owner,
            Ref<std::type_identity_t<Member>> member, unsigned position) {
    list.remove(owner, member);
    addAt(list, owner, member, position);
}

// Stores settings whole or not at all; after a failure the host is to back out.
inline Outcome storeSettings(const std::function<Outcome()>& operation) {
    const Outcome error = allOrNothing(operation);
    if (error != MessageId::None) session().backOut = true;
    return error;
}

inline void repaint(std::initializer_list<VisualKind> kinds, Paint paint = Paint::StructureChanged) {
    for (const VisualKind kind : kinds) ChangeScope::repaint(kind, paint);
}

}  // namespace engine
