// Bytes as hexadecimal digits, the form in which cubes keep compiled calculations and passwords.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace qmds {

inline constexpr std::string_view LowerDigits = "0123456789abcdef";
inline constexpr std::string_view UpperDigits = "0123456789ABCDEF";

inline std::string toHex(std::span<const std::uint8_t> bytes, std::string_view digits = LowerDigits) {
    std::string text;
    text.reserve(bytes.size() * 2);
    for (const std::uint8_t byte : bytes) {
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text;
}

// Nothing when the text holds anything but pairs of digits, in either case.
inline std::optional<std::vector<std::uint8_t>> fromHex(std::string_view text) {
    const auto digit = [](char letter) {
        const auto place = LowerDigits.find(letter);
        return place == LowerDigits.npos ? UpperDigits.find(letter) : place;
    };
    if (text.size() % 2 != 0) return {};
    std::vector<std::uint8_t> bytes(text.size() / 2);
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        const auto high = digit(text[2 * i]), low = digit(text[2 * i + 1]);
        if (high > 15 || low > 15) return {};
        bytes[i] = static_cast<std::uint8_t>(high << 4 | low);
    }
    return bytes;
}

}  // namespace qmds
