/*
 * Turns calendar parts, day counts and cell values into the forms that the formats share, and
 * picks the reader for a format. dateOfDay ends in dateOf, so both follow the same rules for
 * numbers and validity. openTableFile hands the path to the opener of the format and returns its
 * result or failure as it comes.
 */
#include "builder/access/tablefile.h"

#include <chrono>

#include "builder/access/formats.h"
#include "platform/text/text.h"

namespace tables {

// A day that the calendar lacks keeps its number and is marked invalid: 2003, 2, 30 gives
// 20030230. Parts that don't fit into the eight digits give NoDate.
Date dateOf(int year, int month, int day) {
    constexpr unsigned Largest = 99;
    // As unsigned a negative month or day is huge, so one comparison catches both ends.
    if (year < 0 || year > 9999 || static_cast<unsigned>(month) > Largest || static_cast<unsigned>(day) > Largest)
        return NoDate;
    const std::chrono::year_month_day date{std::chrono::year(year), std::chrono::month(static_cast<unsigned>(month)),
                                           std::chrono::day(static_cast<unsigned>(day))};
    return {year * 10000 + month * 100 + day, date.ok() && year > 0};
}

Date dateOfDay(std::int64_t daysSince1970) {
    // Keeps the day count within what the calendar types can hold; years outside 0 to 9999 are
    // left to dateOf.
    constexpr std::int64_t FarAway = 4'000'000;
    if (daysSince1970 < -FarAway || daysSince1970 > FarAway) return NoDate;
    const std::chrono::year_month_day date{std::chrono::sys_days(std::chrono::days(daysSince1970))};
    return dateOf(static_cast<int>(date.year()), static_cast<int>(static_cast<unsigned>(date.month())),
                  static_cast<int>(static_cast<unsigned>(date.day())));
}

std::string textOf(const Value& value) {
    if (const auto* text = std::get_if<std::string>(&value)) return *text;
    if (const auto* whole = std::get_if<std::int64_t>(&value)) return std::to_string(*whole);
    if (const auto* date = std::get_if<Date>(&value)) return std::to_string(date->number);
    const auto* number = std::get_if<double>(&value);
    return number ? platform::numberText(*number + 0.0) : std::string();  // never "-0"
}

Result<std::unique_ptr<TableFile>> openTableFile(TableFormat format, const std::string& path) {
    switch (format) {
        case TableFormat::Dbf:
            return openFolder(path, openDbf);
        case TableFormat::Paradox:
            return openFolder(path, openParadox);
        case TableFormat::Access:
            return openAccess(path);
        case TableFormat::AccessQueries:
            return openAccessQueries(path);
        case TableFormat::Excel:
            return openExcel(path);
        case TableFormat::Lotus:
            return openLotus(path);
    }
    // Reached by a value outside the enumeration.
    return platform::fail(std::string());
}

}  // namespace tables
