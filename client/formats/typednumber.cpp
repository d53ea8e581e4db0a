/*
 * Turns what people type in a region's way into numbers, and numbers into text to be edited. Both
 * parsers go through plain(), which takes off sign and separators and leaves digits with a "."
 * that valueOf() converts. parseNumber() then also compares the typed grouping with the region's
 * own, and parseMoney() uses the separators for currency instead.
 */
#include "client/formats/typednumber.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <vector>

#include "client/support/numberstyle.h"
#include "platform/text/text.h"

namespace formats {

namespace {

constexpr std::size_t LongestText = 255;
constexpr int MostDecimals = 9;  // that a style writes

void removeAll(std::string& text, std::string_view what) {
    // An empty text would be found at every place and never used up, so it removes nothing.
    for (std::size_t at = 0; !what.empty() && (at = text.find(what, at)) != std::string::npos;)
        text.erase(at, what.size());
}

// Regions part thousands by signs that no keyboard has. What looks the same means the same.
void removeThousands(std::string& text, std::string_view separator) {
    static const std::vector<std::string_view> alike[] = {{" ", "\u00A0", "\u202F"}, {"'", "\u2019"}};
    removeAll(text, separator);
    for (const auto& signs : alike)
        if (std::ranges::find(signs, separator) != signs.end())
            for (const std::string_view each : signs) removeAll(text, each);
}

// Has at least one digit, at most one "." and nothing else in its digits; the sign is kept apart.
struct Plain {
    std::string digits;  // with a "." before the decimals
    bool isNegative = false;
    bool isGrouped = false;

    int decimals() const {
        const std::size_t mark = digits.find('.');
        return mark == std::string::npos ? 0 : static_cast<int>(digits.size() - mark - 1);
    }
};

// A sign may stand on either side, wherever the region has it; brackets mean it, too.
bool takeSign(std::string& text, const std::string& sign) {
    // Longer than 2, so "()" isn't taken for a negative nothing.
    if (text.size() > 2 && text.front() == '(' && text.back() == ')') {
        text = text.substr(1, text.size() - 2);
    } else if (text.starts_with(sign)) {
        text.erase(0, sign.size());
    } else if (text.ends_with(sign)) {
        text.resize(text.size() - sign.size());
    } else {
        return false;
    }
    // There may be a space between sign and number, as in "- 12".
    text = platform::trim(text);
    return true;
}

std::optional<Plain> plain(std::string_view typed, const support::Region& region, bool isMoney) {
    if (typed.size() > LongestText) return {};
    Plain number;
    std::string text(platform::trim(typed));
    number.isNegative = takeSign(text, region.value("sNegativeSign", "-"));
    if (isMoney) {
        removeAll(text, region.value("sCurrency"));
        text = platform::trim(text);
        // The currency may have stood before the sign, as in "$-5", so it is looked for again.
        // takeSign() comes first in the condition, so it runs whatever the first try found.
        number.isNegative = takeSign(text, region.value("sNegativeSign", "-")) || number.isNegative;
    }
    const std::string thousands = region.value(isMoney ? "sMonThousandSep" : "sThousand", ",");
    const std::string decimal = region.value(isMoney ? "sMonDecimalSep" : "sDecimal", ".");
    const std::size_t size = text.size();
    // Thousands go before the decimal sign becomes a point. German "1.234,50" gives "1234,50" and
    // then "1234.50"; the other way round the new point would be removed as well.
    removeThousands(text, thousands);
    number.isGrouped = text.size() != size;
    if (const std::size_t mark = text.find(decimal); mark != std::string::npos) text.replace(mark, decimal.size(), ".");
    const auto isDigit = [](char letter) { return letter >= '0' && letter <= '9'; };
    const auto others = std::ranges::count_if(text, [&](char letter) { return !isDigit(letter); });
    const bool hasPoint = text.find('.') != std::string::npos;
    // Refuses a text without digits, and one with anything besides digits and a single point.
    // "1.2.3" has two other characters where one is allowed.
    if (text.size() == static_cast<std::size_t>(others) || others != (hasPoint ? 1 : 0)) return {};
    number.digits = std::move(text);
    return number;
}

std::optional<double> valueOf(const Plain& number) {
    double value = 0;
    const char* const end = number.digits.data() + number.digits.size();
    // from_chars reads a "." whatever the locale. Where it stopped needn't be checked, because
    // plain() lets nothing through that it can't read.
    const auto result = std::from_chars(number.digits.data(), end, value);
    if (result.ec != std::errc()) return {};
    return number.isNegative ? -value : value;
}

// Makes "1,234.50" and "1,234.5" equal, and "007" and "7". Zeros alone leave an empty text.
std::string withoutZeros(std::string_view text) {
    const std::size_t first = text.find_first_not_of('0');
    if (first == std::string_view::npos) return {};
    return std::string(text.substr(first, text.find_last_not_of('0') - first + 1));
}

}  // namespace

std::optional<TypedNumber> parseNumber(std::string_view text, const support::Region& region) {
    const auto number = plain(text, region, false);
    const auto value = number ? valueOf(*number) : std::nullopt;
    if (!value) return {};
    TypedNumber typed{*value, {}};
    // Without separators there is no grouping to doubt, and with more than 9 decimals the style
    // would write another number than the typed one.
    if (!number->isGrouped || number->decimals() > MostDecimals) return typed;
    const support::NumberStyle style(region, {.digits = number->decimals()}, support::GroupDigits);
    std::string written = style.text(*value), compared(platform::trim(text));
    // Spaces and apostrophes leave both texts, as their variants mean the same. Where they part
    // thousands, their places are therefore not compared: French "1 2 3" is 123 without a remark.
    for (std::string* const each : {&written, &compared})
        for (const char* const sign : {" ", "'"}) removeThousands(*each, sign);
    // "1,2,3" is written as "123" in English; the two differ, so the caller gets "123" to show
    // what was understood.
    if (withoutZeros(written) != withoutZeros(compared)) typed.meant = style.text(*value);
    return typed;
}

// Gives the shortest digits that stand for exactly this value, without exponent or thousands
// signs. The largest double has 309 digits and the smallest ones need fewer than 330 characters,
// so 400 are enough.
std::string typedText(double value, const support::Region& region) {
    constexpr int LongestNumber = 400;
    std::array<char, LongestNumber> digits;
    const auto end =
        std::to_chars(digits.data(), digits.data() + digits.size(), std::fabs(value), std::chars_format::fixed);
    std::string text(digits.data(), end.ptr);
    if (const std::size_t point = text.find('.'); point != std::string::npos)
        text.replace(point, 1, region.value("sDecimal", "."));
    // The digits come from the absolute value, so the region's sign can go in front. Negative zero
    // isn't below 0 and gets none.
    return value < 0 ? region.value("sNegativeSign", "-") + text : text;
}

std::optional<double> parseMoney(std::string_view text, const support::Region& region) {
    const auto number = plain(text, region, true);
    return number ? valueOf(*number) : std::nullopt;
}

}  // namespace formats
