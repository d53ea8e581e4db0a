// Handles: small values that name objects of the open model.
//
// A handle holds nothing of its object; its functions read the model each time. An empty handle is none. A handle stays
// good while its object moves, changes its kind, or is undone and comes back. Once the object or its model is gone,
// exists() says so, and using the handle throws LwError 33434.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "builder/modelaccess/codes.h"

namespace modelaccess {

class LwModel;
template <class T>
class ObjectList;
template <class T>
class Edit;

// Which members of a kind are meant. Only categories have more than one list.
enum class Which : std::uint8_t { Own, Children, Parents };

class LwObject {
  public:
    LwObject() = default;

    explicit operator bool() const { return id_ != 0; }
    friend bool operator==(const LwObject& a, const LwObject& b) { return a.id_ == b.id_ && a.model_ == b.model_; }

    std::uint32_t id() const { return id_; }  // no other object of the model ever gets it
    bool exists() const;
    ObjectType kind() const;  // None for an empty handle
    // The same handle with the functions of its class; empty when the object is of another one.
    template <class T>
    T as() const {
        return *this && T::holds(kind()) ? T(*this) : T();
    }

    std::string name() const;  // of a category its label, or else its code
    std::string description() const;
    LwObject parent() const;  // the first of several; empty for the model
    // All members of a kind in the model's order; none where this object has no such list.
    ObjectList<LwObject> members(ObjectType kind, Which which = Which::Own) const;

    // ---- Changes that every kind takes. Each is whole or nothing and throws LwError when it is refused.

    void rename(std::string_view name) const;  // a category gets a label
    void describe(std::string_view text) const;
    void remove() const;  // with all that hangs only on it

    // Within the list that it lies in. `place` counts from 0 in the finished list; past its end: last.
    void moveTo(std::size_t place) const;
    void moveBefore(const LwObject& other) const;
    void moveAfter(const LwObject& other) const;

  private:
    friend struct Record;
    std::uint32_t id_ = 0;
    std::uint32_t record_ = 0;  // where the engine keeps it
    std::uint32_t model_ = 0;   // a number for each model that was opened
};

// The handle of one class of objects, which can be of several kinds.
template <ObjectType... Kinds>
class HandleOf : public LwObject {
  public:
    HandleOf() = default;
    explicit HandleOf(const LwObject& object) : LwObject(object) {}
    static constexpr bool holds(ObjectType kind) { return ((kind == Kinds) || ...); }
};

}  // namespace modelaccess

template <>
struct std::hash<modelaccess::LwObject> {
    std::size_t operator()(const modelaccess::LwObject& object) const noexcept { return object.id(); }
};
