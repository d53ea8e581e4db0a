// What callers gave for arguments that may be left out. Each kind takes only what stands for it without a guess; for
// all else, and for an argument that was left out, there is no value.
//
//     asked for         whole numbers    other numbers    truth    texts    objects
//     double            x                x
//     std::int16_t      x, if it fits
//     std::int32_t      x, if it fits
//     bool              x, 0 is false                     x
//     std::string                                                  x
//     Object                                                                x
#pragma once

#include <concepts>
#include <limits>
#include <optional>
#include <string>

#include "automation/value.h"

namespace automation {

template <class T>
std::optional<T> argument(const Value& value) {
    const std::int64_t* const whole = value.as<std::int64_t>();
    if constexpr (std::same_as<T, bool>) {
        if (whole != nullptr) return *whole != 0;
    } else if constexpr (std::integral<T>) {
        using Limits = std::numeric_limits<T>;
        if (whole == nullptr || *whole < Limits::min() || *whole > Limits::max()) return {};
        return static_cast<T>(*whole);
    } else if constexpr (std::same_as<T, double>) {
        if (whole != nullptr) return static_cast<double>(*whole);
    }
    if constexpr (!std::integral<T> || std::same_as<T, bool>)
        if (const T* const same = value.as<T>()) return *same;
    return {};
}

}  // namespace automation
