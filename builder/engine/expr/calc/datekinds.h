// The codes of date levels and calendars. They stand alone, so that what reads dates without a model shares them.
#pragma once

#include <cstdint>

namespace engine {

enum class DateFunction : std::uint8_t {
    Undefined,
    None,
    Year,
    LunarYear,
    Quarter,
    LunarQuarter,
    Month,
    LunarMonth,
    LunarMonth445,
    LunarMonth454,
    LunarMonth544,
    Week,
    Day,
};

// The steps of a calendar, whatever their kind of year.
enum DateSlot { YearSlot, QuarterSlot, MonthSlot, WeekSlot, DaySlot, DateSlots };

constexpr DateSlot slotOf(DateFunction function) {
    if (function <= DateFunction::LunarYear) return YearSlot;
    if (function <= DateFunction::LunarQuarter) return QuarterSlot;
    if (function <= DateFunction::LunarMonth544) return MonthSlot;
    return function == DateFunction::Week ? WeekSlot : DaySlot;
}

// To which period a week belongs that lies in two.
enum class PartialWeek : std::uint8_t { None, First, Last, Largest, Split, SplitIfGreater, Ignore };
// How many days short a lunar year has to be to get a 53rd week.
enum class ExtraWeek : std::uint8_t {
    Undefined,
    None,
    Seven,
    SixOrMore,
    FiveOrMore,
    FourOrMore,
    ThreeOrMore,
    TwoOrMore,
    OneOrMore
};

}  // namespace engine
