/*
 * Does date arithmetic on day numbers and writes dates and numbers by format strings, the way
 * Access queries expect. Values come in through dayIn, which turns a text or a number into a whole
 * day; partsOf then splits it into year, month and day, and daySerial goes the other way. dateAdd,
 * dateDifference and datePart choose their calculation by the period's name, with a WeekRule where
 * weeks matter. formatted looks through a format with FormatScanner and hands it to formattedDate
 * or formattedNumber. Unreadable dates and unknown periods or formats come back as failures.
 */
#include "builder/access/accessdates.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>
#include <cmath>
#include <ctime>

#include "builder/access/accessfunctions.h"
#include "platform/text/text.h"

namespace tables {
namespace {

constexpr double LargestYear = 9999;
// 1 January 1970, where std::chrono counts from, is day 25569 when 30 December 1899 is day 0.
constexpr std::int64_t DaysTo1970 = 25569;

struct Parts {
    int year, month, day;
};
Parts partsOf(double day) {
    // The number holds the date's decimal digits as yyyymmdd: 20031224 gives 2003, 12 and 24.
    const std::int32_t number = dateOfAccess(day).number;
    return {number / 10000, number / 100 % 100, number % 100};
}
// Months counted through from January of year 0, so that differences need no carry: December 2003
// is 2003 * 12 + 11 = 24047.
double monthOf(const Parts& date) {
    return date.year * 12.0 + date.month - 1;
}
double firstOfYear(const Parts& date) {
    return daySerial(date.year, 1, 1);
}
// Day 1 was a Sunday.
double weekOf(double day, double firstDay = WeekRule::Sunday) {
    // Rounded down rather than cut, or the days just before firstDay would share week 0 with those
    // after it.
    return std::floor((day - firstDay) / 7);
}
double startOfWeek(double day, double firstDay) {
    return firstDay + weekOf(day, firstDay) * 7;
}

double startOfFirstWeek(int year, const WeekRule& rule) {
    const double newYear = daySerial(year, 1, 1), start = startOfWeek(newYear, rule.firstDay);
    // With weeks from Sunday, 1 January 2003 is a Wednesday and its week starts 3 days earlier,
    // which leaves 4 days in the year. That is enough for leastDays 4, while leastDays 7 moves the
    // start on by a week.
    const double daysOfYear = 7 - (newYear - start);
    return daysOfYear >= rule.leastDays ? start : start + 7;
}

// The first days of a year may belong to the last week of the one before, and its last days to the first week of the
// next.
double weekOfYear(double day, int year, const WeekRule& rule) {
    double start = startOfFirstWeek(year, rule);
    if (day < start) start = startOfFirstWeek(year - 1, rule);
    // With leastDays 1 the week of 1 January can start in December, yet those December days keep
    // their own year's count: with weeks from Sunday, 31 December 2003 is in week 53. Without the
    // first condition it would be in week 1.
    if (rule.leastDays > 1 && day >= startOfFirstWeek(year + 1, rule)) start = startOfFirstWeek(year + 1, rule);
    return std::floor((day - start) / 7) + 1;
}

// The months that a period has; 0 for those of days.
double monthsOf(std::string_view period) {
    // 0 also marks a name that is no period; callers try the periods of days and weeks first and
    // refuse what is left.
    return period == "yyyy" ? 12 : period == "q" ? 3 : period == "m" ? 1 : 0;
}
bool isOfDays(std::string_view period) {
    return period == "d" || period == "y" || period == "w";
}
auto unknown(std::string_view period) {
    return platform::fail("\"" + std::string(period) + "\" is no period of days.");
}

}  // namespace

int fullYear(int year) {
    constexpr int LastOf2000 = 29;
    return year < 0 || year >= 100 ? year : year + (year <= LastOf2000 ? 2000 : 1900);
}

Date dateIn(std::string_view text) {
    int numbers[3] = {};
    std::size_t count = 0;
    bool yearFirst = false;
    for (std::size_t at = 0; at < text.size() && count < 3;) {
        // from_chars stops at the first character that isn't part of a number and stays put where
        // none starts. Going on one character beyond end passes the separator either way, which
        // also keeps the "-" in 2003-12-24 from being read as a minus.
        const auto [end, error] = std::from_chars(text.begin() + at, text.end(), numbers[count]);
        if (error == std::errc{}) {
            // Four characters in the first number mean year, month, day. Otherwise the order is
            // month, day, year, and 12/24/03 has its 03 widened to 2003 by fullYear.
            if (count == 0) yearFirst = end - (text.begin() + at) == 4;
            ++count;
        }
        at = static_cast<std::size_t>(end - text.begin()) + 1;
    }
    if (count < 3) return NoDate;
    return yearFirst ? dateOf(numbers[0], numbers[1], numbers[2])
                     : dateOf(fullYear(numbers[2]), numbers[0], numbers[1]);
}

// Needs a date with a month from 1 to 12, since the conversion to sys_days is unspecified for
// others.
std::int64_t dayOf(const Date& date) {
    const std::chrono::year_month_day day{std::chrono::year(date.number / 10000),
                                          std::chrono::month(static_cast<unsigned>(date.number / 100 % 100)),
                                          std::chrono::day(static_cast<unsigned>(date.number % 100))};
    return std::chrono::sys_days(day).time_since_epoch().count() + DaysTo1970;
}

// The cast cuts the time off towards zero, so -1.25 is day -1 at six o'clock. The bound keeps the
// cast in range, and NaN fails the comparison and gives NoDate too.
Date dateOfAccess(double day) {
    // The time of day is added also to days before the first.
    return std::fabs(day) < 1e7 ? dateOfDay(static_cast<std::int64_t>(day) - DaysTo1970) : NoDate;
}

double daySerial(double year, double month, double day) {
    if (year >= 0 && year < 100) year = fullYear(static_cast<int>(year));
    // Months are counted from 0 and split again by rounding down, which carries both ways: month
    // 14 of 2003 is 24049, thus February 2004, and month 0 is 24035, thus December 2002.
    const double months = year * 12 + month - 1, whole = std::floor(months / 12);
    // Written as a negation so that NaN is caught as well. The result 0 is itself a day, 30
    // December 1899, and not an error.
    if (!(whole >= 0 && whole <= LargestYear)) return 0;
    const Date first = dateOf(static_cast<int>(whole), static_cast<int>(months - whole * 12) + 1, 1);
    return static_cast<double>(dayOf(first)) + day - 1;
}

Result<double> dayIn(const Value& value) {
    // Numbers lose their time of day here, so the calculations that start from dayIn work on whole
    // days.
    if (!std::holds_alternative<std::string>(value)) return std::trunc(numberOf(value));
    const Date date = dateIn(textOf(value));
    if (!date.isValid) return platform::fail("\"" + textOf(value) + "\" is no date.");
    return static_cast<double>(dayOf(date));
}

Result<Value> dateAdd(std::string_view name, double count, const Value& value) {
    const std::string period = platform::toLower(name);
    const double day = TRY(dayIn(value));
    if (isOfDays(period)) return day + count;
    if (period == "ww") return day + count * 7;
    const double months = monthsOf(period) * count;
    if (monthsOf(period) == 0) return unknown(name);
    // A day that the month doesn't have becomes its last one.
    const Parts date = partsOf(day);
    // 31 January 2003 plus one month: first is 1 February, 30 days on would be 3 March, and day 0
    // of March is 28 February, the smaller of the two.
    const double first = daySerial(date.year, date.month + months, 1);
    return std::min(first + date.day - 1, daySerial(date.year, date.month + months + 1, 0));
}

WeekRule WeekRule::of(double firstDay, double firstWeek) {
    constexpr std::array<double, 4> LeastDays{1, 1, 4, 7};  // 0 is as the system says
    // Clamped before the cast, so that the index stays within LeastDays: 7 counts as 3, and -1 as
    // 0. In the same way a firstDay of 0 becomes 1, Sunday.
    const auto index = static_cast<std::size_t>(std::clamp(firstWeek, 0.0, 3.0));
    return {std::clamp(std::trunc(firstDay), 1.0, 7.0), LeastDays[index]};
}

Result<Value> dateDifference(std::string_view name, const Value& first, const Value& last, const WeekRule& rule) {
    const std::string period = platform::toLower(name);
    const Result<double> from = dayIn(first), to = dayIn(last);
    if (!from || !to) return platform::fail(from ? to.error() : from.error());
    // Whole spans of seven days, cut towards zero. This has to come before isOfDays, which takes
    // "w" for a period of days as dateAdd needs it.
    if (period == "w") return std::trunc((*to - *from) / 7);
    if (isOfDays(period)) return *to - *from;
    // Counts the week starts that are passed: with weeks from Sunday, going from Saturday, day 7,
    // to Sunday, day 8, gives 1 where "w" gives 0.
    if (period == "ww") return weekOf(*to, rule.firstDay) - weekOf(*from, rule.firstDay);
    const double months = monthsOf(period);
    if (months == 0) return unknown(name);
    // Both dates are turned into a running number of their year, quarter or month before
    // subtracting. From 31 December 2003 to 1 January 2004 "yyyy" gives 2004 - 2003 = 1, though a
    // single day has passed.
    return std::floor(monthOf(partsOf(*to)) / months) - std::floor(monthOf(partsOf(*from)) / months);
}

Result<Value> datePart(std::string_view name, const Value& value, const WeekRule& rule) {
    const std::string period = platform::toLower(name);
    const double day = TRY(dayIn(value));
    const Parts date = partsOf(day);
    if (period == "yyyy") return static_cast<double>(date.year);
    if (period == "q") return std::floor((date.month - 1) / 3.0) + 1;
    if (period == "m") return static_cast<double>(date.month);
    if (period == "d") return static_cast<double>(date.day);
    if (period == "y") return day - firstOfYear(date) + 1;
    // The place in the week, 1 to 7: 1 January 2003 is day 37622 and its Sunday 37619, which gives
    // 4.
    if (period == "w") return day - startOfWeek(day, rule.firstDay) + 1;
    if (period == "ww") return weekOfYear(day, date.year, rule);
    return unknown(name);
}

// ---- Texts

namespace {

auto unknownFormat(std::string_view format) {
    return platform::fail("The format \"" + std::string(format) + "\" isn't known.");
}

// What stands in quotes or behind "\\" is text; the rest consists of runs of one sign.
class FormatScanner {
  public:
    explicit FormatScanner(std::string_view format) : rest_(format) {}
    // The next run, or a text.
    bool next(std::string& run, bool& isText) {
        if (rest_.empty()) return false;
        const char first = rest_[0];
        isText = first == '"' || first == '\\';
        if (!isText) {
            // Lower case lets callers compare with "yyyy" alone; quoted text below keeps its case.
            run = platform::toLower(rest_.substr(0, std::min(rest_.find_first_not_of(first), rest_.size())));
            rest_.remove_prefix(run.size());
            return true;
        }
        // The index of the closing quote, or the end of the format where there is none; behind a
        // backslash one character is text. In "ab"c the closing quote is at 3, so run becomes ab
        // and four characters are taken off.
        const std::size_t end =
            first == '"' ? std::min(rest_.find('"', 1), rest_.size()) : std::min<std::size_t>(2, rest_.size());
        run = rest_.substr(1, end - 1);
        rest_.remove_prefix(first == '"' ? std::min(end + 1, rest_.size()) : end);
        return true;
    }

  private:
    std::string_view rest_;
};

std::string numbered(double number, std::size_t digits) {
    std::string text = std::to_string(static_cast<int>(number));
    return text.size() < digits ? std::string(digits - text.size(), '0') + text : text;
}

Result<Value> formattedDate(double day, std::string_view format) {
    const Parts date = partsOf(day);
    std::tm time{};
    time.tm_mon = date.month - 1;
    // datePart gives 1 for Sunday under the default rule, and tm_wday wants 0. The result is used
    // unchecked because "w" is a known period and a number passes dayIn without failing.
    time.tm_wday = static_cast<int>(numberOf(*datePart("w", day))) - 1;
    const auto named = [&time](const char* what) {  // in the language that the program runs in
        std::array<char, 64> text{};
        return std::string(text.data(), std::strftime(text.data(), text.size(), what, &time));
    };
    std::string text, run;
    bool isText = false;
    for (FormatScanner scanner(format); scanner.next(run, isText);) {
        // isText is asked first, since quoted text may be empty or look like a period. A run that
        // no branch knows, such as "yyy" or "hh", refuses the whole format.
        if (isText || std::string_view(" -/.,:").find(run[0]) != std::string_view::npos)
            text += run;
        else if (run == "yyyy" || run == "yy")
            text += numbered(run.size() == 2 ? date.year % 100 : date.year, run.size());
        else if (run == "mmmm" || run == "mmm")
            text += named(run.size() == 4 ? "%B" : "%b");
        else if (run == "dddd" || run == "ddd")
            text += named(run.size() == 4 ? "%A" : "%a");
        else if (run == "mm" || run == "m" || run == "dd" || run == "d")
            text += numbered(run[0] == 'm' ? date.month : date.day, run.size());
        else if (run == "q" || run == "y" || run == "w" || run == "ww")
            text += numbered(numberOf(*datePart(run, day)), 1);
        else
            return unknownFormat(format);
    }
    return text;
}

Result<Value> formattedNumber(double number, std::string_view format) {
    std::string before, behind, run;
    std::size_t whole = 0, decimals = 0, leastDecimals = 0;
    bool hasDigits = false, hasPoint = false, groups = false, isText = false;
    for (FormatScanner scanner(format); scanner.next(run, isText);) {
        if (!isText && (run[0] == '0' || run[0] == '#')) {
            hasDigits = true;
            if (hasPoint) decimals += run.size();
            // Before the point the zeros are counted; behind it the places up to the last 0 are
            // required. "0.0#" gives whole 1, decimals 2 and leastDecimals 1.
            if (run[0] == '0') (hasPoint ? leastDecimals : whole) = hasPoint ? decimals : whole + run.size();
        } else if (run == "." && !isText) {
            hasPoint = true;
        } else if (run == "," && !isText && hasDigits) {
            groups = true;
        } else if (isText || std::string_view(" -+$()%").find(run[0]) != std::string_view::npos) {
            // A percent sign scales the value and is written too: 0.256 with "0%" gives 26%.
            if (!isText && run[0] == '%') number *= 100;
            (hasDigits ? behind : before) += run;
        } else {
            return unknownFormat(format);
        }
    }
    // Below 1e100 and with up to 15 decimals the digits fit the buffer. The negated comparison
    // refuses NaN as well.
    if (!hasDigits || !(std::fabs(number) < 1e100) || decimals > 15) return unknownFormat(format);
    const double unit = std::pow(10, decimals), rounded = std::round(std::fabs(number) * unit) / unit;
    std::array<char, 400> buffer;
    const auto end =
        std::to_chars(buffer.begin(), buffer.end(), rounded, std::chars_format::fixed, static_cast<int>(decimals)).ptr;
    std::string digits(buffer.begin(), end);
    // The index where the whole part ends. The steps below have to keep it right, as padding and
    // grouping count from it.
    std::size_t point = std::min(digits.find('.'), digits.size());
    while (decimals > leastDecimals && digits.back() == '0') digits.pop_back(), --decimals;
    // A point that the format has stays even with no decimals behind it: 3 with "0.#" gives "3.".
    if (digits.back() == '.' && !hasPoint) digits.pop_back();
    // A format without a 0 before the point shows none there: 0.5 with "#.00" gives .50.
    if (whole == 0 && digits[0] == '0' && point == 1) digits.erase(0, 1), --point;
    if (point < whole) digits.insert(0, whole - point, '0'), point = whole;
    // Goes from right to left, so that an insertion doesn't shift the places still to come:
    // 1234567 gets a comma at 4 and then at 1.
    for (std::size_t at = point; groups && at > 3;) digits.insert(at -= 3, ",");
    // The minus stands before the leading text, as in -$5, and is left out when the value rounds
    // to 0: -0.001 with "0.00" gives 0.00.
    return (number < 0 && rounded != 0 ? "-" : "") + before + digits + behind;
}

}  // namespace

Result<Value> formatted(const Value& value, std::string_view format) {
    std::string run;
    bool isText = false;
    for (FormatScanner scanner(format); scanner.next(run, isText);) {
        // The first of these letters outside quotes makes it a format for dates; one that has none
        // is left to formattedNumber.
        if (isText || std::string_view("ymdqw").find(run[0]) == std::string_view::npos) continue;
        const Result<double> day = dayIn(value);
        return day ? formattedDate(*day, format) : platform::fail(day.error());
    }
    return formattedNumber(numberOf(value), format);
}

}  // namespace tables
