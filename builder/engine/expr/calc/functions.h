// The words of expressions: one table tells for each how it is written, what it takes and gives, and how it is
// computed. Checker, printer, compiler, keyword look-up and evaluator all read this table.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "builder/engine/expr/calc/block.h"
#include "builder/language/outcome.h"

namespace calc {

using language::MessageId;
using language::Outcome;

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

enum class Role : std::uint8_t {
    Structure,   // brackets, commas, the parts of an "if"
    Operand,     // literal or reference
    Operator,    //
    Comparison,  //
    Function,    // takes as many values as its first form tells
    Summary,     // takes a list of values; in categories also sets and levels
    Unknown,     // known as a word, but in no expression
};

// One way to compute a word, by the types of its arguments.
struct Form {
    Operation run = nullptr;
    std::array<ValueType, 3> arguments{};
    std::uint8_t count = 0;  // of arguments; List: as many as are given, all of the first type
    ValueType result{};

    static constexpr std::uint8_t List = 255;
};

struct Word {
    TokenCode code = TokenCode::None;
    MessageId saved = MessageId::None;    // in model files
    MessageId display = MessageId::None;  // in the user's language
    Role role = Role::Unknown;
    bool inCubes = false;  // cubes can compute it too
    // Operators have a form for each type of their first operand, in the order of ValueType; functions have one.
    std::array<Form, 3> forms{};
};

const Word& word(TokenCode code);
// Its text for people or for model files; empty for what has none.
std::string_view textOf(TokenCode code, bool display);

// The word that a text stands for, in capitals or not; None for an unknown one.
TokenCode ExprTokenLookup(std::string_view text);

}  // namespace calc
