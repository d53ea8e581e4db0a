#include "client/support/xml.h"

#include <charconv>
#include <string>
#include <string_view>

namespace support {

std::int64_t readNumber(pugi::xml_node element, const char* attribute, std::int64_t missing, std::int64_t least,
                        std::int64_t most) {
    const pugi::xml_attribute found = element.attribute(attribute);
    if (!found) return missing;
    const std::string_view text = found.value();
    std::int64_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error == std::errc() && end == text.data() + text.size() && number >= least && number <= most) return number;
    throw ReadError("The report is damaged: \"" + std::string(attribute) + "\" of an element \"" + element.name() +
                    "\" is \"" + std::string(text.substr(0, 40)) + "\", not a number from " + std::to_string(least) +
                    " to " + std::to_string(most) + ".");
}

}  // namespace support
