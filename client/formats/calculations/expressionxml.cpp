/*
 * Turns a calculation tree into the elements below `CatExp` and back. Writing walks down the tree
 * and chooses for each node between a constant, a bare reference and an operation with its
 * operands inside. Reading works from the inside out: the children of an operation are read first,
 * then their number and kind are checked against what the operation takes. The three marks of a
 * percentage belong to `CatExp`, so they are taken from the outermost node when written and handed
 * to each percentage in the tree when read. Both ways share one table of names for a node's
 * numbers, so a row there serves both.
 */
#include "client/formats/calculations/expressionxml.h"

#include <algorithm>
#include <string>

#include "client/support/xml.h"

namespace formats {

namespace {

// Ties one place in a node's `numbers` to the attribute that holds it. Numbers of a token that has
// no row are neither written nor read.
struct NumberName {
    Token token;
    int place;
    const char* name;
};
constexpr NumberName numberNames[] = {{Token::Rank, 0, "RankId"},
                                      {Token::Forecast, 0, "Horz"},
                                      {Token::Forecast, 1, "HorzIdx"},
                                      {Token::Forecast, 2, "Method"}};

// ---- Writing

void write(const ExpressionTree& tree, pugi::xml_node parent, grid::NamePool& pool);

void writeReference(grid::PoolNumber number, pugi::xml_node parent, grid::NamePool& pool) {
    parent.append_child("Ref").append_attribute("RefId") = pool.reference(number).c_str();
}

void writeOperation(const ExpressionTree& tree, pugi::xml_node parent, grid::NamePool& pool) {
    pugi::xml_node operation = parent.append_child("Op");
    operation.append_attribute("Code") = tree.info().code;
    for (const auto& [token, place, name] : numberNames)
        if (token == tree.token) operation.append_attribute(name) = tree.numbers[place];
    // The order of the children is the order of the operands, which A - B and A / B depend on.
    for (const grid::PoolNumber number : tree.references) writeReference(number, operation, pool);
    for (const ExpressionTree& operand : tree.operands) write(operand, operation, pool);
}

// A reference to several categories isn't one of these: it needs an operation around it to hold
// them together.
bool isOneReference(const ExpressionTree& tree) {
    return tree.token == Token::Expression || (tree.token == Token::Reference && tree.references.size() == 1);
}

void write(const ExpressionTree& tree, pugi::xml_node parent, grid::NamePool& pool) {
    if (tree.token == Token::Constant)
        support::writeReal(parent.append_child("Const"), "Value", tree.constant);
    else if (isOneReference(tree))
        writeReference(tree.references.front(), parent, pool);
    else
        writeOperation(tree, parent, pool);
}

// ---- Reading

class Reader {
  public:
    // Keeps only a reference to the lookup, which must therefore outlive the reader.
    explicit Reader(const grid::Calculations::NumberOf& numberOf) : numberOf_(numberOf) {}

    // Reads an element of whatever kind, and is called again by `operation` for each child. A
    // constant without a readable value counts as 0, but an unknown element is refused rather than
    // skipped, since leaving it out would change the result.
    ExpressionTree operand(pugi::xml_node element) {
        const std::string_view name = element.name();
        if (name == "Op") return operation(element);
        if (name == "Const") return ExpressionTree::number(support::readReal(element, "Value").value_or(0));
        if (name != "Ref") fail("the unknown element \"" + std::string(name) + "\"");
        const std::string_view reference = element.attribute("RefId").value();
        const grid::PoolNumber number = numberOf_(reference);
        // 0 is the number of nothing, so it can't go into a tree. The quoted text is cut to 40
        // characters to keep the message short whatever the file holds.
        if (number == 0) fail("\"" + std::string(reference.substr(0, 40)) + "\", which the report doesn't explain");
        return reference.starts_with('T') ? ExpressionTree::expression(number) : ExpressionTree::category(number);
    }

  private:
    [[noreturn]] static void fail(const std::string& what) {
        throw support::ReadError("The report is damaged: a calculation holds " + what + ".");
    }

    ExpressionTree operation(pugi::xml_node element) {
        constexpr int most = 100;
        // Bounds the recursion through `operand`, and with it the stack. 100 operations inside
        // each other pass, the 101st throws.
        if (++depth_ > most) fail("more than 100 levels of operations");
        std::vector<ExpressionTree> operands;
        for (const pugi::xml_node child : element.children()) operands.push_back(operand(child));
        --depth_;
        const std::string_view code = element.attribute("Code").value();
        // Undoes the wrapper that `writeExpression` puts round a lone operand. Several operands
        // without a code are read as an intersection.
        if (code.empty() && operands.size() == 1) return std::move(operands.front());
        const TokenInfo* info = infoOf(code.empty() ? "intersection" : code);
        if (info == nullptr) fail("the unknown operation \"" + std::string(code.substr(0, 40)) + "\"");

        const bool namesCategories = !operands.empty() && std::ranges::all_of(operands, [](const ExpressionTree& each) {
            return each.token == Token::Reference && each.references.size() == 1;
        });
        // A list of references can hold categories only. With another calculation among the
        // operands, such as "4" beside "T7", the node becomes an intersection, which keeps them as
        // operands.
        if (info->token == Token::Reference && !namesCategories) info = infoOf(Token::Intersection);
        if (!takes(*info, operands.size(), namesCategories)) fail("\"" + std::string(code) + "\" with wrong operands");
        if (info->shape == Shape::References) {
            ExpressionTree tree{.token = info->token};
            // Flattens the operands: three single categories become one node with three
            // references. `takes` has made sure that each has exactly one.
            for (const ExpressionTree& each : operands) tree.references.push_back(each.references.front());
            return tree;
        }
        // The numbers are set on the finished tree, since `of` builds it anew. A missing attribute
        // gives 0.
        ExpressionTree tree = ExpressionTree::of(info->token, std::move(operands));
        for (const auto& [token, place, name] : numberNames)
            if (token == tree.token) tree.numbers[place] = support::readNumber<std::int32_t>(element, name, 0);
        return tree;
    }

    // Tells whether an operation can have these operands. It must be asked before the tree is
    // built, and shapes without a case of their own are refused.
    static bool takes(const TokenInfo& info, std::size_t operands, bool namesCategories) {
        switch (info.shape) {
            case Shape::References:
                return namesCategories;
            case Shape::Forecast:
                return operands == 0;
            case Shape::Unary:
            case Shape::Number:
                return operands == 1;
            case Shape::Parts:
                return operands == 2;
            case Shape::Chain:
                return operands >= 2;
            case Shape::Arguments:
            case Shape::Members:
                return operands >= 1;
            default:
                return false;
        }
    }

    const grid::Calculations::NumberOf& numberOf_;
    int depth_ = 0;
};

// The marks stand at the calculation, and mean each percentage in it.
void mark(ExpressionTree& tree, pugi::xml_node catExp) {
    if (tree.token == Token::PercentOfBase || tree.token == Token::CumulativePercent) {
        tree.hasStaticBase = catExp.attribute("StaticBase").as_bool();
        tree.leavesBaseOut = catExp.attribute("ExcludeBase").as_bool();
        tree.isOfSubtotals = catExp.attribute("SubtotalBase").as_bool();
    }
    for (ExpressionTree& operand : tree.operands) mark(operand, catExp);
}

}  // namespace

void writeExpression(const ExpressionTree& tree, pugi::xml_node catExp, grid::NamePool& pool) {
    if (tree.hasStaticBase) catExp.append_attribute("StaticBase") = true;
    if (tree.leavesBaseOut) catExp.append_attribute("ExcludeBase") = true;
    if (tree.isOfSubtotals) catExp.append_attribute("SubtotalBase") = true;
    // Reading starts at an `Op`, so a constant or single reference gets one without `Code` around
    // it. Other trees bring their own.
    const bool isOperand = tree.token == Token::Constant || isOneReference(tree);
    write(tree, isOperand ? catExp.append_child("Op") : catExp, pool);
}

ExpressionTree readExpression(pugi::xml_node catExp, const grid::Calculations::NumberOf& numberOf) {
    // Without an `Op` the child is an empty node with an empty name, which `operand` refuses as
    // unknown.
    ExpressionTree tree = Reader(numberOf).operand(catExp.child("Op"));
    mark(tree, catExp);
    return tree;
}

}  // namespace formats
