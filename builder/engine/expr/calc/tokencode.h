// The codes of the words of expressions, and the kinds of their values.
#pragma once

#include <cstddef>
#include <cstdint>

namespace calc {

enum class ValueKind : std::uint8_t {
    Null,  // any: what no check has worked out yet, and NULL
    Bool,
    Number,
    Char,
    Date,
    Category,
    CategorySet,
    Level,
    Time,
    DateTime,
    Interval,
    MixedDate,  // a date with an interval
    DayCount,   // the difference of two dates
};

enum class TokenCode : std::uint8_t {
    None,
    End,
    Absolute,
    Accumulate,
    AccumulatePercentOfBase,
    AddDays,
    AddMonths,
    AddYears,
    Age,
    And,
    Average,
    Catset,
    Ceiling,
    CharLength,
    Comma,
    Constant,  // its text is in the token
    DateToDaysFrom1900,
    Day,
    DaysFrom1900ToDatetime,
    DaysToEndOfMonth,
    Divide,
    Else,
    Equal,
    FirstOfMonth,
    FirstWord,
    Floor,
    Greater,
    GreaterEqual,
    PercentGrowth,
    If,
    IntegerDivide,
    Isnull,
    Item,  // an object of the model
    LastOfMonth,
    Left,
    Less,
    LessEqual,
    Level,
    Lower,
    Open,
    Max,
    Min,
    Minus,
    Mod,
    Month,
    MonthOfYmdInterval,
    MonthsBetween,
    Times,
    Not,
    NotEqual,
    Null,
    NumberToString,
    Or,
    Pack,
    Percent,
    SrdateToDate,
    Plus,
    Position,
    Power,
    Reverse,
    Right,
    RoundDown,
    RoundNear,
    RoundUp,
    RoundZero,
    Close,
    Share,
    Spread,
    Sqrt,
    StringToNumber,
    Substitute,
    Substring,
    Then,
    TimeToZero,
    Today,
    TrimLeading,
    TrimTrailing,
    Enter,  // the editor's mark for what is still to be typed
    Upper,
    Change,
    Year,
    YearOfYmdInterval,
    YearsBetween,
    Unequal,
};
inline constexpr std::size_t TokenCodes = 84;

}  // namespace calc
