// The ways to write a number from which users choose, as "#,##0" or "$0K". How many decimals it has is no matter of the
// mask.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace formats {

// By its number, as reports keep it. Numbers without a name here are masks, too.
enum class NumberMask : std::uint8_t {
    Automatic = 0,
    General = 1,  // as many decimals as the value has
    Plain = 2,
    Grouped = 5,
    Money = 7,
    GroupedMoney = 9,
    Percent = 11,
    Scientific = 17,
    GroupedPercent = 47,
};
inline constexpr int MaskCount = 48;

// "#,##0"; of Automatic and General the words that users see.
std::string_view textOf(NumberMask mask);
// Bits of support::NumberFlag.
std::uint32_t flagsOf(NumberMask mask);
bool isPercent(NumberMask mask);
// Masks that differ from another one in nothing but their decimals end as that one: "0.00" as "0".
NumberMask withoutDecimals(NumberMask mask);
// General or one behind it; nothing for a text that is none.
std::optional<NumberMask> findMask(std::string_view text);

}  // namespace formats
