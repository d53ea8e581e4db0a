/*
 * Arithmetic and rounding on single doubles. Where a result can overflow or be undefined, it
 * passes through finite, which turns infinity and NaN into Wrong. The four rounding functions
 * share roundAt and differ only in the step they hand to it.
 */
#include <cmath>
#include <limits>

#include "builder/engine/expr/calc/meanings.h"

namespace calc::meaning {
namespace {

Number finite(double value) {
    if (!std::isfinite(value)) return Wrong;
    return value;
}

// Rounds a number at a decimal place. What the power of ten adds to or takes from a double must not decide: 1.1 times
// 10 is a little more than 11.
template <class Round>
Number roundAt(double value, double decimals, Round round) {
    constexpr double MostDecimals = 300, Tolerance = 4 * std::numeric_limits<double>::epsilon();
    decimals = std::trunc(decimals);
    // Keeps the power of ten within a double: with so many decimals nothing is left to round, and
    // at so large a place everything rounds to 0.
    if (std::abs(decimals) > MostDecimals) return decimals > 0 ? value : 0;
    const double factor = std::pow(10, std::abs(decimals));
    double scaled = decimals < 0 ? value / factor : value * factor;
    if (!std::isfinite(scaled)) return value;  // has no such decimals
    // Snaps to the nearest whole or half when only noise separates them. 1.005 times 100 is a
    // little less than 100.5; snapped to 100.5 it rounds to 101, giving 1.01 instead of 1.
    const double half = std::round(scaled * 2) / 2;
    if (std::abs(scaled - half) <= std::abs(scaled) * Tolerance) scaled = half;
    return finite(decimals < 0 ? round(scaled) * factor : round(scaled) / factor);
}

}  // namespace

Number power(double base, double exponent) {
    return finite(std::pow(base, exponent));
}
double absolute(double value) {
    return std::abs(value);
}
double ceiling(double value) {
    return std::ceil(value);
}
double floor(double value) {
    return std::floor(value);
}
Number squareRoot(double value) {
    return finite(std::sqrt(value));
}
// Cuts toward zero: 7 by -2 gives -3. Division by zero ends as Wrong.
Number integerDivide(double value, double by) {
    return finite(std::trunc(value / by));
}
// The sign follows the value: -7 by 3 gives -1.
Number remainder(double value, double by) {
    return finite(std::fmod(value, by));
}
Number percent(double value, double of) {
    return finite(value / of);
}

Number roundNear(double value, double decimals) {
    return roundAt(value, decimals, [](double scaled) { return std::round(scaled); });
}
// Up means toward positive infinity: -1.25 at one decimal gives -1.2, where roundDown gives -1.3.
Number roundUp(double value, double decimals) {
    return roundAt(value, decimals, [](double scaled) { return std::ceil(scaled); });
}
Number roundDown(double value, double decimals) {
    return roundAt(value, decimals, [](double scaled) { return std::floor(scaled); });
}
Number roundZero(double value, double decimals) {
    return roundAt(value, decimals, [](double scaled) { return std::trunc(scaled); });
}

}  // namespace calc::meaning
