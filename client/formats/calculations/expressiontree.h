// A calculation as a tree, which programs, texts and files are made of.
//
// A + B + C is one node with three operands, and so is A - B - C. Numbers of the report's pool of names stand for
// categories and for other calculations. Equal calculations have equal bytes.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "client/formats/calculations/tokens.h"
#include "client/grid/namepool.h"

namespace formats {

struct ExpressionTree {
    Token token = Token::Nothing;
    std::vector<ExpressionTree> operands = {};
    std::vector<grid::PoolNumber> references = {};  // categories, or the one calculation of Expression
    double constant = 0;
    std::array<std::int32_t, 3> numbers = {};  // a rank's number; periods, period and method of a forecast

    // How a percentage treats its base.
    bool hasStaticBase = false;
    bool leavesBaseOut = false;
    bool isOfSubtotals = false;  // the base is the total over each member, whatever the second operand says

    static ExpressionTree category(grid::PoolNumber number) {
        return {.token = Token::Reference, .references = {number}};
    }
    static ExpressionTree expression(grid::PoolNumber number) {
        return {.token = Token::Expression, .references = {number}};
    }
    static ExpressionTree number(double value) { return {.token = Token::Constant, .constant = value}; }
    // Joins operands of the same kind.
    static ExpressionTree of(Token operation, std::vector<ExpressionTree> operands);

    const TokenInfo& info() const { return *infoOf(token); }
    bool operator==(const ExpressionTree&) const = default;
};

// Throws support::BytesError.
ExpressionTree readExpression(std::span<const std::uint8_t> bytes);
// What stands in brackets becomes a calculation of its own in the pool, wherever it came from.
std::vector<std::uint8_t> bytesOf(const ExpressionTree& tree, grid::NamePool& pool);

}  // namespace formats
