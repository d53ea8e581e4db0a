/*
 * Builds the member rows from which class tables are put together, and converts values between
 * scripts and the model. fieldRow derives a row's type from an example value; toModel and set go
 * by that type when a script writes, while fromModel goes by the value itself.
 */
#include "builder/automation/rows.h"

namespace loomauto {

Member fieldRow(std::string_view name, const std::optional<Value>& example) {
    // The table follows the order of Value's alternatives: an example at index 2 gives
    // Type::Integer. Without an example the row takes text and has no result.
    constexpr Type Types[] = {Type::Object, Type::Boolean, Type::Integer, Type::Number, Type::Text, Type::Object};
    const Type type = example ? Types[example->index()] : Type::Text;  // a password
    Member row{.name = std::string(name), .detail = std::string(name), .parameters = {{type}}};
    if (example) row.results = {type};
    return row;
}

AutomationValue fromModel(const Object& self, const Value& value) {
    if (const bool* truth = std::get_if<bool>(&value)) return *truth;
    // Keeps the low 32 bits: 4294967297 arrives as 1.
    if (const std::int64_t* whole = std::get_if<std::int64_t>(&value))
        return std::int64_t{static_cast<std::int32_t>(*whole)};
    if (const double* real = std::get_if<double>(&value)) return *real;
    if (const std::string* text = std::get_if<std::string>(&value)) return *text;
    const LwObject* object = std::get_if<LwObject>(&value);
    return object ? sessionOf(self).object(*object) : Object();
}

// Goes by the row's type, not the value's. What integerIn or numberIn can't read becomes false or
// 0.
Value toModel(const Object& self, const AutomationValue& value, const Member& row) {
    const automation::Parameter& parameter = row.parameters.front();
    switch (parameter.type) {
        case Type::Boolean:
            return automation::integerIn(value).value_or(0) != 0;
        case Type::Integer:
            return std::int64_t{automation::integerIn(value).value_or(0)};
        case Type::Number:
            return automation::numberIn(value).value_or(0);
        case Type::Text:
            return *value.as<std::string>();
        default:
            return take<LwObject>(self, value, parameter.detail);
    }
}

void set(const Member& row, const std::function<void()>& write) {
    try {
        write();
    } catch (const LwError&) {
        if (row.parameters.front().type == Type::Object) throw automation::WrongObject(row.parameters.front().detail);
        throw;
    }
}

// The rows lose their parameter too, so they mustn't reach toModel, which uses the first one
// unchecked.
Members readOnly(Members rows) {
    for (Member& row : rows) {
        row.write = {};
        row.parameters.clear();
    }
    return rows;
}

Members list(const std::string& name, ClassOf type) {
    // type is called when the property is read, so making this row doesn't build the other class's
    // table.
    Member row = reads(name, [name, type](const Object& self) {
                     (void)sessionOf(self).record(self);  // it must be there
                     return Object{self.program, &type(), self.path + "/" + name};
                 }).front();
    row.below = type;
    return {row};
}

Members releases() {
    return calls("Release", [](const Object& self) { sessionOf(self).release(self); });
}

Members basics() {
    Members rows = reads("Application", [](const Object& self) { return sessionOf(self).root(); });
    join(rows, reads("Type", [](const Object& self) { return self.type->number(); }));
    return rows;
}

// more must be another vector than rows, as insert can't take elements from the vector it changes.
void join(Members& rows, const Members& more) {
    rows.insert(rows.end(), more.begin(), more.end());
}

}  // namespace loomauto
