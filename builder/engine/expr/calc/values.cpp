/*
 * Turns texts into numbers and dates, scales numbers by powers of ten and writes numbers as text.
 * ParseSourceNumber tries a quick exact way first and leaves what that refuses to a slower reader,
 * which knows thousands signs, exponents and trailing signs. Dates take one path: a time is cut
 * off, the rest falls into groups of digits, and an order such as "DMY" says what they mean,
 * giving year * 10000 + month * 100 + day. The inner readers report failure as an empty optional
 * or false, which the outer functions turn into a status or flag and the value 0.
 */
#include "builder/engine/expr/calc/values.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <limits>
#include <optional>

#include "builder/language/outcome.h"
#include "builder/language/preferences.h"
#include "platform/text/separators.h"
#include "platform/text/text.h"

namespace calc {
namespace {

constexpr std::size_t LongestNumber = 254;
// Must not exceed ExactPowers, since ScaleDouble checks a scale only against this before it
// indexes Powers.
constexpr int LargestScale = 16;

// Powers of ten that a double holds exactly.
constexpr int ExactPowers = 22;
// 5^22 still fits in the 53 bits of a double, 5^23 does not, so the table ends here.
constexpr std::array<double, ExactPowers + 1> Powers{1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                                     1e8,  1e9,  1e10, 1e11, 1e12, 1e13, 1e14, 1e15,
                                                     1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};

bool isBlank(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}
bool isDigit(char c) {
    return static_cast<unsigned char>(c - '0') <= 9;
}

std::string_view withoutBlanks(std::string_view text) {
    while (!text.empty() && isBlank(text.front())) text.remove_prefix(1);
    while (!text.empty() && isBlank(text.back())) text.remove_suffix(1);
    return text;
}

// The short way for most numbers: digits with at most one decimal point, few enough that digits and power of ten are
// exact and one operation rounds right.
std::optional<double> parsePlain(std::string_view text, int scale, NumberSeparators separators) {
    const char* at = text.data();
    const char* const end = at + text.size();
    const bool negative = at != end && *at == '-';
    at += negative;
    // Sixteen characters stay below 10^16, so digits can't overflow.
    if (end - at > 16) return {};
    std::uint64_t digits = 0;
    const char* point = nullptr;
    std::ptrdiff_t count = end - at;
    for (; at != end; ++at) {
        const auto digit = static_cast<unsigned char>(*at - '0');
        if (digit <= 9) {
            digits = digits * 10 + digit;
        } else if (*at == separators.decimalPoint && !point) {
            point = at;
            --count;
        } else {
            return {};
        }
    }
    if (count == 0 || digits > std::uint64_t{1} << 53) return {};
    // "-12.75" has the digits 1275 and two places behind the point, so the exponent is -2 and 1275
    // is divided by 100. Multiplying by 0.01 would round twice, as no double holds 0.01 exactly.
    const int exponent = scale - (point ? static_cast<int>(end - point) - 1 : 0);
    if (exponent < -ExactPowers || exponent > ExactPowers) return {};
    double value = static_cast<double>(digits);
    value = exponent < 0 ? value / Powers[static_cast<std::size_t>(-exponent)]
                         : value * Powers[static_cast<std::size_t>(exponent)];
    return negative ? -value : value;
}

// Reads the exponent behind its letter; nothing when it is no number or too large.
std::optional<std::int32_t> parseExponent(const char* at, const char* end) {
    // from_chars takes a minus but no plus, so the plus is stepped over here; without the second
    // test "+-5" would pass as -5.
    if (at != end && *at == '+' && ++at != end && *at == '-') return {};
    std::int32_t exponent = 0;
    const auto [stop, failure] = std::from_chars(at, end, exponent);
    return failure == std::errc{} && stop == end ? std::optional(exponent) : std::nullopt;
}

// Whether the thousands signs of a number are some: one to three digits before the first one, no 0 in front, two (as in
// India) or three between them, three behind the last one. "47,90" in a file with decimal points has a decimal comma,
// and so has "0,125": they must not count as 4790 and 125.
bool hasSoundThousands(std::string_view text, NumberSeparators separators) {
    if (text.find(separators.thousands) == text.npos) return true;
    if (text.starts_with('+') || text.starts_with('-')) text.remove_prefix(1);
    for (bool isFirst = true;; isFirst = false) {
        const std::size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
        const bool isLast = digits == text.size() || text[digits] != separators.thousands;
        // "12,34,567.5" passes with groups of 2, 2 and 3 digits; "12,34" fails because its last
        // group has two. text[0] is read only once there is at least one digit.
        if (isFirst ? digits < 1 || digits > 3 || text[0] == '0' : digits != 3 && (isLast || digits != 2)) return false;
        text.remove_prefix(digits + !isLast);
        // Refuses a thousands sign behind the decimal point, as in "1.23,456".
        if (isLast) return text.find(separators.thousands) == text.npos;
    }
}

// With the plain ones in place of all other blanks or apostrophes.
std::string_view withPlainThousands(std::string_view text, char thousands, std::array<char, LongestNumber>& buffer) {
    // The result may be a view into buffer, so buffer must outlive it. Texts that don't fit come
    // back unchanged.
    if ((thousands != ' ' && thousands != '\'') || text.size() > buffer.size()) return text;
    std::size_t size = 0;
    while (!text.empty()) {
        const auto [sign, bytes] = platform::plainSign(text);
        const bool isThousands = sign == thousands;
        buffer[size++] = isThousands ? sign : text.front();
        text.remove_prefix(isThousands ? bytes : 1);
    }
    return {buffer.data(), size};
}

std::optional<double> parseAny(std::string_view text, int scale, NumberSeparators separators) {
    std::array<char, LongestNumber + 16> buffer;  // room for a new exponent
    char* end = buffer.data();
    const bool hasThousands = separators.thousands != '\0' && separators.thousands != separators.decimalPoint;
    // Must come before the loop, which drops the signs and with them the limits of the groups.
    if (hasThousands && !hasSoundThousands(text, separators)) return {};
    for (const char c : text) {
        if (hasThousands && c == separators.thousands) continue;
        if (c == '.' && separators.decimalPoint != '.') return {};  // neither of the two
        if (end == buffer.data() + LongestNumber) return {};
        *end++ = c == separators.decimalPoint ? '.' : c == 'D' || c == 'd' || c == 'e' ? 'E' : c;
    }
    const char* begin = buffer.data();
    bool negative = false;
    if (begin == end) return {};
    // Only one sign is taken, in front or else behind. "-12-" keeps its last minus, where
    // from_chars then stops short of the end.
    if (*begin == '+' || *begin == '-')
        negative = *begin++ == '-';
    else if (end[-1] == '+' || end[-1] == '-')
        negative = *--end == '-';
    if (begin == end || (!isDigit(*begin) && *begin != '.')) return {};  // also refuses "inf" and "nan"

    // Without an exponent letter is end and the whole number is searched for a digit other than 0;
    // with one, the digits of the exponent don't count.
    char* letter = std::find(buffer.data(), end, 'E');
    const bool isZero =
        std::none_of(begin, static_cast<const char*>(letter), [](char c) { return c >= '1' && c <= '9'; });
    // The scale goes into the exponent so that from_chars does the only rounding; scaling the
    // finished value could round a second time.
    if (scale != 0) {
        std::int32_t exponent = 0;
        if (letter != end) {
            const auto written = parseExponent(letter + 1, end);
            if (!written || __builtin_add_overflow(*written, scale, &exponent)) return {};
        } else {
            exponent = scale;
        }
        *letter = 'E';
        // The letter and the at most 11 characters of a 32-bit exponent fit in the 16 spare bytes.
        end = std::to_chars(letter + 1, buffer.data() + buffer.size(), exponent).ptr;
    }
    double value = 0;
    const auto [stop, failure] = std::from_chars(begin, static_cast<const char*>(end), value);
    // Leftover characters are refused before zero is accepted, or "0x10" would be 0. Zero in turn
    // must leave before the last check, because isnormal(0) is false.
    if (stop != end) return {};
    if (isZero) return 0;
    if (failure != std::errc{} || !std::isnormal(value)) return {};  // too large or too small
    return negative ? -value : value;
}

}  // namespace

void SetNumberSeparators(char thousands, char decimalPoint) {
    sourceSeparators = {thousands, decimalPoint};
}

double ParseSourceNumber(std::string_view text, int scale, Status& status, NumberSeparators separators) {
    std::optional<double> value = parsePlain(text, scale, separators);
    if (!value) {
        std::array<char, LongestNumber> buffer;
        // Other blanks become plain ones first, so that a no-break space at the end is stripped
        // too. text may now point into buffer, which therefore has to live until parseAny is done.
        text = withoutBlanks(withPlainThousands(text, separators.thousands, buffer));
        if (text.empty()) {
            status = Status::Null;
            return 0;
        }
        value = parseAny(text, scale, separators);
    }
    status = value ? Status::Ok : Status::Error;
    return value.value_or(0);
}

double ScaleDouble(double value, int scale, Status& status) {
    status = Status::Ok;
    // Comes before the range check, so 0 with scale 17 is Ok here but an error in ScaleLong.
    if (value == 0 || scale == 0) return value;
    if (scale >= -LargestScale && scale <= LargestScale) {
        const double scaled = scale < 0 ? value / Powers[static_cast<std::size_t>(-scale)]
                                        : value * Powers[static_cast<std::size_t>(scale)];
        // Refuses infinity and also subnormal results, which have lost digits.
        if (std::isnormal(scaled)) return scaled;
    }
    status = Status::Error;
    return 0;
}

std::int32_t ScaleLong(std::int32_t value, int scale, Status& status) {
    constexpr int Digits = std::numeric_limits<std::int32_t>::digits10;
    status = Status::Ok;
    if (scale < -LargestScale || scale > LargestScale) {
        status = Status::Error;
        return 0;
    }
    // 10^10 is larger than any 32-bit value, so from scale -10 down the quotient is 0.
    if (value == 0 || scale < -Digits) return 0;
    std::int32_t factor = 1, scaled = 0;
    // Stops at 10^9, the last power that fits. A larger scale fails below, as even 1 * 10^10 is
    // too large.
    for (int i = 0; i < std::min(std::abs(scale), Digits); ++i) factor *= 10;
    if (scale < 0) return value / factor;
    if (scale <= Digits && !__builtin_mul_overflow(value, factor, &scaled)) return scaled;
    status = Status::Error;
    return 0;
}

std::string numberText(double value) {
    // The fixed form needs at most 109 characters: a sign, 101 digits, the point and six places.
    std::array<char, 160> buffer;
    const bool huge = std::abs(value) > 1e100;
    const auto written = huge ? std::to_chars(buffer.begin(), buffer.end(), value, std::chars_format::general, 100)
                              : std::to_chars(buffer.begin(), buffer.end(), value, std::chars_format::fixed, 6);
    std::string_view text(buffer.data(), static_cast<std::size_t>(written.ptr - buffer.data()));
    // The form with an exponent is not trimmed, or "1.5e+200" would become "1.5e+2".
    if (!huge) text = text.substr(0, TrimNumberText(text));
    return std::string(text == "-0" ? "0" : text);
}

std::size_t TrimNumberText(std::string_view text) {
    // Without a point the zeros count, as in 100. With one, the loop ends at the point at the
    // latest, and "5." then loses that too.
    if (text.find('.') == text.npos) return text.size();
    while (text.back() == '0') text.remove_suffix(1);
    return text.size() - (text.back() == '.');
}

// ---- Dates

namespace {

struct DateParts {
    std::uint32_t year = 0, month = 0, day = 0;
};

// Reads what one part has, a year or two digits. More digits must be zeros in front.
bool place(DateParts& date, char position, std::string_view digits, int centuryBreak) {
    // Goes by the written length: "0001" is year 1, but "01" is 2001 with a century break of 20.
    const bool hasCentury = digits.size() > 2;
    for (; digits.size() > (position == 'Y' ? 4 : 2); digits.remove_prefix(1))
        if (digits.front() != '0') return false;
    std::uint32_t value = 0;
    for (const char c : digits) value = value * 10 + static_cast<std::uint32_t>(c - '0');
    // Any position but M and Y sets the day, even the blank of "MY ", by which parseDate hands
    // over the "01" it has added.
    if (position == 'M')
        date.month = value;
    else if (position != 'Y')
        date.day = value;
    else if (hasCentury)
        date.year = value;
    else
        date.year = value + (static_cast<int>(value) < centuryBreak ? 2000 : 1900);
    return true;
}

// Cuts one run of digits into parts, from its end.
bool split(DateParts& date, std::string_view order, std::string_view digits, int centuryBreak) {
    const std::size_t others =
        2 * static_cast<std::size_t>(std::count_if(order.begin(), order.end(),
                                                   [](char position) { return position == 'M' || position == 'D'; }));
    // Month and day take two digits each and the year gets the rest, up to four: 2 for "311299"
    // and 4 for "31121999" with DMY.
    const std::size_t yearDigits = digits.size() > others ? std::min<std::size_t>(digits.size() - others, 4) : 1;
    // Going from the end lets the first part be short: "50312" with YMD gives day 12, month 03 and
    // year 5.
    for (std::size_t i = order.size(); i-- > 0;) {
        if (order[i] == ' ') continue;
        const std::size_t count = std::min(digits.size(), order[i] == 'Y' ? yearDigits : 2);
        if (!place(date, order[i], digits.substr(digits.size() - count), centuryBreak)) return false;
        digits.remove_suffix(count);
    }
    // Only zeros may be left over: "0002003" is the year 2003, "12003" is refused.
    return digits.find_first_not_of('0') == digits.npos;
}

// The two digits of the month whose name the text begins with; empty when there is none.
std::string_view monthDigits(std::string_view name) {
    // Filled once, at the first call. The ids of the twelve messages must follow ShortJanuary in
    // the order of the months.
    static const std::array<std::string, 12> names = [] {
        std::array<std::string, 12> upper;
        for (std::size_t i = 0; i < upper.size(); ++i)
            upper[i] = platform::toUpper(
                language::LoadStringT(MessageId(static_cast<int>(MessageId::ShortJanuary) + static_cast<int>(i))));
        return upper;
    }();
    constexpr std::string_view Digits = "010203040506070809101112";
    const std::string upper = platform::toUpper(name);
    // A name only has to begin with the short one, so "December" matches "DEC". The result views a
    // literal and stays valid.
    for (std::size_t i = 0; i < names.size(); ++i)
        if (upper.starts_with(names[i])) return Digits.substr(i * 2, 2);
    return {};
}

// Bytes from 0x80 on belong to longer characters; as letters they keep a month's name with an
// accent in one group.
bool isLetter(char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || static_cast<unsigned char>(c) >= 0x80;
}

// The date of "2024-01-31 12:30:00" or "2024-01-31T12:30Z": what changes with the hour is no other day.
std::string_view withoutTime(std::string_view text) {
    const std::size_t colon = text.find(':');
    if (colon == text.npos) return text;
    // Goes back over one or two digits. In "2004-03-05 23:59" the colon is at 13 and the hour at
    // 11, so the date ends before 10, where the blank is. If a check fails, the whole text goes on
    // to digitGroups.
    std::size_t hour = colon;
    while (hour > 0 && colon - hour < 2 && isDigit(text[hour - 1])) --hour;
    const bool isBehindDate = hour != colon && hour > 1 && (isBlank(text[hour - 1]) || text[hour - 1] == 'T');
    const std::string_view behind = text.substr(colon + 1);
    const bool hasMinutes = behind.size() >= 2 && isDigit(behind[0]) && isDigit(behind[1]);
    const bool isTime = behind.find_first_not_of("0123456789:.,+- AMPZampz") == behind.npos;
    return isBehindDate && hasMinutes && isTime ? text.substr(0, hour - 1) : text;
}

// The runs of digits in a text, and months' names as digits.
struct DigitGroups {
    std::array<std::string_view, 4> texts{};  // more than three never make a date
    std::size_t count = 0;
};

// None when they can't make a date.
std::optional<DigitGroups> digitGroups(std::string_view text, bool hasMonths) {
    DigitGroups found;
    auto& [groups, count] = found;
    for (std::size_t i = 0; i < text.size();) {
        const std::size_t begin = i;
        while (i < text.size() && isDigit(text[i])) ++i;
        const bool isName = i == begin;
        while (isName && i < text.size() && isLetter(text[i])) ++i;
        if (i == begin) {
            ++i;
            continue;
        }
        groups[count] = text.substr(begin, i - begin);
        if (isName) {
            if (!hasMonths) return {};
            groups[count] = monthDigits(groups[count]);
            if (groups[count].empty()) return {};
            // A month's name alone would otherwise be filled up with "01" and pass as a date.
            if (count == 0 && text.find_first_of("0123456789") == text.npos) return {};
        }
        // Leaving at the fourth group also keeps the next write inside the array.
        if (++count == groups.size()) return {};
    }
    if (count == 0) return {};
    return found;
}

std::optional<std::uint32_t> parseDate(std::string_view text, std::string_view order, int centuryBreak) {
    text = withoutTime(text);
    // Zeros alone mean date 0 and no error. An empty text goes on and fails for want of a group.
    if (!text.empty() && text.find_first_not_of('0') == text.npos) return 0;
    auto found = digitGroups(text, order.find('M') != order.npos);
    if (!found) return {};
    auto& [groups, count] = *found;
    // The number of parts in front of the first blank: 3 for "YMD", 2 for "YM ", 1 for "Y  ".
    const std::size_t given = order.find(' ') == order.npos ? 3 : order.find(' ');
    if (count > given) return {};
    // "199912" with "YM " gets "01" as its day here and so arrives below with two groups.
    for (std::size_t part = given; part < 3; ++part) groups[count++] = "01";

    DateParts date;
    bool good = true;
    if (count == 1) {
        std::uint32_t whole = 0;
        const std::string_view digits = groups[0];
        // Only a full order gets here, since shorter ones have been filled up. Eight digits that
        // are a real date count as year, month and day whatever the order; 31121999 would have
        // month 19 and is split by the order instead.
        if (digits.size() > 7 && std::from_chars(digits.begin(), digits.end(), whole).ec == std::errc{} &&
            !IsInvalidDate(whole))
            return whole;
        good = split(date, order, digits, centuryBreak);
    } else if (count == 2 && given < 3) {
        good = split(date, order, groups[0], centuryBreak) && place(date, 'D', groups[1], centuryBreak);
    } else if (count == 2) {
        good = place(date, order[0], groups[0], centuryBreak) && split(date, order.substr(1), groups[1], centuryBreak);
    } else if (given == 1) {
        good = split(date, order, groups[0], centuryBreak);
        // Placing by the order would set the day from both blanks of "Y  " and leave the month 0.
        date.month = date.day = 1;
    } else {
        for (std::size_t i = 0; i < 3 && good; ++i) good = place(date, order[i], groups[i], centuryBreak);
    }
    if (!good) return {};
    // The calendar is not checked, so 19990230 comes out as written.
    return date.year * 10000 + date.month * 100 + date.day;
}

}  // namespace

// Checks month and day but puts no limit on the year. Days below 29 exist in every month, so the
// length of the month matters only from there on.
bool IsInvalidDate(std::uint32_t date) {
    const std::uint32_t year = date / 10000, month = date / 100 % 100, day = date % 100;
    if (month < 1 || month > 12 || day < 1) return true;
    if (day < 29) return false;
    if (month == 2) return day > 29 || year % 4 != 0 || (year % 100 == 0 && year % 400 != 0);
    return day > (month == 4 || month == 6 || month == 9 || month == 11 ? 30u : 31u);
}

std::uint32_t ParseDateText(std::string_view text, std::string_view order, int centuryBreak, bool& error) {
    const auto date = parseDate(text, order, centuryBreak);
    error = !date;
    return date.value_or(0);
}
std::uint32_t ParseDateText(std::string_view text, std::string_view order, bool& error) {
    return ParseDateText(text, order, language::GetPrefStructPtr()->centuryBreak, error);
}

// error is written only on failure and otherwise keeps what it had, while status is set on every
// path.
std::uint32_t parseOrdered(std::string_view text, std::string_view order, Outcome& error, Status& status) {
    while (text.ends_with(' ')) text.remove_suffix(1);
    if (text.empty()) {
        status = Status::Null;
        return 0;
    }
    bool wrong = false;
    const std::uint32_t date = ParseDateText(text, order, wrong);
    status = wrong ? Status::Error : Status::Ok;
    if (wrong) error = MessageId::DateInvalid;
    return date;
}

std::uint32_t ParseSlotDate(std::string_view text, DateInput format, Outcome& error, Status& status) {
    constexpr std::array<std::string_view, 6> Orders{"YMD", "DMY", "MDY", "YM ", "MY ", "Y  "};
    // A format before Ymd wraps to a huge index, so one comparison refuses both sides. Orders must
    // follow the values of DateInput from Ymd on.
    const std::size_t index = static_cast<std::size_t>(format) - static_cast<std::size_t>(DateInput::Ymd);
    if (index < Orders.size()) return parseOrdered(text, Orders[index], error, status);
    error = {MessageId::InternalError, "156"};
    status = Status::Error;
    return 0;
}

std::string_view predefinedOrder(std::uint32_t number, std::size_t textLength) {
    // Number 0 leaves only the length to go by: "03-12" has 5 characters and counts as year and
    // month. Otherwise 199912 gives "YM ", 500101 "YMD", and from 991231 on the order is empty;
    // that one must not reach ParseDateText, which indexes its positions.
    if (number == 0) return textLength < 8 ? "YM " : "YMD";
    return number <= 205011 ? "YM " : number < 991231 ? "YMD" : "";
}

}  // namespace calc
