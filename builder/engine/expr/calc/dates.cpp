/*
 * Converts dates like 20240301 to running day numbers and back, and finds the year, quarter, month
 * or week of a date under a calendar's settings. Calendar::period() splits the work: calendar
 * years go by month counts and the rule for partial weeks, lunar years by whole weeks walked from
 * the year start. Both compute on day numbers and turn the ends back into dates. code() keeps its
 * results in a table in the calendar, while the number functions at the end serve the printing of
 * labels through FormatDate().
 */
#include "builder/engine/expr/calc/dates.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>

#include "builder/engine/expr/calc/values.h"
#include "builder/language/preferences.h"

namespace calc {
namespace {

constexpr int DaysOfWeek = 7;

// The rest of a negative value is negative in C++, so it is lifted: -1 by 7 gives 6. Days before
// 1900 and month differences below 0 need this. `by` has to be positive.
int floorMod(int value, int by) {
    const int rest = value % by;
    return rest < 0 ? rest + by : rest;
}

}  // namespace

// Day 1 is 1900/01/01, a Monday, so the rest by 7 is the weekday with Sunday as 0. The date isn't
// checked here; callers have to pass a real one.
std::int32_t dayNumber(std::uint32_t date) {
    // Counts from March, so that a leap day is the last one of its year.
    const auto month = static_cast<std::int32_t>(date / 100 % 100);
    // January and February belong to the year that began in the March before.
    const std::int32_t year = static_cast<std::int32_t>(date / 10000) - (month <= 2);
    // (153 * m + 2) / 5 is the number of days before month m, with March as 0: 0, 31, 61, 92 and
    // so on.
    const std::int32_t days = (153 * (month + (month > 2 ? -3 : 9)) + 2) / 5 + static_cast<std::int32_t>(date % 100);
    // For 20240301 that is 738760 + 506 - 20 + 5 + 1 - 693901 = 45351.
    return year * 365 + year / 4 - year / 100 + year / 400 + days - 693901;
}

std::uint32_t dateOfDay(std::int32_t day) {
    constexpr std::uint32_t DaysOf400Years = 146097;
    // Makes 0000/03/01 day 0. An earlier day would wrap around in the unsigned type.
    const auto days = static_cast<std::uint32_t>(day + 693900);
    const std::uint32_t era = days / DaysOf400Years, inEra = days % DaysOf400Years;
    // Takes out the leap days before dividing by 365. The last term keeps day 146096, the leap day
    // that closes the 400 years, in year 399 instead of a year 400.
    const std::uint32_t year = (inEra - inEra / 1460 + inEra / 36524 - inEra / 146096) / 365;
    const std::uint32_t inYear = inEra - (365 * year + year / 4 - year / 100);
    const std::uint32_t fromMarch = (5 * inYear + 2) / 153;
    const std::uint32_t month = fromMarch < 10 ? fromMarch + 3 : fromMarch - 9;
    // Undoes the shift to March. Day 45351 is day 8766 of era 5, so year 24 and day 0 from March:
    // 20240301.
    return (era * 400 + year + (month <= 2)) * 10000 + month * 100 + inYear - (153 * fromMarch + 2) / 5 + 1;
}

std::uint32_t DateAddDays(std::uint32_t date, std::int32_t days) {
    return dateOfDay(dayNumber(date) + days);
}

unsigned weekday(std::uint32_t date) {
    return static_cast<unsigned>(floorMod(dayNumber(date), DaysOfWeek));
}

unsigned daysInMonth(std::uint32_t date) {
    // Tries 31 downwards until the day exists. The day within `date` plays no part and may be 0,
    // as in 20240200; at 28 the search stops in any case.
    unsigned days = 31;
    while (days > 28 && IsInvalidDate(date / 100 * 100 + days)) --days;
    return days;
}

std::uint32_t today() {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    // The day is the one in local time. The C library counts years from 1900 and months from 0.
    return static_cast<std::uint32_t>((local.tm_year + 1900) * 10000 + (local.tm_mon + 1) * 100 + local.tm_mday);
}

std::uint32_t dateInRange(std::uint32_t date, std::uint32_t from, std::uint32_t to) {
    // Has to come before the comparisons, or 0 would be taken for an early date.
    if (date == 0 || IsInvalidDate(date)) return InvalidDate;
    return date > to ? LateDate : date < from ? EarlyDate : date;
}

Outcome DateVerifyYearStartDay(std::uint32_t yearStart, unsigned weekStart, unsigned& found) {
    // Set on success as well as on failure.
    found = weekday(yearStart);
    return found == weekStart ? MessageId::None : MessageId::YearAndWeekStartDiffer;
}

// Tells whether two year starts agree from the level `meeting` down, that is, whether its periods
// begin on the same days in both calendars. The differences may be negative; a rest of 0 means the
// same either way.
Outcome checkYearStarts(DateFunction meeting, std::uint32_t yearStart, std::uint32_t otherYearStart) {
    const auto month = [](std::uint32_t date) { return static_cast<int>(date / 10000 * 12 + date / 100 % 100); };
    const int days = dayNumber(yearStart) - dayNumber(otherYearStart);
    const bool sameDay = yearStart % 100 == otherYearStart % 100;
    bool together = true;
    switch (meeting) {
        case DateFunction::Quarter:
            // 20240401 and 20230101 lie 15 months apart and fit; a start in February would not.
            together = sameDay && (month(yearStart) - month(otherYearStart)) % 3 == 0;
            break;
        case DateFunction::Month:
            together = sameDay;
            break;
        case DateFunction::LunarMonth:
            // Lunar months have four weeks here, while the patterns below repeat with each quarter
            // of 13 weeks, or 91 days.
            together = days % 28 == 0;
            break;
        case DateFunction::Week:
            together = days % DaysOfWeek == 0;
            break;
        case DateFunction::LunarQuarter:
        case DateFunction::LunarMonth445:
        case DateFunction::LunarMonth454:
        case DateFunction::LunarMonth544:
            together = days % 91 == 0;
            break;
        default:
            break;
    }
    return together ? MessageId::None : MessageId::YearStartIntervalInvalid;
}

YearKind yearKind(DateFunction function) {
    switch (function) {
        case DateFunction::Year:
        case DateFunction::Quarter:
        case DateFunction::Month:
            return YearKind::Calendar;
        case DateFunction::LunarYear:
        case DateFunction::LunarQuarter:
        case DateFunction::LunarMonth:
        case DateFunction::LunarMonth445:
        case DateFunction::LunarMonth454:
        case DateFunction::LunarMonth544:
            return YearKind::Lunar;
        // Weeks and days fit into either kind of year, and so does a level that isn't used.
        default:
            return YearKind::Any;
    }
}

// ---- Calendar years

namespace {

// Months as numbers, which count on over the years.
int monthIndex(std::uint32_t date) {
    // January 2024 is 24288. firstDate() turns the number back into the first of that month.
    return static_cast<int>(date / 10000 * 12 + date / 100 % 100) - 1;
}
std::uint32_t firstDate(int month) {
    return static_cast<std::uint32_t>(month / 12 * 10000 + (month % 12 + 1) * 100 + 1);
}
std::int32_t firstDay(int month) {
    return dayNumber(firstDate(month));
}

// Months of a period; 0 when it isn't made of months.
int monthsOf(DateFunction function) {
    return function == DateFunction::Year      ? 12
           : function == DateFunction::Quarter ? 3
           : function == DateFunction::Month   ? 1
                                               : 0;
}

bool splitsWeeks(PartialWeek rule) {
    return rule == PartialWeek::Split || rule == PartialWeek::SplitIfGreater;
}

}  // namespace

std::int32_t Calendar::weekStartOf(std::int32_t day) const {
    // weekStart is numbered like weekday(). With Monday, 1, the Friday 45351 goes back
    // floorMod(45350, 7) = 4 days to 45347.
    return day - floorMod(day - static_cast<int>(settings_.weekStart), DaysOfWeek);
}

// Tells whether a week across two months is divided; daysInOldMonth is how many of its days lie in
// the earlier one. SplitIfGreater divides when both sides have two days or more, so 2 to 5. The
// rules without a case of their own also let months begin on their first day.
bool Calendar::weekIsSplit(int daysInOldMonth) const {
    switch (settings_.partialWeek) {
        case PartialWeek::First:
        case PartialWeek::Last:
        case PartialWeek::Largest:
            return false;
        case PartialWeek::SplitIfGreater:
            return daysInOldMonth > 1 && daysInOldMonth < DaysOfWeek - 1;
        default:
            return true;
    }
}

// Asked for weeks that stay whole. Without a fixed side the greater part decides: three old days
// or fewer leave at least four in the new month.
bool Calendar::weekJoinsNewMonth(int daysInOldMonth) const {
    return settings_.partialWeek == PartialWeek::Last ||
           (settings_.partialWeek != PartialWeek::First && daysInOldMonth < 4);
}

// Where a month begins, with the weeks that the rule gives it.
std::int32_t Calendar::monthStart(int month) const {
    // March 2024 begins on a Friday. With weeks from Monday, four days are old: Largest starts
    // March on 4 March, Last on 26 February.
    const std::int32_t first = firstDay(month), week = weekStartOf(first);
    if (first == week || weekIsSplit(first - week)) return first;
    return weekJoinsNewMonth(first - week) ? week : week + DaysOfWeek;
}

int Calendar::monthOf(std::int32_t day) const {
    const int month = monthIndex(dateOfDay(day));
    // The rule moves a border by less than a week, so a day can only fall to a neighbouring month.
    // Under Largest in that example, 1 March belongs to February.
    return day < monthStart(month) ? month - 1 : day >= monthStart(month + 1) ? month + 1 : month;
}

Period Calendar::calendarPeriod(DateFunction function, std::int32_t day) const {
    const int length = monthsOf(function), month = monthOf(day);
    // Goes back to the month in which the period begins, counted from the start of the year. With
    // a start in April, May 2024 is 24292: floorMod(24289, 12) % 3 = 1, so the quarter begins at
    // 24291, April.
    const int first = month - floorMod(month + 1 - static_cast<int>(startMonth()), 12) % length;
    // The label keeps the first of the month, even where the week rule moves the period's own
    // start into a neighbouring month.
    Period period{.labelDate = firstDate(first),
                  .first = dateOfDay(monthStart(first)),
                  .last = dateOfDay(monthStart(first + length) - 1)};
    // A year is named after the one it ends in: from April 2024 it is (24291 + 11) / 12 = 2025,
    // from January 2024 it stays 2024. yearNumber() has to agree with this.
    period.code = function == DateFunction::Year    ? static_cast<std::uint32_t>((first + 11) / 12)
                  : function == DateFunction::Month ? period.labelDate / 100
                                                    : period.labelDate;
    return period;
}

// A week is split where a period of the level above begins.
Period Calendar::week(std::int32_t day) const {
    const std::int32_t start = weekStartOf(day), next = start + DaysOfWeek;
    // The month of the week's last day; if it began within the week, `border` lies behind `start`.
    const int newMonth = monthIndex(dateOfDay(next - 1));
    const std::int32_t border = firstDay(newMonth);
    // The nearest level in use above weeks decides where they may be split.
    const DateFunction parent = settings_.month != DateFunction::None     ? settings_.month
                                : settings_.quarter != DateFunction::None ? settings_.quarter
                                                                          : settings_.year;
    const int length = monthsOf(parent);
    // The length is tested before it divides. With quarters as parent and a start in January, the
    // week of 2024/02/26 stays whole, since no quarter begins in March.
    const bool split = border > start && splitsWeeks(settings_.partialWeek) && weekIsSplit(border - start) &&
                       length != 0 && floorMod(newMonth + 1 - static_cast<int>(startMonth()), 12) % length == 0;
    const std::int32_t first = split && day >= border ? border : start;
    const std::int32_t last = split && day < border ? border - 1 : next - 1;
    // Both parts of a split week begin on different dates, which gives them different codes.
    return {dateOfDay(first), dateOfDay(first), dateOfDay(first), dateOfDay(last), split};
}

// ---- Lunar years: 52 weeks, or 53 when the year start would drift too far from its date

namespace {

constexpr int DaysOfLunarYear = 52 * DaysOfWeek;

// The first `parts` entries add up to 52 weeks, and the extra week makes 53. lunarPart() relies on
// this to stop before the end of the array.
struct LunarPattern {
    std::array<std::uint8_t, 13> weeks;
    int parts;
    int withExtraWeek;  // counted from 0
};

LunarPattern patternOf(DateFunction function) {
    switch (function) {
        case DateFunction::LunarQuarter:
            return {{13, 13, 13, 13}, 4, 3};
        case DateFunction::LunarMonth445:
            // The extra week goes to a month of four weeks, here the eleventh, so that none gets
            // six.
            return {{4, 4, 5, 4, 4, 5, 4, 4, 5, 4, 4, 5}, 12, 10};
        case DateFunction::LunarMonth454:
            return {{4, 5, 4, 4, 5, 4, 4, 5, 4, 4, 5, 4}, 12, 11};
        case DateFunction::LunarMonth544:
            return {{5, 4, 4, 5, 4, 4, 5, 4, 4, 5, 4, 4}, 12, 11};
        default:
            return {{4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4}, 13, 12};
    }
}

}  // namespace

// Walks year by year from yearStart, because where a year begins depends on the extra weeks of
// those between. `count` is 0 for the year that starts there and negative before it; `end` is the
// first day after the year.
Calendar::LunarYear Calendar::lunarYear(std::int32_t day) const {
    // Turns the setting into days: Seven is 2 and gives 7, OneOrMore is 8 and gives 1. At 0 there
    // are no extra weeks.
    const int mostDays = settings_.extraWeek <= ExtraWeek::None ? 0 : 9 - static_cast<int>(settings_.extraWeek);
    // How far the start of a year lies before its date.
    const auto drift = [&](std::int32_t start, int count) {
        const std::uint32_t month = settings_.yearStart / 100 + static_cast<std::uint32_t>(count) * 100;
        // A start on 29 February is cut to the 28th in years without that day.
        return dayNumber(month * 100 + std::min(settings_.yearStart % 100, daysInMonth(month * 100))) - start;
    };
    LunarYear year{dayNumber(settings_.yearStart), 0, 0};
    const auto next = [&] {
        const std::int32_t start = year.start + DaysOfLunarYear;
        // With a start of 20230101 and FourOrMore, the years begin on 2023/12/31 and 2024/12/29.
        // The next would be 2025/12/28, four days early, so it moves to 2026/01/04 and the year
        // before it has 53 weeks.
        return mostDays && drift(start, year.count + 1) >= mostDays ? start + DaysOfWeek : start;
    };
    for (; day < year.start; --year.count) {
        year.end = year.start;
        year.start -= DaysOfLunarYear;
        // Backwards a start comes to lie after its date, hence the minus. `count` is lowered after
        // this step, so the year looked at is count - 1.
        if (mostDays && -drift(year.start, year.count - 1) >= mostDays) year.start -= DaysOfWeek;
    }
    // The loop above has already set the end of such a year.
    if (year.count < 0) return year;
    for (year.end = next(); day >= year.end; year.end = next()) {
        year.start = year.end;
        ++year.count;
    }
    return year;
}

// Adds part after part until one ends behind the day. The loop runs at least once, as the first
// end is the year's start, so the number returned counts from 1.
Calendar::LunarPart Calendar::lunarPart(DateFunction function, std::int32_t day) const {
    const LunarYear year = lunarYear(day);
    const LunarPattern pattern = patternOf(function);
    LunarPart part{year.start, year.start, 0};
    while (part.end <= day) {
        const int weeks = pattern.weeks[static_cast<std::size_t>(part.number)];
        // A year longer than 52 weeks is one with the extra week.
        const bool extra = part.number == pattern.withExtraWeek && year.end - year.start > DaysOfLunarYear;
        part = {part.end, part.end + (weeks + extra) * DaysOfWeek, part.number + 1};
    }
    return part;
}

// ---- Periods

Period Calendar::period(DateFunction function, std::uint32_t date) const {
    const std::int32_t day = dayNumber(date);
    if (monthsOf(function) != 0) return calendarPeriod(function, day);
    if (function == DateFunction::Week) return week(day);
    // Levels that none of the branches takes, such as Day, give the day itself.
    std::int32_t first = day, last = day;
    if (function == DateFunction::LunarYear) {
        const LunarYear year = lunarYear(day);
        first = year.start;
        last = year.end - 1;
    } else if (yearKind(function) == YearKind::Lunar) {
        const LunarPart part = lunarPart(function, day);
        first = part.start;
        last = part.end - 1;
    }
    const std::uint32_t start = dateOfDay(first);
    return {start, start, start, dateOfDay(last), false};
}

Period Calendar::period(DateFunction function, std::uint32_t date, std::uint32_t from, std::uint32_t to) const {
    // Only the ends are cut to the range; label and code stay those of the full period, so that a
    // cut period keeps its identity.
    Period period = this->period(function, date);
    const bool cut = period.first < from || period.last > to;
    period.first = std::max(period.first, from);
    period.last = std::min(period.last, to);
    // The edge of the range makes a week partial just as a month's start does, but only under the
    // rules that split weeks.
    if (function == DateFunction::Week && cut && splitsWeeks(settings_.partialWeek)) period.partialWeek = true;
    return period;
}

// Looks a code up in a table for its level and computes it if another date holds the place. The
// settings are no part of the key, so codes kept before a change of them would still be returned.
std::uint32_t Calendar::code(DateFunction function, std::uint32_t date) {
    // 42 years of dates have places of their own.
    constexpr std::size_t Places = 1 << 14;
    std::vector<Known>& known = known_[static_cast<std::size_t>(function)];
    if (known.empty()) known.resize(Places);
    // 32 places for each of 512 months. Dates 42 years and 8 months apart share one, as 19820105
    // and 20240905 do; the later call then replaces the entry, which costs time but not
    // correctness.
    Known& place = known[((date / 10000 * 12 + date / 100 % 100) * 32 + date % 100) % Places];
    if (place.date != date) {
        // EarlyDate and LateDate keep their own value as code, so that they remain groups of their
        // own.
        const bool isDay = date != EarlyDate && !IsInvalidDate(date);
        place = {date, isDay                                   ? period(function, date).code
                       : date == LateDate || date == EarlyDate ? date
                                                               : InvalidDate};
    }
    return place.code;
}

std::string Calendar::label(DateFunction function, std::uint32_t labelDate, std::string_view format) const {
    const auto isLunar = [](DateFunction level) { return yearKind(level) == YearKind::Lunar; };
    const bool lunarDays = function == DateFunction::Day &&
                           (isLunar(settings_.year) || isLunar(settings_.quarter) || isLunar(settings_.month));
    // Relies on the order of DateFunction, in which weeks and days come last. Years, quarters and
    // lunar months are printed by this calendar's numbering; months, weeks and days by the date
    // itself, unless days belong to a lunar level.
    const bool counted = function < DateFunction::Week && function != DateFunction::Month;
    return counted || lunarDays ? FormatDate(labelDate, format, *this) : FormatDate(labelDate, format);
}

// ---- What a label prints

int Calendar::yearNumber(std::uint32_t date) const {
    if (settings_.year == DateFunction::LunarYear) {
        const bool fiscal = language::GetPrefStructPtr()->lunarFiscalLabeling != 0 && startMonth() != 1;
        // The year of yearStart is the number of year 0 of the count. The preference names a year
        // that doesn't start in January after the following one.
        return static_cast<int>(settings_.yearStart / 10000) + lunarYear(dayNumber(date)).count + fiscal;
    }
    // With a start in April, 2024/04 prints 2025 and 2024/03 prints 2024, which matches the code
    // in calendarPeriod().
    const bool endsInNext =
        settings_.year == DateFunction::Year && startMonth() > 1 && date / 100 % 100 >= startMonth();
    return static_cast<int>(date / 10000) + endsInNext;
}

int Calendar::quarterNumber(std::uint32_t date) const {
    if (settings_.quarter == DateFunction::LunarQuarter) return lunarPart(settings_.quarter, dayNumber(date)).number;
    // Counts from the year's start: with April, May is month 2 and (2 + 2) / 3 = 1. Without a
    // quarter level the plain quarter of the date is used.
    if (settings_.quarter == DateFunction::Quarter) return (monthNumber(date) + 2) / 3;
    return static_cast<int>(date / 100 % 100 + 2) / 3;
}

int Calendar::monthNumber(std::uint32_t date) const {
    if (yearKind(settings_.month) == YearKind::Lunar) return lunarPart(settings_.month, dayNumber(date)).number;
    // With a start in April, March gives floorMod(-1, 12) + 1 = 12.
    return floorMod(static_cast<int>(date / 100 % 100) - static_cast<int>(startMonth()), 12) + 1;
}

int Calendar::dayNumberIn(DateFunction function, std::uint32_t date) const {
    const std::int32_t day = dayNumber(date);
    std::int32_t first = dayNumber(date / 100 * 100 + 1);
    // Periods made of months begin on the first of a month here, not where monthStart() moves
    // them, so the rule for partial weeks doesn't change day numbers. For other levels that aren't
    // lunar the count stays within the date's month.
    if (const int length = monthsOf(function))
        first = firstDay(monthIndex(date) - (monthNumber(date) - 1) % length);
    else if (yearKind(function) == YearKind::Lunar)
        first = dayNumber(period(function, date).first);
    return day - first + 1;
}

}  // namespace calc
