/*
 * Holds the table that describes each token and looks entries up in it, by the token's byte for
 * calculations in a report and by its code for text. The byte lookup uses the token's value as an
 * index, so the order of the table is checked while compiling. TokenReader::next() turns a byte
 * into its entry through this lookup, and the caller then reads the operands that the entry's
 * shape calls for.
 */
#include "client/formats/calculations/tokens.h"

#include <algorithm>
#include <array>

namespace formats {

namespace {

using Facts = grid::ExpressionFacts;
using qmds::Opcode;

// A new token goes at the place of its value, not beside its relatives. Divide, Percent and Share
// have the same opcode, so an opcode alone does not lead back to a token.
constexpr TokenInfo tokens[] = {
    {Token::Reference, Shape::References, Type::Reference, "intersection"},
    {Token::Constant, Shape::Constant, Type::Constant, "Const"},
    {Token::Add, Shape::Chain, Type::Sum, "+", {}, Facts::HasAdd, Opcode::Add, true},
    {Token::Subtract, Shape::Chain, Type::Sum, "-", {}, Facts::HasSubtract, Opcode::Subtract},
    {Token::Multiply, Shape::Chain, Type::Product, "*", {}, Facts::HasMultiply, Opcode::Multiply, true},
    {Token::Divide, Shape::Chain, Type::Product, "/", {}, Facts::HasDivide, Opcode::Divide},
    {Token::Maximum, Shape::Chain, Type::Function, "M", {}, Facts::HasMaximum, Opcode::Max, true},
    {Token::Minimum, Shape::Chain, Type::Function, "m", {}, Facts::HasMinimum, Opcode::Min, true},
    {Token::Power, Shape::Chain, Type::Product, "^", {}, Facts::HasPower, Opcode::Power},
    {Token::Average, Shape::Arguments, Type::Product, "a", Token::AverageEnd, Facts::HasAverage},
    {Token::NextArgument, Shape::Mark, Type::None, ""},
    {Token::AverageEnd, Shape::Mark, Type::None, ""},
    {Token::Negate, Shape::Unary, Type::Product, "U-", {}, 0, Opcode::Negate},
    {Token::Rank, Shape::Number, Type::Function, "rank", Token::RankEnd, Facts::HasRank},
    {Token::RankEnd, Shape::Mark, Type::None, ""},
    {Token::Part, Shape::Number, Type::None, "", Token::PartEnd},
    {Token::PartEnd, Shape::Mark, Type::None, ""},
    {Token::Accumulate, Shape::Number, Type::BusinessFunction, "A", Token::AccumulateEnd, Facts::HasAccumulate},
    {Token::AccumulateEnd, Shape::Mark, Type::None, ""},
    {Token::PercentOfBase, Shape::Parts, Type::BusinessFunction, "p", Token::PercentOfBaseEnd, Facts::HasPercentOfBase},
    {Token::PercentOfBaseEnd, Shape::Mark, Type::None, ""},
    {Token::CumulativePercent, Shape::Parts, Type::BusinessFunction, "P", Token::CumulativePercentEnd,
     Facts::HasCumulativePercent},
    {Token::CumulativePercentEnd, Shape::Mark, Type::None, ""},
    {Token::Percent, Shape::Chain, Type::Product, "%", {}, Facts::HasPercent, Opcode::Divide},
    {Token::Share, Shape::Chain, Type::Reference, "share_of", {}, Facts::HasShare, Opcode::Divide},
    {Token::Intersection, Shape::Members, Type::Intersection, "intersection", {}, Facts::HasIntersection},
    {Token::IntersectionNext, Shape::Mark, Type::None, ""},
    {Token::Group, Shape::References, Type::Function, "G", {}, Facts::HasRollupGroup},
    {Token::Expression, Shape::Expression, Type::Reference, "", {}, Facts::HasExpression},
    {Token::Growth, Shape::Parts, Type::BusinessFunction, "t", Token::GrowthEnd, Facts::HasGrowth},
    {Token::GrowthEnd, Shape::Mark, Type::None, ""},
    {Token::Forecast, Shape::Forecast, Type::Function, "f", {}, Facts::HasForecast},
    {Token::Nothing, Shape::Mark, Type::None, ""},
};

// Values start at 1 and have no gaps: Add is 3 and stands at index 2.
constexpr bool isInOrder() {
    for (std::size_t i = 0; i < std::size(tokens); ++i)
        if (static_cast<std::size_t>(tokens[i].token) != i + 1) return false;
    return true;
}
static_assert(isInOrder());

// Kept out of the table because its value, 255, would need 221 filler entries before it.
constexpr TokenInfo end{Token::End, Shape::Mark, Type::None, ""};

}  // namespace

const TokenInfo* infoOf(Token token) {
    if (token == Token::End) return &end;
    // Byte 0 wraps around to the largest size_t, so the one comparison below turns away 0 as well
    // as 34 to 254.
    const std::size_t index = static_cast<std::size_t>(token) - 1;
    return index < std::size(tokens) ? &tokens[index] : nullptr;
}

const TokenInfo* infoOf(std::string_view code) {
    // The first match wins: "intersection" gives Reference, not Intersection. Case counts, as "M"
    // is Maximum and "m" Minimum. Marks have empty codes, so an empty code would find NextArgument
    // if it were not turned away below.
    const auto* found = std::ranges::find(tokens, code, &TokenInfo::code);
    return code.empty() || found == std::end(tokens) ? nullptr : found;
}

const TokenInfo& TokenReader::next() {
    const auto byte = bytes_.get<std::uint8_t>();
    const TokenInfo* info = infoOf(static_cast<Token>(byte));
    if (info == nullptr) fail("A calculation holds the unknown operation " + std::to_string(byte));
    return *info;
}

std::uint32_t TokenReader::count(std::size_t size) {
    const auto count = bytes_.get<std::uint32_t>();
    // Dividing avoids the overflow that count * size could bring. With 10 bytes left and size 4, 2
    // operands pass and 3 fail. Callers can thus reserve room for the count; size must not be 0.
    if (count > bytes_.left() / size) fail("A calculation should go on with " + std::to_string(count) + " operands");
    return count;
}

}  // namespace formats
