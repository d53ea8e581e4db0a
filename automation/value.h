// What callers and programs give each other: plain values, and objects that go by their paths.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace automation {

class Class;
class Program;

// An object as callers know it. It holds nothing of what it stands for: its path says which one it is, for good.
struct Object {
    Program* program = nullptr;
    const Class* type = nullptr;  // null: no object
    std::string path{"/"};

    explicit operator bool() const { return type != nullptr; }
    friend bool operator==(const Object& a, const Object& b) { return a.path == b.path; }
};

struct Value;
using Values = std::vector<Value>;

// monostate: an argument that was left out.
struct Value : std::variant<std::monostate, bool, std::int64_t, double, std::string, Object, Values> {
    using variant::variant;
    Value() = default;
    Value(const Value&) = default;
    Value(Value&&) noexcept;  // no inline function, for which the compiler warns of bytes that are never read
    Value& operator=(const Value&) = default;
    Value& operator=(Value&&) noexcept = default;
    Value(const char* text) : variant(std::string(text)) {}
    Value(int number) : variant(std::int64_t{number}) {}

    template <class T>
    const T* as() const {
        return std::get_if<T>(this);
    }
    bool isAbsent() const { return index() == 0; }
};

// What a parameter or result can be.
enum class Type : std::uint8_t { Boolean, Integer, Number, Text, Object, Objects, Any };

// Callers in scripts are free in how they write numbers: "12" is one, 2.5 is 2, true is -1. Integers have 32 bits.
std::optional<double> numberIn(const Value& value);
std::optional<std::int32_t> integerIn(const Value& value);

Value blank(Type type);  // false, 0, an empty text, no object

// Whether a parameter of this type takes the value. Which objects it takes shows when they are looked at.
bool fits(Type type, const Value& value);

}  // namespace automation
