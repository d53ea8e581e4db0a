// What the functions of expressions do with single values. A result may be wrong or missing. Characters count from 1.
#pragma once

#include <string_view>

#include "builder/engine/expr/calc/block.h"

namespace calc::meaning {

using Number = Answer<double>;
using Text = Answer<std::string_view>;
using Day = Answer<Date>;

// ---- Numbers

Number power(double base, double exponent);
double absolute(double value);
double ceiling(double value);
double floor(double value);
Number squareRoot(double value);
Number integerDivide(double value, double by);  // cut toward zero
Number remainder(double value, double by);      // with the sign of the value
Number percent(double value, double of);
// To a number of decimals; below 0, to tens, hundreds and so on.
Number roundNear(double value, double decimals);  // halves away from zero
Number roundUp(double value, double decimals);
Number roundDown(double value, double decimals);
Number roundZero(double value, double decimals);

// ---- Texts

double charLength(std::string_view text);
std::string_view firstWord(std::string_view text);
std::string_view trimLeading(std::string_view text);
std::string_view trimTrailing(std::string_view text);
// Places outside the text give what lies inside.
std::string_view left(std::string_view text, double count);
std::string_view right(std::string_view text, double count);
std::string_view substring(std::string_view text, double from, double count);
double position(std::string_view part, std::string_view text);  // 0: nowhere
Text join(Surroundings& around, std::string_view first, std::string_view second);
Text lower(Surroundings& around, std::string_view text);
Text upper(Surroundings& around, std::string_view text);
Text reverse(Surroundings& around, std::string_view text);
Text pack(Surroundings& around, std::string_view text);    // no blanks outside, single ones inside
Text spread(Surroundings& around, std::string_view text);  // a blank between characters
// `pairs`: each first character becomes the one behind it.
Text substitute(Surroundings& around, std::string_view text, std::string_view pairs);
Text numberToString(Surroundings& around, double value);
Number stringToNumber(std::string_view text);

// ---- Dates

Day addDays(Date date, double days);
// A day past the end of the month becomes its last.
Day addMonths(Date date, double months);
Day addYears(Date date, double years);
Number year(Date date);
Number month(Date date);
Number day(Date date);
Day firstOfMonth(Date date);
Day lastOfMonth(Date date);
Number daysToEndOfMonth(Date date);
Number dayNumber(Date date);  // 1 January 1900 is 1
Day dateOfDay(double day);
Number monthsBetween(Date from, Date to);  // whole ones; negative when `to` is earlier
Number yearsBetween(Date from, Date to);
Day age(Surroundings& around, Date date);  // years, months and days as one number YYYYMMDD
double yearOfInterval(Date interval);
double monthOfInterval(Date interval);
Date today(Surroundings& around);
Day dateOfNumber(double number, double centuryBreak);  // as a column of predefined dates reads it

}  // namespace calc::meaning
