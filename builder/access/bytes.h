// Numbers as files have them, read from bytes that may end too early.
#pragma once

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

namespace tables {

// The little-endian value at a place; 0 behind the end.
template <class T>
T valueAt(std::string_view bytes, std::size_t place) {
    T value{};
    if (place <= bytes.size() && bytes.size() - place >= sizeof value)
        std::memcpy(&value, bytes.data() + place, sizeof value);
    return value;
}

template <class T>
T bigEndianAt(std::string_view bytes, std::size_t place) {
    T value = 0;
    for (std::size_t i = 0; i < sizeof value; ++i)
        value = static_cast<T>(value << 8 | valueAt<std::uint8_t>(bytes, place + i));
    return value;
}

// A part of the bytes, cut where they end.
inline std::string_view part(std::string_view bytes, std::size_t place, std::size_t size) {
    return place < bytes.size() ? bytes.substr(place, size) : std::string_view();
}

// Up to its zero.
inline std::string_view textAt(std::string_view bytes, std::size_t place, std::size_t size) {
    const std::string_view text = part(bytes, place, size);
    return text.substr(0, text.find('\0'));
}

inline std::string_view withoutBlanksBehind(std::string_view text) {
    while (!text.empty() && text.back() == ' ') text.remove_suffix(1);
    return text;
}

// The number that a text begins with, in any locale; 0 when there is none.
inline double numberIn(std::string_view text) {
    double number = 0;
    text.remove_prefix(std::min(text.find_first_not_of(" +"), text.size()));
    std::from_chars(text.begin(), text.end(), number);
    return number;
}

// The whole file. Nothing when it can't be read or is larger than `longest`.
bool readFile(const std::string& path, std::string& content, std::size_t longest = std::size_t{1} << 30);

}  // namespace tables
