// Date categories that the calendar makes, without data.
#pragma once

#include "builder/engine/dimension/level.h"
#include "builder/engine/expr/calc/dates.h"

namespace engine {

// How a drill path cuts time, with the date functions of its levels.
calc::CalendarSettings calendarSettings(Ref<Category> drillPath);
// How the labels of a date level are written.
std::string labelFormat(Ref<Level> level);

// Finds or makes the categories of a level below a parent for a range of dates, and of the levels below it as long as
// these want all dates. Dates are YYYYMMDD. When it fails or the user stops it, the model is to be backed out.
Outcome generateDates(Ref<Category> parent, Ref<Level> level, std::uint32_t from, std::uint32_t to,
                      Ref<Category> drillPath);
// The category that collects what is no date of the range: EarlyDate, LateDate or InvalidDate. It lies at the first
// level of a drill path, and may have one below it at the next level, and so on.
Outcome makeCatchAll(Ref<Category> parent, Ref<Level> level, std::uint32_t date);
// Whether it is the one of what is no date at all. That comes before all periods: it must not be the last one.
bool isNoPeriod(Ref<Category> category);

// While dates are counted, the user sees how far they are and is asked once when there are very many.
void DateSetCountDates(bool on);
class DateCounting {
  public:
    explicit DateCounting(std::uint32_t expected);
    ~DateCounting();
    DateCounting(const DateCounting&) = delete;
    DateCounting& operator=(const DateCounting&) = delete;
};

}  // namespace engine
