// Calculations with dates, and values as texts, as queries of an Access database have them.
//
// Dates are days since 30 December 1899 without a time. Periods are named "yyyy", "q", "m", "ww", "w", "d" or "y";
// those of hours and less are refused.
#pragma once

#include "builder/access/tablefile.h"

namespace tables {

// A date as databases count it: days since 30 December 1899.
std::int64_t dayOf(const Date& date);
Date dateOfAccess(double day);
// Years of two digits lie between 1930 and 2029.
int fullYear(int year);
// 2003-12-24, 12/24/2003 or 12/24/03; what is none isn't valid.
Date dateIn(std::string_view text);

// How weeks are counted.
struct WeekRule {
    static constexpr double Sunday = 1;
    double firstDay = Sunday;  // 1 to 7
    double leastDays = 1;      // that the first week has of its year

    // By the numbers that queries give: 0 for what the system does, which is the first of the others. The first week is
    // that of 1 January (1), the first with four days in the year (2), or the first whole one (3).
    static WeekRule of(double firstDay, double firstWeek = 1);
};

// Months and days outside their range reach into the neighbours: day 0 is the last one of the month before.
double daySerial(double year, double month, double day);
Result<Value> dateAdd(std::string_view period, double count, const Value& date);
// What begins between them.
Result<Value> dateDifference(std::string_view period, const Value& from, const Value& to, const WeekRule& rule = {});
Result<Value> datePart(std::string_view period, const Value& date, const WeekRule& rule = {});
// The day that a value is, also when it is a text like 2003-12-24 or 12/24/2003.
Result<double> dayIn(const Value& value);

// "yyyy-mm" for dates, "#,##0.00" for numbers. Formats with a name are refused: they follow the user's settings.
Result<Value> formatted(const Value& value, std::string_view format);

}  // namespace tables
