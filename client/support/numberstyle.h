// How a report writes the numbers of one measure: separators, digits, signs, currency, scale.
//
//     const NumberStyle money(region, {.digits = 2}, GroupDigits | Currency);
//     for (double value : values) print(money.text(value));    // "-$1,234.50"
//
// All settings are taken together once. After that a number costs no look-up, and one allocation at most.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "client/support/numberaffixes.h"
#include "client/support/region.h"

namespace support {

enum NumberFlag : std::uint32_t {
    GroupDigits = 0x1,
    ThousandsBefore = 0x2,  // shows thousands, their symbol stands before or behind the digits
    ThousandsAfter = 0x4,
    MillionsBefore = 0x8,
    MillionsAfter = 0x10,
    PercentBefore = 0x20,
    PercentAfter = 0x40,
    Scientific = 0x80,
    Currency = 0x100,
    Unscaled = 0x200,          // the numbers are thousands, millions or percent already
    TinyIsScientific = 0x400,  // also numbers that plain digits would show as 0
};

// What a report sets itself, in place of the region's. An empty text isn't set.
struct NumberOverrides {
    std::string thousandsSymbol = {};
    std::string millionsSymbol = {};
    std::string negativeSign = {};
    std::string currencySymbol = {};
    int digits = -1;  // behind the decimal separator, up to 9; below 0: not set
    std::string decimalSeparator = {};
    std::string grouping = {};  // sizes of groups from the right: "3;0", "3;2;0"
    std::string thousandsSeparator = {};
};

// What stands around the digits belongs to the style.
struct NumberParts {
    std::string_view before;
    std::string digits;
    std::string_view after;
};

class NumberStyle {
  public:
    // flags: bits of NumberFlag. Without a region it is "1,234.500" and "(1,234.500)".
    NumberStyle(const Region& region, const NumberOverrides& overrides, std::uint32_t flags);

    // Empty for infinite and undefined numbers.
    std::string text(double value) const;
    NumberParts parts(double value) const;

    // The format in which a spreadsheet shows the same text in this region: "#,##0.00", with a second part where
    // negative numbers are written in another way. Only very large and small values need one of their own.
    std::string pattern(double value = 1) const;

  private:
    struct Digits;
    bool has(std::uint32_t flags) const { return (flags_ & flags) != 0; }
    double magnitudeOf(double value) const;
    bool isScientific(double magnitude) const;
    Digits digitsOf(double value) const;
    const NumberAffixes& around(double value, const Digits& digits) const;
    void append(const Digits& digits, std::string& text) const;
    void setAffixes(const Region& region, const NumberOverrides& overrides);
    void setGrouping(std::string_view sizes);
    std::string digitPattern(double value) const;

    std::uint32_t flags_;
    int precision_;
    bool leadingZero_;
    std::string decimalSeparator_, thousandsSeparator_;
    std::uint32_t groupEnds_ = 0;  // bit n: the n-th digit from the right ends a group
    struct Around {
        NumberAffixes positive, negative;
    };
    Around text_, pattern_;
};

}  // namespace support
