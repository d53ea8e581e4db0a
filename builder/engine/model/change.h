// How a field of an object changes: compared, written, and noted for the build server and for windows.
#pragma once

#include <initializer_list>

#include "builder/engine/session/changescope.h"

namespace engine {

enum class UpdateAction : std::uint8_t;

// Notes a change of an object in the model's update list, when somebody waits for it.
void ObjectNoteUpdate(Ref<Object> object, UpdateAction action);
void noteChanged(Ref<Object> object);

// False when the field has this value already. `shown`: the windows that show it.
template <class T, class Base, class Value>
bool change(Ref<T> object, Value Base::*field, std::type_identity_t<Value> value,
            std::initializer_list<VisualKind> shown = {}, Paint paint = Paint::NameChanged) {
    if ((*object).*field == value) return false;
    edit(object).*field = value;
    noteChanged(object);
    for (VisualKind kind : shown) ChangeScope::repaint(kind, paint);
    return true;
}

// The same for a name.
template <class T, class Base>
bool changeName(Ref<T> object, Tag Base::*field, std::string_view name, std::initializer_list<VisualKind> shown = {},
                Paint paint = Paint::NameChanged) {
    if (((*object).*field).view() == name || !TagUpdate(edit(object).*field, name)) return false;
    noteChanged(object);
    for (VisualKind kind : shown) ChangeScope::repaint(kind, paint);
    return true;
}

}  // namespace engine
