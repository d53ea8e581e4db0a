// Facts of a calculation, in the grid's word.
#include "client/formats/calculations/calculator.h"
#include "client/support/texts/texts.h"
#include "client/support/xml.h"

namespace formats {

namespace {

using Facts = grid::ExpressionFacts;

// The facts that tell what the outermost operation is. `HasExpression` isn't among them, so it
// passes from operands to the whole.
constexpr std::uint32_t Outermost = Facts::IsSum | Facts::IsProduct | Facts::IsFunction | Facts::IsBusinessFunction |
                                    Facts::IsReference | Facts::IsConstant | Facts::IsRank;

// Gives at most one bit of `Outermost`. A rank is asked for first, because its type alone wouldn't
// tell it from others.
std::uint32_t outermost(const TokenInfo& info) {
    if (info.token == Token::Rank) return Facts::IsRank;
    switch (info.type) {
        case Type::Reference:
            return Facts::IsReference;
        case Type::Constant:
            return Facts::IsConstant;
        case Type::Sum:
            return Facts::IsSum;
        case Type::Product:
            return Facts::IsProduct;
        case Type::Function:
            return Facts::IsFunction;
        case Type::BusinessFunction:
            return Facts::IsBusinessFunction;
        default:
            return 0;
    }
}

}  // namespace

Facts Calculator::facts(grid::PoolNumber expression) {
    return known(expression).facts;
}

// What a calculation refers to counts, too.
std::uint32_t Calculator::factsOf(const ExpressionTree& tree) {
    const TokenInfo& info = tree.info();
    if (tree.token == Token::Expression) {
        const Known& referred = known(tree.references.front());
        if (referred.isFacing) throw support::ReadError(std::string(support::text(support::TextId::ReportNotLoaded)));
        // A mere reference takes over all facts, the outermost ones included: a calculation that
        // only refers to a sum counts as a sum.
        return Facts::HasExpression | referred.facts.word();
    }
    std::uint32_t word = info.fact | outermost(info);
    // In (A + B) * 2 the operand's `IsSum` is dropped and `IsProduct` stands, while other facts of
    // the operand are kept.
    for (const ExpressionTree& operand : tree.operands) {
        const std::uint32_t inner = factsOf(operand);
        // A cell where calculations meet is one when they are.
        word |= tree.token == Token::Intersection ? inner : inner & ~Outermost;
    }
    return word;
}

}  // namespace formats
