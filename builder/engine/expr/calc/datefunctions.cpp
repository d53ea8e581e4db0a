/*
 * Computes the date functions that calculated columns use, on dates held as numbers like 20240131.
 * Functions that take a date check it with isDay(), directly or through with(), and answer Wrong
 * for one that isn't a day. Month arithmetic goes over a running count of months, day arithmetic
 * over calc::dayNumber(). Results that could leave the range of years 1 to 9999 are checked again
 * before they are returned. Intervals from age() share the Date type but are no days, so the
 * functions that read them skip the check.
 */
#include <algorithm>
#include <cmath>

#include "builder/engine/expr/calc/dates.h"
#include "builder/engine/expr/calc/meanings.h"
#include "builder/engine/expr/calc/values.h"

namespace calc::meaning {
namespace {

constexpr std::uint32_t FirstDate = 10101, LastDate = 99991231;

std::uint32_t number(Date date) {
    return static_cast<std::uint32_t>(date);
}
bool isDay(Date date) {
    return number(date) >= FirstDate && number(date) <= LastDate && !IsInvalidDate(number(date));
}
Day dayOf(std::uint32_t date) {
    if (!isDay(Date(date))) return Wrong;
    return Date(date);
}

// Computes with a date that is one.
template <class Compute>
auto with(Date date, Compute compute) -> Answer<decltype(compute(std::uint32_t{}))> {
    if (!isDay(date)) return Wrong;
    return compute(number(date));
}

// Counts months from January of year 0 as 0: 20240315 gives 2024 * 12 + 3 - 1 = 24290.
int monthsOf(std::uint32_t date) {
    return static_cast<int>(date / 10000 * 12 + date / 100 % 100) - 1;
}
// The day is cut to the length of the new month: 20240131 plus one month is 20240229. The sum of
// months must not be negative.
std::uint32_t plusMonths(std::uint32_t date, int months) {
    const int month = monthsOf(date) + months;
    const auto first = static_cast<std::uint32_t>(month / 12 * 10000 + (month % 12 + 1) * 100);
    return first + std::min(date % 100, daysInMonth(first));
}
// Whole months from a date to a later one.
int wholeMonths(std::uint32_t from, std::uint32_t to) {
    // A month counts once its day is reached: from 20240131 to 20240229 it is 1 - 1 = 0, although
    // plusMonths() leads from one to the other.
    return monthsOf(to) - monthsOf(from) - (to % 100 < from % 100);
}

}  // namespace

Day addDays(Date date, double days) {
    constexpr double AllDays = 4e6;
    // The limit exceeds the days between FirstDate and LastDate, so it refuses no possible result.
    // NaN passes here and fails in dateOfDay().
    if (!isDay(date) || std::abs(days) > AllDays) return Wrong;
    return dateOfDay(calc::dayNumber(number(date)) + std::trunc(days));
}
Day addMonths(Date date, double months) {
    constexpr double AllMonths = 120000;
    if (!isDay(date) || std::abs(months) > AllMonths) return Wrong;
    // Month 12 of the count is January of year 1, so nothing before it may reach plusMonths(). The
    // upper end is checked by dayOf().
    if (monthsOf(number(date)) + months < 12) return Wrong;
    return dayOf(plusMonths(number(date), static_cast<int>(months)));
}
Day addYears(Date date, double years) {
    // Cut before multiplying, so that 1.5 years add 12 months and not 18.
    return addMonths(date, std::trunc(years) * 12);
}

Number year(Date date) {
    return with(date, [](std::uint32_t day) { return double(day / 10000); });
}
Number month(Date date) {
    return with(date, [](std::uint32_t day) { return double(day / 100 % 100); });
}
Number day(Date date) {
    return with(date, [](std::uint32_t day) { return double(day % 100); });
}
Day firstOfMonth(Date date) {
    return with(date, [](std::uint32_t day) { return Date(day / 100 * 100 + 1); });
}
Day lastOfMonth(Date date) {
    return with(date, [](std::uint32_t day) { return Date(day / 100 * 100 + daysInMonth(day)); });
}
Number daysToEndOfMonth(Date date) {
    return with(date, [](std::uint32_t day) { return double(daysInMonth(day) - day % 100); });
}
Number dayNumber(Date date) {
    return with(date, [](std::uint32_t day) { return double(calc::dayNumber(day)); });
}
Day dateOfDay(double day) {
    // Written as a negation so that NaN is refused too; the cast below needs a number within this
    // range.
    if (!(day >= calc::dayNumber(FirstDate) && day <= calc::dayNumber(LastDate))) return Wrong;
    return Date(calc::dateOfDay(static_cast<std::int32_t>(day)));
}

Number monthsBetween(Date from, Date to) {
    if (!isDay(from) || !isDay(to)) return Wrong;
    // Counts from the earlier date and then sets the sign, so swapping the dates merely negates
    // the result.
    return from <= to ? wholeMonths(number(from), number(to)) : -wholeMonths(number(to), number(from));
}
Number yearsBetween(Date from, Date to) {
    const Number months = monthsBetween(from, to);
    if (months.mark != Good) return months;
    return std::trunc(months.value / 12);
}
// Packs years, months and days into the digits of a Date. From 20200131 to 20240301 there are 49
// whole months, which lead to 20240229, and one day is left: 40101.
Day age(Surroundings& around, Date date) {
    if (!isDay(date) || date > around.today) return Wrong;
    const std::uint32_t from = number(date), to = number(around.today);
    const int months = wholeMonths(from, to);
    const int days = calc::dayNumber(to) - calc::dayNumber(plusMonths(from, months));
    return Date(months / 12 * 10000 + months % 12 * 100 + days);
}
double yearOfInterval(Date interval) {
    return number(interval) / 10000;
}
double monthOfInterval(Date interval) {
    return number(interval) / 100 % 100;
}
Date today(Surroundings& around) {
    return around.today;
}

Day dateOfNumber(double value, double centuryBreak) {
    if (!(value >= 0 && value <= LastDate) || !(std::abs(centuryBreak) <= 100)) return Wrong;
    const auto whole = static_cast<std::uint32_t>(value);
    const std::string text = std::to_string(whole);
    // An order found for this number and its count of digits makes it a text to be parsed; without
    // one the number itself is taken as the date. dayOf() checks both.
    const std::string_view order = predefinedOrder(whole, text.size());
    bool error = false;
    return dayOf(order.empty() ? whole : ParseDateText(text, order, static_cast<int>(centuryBreak), error));
}

}  // namespace calc::meaning
