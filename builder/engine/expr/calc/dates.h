// Dates, their formats, and the calendar that cuts time into years, quarters, months and weeks.
//
// A date is the number YYYYMMDD. Three numbers stand for dates that have no place in a range: they have labels and
// categories of their own.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "builder/engine/expr/calc/datekinds.h"
#include "builder/language/outcome.h"

namespace calc {

using engine::DateFunction;
using engine::ExtraWeek;
using engine::PartialWeek;
using language::MessageId;
using language::Outcome;

inline constexpr std::uint32_t EarlyDate = 0;
inline constexpr std::uint32_t LateDate = 99991232;
inline constexpr std::uint32_t InvalidDate = 99999999;

// Days as numbers: 1 January 1900 is day 1.
std::int32_t dayNumber(std::uint32_t date);
std::uint32_t dateOfDay(std::int32_t day);
std::uint32_t DateAddDays(std::uint32_t date, std::int32_t days);
unsigned weekday(std::uint32_t date);  // 0 is Sunday
unsigned daysInMonth(std::uint32_t date);
std::uint32_t today();  // here and now

// A source date as a time dimension files it: before the range early, behind it late; 0 and what is no date invalid.
std::uint32_t dateInRange(std::uint32_t date, std::uint32_t from, std::uint32_t to);

Outcome DateVerifyYearStartDay(std::uint32_t yearStart, unsigned weekStart, unsigned& found);
// Whether two drill paths with these year starts can meet at a level: its periods must begin together.
Outcome checkYearStarts(DateFunction meeting, std::uint32_t yearStart, std::uint32_t otherYearStart);

enum class YearKind : std::uint8_t { Any, Calendar, Lunar };
YearKind yearKind(DateFunction function);  // weeks and days go with any year

// ---- Formats. Letters tell the parts: y year, q quarter, m month, d day.

std::string GetDefaultDateFrmtString(DateFunction function);
// Between the letters of the user's language and those that FormatDate knows. A wrong format gives nothing.
std::string ExternalDateFormat(std::string_view format);
std::optional<std::string> InternalDateFormat(std::string_view format);

class Calendar;
std::string FormatDate(std::uint32_t date, std::string_view format);
std::string FormatDate(std::uint32_t date, std::string_view format, const Calendar& calendar);

// ---- Calendar

// The functions are those of the date levels that a drill path has.
struct CalendarSettings {
    std::uint32_t yearStart = 19950101;
    unsigned weekStart = 0;
    PartialWeek partialWeek = PartialWeek::Split;
    ExtraWeek extraWeek = ExtraWeek::None;
    DateFunction year = DateFunction::None;
    DateFunction quarter = DateFunction::None;
    DateFunction month = DateFunction::None;
};

struct Period {
    std::uint32_t code = 0;       // of its category: the year, year and month, or a date
    std::uint32_t labelDate = 0;  // from which its label is written
    std::uint32_t first = 0, last = 0;
    bool partialWeek = false;  // a part of a week that was split

    friend bool operator==(const Period&, const Period&) = default;
};

// The periods of a level follow each other without gap or overlap, and each date has the code of the period that it
// lies in. A whole week belongs to one period, unless the partial-week rule splits it.
class Calendar {
  public:
    explicit Calendar(const CalendarSettings& settings = {}) : settings_(settings) {}
    const CalendarSettings& settings() const { return settings_; }

    // The period of a level that this date lies in.
    Period period(DateFunction function, std::uint32_t date) const;
    // The same within a range: what lies outside is cut off.
    Period period(DateFunction function, std::uint32_t date, std::uint32_t from, std::uint32_t to) const;
    // The label of a period of a level with this function.
    std::string label(DateFunction function, std::uint32_t labelDate, std::string_view format) const;

    // The code of a date's period. Remembers the answers; not for two threads at once.
    std::uint32_t code(DateFunction function, std::uint32_t date);

    int yearNumber(std::uint32_t date) const;     // the year in which the period ends
    int quarterNumber(std::uint32_t date) const;  // 1 to 4
    int monthNumber(std::uint32_t date) const;    // counted from the start of the year: 1 to 12, or 13
    // Counted from the start of the date's period of this function; in a plain month that is the day of the month.
    int dayNumberIn(DateFunction function, std::uint32_t date) const;

  private:
    struct LunarYear {
        std::int32_t start, end;  // day numbers; `end` is the first day of the next
        int count;                // years since the first
    };
    struct LunarPart {
        std::int32_t start, end;
        int number;  // from 1
    };
    struct Known {
        std::uint32_t date = 0, code = 0;
    };

    unsigned startMonth() const { return settings_.yearStart / 100 % 100; }
    std::int32_t weekStartOf(std::int32_t day) const;
    bool weekJoinsNewMonth(int daysInOldMonth) const;
    bool weekIsSplit(int daysInOldMonth) const;
    std::int32_t monthStart(int month) const;
    int monthOf(std::int32_t day) const;
    Period calendarPeriod(DateFunction function, std::int32_t day) const;
    Period week(std::int32_t day) const;
    LunarYear lunarYear(std::int32_t day) const;
    LunarPart lunarPart(DateFunction function, std::int32_t day) const;

    CalendarSettings settings_;
    std::array<std::vector<Known>, 13> known_;  // by function and date
};

}  // namespace calc
