/*
 * Reads and writes numbers in XML attributes. A missing attribute is no error and gives a default
 * or nothing, while one that is there but malformed or out of range ends in refuse(), which throws
 * a ReadError with the names and the value.
 */
#include "client/support/xml.h"

#include <array>
#include <charconv>
#include <cmath>
#include <string>
#include <string_view>

namespace support {

namespace {

template <class Number>
bool parse(std::string_view text, Number& number) {
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The whole value has to be a number: "12a", "+5" and an empty one are refused.
    return error == std::errc() && end == text.data() + text.size();
}

[[noreturn]] void refuse(pugi::xml_node element, pugi::xml_attribute attribute, const std::string& wanted) {
    throw ReadError("The report is damaged: \"" + std::string(attribute.name()) + "\" of an element \"" +
                    element.name() + "\" is \"" + std::string(std::string_view(attribute.value()).substr(0, 40)) +
                    "\", not " + wanted + ".");
}

}  // namespace

std::int64_t readNumber(pugi::xml_node element, const char* attribute, std::int64_t missing, std::int64_t least,
                        std::int64_t most) {
    const pugi::xml_attribute found = element.attribute(attribute);
    if (!found) return missing;
    std::int64_t number = 0;
    if (!parse(found.value(), number) || number < least || number > most)
        refuse(element, found, "a number from " + std::to_string(least) + " to " + std::to_string(most));
    return number;
}

std::optional<double> readReal(pugi::xml_node element, const char* attribute) {
    const pugi::xml_attribute found = element.attribute(attribute);
    if (!found) return std::nullopt;
    double value = 0;
    // from_chars also reads "inf" and "nan", so these need a test of their own.
    if (!parse(found.value(), value) || !std::isfinite(value)) refuse(element, found, "a number");
    return value;
}

void writeReal(pugi::xml_node element, const char* attribute, double value) {
    // The shortest exact form of a double has at most 24 characters. The last byte stays zero and
    // ends the string.
    std::array<char, 32> text{};
    std::to_chars(text.data(), text.data() + text.size() - 1, value);
    element.append_attribute(attribute) = text.data();
}

}  // namespace support
