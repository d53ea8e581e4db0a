// How operators and lists of values are computed for a block of rows. These loops are what most calculations spend
// their time in, so values and marks go through loops of their own, which the compiler turns into vector instructions.
#pragma once

#include <algorithm>
#include <functional>

#include "builder/engine/expr/calc/meanings.h"

namespace calc::detail {

inline void joinMarks(std::span<const Values> arguments, const Values& result, std::size_t rows) {
    const std::uint8_t *left = arguments[0].marks, *right = arguments[1].marks;
    for (std::size_t row = 0; row < rows; ++row) result.marks[row] = left[row] | right[row];
}

template <class Compute>
void arithmetic(std::span<const Values> arguments, const Values& result, std::size_t rows, Surroundings&) {
    joinMarks(arguments, result, rows);
    const double *left = arguments[0].as<double>(), *right = arguments[1].as<double>();
    double* const values = result.as<double>();
    bool finite = true;
    for (std::size_t row = 0; row < rows; ++row) {
        values[row] = Compute{}(left[row], right[row]);
        finite &= values[row] - values[row] == 0;
    }
    if (finite) return;
    for (std::size_t row = 0; row < rows; ++row)
        if (result.marks[row] == Good && values[row] - values[row] != 0) result.marks[row] = Wrong;
}

template <class Compare, class T>
void comparison(std::span<const Values> arguments, const Values& result, std::size_t rows, Surroundings&) {
    joinMarks(arguments, result, rows);
    const T *left = arguments[0].as<T>(), *right = arguments[1].as<T>();
    for (std::size_t row = 0; row < rows; ++row) {
        if constexpr (std::is_same_v<T, std::string_view>)
            result.as<bool>()[row] = Compare{}(meaning::trimTrailing(left[row]), meaning::trimTrailing(right[row]));
        else
            result.as<bool>()[row] = Compare{}(left[row], right[row]);
    }
}

// A condition that isn't known takes the second value. Only the value that is taken can be wrong.
template <class T>
void choose(std::span<const Values> arguments, const Values& result, std::size_t rows, Surroundings&) {
    const Values &condition = arguments[0], &then = arguments[1], &otherwise = arguments[2];
    for (std::size_t row = 0; row < rows; ++row) {
        const bool chosen = condition.marks[row] == Good && condition.as<bool>()[row];
        const Values& taken = chosen ? then : otherwise;
        result.as<T>()[row] = taken.as<T>()[row];
        result.marks[row] = (condition.marks[row] & Wrong) | taken.marks[row];
    }
}

// "and" is decided by false, "or" by true, whether the other side is known or not.
template <bool Decides>
void junction(std::span<const Values> arguments, const Values& result, std::size_t rows, Surroundings&) {
    joinMarks(arguments, result, rows);
    for (std::size_t row = 0; row < rows; ++row) {
        bool decided = false;
        for (const Values& side : arguments) decided |= side.marks[row] == Good && side.as<bool>()[row] == Decides;
        result.as<bool>()[row] = decided == Decides;
        if (decided) result.marks[row] &= Wrong;
    }
}

inline void isMissing(std::span<const Values> arguments, const Values& result, std::size_t rows, Surroundings&) {
    for (std::size_t row = 0; row < rows; ++row) {
        result.as<bool>()[row] = arguments[0].marks[row] == Missing;
        result.marks[row] = arguments[0].marks[row] & Wrong;
    }
}

struct Larger {
    double operator()(double a, double b) const { return std::max(a, b); }
};
struct Smaller {
    double operator()(double a, double b) const { return std::min(a, b); }
};
struct Total {
    double operator()(double total, double) const { return total; }
};

// Joins the values that are not missing. `Finish` takes their number too.
template <class Join, class Finish = Total>
void summary(std::span<const Values> arguments, const Values& result, std::size_t rows, Surroundings&) {
    for (std::size_t row = 0; row < rows; ++row) {
        double total = 0, count = 0;
        std::uint8_t wrong = Good;
        for (const Values& argument : arguments) {
            wrong |= argument.marks[row] & Wrong;
            if (argument.marks[row] != Good) continue;
            const double value = argument.as<double>()[row];
            total = count++ == 0 ? value : Join{}(total, value);
        }
        const double value = count == 0 ? 0 : Finish{}(total, count);
        result.as<double>()[row] = value;
        result.marks[row] = wrong || value - value != 0 ? Wrong : count == 0 ? Missing : Good;
    }
}

}  // namespace calc::detail
