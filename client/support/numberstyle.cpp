/*
 * Formats numbers by a region's settings, the caller's overrides and flags, and builds the
 * spreadsheet pattern that shows them alike. The constructor settles separators, grouping,
 * precision and the affixes of both signs, so that later calls only read them. For a text,
 * digitsOf() scales and rounds the value into a small buffer, around() picks the affixes, and
 * append() puts in the separators. pattern() takes a path of its own and uses the value only to
 * decide on scientific form.
 */
#include "client/support/numberstyle.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstdlib>

#include "dataserver/util/value.h"

namespace support {

namespace {

// Together these two limits keep the characters of Digits large enough: a plain number has at most
// 16 whole digits, a point and 9 decimals.
constexpr int MostDigits = 9;
constexpr double LargestPlain = 1e15, SmallestPlain = 1e-9;
// Up to here a number and its decimals make a whole number without losing any of them.
constexpr double LargestWhole = 0x1p52;

// Texts in a spreadsheet's pattern, where letters and signs have meanings.
std::string quoted(std::string_view text) {
    if (text.empty() || text == "-") return std::string(text);
    std::string result = "\"";
    for (const char letter : text) {
        if (letter == '"')
            result += "\"\\\"\"";  // a quote stands outside, behind a "\"
        else
            result += letter;
    }
    return result + "\"";
}
std::string quotedCurrency(const std::string& symbol) {
    if (symbol.empty() || symbol == "$") return symbol;
    // Inside "[$...]" a "]" would end the symbol and a "-" would begin a locale, so symbols with
    // either are quoted instead.
    return symbol.find_first_of("]-") == std::string::npos ? "[$" + symbol + "]" : quoted(symbol);
}

}  // namespace

// The digits of one number, before separators go in: "1234" "50", or "1" "23E+04".
struct NumberStyle::Digits {
    std::array<char, 64> characters;
    // The whole digits run from begin to wholeEnd, the rest from restBegin to end. A decimal point
    // between the two is skipped, and `end` stays 0 when there are no digits.
    std::uint8_t begin = 0, wholeEnd = 0, restBegin = 0, end = 0;
    bool isZero = false;

    std::string_view whole() const { return {&characters[begin], std::size_t(wholeEnd - begin)}; }
    std::string_view rest() const { return {&characters[restBegin], std::size_t(end - restBegin)}; }
    std::size_t size() const { return end - begin; }
    bool exist() const { return end != 0; }
    // Where separators stand among the whole digits.
    std::uint32_t groupEnds(std::uint32_t ends) const {
        // Bit n asks for a separator in front of the last n digits. The mask drops places at or
        // beyond the first digit: "123456" keeps bit 3 but loses bit 6, which would put a
        // separator in front of everything. Shifting by 32 or more would be undefined.
        const auto count = whole().size();
        return count < 32 ? ends & ((1u << count) - 1) : 0;
    }

    // A text with a decimal point.
    void split(std::size_t size, int precision) {
        end = static_cast<std::uint8_t>(size);
        const auto* const text = characters.data();
        wholeEnd = static_cast<std::uint8_t>(
            std::find_if(text, text + size, [](char c) { return c < '0' || c > '9'; }) - text);
        // to_chars writes a point only when there are decimals. "1.23E+04" splits into "1" and
        // "23E+04", "1E+04" into "1" and "E+04".
        restBegin = static_cast<std::uint8_t>(wholeEnd + (precision > 0 ? 1 : 0));
    }
};

NumberStyle::NumberStyle(const Region& region, const NumberOverrides& overrides, std::uint32_t flags) : flags_(flags) {
    const bool money = has(Currency);
    const auto setting = [&](const std::string& chosen, const char* key, const char* ofMoney, const char* nowhere) {
        // An override wins; otherwise the region answers, with separate keys for money.
        return chosen.empty() ? region.value(money ? ofMoney : key, nowhere) : chosen;
    };
    decimalSeparator_ = setting(overrides.decimalSeparator, "sDecimal", "sMonDecimalSep", ".");
    thousandsSeparator_ = setting(overrides.thousandsSeparator, "sThousand", "sMonThousandSep", ",");
    if (has(GroupDigits)) setGrouping(setting(overrides.grouping, "sGrouping", "sMonGrouping", "3;0"));
    precision_ = overrides.digits;
    // A negative number of digits leaves the choice to the region.
    if (precision_ < 0) precision_ = std::atoi(setting("", "iDigits", "iCurrDigits", "3").c_str());
    // The buffer of Digits and the zeros written into it rely on this limit.
    precision_ = std::clamp(precision_, 0, MostDigits);
    leadingZero_ = money || region.value("iLZero", "1") == "1";
    setAffixes(region, overrides);
}

void NumberStyle::setAffixes(const Region& region, const NumberOverrides& overrides) {
    AffixSymbols symbols{.negativeSign = overrides.negativeSign, .currency = overrides.currencySymbol};
    if (symbols.negativeSign.empty()) symbols.negativeSign = region.value("sNegativeSign", "-");
    if (symbols.currency.empty()) symbols.currency = region.value("sCurrency");
    // The same symbols twice: plain for texts, and quoted for the pattern, where they could
    // otherwise act as format codes.
    AffixSymbols inPattern{.negativeSign = quoted(symbols.negativeSign), .currency = quotedCurrency(symbols.currency)};

    const struct {
        std::uint32_t before, after;
        std::string symbol;
    } scales[] = {{PercentBefore, PercentAfter, "%"},
                  {ThousandsBefore, ThousandsAfter, overrides.thousandsSymbol},
                  {MillionsBefore, MillionsAfter, overrides.millionsSymbol}};
    for (const auto& [before, after, symbol] : scales) {
        // Only the first scale whose flag is set counts, in the order percent, thousands,
        // millions, the same order as in magnitudeOf().
        if (!has(before | after)) continue;
        const bool isPercent = before == PercentBefore;
        symbols.isPercent = inPattern.isPercent = isPercent;
        const auto side = has(before) ? &AffixSymbols::scaleBefore : &AffixSymbols::scaleAfter;
        // An unscaled percentage gets its "%" quoted in the pattern, so that the spreadsheet shows
        // the value as it is, just as magnitudeOf() leaves it.
        symbols.*side = symbol;
        // A plain "%" makes a spreadsheet multiply by 100.
        inPattern.*side = isPercent && !has(Unscaled) ? symbol : quoted(symbol);
        break;
    }
    const AffixRules rules(region, has(Currency));
    text_ = {rules.positive(symbols), rules.negative(symbols)};
    pattern_ = {rules.positive(inPattern), rules.negative(inPattern)};
}

// A size of 0 repeats the one before, and so does the end of the list.
void NumberStyle::setGrouping(std::string_view sizes) {
    unsigned size = 0;
    // "3;0" sets bits 3, 6, 9 and so on up to 30; "3;2;0" sets 3, 5, 7 and on.
    for (unsigned place = 0; place < 32; place += size) {
        if (place > 0) groupEnds_ |= 1u << place;
        unsigned next = 0;
        std::from_chars(sizes.data(), sizes.data() + sizes.size(), next);
        // The limit of 32 keeps `place` from overflowing on a huge size; the loop then simply
        // ends.
        if (next != 0) size = std::min(next, 32u);
        // No size so far means no grouping, and going on would never advance `place`.
        if (size == 0) return;
        // Without a ";" this removes the rest. Once the list is empty, size() - 1 wraps to the
        // largest value and the 1 added brings it back to 0, so nothing is removed.
        sizes.remove_prefix(std::min(sizes.find(';'), sizes.size() - 1) + 1);
    }
}

// ---- Digits

double NumberStyle::magnitudeOf(double value) const {
    // The sign is left to around(). As a percentage 0.25 becomes 25; in thousands 1,500,000
    // becomes 1,500.
    const double magnitude = std::fabs(value);
    if (has(Unscaled)) return magnitude;
    if (has(PercentBefore | PercentAfter)) return magnitude * 100;
    if (has(ThousandsBefore | ThousandsAfter)) return magnitude / 1e3;
    return has(MillionsBefore | MillionsAfter) ? magnitude / 1e6 : magnitude;
}

bool NumberStyle::isScientific(double magnitude) const {
    // Expects the magnitude after scaling. Exactly 1e15 is still plain, and 0 doesn't count as
    // tiny.
    return has(Scientific) || magnitude > LargestPlain ||
           (has(TinyIsScientific) && magnitude > 0 && magnitude < SmallestPlain);
}

NumberStyle::Digits NumberStyle::digitsOf(double value) const {
    Digits digits;
    const double magnitude = magnitudeOf(value);
    // Tests the scaled magnitude, since a huge percentage can overflow although its value is
    // finite. The empty result makes text() and parts() return nothing.
    if (!std::isfinite(magnitude)) return digits;
    char* const first = digits.characters.data();
    char* const last = first + digits.characters.size();
    if (isScientific(magnitude)) {
        const auto size = std::to_chars(first, last, magnitude, std::chars_format::scientific, precision_).ptr - first;
        std::replace(first, first + size, 'e', 'E');
        digits.split(static_cast<std::size_t>(size), precision_);
        // Only a true 0 loses its sign here, because scientific form keeps the leading digits of
        // even the smallest number.
        digits.isZero = magnitude == 0;
        return digits;
    }
    const double rounded = qmds::roundedMagnitude(magnitude, static_cast<unsigned>(precision_));
    // From here on the decimals no longer fit exactly into one whole number, so to_chars formats
    // the magnitude itself. isZero rightly stays false.
    if (rounded >= LargestWhole) {
        const auto* const end = std::to_chars(first, last, magnitude, std::chars_format::fixed, precision_).ptr;
        digits.split(static_cast<std::size_t>(end - first), precision_);
        return digits;
    }
    // The decimals and one digit before them are always there: zeros stand ready for small numbers.
    std::fill_n(first, precision_, '0');
    // With 2 decimals, 1234.5 is rounded to 123450 and the buffer holds "00123450"; 0.05 gives
    // "005".
    const auto* const end = std::to_chars(first + precision_, last, static_cast<std::uint64_t>(rounded)).ptr;
    const int size = static_cast<int>(end - first), least = precision_ + 1;
    digits.end = static_cast<std::uint8_t>(size);
    // Skips the spare zeros but keeps one digit before the decimals: "00123450" begins at 2 and
    // reads "1234" and "50", while "005" begins at 0 and reads "0" and "05".
    digits.begin = static_cast<std::uint8_t>(std::min(precision_, size - least));
    digits.wholeEnd = digits.restBegin = static_cast<std::uint8_t>(size - precision_);
    digits.isZero = rounded == 0;
    // A zero can stand first only when the number is below 1. Without decimals it stays, or
    // nothing would be left to show.
    if (!leadingZero_ && precision_ > 0 && first[digits.begin] == '0') ++digits.begin;
    return digits;
}

void NumberStyle::append(const Digits& digits, std::string& text) const {
    std::string_view whole = digits.whole();
    for (std::uint32_t ends = digits.groupEnds(groupEnds_); ends != 0;) {
        // The highest bit is the leftmost separator. For "1234567" with bits 6 and 3, this writes
        // "1", then "234", and leaves "567" for after the loop.
        const auto place = static_cast<std::size_t>(std::bit_width(ends) - 1);
        text += whole.substr(0, whole.size() - place);
        text += thousandsSeparator_;
        whole.remove_prefix(whole.size() - place);
        ends &= ~(1u << place);
    }
    text += whole;
    // Stands in for the point that Digits skips, in plain and scientific form alike.
    if (precision_ > 0) text += decimalSeparator_;
    text += digits.rest();
}

// ---- Texts

const NumberAffixes& NumberStyle::around(double value, const Digits& digits) const {
    // What rounds to zero gets no sign: -0.001 with 2 decimals is "0.00".
    return value < 0 && !digits.isZero ? text_.negative : text_.positive;
}

std::string NumberStyle::text(double value) const {
    std::string text;
    const Digits digits = digitsOf(value);
    if (!digits.exist()) return text;
    const auto& [before, after] = around(value, digits);
    const auto groups = static_cast<std::size_t>(std::popcount(digits.groupEnds(groupEnds_)));
    // Room for all pieces at once, so that appending them doesn't allocate again.
    text.reserve(before.size() + digits.size() + groups * thousandsSeparator_.size() + decimalSeparator_.size() +
                 after.size());
    text += before;
    append(digits, text);
    text += after;
    return text;
}

NumberParts NumberStyle::parts(double value) const {
    const Digits digits = digitsOf(value);
    if (!digits.exist()) return {};
    const auto& [before, after] = around(value, digits);
    // The three parts in a row equal what text() returns for the same value.
    NumberParts parts{before, {}, after};
    append(digits, parts.digits);
    return parts;
}

std::string NumberStyle::digitPattern(double value) const {
    const bool scientific = isScientific(magnitudeOf(value));
    // "#" hides a zero before the decimals, as digitsOf() does; scientific form and numbers
    // without decimals keep their digit.
    std::string pattern = leadingZero_ || scientific || precision_ == 0 ? "0" : "#";
    // With 2 decimals this gives "#,##0.00", whatever the region's group sizes are.
    if (groupEnds_ != 0 && !scientific) pattern.insert(0, "#,##");
    if (precision_ > 0) pattern += "." + std::string(static_cast<std::size_t>(precision_), '0');
    if (scientific) return pattern + "E+00";
    // Each "," at the end divides by 1,000.
    if (has(Unscaled | PercentBefore | PercentAfter)) return pattern;
    if (has(ThousandsBefore | ThousandsAfter)) return pattern + ",";
    return has(MillionsBefore | MillionsAfter) ? pattern + ",," : pattern;
}

std::string NumberStyle::pattern(double value) const {
    const std::string digits = digitPattern(value);
    const auto& [positive, negative] = pattern_;
    std::string result = positive.before + digits + positive.after;
    const std::string second = negative.before + digits + negative.after;
    // Must come before "_)" is added, or the comparison would no longer hold. "0.00" with "-0.00"
    // needs just the one section.
    if (second == "-" + result) return result;  // as spreadsheets do by themselves
    // Leaves room for the bracket, so that the digits of all numbers stand in line.
    if (second.find('(') != std::string::npos) result += "_)";
    // The first section is for positive numbers and zero, the second for negative ones, as in
    // "$0.00_);($0.00)".
    return result + ";" + second;
}

}  // namespace support
