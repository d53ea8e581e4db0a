// Makes the rows of a class from functions. A function's first parameter is the object itself; its types are the
// member's signature, and arguments are converted to them.
//
//     calls("Skip", [](Enumerator& self, int count) { return self.skip(count); })
//
// A program adds its own types, such as handles, by a Convert of them.
#pragma once

#include <concepts>
#include <tuple>
#include <type_traits>
#include <utility>

#include "automation/class.h"
#include "automation/error.h"

namespace automation {

// Between values and the types of functions: `type`, what introspection tells; `take`, which gives none for an object
// that isn't such a T; and `give`. `self` is the object whose member runs. Where objects may have nothing to read yet,
// `isBlank` says so of one.
template <class T>
struct Convert;

template <>
struct Convert<bool> {
    static constexpr Type type = Type::Boolean;
    static std::optional<bool> take(const Object&, const Value& value) { return integerIn(value).value_or(0) != 0; }
    static Value give(const Object&, bool truth) { return truth; }
};
// Callers know integers of 32 bits; those that are too wide for the function's type are cut.
template <class T>
requires((std::integral<T> && !std::same_as<T, bool>) || std::is_enum_v<T>) struct Convert<T> {
    static constexpr Type type = Type::Integer;
    static std::optional<T> take(const Object&, const Value& value) {
        return static_cast<T>(integerIn(value).value_or(0));
    }
    static Value give(const Object&, T number) { return std::int64_t{static_cast<std::int32_t>(number)}; }
};
template <>
struct Convert<double> {
    static constexpr Type type = Type::Number;
    static std::optional<double> take(const Object&, const Value& value) { return numberIn(value); }
    static Value give(const Object&, double number) { return number; }
};
template <>
struct Convert<std::string> {
    static constexpr Type type = Type::Text;
    static std::optional<std::string> take(const Object&, const Value& value) { return *value.as<std::string>(); }
    static Value give(const Object&, std::string text) { return text; }
};
template <>
struct Convert<std::string_view> {  // good while the member runs
    static constexpr Type type = Type::Text;
    static std::optional<std::string_view> take(const Object&, const Value& value) { return *value.as<std::string>(); }
};
template <>
struct Convert<Object> {
    static constexpr Type type = Type::Object;
    static std::optional<Object> take(const Object&, const Value& value) { return *value.as<Object>(); }
    static Value give(const Object&, Object object) { return object; }
};
// Anything, which the function looks at itself.
template <>
struct Convert<Value> {
    static constexpr Type type = Type::Any;
    static std::optional<Value> take(const Object&, const Value& value) { return value; }
    static Value give(const Object&, Value value) { return value; }
};
// The same for an argument that may be left out.
struct Optional : Value {};
template <>
struct Convert<Optional> {
    static constexpr Type type = Type::Any;
    static std::optional<Optional> take(const Object&, const Value& value) { return Optional{value}; }
};
template <>
struct Convert<std::vector<Object>> {
    static constexpr Type type = Type::Objects;
    static Value give(const Object&, const std::vector<Object>& objects) {
        return Values(objects.begin(), objects.end());
    }
};

// Converts what a member of `self` was given. `detail` is what the program says when it is another object.
template <class T>
T take(const Object& self, const Value& value, const std::string& detail = {}) {
    std::optional<T> taken = Convert<T>::take(self, value);
    if (!taken) throw WrongObject(detail);
    return *std::move(taken);
}

namespace detail {

template <class Function>
struct Signature;
template <class R, class Self, class... A>
struct Signature<R (*)(Self, A...)> {
    using Result = std::remove_cvref_t<R>;
    using Target = std::remove_cvref_t<Self>;
    using Arguments = std::tuple<std::remove_cvref_t<A>...>;
};
template <class R, class T, class... A>
struct Signature<R (T::*)(A...) const> : Signature<R (*)(T, A...)> {};
// What changes the object itself gets it as a pointer.
template <class R, class T, class... A>
struct Signature<R (T::*)(A...)> : Signature<R (*)(T*, A...)> {};

// The type of a lambda isn't its first parameter.
template <class Operator>
struct OfLambda;
template <class R, class L, class... A>
struct OfLambda<R (L::*)(A...) const> : Signature<R (*)(A...)> {};
template <class Lambda>
requires requires {
    &Lambda::operator();
}
struct Signature<Lambda> : OfLambda<decltype(&Lambda::operator())> {};

template <class R>
struct Results {
    static std::vector<Type> types() { return {Convert<R>::type}; }
    static Value give(const Object& self, R result) { return Convert<R>::give(self, std::move(result)); }
};
template <>
struct Results<void> {
    static std::vector<Type> types() { return {}; }
};
template <class... R>
struct Results<std::tuple<R...>> {
    static std::vector<Type> types() { return {Convert<R>::type...}; }
    static Value give(const Object& self, std::tuple<R...> results) {
        return std::apply([&](auto&... each) { return Value(Values{Convert<R>::give(self, std::move(each))...}); },
                          results);
    }
};

template <class F, class... A>
Member::Function bind(F function, std::vector<Parameter> parameters, std::tuple<A...>*) {
    using S = Signature<F>;
    return [function, parameters = std::move(parameters)](const Object& self, const Values& arguments) -> Value {
        // An object that is gone says so before its arguments are looked at.
        auto target = automation::take<typename S::Target>(self, self);
        const auto run = [&]<std::size_t... i>(std::index_sequence<i...>) {
            return std::invoke(
                function, target,
                automation::take<A>(self, i < arguments.size() ? arguments[i] : Value(), parameters[i].detail)...);
        };
        if constexpr (std::is_void_v<typename S::Result>)
            return run(std::index_sequence_for<A...>()), Value();
        else
            return Results<typename S::Result>::give(self, run(std::index_sequence_for<A...>()));
    };
}

template <class... A>
std::vector<Parameter> parametersOf(const std::vector<std::string>& details, std::tuple<A...>*) {
    std::vector<Parameter> parameters{Parameter{Convert<A>::type, std::is_same_v<A, Optional>}...};
    for (std::size_t i = 0; i < parameters.size() && i < details.size(); ++i) parameters[i].detail = details[i];
    return parameters;
}

}  // namespace detail

// What the program says besides its message: of a failure, and of each argument that is a wrong object.
struct Details {
    std::optional<std::string> failure{};  // none: the member's name
    std::vector<std::string> arguments{};
};

template <class F>
Members calls(const std::string& name, F function, const Details& details = {}) {
    using S = detail::Signature<F>;
    constexpr typename S::Arguments* arguments = nullptr;
    Member member{.name = name, .detail = details.failure.value_or(name)};
    member.parameters = detail::parametersOf(details.arguments, arguments);
    member.results = detail::Results<typename S::Result>::types();
    member.call = detail::bind(function, member.parameters, arguments);
    return {member};
}

template <class F>
Members reads(const std::string& name, F function, const Details& details = {}) {
    using Target = Convert<typename detail::Signature<F>::Target>;
    Member member = calls(name, function, details).front();
    member.read = std::exchange(member.call, {});
    if constexpr (requires(const Object& self) { Target::isBlank(self); })
        member.read = [read = member.read, type = member.results.front()](const Object& self, const Values& none) {
            return Target::isBlank(self) ? blank(type) : read(self, none);
        };
    return {member};
}

template <class F>
Members writes(const std::string& name, F function, const Details& details = {}) {
    Member member = calls(name, function, details).front();
    member.write = std::exchange(member.call, {});
    return {member};
}

template <class Read, class Write>
Members property(const std::string& name, Read read, Write write, const Details& details = {}) {
    Member member = writes(name, write, details).front();
    const Member reading = reads(name, read, details).front();
    member.read = reading.read;
    member.results = reading.results;
    return {member};
}

// A property with arguments: methods that read and write it, WorkingDay(2) and SetWorkingDay(2, true).
template <class Read, class Write>
Members indexed(const std::string& name, Read read, Write write, const Details& details = {}) {
    Members rows = calls(name, read, details);
    rows.push_back(calls("Set" + name, write, details).front());
    return rows;
}

}  // namespace automation
