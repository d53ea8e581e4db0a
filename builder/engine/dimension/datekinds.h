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
