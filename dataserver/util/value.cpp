/*
 * Turns stored values into Numbers and compares, rounds and calculates with them. Arithmetic on
 * integers first brings both sides to the same decimals with align() and stays exact while the
 * results fit 64 bits; otherwise it goes on in doubles. unpack() prepares for this: it leaves
 * integers with at most 18 decimals, the range of the table of powers, and turns infinite or
 * undefined reals into states. The names for traces are looked up by the value of their enum.
 */
#include "dataserver/util/value.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "dataserver/util/arithmetic.h"

namespace qmds {
namespace {

// Up to here a power of ten fits 64 bits, and an integer with so many decimals can still be scaled.
constexpr unsigned MostDecimals = 18;

constexpr auto Powers = [] {
    std::array<std::int64_t, MostDecimals + 1> powers{1};
    for (unsigned i = 1; i <= MostDecimals; ++i) powers[i] = powers[i - 1] * 10;
    return powers;
}();

// Indexed by TextKind, so the order must follow that enum.
constexpr const char* TextKindNames[TextKindCount] = {
    "CODE",  "TAG",      "LABEL",       "ALIAS",    "DESCRIPTION", "FORMAT",   "CALCULATION",
    "QUERY", "DATABASE", "SERVER_TYPE", "BYTECODE", "PASSWORD",    "SECURITY", "OEM_DISTRIBUTOR"};

struct ObjectName {
    const char* full;
    const char* brief;
};
// Indexed by ObjectKind. Each name ends in a space, as does the text for an unknown kind, so that
// a caller can append to it directly.
constexpr ObjectName ObjectNames[] = {{"APPLICATION ", "APP "}, {"DIMENSION ", "DIM "}, {"CATEGORY ", "CAT "},
                                      {"MEASURE ", "MEA "},     {"CLASS ", "CLS "},     {"LEVEL ", "LEV "},
                                      {"CURRENCY ", "CUR "}};

// Integers of any decimals, compared without loss.
int compareIntegers(const Number& a, const Number& b) {
    // 64 bits times 10^18 stays below 2^127, so scaling can't overflow here. 1.5 and 1.25 are
    // stored as 15 and 125 and compared as 150 and 125.
    __int128 left = a.integer;
    __int128 right = b.integer;
    if (a.decimals < b.decimals) left *= Powers[b.decimals - a.decimals];
    if (b.decimals < a.decimals) right *= Powers[a.decimals - b.decimals];
    return (left > right) - (left < right);
}

}  // namespace

const char* textKindName(TextKind kind) {
    const auto index = static_cast<std::uint16_t>(kind);
    return index < TextKindCount ? TextKindNames[index] : "Unknown";
}

std::string objectKindName(ObjectKind kind, bool shortName) {
    const auto index = static_cast<std::uint16_t>(kind);
    if (index >= std::size(ObjectNames)) return "Unknown: " + std::to_string(index) + " ";
    return shortName ? ObjectNames[index].brief : ObjectNames[index].full;
}

double powerOfTen(unsigned decimals) {
    // Each power in the table converts to a double exactly.
    return decimals <= MostDecimals ? static_cast<double>(Powers[decimals]) : std::pow(10.0, decimals);
}

Number unpack(const QmdsValue& value) {
    Number number;
    number.flags = value.flags;
    // Type and value are ignored: the fresh Number is already a present integer 0. Only the flags
    // are carried over.
    if (value.state == State::Zero) return number;
    number.state = value.state;
    if (value.state != State::Number) return number;
    switch (value.type) {
        case ValueType::Int32:
            number.integer = value.asInt32();
            break;
        case ValueType::Sint64:
            number.integer = value.asSint64().toInteger();
            break;
        case ValueType::Float64: {
            const double real = value.asFloat64();
            if (!std::isfinite(real)) {
                // Keeps NaN and infinity out of later arithmetic, where NaN would compare as equal
                // to every number.
                number.state = std::isnan(real) ? State::Error : State::Overflow;
                return number;
            }
            number.kind = Number::Kind::Real;
            number.real = real;
            return number;
        }
        default:
            number.state = State::Error;
            return number;
    }
    number.decimals = value.decimals;
    if (number.decimals > MostDecimals) {
        // `integer` and `real` share their memory, so the integer must be read before the real is
        // written. 5 with 20 decimals becomes the real 5e-20.
        number.real = static_cast<double>(number.integer) / powerOfTen(number.decimals);
        number.kind = Number::Kind::Real;
        number.decimals = 0;
    }
    return number;
}

double roundedMagnitude(double number, unsigned decimals) {
    // Up to 2^51 the number may lie one step below the half that its text means; from 2^52 on it is whole.
    constexpr double NudgeBelow = 0x1p51;
    constexpr double WholeFrom = 0x1p52;
    // The sign is dropped, so -2.5 without decimals gives 3; a caller that needs the sign must
    // keep it.
    double scaled = std::fabs(number) * powerOfTen(decimals);
    // 1.005 x 100 comes out just below 100.5, and the nudge lifts it over the half. From 2^51 on
    // doubles are half a unit apart, so the same factor would push a whole number up to the next
    // half and round it wrongly.
    if (scaled < NudgeBelow) scaled *= 1 + 0x1p-52;
    // From 2^52 on adding 0.5 could itself round an odd number up to the next even one.
    return scaled < WholeFrom ? std::floor(scaled + 0.5) : scaled;
}

int compare(const Number& left, const Number& right) {
    // Number is the lowest of the states that occur here, so a present value sorts before a
    // missing one, and that before an error.
    if (!left.present() || !right.present()) {
        return static_cast<int>(left.state) - static_cast<int>(right.state);
    }
    if (left.kind == Number::Kind::Text || right.kind == Number::Kind::Text) {
        // Texts sort after numbers, whatever they contain.
        if (left.kind != right.kind) return left.kind == Number::Kind::Text ? 1 : -1;
        return std::strcmp(left.text, right.text);
    }
    if (integers(left, right)) return compareIntegers(left, right);
    const double a = left.toDouble();
    const double b = right.toDouble();
    return (a > b) - (a < b);
}

// 1.5 and 1.25 give 150 and 125 with 2 decimals. After false, `left` and `right` must not be used,
// as a product may have been cut off.
bool align(const Number& a, const Number& b, std::int64_t& left, std::int64_t& right, std::uint16_t& decimals) {
    if (!integers(a, b)) return false;
    decimals = std::max(a.decimals, b.decimals);
    return !__builtin_mul_overflow(a.integer, Powers[decimals - a.decimals], &left) &&
           !__builtin_mul_overflow(b.integer, Powers[decimals - b.decimals], &right);
}

Number addUnlike(const Number& a, const Number& b) {
    std::int64_t left = 0, right = 0, sum = 0;
    std::uint16_t decimals = 0;
    // 1.5 + 1.25 is 150 + 125, so 275 with 2 decimals. A sum beyond 64 bits is computed again from
    // the operands as doubles.
    if (align(a, b, left, right, decimals) && !__builtin_add_overflow(left, right, &sum))
        return Number::ofInteger(sum, decimals);
    return realResult(a.toDouble() + b.toDouble());
}

Number subtractUnlike(const Number& a, const Number& b) {
    std::int64_t left = 0, right = 0, difference = 0;
    std::uint16_t decimals = 0;
    if (align(a, b, left, right, decimals) && !__builtin_sub_overflow(left, right, &difference))
        return Number::ofInteger(difference, decimals);
    return realResult(a.toDouble() - b.toDouble());
}

Number multiplyReals(const Number& a, const Number& b) {
    return realResult(a.toDouble() * b.toDouble());
}

Number modulus(const Number& a, const Number& b) {
    // Must come first, as the integer remainder by zero is undefined.
    if (isZero(b)) return Number::absent(State::DivisionByZero);
    std::int64_t left = 0, right = 0;
    std::uint16_t decimals = 0;
    // The smallest integer % -1 would overflow, though the remainder by -1 is 0 for any number.
    // The sign follows the left side, as with fmod: -7.5 and 2 give -75 % 20 = -15, so -1.5.
    if (align(a, b, left, right, decimals)) return Number::ofInteger(right == -1 ? 0 : left % right, decimals);
    return realResult(std::fmod(a.toDouble(), b.toDouble()));
}

// Cuts toward zero in both branches: -275 with 2 decimals and the real -2.75 both give -2. What
// isn't an integer is read as a real, so texts must be kept out.
Number wholePart(const Number& a) {
    if (a.kind == Number::Kind::Integer) return Number::ofInteger(a.integer / Powers[a.decimals]);
    const double whole = std::trunc(a.real);
    constexpr double Limit = 0x1p31;
    // The limit also keeps the cast within the range of the integer; larger numbers stay real.
    return std::fabs(whole) < Limit ? Number::ofInteger(static_cast<std::int64_t>(whole)) : Number::ofReal(whole);
}

}  // namespace qmds
