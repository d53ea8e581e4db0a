// Calculations with dates, and values as texts, as queries of an Access database have them.
//
// Dates are days since 30 December 1899 without a time. Periods are named "yyyy", "q", "m", "ww", "w", "d" or "y";
// those of hours and less are refused.
#pragma once

#include "builder/access/tablefile.h"

namespace tables {

// Months and days outside their range reach into the neighbours: day 0 is the last one of the month before.
double daySerial(double year, double month, double day);
Result<Value> dateAdd(std::string_view period, double count, const Value& date);
Result<Value> dateDifference(std::string_view period, const Value& from, const Value& to);  // what begins between them
Result<Value> datePart(std::string_view period, const Value& date);
// The day that a value is, also when it is a text like 2003-12-24 or 12/24/2003.
Result<double> dayIn(const Value& value);

// "yyyy-mm" for dates, "#,##0.00" for numbers. Formats with a name are refused: they follow the user's settings.
Result<Value> formatted(const Value& value, std::string_view format);

}  // namespace tables
