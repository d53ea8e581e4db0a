/*
 * Turns a walked expression into a flat list of instructions and a table of constants, and makes a
 * program of them. The outer function rejects an expression without a kind and hands the rest to a
 * compiler object that serves for one run. Planning leaves a wanted type for each node in a shared
 * table; writing reads it back, appends instructions and reports the type that really came out.
 * Planning must be finished before writing starts, as both choose between sum and text join by
 * that type. The first node that can't be written or has the wrong type ends the run with no
 * program at all.
 */
#include "builder/engine/expr/compiler.h"

#include <limits>

#include "builder/engine/expr/calc/values.h"

namespace engine {
namespace {

using calc::Constant;
using calc::Form;
using calc::Instruction;
using calc::Role;
using calc::Status;
using calc::ValueType;
using calc::word;

// The nodes of a tree stand in the order in which they are computed, so two passes do without recursion: from the whole
// down to its parts, what type each value is wanted as; then the instructions.
class Compiler {
  public:
    Compiler(const std::vector<PlainToken>& tokens, const Walked& walked, const ColumnOf& columnOf)
        : tokens_(tokens), nodes_(walked.nodes), columnOf_(columnOf), wanted_(nodes_.size()) {}

    std::optional<calc::Program> compile(ValueType result) {
        if (nodes_.empty()) return {};
        wanted_.back() = {result};
        // Backwards, because arguments stand before the node that uses them: a node's own wanted
        // type is settled by the time it passes types down.
        for (std::size_t node = nodes_.size(); node-- > 0;) plan(nodes_[node], wanted_[node].type);
        for (std::size_t node = 0; node < nodes_.size(); ++node) {
            std::optional<ValueType> type = write(nodes_[node], wanted_[node].type);
            if (!type) return {};
            // Only the whole expression is turned from number into text. Deeper down the same
            // mismatch gives no program, so a number column joined to a text fails.
            if (*type == ValueType::Number && wanted_[node].type == ValueType::Text && node + 1 == nodes_.size())
                type = writeFunction(TokenCode::NumberToString);
            if (*type != wanted_[node].type) return {};
            // Comes after the type check, which still compares dates with dates; from here on the
            // value is a number for the arithmetic above it.
            if (wanted_[node].asDays) writeFunction(TokenCode::DateToDaysFrom1900);
        }
        return calc::Program::make(std::move(instructions_), std::move(constants_));
    }

  private:
    struct Wanted {
        ValueType type = ValueType::Number;
        bool asDays = false;  // a date that is computed with: its day number
    };

    ValueKind kindOf(std::size_t node) const { return nodes_[node].kind; }
    // What has no kind of its own is read as `otherwise`.
    static ValueType typeOf(ValueKind kind, ValueType otherwise) {
        switch (kind) {
            case ValueKind::Null:
                return otherwise;
            case ValueKind::Bool:
                return ValueType::Truth;
            case ValueKind::Char:
                return ValueType::Text;
            case ValueKind::Date:
                return ValueType::Date;
            default:
                return ValueType::Number;
        }
    }
    // Looks at the first form only, so it also holds for a "+" that joins texts. Callers must ask
    // joinsTexts first.
    static bool isArithmetic(const SyntaxNode& node) {
        return word(node.code).role == Role::Operator && word(node.code).forms[0].result == ValueType::Number;
    }
    // The wanted type decides when the node has no kind: two columns of unknown kind are joined if
    // text is wanted, and added if a number is.
    static bool joinsTexts(const SyntaxNode& node, ValueType wanted) {
        return node.code == TokenCode::Plus && typeOf(node.kind, wanted) == ValueType::Text;
    }

    void plan(const SyntaxNode& node, ValueType wanted) {
        const std::vector<std::size_t>& arguments = node.arguments;
        if (arguments.empty()) return;
        const auto wantAll = [&](ValueType type) {
            for (const std::size_t argument : arguments) wanted_[argument] = {type};
        };
        const Form& form = word(node.code).forms[0];
        if (node.code == TokenCode::If) {
            wantAll(wanted);
            // Overwrites what the line before gave the condition; the branches keep the type
            // wanted of the whole.
            wanted_[arguments[0]] = {ValueType::Truth};
        } else if (word(node.code).role == Role::Comparison) {
            wantAll(comparedAs(node));
        } else if (joinsTexts(node, wanted)) {
            wantAll(ValueType::Text);
        } else if (isArithmetic(node)) {
            // A date plus 1, of kind Date, is written as Item, DateToDaysFrom1900, Constant, Plus,
            // DaysFrom1900ToDatetime. In a node of kind DayCount an argument without a kind is
            // read as a date too.
            for (const std::size_t argument : arguments) {
                const bool isDate = kindOf(argument) == ValueKind::Date ||
                                    (kindOf(argument) == ValueKind::Null && node.kind == ValueKind::DayCount);
                wanted_[argument] = isDate ? Wanted{ValueType::Date, true} : Wanted{ValueType::Number};
            }
        } else {
            // A list has one type for all its arguments. Otherwise each has its own, and those
            // from the third on share the third's.
            for (std::size_t i = 0; i < arguments.size(); ++i)
                wanted_[arguments[i]] = {form.arguments[form.count == Form::List ? 0 : std::min<std::size_t>(i, 2)]};
        }
    }

    // Without a kind on either side, values are compared as numbers, and looked for as texts.
    ValueType comparedAs(const SyntaxNode& node) const {
        const bool isTest = node.code == TokenCode::Isnull;
        const ValueType last = typeOf(kindOf(node.arguments.back()), isTest ? ValueType::Text : ValueType::Number);
        return typeOf(kindOf(node.arguments.front()), last);
    }

    // Writes what computes a node from its arguments, and tells the type of its value.
    std::optional<ValueType> write(const SyntaxNode& node, ValueType wanted) {
        const std::size_t count = node.arguments.size();
        switch (node.code) {
            case TokenCode::Constant:
                return writeConstant(tokens_[node.token]);
            case TokenCode::Item:
                return writeColumn(node, wanted);
            case TokenCode::Null:
            case TokenCode::If:
                // These take on the type wanted of them, so they pass the type check whatever it
                // is.
                instructions_.push_back({node.code, wanted});
                return wanted;
            default:
                break;
        }
        if (word(node.code).role == Role::Comparison) {
            // The instruction carries the type of the compared values, while its own result is a
            // truth value.
            instructions_.push_back({node.code, comparedAs(node)});
            return ValueType::Truth;
        }
        if (joinsTexts(node, wanted)) {
            instructions_.push_back({node.code, ValueType::Text});
            return ValueType::Text;
        }
        // A sign in front of one value: plus adds no instruction, and minus becomes a
        // multiplication, so -x is written as x, -1, Times.
        if (isArithmetic(node) && count == 1) {
            if (node.code == TokenCode::Plus) return ValueType::Number;
            add({ValueType::Number, -1, {}});
            return writeFunction(TokenCode::Times);
        }
        // Without a function to run there is nothing to write, and a larger count would be cut off
        // in the instruction's 16 bits.
        if (!word(node.code).forms[0].run || count > std::numeric_limits<std::uint16_t>::max()) return {};
        const ValueType type = writeFunction(node.code, count);
        // Dates were computed with as day numbers, so a result of kind Date is turned back. One of
        // another kind, such as DayCount, stays a number.
        return isArithmetic(node) && node.kind == ValueKind::Date ? writeFunction(TokenCode::DaysFrom1900ToDatetime)
                                                                  : type;
    }

    ValueType writeFunction(TokenCode code, std::size_t arguments = 0) {
        const Form& form = word(code).forms[0];
        // Only functions over a list need the number of arguments; for others it is left at 0.
        instructions_.push_back({code, ValueType::Number,
                                 form.count == Form::List ? static_cast<std::uint16_t>(arguments) : std::uint16_t{0}});
        return form.result;
    }

    bool add(Constant constant) {
        // Constants are addressed by 16 bits: the last place is 65535, and one more is refused.
        // Equal constants are not merged, so each use takes a place.
        if (constants_.size() > std::numeric_limits<std::uint16_t>::max()) return false;
        // The index is the size before the constant is appended, so this must come before the
        // push.
        instructions_.push_back({TokenCode::Constant, constant.type, static_cast<std::uint16_t>(constants_.size())});
        constants_.push_back(std::move(constant));
        return true;
    }

    std::optional<ValueType> writeConstant(const PlainToken& token) {
        Constant constant;
        if (token.kind == ValueKind::Number) {
            Status status{};
            constant.number = calc::ParseSourceNumber(token.text, 0, status, calc::NumberSeparators{});
            if (status != Status::Ok) return {};
        } else if (token.kind == ValueKind::Char) {
            constant.type = ValueType::Text;
            constant.text = token.text;
        } else if (token.kind == ValueKind::Date) {
            bool wrong = false;
            // The text is read in the order year, month, day, and the packed date is kept in the
            // field for numbers.
            const std::uint32_t date = calc::ParseDateText(token.text, "YMD", wrong);
            if (wrong || calc::IsInvalidDate(date)) return {};
            constant.type = ValueType::Date;
            constant.number = date;
        } else {
            return {};
        }
        // Read before the constant is moved away.
        const ValueType type = constant.type;
        return add(std::move(constant)) ? std::optional(type) : std::nullopt;
    }

    std::optional<ValueType> writeColumn(const SyntaxNode& node, ValueType wanted) {
        // Other kinds, such as truth values or categories, can't be read from a column. Null
        // passes, and is then read as the type that is wanted.
        constexpr KindMask Readable =
            maskOf(ValueKind::Null) | maskOf(ValueKind::Number) | maskOf(ValueKind::Char) | maskOf(ValueKind::Date);
        if (!(maskOf(node.kind) & Readable)) return {};
        const ValueType type = typeOf(node.kind, wanted);
        // Asked with the type, so one token may stand for different columns when it is read in
        // different ways.
        const std::optional<std::uint16_t> column = columnOf_(node.token, type);
        if (!column) return {};
        instructions_.push_back({TokenCode::Item, type, *column});
        return type;
    }

    const std::vector<PlainToken>& tokens_;
    const std::vector<SyntaxNode>& nodes_;
    const ColumnOf& columnOf_;
    // Must stay declared after nodes_, whose size sets its length when the constructor runs.
    std::vector<Wanted> wanted_;  // by node
    std::vector<Instruction> instructions_;
    std::vector<Constant> constants_;
};

}  // namespace

std::optional<calc::Program> compile(const std::vector<PlainToken>& tokens, const Walked& walked, ValueType result,
                                     const ColumnOf& columnOf) {
    if (walked.kind == ValueKind::Null) return {};
    return Compiler(tokens, walked, columnOf).compile(result);
}

}  // namespace engine
