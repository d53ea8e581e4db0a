// What an Excel cell shows. It stores days and times as numbers; only its format tells.
#pragma once

#include <cstdint>
#include <string_view>

#include "builder/access/workbook.h"

namespace tables {

enum class Shows : std::uint8_t { Number, Day, Time };

Shows shownBy(std::string_view format);  // such as "dd.mm.yyyy"
Shows shownByBuiltIn(std::uint16_t format);
// Days count from 1900, or from 1904 as on old Macintoshes.
Value shownAs(Shows shows, double number, bool isFrom1904);

}  // namespace tables
