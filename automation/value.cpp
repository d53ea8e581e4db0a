#include "automation/value.h"

#include <charconv>
#include <cmath>
#include <limits>

namespace automation {

Value::Value(Value&&) noexcept = default;

std::optional<double> numberIn(const Value& value) {
    if (const bool* truth = value.as<bool>()) return *truth ? -1 : 0;
    if (const std::int64_t* whole = value.as<std::int64_t>()) return static_cast<double>(*whole);
    if (const double* real = value.as<double>()) return *real;
    const std::string* text = value.as<std::string>();
    double number = 0;
    if (!text) return {};
    const auto [end, error] = std::from_chars(text->data(), text->data() + text->size(), number);
    if (error != std::errc() || end != text->data() + text->size()) return {};
    return number;
}

std::optional<std::int32_t> integerIn(const Value& value) {
    using Limits = std::numeric_limits<std::int32_t>;
    const std::optional<double> number = numberIn(value);
    if (!number) return {};
    const double rounded = std::nearbyint(*number);  // half to even
    if (!(rounded >= Limits::min() && rounded <= Limits::max())) return {};
    return static_cast<std::int32_t>(rounded);
}

Value blank(Type type) {
    switch (type) {
        case Type::Boolean:
            return false;
        case Type::Number:
            return 0.0;
        case Type::Text:
            return "";
        case Type::Object:
            return Object();
        case Type::Objects:
            return Values();
        default:
            return 0;
    }
}

bool fits(Type type, const Value& value) {
    switch (type) {
        case Type::Boolean:
        case Type::Integer:
            return integerIn(value).has_value();
        case Type::Number:
            return numberIn(value).has_value();
        case Type::Text:
            return value.as<std::string>() != nullptr;
        case Type::Object:
            return value.as<Object>() != nullptr;
        case Type::Objects:
            return value.as<Values>() != nullptr;
        case Type::Any:
            return true;
    }
    return false;
}

}  // namespace automation
