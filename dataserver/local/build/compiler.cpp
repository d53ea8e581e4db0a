/*
 * Reads a calculation by recursive descent and writes its code on the way, operands before their
 * operator, without building a tree. Each grammar rule is a method that takes its part of the text
 * off the front of rest_, appends to calculation_.code and returns a Part, from which the caller
 * learns whether it got a condition or a value. The rules call each other from the loosest
 * binding, disjunction, down to operand, which starts again at the top for brackets and arguments.
 * Names are looked up in the cube at once, so the code holds ids. A failure ends the whole
 * compilation, and the code written so far is lost with the Compiler.
 */
#include "dataserver/local/build/compiler.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <limits>
#include <string>

#include "dataserver/local/context.h"
#include "dataserver/util/arithmetic.h"
#include "dataserver/util/opcodes.h"

namespace local {
namespace {

using qmds::Opcode;
using qmds::RollupKind;

// Bounds the recursion through brackets, arguments and exponents: 200 levels are accepted, one
// more is a SyntaxError instead of an exhausted stack.
constexpr int DeepestNesting = 200;
constexpr std::size_t ShownText = 40;  // of what can't be understood

struct Function {
    std::string_view word;
    Opcode opcode;
    int arguments;  // 0: as many as there are
};

// In the order in which they are tried: some begin like others.
constexpr Function Functions[] = {
    {"AVERAGE", Opcode::ListAverage, 0}, {"DAVG", Opcode::ListAverage, 0},
    {"MAX", Opcode::ListMax, 0},         {"DMAX", Opcode::ListMax, 0},
    {"MIN", Opcode::ListMin, 0},         {"DMIN", Opcode::ListMin, 0},
    {"DPERCENT", Opcode::Divide, 2},     {"PERCENT-GROWTH", Opcode::PercentGrowth, 2},
    {"PERCENT", Opcode::Divide, 2},      {"SHARE", Opcode::Share, 2},
    {"CHANGE", Opcode::Change, 2},       {"ABSOLUTE", Opcode::Magnitude, 1},
    {"IFF", Opcode::Choose, 3},          {"ISNULL", Opcode::IsNull, 1},
};

struct Comparison {
    std::string_view sign;
    Opcode opcode;
};
// Signs of two characters stand first: if "<" were tried before "<=", the "=" would be left over
// and fail as an operand.
constexpr Comparison Comparisons[] = {
    {"<>", Opcode::NotEqual}, {"<=", Opcode::LessOrEqual}, {">=", Opcode::GreaterOrEqual},
    {"<", Opcode::Less},      {">", Opcode::Greater},      {"=", Opcode::Equal},
};

// One of the two kinds of calculation: where its names are looked up, and what stands for them.
struct Names {
    std::uint32_t dimension;
    // Also tells existing() whether an id must be a measure or a category of the dimension.
    Opcode push;
    Location location;
};

// Good for one text only, since the result is moved out at the end.
class Compiler {
  public:
    Compiler(CubeConnection& cube, const Names& names, std::string_view text)
        : cube_(cube), names_(names), rest_(text) {}

    Result<Calculation> compile() {
        // For a measure, compileRollup has already skipped leading blanks, so a text of blanks
        // counts as empty; for a category it is a SyntaxError.
        if (rest_.empty()) return fail(Error::OutOfMemory, names_.location);
        auto part = TRY(disjunction());
        // A condition can't be the value of a cell, so ISNULL("A") alone is refused, as is text
        // left over, such as the second number in "1 2".
        if (part.isCondition || !atEnd()) return syntaxError();
        write(Opcode::End);
        calculation_.kind = part.kind;
        return std::move(calculation_);
    }

    // The text for a measure that keeps its rows; nothing is taken from other texts.
    Result<Calculation> compileRollup(std::uint32_t measure) {
        const bool weighted = take("WT_AVG_ROLLUP");
        if (!weighted && !take("AVG_ROLLUP")) return compile();
        calculation_.rollup = weighted ? RollupKind::WeightedAverage : RollupKind::Average;
        if (!take("(")) return syntaxError();
        auto itself = TRY(name());
        // The average must name the very measure it is for; the weight may be any measure that
        // exists.
        if (itself != measure || (weighted && !take(","))) return syntaxError();
        if (weighted) {
            calculation_.weight = TRY(name());
        }
        if (!take(")") || !atEnd()) return syntaxError();
        // The first hidden column through the second one.
        for (const std::uint8_t column : {0, 1}) {
            write(Opcode::PushMeasure);
            // The column takes two bytes, so the whole code has eight: PushMeasure 0 0,
            // PushMeasure 1 0, Divide, End.
            calculation_.code.insert(calculation_.code.end(), {column, 0});
        }
        write(Opcode::Divide);
        write(Opcode::End);
        return std::move(calculation_);
    }

  private:
    // What was written last.
    struct Part {
        bool isCondition = false;
        // Set by the operator applied last: "A"*"B"+"C" ends as Additive, while functions and
        // powers give Other.
        CalculationClass kind = CalculationClass::Other;
    };
    using Rule = Result<Part> (Compiler::*)();

    // ---- Text

    void skipBlanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n"), rest_.size())); }
    bool atEnd() {
        skipBlanks();
        return rest_.empty();
    }
    // Takes a sign or word, in either case, if the text goes on with it.
    bool take(std::string_view word) {
        // Blanks are skipped even if the word doesn't follow. Only the beginning is compared, not
        // where a word ends, and `word` must be given in upper case.
        skipBlanks();
        const auto alike = [](char given, char upper) {
            return given == upper || (given >= 'a' && given <= 'z' && given - 'a' + 'A' == upper);
        };
        // The length is compared first because std::equal would read past the end of a shorter
        // rest.
        if (rest_.size() < word.size() ||
            !std::equal(word.begin(), word.end(), rest_.begin(), [&](char w, char r) { return alike(r, w); }))
            return false;
        rest_.remove_prefix(word.size());
        return true;
    }
    // The detail starts where reading stopped: for "1 + )" it is ")".
    tl::unexpected<DriverFailure> syntaxError() const {
        return fail(Error::SyntaxError, names_.location, 0, std::string(rest_.substr(0, ShownText)));
    }

    // ---- Code

    void write(Opcode opcode) { calculation_.code.push_back(static_cast<std::uint8_t>(opcode)); }
    // The operand's bytes are copied as they lie in memory, right behind the opcode, so a reader
    // needs the same type and can't count on alignment.
    template <class Operand>
    void write(Opcode opcode, const Operand& operand) {
        write(opcode);
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(&operand);
        calculation_.code.insert(calculation_.code.end(), bytes, bytes + sizeof operand);
    }

    // ---- Rules

    // One or more of `operands`, of the given sort, with a word between them.
    Result<Part> joined(Rule operand, std::string_view word, Opcode opcode) {
        // A single operand passes through unchanged, even a value; only when the word follows must
        // both sides be conditions. This is how a plain sum gets up through disjunction.
        auto left = (this->*operand)();
        while (left && take(word)) {
            if (!left->isCondition) return syntaxError();
            auto right = TRY((this->*operand)());
            if (!right.isCondition) return syntaxError();
            write(opcode);
        }
        return left;
    }
    Result<Part> disjunction() { return joined(&Compiler::conjunction, "OR", Opcode::Or); }
    // Called from disjunction, AND binds tighter: a OR b AND c writes a, b, c, And, Or.
    Result<Part> conjunction() { return joined(&Compiler::comparison, "AND", Opcode::And); }

    Result<Part> comparison() {
        auto left = sum();
        // A condition from brackets or ISNULL can't be compared further; a sign after it is left
        // over and ends in a SyntaxError.
        if (!left || left->isCondition) return left;
        const auto found = std::ranges::find_if(Comparisons, [&](const Comparison& one) { return take(one.sign); });
        if (found == std::end(Comparisons)) return left;
        auto right = TRY(sum());
        if (right.isCondition) return syntaxError();
        write(found->opcode);
        return Part{true};
    }

    Result<Part> sum() {
        return series(&Compiler::product, {"+", "-"}, {Opcode::Add, Opcode::Subtract}, CalculationClass::Additive);
    }
    Result<Part> product() {
        return series(&Compiler::factor, {"*", "/"}, {Opcode::Multiply, Opcode::Divide},
                      CalculationClass::Multiplicative);
    }
    // Works from left to right: 8 - 3 - 2 writes 8, 3, Subtract, 2, Subtract and gives 3, not 7.
    Result<Part> series(Rule operand, const std::string_view (&signs)[2], const Opcode (&opcodes)[2],
                        CalculationClass kind) {
        auto left = (this->*operand)();
        while (left) {
            const int sign = take(signs[0]) ? 0 : take(signs[1]) ? 1 : 2;
            if (sign == 2) break;
            if (left->isCondition) return syntaxError();
            auto right = TRY((this->*operand)());
            if (right.isCondition) return syntaxError();
            write(opcodes[sign]);
            left->kind = kind;
        }
        return left;
    }

    Result<Part> factor() {
        bool negative = false, isSigned = false;
        // Each minus flips the sign and a plus leaves it, so "- + - 5" is 5 and no Negate is
        // written.
        for (bool minus; (minus = take("-")) || take("+"); negative ^= minus) isSigned = true;
        auto base = operand();
        if (!base || (base->isCondition && !isSigned)) return base;
        if (base->isCondition) return syntaxError();
        // Written before the power, so the sign belongs to the base: -2^2 is (-2)^2, which is 4.
        if (negative) write(Opcode::Negate);
        if (!take("^")) return base;
        // Calling factor again makes powers group from the right: 2^3^2 is 2^9, which is 512.
        auto exponent = TRY(nested(&Compiler::factor));
        if (exponent.isCondition) return syntaxError();
        write(Opcode::Power);
        return Part{};
    }

    Result<Part> nested(Rule rule) {
        if (depth_ == DeepestNesting) return syntaxError();
        ++depth_;
        // The result is kept rather than passed through TRY, so that depth_ goes down again on
        // failure too.
        auto part = (this->*rule)();
        --depth_;
        return part;
    }

    Result<Part> operand() {
        skipBlanks();
        if (rest_.starts_with('"')) {
            auto id = TRY(name());
            write(names_.push, id);
            return Part{};
        }
        if (take("(")) {
            // Brackets hand on what is inside as it is, so a condition stays a condition and a sum
            // stays Additive.
            auto inner = nested(&Compiler::disjunction);
            if (inner && !take(")")) return syntaxError();
            return inner;
        }
        // from_chars would also accept "inf", "nan" or a minus; asking for a digit or point first
        // keeps them out.
        if (!rest_.empty() && (rest_[0] == '.' || (rest_[0] >= '0' && rest_[0] <= '9'))) return number();
        if (take("NULL")) {
            write(Opcode::PushMissing);
            return Part{};
        }
        // The first match counts: were PERCENT tried before PERCENT-GROWTH, arguments() would find
        // "-" where it needs a bracket.
        const auto function = std::ranges::find_if(Functions, [&](const Function& one) { return take(one.word); });
        return function == std::end(Functions) ? syntaxError() : arguments(*function);
    }

    Result<Part> arguments(const Function& function) {
        if (!take("(")) return syntaxError();
        // Written only for lists of any length, where the opcode alone doesn't tell how many
        // values belong to it.
        if (function.arguments == 0) write(Opcode::ArgumentsBegin);
        int count = 0;
        do {
            auto argument = TRY(nested(&Compiler::disjunction));
            // Just the first argument of IFF must be a condition, and no other argument may be
            // one.
            if (argument.isCondition != (function.opcode == Opcode::Choose && count == 0)) return syntaxError();
            ++count;
        } while (take(","));
        if ((function.arguments != 0 && count != function.arguments) || !take(")")) return syntaxError();
        write(function.opcode);
        return Part{function.opcode == Opcode::IsNull};
    }

    Result<Part> number() {
        double real = 0;
        const auto [end, error] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), real);
        // A lone point fails here, and so does a number beyond a double, such as 1e999.
        if (error != std::errc()) return syntaxError();
        const std::string_view written = rest_.substr(0, static_cast<std::size_t>(end - rest_.data()));
        rest_.remove_prefix(written.size());
        write(Opcode::PushNumber, valueOf(written, real));
        return Part{};
    }

    // With the decimals as they are written, if the number can be kept so.
    static QmdsValue valueOf(std::string_view written, double real) {
        std::string digits(written);
        std::erase(digits, '.');
        const auto point = written.find('.');
        const std::size_t decimals = point == written.npos ? 0 : written.size() - point - 1;
        std::int64_t whole = 0;
        const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), whole);
        // For "12.50" the digits are 1250 with 2 decimals, which is exact. "1.5e3" stops at the
        // "e" and becomes the double 1500, as do numbers with too many digits or decimals.
        if (error != std::errc() || end != digits.data() + digits.size() || decimals > qmds::MaxDecimals)
            return QmdsValue::float64(real);
        const auto places = static_cast<std::uint16_t>(decimals);
        // No sign ever gets here, so only the upper limit counts; 3000000000 needs 64 bits.
        if (whole <= std::numeric_limits<std::int32_t>::max())
            return QmdsValue::int32(static_cast<std::int32_t>(whole), places);
        return {qmds::State::Number, 0, qmds::ValueType::Sint64, places, QmeI64::of(whole).bits};
    }

    // A quoted name; a quote within it is written twice.
    Result<std::uint32_t> name() {
        if (!take("\"")) return syntaxError();
        std::string text;
        // Each round takes the text up to the next quote. If another quote follows directly, it
        // belongs to the name and the loop goes on: "a""b" gives a"b.
        for (bool open = true; open;) {
            const auto quote = rest_.find('"');
            if (quote == rest_.npos) return syntaxError();
            text += rest_.substr(0, quote);
            rest_.remove_prefix(quote + 1);
            open = rest_.starts_with('"');
            if (!open) break;
            text += '"';
            rest_.remove_prefix(1);
        }
        auto id = TRY(ifPresent(cube_.categories.find(names_.dimension, text)));
        std::uint32_t number = 0;
        // A code goes before an id: "12" means id 12 only if no category has the code 12.
        if (!id) {
            const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
            // Digits must fill the whole name; "12a" would otherwise pass as id 12.
            if (error != std::errc() || end != text.data() + text.size()) number = 0;
        }
        return existing(id ? *id : number, text);
    }

    // Needed for ids found by code as well, since a category of the measure dimension needn't be
    // in cube_.measures. An id written as digits may belong to another dimension, which is refused
    // too.
    Result<std::uint32_t> existing(std::uint32_t id, const std::string& name) {
        bool exists = false;
        if (names_.push == Opcode::PushMeasureId) {
            exists = cube_.measures.find(id) != nullptr;
        } else if (id != 0) {
            const auto category = TRY(ifPresent(cube_.categories.get(id)));
            exists = category && category->dimension == names_.dimension;
        }
        if (!exists) return fail(Error::NameNotFound, names_.location, 0, name);
        return id;
    }

    CubeConnection& cube_;
    const Names names_;
    // Only a view, so the caller's text must outlive the Compiler.
    std::string_view rest_;
    Calculation calculation_;
    int depth_ = 0;
};

}  // namespace

Result<Calculation> compileMeasure(CubeConnection& cube, std::uint32_t measure, std::string_view text) {
    const Names names{cube.main.measureDimension, Opcode::PushMeasureId, Location::Measure};
    return Compiler(cube, names, text).compileRollup(measure);
}

// Goes straight to compile(), so AVG_ROLLUP is a SyntaxError in a category's text and rollup stays
// None.
Result<Calculation> compileCategory(CubeConnection& cube, const CategoryRecord& category, std::string_view text) {
    const Names names{category.dimension, Opcode::PushCategoryId, Location::Category};
    return Compiler(cube, names, text).compile();
}

}  // namespace local
