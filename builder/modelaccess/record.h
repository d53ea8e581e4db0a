// From handles to the engine's records and back. Only this library includes it.
#pragma once

#include "builder/engine/model/application.h"
#include "builder/modelaccess/object.h"

namespace modelaccess {

struct Record {
    static LwObject handle(engine::Ref<engine::Object> object);  // empty for null
    // Null for an empty handle, and when the object or its model is gone.
    static engine::Ref<engine::Object> find(const LwObject& handle);
    // Throws ObjectNotFound in both cases.
    static engine::Ref<engine::Object> of(const LwObject& handle);
    // What is left of an object that is no more.
    static LwObject formerly(std::uint32_t id);
};

// The record behind a handle as one of type T; throws when it is gone or none.
template <class T>
engine::Ref<T> recordOf(const LwObject& handle) {
    const engine::Ref<T> record = engine::as<T>(Record::of(handle));
    return record ? record : engine::Ref<T>(Record::of({}).number);
}
// The same, but null for an empty handle.
template <class T>
engine::Ref<T> recordOrNone(const LwObject& handle) {
    return handle ? recordOf<T>(handle) : engine::Ref<T>();
}

template <class T>
T handleOf(engine::Ref<engine::Object> object) {
    return T(Record::handle(object));
}

// What its record says that an object is.
ObjectType kindOf(engine::Ref<engine::Object> object);
std::string nameOf(engine::Ref<engine::Object> object);

}  // namespace modelaccess
