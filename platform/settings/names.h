// Names of sections, keys and values are equal whatever their case.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace platform {

// Changes only A to Z, whatever the locale; bytes of other letters stay as they are.
inline char lowerLetter(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
}

inline std::string lowerName(std::string_view name) {
    std::string lower(name);
    std::transform(lower.begin(), lower.end(), lower.begin(), lowerLetter);
    return lower;
}

inline bool sameName(std::string_view left, std::string_view right) {
    // The sizes go first, as std::equal reads as many characters from the right as the left has.
    return left.size() == right.size() && std::equal(left.begin(), left.end(), right.begin(),
                                                     [](char a, char b) { return lowerLetter(a) == lowerLetter(b); });
}

}  // namespace platform
