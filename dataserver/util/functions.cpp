/*
 * Computes what byte code operators give for numbers, texts and absent values. twoOperands and
 * oneOperand first settle absent operands according to the modes and then calculate with present
 * ones, while listOfOperands first gathers the values that count and then reduces them. Failures
 * travel as absent Numbers whose State tells the reason, and where several absent operands meet,
 * std::max picks the state. The order of the State enumerators, and of some opcodes, is thus part
 * of the logic. Nothing is kept between calls, but lists are reordered in place.
 */
#include "dataserver/util/functions.h"

#include <algorithm>
#include <cmath>

#include "dataserver/util/arithmetic.h"

namespace qmds {
namespace {

Number truth(bool value) {
    return Number::ofInteger(value ? 1 : 0);
}

Number percentGrowth(const Number& from, const Number& to) {
    const Number change = subtract(to, from);
    // Dividing by the size of the starting value lets the sign show the direction: from -50 to -25
    // the change is 25, and 25 / 50 gives 0.5. The result is a fraction, not multiplied by 100. A
    // change that could not be computed is passed on with its state.
    return change.present() ? divide(change, isNegative(from) ? negate(from) : from) : change;
}

// Both operands are numbers, or both are texts.
Number comparison(Opcode opcode, const Number& a, const Number& b) {
    const int order = compare(a, b);
    switch (opcode) {
        case Opcode::Less:
            return truth(order < 0);
        case Opcode::LessOrEqual:
            return truth(order <= 0);
        case Opcode::Equal:
            return truth(order == 0);
        case Opcode::NotEqual:
            return truth(order != 0);
        case Opcode::GreaterOrEqual:
            return truth(order >= 0);
        default:
            return truth(order > 0);
    }
}

bool isLogic(Opcode opcode) {
    return opcode == Opcode::And || opcode == Opcode::Or;
}
bool isComparison(Opcode opcode) {
    // Less to Greater must stay adjacent among the opcodes, with no other operation between them.
    return opcode >= Opcode::Less && opcode <= Opcode::Greater;
}

// An absent operand makes the result absent, unless the other one decides.
Number logic(Opcode opcode, const Number& a, const Number& b) {
    // A true operand decides Or and a false one decides And. So 0 And missing is 0 and 5 Or
    // missing is 1, but 1 And missing stays missing.
    const bool deciding = opcode == Opcode::Or;
    const auto decides = [deciding](const Number& value) {
        // A text decides nothing: with 1 And "abc" the result is an error, whereas 0 And "abc" is
        // already 0.
        return value.present() && !isText(value) && isTrue(value) == deciding;
    };
    if (decides(a) || decides(b)) return truth(deciding);
    if (!a.present() || !b.present()) return Number::absent(std::max(a.state, b.state));
    return isText(a) || isText(b) ? Number::absent(State::Error) : truth(!deciding);
}

// Both operands are present.
Number ofPresent(Opcode opcode, const Number& a, const Number& b) {
    if (isLogic(opcode)) return logic(opcode, a, b);
    // Two texts may be compared with each other. A number against a text falls through to the next
    // line and is an error.
    if (isComparison(opcode) && isText(a) == isText(b)) return comparison(opcode, a, b);
    if (isText(a) || isText(b)) return Number::absent(State::Error);
    switch (opcode) {
        case Opcode::Add:
            return add(a, b);
        case Opcode::Subtract:
            return subtract(a, b);
        case Opcode::Multiply:
            return multiply(a, b);
        case Opcode::Divide:
        case Opcode::Share:
            return divide(a, b);
        case Opcode::Power:
            return realResult(std::pow(a.toDouble(), b.toDouble()));
        case Opcode::Modulus:
            return modulus(a, b);
        case Opcode::Min:
            // On a tie the first operand is returned, here and for Max.
            return compare(b, a) < 0 ? b : a;
        case Opcode::Max:
            return compare(b, a) > 0 ? b : a;
        case Opcode::Change:
            // Change runs from the first operand to the second, the reverse of Subtract: 3 and 10
            // give 7.
            return subtract(b, a);
        case Opcode::PercentGrowth:
            return percentGrowth(a, b);
        default:
            return Number::absent(State::Error);
    }
}

// One operand is missing and left out. Sums, products and extremes do without it; a ratio, a power or a comparison
// needs both.
Number withoutMissing(Opcode opcode, const Number& a, const Number& b) {
    const bool isLeft = a.present();
    // If both are missing, standing is b, which is not present either, and the last line returns
    // the higher state.
    const Number& standing = isLeft ? a : b;
    if (standing.present() && !isText(standing)) {
        switch (opcode) {
            case Opcode::Add:
            case Opcode::Multiply:
            case Opcode::Min:
            case Opcode::Max:
                return standing;
            case Opcode::Subtract:
                // The missing side acts as 0, so missing minus 7 is -7; for Change, 7 followed by
                // missing is -7 too.
                return isLeft ? a : negate(b);
            case Opcode::Change:
                return isLeft ? negate(a) : b;
            default:
                break;
        }
    }
    return Number::absent(std::max(a.state, b.state));
}

// Needs at least one value, which listOfOperands ensures, and reorders the span. Only the middle
// is put in place, without a full sort.
Number median(std::span<Number> values) {
    const auto smaller = [](const Number& a, const Number& b) { return compare(a, b) < 0; };
    const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end(), smaller);
    if (values.size() % 2 != 0) return *middle;
    // With an even count the lower middle value is the largest one before the middle. For 9, 1, 7,
    // 3 the middle is 7 and the largest before it is 3, so the median is 10 / 2 = 5.
    const Number sum = add(*std::max_element(values.begin(), middle, smaller), *middle);
    return sum.present() ? divide(sum, Number::ofInteger(2)) : sum;
}

Number average(std::span<const Number> values) {
    Number sum;
    for (const Number& value : values) {
        sum = add(sum, value);
        // A sum that failed keeps its state as the result instead of being divided.
        if (!sum.present()) return sum;
    }
    return divide(sum, Number::ofInteger(static_cast<std::int64_t>(values.size())));
}

}  // namespace

bool isTrue(const Number& value) {
    return value.present() && !isText(value) && !isZero(value);
}

Number twoOperands(Opcode opcode, const Number& a, const Number& b, const Modes& modes) {
    if (a.present() && b.present()) {
        const Number result = ofPresent(opcode, a, b);
        // Only a division by zero that arises from two present operands is turned into missing
        // here.
        const bool counts = result.state != State::DivisionByZero || !modes.zeroDivisionIsMissing;
        return counts ? result : Number::absent(State::Missing);
    }
    const auto onlyMissing = [](const Number& value) { return value.present() || isMissing(value.state); };
    // Both operands are present in the inner call, so it goes no deeper. An operand with an error
    // is not replaced by 0 and keeps its state.
    if (modes.nulls == Nulls::Zero && onlyMissing(a) && onlyMissing(b))
        return twoOperands(opcode, a.present() ? a : Number(), b.present() ? b : Number(), modes);
    // Must come before the Ignored case, because withoutMissing knows no logic and would make 0
    // And missing a missing value.
    if (isLogic(opcode)) return logic(opcode, a, b);
    if (modes.nulls == Nulls::Ignored && onlyMissing(a) && onlyMissing(b)) return withoutMissing(opcode, a, b);
    return Number::absent(std::max(a.state, b.state));
}

Number oneOperand(Opcode opcode, const Number& a, const Modes& modes) {
    // Asked before the Zero mode applies, since that would turn the missing value into a number
    // and hide it.
    if (opcode == Opcode::IsNull) return truth(isMissing(a.state));
    if (modes.nulls == Nulls::Zero && isMissing(a.state)) return oneOperand(opcode, Number(), {});
    if (!a.present()) return Number::absent(a.state);
    if (isText(a)) return Number::absent(State::Error);
    switch (opcode) {
        case Opcode::WholePart:
            return wholePart(a);
        case Opcode::Not:
            return truth(isZero(a));
        case Opcode::Magnitude:
            return isNegative(a) ? negate(a) : a;
        default:
            return negate(a);
    }
}

Number listOfOperands(Opcode opcode, std::span<Number> values, const Modes& modes) {
    std::size_t count = 0;
    State absent = State::Number;
    for (const Number& value : values) {
        const bool missing = isMissing(value.state);
        // Values that count are packed to the front. The count never passes the reading position,
        // so no unread value is overwritten. For 4, missing, 8 the average is 12 / 2 = 6 by
        // default, but 12 / 3 = 4 when missing counts as 0.
        if (value.present() && !isText(value))
            values[count++] = value;
        else if (missing && modes.nulls == Nulls::Zero)
            values[count++] = Number();
        else if (!missing || modes.nulls == Nulls::Prevail)
            absent = std::max(absent, value.present() ? State::Error : value.state);
    }
    if (absent != State::Number) return Number::absent(absent);
    // An empty list, or one whose values were all passed over, is missing. This also keeps an
    // empty span away from the median and the average.
    if (count == 0) return Number::absent(State::Missing);

    const std::span<Number> present = values.first(count);
    const auto smaller = [](const Number& a, const Number& b) { return compare(a, b) < 0; };
    switch (opcode) {
        case Opcode::ListMin:
            return *std::min_element(present.begin(), present.end(), smaller);
        case Opcode::ListMax:
            return *std::max_element(present.begin(), present.end(), smaller);
        case Opcode::ListMedian:
            return median(present);
        default:
            return average(present);
    }
}

}  // namespace qmds
