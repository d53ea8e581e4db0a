// Rows for objects of the model, on top of automation/rows.h: functions may take handles, and plain settings need their
// names only.
//
//     fields<LwLevel>({"BlankSubstitute", "Partition"}),         // written by the next Update
//     reads("CategoryCount", &LwLevel::categoryCount),
//     list("LevelCategories", levelCategories),
#pragma once

#include "automation/rows.h"
#include "builder/automation/classes.h"
#include "builder/automation/session.h"

namespace automation {

// An argument must be in the model already.
template <std::derived_from<modelaccess::LwObject> T>
struct Convert<T> {
    static constexpr Type type = Type::Object;
    static std::optional<T> take(const Object& self, const Value& value) {
        using loomauto::Problem;
        const Object* object = value.as<Object>();
        if (!object || !*object) return {};
        const std::optional<modelaccess::LwObject> handle = loomauto::sessionOf(self).record(*object);
        if (!handle) return {};
        if (!*handle) throw loomauto::Trouble(*object == self ? Problem::NotAllowed : Problem::Gone);
        if constexpr (std::same_as<T, modelaccess::LwObject>)
            return handle;
        else
            return T::holds(handle->kind()) ? std::optional(T(*handle)) : std::nullopt;
    }
    static bool isBlank(const Object& self) { return loomauto::sessionOf(self).isNew(self); }
    static Value give(const Object& self, const T& handle) { return loomauto::sessionOf(self).object(handle); }
};

// An object with a state of its own.
template <class T>
struct Convert<T*> {
    static std::optional<T*> take(const Object& self, const Value&) { return loomauto::sessionOf(self).state<T>(self); }
};

}  // namespace automation

namespace loomauto {

using automation::calls;
using automation::Details;
using automation::indexed;
using automation::Member;
using automation::Members;
using automation::Optional;
using automation::property;
using automation::reads;
using automation::take;
using automation::Type;
using automation::Values;
using automation::writes;
using AutomationValue = automation::Value;

void join(Members& rows, const Members& more);

// ---- Objects in the model

// The handle of an object whose member runs. Throws when it is gone or has never entered the model.
template <class T>
T handleOf(const Object& object) {
    return take<T>(object, object);
}
// What an argument is. Empty: nothing of this kind.
template <class T>
T objectIn(const AutomationValue& value) {
    const Object* object = value.as<Object>();
    const std::optional<LwObject> handle = object && *object ? sessionOf(*object).record(*object) : std::nullopt;
    return handle ? handle->as<T>() : T();
}
template <class T>
T objectIn(const AutomationValue& value, const char* detail) {
    const T found = objectIn<T>(value);
    if (!found) throw Trouble(Problem::UnexpectedObject, detail);
    return found;
}

// ---- Settings by their names

// Makes the row of a setting, given an example of its value.
Member fieldRow(std::string_view name, const std::optional<Value>& example);
AutomationValue fromModel(const Object& self, const Value& value);
// For the setting whose type the example has.
Value toModel(const Object& self, const AutomationValue& value, const Member& row);
// A wrong object isn't a failure of the model.
void set(const Member& row, const std::function<void()>& write);

struct FieldDetails {
    std::string detail{};   // what callers hear of a wrong object; none: the member's name
    std::string setting{};  // the access layer's name where it is another one
};
template <class T>
Members field(const std::string& name, const FieldDetails& details = {}) {
    const std::string setting = details.setting.empty() ? name : details.setting;
    Member row = fieldRow(name, Edit<T>::example(setting));
    row.parameters.front().detail = details.detail;
    row.write = [row, setting](const Object& self, const Values& values) -> AutomationValue {
        const Value value = toModel(self, values.front(), row);
        Edit<T>& edit = sessionOf(self).edit<T>(self);
        set(row, [&] { edit.set(setting, value); });
        return {};
    };
    if (!row.results.empty())
        row.read = [setting](const Object& self, const Values&) {
            return fromModel(self, sessionOf(self).settings<T>(self).get(setting));
        };
    return {row};
}

template <class T>
Members fields(std::initializer_list<const char*> names) {
    Members rows;
    for (const char* name : names) join(rows, field<T>(name));
    return rows;
}

Members readOnly(Members rows);

// Numbers that are too wide for the setting lose their upper bits.
template <class T, std::integral Width>
Members narrow(std::initializer_list<const char*> names) {
    Members rows = fields<T>(names);
    for (Member& row : rows)
        row.write = [write = row.write](const Object& self, const Values& values) {
            return write(self, {std::int64_t{static_cast<Width>(automation::integerIn(values.front()).value_or(0))}});
        };
    return rows;
}

// What doesn't wait for an Update, and takes nothing else along. Of a new object it is written with all else.
template <class T>
void changeNow(const Object& self, const std::function<void(typename T::Settings&)>& change) {
    Session& session = sessionOf(self);
    if (session.isNew(self)) return change(*session.edit<T>(self));
    Edit<T> edit(T(session.handle(self)));
    change(*edit);
    edit.update();
}

// A property that can be written, but doesn't change in the model that way.
template <class Read>
Members fixed(const std::string& name, Read read) {
    Members rows = reads(name, read);
    rows.front().parameters = {{rows.front().results.front()}};
    rows.front().write = [name](const Object&, const Values&) -> AutomationValue {
        throw Trouble(Problem::Fixed, name);
    };
    return rows;
}

// ---- What lies below an object

Members list(const std::string& name, ClassOf type);

Members releases();  // Release, of what has a state of its own
Members basics();    // Application and Type

}  // namespace loomauto
