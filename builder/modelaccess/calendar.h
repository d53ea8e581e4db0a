// What only time dimensions can do: to be made whole in one step, to fill themselves with dates, and to know the
// current period. Beside it what people need to choose dates and their formats.
//
//     createDateDimension(model, {.name = "Years", .column = "Order date", .weeks = true});
//
// Dates are numbers of the form YYYYMMDD, 0 a weekday of Sunday.
#pragma once

#include "builder/modelaccess/settings.h"

namespace modelaccess {

class LwModel;

std::uint32_t defaultYearStart();  // the first day of this year

struct DateDimensionPlan {
    std::string name{};
    std::string column{};  // source column that holds the dates
    std::uint32_t earliestDate = 19010101, latestDate = 21001231;
    std::uint32_t workDays = 0x7F;  // bit d: weekday d
    // Which periods become levels, and of what kind the first three are.
    bool years = true, quarters = true, months = true, weeks = false, days = false;
    DateFunction year = DateFunction::Year, quarter = DateFunction::Quarter, month = DateFunction::Month;
    // With a lunar kind among them the year begins with a week, and extraWeek counts; else partialWeek.
    std::uint32_t yearStart = defaultYearStart();
    std::uint8_t weekStart = 0;
    PartialWeek partialWeek = PartialWeek::Split;
    ExtraWeek extraWeek = ExtraWeek::FourOrMore;
};
// With its levels and relative times. Dates come from the data, or from generateDates().
LwDimension createDateDimension(const LwModel& model, const DateDimensionPlan& plan);

// Makes the categories of a range. Without one, those that the levels want in any case.
void generateDates(const LwDimension& dimension, std::uint32_t from = 0, std::uint32_t to = 0);
void generateDates(const LwModel& model, std::uint32_t from = 0, std::uint32_t to = 0);  // of all time dimensions
// The usual relative times: the current and the last period, to date... Without a drill path on the first one, without
// a level from its first one on.
void createRelativeTimes(const LwDimension& dimension, const LwDrillDown& drillDown = {}, const LwLevel& level = {});

LwCategory currentPeriod(const LwDimension& dimension);
void setCurrentPeriod(const LwDimension& dimension, const LwCategory& period);

// ---- Dates and their formats

std::uint32_t addDays(std::uint32_t date, int days);
// Whether a lunar year can begin that day: it has to be the first of a week.
bool canBeginYear(std::uint32_t date, std::uint8_t weekStart);
void verifyYearStart(std::uint32_t date, std::uint8_t weekStart);  // throws why not

std::uint16_t defaultTimeRank(DateFunction function);
std::string defaultDateFormat(DateFunction function);  // with the letters of the user's language
// 20 November 1996 in this format. Apostrophes in it become quotes. Throws 35208 for what is no format.
std::string dateSample(std::string& format);

// What to offer for the labels of a date level when the user has stored no formats of his own.
struct LabelFormats {
    std::string key{};                    // under which the user's are stored: "Yrfmt1"
    std::string standard{};               // that of the level's function
    std::string shortDate{}, longDate{};  // of the user's region, with what such a level can show
};
LabelFormats labelFormats(DateFunction function, std::string_view shortDate, std::string_view longDate);

// ---- Relative times to choose from: "Year To-Date", "Last Month"

struct PredefinedTime {
    std::string name{};
    RelativeTime time{};
};
// The first is none at all. Without a drill path on the primary one.
std::vector<PredefinedTime> predefinedTimes(const LwDimension& dimension, const LwDrillDown& drillDown = {});
// The place of a relative time among them; their number when it is none of them.
std::size_t findTime(const std::vector<PredefinedTime>& times, const RelativeTime& time);
// The level of the current period and all above it, from there up: what targets and contexts can be.
std::vector<LwLevel> periodLevels(const LwDimension& dimension, const LwDrillDown& drillDown = {});

}  // namespace modelaccess
