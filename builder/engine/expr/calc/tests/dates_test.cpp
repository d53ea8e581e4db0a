/*
 * Tests dates written as numbers, such as 20040305, and the calendars that divide time into
 * periods. The first tests cover counting days, writing dates by a format and checking formats and
 * year starts. The others build a Calendar from settings and ask it for the period, code or label
 * of a date. One of them walks through years of time for many combinations of settings; the rest
 * pin down single cases with known dates.
 */
#include "builder/engine/expr/calc/dates.h"

#include <gtest/gtest.h>

#include "builder/engine/expr/calc/values.h"
#include "builder/language/preferences.h"

namespace calc {
namespace {

using enum DateFunction;

// Day 1 is Monday, 1 January 1900, and weekdays count from Sunday as 0. 2000 was a leap year and
// 1900 was not, so the day after 28 February differs.
TEST(Dates, CountDays) {
    EXPECT_EQ(dayNumber(19000101), 1);
    EXPECT_EQ(weekday(19000101), 1u);
    EXPECT_EQ(weekday(18991230), 6u);
    EXPECT_EQ(DateAddDays(20000228, 1), 20000229u);
    EXPECT_EQ(DateAddDays(19000228, 1), 19000301u);
    // 365 days back is 1 January 2003, and one more is the last day of 2002.
    EXPECT_EQ(DateAddDays(20040101, -366), 20021231u);
    const std::int32_t last = dayNumber(99991231);
    // From 1 January of the year 1 to the last date with four digits for the year. Steps of 13
    // days keep the loop short and still meet all weekdays, as 13 and 7 have no common divisor.
    for (std::int32_t day = dayNumber(10101); day <= last; day += 13) {
        const std::uint32_t date = dateOfDay(day);
        ASSERT_FALSE(IsInvalidDate(date)) << date;
        ASSERT_EQ(dayNumber(date), day) << date;
    }
    EXPECT_EQ(dateInRange(20040101, 20030101, 20031231), LateDate);
    EXPECT_EQ(dateInRange(20021231, 20030101, 20031231), EarlyDate);
    EXPECT_EQ(dateInRange(0, 20030101, 20031231), InvalidDate);
    // 31 February lies between the limits as a number, so comparing alone would accept it.
    EXPECT_EQ(dateInRange(20030231, 20030101, 20031231), InvalidDate);
}

TEST(Dates, AreWrittenByFormats) {
    // Quoted text and a letter after a backslash are written as they stand, and a semicolon ends
    // the format. Month 0 can't be written and gives number signs. The three special dates give
    // their names whatever the format is.
    for (const auto& [date, format, text] : std::initializer_list<std::tuple<std::uint32_t, const char*, const char*>>{
             {20040305, "YYYY/MM/DD", "2004/03/05"},
             {20040305, "d.m.yy", "5.3.04"},
             {20040305, "DDDD, MMM D", "Friday, Mar 5"},
             {20040305, "DDD MMMM", "Fri March"},
             {20040305, "YYYY \"Quarter \"Q\\Q", "2004 Quarter 1Q"},
             {20040305, "MM;never shown", "03"},
             {20040005, "MM", "#####"},
             {EarlyDate, "YYYY", "Early Dates"},
             {LateDate, "YYYY", "Late Dates"},
             {InvalidDate, "YYYY", "Invalid Dates"},
         })
        EXPECT_EQ(FormatDate(date, format), text) << format;
}

TEST(Dates, FormatsAreChecked) {
    // A format that is accepted comes back unchanged. After a semicolon anything may follow.
    for (const char* good : {"YYYY/MM/DD", "yy-m-d", "YYYY \"Q\"Q", "\"any text %\"", "\\xMMMM", "YYYY;text %"})
        EXPECT_EQ(InternalDateFormat(good), good);
    // Refused are wrong numbers of a letter, letters without a meaning, a quote that isn't closed
    // and a backslash with nothing after it.
    for (const char* wrong : {"YYY", "Y", "YYYYYY", "QQ", "DDDDD", "MMMMM", "WW", "x", "\"open", "MM\\"})
        EXPECT_FALSE(InternalDateFormat(wrong)) << wrong;
    EXPECT_EQ(ExternalDateFormat("yyyy \"d\"D"), "yyyy \"d\"D");
}

TEST(Dates, OfYearStartsAreCompared) {
    // Two starts go together when whole periods of the level lie between them. 29 January is 28
    // days after the first, one lunar month; 8 January is one week. 1 April is 91 days away in
    // 2004, which is 13 weeks and so a whole 4-4-5 quarter.
    for (const auto& [level, date, together] : std::initializer_list<std::tuple<DateFunction, std::uint32_t, bool>>{
             {Quarter, 20040401, true},
             {Quarter, 20040301, false},
             {Month, 20040301, true},
             {LunarMonth, 20040129, true},
             {LunarMonth, 20040108, false},
             {Week, 20040108, true},
             {Week, 20040102, false},
             {LunarMonth445, 20040401, true},
             {Day, 20040102, true},
         })
        EXPECT_EQ(checkYearStarts(level, 20040101, date) == MessageId::None, together) << date;
    // 5 January 2004 is a Monday. When the week is said to start on Sunday, the real weekday is
    // handed back.
    unsigned found = 0;
    EXPECT_EQ(DateVerifyYearStartDay(20040105, 1, found), MessageId::None);
    EXPECT_EQ(DateVerifyYearStartDay(20040105, 0, found), MessageId::YearAndWeekStartDiffer);
    EXPECT_EQ(found, 1u);
}

// All calendars that a drill path can have.
template <class Visit>
void forAllCalendars(Visit visit) {
    // 5 rules, 7 week starts, 4 year starts and months or none make 280 calendars; the lunar ones
    // below add 48.
    for (const PartialWeek rule :
         {PartialWeek::First, PartialWeek::Last, PartialWeek::Largest, PartialWeek::Split, PartialWeek::SplitIfGreater})
        for (unsigned weekStart = 0; weekStart < 7; ++weekStart)
            for (const std::uint32_t yearStart : {20000101, 20000201, 20000401, 20001201})
                for (const DateFunction month : {Month, None})
                    visit(CalendarSettings{.yearStart = yearStart,
                                           .weekStart = weekStart,
                                           .partialWeek = rule,
                                           .year = Year,
                                           .quarter = Quarter,
                                           .month = month});
    // Lunar periods are made of whole weeks, so the week starts on the weekday of the year start.
    for (const DateFunction month : {LunarMonth, LunarMonth445, LunarMonth454, LunarMonth544})
        for (const ExtraWeek extra : {ExtraWeek::None, ExtraWeek::Seven, ExtraWeek::FourOrMore, ExtraWeek::OneOrMore})
            for (const std::uint32_t yearStart : {20000101, 20000229, 20000703})
                visit(CalendarSettings{.yearStart = yearStart,
                                       .weekStart = weekday(yearStart),
                                       .partialWeek = PartialWeek::Ignore,
                                       .extraWeek = extra,
                                       .year = LunarYear,
                                       .quarter = month == LunarMonth ? None : LunarQuarter,
                                       .month = month});
}

TEST(Calendar, CoversTimeWithoutGapOrOverlap) {
    forAllCalendars([](const CalendarSettings& settings) {
        Calendar calendar(settings);
        for (const DateFunction level : {settings.year, settings.quarter, settings.month, Week, Day}) {
            if (level == None) continue;
            // Starts at the beginning of a period, which may lie before 1999, so that the first
            // comparison below holds.
            std::uint32_t date = calendar.period(level, 19990101).first, before = 0;
            while (date < 20050301) {
                const Period period = calendar.period(level, date);
                // The date is the day after the previous period. If this one began later there
                // would be a gap, if earlier an overlap.
                ASSERT_EQ(period.first, date);
                ASSERT_GE(period.last, date);
                // Codes must rise with time, so that sorting by code sorts by date.
                ASSERT_GT(period.code, before);
                // Each day must lead to the same period, not just the first one, and code must
                // agree with period.
                for (std::uint32_t day = date; day <= period.last; day = DateAddDays(day, 1)) {
                    ASSERT_EQ(calendar.period(level, day), period) << day;
                    ASSERT_EQ(calendar.code(level, day), period.code) << day;
                }
                // What lies in one period of a level lies in one of each level above.
                for (const DateFunction above : {settings.year, settings.quarter, settings.month}) {
                    // Relies on the order of DateFunction, in which longer periods come before
                    // shorter ones.
                    if (above == None || above >= level) continue;
                    ASSERT_EQ(calendar.code(above, period.first), calendar.code(above, period.last)) << date;
                }
                before = period.code;
                date = DateAddDays(period.last, 1);
            }
        }
    });
}

TEST(Calendar, GivesPartialWeeksToMonths) {
    // Gives the code of the month that a date falls in when weeks start on Monday.
    const auto monthOf = [](PartialWeek rule, std::uint32_t date) {
        return Calendar({.weekStart = 1, .partialWeek = rule, .month = Month}).code(Month, date);
    };
    // The week of Monday 29 March 2004 to Sunday 4 April.
    for (const std::uint32_t date : {20040329, 20040404}) {
        EXPECT_EQ(monthOf(PartialWeek::First, date), 200403u);
        EXPECT_EQ(monthOf(PartialWeek::Last, date), 200404u);
        // Four of the seven days lie in April, three in March.
        EXPECT_EQ(monthOf(PartialWeek::Largest, date), 200404u);
    }
    // A split week leaves the months as they are: each day counts for its own month.
    for (const PartialWeek rule : {PartialWeek::Split, PartialWeek::SplitIfGreater}) {
        EXPECT_EQ(monthOf(rule, 20040331), 200403u);
        EXPECT_EQ(monthOf(rule, 20040401), 200404u);
    }
    // An end that is the last day of its week stays: Sunday 29 February 2004.
    EXPECT_EQ(Calendar({.weekStart = 1, .partialWeek = PartialWeek::Last}).period(Month, 20040215).last, 20040229u);

    const Calendar split({.weekStart = 1, .month = Month});
    // The week is cut at the end of March. Its second part, from 1 April, is a period with a code
    // of its own.
    EXPECT_EQ(split.period(Week, 20040330), (Period{20040329, 20040329, 20040329, 20040331, true}));
    EXPECT_EQ(split.period(Week, 20040402), (Period{20040401, 20040401, 20040401, 20040404, true}));
    // With a range from 10 to 20 March the week is cut at the 10th. The code remains that of
    // Monday the 8th.
    EXPECT_EQ(split.period(Week, 20040310, 20040310, 20040320), (Period{20040308, 20040308, 20040310, 20040314, true}));
    // Without a level of months, a week is split at quarters only.
    EXPECT_EQ(Calendar({.weekStart = 1, .quarter = Quarter}).code(Week, 20040501), 20040426u);
}

TEST(Calendar, NumbersYearsByTheirEnd) {
    Calendar fromApril({.yearStart = 20000401, .year = Year, .quarter = Quarter, .month = Month});
    // The year from April 2004 to March 2005 is called 2005.
    EXPECT_EQ(fromApril.period(Year, 20041224), (Period{2005, 20040401, 20040401, 20050331, false}));
    // January to March is the last quarter of that year, and March its month 12.
    EXPECT_EQ(fromApril.code(Quarter, 20050331), 20050101u);
    EXPECT_EQ(fromApril.monthNumber(20050331), 12);
    EXPECT_EQ(fromApril.monthNumber(20050401), 1);
    EXPECT_EQ(fromApril.label(Year, 20040401, "YYYY"), "2005");
    EXPECT_EQ(fromApril.label(Quarter, 20050101, "YYYY \"Q\"Q"), "2005 Q4");
    // Months, weeks and days are named as everybody knows them.
    for (const DateFunction level : {Month, Week, Day})
        EXPECT_EQ(fromApril.label(level, 20040801, "YYYY/MMM/D"), "2004/Aug/1");
    // With a calendar, D counts from the start of the year: 30 days of April and one of May. The
    // labels above count within the month.
    EXPECT_EQ(FormatDate(20040501, "YYYY D", fromApril), "2005 31");
    Calendar fromJanuary({.year = Year});
    // A year that starts in January keeps its own number.
    EXPECT_EQ(fromJanuary.code(Year, 20041231), 2004u);
}

TEST(Calendar, PutsTheExtraWeekWhereItBelongs) {
    // Drifts from 1 January 2000 to 25 December 2004, seven days off; the year before gets a 53rd week.
    struct Case {
        DateFunction month;
        std::vector<int> weeks;  // of the last months
    };
    // The week goes where no month gets longer than five weeks: 4-4-5 takes it in its middle
    // month, 4-5-4 and 5-4-4 in their last.
    for (const auto& [month, weeks] : std::initializer_list<Case>{{LunarMonth445, {4, 5, 5}},
                                                                  {LunarMonth454, {4, 5, 5}},
                                                                  {LunarMonth544, {5, 4, 5}},
                                                                  {LunarMonth, {4, 4, 5}}}) {
        const Calendar calendar({.yearStart = 20000101,
                                 .weekStart = 6,
                                 .partialWeek = PartialWeek::Ignore,
                                 .extraWeek = ExtraWeek::Seven,
                                 .year = LunarYear,
                                 .quarter = LunarQuarter,
                                 .month = month});
        const Period year = calendar.period(LunarYear, 20041230);
        // Four years of 364 days after 1 January 2000. To 31 December 2004 it is 371 days, which
        // are 53 weeks.
        EXPECT_EQ(year.first, 20031227u);
        EXPECT_EQ(year.last, 20041231u);
        const Period quarter = calendar.period(LunarQuarter, year.last);
        // 13 weeks and the extra one.
        EXPECT_EQ(dayNumber(quarter.last) - dayNumber(quarter.first) + 1, 14 * 7);
        std::uint32_t date = year.last;
        // Goes backwards from the end of the year: the day before each month leads to the one
        // before it, so the lengths are read from the last.
        for (auto length = weeks.rbegin(); length != weeks.rend(); ++length) {
            const Period period = calendar.period(month, date);
            EXPECT_EQ(dayNumber(period.last) - dayNumber(period.first) + 1, *length * 7) << int(month);
            date = DateAddDays(period.first, -1);
        }
        EXPECT_EQ(calendar.label(LunarYear, year.first, "YYYY"), "2004");
        // 52 weeks make 13 months of four weeks; the other patterns have 12 months.
        EXPECT_EQ(calendar.label(month, calendar.period(month, year.last).labelDate, "MM"),
                  month == LunarMonth ? "13" : "12");
        // Days are counted within the lunar month, and the last one has five weeks in all four
        // cases.
        EXPECT_EQ(calendar.label(Day, year.last, "D"), "35");
    }
}

TEST(Calendar, LabelsFiscalLunarYearsByPreference) {
    // 364 days after Monday 3 July 2000 the second year starts, on 2 July 2001. It ends in 2002.
    const Calendar calendar({.yearStart = 20000703, .weekStart = 1, .year = LunarYear});
    EXPECT_EQ(calendar.label(LunarYear, 20010702, "YYYY"), "2001");
    // The preference is read when a label is made, so it works on a calendar that exists already.
    // It is shared by the whole process and has to be set back for the tests that follow.
    language::GetPrefStructPtr()->lunarFiscalLabeling = 1;
    EXPECT_EQ(calendar.label(LunarYear, 20010702, "YYYY"), "2002");
    language::GetPrefStructPtr()->lunarFiscalLabeling = 0;
}

}  // namespace
}  // namespace calc
