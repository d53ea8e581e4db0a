/*
 * Keeps typed values in rows and prints them with the formats of their columns. Values are stored
 * under column ids, while the functions that a grid calls count columns by place; text and
 * isNumber translate from place to id before they look a value up. So columns can be replaced or
 * change place without touching the rows.
 */
#include "desktop/lists/recordtable.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <ctime>

namespace desktop {
namespace {

constexpr std::size_t LongestDate = 256;

// Measures first, then prints: 1.5 with "%f" needs 8 characters. The second call gets one more for
// the closing zero, for which a string has room. The format must suit the type of the value.
template <class Value>
std::string printed(const char* format, Value value) {
    if (!*format) return {};
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
    std::string text(static_cast<std::size_t>(std::snprintf(nullptr, 0, format, value)), '\0');
    std::snprintf(text.data(), text.size() + 1, format, value);
#pragma GCC diagnostic pop
    return text;
}

std::string printed(const char* format, const Date& date) {
    if (!*format) return {};
    if (!date.valid()) return "Invalid DateTime";
    const std::chrono::year_month_day day{std::chrono::year(date.year), std::chrono::month(date.month),
                                          std::chrono::day(date.day)};
    std::tm parts{};
    // A tm counts years from 1900 and months from 0, so February 2024 is 124 and 1.
    parts.tm_year = date.year - 1900;
    parts.tm_mon = date.month - 1;
    parts.tm_mday = date.day;
    parts.tm_hour = date.hour;
    parts.tm_min = date.minute;
    parts.tm_sec = date.second;
    // strftime takes the weekday and the day of the year as they are and doesn't derive them. For
    // 29 February 2024 they are 4, a Thursday, and 59, counted from 0.
    parts.tm_wday = static_cast<int>(std::chrono::weekday(std::chrono::sys_days(day)).c_encoding());
    const auto newYear = std::chrono::sys_days(day.year() / std::chrono::January / 1);
    parts.tm_yday = static_cast<int>((std::chrono::sys_days(day) - newYear).count());
    std::array<char, LongestDate> text;
    // strftime returns the length, or 0 when the text and its closing zero don't fit; the result
    // is then empty.
    return {text.data(), std::strftime(text.data(), text.size(), format, &parts)};
}

}  // namespace

bool Date::valid() const {
    const std::chrono::year_month_day date{std::chrono::year(year), std::chrono::month(month), std::chrono::day(day)};
    const auto within = [](int value, int end) { return value >= 0 && value < end; };
    // The calendar check knows leap years: 29 February passes in 2024 but not in 2023. Hour 24 and
    // second 60 are refused.
    return month > 0 && day > 0 && date.ok() && within(hour, 24) && within(minute, 60) && within(second, 60);
}

// A replaced column moves to the end, so the places of those behind it drop by one. Values already
// stored under its id show in the new column.
void RecordTable::addColumn(RecordColumn column) {
    if (column.longName.empty()) column.longName = column.name;
    std::erase_if(columns_, [&](const RecordColumn& old) { return old.id == column.id; });
    columns_.push_back(std::move(column));
}

int RecordTable::place(int id) const {
    const auto found = std::ranges::find(columns_, id, &RecordColumn::id);
    return found == columns_.end() ? -1 : static_cast<int>(found - columns_.begin());
}

// The pointer leads into the vector of columns and must not be kept across addColumn.
const RecordColumn* RecordTable::column(int id) const {
    const int place = this->place(id);
    return place < 0 ? nullptr : &columns_[place];
}

int RecordTable::addRow() {
    rows_.emplace_back();
    return rowCount() - 1;
}

// Here the column is an id, not a place. The row must exist; null means that nothing was set under
// this id.
const Field* RecordTable::field(int row, int column) const {
    const auto found = rows_[row].find(column);
    return found == rows_[row].end() ? nullptr : &found->second;
}

std::string RecordTable::text(int row, int column) const {
    const RecordColumn& shown = columns_[column];
    const Field* value = field(row, shown.id);
    if (!value) return {};
    if (const int* whole = std::get_if<int>(value)) return printed(shown.whole, *whole);
    if (const float* real = std::get_if<float>(value)) return printed(shown.real, static_cast<double>(*real));
    if (const Date* date = std::get_if<Date>(value)) return printed(shown.date, *date);
    const std::string* text = std::get_if<std::string>(value);
    // A field that was set but holds no value ends here, too, and gives an empty text.
    return text ? *text : std::string();
}

// As the first value in it is.
bool RecordTable::isNumber(int column) const {
    // Rows without a field are passed over, but one set to an empty value counts as the first and
    // makes the answer false.
    for (int row = 0; row < rowCount(); ++row)
        if (const Field* value = field(row, columns_[column].id))
            return std::holds_alternative<int>(*value) || std::holds_alternative<float>(*value);
    return false;
}

}  // namespace desktop
