/*
 * Builds, at compile time, a table with one entry per token code, joining a word's message ids,
 * its role and the forms that compute it. The forms are made by templates that read argument and
 * result types off the C++ functions, so the table never states those types a second time. The
 * texts of the words are known only at run time: the first call that needs them loads them once
 * into arrays by code and a map from lower-case text to code. Reading the table through `word`
 * loads no texts, while `textOf` and `ExprTokenLookup` do.
 */
#include "builder/engine/expr/calc/functions.h"

#include <string>
#include <unordered_map>

#include "builder/engine/expr/calc/operators.h"
#include "builder/language/outcome.h"
#include "platform/text/text.h"

namespace calc {
namespace {

using namespace detail;

// ---- Forms: how a word is computed, with the types that follow from the C++ function

template <auto Compute, class Signature = decltype(Compute)>
struct FormOf;
// Matches a plain function pointer and takes the types apart: `remainder(double, double)` gives
// two number arguments, a count of 2 and a number as result.
template <auto Compute, class Result, class... Arguments>
struct FormOf<Compute, Result (*)(Arguments...)> {
    // `Form` has room for three argument types, so a function with more does not compile. `Plain`
    // comes before `typeOf` for the result because meanings return bare values as well as an
    // `Answer`.
    static constexpr Form form{&ForEachRow<Compute, false, Result, Arguments...>::run,
                               {typeOf<Arguments>...},
                               sizeof...(Arguments),
                               typeOf<typename Plain<Result>::Type>};
};
// More specialized than the form above, so it wins for functions whose first parameter is
// `Surroundings&`. That parameter is not an argument of the expression: `lower` counts 1 and
// `today` counts 0.
template <auto Compute, class Result, class... Arguments>
struct FormOf<Compute, Result (*)(Surroundings&, Arguments...)> {
    // The `true` is what tells `ForEachRow` that this function wants the surroundings passed in
    // front of its arguments.
    static constexpr Form form{&ForEachRow<Compute, true, Result, Arguments...>::run,
                               {typeOf<Arguments>...},
                               sizeof...(Arguments),
                               typeOf<typename Plain<Result>::Type>};
};
// Needs a function with a single signature, as the type is deduced from its address; an overloaded
// name would be ambiguous here.
template <auto Compute>
constexpr Form Function = FormOf<Compute>::form;

constexpr ValueType Number = ValueType::Number, Truth = ValueType::Truth;

template <class Compute>
constexpr Form Arithmetic{arithmetic<Compute>, {Number, Number}, 2, Number};
// `Decides` is the operand value that settles the result alone: false for And, true for Or.
template <bool Decides>
constexpr Form Junction{junction<Decides>, {Truth, Truth}, 2, Truth};
// `Join` combines the values and `Finish` makes the result from that. Average joins with plus and
// finishes with divides: 2, 4 and 9 join to 15, and 15 / 3 gives 5.
template <class Join, class Finish = Total>
constexpr Form List{summary<Join, Finish>, {Number}, Form::List, Number};
template <class T>
constexpr Form IsNull{isMissing, {typeOf<T>}, 1, Truth};
// The arguments stand in the order condition, value if true, value if false; both values must have
// the type of the result.
template <class T>
constexpr Form Choice{choose<T>, {Truth, typeOf<T>, typeOf<T>}, 3, typeOf<T>};
template <class Compare, class T>
constexpr Form Comparison{comparison<Compare, T>, {typeOf<T>, typeOf<T>}, 2, Truth};

// A named function, because `Function` takes an address and the built-in `!` has none.
bool negation(bool value) {
    return !value;
}

// ---- The table, in the order of the codes

constexpr bool Cubes = true, Here = false;  // where a word can be computed: in cubes too, or in sources only

// The name is pasted into three message ids, so a new word needs its Saved, Word and Tip messages
// as well as its token code. The forms come last as variable arguments: commas inside template
// brackets, as in `List<std::plus<>, std::divides<>>`, split them for the preprocessor, and
// `__VA_ARGS__` puts them together again. Without forms, each `run` stays null.
#define WORD(name, role, cubes, ...)                                                                               \
    {                                                                                                              \
        TokenCode::name, MessageId::Saved##name, MessageId::Word##name, MessageId::Tip##name, Role::role, cubes, { \
            __VA_ARGS__                                                                                            \
        }                                                                                                          \
    }
// What stands for itself.
#define UNTOLD(name, role)                                                                                     \
    {                                                                                                          \
        TokenCode::name, MessageId::Saved##name, MessageId::Word##name, MessageId::None, Role::role, Cubes, {} \
    }
// Number, text, date: the forms must keep this order, since a form is found by the type of the
// first operand.
#define COMPARISON(name, Compare)                                                                     \
    WORD(name, Comparison, Cubes, Comparison<Compare, double>, Comparison<Compare, std::string_view>, \
         Comparison<Compare, Date>)

// The position of an entry is its token code, so a new word goes in at the place its code has in
// the enumeration. The empty first entry is None, which also answers for codes out of range. Plus
// has forms for numbers and texts only; its third stays empty. NotEqual and Unequal are two codes
// with the same computation.
constexpr std::array<Word, TokenCodes> Words{{
    {},
    UNTOLD(End, Structure),
    WORD(Absolute, Function, Cubes, Function<meaning::absolute>),
    WORD(Accumulate, Unknown, Here),
    WORD(AccumulatePercentOfBase, Unknown, Here),
    WORD(AddDays, Function, Here, Function<meaning::addDays>),
    WORD(AddMonths, Function, Here, Function<meaning::addMonths>),
    WORD(AddYears, Function, Here, Function<meaning::addYears>),
    WORD(Age, Function, Here, Function<meaning::age>),
    WORD(And, Operator, Cubes, Junction<false>),
    WORD(Average, Summary, Cubes, List<std::plus<>, std::divides<>>),
    WORD(Catset, Structure, Here),
    WORD(Ceiling, Function, Here, Function<meaning::ceiling>),
    WORD(CharLength, Function, Here, Function<meaning::charLength>),
    WORD(Comma, Structure, Cubes),
    UNTOLD(Constant, Operand),
    WORD(DateToDaysFrom1900, Function, Here, Function<meaning::dayNumber>),
    WORD(Day, Function, Here, Function<meaning::day>),
    WORD(DaysFrom1900ToDatetime, Function, Here, Function<meaning::dateOfDay>),
    WORD(DaysToEndOfMonth, Function, Here, Function<meaning::daysToEndOfMonth>),
    WORD(Divide, Operator, Cubes, Arithmetic<std::divides<>>),
    WORD(Else, Structure, Cubes),
    COMPARISON(Equal, std::equal_to<>),
    WORD(FirstOfMonth, Function, Here, Function<meaning::firstOfMonth>),
    WORD(FirstWord, Function, Here, Function<meaning::firstWord>),
    WORD(Floor, Function, Here, Function<meaning::floor>),
    COMPARISON(Greater, std::greater<>),
    COMPARISON(GreaterEqual, std::greater_equal<>),
    WORD(PercentGrowth, Summary, Cubes),
    WORD(If, Structure, Cubes, Choice<double>, Choice<std::string_view>, Choice<Date>),
    WORD(IntegerDivide, Function, Here, Function<meaning::integerDivide>),
    WORD(Isnull, Comparison, Cubes, IsNull<double>, IsNull<std::string_view>, IsNull<Date>),
    UNTOLD(Item, Operand),
    WORD(LastOfMonth, Function, Here, Function<meaning::lastOfMonth>),
    WORD(Left, Function, Here, Function<meaning::left>),
    COMPARISON(Less, std::less<>),
    COMPARISON(LessEqual, std::less_equal<>),
    WORD(Level, Structure, Here),
    WORD(Lower, Function, Here, Function<meaning::lower>),
    WORD(Open, Structure, Cubes),
    WORD(Max, Summary, Cubes, List<Larger>),
    WORD(Min, Summary, Cubes, List<Smaller>),
    WORD(Minus, Operator, Cubes, Arithmetic<std::minus<>>),
    WORD(Mod, Function, Here, Function<meaning::remainder>),
    WORD(Month, Function, Here, Function<meaning::month>),
    WORD(MonthOfYmdInterval, Function, Here, Function<meaning::monthOfInterval>),
    WORD(MonthsBetween, Function, Here, Function<meaning::monthsBetween>),
    WORD(Times, Operator, Cubes, Arithmetic<std::multiplies<>>),
    WORD(Not, Operator, Here, Function<negation>),
    COMPARISON(NotEqual, std::not_equal_to<>),
    WORD(Null, Operand, Cubes),
    WORD(NumberToString, Function, Here, Function<meaning::numberToString>),
    WORD(Or, Operator, Cubes, Junction<true>),
    WORD(Pack, Function, Here, Function<meaning::pack>),
    WORD(Percent, Function, Cubes, Function<meaning::percent>),
    WORD(SrdateToDate, Function, Here, Function<meaning::dateOfNumber>),
    WORD(Plus, Operator, Cubes, Arithmetic<std::plus<>>, Function<meaning::join>),
    WORD(Position, Function, Here, Function<meaning::position>),
    WORD(Power, Operator, Cubes, Function<meaning::power>),
    WORD(Reverse, Function, Here, Function<meaning::reverse>),
    WORD(Right, Function, Here, Function<meaning::right>),
    WORD(RoundDown, Function, Here, Function<meaning::roundDown>),
    WORD(RoundNear, Function, Here, Function<meaning::roundNear>),
    WORD(RoundUp, Function, Here, Function<meaning::roundUp>),
    WORD(RoundZero, Function, Here, Function<meaning::roundZero>),
    WORD(Close, Structure, Cubes),
    WORD(Share, Summary, Cubes),
    WORD(Spread, Function, Here, Function<meaning::spread>),
    WORD(Sqrt, Function, Here, Function<meaning::squareRoot>),
    WORD(StringToNumber, Function, Here, Function<meaning::stringToNumber>),
    WORD(Substitute, Function, Here, Function<meaning::substitute>),
    WORD(Substring, Function, Here, Function<meaning::substring>),
    WORD(Then, Structure, Cubes),
    WORD(TimeToZero, Unknown, Here),
    WORD(Today, Function, Here, Function<meaning::today>),
    WORD(TrimLeading, Function, Here, Function<meaning::trimLeading>),
    WORD(TrimTrailing, Function, Here, Function<meaning::trimTrailing>),
    {TokenCode::Enter},
    WORD(Upper, Function, Here, Function<meaning::upper>),
    WORD(Change, Summary, Cubes),
    WORD(Year, Function, Here, Function<meaning::year>),
    WORD(YearOfYmdInterval, Function, Here, Function<meaning::yearOfInterval>),
    WORD(YearsBetween, Function, Here, Function<meaning::yearsBetween>),
    COMPARISON(Unequal, std::not_equal_to<>),
}};
#undef WORD
#undef UNTOLD
#undef COMPARISON

// Stops the build when an entry is out of place. Swapping Max and Min would fail here, and so
// would a forgotten last entry, because the array fills up with words whose code is None.
static_assert([] {
    for (std::size_t code = 0; code < Words.size(); ++code)
        if (Words[code].code != TokenCode(code)) return false;
    return true;
}());

struct Alias {
    std::string_view text;
    TokenCode code;
};
// Further spellings for look-up only; printing uses the texts of the table. They must be in lower
// case, as `ExprTokenLookup` lowers its text before it searches.
constexpr Alias Aliases[]{{"davg", TokenCode::Average},
                          {"dmax", TokenCode::Max},
                          {"dmin", TokenCode::Min},
                          {"dpercent", TokenCode::Percent},
                          {"growth", TokenCode::PercentGrowth}};

// `saved` and `display` are indexed by token code, and `codes` leads back from either text to the
// code.
struct Texts {
    std::array<std::string, TokenCodes> saved, display;
    std::unordered_map<std::string, TokenCode> codes;

    Texts() {
        for (const Word& word : Words) {
            const auto index = static_cast<std::size_t>(word.code);
            // None and Enter have no messages; their texts stay empty and they get no key.
            if (word.saved == MessageId::None) continue;
            saved[index] = language::LoadStringT(word.saved);
            display[index] = language::LoadStringT(word.display);
            // Both spellings become keys, so an expression can be read in the form of model files
            // or in the user's language. Where two words share a text, `emplace` keeps the one
            // with the lower code.
            for (const std::string& text : {saved[index], display[index]}) {
                // Only the key is trimmed; the stored texts keep any blanks around them for
                // printing.
                const std::string key = platform::toLower(platform::trim(text));
                // Signs and digits at the start keep a text out of the map, so operators written
                // as signs are not found by look-up. The test for empty must come first, as
                // `front` needs a character.
                if (!key.empty() && key.front() >= 'a' && key.front() <= 'z') codes.emplace(key, word.code);
            }
        }
        // Added last, so an alias never displaces a text of the table.
        for (const Alias& alias : Aliases) codes.emplace(alias.text, alias.code);
    }
};
// Built on the first call, which C++ makes safe even when threads meet here, and not changed
// afterwards. The display texts stay as they were loaded then.
const Texts& texts() {
    static const Texts texts;
    return texts;
}

}  // namespace

// The reference is to the constant table and stays valid for the whole run. A code beyond the
// table gives the empty word, with role Unknown and no forms.
const Word& word(TokenCode code) {
    const auto index = static_cast<std::size_t>(code);
    return Words[index < Words.size() ? index : 0];
}

// Going through `word` turns a code out of range into None, whose text is empty. The view points
// into the texts kept for the whole run, so callers need not copy it.
std::string_view textOf(TokenCode code, bool display) {
    const auto index = static_cast<std::size_t>(word(code).code);
    return display ? texts().display[index] : texts().saved[index];
}

// The text must come without blanks around it, as only case is evened out here: "DMAX" becomes
// "dmax" and gives Max, but " dmax" gives None. Words with the role Unknown are found too, so a
// caller has to look at the role.
TokenCode ExprTokenLookup(std::string_view text) {
    const auto found = texts().codes.find(platform::toLower(text));
    return found == texts().codes.end() ? TokenCode::None : found->second;
}

}  // namespace calc
