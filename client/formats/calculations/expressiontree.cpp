/*
 * Turns the bytes of a calculation into an ExpressionTree and back. Parser reads postfix tokens
 * onto a stack of trees and calls itself for what stands in brackets; ExpressionTree::of joins
 * operands and makes chains flat. Writer goes through a tree the other way and puts a type in
 * front, End behind it and, where needed, a byte of marks. It can also store parts of a tree in
 * the name pool as expressions of their own and write only their numbers.
 */
#include "client/formats/calculations/expressiontree.h"

#include <algorithm>

namespace formats {

ExpressionTree ExpressionTree::of(Token operation, std::vector<ExpressionTree> operands) {
    ExpressionTree tree{.token = operation};
    const TokenInfo& info = tree.info();
    for (ExpressionTree& operand : operands) {
        // (A - B) - C becomes one chain of three, but A - (B - C) stays nested, because without
        // its brackets it would have another value. The first operand is known by its address, so
        // the loop has to go by reference.
        const bool joins = info.shape == Shape::Chain && operand.token == operation &&
                           (info.isAssociative || &operand == &operands.front());
        if (joins)
            std::ranges::move(operand.operands, std::back_inserter(tree.operands));
        else
            tree.operands.push_back(std::move(operand));
    }
    // The sum of one is that one, as its bytes say, too.
    if (info.shape == Shape::Chain && tree.operands.size() == 1)
        return ExpressionTree(std::move(tree.operands.front()));
    return tree;
}

// ---- Reading

namespace {

// Bits of one byte: 5 is a static base together with subtotals.
enum Mark : std::uint8_t { StaticBase = 1, WithoutBase = 2, OfSubtotals = 4 };

class Parser {
  public:
    explicit Parser(std::span<const std::uint8_t> bytes) : reader_(bytes) {}

    ExpressionTree whole() {
        ExpressionTree tree = one(Token::End);
        // Writer leaves the byte out when no mark is set; the flags then keep their defaults.
        if (!reader_.isAtEnd()) {
            const auto marks = static_cast<std::uint8_t>(reader_.type());
            tree.hasStaticBase = (marks & StaticBase) != 0;
            tree.leavesBaseOut = (marks & WithoutBase) != 0;
            tree.isOfSubtotals = (marks & OfSubtotals) != 0;
        }
        return tree;
    }

  private:
    using Trees = std::vector<ExpressionTree>;

    // A type, then one calculation up to its closing token.
    ExpressionTree one(Token closing) {
        // The type is passed over, as Writer works it out anew from the tree.
        reader_.type();
        Trees trees = upTo(closing);
        // fail must not return, here or below: the code behind it counts on the operands being
        // there.
        if (trees.size() != 1) reader_.fail("A calculation has operands without an operation");
        return std::move(trees.front());
    }

    // A value adds a tree to the stack, and an operation replaces its operands by one. A, B, Add,
    // C, Multiply first leaves A + B and then (A + B) * C as the only tree.
    Trees upTo(Token closing) {
        constexpr int most = 100;
        // Parts and members nest by recursion through one and upTo, which this bounds. Averages
        // are kept in a list instead and don't count as levels.
        if (++depth_ > most) reader_.fail("A calculation has more than 100 levels of brackets");
        Trees trees;
        std::vector<std::size_t> averages;  // where their arguments begin
        while (true) {
            const TokenInfo& info = reader_.next();
            if (info.token == closing && averages.empty()) break;
            // An average takes all the trees since its start. None gives a count of 0, and fewer
            // than there were at its start let the subtraction wrap round to a huge count; join
            // refuses both.
            if (info.token == Token::Average)
                averages.push_back(trees.size());
            else if (info.token == Token::AverageEnd && !averages.empty())
                join(trees, Token::Average, trees.size() - take(averages));
            else if (info.shape == Shape::Mark && info.token != Token::NextArgument && info.token != Token::Nothing)
                reader_.fail("A bracket of a calculation is closed and was never opened");
            else if (info.shape != Shape::Mark)
                add(trees, info);
        }
        --depth_;
        return trees;
    }

    void add(Trees& trees, const TokenInfo& info) {
        ExpressionTree tree{.token = info.token};
        // Operations return through join, which pushes the joined tree itself. The other shapes
        // fill the tree here and it is pushed behind the switch.
        switch (info.shape) {
            case Shape::Unary:
                return join(trees, info.token, 1);
            case Shape::Chain:
                return join(trees, info.token, 2);
            case Shape::References:
                for (std::uint32_t count = reader_.count(sizeof(grid::PoolNumber)); count > 0; --count)
                    tree.references.push_back(reader_.reference());
                break;
            case Shape::Constant:
                tree.constant = reader_.constant();
                break;
            case Shape::Expression:
                tree.references.push_back(reader_.reference());
                break;
            case Shape::Forecast:
                for (std::int32_t& number : tree.numbers) number = reader_.number();
                break;
            case Shape::Number:
                tree.numbers[0] = reader_.number();
                tree.operands.push_back(one(info.closing));
                // The length of a part says nothing that its closing token doesn't.
                if (info.token == Token::Part) tree = ExpressionTree(std::move(tree.operands.front()));
                // This number is a length as well, which writePart puts in again as a constant.
                // Cleared, it can't make two equal calculations differ.
                if (info.token == Token::Accumulate) tree.numbers = {};
                break;
            case Shape::Parts:
                // Each part has been reduced to its bare operand by now, so the two trees are the
                // operands themselves.
                tree.operands = upTo(info.closing);
                if (tree.operands.size() != 2) reader_.fail("A calculation with a base has two operands");
                break;
            case Shape::Members:
                for (std::uint32_t count = reader_.count(1); count > 0; --count)
                    tree.operands.push_back(one(Token::IntersectionNext));
                break;
            default:
                break;
        }
        trees.push_back(std::move(tree));
    }

    void join(Trees& trees, Token operation, std::size_t count) {
        // Tested before the iterator is worked out, since a count beyond the size would point in
        // front of the first tree.
        if (trees.size() < count || count == 0) reader_.fail("An operation of a calculation lacks operands");
        const auto first = trees.end() - static_cast<std::ptrdiff_t>(count);
        Trees operands(std::make_move_iterator(first), std::make_move_iterator(trees.end()));
        trees.erase(first, trees.end());
        trees.push_back(ExpressionTree::of(operation, std::move(operands)));
    }
    static std::size_t take(std::vector<std::size_t>& places) {
        const std::size_t place = places.back();
        places.pop_back();
        return place;
    }

    TokenReader reader_;
    int depth_ = 0;
};

}  // namespace

ExpressionTree readExpression(std::span<const std::uint8_t> bytes) {
    return Parser(bytes).whole();
}

// ---- Writing

namespace {

class Writer {
  public:
    explicit Writer(grid::NamePool& pool) : pool_(pool) {}

    std::vector<std::uint8_t> whole(const ExpressionTree& tree) {
        // The type has to be the first byte, because typeOf looks for it there when another
        // calculation refers to this one.
        put(typeOf(tree));
        write(tree);
        put(Token::End);
        const int marks = (tree.hasStaticBase ? StaticBase : 0) | (tree.leavesBaseOut ? WithoutBase : 0) |
                          (tree.isOfSubtotals ? OfSubtotals : 0);
        if (marks != 0) bytes_.put<std::uint8_t>(static_cast<std::uint8_t>(marks));
        // The buffer is moved out, so a Writer serves one expression.
        return std::move(bytes_).bytes();
    }

  private:
    template <class Byte>
    void put(Byte byte) {
        bytes_.put<std::uint8_t>(static_cast<std::uint8_t>(byte));
    }
    // A calculation that refers to one with a business function is one, too.
    Type typeOf(const ExpressionTree& tree) const {
        // A pool entry without bytes counts as a plain reference.
        if (tree.token == Token::Expression) {
            const auto referred = pool_.bytes(tree.references.front());
            return referred.empty() ? Type::Reference : static_cast<Type>(referred.front());
        }
        const bool holdsBusiness = std::ranges::any_of(
            tree.operands, [this](const ExpressionTree& each) { return typeOf(each) == Type::BusinessFunction; });
        // A business function in an operand passes its type up through each operation but a rank,
        // which keeps its own.
        return holdsBusiness && tree.token != Token::Rank ? Type::BusinessFunction : tree.info().type;
    }

    // Length, type, the number of a calculation of its own, closing token.
    void writePart(const ExpressionTree& operand, Token opening, Token closing) {
        // The length can be constant, because asOwn turns any operand into one Expression token
        // with one pool number.
        constexpr std::int32_t length = 6;
        const ExpressionTree part = asOwn(operand);
        put(opening);
        bytes_.put<std::int32_t>(length);
        put(typeOf(part));
        write(part);
        put(closing);
    }
    ExpressionTree asOwn(const ExpressionTree& tree) {
        // A reference needs no second entry in the pool. For the rest, bytesOf takes a new Writer,
        // so that the half-written bytes of this one stay apart.
        if (tree.token == Token::Expression) return tree;
        return ExpressionTree::expression(pool_.expression(bytesOf(tree, pool_)));
    }

    void write(const ExpressionTree& tree, bool isInside = false) {
        const TokenInfo& info = tree.info();
        switch (info.shape) {
            case Shape::References:
                put(info.token);
                bytes_.put<std::uint32_t>(static_cast<std::uint32_t>(tree.references.size()));
                for (const grid::PoolNumber number : tree.references) bytes_.put<grid::PoolNumber>(number);
                return;
            case Shape::Constant:
                put(info.token);
                bytes_.put<double>(tree.constant);
                return;
            case Shape::Expression:
                put(info.token);
                bytes_.put<grid::PoolNumber>(tree.references.front());
                return;
            case Shape::Forecast:
                put(info.token);
                for (const std::int32_t number : tree.numbers) bytes_.put<std::int32_t>(number);
                return;
            case Shape::Unary:
                write(tree.operands.front(), true);
                put(info.token);
                return;
            case Shape::Chain:
                // A, B and C with Subtract give A B - C -, which Parser joins into the same chain
                // again. A single operand gets no operator.
                for (std::size_t i = 0; i < tree.operands.size(); ++i) {
                    write(tree.operands[i], true);
                    if (i > 0) put(info.token);
                }
                return;
            case Shape::Arguments:
                put(info.token);
                for (std::size_t i = 0; i < tree.operands.size(); ++i) {
                    if (i > 0) put(Token::NextArgument);
                    write(tree.operands[i], true);
                }
                put(info.closing);
                return;
            case Shape::Number:
                if (info.token == Token::Accumulate) return writePart(tree.operands.front(), info.token, info.closing);
                // Number, type, operand and closing token stand in the order in which Parser takes
                // them.
                put(info.token);
                bytes_.put<std::int32_t>(tree.numbers[0]);
                put(typeOf(tree.operands.front()));
                write(tree.operands.front(), true);
                put(info.closing);
                return;
            case Shape::Parts:
                // whole writes the marks of the outermost tree only, so a calculation with a base
                // that stands inside another would lose its own. As an expression of its own it
                // keeps them; isInside is false there, so its parts are then written out and this
                // doesn't repeat.
                if (isInside) return write(asOwn(tree));
                put(info.token);
                for (const ExpressionTree& operand : tree.operands) writePart(operand, Token::Part, Token::PartEnd);
                put(info.closing);
                return;
            case Shape::Members:
                put(info.token);
                bytes_.put<std::uint32_t>(static_cast<std::uint32_t>(tree.operands.size()));
                // Parser reads each member as a calculation of its own, which needs the type in
                // front and IntersectionNext behind it.
                for (const ExpressionTree& operand : tree.operands) {
                    put(typeOf(operand));
                    write(operand, true);
                    put(Token::IntersectionNext);
                }
                return;
            case Shape::Mark:
                return;
        }
    }

    grid::NamePool& pool_;
    support::ByteWriter bytes_;
};

}  // namespace

// The pool can grow by this: parts and inner calculations with a base are entered there before the
// bytes are complete.
std::vector<std::uint8_t> bytesOf(const ExpressionTree& tree, grid::NamePool& pool) {
    return Writer(pool).whole(tree);
}

}  // namespace formats
