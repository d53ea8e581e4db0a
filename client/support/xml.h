// Checked reading of a report's XML. What a report needs and can't have ends in a ReadError, whose text tells the user
// what is wrong and where; whoever reads leaves the open report as it was.
#pragma once

#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <stdexcept>

#include <pugixml.hpp>

namespace support {

class ReadError : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

// A whole number; `missing` when the element has no such attribute.
std::int64_t readNumber(pugi::xml_node element, const char* attribute, std::int64_t missing, std::int64_t least,
                        std::int64_t most);

template <std::integral Number>
Number readNumber(pugi::xml_node element, const char* attribute, Number missing) {
    using Limits = std::numeric_limits<Number>;
    return static_cast<Number>(readNumber(element, attribute, missing, Limits::min(), Limits::max()));
}

// Reals keep each bit, whatever the process's locale is. Nothing when the element has no such attribute.
std::optional<double> readReal(pugi::xml_node element, const char* attribute);
void writeReal(pugi::xml_node element, const char* attribute, double value);

// One of an enum's values, which count from its first to its last.
template <class Enum>
Enum readChoice(pugi::xml_node element, const char* attribute, Enum missing, Enum first, Enum last) {
    return static_cast<Enum>(readNumber(element, attribute, static_cast<std::int64_t>(missing),
                                        static_cast<std::int64_t>(first), static_cast<std::int64_t>(last)));
}

}  // namespace support
