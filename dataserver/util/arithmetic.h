// Arithmetic on unpacked values, shared by summaries and calculations. Operands are present numbers, not texts.
//
// Integers stay integers, exact to 63 bits, as long as the result fits; then they go on as doubles.
#pragma once

#include <cmath>
#include <cstdint>

#include "dataserver/util/value.h"

namespace qmds {

// More decimals than this make no integer.
inline constexpr unsigned MaxDecimals = 9;

inline Number realResult(double result) {
    if (std::isfinite(result)) [[likely]]
        return Number::ofReal(result);
    return Number::absent(std::isnan(result) ? State::OutsideDomain : State::Overflow);
}

inline bool integers(const Number& a, const Number& b) {
    return a.kind == Number::Kind::Integer && b.kind == Number::Kind::Integer;
}

// Two integers brought to the larger decimals of both; false when one is none or doesn't fit.
bool align(const Number& a, const Number& b, std::int64_t& left, std::int64_t& right, std::uint16_t& decimals);

// The ways of the three functions below for other operands than integers alike whose result fits.
Number addUnlike(const Number& a, const Number& b);
Number subtractUnlike(const Number& a, const Number& b);
Number multiplyReals(const Number& a, const Number& b);

inline Number add(const Number& a, const Number& b) {
    std::int64_t sum = 0;
    if (integers(a, b) && a.decimals == b.decimals && !__builtin_add_overflow(a.integer, b.integer, &sum)) [[likely]]
        return Number::ofInteger(sum, a.decimals);
    return addUnlike(a, b);
}

inline Number subtract(const Number& a, const Number& b) {
    std::int64_t difference = 0;
    if (integers(a, b) && a.decimals == b.decimals && !__builtin_sub_overflow(a.integer, b.integer, &difference))
        [[likely]]
        return Number::ofInteger(difference, a.decimals);
    return subtractUnlike(a, b);
}

inline Number multiply(const Number& a, const Number& b) {
    std::int64_t product = 0;
    const unsigned decimals = a.decimals + b.decimals;
    if (integers(a, b) && decimals <= MaxDecimals && !__builtin_mul_overflow(a.integer, b.integer, &product)) [[likely]]
        return Number::ofInteger(product, static_cast<std::uint16_t>(decimals));
    return multiplyReals(a, b);
}

inline Number divide(const Number& a, const Number& b) {
    const double divisor = b.toDouble();
    if (divisor == 0) return Number::absent(State::DivisionByZero);
    return realResult(a.toDouble() / divisor);
}

inline Number negate(Number a) {
    if (a.kind == Number::Kind::Integer && a.integer != std::numeric_limits<std::int64_t>::min())
        return Number::ofInteger(-a.integer, a.decimals);
    return Number::ofReal(-a.toDouble());
}

inline bool isZero(const Number& a) {
    return a.kind == Number::Kind::Integer ? a.integer == 0 : a.real == 0;
}
inline bool isNegative(const Number& a) {
    return a.kind == Number::Kind::Integer ? a.integer < 0 : a.real < 0;
}

// The remainder with the sign of `a`.
Number modulus(const Number& a, const Number& b);
// The whole part, towards 0.
Number wholePart(const Number& a);

}  // namespace qmds
