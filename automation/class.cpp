/*
 * Finds members by name, checks what callers give against the tables and runs the functions behind
 * them. call, read and write get the member from memberOf, throw a Refusal for what doesn't fit,
 * and only then enter run, which turns other failures into the program's Error. A Class is filled
 * in its constructor and not changed afterwards, so pointers from find stay good as long as it
 * lives.
 */
#include "automation/class.h"

#include <algorithm>

#include "automation/error.h"

namespace automation {
namespace {

std::string nameOf(Type type) {
    switch (type) {
        case Type::Boolean:
            return "boolean";
        case Type::Integer:
            return "integer";
        case Type::Number:
            return "number";
        case Type::Text:
            return "text";
        case Type::Object:
            return "object";
        case Type::Objects:
            return "objects";
        case Type::Any:
            return "any value";
    }
    return {};
}

// An integer and an optional value of any type read as "Level.MoveTo takes (integer, [any
// value])". A property gets here only from write, so it has the parameter that front needs.
std::string signatureOf(const Object& object, const Member& member) {
    std::string text = object.type->name() + "." + member.name;
    if (!member.isMethod()) return text + " takes: " + nameOf(member.parameters.front().type);
    text += " takes (";
    for (const Parameter& parameter : member.parameters) {
        if (text.back() != '(') text += ", ";
        text += parameter.optional ? "[" + nameOf(parameter.type) + "]" : nameOf(parameter.type);
    }
    return text + ")";
}

// The wanted kind matters as well as the name: a property asked for as a method is refused, with a
// text that differs from that for an unknown name.
const Member& memberOf(const Object& object, std::string_view name, bool method) {
    const Member* member = object ? object.type->find(name) : nullptr;
    if (member && member->isMethod() == method) return *member;
    const Fault fault = method ? Fault::UnknownMethod : Fault::UnknownProperty;
    if (!object) throw Refusal(fault, "There is no object that could have “" + std::string(name) + "”");
    const std::string what = object.type->name() + "." + std::string(name);
    if (member) throw Refusal(fault, what + (method ? " is a property, no method" : " is a method, no property"));
    throw Refusal(fault,
                  object.type->name() + " has no " + (method ? "method" : "property") + " “" + std::string(name) + "”");
}

// For an integer and an optional value of any type, one integer passes, no arguments fail for the
// missing integer, and three fail by their count.
void check(const Object& object, const Member& member, const Values& arguments) {
    bool sound = arguments.size() <= member.parameters.size();
    for (std::size_t i = 0; sound && i < member.parameters.size(); ++i) {
        const Parameter& parameter = member.parameters[i];
        const bool absent = i >= arguments.size() || arguments[i].isAbsent();
        // A value that the member looks at itself may be nothing, too.
        const bool open = parameter.type == Type::Any && i < arguments.size();
        // A required parameter of type Any passes when an absent value is given in its place, but
        // not when the list ends before it.
        sound = absent ? parameter.optional || open : fits(parameter.type, arguments[i]);
    }
    if (!sound) throw Refusal(Fault::WrongArguments, signatureOf(object, member));
}

// Error and Refusal pass unchanged, as they already say what callers should hear. WrongObject must
// be caught before std::exception, its base, or its own detail would give way to the member's.
Value run(const Object& object, const Member& member, const Member::Function& function, const Values& arguments) {
    try {
        return function(object, arguments);
    } catch (const Error&) {
        throw;
    } catch (const Refusal&) {
        throw;
    } catch (const WrongObject& wrong) {
        throw object.program->failure(object, wrong.detail.empty() ? member.name : wrong.detail, wrong);
    } catch (const std::exception& reason) {
        throw object.program->failure(object, member.detail, reason);
    }
}

}  // namespace

Class::Class(std::string name, int number, std::initializer_list<Members> groups, std::initializer_list<Members> own)
    : name_(std::move(name)), number_(number) {
    // Later rows win, and a replaced row keeps its place: shared rows A and B with own rows B and
    // C give A, the own B, then C.
    for (const auto& rows : {groups, own})
        for (const Members& group : rows)
            for (const Member& member : group) {
                const auto same = std::ranges::find(members_, member.name, &Member::name);
                if (same == members_.end())
                    members_.push_back(member);
                else
                    *same = member;
            }
}

const Member* Class::find(std::string_view name) const {
    const auto found = std::ranges::find(members_, name, &Member::name);
    return found == members_.end() ? nullptr : &*found;
}

Value call(const Object& object, std::string_view method, const Values& arguments) {
    const Member& member = memberOf(object, method, true);
    check(object, member, arguments);
    return run(object, member, member.call, arguments);
}

Value read(const Object& object, std::string_view property) {
    const Member& member = memberOf(object, property, false);
    if (!member.read) throw Refusal(Fault::WriteOnly, object.type->name() + "." + member.name + " can only be written");
    return run(object, member, member.read, {});
}

void write(const Object& object, std::string_view property, const Value& value) {
    const Member& member = memberOf(object, property, false);
    if (!member.write) throw Refusal(Fault::ReadOnly, object.type->name() + "." + member.name + " can only be read");
    // The value is checked like the single argument of a method; what the function returns is
    // dropped.
    check(object, member, {value});
    run(object, member, member.write, {value});
}

// Unknown names, null objects and properties with arguments all go to call, whose memberOf words
// the refusal. A property given an argument is thus reported as no method.
Value invoke(const Object& object, std::string_view member, const Values& arguments) {
    const Member* found = object ? object.type->find(member) : nullptr;
    return found && !found->isMethod() && arguments.empty() ? read(object, member) : call(object, member, arguments);
}

}  // namespace automation
