/*
 * Finds the kind that comes of two operands by looking up their letters in a table for the
 * operator, and settles which kinds can replace each other. Null means a kind that isn't known
 * yet: fitting, combine and unify deal with it before their own rules, so that it doesn't count as
 * a mismatch.
 */
#include "builder/engine/expr/kindrules.h"

#include <string_view>

namespace engine::kinds {
namespace {

// ---- Kinds of arithmetic: left, right and result, by these letters
//
//   n number  c text  y day count  d date  i interval  m date with interval  k category

constexpr std::string_view SumKinds =
    "nnn ccc yyy nyy yny dim idm dnd ndd ini nii dyd ydd iyi yii mym ymm mnm nmm kkk nkk knk";
// The order of operands counts: "dyd" takes a day count from a date, but there is no "yd" pair for
// the reverse.
constexpr std::string_view DifferenceKinds = "nnn yny nyy yyy dnd ini dyd iyi ddy iiy mmy dmy mdy mym mnm kkk nkk knk";
constexpr std::string_view ProductKinds = "nnn nyy yny kkk nkk knk";
constexpr std::string_view QuotientKinds = "nnn yyn yny kkk nkk knk";

// The dash occurs in no table, so truth values, sets and levels never match a rule.
char letterOf(ValueKind kind) {
    switch (kind) {
        case ValueKind::Number:
            return 'n';
        case ValueKind::Char:
            return 'c';
        case ValueKind::Date:
            return 'd';
        case ValueKind::Category:
            return 'k';
        case ValueKind::Interval:
            return 'i';
        case ValueKind::MixedDate:
            return 'm';
        case ValueKind::DayCount:
            return 'y';
        default:
            return '-';
    }
}

}  // namespace

// isNumeric also holds for Null, so an unknown kind has to be told apart before the classes are
// compared. Null with Null wanted gives Number.
ValueKind fitting(ValueKind kind, ValueKind wanted) {
    const auto classOf = [](ValueKind one) { return isNumeric(one) ? 0 : one == ValueKind::Date ? 1 : 2; };
    if (kind != ValueKind::Null) return classOf(kind) == classOf(wanted) ? kind : ValueKind::Null;
    return isNumeric(wanted) ? ValueKind::Number : wanted == ValueKind::Date ? ValueKind::Date : ValueKind::Char;
}

std::uint32_t expectedBehind(ValueKind kind) {
    switch (kind) {
        case ValueKind::Bool:
            return ExpectAnd | ExpectOr | ExpectEnd;
        case ValueKind::Number:
        case ValueKind::Category:
            return ExpectPlus | ExpectMinus | ExpectTimes | ExpectDivide | ExpectPower;
        case ValueKind::Char:
            return ExpectJoin | ExpectEnd;
        case ValueKind::Date:
            return ExpectEnd;
        case ValueKind::DayCount:
            return ExpectPlus | ExpectMinus | ExpectTimes | ExpectEnd;
        default:
            return 0;
    }
}

std::optional<ValueKind> combine(TokenCode code, ValueKind left, ValueKind right) {
    // Only from a date can one be taken away.
    if (left == ValueKind::Null)
        return code == TokenCode::Minus && right == ValueKind::Date ? ValueKind::DayCount : right;
    if (right == ValueKind::Null) return left;
    // Any code but the first three is judged by the rules for quotients.
    const std::string_view rules = code == TokenCode::Plus    ? SumKinds
                                   : code == TokenCode::Minus ? DifferenceKinds
                                   : code == TokenCode::Times ? ProductKinds
                                                              : QuotientKinds;
    const char operands[]{letterOf(left), letterOf(right)};
    // A rule takes three letters and a blank, hence steps of four. Date minus DayCount looks for
    // "dy", finds "dyd" at 24, and the last letter is turned back into Date.
    for (std::size_t at = 0; at < rules.size(); at += 4)
        if (rules.substr(at, 2) == std::string_view(operands, 2))
            for (int kind = 0; kind <= static_cast<int>(ValueKind::DayCount); ++kind)
                if (letterOf(ValueKind(kind)) == rules[at + 2]) return ValueKind(kind);
    return {};
}

// Date with Interval gives MixedDate, Number with DayCount gives DayCount, and Number with Char
// gives none.
std::optional<ValueKind> unify(ValueKind left, ValueKind right) {
    if (left == right || right == ValueKind::Null) return left;
    if (left == ValueKind::Null) return right;
    if ((maskOf(left) & Dates) && (maskOf(right) & Dates)) return ValueKind::MixedDate;
    if ((maskOf(left) & Numbers) && (maskOf(right) & Numbers)) return ValueKind::DayCount;
    return {};
}

}  // namespace engine::kinds
