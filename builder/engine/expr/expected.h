// What may stand at a word of an expression, and what can be wrong with one.
#pragma once

#include "builder/engine/expr/calc/tokencode.h"

namespace engine {

using calc::TokenCode;
using calc::ValueKind;

// A set of kinds: bit 1 << kind.
using KindMask = std::uint16_t;
constexpr KindMask maskOf(ValueKind kind) {
    return static_cast<KindMask>(1u << static_cast<unsigned>(kind));
}

// What may stand at a token, or what is wrong with it.
enum Expected : std::uint32_t {
    ExpectIf = 0x1,
    ExpectPlus = 0x2,
    ExpectMinus = 0x4,
    ExpectTimes = 0x8,
    ExpectComparison = 0x10,
    ExpectTextComparison = 0x20,
    ExpectOpen = 0x40,
    ExpectClose = 0x80,
    ExpectComma = 0x100,
    ExpectAnd = 0x200,
    ExpectOr = 0x400,
    ExpectNot = 0x800,
    ExpectJoin = 0x1000,  // "+" between texts
    ExpectIsnull = 0x2000,
    ExpectObject = 0x4000,
    ExpectLiteral = 0x8000,
    ExpectPower = 0x20000,
    ExpectEnd = 0x200000,
    KindError = 0x400000,
    SyntaxError = 0x800000,
    ExpectThen = 0x1000000,
    ExpectElse = 0x2000000,
    ExpectFunction = 0x4000000,
    ExpectNull = 0x20000000,
    ExpectDivide = 0x80000000,
};

// Behind the kinds that may stand somewhere: a word for a set or a level may, too.
inline constexpr KindMask SetWord = 0x100, LevelWord = 0x200;

// What is wrong with a typed word.
enum class Fault : std::uint8_t {
    None,
    UnknownWord,    // also a number or date that is none
    UnknownName,    // of nothing that can be named here
    AmbiguousName,  // of several things
    OpenQuote,
    Misplaced,  // another word must stand here
    WrongKind,  // a value of another kind must
};

}  // namespace engine
