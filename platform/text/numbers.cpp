/*
 * Writes a double with 15 significant digits, or with 16 where reading those 15 back gives another
 * value.
 */
#include <array>
#include <charconv>

#include "platform/text/text.h"

namespace platform {

std::string numberText(double value) {
    std::array<char, 32> buffer;
    char* end = buffer.data();
    // 0.1 passes at 15 and becomes "0.1".
    for (const int digits : {15, 16}) {
        end = std::to_chars(buffer.begin(), buffer.end(), value, std::chars_format::general, digits).ptr;
        double read = 0;
        std::from_chars(buffer.data(), end, read);
        if (read == value) break;
    }
    return {buffer.data(), end};
}

}  // namespace platform
