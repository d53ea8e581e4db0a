// Edit copies: the settings of one object as a struct, to be changed and put back.
//
//     Edit<LwMeasure> edit(model.measures().find("Revenue"));
//     edit->label = "Net revenue";
//     edit.verify();   // throws LwError, changes nothing
//     edit.update();
//
// update() puts only the fields that were changed here onto the settings that the object has by then, so that two open
// copies don't undo each other. It is whole or nothing: when it throws, the model is as before, and the copy keeps what
// was typed. An object that `new...` functions begin enters the model at its first update().
#pragma once

#include <optional>
#include <variant>

#include "builder/modelaccess/settings.h"

namespace modelaccess {

// A setting for callers that know it by name only; monostate stands for no object.
using Value = std::variant<std::monostate, bool, std::int64_t, double, std::string, LwObject>;

// Where a new object goes, and answers that hold for the next update().
struct EditState;

template <class T>
class Edit {
  public:
    using Settings = typename T::Settings;

    explicit Edit(const T& object);

    const T& object() const { return object_; }  // empty until a new one has entered the model
    // The object; of a new one what it will lie below, or before.
    LwObject place() const;
    bool isChanged() const;

    Settings& operator*() { return settings_; }
    const Settings& operator*() const { return settings_; }
    Settings* operator->() { return &settings_; }
    const Settings* operator->() const { return &settings_; }

    // What would update() say? What the user answers to questions holds for the next one.
    void verify();
    T update();
    // Forgets what was changed here.
    void reset();
    // Takes over what others changed meanwhile, in all fields that weren't changed here.
    void refresh();

    // By name, as scripts know the settings: "ShortName". An unknown name and a value of another type are refused with
    // message 34876. Passwords can be set but not read.
    Value get(std::string_view name) const;
    void set(std::string_view name, const Value& value);
    static std::vector<std::string_view> names();
    // A value of the setting's type; monostate for objects, none for what can't be read.
    static std::optional<Value> example(std::string_view name);

  private:
    friend struct EditState;
    friend class LwExpression;
    Edit();
    Outcome write(T& made) const;

    T object_;
    Settings original_, settings_;
    std::shared_ptr<EditState> state_;
};

}  // namespace modelaccess
