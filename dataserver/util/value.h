// Cell values as they are stored, passed and computed.
//
// QmdsValue is the 14-byte record in which values lie in cubes, programs and result lists. Nothing computes on it:
// unpack() gives a Number, pack() takes it back. The enums name what its fields, and those of measures and texts, hold.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <limits>
#include <string>

namespace qmds {

// What a value is. Above Missing nothing counts as a number; of two such states the higher one wins.
enum class State : std::uint8_t {
    Zero = 0,  // a present zero, whatever type and value say
    Number = 1,
    Missing = 2,
    DivisionByZero = 3,
    Overflow = 4,
    Denied = 5,
    OutsideDomain = 6,
    Unset = 7,
    Error = 8,
    CannotCombine = 10,
    Skipped = 11,
    NotApplicable = 12,
};

constexpr bool isPresent(State state) {
    return state <= State::Number;
}
// No value, but no failure either: summaries pass over it.
constexpr bool isMissing(State state) {
    return state == State::Missing || state == State::Unset || state == State::Skipped || state == State::NotApplicable;
}

enum class ValueType : std::uint16_t {
    None = 0,
    Int32 = 1,
    Sint64 = 2,  // sign and magnitude, see SignedMagnitude
    Float64 = 3,
    Text = 4,  // the value is the offset of a zero-ended text in a buffer that travels with it
};

// Bits of a value's flags byte.
enum ValueFlag : std::uint8_t {
    ValueHasFormat = 0x04,    // the cell has a format of its own
    ValueFromMissing = 0x80,  // a missing operand was counted as zero
};

// How the values below a category make its total.
enum class RollupKind : std::uint16_t {
    None = 0,
    Sum = 1,
    Count = 2,
    CountNonZero = 3,
    Minimum = 4,
    Maximum = 5,
    Any = 6,
    All = 7,
    ValueTimesWeight = 9,
    Average = 10,
    WeightedAverage = 11,
    SampleVariance = 12,       // over n - 1
    SampleDeviation = 13,      // over n - 1
    PopulationVariance = 14,   // over n
    PopulationDeviation = 15,  // over n
    CategoryCount = 17,
    FirstPeriod = 20,
    LastPeriod = 21,
    CurrentPeriod = 22,
    LikeMeasure = 23,
};

enum class TextKind : std::uint16_t {
    Code = 0,
    Tag = 1,
    Label = 2,
    Alias = 3,
    Description = 4,
    Format = 5,
    Calculation = 6,
    Query = 7,
    Database = 8,
    ServerType = 9,
    ByteCode = 10,
    Password = 11,
    Security = 12,
    Distributor = 13,
};
inline constexpr std::uint16_t TextKindCount = 14;

enum class ObjectKind : std::uint16_t {
    Application = 0,
    Dimension = 1,
    Category = 2,
    Measure = 3,
    Class = 4,
    Level = 5,
    Currency = 6,
};

// The names that traces write: "LABEL"; "CATEGORY " and "CAT ".
const char* textKindName(TextKind kind);
std::string objectKindName(ObjectKind kind, bool shortName = false);

// 10 to the power of `decimals`.
double powerOfTen(unsigned decimals);

}  // namespace qmds

// A stored 64-bit integer: 63 bits of magnitude, least significant byte first, and the sign on top. Zero may carry
// either sign.
struct __attribute__((packed)) QmeI64 {
    static constexpr std::uint64_t SignBit = std::uint64_t{1} << 63;

    std::uint64_t bits = 0;

    constexpr std::uint64_t magnitude() const { return bits & ~SignBit; }
    constexpr bool negative() const { return (bits & SignBit) != 0 && magnitude() != 0; }
    constexpr std::int64_t toInteger() const {
        const auto number = static_cast<std::int64_t>(magnitude());
        return (bits & SignBit) != 0 ? -number : number;
    }
    // The smallest integer has no magnitude here; callers keep it out.
    static constexpr QmeI64 of(std::int64_t number) {
        return number < 0 ? QmeI64{(0 - static_cast<std::uint64_t>(number)) | SignBit}
                          : QmeI64{static_cast<std::uint64_t>(number)};
    }
};
static_assert(sizeof(QmeI64) == 8);

// byte  0      1      2        4         6
//      +------+------+--------+---------+-------------------------------+
//      | state| flags| type   | decimals| value, least significant first|
//      +------+------+--------+---------+-------------------------------+
// Integers hold value x 10^decimals. Decimals never scale a FLOAT64.
struct __attribute__((packed)) QmdsValue {
    qmds::State state = qmds::State::Zero;
    std::uint8_t flags = 0;
    qmds::ValueType type = qmds::ValueType::None;
    std::uint16_t decimals = 0;
    std::uint64_t bits = 0;

    static constexpr QmdsValue int32(std::int32_t number, std::uint16_t decimals = 0) {
        return {qmds::State::Number, 0, qmds::ValueType::Int32, decimals, static_cast<std::uint32_t>(number)};
    }
    static constexpr QmdsValue float64(double number) {
        return {qmds::State::Number, 0, qmds::ValueType::Float64, 0, std::bit_cast<std::uint64_t>(number)};
    }
    // A value that is no number: missing, denied, an error.
    static constexpr QmdsValue absent(qmds::State state) { return {state, 0, qmds::ValueType::Int32, 0, 0}; }

    constexpr std::int32_t asInt32() const { return static_cast<std::int32_t>(static_cast<std::uint32_t>(bits)); }
    constexpr double asFloat64() const { return std::bit_cast<double>(std::uint64_t{bits}); }
    constexpr QmeI64 asSint64() const { return QmeI64{bits}; }
};
static_assert(sizeof(QmdsValue) == 14);

namespace qmds {

// An unpacked value, on which all arithmetic runs. A present zero is the integer 0 in state Number.
struct Number {
    enum class Kind : std::uint8_t { Integer, Real, Text };

    union {
        std::int64_t integer = 0;  // value x 10^decimals
        double real;
        const char* text;  // zero-ended, owned by whoever made the number
    };
    std::uint16_t decimals = 0;  // of integers only
    State state = State::Number;
    Kind kind = Kind::Integer;
    std::uint8_t flags = 0;
    bool openCounter = false;  // for the evaluator
    std::uint16_t unused = 0;  // no gap: the compiler then moves a number as two words

    static Number ofInteger(std::int64_t integer, std::uint16_t decimals = 0) {
        Number number;
        number.integer = integer;
        number.decimals = decimals;
        return number;
    }
    static Number ofReal(double real) {
        Number number;
        number.real = real;
        number.kind = Kind::Real;
        return number;
    }
    static Number ofText(const char* text) {
        Number number;
        number.text = text;
        number.kind = Kind::Text;
        return number;
    }
    static Number absent(State state) {
        Number number;
        number.state = state;
        return number;
    }

    bool present() const { return state == State::Number; }
    // Its size; for numbers only.
    double toDouble() const {
        if (kind == Kind::Real) return real;
        return decimals == 0 ? static_cast<double>(integer) : static_cast<double>(integer) / powerOfTen(decimals);
    }
};

// A type that is none of the table's gives state Error, and so does a text, whose buffer only its owner knows.
Number unpack(const QmdsValue& value);
// INT32 when it fits, else FLOAT64; an infinite or undefined number gets its state.
inline QmdsValue pack(const Number& number) {
    if (!number.present()) return {number.state, number.flags, ValueType::Int32, 0, 0};
    if (number.kind == Number::Kind::Text) return {State::Number, number.flags, ValueType::Text, 0, 0};
    const auto small = static_cast<std::int32_t>(number.integer);
    if (number.kind == Number::Kind::Integer && number.integer == small)
        return {State::Number, number.flags, ValueType::Int32, number.decimals, static_cast<std::uint32_t>(small)};
    return {State::Number, number.flags, ValueType::Float64, 0, std::bit_cast<std::uint64_t>(number.toDouble())};
}

// Rounds |number| x 10^decimals half up, as the text of the number would: 1.005 with 2 decimals gives 101.
double roundedMagnitude(double number, unsigned decimals);

// Below 0, 0 or above 0 as `left` sorts before, with or after `right`: numbers by size, then the states above.
int compare(const Number& left, const Number& right);

}  // namespace qmds
