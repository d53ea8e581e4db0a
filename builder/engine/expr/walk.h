// One walk over the tokens of an expression does all there is to do with them: it checks syntax and kinds, marks what
// may stand at each token, prints the expression, and builds the tree from which programs are compiled.
//
//   condition  = all { or all }                    all     = { not } comparison { and { not } comparison }
//   comparison = sum [ (= | > | >= | < | <= | <> | !=) sum | isnull ]
//   sum        = term { (+ | -) term }             term    = power { (* | /) power }
//   power      = factor [ ^ power ]                factor  = [ + | - ] operand
//   operand    = literal | object | ( condition ) | function [ ( arguments ) ]
//              | if ( condition ) then ( sum ) else ( sum | NULL )
//
// The words of conditions are accepted only where a truth value is expected. The walk never stops at an error: it marks
// the token and goes on behind it.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "builder/engine/expr/calc/functions.h"
#include "builder/engine/expr/expected.h"
#include "builder/engine/model/object.h"

namespace engine {

struct PlainToken {
    TokenCode code = TokenCode::None;
    ValueKind kind = ValueKind::Null;  // of a literal or object; the walk adds those of operators and functions
    std::string text{};                // a literal, or the name under which an object is written
    bool missing = false;              // a reference to an object that is gone
    std::uint32_t expected = 0;        // set by the walk, as is the next
    KindMask allowed = 0;
};

enum class PrintMode : std::uint8_t {
    Plain,
    WithIds,    // for model files: objects with kind and unique id
    WithNames,  // the same with names only
    Cube,       // as the cubes' calculations read it
};

struct WalkSettings {
    ObjectType context = ObjectType::Column;  // or Category, Measure; Dimension: a calculation definition
    ValueKind result = ValueKind::Number;     // Date, Char; all others ask for a number
    bool print = false;
    PrintMode mode = PrintMode::Plain;
    bool displayWords = false;
};

struct SyntaxNode {
    TokenCode code = TokenCode::None;
    ValueKind kind = ValueKind::Null;
    std::size_t token = 0;
    std::vector<std::size_t> arguments{};
};

struct Walked {
    ValueKind kind = ValueKind::Null;  // Null: the expression is wrong, or gives something else than was asked for
    std::string text;                  // each part followed by a blank
    std::vector<SyntaxNode> nodes;     // in the order in which they are computed; the last one is the whole
};

// `tokens` end with an End token; it is taken as given when it is missing.
Walked walk(std::vector<PlainToken>& tokens, const WalkSettings& settings);

}  // namespace engine
