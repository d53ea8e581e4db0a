/*
 * Checks a row of tokens in one pass by recursive descent, and in the same pass builds nodes,
 * prints, and marks in each token what is wrong and what may stand there. Conditions lead down
 * through comparisons, sums, products, powers and signs to operands, which lead back to conditions
 * inside parentheses and calls. On the way down goes a mask of the kinds that fit, on the way up
 * an Operand with the kind found. An error never stops the walk: the bad place gets the kind Null,
 * which causes no further complaints.
 */
#include "builder/engine/expr/walk.h"

#include <algorithm>

#include "builder/engine/expr/kindrules.h"
#include "builder/engine/expr/printer.h"

namespace engine {
namespace {

using namespace kinds;
using calc::Form;
using calc::Role;
using calc::ValueType;
using calc::word;

// Both bound the recursion. Parentheses that belong to a call count as part of the call, so 200
// nested "absolute ( )" are accepted while an eleventh bare "(" is not.
constexpr int DeepestParentheses = 10, DeepestCalls = 200;

// ---- The walk

struct Operand {
    ValueKind kind = ValueKind::Null;  // Null also for a wrong one, so that it makes no further errors
    std::size_t token = 0;             // where it begins
    // Its place in walked_.nodes. An index stays valid while that list grows.
    std::size_t node = 0;
};

class Walk {
  public:
    Walk(std::vector<PlainToken>& tokens, const WalkSettings& settings) : tokens_(tokens), settings_(settings) {}

    Walked run() {
        // Marks of an earlier walk must go, since offer() and allow() only add, and add nothing
        // where a syntax error is already marked.
        for (PlainToken& token : tokens_) token.expected = token.allowed = 0;
        const KindMask number = maskOf(ValueKind::Number) | (isCategory() || isDefinition() ? Categories : KindMask{0});
        const KindMask wanted = settings_.result == ValueKind::Date ? maskOf(ValueKind::Date)
                                : isNumeric(settings_.result)       ? number
                                                                    : Texts;
        // The mask steers offers and operands but does not enforce the kind of the whole;
        // fitting() below does that.
        Operand whole = condition(wanted);
        require(whole, ~Bool);
        while (code() != TokenCode::End) {
            // The recovery below also looks for conditions and so offers comparisons and the like
            // at the next token left over. The whole cannot be a condition, so they are taken
            // back. This must come before the mark, behind which nothing more is offered.
            current().expected &=
                ~(ExpectComparison | ExpectTextComparison | ExpectAnd | ExpectOr | ExpectNot | ExpectIsnull);
            syntaxError();
            // Passes over at least one token each time, since with no parenthesis open even a ")"
            // is taken. So the loop ends.
            condition(Values | Bool);
        }
        // At an end that is itself marked wrong the expression may not stop.
        if (current().expected & (SyntaxError | KindError)) current().expected &= ~ExpectEnd;
        // After any error the kind stays as it was set at the start, even where the error left no
        // mark.
        if (errors_ == 0) walked_.kind = fitting(whole.kind, settings_.result);
        walked_.text = std::move(printer_.text);
        return std::move(walked_);
    }

  private:
    // ---- Tokens

    PlainToken& current() { return at_ < tokens_.size() ? tokens_[at_] : end_; }
    TokenCode code() { return current().code; }

    // Behind a value of the wrong kind it must go on: "if ( 5" with "> 3".
    void offer(std::uint32_t expected) {
        if (wrongBefore_ == at_) expected &= ~(ExpectClose | ExpectComma | ExpectEnd);
        // A token marked as a syntax error keeps the offers it had up to then. What the recovery
        // looks for there is of no use to the editor.
        if (!(current().expected & SyntaxError)) current().expected |= expected;
    }
    void allow(KindMask kinds) {
        if (!(current().expected & SyntaxError)) current().allowed |= kinds;
    }
    void syntaxError() {
        offer(SyntaxError);
        // Counts each time, though the mark is set once: the count decides whether the whole gets
        // a kind.
        ++errors_;
    }
    // Where a text ends within parentheses, what makes it right may still come: then only the end is marked.
    void kindError(std::size_t token) {
        // In "if ( n" the n is no condition, but "> m" may follow. So n stays unmarked, and the
        // missing ")" is marked at the End token.
        const bool goesOn = code() == TokenCode::End && open_ > 0;
        if (!goesOn && !(tokens_[token].expected & SyntaxError)) tokens_[token].expected |= KindError;
        // From here on offer() withholds what would end the value at this place.
        wrongBefore_ = at_;
        ++errors_;
    }
    void require(const Operand& operand, KindMask mask) {
        if (!isOneOf(operand.kind, mask)) kindError(operand.token);
    }

    // Passes over a token that is as it should be, and prints it.
    void take() {
        printer_.print(current(), insideWord_);
        ++at_;
    }
    void takeAs(std::string_view printed) {
        printer_.put(printed);
        ++at_;
    }
    // When the wanted token is not there, marks the one that is and stays in front of it. The walk
    // then goes on as if nothing were missing: "mod ( n )" is wrong just at its ")".
    bool takeIf(TokenCode wanted, std::uint32_t offered) {
        offer(offered);
        if (code() != wanted) {
            syntaxError();
            return false;
        }
        take();
        return true;
    }
    // Whether the token could begin an operand in general. Unlike isOperand() it asks neither for
    // the context nor for the depth, because it decides how far the recovery goes.
    bool startsOperand() {
        const Role role = word(code()).role;
        return role == Role::Operand || role == Role::Function || role == Role::Summary || code() == TokenCode::Open ||
               code() == TokenCode::If;
    }
    bool open() {
        const bool opened = takeIf(TokenCode::Open, ExpectOpen);
        // Only a parenthesis that is really there has to be closed, hence the result that callers
        // hand to close().
        open_ += opened;
        return opened;
    }
    // Ends what a parenthesis began. Whatever stands before its end is wrong, as far as it goes.
    void close(bool opened = true) {
        // Without a "(" no ")" is asked for, so "absolute n" has one error and not two.
        if (!opened) return;
        offer(ExpectClose);
        // "then" and "else" end it as well. In "if ( n > m then ( m )" just the "then" is marked,
        // and the branches are still read as branches.
        const auto ends = [this] {
            return code() == TokenCode::Close || code() == TokenCode::End || code() == TokenCode::Then ||
                   code() == TokenCode::Else;
        };
        while (!ends()) {
            syntaxError();
            condition(Values | Bool);
        }
        takeIf(TokenCode::Close, ExpectClose);
        // Also when the ")" was missing, or operand() would later leave a stray ")" to a
        // parenthesis that is no longer open.
        --open_;
    }

    // ---- Nodes

    Operand made(TokenCode code, ValueKind kind, std::size_t token, std::size_t begin,
                 std::vector<std::size_t> arguments) {
        // Arguments are made before the node that uses them, so their indexes are smaller. `token`
        // is the sign or word and gets the result's kind, while `begin` is where the operand
        // starts and where a later kind error is marked: for "n + m" 1 and 0.
        walked_.nodes.push_back({code, kind, token, std::move(arguments)});
        tokens_[token].kind = kind;
        return {kind, begin, walked_.nodes.size() - 1};
    }
    Operand wrong(std::size_t token) {
        // A node without a code keeps the indexes in order. The kind of the token is left alone.
        walked_.nodes.push_back({TokenCode::None, ValueKind::Null, token});
        return {ValueKind::Null, token, walked_.nodes.size() - 1};
    }

    // ---- Conditions

    Operand condition(KindMask wanted) { return joined(TokenCode::Or, wanted, &Walk::all); }
    Operand all(KindMask wanted) { return joined(TokenCode::And, wanted, &Walk::negation); }

    // One level of "or" or "and", grouped from the left. The Bool bit in `wanted` tells whether a
    // condition may stand here. If not, as in "n and m" for a column, the word is marked but still
    // taken with its right side, and the result is Null.
    Operand joined(TokenCode operation, KindMask wanted, Operand (Walk::*part)(KindMask)) {
        Operand left = (this->*part)(wanted);
        while (code() == operation) {
            const bool allowed = wanted & Bool;
            const std::size_t token = at_;
            if (!allowed) syntaxError();
            take();
            const Operand right = (this->*part)(wanted | Bool);
            if (allowed) {
                require(left, Bool);
                require(right, Bool);
            }
            left = made(operation, allowed ? ValueKind::Bool : ValueKind::Null, token, left.token,
                        {left.node, right.node});
        }
        return left;
    }

    Operand negation(KindMask wanted) {
        const std::size_t first = at_;
        // Takes any number of leading "not"; behind them a condition is wanted whatever came
        // before.
        for (;; take()) {
            if (wanted & Bool) offer(isMeasure() ? ExpectNot | ExpectIsnull : ExpectNot);
            if (code() != TokenCode::Not) break;
            if (!(wanted & Bool)) syntaxError();
        }
        const std::size_t behind = at_;
        Operand operand = comparison(behind > first ? wanted | Bool : wanted);
        if (behind > first) require(operand, Bool);
        // Backwards, so that the innermost comes first: with two of them, token 1 wraps the
        // operand and token 0 wraps that.
        for (std::size_t token = behind; token-- > first;)
            operand = made(TokenCode::Not, ValueKind::Bool, token, token, {operand.node});
        return operand;
    }

    Operand comparison(KindMask wanted) {
        // Where the left side starts in the printed text. For cubes an isnull behind it has to be
        // wrapped around it.
        const std::size_t begin = printer_.text.size();
        // Where a condition may stand, its left side can be a value of any kind: in "d - e > 3" it
        // is neither wanted as such nor a condition.
        Operand left = sum(wanted & Bool ? wanted | Values : wanted);
        if (wanted & Bool && left.kind != ValueKind::Bool) {
            offer(isMeasure() ? ExpectComparison : ExpectComparison | ExpectIsnull);
            if (left.kind == ValueKind::Char) offer(ExpectTextComparison);
        }
        if (code() == TokenCode::Not) {  // "a not = b"
            syntaxError();
            take();
        }
        // No comparison follows, so this is just a value, and whoever wanted a condition checks
        // that with require().
        if (word(code()).role != Role::Comparison) return left;
        if (!(wanted & Bool)) syntaxError();
        const ValueKind kind = wanted & Bool ? ValueKind::Bool : ValueKind::Null;
        const std::size_t token = at_;
        const TokenCode operation = code();
        if (operation == TokenCode::Isnull) {
            if (settings_.print && printer_.isForCubes()) {
                printer_.wrapInIsnull(begin);
                // wrapInIsnull() has written the word already; take() would print it again.
                ++at_;
            } else {
                take();
            }
            return made(operation, kind, token, left.token, {left.node});
        }
        take();
        // Offers on the right what can be compared with the left. The check comes afterwards,
        // since the mask alone forbids nothing. A condition on the left can be compared with
        // nothing.
        const Operand right = sum(kindsFor([&](ValueKind kind) { return unify(left.kind, kind).has_value(); }));
        if (left.kind == ValueKind::Bool || !unify(left.kind, right.kind)) kindError(right.token);
        return made(operation, kind, token, left.token, {left.node, right.node});
    }

    // ---- Arithmetic

    Operand arithmetic(const Operand& left, std::size_t token, const Operand& right) {
        const TokenCode operation = tokens_[token].code;
        const auto kind = combine(operation, left.kind, right.kind);
        if (!kind) kindError(right.token);
        // After an error the left kind is kept, so that what surrounds it is checked as if the
        // right side had fitted.
        return made(operation, kind.value_or(left.kind), token, left.token, {left.node, right.node});
    }

    Operand series(KindMask wanted, TokenCode first, TokenCode second, Operand (Walk::*part)(KindMask)) {
        Operand left = (this->*part)(wanted);
        while (code() == first || code() == second) {
            const std::size_t token = at_;
            take();
            // The kinds that give a wanted result with this sign and the left side. They go down
            // as the mask for the right side, so the editor is offered just those.
            const KindMask partners = kindsFor([&](ValueKind kind) {
                const auto result = combine(tokens_[token].code, left.kind, kind);
                return result && isOneOf(*result, wanted);
            });
            // The result becomes the next left side, so "a - b - c" is ( a - b ) - c.
            left = arithmetic(left, token, (this->*part)(partners));
        }
        return left;
    }
    Operand sum(KindMask wanted) { return series(wanted, TokenCode::Plus, TokenCode::Minus, &Walk::term); }
    Operand term(KindMask wanted) { return series(wanted, TokenCode::Times, TokenCode::Divide, &Walk::power); }

    // Groups from the right.
    Operand power(KindMask wanted) {
        std::vector<Operand> parts{factor(wanted)};
        std::vector<std::size_t> signs;
        while (code() == TokenCode::Power) {
            signs.push_back(at_);
            take();
            parts.push_back(factor(Numbers | (wanted & Categories)));
        }
        Operand whole = parts.back();
        // Starts with the last part: for "n ^ 2 ^ 3" it makes 2 ^ 3 first and then n ^ that.
        for (std::size_t i = signs.size(); i-- > 0;) whole = arithmetic(parts[i], signs[i], whole);
        return whole;
    }

    // Takes at most one sign, and takes it before power() sees a "^", so "- n ^ 2" is the power of
    // - n. A second sign is an error in operand().
    Operand factor(KindMask wanted) {
        const std::size_t sign = at_;
        // Only a number can have a sign, and definitions are offered none.
        if (wanted & Numbers && !isDefinition()) offer(ExpectPlus | ExpectMinus);
        if (code() != TokenCode::Plus && code() != TokenCode::Minus) return operand(wanted);
        if (!(wanted & Numbers)) kindError(sign);
        take();
        const Operand value = operand(Numbers);
        const auto kind = unify(ValueKind::Number, value.kind);
        if (!kind) kindError(value.token);
        return made(tokens_[sign].code, kind.value_or(ValueKind::Number), sign, sign, {value.node});
    }

    // ---- Operands

    Operand operand(KindMask wanted) {
        bool misplaced = false;  // tokens before it
        for (;; misplaced = true) {
            // Nothing gives a set or a level.
            if (wanted & (Values | Bool))
                offer(parentheses_ < DeepestParentheses ? ExpectFunction | ExpectOpen : ExpectFunction);
            if (!isDefinition()) offer(ExpectObject | ExpectLiteral);
            if (!isDefinition() && !isCategory()) offer(ExpectIf);
            allow(wanted);
            if (isOperand(wanted)) break;
            syntaxError();
            // A ")" that an open parenthesis waits for is left to close(); taking it here would
            // make that one fail too.
            const bool isOver = code() == TokenCode::End || (code() == TokenCode::Close && open_ > 0);
            // The walk may stand behind the last token, but an operand must name a place in the
            // list.
            const std::size_t token = std::min(at_, tokens_.size() - 1);
            if (!isOver) take();
            // Goes round again if an operand follows the bad token. Otherwise a sign behind it
            // keeps its meaning: in "n + ) + upper ( n )" the second "+" still adds.
            if (isOver || !startsOperand()) return wrong(token);
        }
        Operand found = operandHere(wanted);
        // A value behind misplaced tokens counts as wrong itself and so causes no kind errors
        // around it.
        if (misplaced) found.kind = ValueKind::Null;
        offer(expectedBehind(found.kind));
        return found;
    }

    // Whether the token begins an operand that may stand here.
    bool isOperand(KindMask wanted) {
        switch (code()) {
            case TokenCode::Constant:
            case TokenCode::Item:
                return true;
            case TokenCode::Open:
                return parentheses_ < DeepestParentheses;
            case TokenCode::If:
                return calls_ < DeepestCalls;
            // As a function in front of its argument isnull is known to measures alone; behind a
            // value, comparison() takes it.
            case TokenCode::Isnull:
                return calls_ < DeepestCalls && isMeasure() && (wanted & Bool);
            default:
                return calls_ < DeepestCalls &&
                       (word(code()).role == Role::Function || word(code()).role == Role::Summary);
        }
    }

    Operand operandHere(KindMask wanted) {
        const std::size_t token = at_;
        const TokenCode start = code();
        if (start == TokenCode::Constant || start == TokenCode::Item) {
            // An object that cannot be found is an error at its own place, but it still makes a
            // node with the kind its token has.
            if (current().missing) kindError(token);
            take();
            return made(start, tokens_[token].kind, token, token, {});
        }
        if (start == TokenCode::Open) {
            ++parentheses_;
            open();
            // The mask goes in unchanged, so parentheses hold a condition just where one may stand
            // outside them.
            Operand inner = condition(wanted);
            close();
            --parentheses_;
            // Seen from outside the operand begins at its "(", so in "n + ( t )" that is the token
            // marked.
            inner.token = token;
            return inner;
        }
        ++calls_;
        const Operand result = start == TokenCode::If              ? choice(wanted)
                               : word(start).role == Role::Summary ? summary()
                                                                   : call();
        --calls_;
        return result;
    }

    Operand call() {
        const std::size_t token = at_;
        const Form& form = word(code()).forms[0];
        take();
        std::vector<std::size_t> arguments;
        // A function without arguments takes no parentheses: in "today ( )" both are errors.
        if (form.count > 0) {
            const bool opened = open();
            for (std::size_t i = 0; i < form.count; ++i) {
                // At a missing comma the rest is not asked for, so the node may have fewer
                // arguments than the form.
                if (i > 0 && !takeIf(TokenCode::Comma, ExpectComma)) break;
                const KindMask mask = maskOfType(form.arguments[i]);
                const Operand argument = condition(mask);
                require(argument, mask);
                arguments.push_back(argument.node);
            }
            close(opened);
        }
        return made(tokens_[token].code, kindOfType(form.result), token, token, std::move(arguments));
    }

    Operand choice(KindMask wanted) {
        const std::size_t token = at_;
        const bool forCubes = printer_.isForCubes();
        // For cubes the whole becomes "iff( ( test ) , ( a ) , ( b ) )". The parentheses of the
        // parts are printed by open() and close(), and the outer end is added at the bottom.
        forCubes ? takeAs("iff(") : take();
        bool opened = open();
        const Operand test = condition(Bool);
        require(test, Bool);
        close(opened);
        // Also opens the parenthesis of the part and sets `opened`, which the next close() uses.
        const auto part = [&](TokenCode name, std::uint32_t offered) {
            if (forCubes && code() == name)
                takeAs(",");
            else
                takeIf(name, offered);
            opened = open();
        };
        part(TokenCode::Then, ExpectThen);
        // A branch gives a value, so a condition is not allowed even if one is wanted outside.
        const Operand then = condition(wanted & ~Bool);
        close(opened);
        part(TokenCode::Else, ExpectElse);
        // NULL may stand here and nowhere else; in other places operand() refuses it.
        offer(ExpectNull);
        Operand otherwise;
        if (code() == TokenCode::Null) {
            const std::size_t missing = at_;
            take();
            otherwise = made(TokenCode::Null, ValueKind::Null, missing, missing, {});
        } else {
            // The second branch must fit both what is wanted and the kind of the first.
            otherwise = condition(
                kindsFor([&](ValueKind kind) { return isOneOf(kind, wanted) && unify(then.kind, kind).has_value(); }));
        }
        close(opened);
        if (forCubes) printer_.put(")");
        require(then, ~Bool);
        const auto kind = unify(then.kind, otherwise.kind);
        if (!kind) kindError(otherwise.token);
        return made(TokenCode::If, kind.value_or(then.kind), token, token, {test.node, then.node, otherwise.node});
    }

    // ---- Functions over values, categories, sets and levels

    Operand summary() {
        const std::size_t token = at_;
        const TokenCode function = code();
        take();
        const bool opened = open();
        std::vector<std::size_t> arguments;
        if (word(function).forms[0].run)
            isDefinition() ? arguments.push_back(setOrLevel(0, SetWord | LevelWord).node) : listed(arguments);
        else
            compared(function, arguments);
        close(opened);
        return made(function, isCategory() ? ValueKind::Category : ValueKind::Number, token, token,
                    std::move(arguments));
    }

    // Values one after another, of which the first is of the context's own kind.
    void listed(std::vector<std::size_t>& arguments) {
        // At least one value is needed, as the body runs before a comma is looked for. For a
        // category "average ( 2 , A )" is wrong at the 2, while "average ( A , 2 )" is right.
        do {
            if (!arguments.empty()) take();
            const KindMask mask = !arguments.empty() ? Numbers | Categories : isCategory() ? Categories : Numbers;
            const Operand value = condition(mask);
            require(value, mask);
            arguments.push_back(value.node);
            offer(ExpectComma);
        } while (code() == TokenCode::Comma);
    }

    // What is compared with what: categories with each other, the members of a set or level, or these with one more.
    void compared(TokenCode function, std::vector<std::size_t>& arguments) {
        const Operand first = setOrLevel(Categories, SetWord | LevelWord);
        arguments.push_back(first.node);
        const bool alone = first.kind == ValueKind::CategorySet || first.kind == ValueKind::Level;
        // A set or level is enough, as its members are compared. Share still needs what the share
        // is of.
        if (alone && function != TokenCode::Share) return;
        if (!takeIf(TokenCode::Comma, ExpectComma)) return;
        // A level goes with a level only, a set with a set or a category, a category with a
        // category. So "share ( level ( Region ) , A )" is wrong at A.
        const KindMask mask = first.kind == ValueKind::Level         ? Levels
                              : first.kind == ValueKind::CategorySet ? Categories | Sets
                                                                     : Categories;
        const KindMask words = mask & Levels ? LevelWord : mask & Sets ? SetWord : KindMask{0};
        arguments.push_back(setOrLevel(mask, words).node);
    }

    // "catset" or "level" with a set or level in parentheses, or an object of one of these kinds. Only calculation
    // definitions know the words; `words` are those that fit.
    Operand setOrLevel(KindMask objects, KindMask words) {
        const std::size_t token = at_;
        const bool isSet = code() == TokenCode::Catset, isLevel = code() == TokenCode::Level;
        // Outside definitions the two words mean nothing special and fall to operand(), which
        // marks them.
        if (!isDefinition() || (!isSet && !isLevel)) {
            if (isDefinition()) {
                offer(ExpectObject);
                allow(words);
                // Only the words would fit. The token is marked, and an operand there is passed
                // over without a second complaint about its kind: "average ( A )" gives 3s.
                if (objects == 0) {
                    syntaxError();
                    if (!startsOperand()) return wrong(std::min(token, tokens_.size() - 1));
                }
            }
            const Operand object = condition(objects);
            if (objects != 0) require(object, objects);
            return object;
        }
        take();
        const bool opened = open();
        const KindMask mask = isSet ? Sets : Levels;
        offer(ExpectObject);
        allow(mask);
        // Tells the printer that the word is already written. A level standing alone gets one from
        // it.
        insideWord_ = true;
        // Stands in when no item follows. If one does, this node is left without use.
        Operand object = wrong(token);
        if (code() == TokenCode::Item) {
            const std::size_t item = at_;
            take();
            object = made(TokenCode::Item, tokens_[item].kind, item, item, {});
            require(object, mask);
        } else {
            syntaxError();
        }
        insideWord_ = false;
        close(opened);
        // The word decides, even if the name inside was wrong. So "average ( level ( Set ) )" is
        // marked at Set and not once more for the whole.
        object.kind = isSet ? ValueKind::CategorySet : ValueKind::Level;
        return object;
    }

    // ---- Context

    bool isCategory() const { return settings_.context == ObjectType::Category; }
    bool isMeasure() const { return settings_.context == ObjectType::Measure; }
    bool isDefinition() const { return settings_.context == ObjectType::Dimension; }

    std::vector<PlainToken>& tokens_;
    // Held by reference like the tokens, so both must outlive the walk. The printer below is built
    // from it and has to be declared after it.
    const WalkSettings& settings_;
    ExpressionPrinter printer_{settings_};
    // Stands for any place behind the list, so that tokens without an End are walked too. What is
    // marked here does not reach the caller.
    PlainToken end_{TokenCode::End};
    std::size_t at_ = 0;
    int errors_ = 0;
    int parentheses_ = 0, calls_ = 0;            // around the current token
    int open_ = 0;                               // parentheses of both that wait for their end
    std::size_t wrongBefore_ = ~std::size_t{0};  // the place behind the last value of a wrong kind
    bool insideWord_ = false;                    // the name of a set or level, behind "catset" or "level"
    Walked walked_;
};

}  // namespace

// Marks, allowed kinds and result kinds are left in `tokens`; the kind of the whole, the nodes and
// the text are returned. The object is used once, because run() moves its results out.
Walked walk(std::vector<PlainToken>& tokens, const WalkSettings& settings) {
    return Walk(tokens, settings).run();
}

}  // namespace engine
