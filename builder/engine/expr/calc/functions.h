// The words of expressions: one table tells for each how it is written, what it takes and gives, and how it is
// computed. Checker, printer, compiler, keyword look-up and evaluator all read this table.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "builder/engine/expr/calc/block.h"
#include "builder/engine/expr/calc/tokencode.h"
#include "builder/language/outcome.h"

namespace calc {

using language::MessageId;
using language::Outcome;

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
    MessageId tip = MessageId::None;      // says what it does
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
