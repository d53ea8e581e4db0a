/*
 * Checks calculations in the forms they take: a tree, bytes kept in the report's pool under a
 * number, XML, and a cell the report has worked out. Trees are built by hand or at random and
 * turned into a pool number, which is then written, read back or put on the rows to be evaluated.
 * Equal calculations are expected to get equal numbers, so comparing two numbers compares whole
 * calculations. Broken XML, broken bytes and an overgrown calculation must end in an error
 * instead.
 */
#include <random>
#include <sstream>

#include "client/formats/calculations/calculator.h"
#include "client/grid/tests/gridfixture.h"
#include "client/support/xml.h"

namespace formats {
namespace {

using grid::AxisId;
using grid::PoolNumber;
using Tree = ExpressionTree;

class ExpressionsTest : public grid::GridTest {
  protected:
    void SetUp() override {
        GridTest::SetUp();
        // Needs the report, so it can only be made after GridTest::SetUp(); the optional allows
        // for that delay.
        calculator.emplace(report());
        report().use(*calculator);
        // The order matters: categories[i] has sales of 2 * (i + 1), which the arithmetic test
        // relies on.
        for (const QmdsId id : {salescube::Tea, salescube::Ale, salescube::Bread})
            categories.push_back(report().pool().number(id));
    }
    PoolNumber number(const Tree& tree) { return report().pool().expression(bytesOf(tree, report().pool())); }

    // Raw format adds no line breaks or indentation, so the result can be compared with a literal
    // string.
    std::string xml(PoolNumber expression) {
        pugi::xml_document document;
        calculator->write(document.append_child("CatExp"), expression);
        std::ostringstream text;
        document.print(text, "", pugi::format_raw);
        return text.str();
    }
    // The inverse of xml(), except that it gives bytes; the pool turns them into a number. RefId
    // texts are resolved by the pool's own parse().
    std::vector<std::uint8_t> read(const std::string& text) {
        pugi::xml_document document;
        EXPECT_TRUE(document.load_string(text.c_str()));
        return calculator->read(document.first_child(),
                                [this](std::string_view reference) { return report().pool().parse(reference); });
    }

    // Rows: a calculation alone; the value in the first column, which is 2024.
    QmdsValue value(PoolNumber expression) {
        std::vector<std::uint8_t> program;
        std::vector<grid::MemberId> added;
        {
            // The block ends this change before the second one below is opened.
            grid::Change change(report(), grid::UndoText::DrillDown);
            EXPECT_EQ(report().edit().addCalculated({AxisId::Rows, 0, 0}, expression, "x", &added),
                      grid::Outcome::Done);
            change.done();
        }
        const grid::Position row = report().axis(AxisId::Rows).next(added.front());
        QmdsValue value;
        report().cells().read({row, row}, {0, 0}, {&value, 1});
        // The calculation is taken off again, so the rows do not grow from call to call.
        const grid::MemberRef gone[] = {{AxisId::Rows, added.front()}};
        grid::Change change(report(), grid::UndoText::DrillDown);
        report().edit().remove(gone);
        change.done();
        return value;
    }

    std::optional<Calculator> calculator;
    std::vector<PoolNumber> categories;  // sales of 2, 4 and 6
};

// Each case goes from tree to number to XML, from that XML back to the same number, and from the
// number back to an equal tree.
TEST_F(ExpressionsTest, HaveOneFormInBytesAndOneInFiles) {
    const Tree a = Tree::category(categories[0]), b = Tree::category(categories[1]), c = Tree::category(categories[2]);
    const std::string refs[] = {"<Ref RefId=\"" + std::to_string(categories[0]) + "\"/>",
                                "<Ref RefId=\"" + std::to_string(categories[1]) + "\"/>",
                                "<Ref RefId=\"" + std::to_string(categories[2]) + "\"/>"};
    const auto op = [](const std::string& code, const std::string& operands) {
        return "<Op Code=\"" + code + "\">" + operands + "</Op>";
    };
    // Chains that lean to the left are written flat, those that lean to the right stay nested,
    // because subtraction depends on it: with 2, 4 and 6, (a - b) - c is -8 but a - (b - c) is 4.
    // A category alone gets an Op without a Code.
    const std::pair<Tree, std::string> cases[] = {
        {Tree::of(Token::Add, {Tree::of(Token::Add, {a, b}), c}), op("+", refs[0] + refs[1] + refs[2])},
        {Tree::of(Token::Subtract, {Tree::of(Token::Subtract, {a, b}), c}), op("-", refs[0] + refs[1] + refs[2])},
        {Tree::of(Token::Subtract, {a, Tree::of(Token::Subtract, {b, c})}),
         op("-", refs[0] + op("-", refs[1] + refs[2]))},
        {Tree::of(Token::Average, {a, Tree::of(Token::Multiply, {b, Tree::number(0.1)}), c}),
         op("a", refs[0] + op("*", refs[1] + "<Const Value=\"0.1\"/>") + refs[2])},
        {Tree::of(Token::Negate, {a}), op("U-", refs[0])},
        {{.token = Token::Group, .references = {categories[0], categories[2]}}, op("G", refs[0] + refs[2])},
        {a, "<Op>" + refs[0] + "</Op>"},
        {Tree::of(Token::Share, {a, b}), op("share_of", refs[0] + refs[1])},
    };
    for (const auto& [tree, text] : cases) {
        const PoolNumber expression = number(tree);
        EXPECT_EQ(xml(expression), "<CatExp>" + text + "</CatExp>");
        EXPECT_EQ(report().pool().expression(read(xml(expression))), expression) << text;
        EXPECT_EQ(calculator->tree(expression), tree) << text;
    }
    // Wherever a percentage stands, its parts and it itself are calculations of their own.
    const Tree percent = Tree::of(Token::PercentOfBase, {a, b});
    // Spelling the percentage out inside the sum and referring to it by number must give the same
    // number. The sum still has to report HasPercentOfBase, although the percentage is only a part
    // of it.
    const Tree sum = Tree::of(Token::Add, {percent, c});
    EXPECT_EQ(number(sum), number(Tree::of(Token::Add, {Tree::expression(number(percent)), c})));
    EXPECT_TRUE(calculator->facts(number(sum)).has(grid::ExpressionFacts::HasPercentOfBase));
}

// Random calculations of the three categories and of each other, against plain arithmetic.
TEST_F(ExpressionsTest, AreWorkedOutAsArithmeticSays) {
    std::mt19937 random(31);
    // Both ends are included: upTo(7) reaches all eight tokens, and 2 + upTo(2) gives two to four
    // operands.
    const auto upTo = [&](int most) { return std::uniform_int_distribution(0, most)(random); };
    // Grows with each round that is checked, so later calculations are built from earlier ones.
    std::vector<std::pair<Tree, double>> known;
    for (int i = 0; i < 3; ++i) known.emplace_back(Tree::category(categories[i]), 2.0 * (i + 1));
    for (const double constant : {3.0, -0.5}) known.emplace_back(Tree::number(constant), constant);
    for (int round = 0; round < 150; ++round) {
        constexpr Token tokens[] = {Token::Add,     Token::Subtract, Token::Multiply, Token::Divide,
                                    Token::Maximum, Token::Minimum,  Token::Average,  Token::Negate};
        const Token token = tokens[upTo(7)];
        std::vector<Tree> operands;
        double expected = 0;
        const int count = token == Token::Negate ? 1 : 2 + upTo(2);
        for (int i = 0; i < count; ++i) {
            const auto& [tree, value] = known[upTo(static_cast<int>(known.size()) - 1)];
            operands.push_back(tree);
            // Works from left to right, starting with the first operand: subtracting 2, 4 and 6
            // gives -8. An average is summed here and divided after the loop, so the same three
            // give 12 / 3 = 4.
            expected = i == 0                                           ? value
                       : token == Token::Add || token == Token::Average ? expected + value
                       : token == Token::Subtract                       ? expected - value
                       : token == Token::Multiply                       ? expected * value
                       : token == Token::Divide                         ? expected / value
                       : token == Token::Maximum                        ? std::max(expected, value)
                                                                        : std::min(expected, value);
        }
        if (token == Token::Average) expected /= count;
        if (token == Token::Negate) expected = -expected;
        // Division by zero shows up here as infinity or NaN. Such rounds, and very large results,
        // are dropped before they reach the report or known.
        if (!std::isfinite(expected) || std::abs(expected) > 1e9) continue;
        const Tree tree = Tree::of(token, std::move(operands));
        const PoolNumber expression = number(tree);
        const QmdsValue cell = value(expression);
        ASSERT_TRUE(qmds::isPresent(cell.state)) << xml(expression);
        // The tolerance is absolute near zero and relative for large results: about 1e-9 around 0,
        // about 1 at 1e9.
        EXPECT_NEAR(qmds::unpack(cell).toDouble(), expected, 1e-9 * (1 + std::abs(expected))) << xml(expression);
        // Half of the results are reused as a whole tree and half as a reference to the pool
        // number, so both ways of nesting are worked out.
        known.emplace_back(upTo(1) == 0 ? tree : Tree::expression(expression), expected);
    }
}

TEST_F(ExpressionsTest, EndDamagedOnesWithAText) {
    // All of these are well-formed XML, so the error has to come from the calculator's reading and
    // not from the parser.
    for (const char* text :
         {"<CatExp/>", "<CatExp><Op Code=\"?\"/></CatExp>", "<CatExp><Op Code=\"+\"><Ref RefId=\"999\"/></Op></CatExp>",
          "<CatExp><Op Code=\"p\"><Const Value=\"1\"/></Op></CatExp>", "<CatExp><Op Code=\"+\"/></CatExp>",
          "<CatExp><Op Code=\"G\"><Const Value=\"1\"/></Op></CatExp>",
          "<CatExp><Op Code=\"rank\" RankId=\"x\"/></CatExp>"})
        EXPECT_THROW(read(text), support::ReadError) << text;
    std::string deep = "<CatExp>";
    for (int i = 0; i < 1000; ++i) deep += "<Op Code=\"U-\">";
    for (int i = 0; i < 1000; ++i) deep += "</Op>";
    EXPECT_THROW(read(deep + "</CatExp>"), support::ReadError);

    std::mt19937 random(1);
    const auto whole = bytesOf(Tree::of(Token::Add, {Tree::of(Token::Average, {Tree::category(1), Tree::number(2)}),
                                                     Tree::of(Token::Growth, {Tree::category(1), Tree::category(2)})}),
                               report().pool());
    for (int round = 0; round < 20000; ++round) {
        std::vector<std::uint8_t> damaged = whole;
        // The same byte may be hit more than once. The cut below leaves at least one byte, so
        // empty input is not tried.
        for (int i = 0; i < 3; ++i) damaged[random() % damaged.size()] = static_cast<std::uint8_t>(random() % 40);
        damaged.resize(random() % damaged.size() + 1);
        // Damaged bytes may be refused with BytesError or may happen to form another expression,
        // which must then survive being written and read again. Any other exception leaves the
        // test body and fails it.
        try {
            const Tree tree = readExpression(damaged);
            EXPECT_EQ(readExpression(bytesOf(tree, report().pool())).token == Token::Nothing, false);
        } catch (const support::BytesError&) {
        }
    }
    // Each is twice the one before: more than anybody could work out.
    PoolNumber last = number(Tree::category(categories[0]));
    // Three steps make 2 into 16. After 60, following every reference would visit the category
    // 2^60 times, though the pool gains only one small expression a step. The row can still be
    // added; its cell must show an error.
    for (int i = 0; i < 60; ++i) last = number(Tree::of(Token::Add, {Tree::expression(last), Tree::expression(last)}));
    EXPECT_EQ(value(last).state, qmds::State::Error);
}

}  // namespace
}  // namespace formats
