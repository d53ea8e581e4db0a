/*
 * Decides by a cell's format whether its number means a day, a time or just a number, and makes
 * the value to show. The kind comes from shownBy for a format's text or from shownByBuiltIn for
 * its number, and shownAs then applies it.
 */
#include "builder/access/excelformats.h"

#include <cctype>
#include <cmath>
#include <cstdio>

namespace tables {
namespace {

Value timeOf(double day) {
    constexpr std::int64_t SecondsOfDay = 86400;
    // Taking the floor makes negative days work too: -0.25 gives 0.75, so 18:00:00. The remainder
    // turns a time rounded up to 86400 seconds into 00:00:00.
    const std::int64_t seconds = std::llround((day - std::floor(day)) * SecondsOfDay) % SecondsOfDay;
    char text[16];
    std::snprintf(text, sizeof text, "%02d:%02d:%02d", static_cast<int>(seconds / 3600),
                  static_cast<int>(seconds / 60 % 60), static_cast<int>(seconds % 60));
    return std::string(text);
}

}  // namespace

// What stands in quotes or brackets, or behind a sign that takes the next character as it is, doesn't count.
Shows shownBy(std::string_view format) {
    char end = 0;
    bool hasTime = false;
    for (std::size_t at = 0; at < format.size(); ++at) {
        const char byte = static_cast<char>(std::tolower(static_cast<unsigned char>(format[at])));
        if (end)
            end = byte == end ? '\0' : end;
        else if (byte == '"' || byte == '[')
            end = byte == '[' ? ']' : '"';
        else if (byte == '\\' || byte == '_' || byte == '*')
            ++at;
        else if (byte == 'd' || byte == 'y')
            return Shows::Day;
        else
            hasTime = hasTime || byte == 'h' || byte == 's';
    }
    // An "m" alone decides nothing, as it can be month or minute: "mm:ss" is a time by its "s".
    return hasTime ? Shows::Time : Shows::Number;
}
Shows shownByBuiltIn(std::uint16_t format) {
    if ((format >= 14 && format <= 17) || format == 22) return Shows::Day;
    return (format >= 18 && format <= 21) || format == 45 || format == 47 ? Shows::Time : Shows::Number;
}

Value shownAs(Shows shows, double number, bool isFrom1904) {
    // Negated so that NaN also stays a number and never reaches the casts below.
    if (shows == Shows::Number || !(std::fabs(number) < 1e7)) return number;
    if (shows == Shows::Time) return timeOf(number);
    constexpr std::int64_t DaysTo1904 = 1462;
    return dateOfCell(static_cast<std::int64_t>(std::floor(number)) + (isFrom1904 ? DaysTo1904 : 0));
}

}  // namespace tables
