// Dates and times as a region writes them, or by a picture such as "d. MMMM yyyy" or "HH:mm". What stands between "'"
// is no field.
//
//   d  day       M  month     1 letter: as many digits as needed, 2: two digits, 3: short name, 4: name
//   y  year      1 or 2 letters: its last two digits; more: all
//   H  hours     h  hours up to 12      m  minutes      s  seconds      t  "AM" or "PM", as the region says it
//
// All are in local time. A time that no calendar has gives an empty text.
#pragma once

#include <ctime>
#include <string>
#include <string_view>

#include "client/support/region.h"

namespace support {

enum class DateForm { Short, Long };

std::string dateText(const Region& region, DateForm form, std::time_t when);
std::string dateText(const Region& region, std::string_view picture, std::time_t when);
std::string timeText(const Region& region, std::time_t when);
std::string timeText(const Region& region, std::string_view picture, std::time_t when);

enum class NameLength { Short, Full };
// Months count from 0, weekdays from 0 for Sunday; empty for all other numbers.
std::string monthName(const Region& region, int month, NameLength length);
std::string dayName(const Region& region, int weekday, NameLength length);

}  // namespace support
