// Numbers and dates from the texts of source rows, and numbers back to text. None of it depends on the locale.
//
// A value that can't be read is 0 with a status that says why; the caller decides what becomes of its row.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "builder/engine/expr/calc/sourcekinds.h"
#include "builder/language/outcome.h"

namespace calc {

using engine::DateInput;
using language::MessageId;
using language::Outcome;

enum class Status : std::int8_t { Null = -1, Ok, Error };

// ---- Numbers

struct NumberSeparators {
    char thousands = '\0';  // none; nor when it is the decimal point. ' ' and '\'' stand for all blanks and apostrophes
    char decimalPoint = '.';
};
// Those of the open source. Set them before its first row is read.
inline NumberSeparators sourceSeparators;
void SetNumberSeparators(char thousands, char decimalPoint);

// The number times 10 to the power of `scale`. Takes a sign before or behind the digits and an exponent after D or E.
double ParseSourceNumber(std::string_view text, int scale, Status& status,
                         NumberSeparators separators = sourceSeparators);

// The value times 10 to the power of `scale`, which is -16 to 16.
double ScaleDouble(double value, int scale, Status& status);
std::int32_t ScaleLong(std::int32_t value, int scale, Status& status);  // what is lost behind the point is cut off

// Up to six decimals; beyond 1e100 all digits with an exponent.
std::string numberText(double value);
// The length of a number with decimals without the zeros at its end, and without a point that they leave.
std::size_t TrimNumberText(std::string_view text);

// ---- Dates: numbers of the form YYYYMMDD

// Whether this is no day of the calendar.
bool IsInvalidDate(std::uint32_t date);

// Reads a date whose parts stand in this order: three of "Y", "M", "D" and blanks, as "YM ". Months may be names. Years
// written with one or two digits lie in the century that the preference "CenturyBreak" tells. The parts are put together
// as they are: ask IsInvalidDate whether they make a date.
std::uint32_t ParseDateText(std::string_view text, std::string_view order, bool& error);
std::uint32_t ParseDateText(std::string_view text, std::string_view order, int centuryBreak, bool& error);

// The text of a column whose dates are Ymd to Y. `error` is the message that says what is wrong.
std::uint32_t ParseSlotDate(std::string_view text, DateInput format, Outcome& error, Status& status);

// How a date that is a plain number is read again as text: the order of its parts; empty when the number is the date.
std::string_view predefinedOrder(std::uint32_t number, std::size_t textLength);

// A date column of any format: `number` and `text` are functions that read the value from the source.
template <class Number, class Text>
std::uint32_t GetSlotDate(Number&& number, Text&& text, DateInput format, Outcome& error, Status& status);

std::uint32_t parseOrdered(std::string_view text, std::string_view order, Outcome& error, Status& status);

template <class Number, class Text>
std::uint32_t GetSlotDate(Number&& number, Text&& text, DateInput format, Outcome& error, Status& status) {
    if (format > DateInput::Predefined) return ParseSlotDate(text(), format, error, status);
    const std::uint32_t value = number();
    if (value >= 991231) {
        status = Status::Ok;
        return value;
    }
    const std::string_view written = text();
    return parseOrdered(written, predefinedOrder(value, written.size()), error, status);
}

}  // namespace calc
