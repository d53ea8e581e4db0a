// What becomes of a calculation that a user asks for, and what it is called.
#include <algorithm>

#include "client/formats/calculations/calculator.h"
#include "client/formats/typednumber.h"
#include "client/support/texts/texts.h"

namespace formats {

namespace {

using grid::CalculationRequest;
using support::TextId;
using Operation = CalculationRequest::Operation;

// What a requested operation becomes in a tree and in a label. An operation without a row can't be
// made.
struct OperationInfo {
    Operation operation;
    Token token;
    TextId text;  // between two operands, or round all of them
    bool isInfix = false;
};
constexpr OperationInfo operations[] = {
    {Operation::Add, Token::Add, TextId::PlusSign, true},
    {Operation::Subtract, Token::Subtract, TextId::MinusSign, true},
    {Operation::Multiply, Token::Multiply, TextId::TimesSign, true},
    {Operation::Divide, Token::Divide, TextId::DivisionSign, true},
    {Operation::Power, Token::Power, TextId::PowerSign, true},
    {Operation::Percent, Token::Percent, TextId::PercentOf},
    {Operation::Minimum, Token::Minimum, TextId::MinimumOf},
    {Operation::Maximum, Token::Maximum, TextId::MaximumOf},
    {Operation::Average, Token::Average, TextId::AverageOf},
    {Operation::Accumulate, Token::Accumulate, TextId::AccumulatedValue},
    {Operation::PercentOfBase, Token::PercentOfBase, TextId::PercentOfBaseValue},
    {Operation::CumulativePercent, Token::CumulativePercent, TextId::CumulativePercentOfBase},
    {Operation::Rollup, Token::Group, TextId::RollupOf},
    {Operation::Growth, Token::Growth, TextId::GrowthOf},
};

// A tree knows its operands by number only, so the name that the user sees travels beside it until
// the label is put together.
struct Operand {
    ExpressionTree tree;
    std::string label;
};

// Signs go between the operands, as in "Drinks + Bread". Other texts go round the list, as in
// "Minimum(Drinks, Bread)".
std::string labelOf(const OperationInfo& info, const std::vector<Operand>& operands) {
    const std::string joint(info.isInfix ? text(info.text) : ", ");
    std::string labels;
    for (const Operand& operand : operands) labels += (labels.empty() ? "" : joint) + operand.label;
    return info.isInfix ? labels : text(info.text, {labels});
}

// As an empty place, or what 80/20 gathered.
bool isNothing(const Operand& operand) {
    // A typed number has no references and so is never nothing, not even when it is 0.
    return !operand.tree.references.empty() && operand.tree.references.front() == 0;
}

// A rollup names categories of one dimension. Of calculations, measures and categories that have no common rows it is
// the sum.
ExpressionTree treeOf(Token operation, const std::vector<Operand>& operands, const Calculator& calculator) {
    std::vector<ExpressionTree> trees;
    for (const Operand& operand : operands) trees.push_back(operand.tree);
    if (operation != Token::Group) return ExpressionTree::of(operation, std::move(trees));
    // Gives 0 for calculations and typed numbers, which belong to no dimension.
    const auto dimensionOf = [&](const ExpressionTree& tree) {
        return tree.token == Token::Reference ? calculator.dimensionOf(calculator.idOf(tree.references.front())) : 0;
    };
    const QmdsId dimension = dimensionOf(trees.front());
    const bool haveRows = dimension != 0 && dimension != calculator.report().cube().measureDimension().id();
    // The first operand sets the dimension that the others must share. Drinks and Bread make a
    // group; Drinks and 2024 are added instead.
    if (!haveRows || std::ranges::any_of(trees, [&](const auto& tree) { return dimensionOf(tree) != dimension; }))
        return ExpressionTree::of(Token::Add, std::move(trees));
    ExpressionTree group{.token = Token::Group};
    // A group holds its categories as references of one node, not as operands.
    for (const ExpressionTree& tree : trees) group.references.push_back(tree.references.front());
    return group;
}

}  // namespace

// Gathers the operands, splits them into one or several calculations, adds the second operand to
// each and puts the trees into the pool. It is all or nothing: one calculation that can't be made
// leaves the whole result empty.
std::vector<grid::NewCalculation> Calculator::make(const CalculationRequest& request) {
    const auto* info = std::ranges::find(operations, request.operation, &OperationInfo::operation);
    if (info == std::end(operations)) return {};
    const auto ofNumber = [this](grid::PoolNumber number) {
        const bool isExpression = report_.pool().isExpression(number);
        // The label of a calculation stays empty here, as the cube has no name for it. `ofMember`
        // takes the label from the axis instead, which knows both kinds.
        return Operand{isExpression ? ExpressionTree::expression(number) : ExpressionTree::category(number),
                       isExpression ? "" : report_.cube().category(idOf(number)).label()};
    };
    const auto ofMember = [&](const grid::MemberRef& member) {
        const grid::Axis& axis = report_.axis(member.axis);
        Operand operand = ofNumber(axis.expression(member.member));
        operand.label = axis.label(member.member);
        return operand;
    };
    // Members come before categories, and the second operand goes behind both. That order decides
    // what is subtracted from or divided by what.
    std::vector<Operand> members;
    for (const grid::MemberRef& member : request.members) members.push_back(ofMember(member));
    for (const grid::PoolNumber category : request.categories) members.push_back(ofNumber(category));
    std::optional<Operand> second;
    if (const auto* number = std::get_if<double>(&request.second))
        second = {ExpressionTree::number(*number), typedText(*number, support::Region::user())};
    else if (const auto* member = std::get_if<grid::MemberRef>(&request.second))
        second = ofMember(*member);
    else if (const auto* category = std::get_if<grid::PoolNumber>(&request.second))
        second = ofNumber(*category);

    const Shape shape = infoOf(info->token)->shape;
    // These take one member each: percentages of a base asked for Drinks and Bread give two
    // calculations with the same base. Growth is left out because it compares two members within
    // one calculation.
    const bool isBusiness = infoOf(info->token)->type == Type::BusinessFunction && info->token != Token::Growth;
    std::vector<std::vector<Operand>> calculations;
    if (request.eachAlone || isBusiness)
        for (Operand& member : members) calculations.push_back({std::move(member)});
    else
        calculations.push_back(std::move(members));

    std::vector<grid::NewCalculation> made;
    for (std::vector<Operand>& operands : calculations) {
        const bool isOfSubtotals = request.ofSubtotals && shape == Shape::Parts && isBusiness;
        // Fills the place of the base with the member itself, to have the two operands that the
        // shape needs; `isOfSubtotals` makes the real base the total. This goes before a second
        // operand of the request. The list can't be empty, since business functions get one list
        // for each member.
        if (isOfSubtotals)
            operands.push_back({operands.front().tree, std::string(text(TextId::SubtotalBase))});
        else if (second && info->token != Token::Accumulate)
            operands.push_back(*second);
        const std::size_t least = shape == Shape::Chain || shape == Shape::Parts ? 2 : 1;
        // Counted after the second operand is added: one member and a typed number are enough for
        // a division.
        if (operands.size() < least || (shape == Shape::Parts && operands.size() > 2)) return {};
        if (std::ranges::any_of(operands, isNothing)) return {};
        // Turns the second operand round with the rest: A / 2 becomes 2 / A, in the tree and in
        // the label alike.
        if (request.reversed) std::ranges::reverse(operands);
        ExpressionTree tree = treeOf(info->token, operands, *this);
        // The marks have to be set before `bytesOf`, as the pool gets only the bytes.
        tree.leavesBaseOut = request.withoutBase && info->token == Token::CumulativePercent;
        tree.isOfSubtotals = isOfSubtotals;
        made.push_back({report_.pool().expression(bytesOf(tree, report_.pool())), labelOf(*info, operands)});
    }
    return made;
}

}  // namespace formats
