// The bytes in which a report keeps its calculations, and the one table of what may stand there.
//
// The first byte is the type, then come tokens, each a byte and its operands, little-endian and not aligned. An
// operator stands behind its operands; End closes all. A part within a calculation has a type of its own in front.
//
//     A + B     3   1 1 A   1 1 B   3   255          1 1 A: one category, number A of the report's pool of names
//     % of base 6   20  16 6 1 29 V 17  16 6 1 29 B 17  21   255       29 V: the calculation with number V
//
// Behind End stands one more byte when the calculation has marks for its base.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "client/grid/facts.h"
#include "client/grid/terms.h"
#include "client/support/bytes.h"
#include "client/support/texts/texts.h"
#include "dataserver/util/opcodes.h"

namespace formats {

enum class Token : std::uint8_t {
    Reference = 1,  // to a category; of several, the cell where they meet
    Constant = 2,
    Add = 3,
    Subtract = 4,
    Multiply = 5,
    Divide = 6,
    Maximum = 7,
    Minimum = 8,
    Power = 9,
    Average = 10,
    NextArgument = 11,
    AverageEnd = 12,
    Negate = 13,
    Rank = 14,
    RankEnd = 15,
    Part = 16,
    PartEnd = 17,
    Accumulate = 18,
    AccumulateEnd = 19,
    PercentOfBase = 20,
    PercentOfBaseEnd = 21,
    CumulativePercent = 22,
    CumulativePercentEnd = 23,
    Percent = 24,
    Share = 25,
    Intersection = 26,  // of calculations
    IntersectionNext = 27,
    Group = 28,  // several categories as one
    Expression = 29,
    Growth = 30,
    GrowthEnd = 31,
    Forecast = 32,
    Nothing = 33,
    End = 255,
};

// What the outermost operation makes of a calculation. Where two meet in a cell, the higher type is worked out last.
enum class Type : std::uint8_t {
    None = 0,
    Reference = 1,
    Constant = 2,
    Sum = 3,
    Product = 4,
    Function = 5,
    BusinessFunction = 6,
    Intersection = 8,
};

// How operands stand in the bytes.
enum class Shape : std::uint8_t {
    Mark,        // closes or separates
    References,  // count, then numbers of the pool
    Constant,
    Expression,  // a number of the pool
    Forecast,    // three numbers
    Unary,
    Chain,      // a b + c +
    Arguments,  // opened by itself, closed by AverageEnd
    Number,     // a number, a type, a calculation, its closing token
    Parts,      // two calculations, each a Part, and its closing token
    Members,    // count, then for each a type, a calculation and IntersectionNext
};

struct TokenInfo {
    Token token;
    Shape shape;
    Type type;
    const char* code;  // in files; empty for what never stands there
    Token closing = Token::Nothing;
    std::uint32_t fact = 0;  // a bit of grid::ExpressionFacts
    qmds::Opcode opcode = qmds::Opcode::Noop;
    bool isAssociative = false;
};
// Null for a byte that is no token.
const TokenInfo* infoOf(Token token);
const TokenInfo* infoOf(std::string_view code);

// Reads a calculation token by token and never leaves its bytes. Throws support::BytesError.
class TokenReader {
  public:
    explicit TokenReader(std::span<const std::uint8_t> bytes) : bytes_(bytes) {}

    Type type() { return static_cast<Type>(bytes_.get<std::uint8_t>()); }
    const TokenInfo& next();
    std::int32_t number() { return bytes_.get<std::int32_t>(); }
    double constant() { return bytes_.get<double>(); }
    grid::PoolNumber reference() { return bytes_.get<grid::PoolNumber>(); }
    // A count of things that take at least so many bytes each.
    std::uint32_t count(std::size_t size);
    bool isAtEnd() const { return bytes_.left() == 0; }
    [[noreturn]] void fail(const std::string& what) const { bytes_.fail(what); }

  private:
    support::ByteReader bytes_;
};

}  // namespace formats
