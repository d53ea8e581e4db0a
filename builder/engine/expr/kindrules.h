// Which kinds of values go together, and what comes of them.
#pragma once

#include <optional>

#include "builder/engine/expr/calc/functions.h"
#include "builder/engine/expr/expected.h"

namespace engine::kinds {

inline constexpr KindMask Bool = maskOf(ValueKind::Bool);
inline constexpr KindMask Numbers = maskOf(ValueKind::Number) | maskOf(ValueKind::DayCount);
inline constexpr KindMask Texts = maskOf(ValueKind::Char);
inline constexpr KindMask Dates = maskOf(ValueKind::Date) | maskOf(ValueKind::Interval) | maskOf(ValueKind::MixedDate);
inline constexpr KindMask Categories = maskOf(ValueKind::Category);
inline constexpr KindMask Sets = maskOf(ValueKind::CategorySet);
inline constexpr KindMask Levels = maskOf(ValueKind::Level);
inline constexpr KindMask Values = Numbers | Texts | Dates | Categories;

inline KindMask maskOfType(calc::ValueType type) {
    return type == calc::ValueType::Number ? Numbers
           : type == calc::ValueType::Text ? Texts
           : type == calc::ValueType::Date ? Dates
                                           : Bool;
}
inline ValueKind kindOfType(calc::ValueType type) {
    constexpr ValueKind Kinds[]{ValueKind::Number, ValueKind::Char, ValueKind::Date, ValueKind::Bool};
    return Kinds[static_cast<std::size_t>(type)];
}
inline bool isOneOf(ValueKind kind, KindMask mask) {
    return kind == ValueKind::Null || (maskOf(kind) & mask);
}

inline bool isNumeric(ValueKind kind) {
    return isOneOf(kind, maskOf(ValueKind::Number) | Categories | Sets | Levels);
}

// The kind, if it is of the same class as the one that was asked for: numbers, dates or texts. What has no kind of its
// own takes the class's; Null when it doesn't fit.
ValueKind fitting(ValueKind kind, ValueKind wanted);

// What may follow an operand of a kind.
std::uint32_t expectedBehind(ValueKind kind);

// Of an operation on two values; none when they don't go together.
std::optional<ValueKind> combine(TokenCode code, ValueKind left, ValueKind right);
// Of two values that can stand for each other.
std::optional<ValueKind> unify(ValueKind left, ValueKind right);

// The kinds for which a rule holds. Where it holds for none, any will do: something else is wrong then.
template <class Rule>
KindMask kindsFor(Rule holds) {
    KindMask kinds = 0;
    for (int kind = 0; kind <= static_cast<int>(ValueKind::DayCount); ++kind)
        if (maskOf(ValueKind(kind)) & Values && holds(ValueKind(kind))) kinds |= maskOf(ValueKind(kind));
    return kinds == 0 ? Values : kinds;
}

}  // namespace engine::kinds
