// Formats of values as the engine keeps them: one text with the decimals behind it. Only this library includes it.
#pragma once

#include <string>
#include <string_view>

namespace modelaccess {

struct ValueFormat {
    std::string text{};
    unsigned decimals = 0;
};
ValueFormat readFormat(std::string_view stored);
std::string storedFormat(const ValueFormat& format);  // empty without a text

}  // namespace modelaccess
