#include <algorithm>
#include <cmath>
#include <deque>

#include "dataserver/util/arithmetic.h"
#include "dataserver/util/program.h"
#include "dataserver/util/programcode.h"

namespace qmds {
namespace {

constexpr int MostJumpsBack = 100000;
constexpr std::size_t MostValues = 65520;

// What a missing operand does.
enum class Nulls : std::uint8_t {
    Default,  // makes the result missing; lists pass over it
    Ignored,
    Zero,
    Prevail,
};

bool isTrue(const Number& a) {
    return a.present() && a.kind != Number::Kind::Text && !isZero(a);
}
Number truth(bool value) {
    return Number::ofInteger(value ? 1 : 0);
}
bool isText(const Number& a) {
    return a.kind == Number::Kind::Text;
}

Number power(const Number& a, const Number& b) {
    return realResult(std::pow(a.toDouble(), b.toDouble()));
}

Number percentGrowth(const Number& from, const Number& to) {
    const Number size = isNegative(from) ? negate(from) : from;
    const Number change = subtract(to, from);
    return change.present() ? divide(change, size) : change;
}

// Both operands are present.
Number combine(Opcode opcode, const Number& a, const Number& b) {
    if (isText(a) || isText(b)) {
        if (opcode < Opcode::Less || opcode > Opcode::Greater || a.kind != b.kind) return Number::absent(State::Error);
    }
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
            return power(a, b);
        case Opcode::Modulus:
            return modulus(a, b);
        case Opcode::Min:
            return compare(b, a) < 0 ? b : a;
        case Opcode::Max:
            return compare(b, a) > 0 ? b : a;
        case Opcode::Less:
            return truth(compare(a, b) < 0);
        case Opcode::LessOrEqual:
            return truth(compare(a, b) <= 0);
        case Opcode::Equal:
            return truth(compare(a, b) == 0);
        case Opcode::NotEqual:
            return truth(compare(a, b) != 0);
        case Opcode::GreaterOrEqual:
            return truth(compare(a, b) >= 0);
        case Opcode::Greater:
            return truth(compare(a, b) > 0);
        case Opcode::Change:
            return subtract(b, a);
        case Opcode::PercentGrowth:
            return percentGrowth(a, b);
        default:
            return Number::absent(State::Error);
    }
}

// At least one operand is missing and left out. Sums, products and extremes do without it; a ratio, a power or a
// comparison needs both.
Number leaveOut(Opcode opcode, const Number& a, const Number& b) {
    const bool leftStands = a.present();
    const Number& standing = leftStands ? a : b;
    if (standing.present() && !isText(standing)) {
        switch (opcode) {
            case Opcode::Add:
            case Opcode::Multiply:
            case Opcode::Min:
            case Opcode::Max:
                return standing;
            case Opcode::Subtract:
                return leftStands ? a : negate(b);
            case Opcode::Change:
                return leftStands ? negate(a) : b;
            default:
                break;
        }
    }
    return Number::absent(std::max(a.state, b.state));
}

}  // namespace

struct Evaluator::Machine {
    std::vector<Number> stack;
    std::vector<std::uint32_t> counters;  // places of the counters opened, some of them gone
    std::vector<std::uint32_t> lists;     // where the lists begin that are open
    std::vector<double> sorted;           // for medians
    std::deque<std::string> texts;        // copies of texts whose register may change
    Registers ownRegisters;

    // Of the run.
    const Inputs* inputs = nullptr;
    Registers* registers = nullptr;
    std::uint32_t conditions = 0;
    Nulls nulls = Nulls::Default;
    bool zeroDivisionIsMissing = false;

    Number withAbsent(Opcode opcode, Number a, Number b);
    Number logic(Opcode opcode, const Number& a, const Number& b) const;
    Number list(Opcode opcode, std::span<const Number> values);
    Number median(std::span<const Number> values);
    Number input(const QmdsValue& value) const;
    Number fromRegister(std::uint8_t number);
    void toRegister(std::uint8_t number, const Number& value);
    Number* openCounter(std::size_t depth);
    Error match(const Program::Code& code, const Step& step, const Number& text, const Number& pattern,
                Number& result) const;
    Error run(const Program::Code& code, Number& result);
};

// One operand is no number: the higher state wins, unless missing ones are to be replaced or left out.
Number Evaluator::Machine::withAbsent(Opcode opcode, Number a, Number b) {
    if (nulls == Nulls::Zero) {
        if (isMissing(a.state)) a = Number();
        if (isMissing(b.state)) b = Number();
        if (a.present() && b.present()) return combine(opcode, a, b);
    }
    const bool onlyMissing = (a.present() || isMissing(a.state)) && (b.present() || isMissing(b.state));
    if (nulls == Nulls::Ignored && onlyMissing) return leaveOut(opcode, a, b);
    return Number::absent(std::max(a.state, b.state));
}

// Missing, unless the other operand decides.
Number Evaluator::Machine::logic(Opcode opcode, const Number& a, const Number& b) const {
    const bool deciding = opcode == Opcode::Or;
    const auto decides = [deciding](const Number& value) {
        return value.present() && !isText(value) && isTrue(value) == deciding;
    };
    if (decides(a) || decides(b)) return truth(deciding);
    const auto stateOf = [this](const Number& value) {
        if (value.present() && isText(value)) return State::Error;
        return nulls == Nulls::Zero && isMissing(value.state) ? State::Number : value.state;
    };
    const State state = std::max(stateOf(a), stateOf(b));
    if (state != State::Number) return Number::absent(state);
    // Whoever is still missing counts as 0, which is false.
    return truth(isTrue(a) && isTrue(b));
}

Number Evaluator::Machine::median(std::span<const Number> values) {
    sorted.clear();
    for (const Number& value : values) sorted.push_back(value.toDouble());
    const auto middle = sorted.begin() + static_cast<std::ptrdiff_t>(sorted.size() / 2);
    std::nth_element(sorted.begin(), middle, sorted.end());
    if (sorted.size() % 2 != 0) return Number::ofReal(*middle);
    return realResult((*std::max_element(sorted.begin(), middle) + *middle) / 2);
}

Number Evaluator::Machine::list(Opcode opcode, std::span<const Number> values) {
    // The present ones move to the front of the stack's end, which the list gives up anyway.
    Number* const begin = stack.data() + (values.data() - stack.data());
    Number* end = begin;
    State absent = State::Number;
    for (const Number& value : values) {
        const bool counts = value.present() && !isText(value);
        if (counts || (nulls == Nulls::Zero && isMissing(value.state)))
            *end++ = counts ? value : Number();
        else if (value.present())
            absent = std::max(absent, State::Error);
        else if (!isMissing(value.state) || nulls == Nulls::Prevail)
            absent = std::max(absent, value.state);
    }
    if (absent != State::Number) return Number::absent(absent);
    const std::span<const Number> present(begin, end);
    if (present.empty()) return Number::absent(State::Missing);
    const auto smaller = [](const Number& a, const Number& b) { return compare(a, b) < 0; };
    switch (opcode) {
        case Opcode::ListMin:
            return *std::min_element(present.begin(), present.end(), smaller);
        case Opcode::ListMax:
            return *std::max_element(present.begin(), present.end(), smaller);
        case Opcode::ListMedian:
            return median(present);
        default:
            break;
    }
    Number sum;
    for (const Number& value : present) {
        sum = add(sum, value);
        if (!sum.present()) return sum;
    }
    return divide(sum, Number::ofInteger(static_cast<std::int64_t>(present.size())));
}

// A value from outside; a text becomes a pointer into the buffer that came with it.
Number Evaluator::Machine::input(const QmdsValue& value) const {
    if (value.type != ValueType::Text || value.state != State::Number) return unpack(value);
    const std::string_view texts = inputs->texts;
    if (value.bits >= texts.size() || texts.back() != 0) return Number::absent(State::Error);
    Number number;
    number.kind = Number::Kind::Text;
    number.text = texts.data() + value.bits;
    return number;
}

Number Evaluator::Machine::fromRegister(std::uint8_t number) {
    const QmdsValue value = registers->value(number);
    if (value.type != ValueType::Text || value.state != State::Number) return unpack(value);
    Number result;
    result.kind = Number::Kind::Text;
    result.text = texts.emplace_back(registers->text(number)).c_str();
    return result;
}

void Evaluator::Machine::toRegister(std::uint8_t number, const Number& value) {
    registers->store(number, pack(value), isText(value) ? std::string_view(value.text) : std::string_view());
}

// The innermost counter that is still open; null when there is none.
Number* Evaluator::Machine::openCounter(std::size_t depth) {
    while (!counters.empty() && (counters.back() >= depth || !stack[counters.back()].openCounter)) counters.pop_back();
    return counters.empty() ? nullptr : &stack[counters.back()];
}

Error Evaluator::Machine::match(const Program::Code& code, const Step& step, const Number& text, const Number& pattern,
                                Number& result) const {
    if (!text.present() || !pattern.present()) {
        result = Number::absent(std::max(text.state, pattern.state));
        return Error::None;
    }
    if (!isText(text) || !isText(pattern)) {
        result = Number::absent(State::Error);
        return Error::None;
    }
    const bool wanted = step.opcode == Opcode::Match;
    if (step.index != Program::Code::NoPattern) {
        const auto& compiled = code.patterns[step.index];
        if (code.texts[compiled.text].c_str() == pattern.text) {
            result = truth(compiled.pattern.matches(text.text) == wanted);
            return Error::None;
        }
    }
    const auto compiled = platform::Pattern::compile(pattern.text, step.options);
    if (!compiled) return patternError(compiled.error());
    result = truth(compiled->matches(text.text) == wanted);
    return Error::None;
}

Error Evaluator::Machine::run(const Program::Code& code, Number& result) {
    // Each step pushes one value at most, so room is only looked after here and where the program goes back.
    const std::size_t room = code.steps.size() + 1;
    if (stack.size() < room) stack.resize(room);
    Number* base = stack.data();
    Number* top = base;  // behind the last value
    int jumpsBack = 0;
    const auto depth = [&] { return static_cast<std::size_t>(top - base); };

    for (const Step* step = code.steps.data();; ++step) {
        const Opcode opcode = step->opcode;
        switch (opcode) {
            case Opcode::End:
                result = top == base ? Number::absent(State::Skipped) : top[-1];
                return Error::None;
            case Opcode::Add:
            case Opcode::Subtract:
            case Opcode::Multiply:
            case Opcode::Divide:
            case Opcode::Power:
            case Opcode::Modulus:
            case Opcode::Min:
            case Opcode::Max:
            case Opcode::Less:
            case Opcode::LessOrEqual:
            case Opcode::Equal:
            case Opcode::NotEqual:
            case Opcode::GreaterOrEqual:
            case Opcode::Greater:
            case Opcode::Share:
            case Opcode::Change:
            case Opcode::PercentGrowth: {
                if (depth() < 2) return Error::TooFewOperands;
                --top;
                Number& a = top[-1];
                a = a.present() && top->present() ? combine(opcode, a, *top) : withAbsent(opcode, a, *top);
                if (a.state == State::DivisionByZero && zeroDivisionIsMissing) a.state = State::Missing;
                break;
            }
            case Opcode::And:
            case Opcode::Or:
                if (depth() < 2) return Error::TooFewOperands;
                --top;
                top[-1] = logic(opcode, top[-1], *top);
                break;
            case Opcode::WholePart:
            case Opcode::Negate:
            case Opcode::Magnitude:
            case Opcode::Not: {
                if (depth() < 1) return Error::TooFewOperands;
                Number& a = top[-1];
                if (nulls == Nulls::Zero && isMissing(a.state)) a = Number();
                if (!a.present())
                    a = Number::absent(a.state);
                else if (isText(a))
                    a = Number::absent(State::Error);
                else if (opcode == Opcode::WholePart)
                    a = wholePart(a);
                else if (opcode == Opcode::Not)
                    a = truth(isZero(a));
                else if (opcode == Opcode::Negate || isNegative(a))
                    a = negate(a);
                break;
            }
            case Opcode::PushMeasure:
                if (step->index >= inputs->measures.size()) return Error::NoQueryContext;
                *top++ = input(inputs->measures[step->index]);
                break;
            case Opcode::PushNumber:
                *top++ = code.constants[step->index];
                break;
            case Opcode::PushMissing:
                *top++ = Number::absent(State::Missing);
                break;
            case Opcode::PushText:
                top->text = code.texts[step->index].c_str();
                top->state = State::Number;
                top->kind = Number::Kind::Text;
                top->flags = 0;
                top->openCounter = false;
                ++top;
                break;
            case Opcode::PushState:
                if (depth() < 1) return Error::TooFewOperands;
                *top = Number::ofInteger(static_cast<std::int64_t>(top[-1].state));
                ++top;
                break;
            case Opcode::Query:
            case Opcode::PushMeasureId:
            case Opcode::PushCategoryId:
            case Opcode::PushCategoryText:
                if (step->index >= inputs->operands.size()) return Error::NoQueryContext;
                *top++ = input(inputs->operands[step->index]);
                break;
            case Opcode::JumpUnless:
                if (depth() < 1) return Error::TooFewOperands;
                if (isTrue(*--top)) break;
                [[fallthrough]];
            case Opcode::Jump: {
                const Step* target = code.steps.data() + step->index;
                if (target <= step) {
                    if (++jumpsBack > MostJumpsBack) return Error::InvalidInstruction;
                    if (depth() > MostValues) return Error::OutOfMemory;
                    const std::size_t values = depth();
                    if (stack.size() < values + room) {
                        stack.resize(values + room);
                        base = stack.data();
                        top = base + values;
                    }
                }
                step = target - 1;
                break;
            }
            case Opcode::OpenCounter:
                openCounter(depth());
                counters.push_back(static_cast<std::uint32_t>(depth()));
                *top = Number();
                top->openCounter = true;
                ++top;
                break;
            case Opcode::LoadCounter:
            case Opcode::IncrementCounter:
            case Opcode::DecrementCounter:
            case Opcode::ZeroCounter: {
                Number* const counter = openCounter(depth());
                if (counter == nullptr) return Error::TooFewOperands;
                if (opcode == Opcode::LoadCounter)
                    *top++ = Number::ofInteger(counter->integer);
                else if (opcode == Opcode::ZeroCounter)
                    counter->integer = 0;
                else
                    counter->integer += opcode == Opcode::IncrementCounter ? 1 : -1;
                break;
            }
            case Opcode::Swap:
                if (depth() < 2) return Error::TooFewOperands;
                std::swap(top[-1], top[-2]);
                top[-1].openCounter = top[-2].openCounter = false;
                break;
            case Opcode::Condition:
                if (depth() < 1) return Error::TooFewOperands;
                if (isTrue(*--top)) conditions |= 1u << step->index;
                break;
            case Opcode::Choose:
                if (depth() < 3) return Error::TooFewOperands;
                top -= 2;
                top[-1] = isTrue(top[-1]) ? top[0] : top[1];
                top[-1].openCounter = false;
                break;
            case Opcode::IsNull:
                if (depth() < 1) return Error::TooFewOperands;
                top[-1] = truth(isMissing(top[-1].state));
                break;
            case Opcode::ArgumentsBegin:
                lists.push_back(static_cast<std::uint32_t>(depth()));
                break;
            case Opcode::ListMin:
            case Opcode::ListMax:
            case Opcode::ListAverage:
            case Opcode::ListMedian: {
                if (lists.empty() || lists.back() > depth()) return Error::TooFewOperands;
                Number* const begin = base + lists.back();
                lists.pop_back();
                const Number value = list(opcode, {begin, top});
                *begin = value;
                begin->openCounter = false;
                top = begin + 1;
                break;
            }
            case Opcode::IgnoreNulls:
                nulls = Nulls::Ignored;
                break;
            case Opcode::NullsAreZero:
                nulls = Nulls::Zero;
                break;
            case Opcode::NullPrevails:
                nulls = Nulls::Prevail;
                break;
            case Opcode::IgnoreDivideByZero:
                zeroDivisionIsMissing = true;
                break;
            case Opcode::Match:
            case Opcode::Mismatch: {
                if (depth() < 2) return Error::TooFewOperands;
                --top;
                Number matched;
                if (const Error error = match(code, *step, top[-1], *top, matched); error != Error::None) return error;
                top[-1] = matched;
                break;
            }
            case Opcode::StoreValue:
                if (depth() < 1) return Error::TooFewOperands;
                toRegister(static_cast<std::uint8_t>(step->index), *--top);
                break;
            case Opcode::MarkCurrentValue:
                if (depth() < 1) return Error::TooFewOperands;
                toRegister(Registers::CurrentValue, top[-1]);
                break;
            case Opcode::LoadValue:
            case Opcode::UseCurrentValue: {
                const auto number =
                    opcode == Opcode::LoadValue ? static_cast<std::uint8_t>(step->index) : Registers::CurrentValue;
                if (!registers->written(number)) return Error::ValueNotStored;
                *top++ = fromRegister(number);
                break;
            }
            default:
                return Error::InvalidInstruction;
        }
    }
}

Evaluator::Evaluator() : machine_(std::make_unique<Machine>()) {}
Evaluator::~Evaluator() = default;
Evaluator::Evaluator(Evaluator&&) noexcept = default;
Evaluator& Evaluator::operator=(Evaluator&&) noexcept = default;

Outcome Evaluator::run(const Program& program, const Inputs& inputs) {
    Machine& machine = *machine_;
    machine.inputs = &inputs;
    machine.registers = inputs.registers;
    if (inputs.registers == nullptr) {
        machine.ownRegisters.clear();
        machine.registers = &machine.ownRegisters;
    }
    machine.counters.clear();
    machine.lists.clear();
    machine.texts.clear();
    machine.conditions = 0;
    machine.nulls = Nulls::Default;
    machine.zeroDivisionIsMissing = false;

    Number result;
    Outcome outcome;
    outcome.status = machine.run(*program.code_, result);
    outcome.conditions = machine.conditions;
    if (outcome.status != Error::None) {
        outcome.value = QmdsValue::absent(State::Error);
        return outcome;
    }
    outcome.value = pack(result);
    if (result.present() && isText(result)) outcome.text = result.text;
    if (result.state > State::Missing) outcome.status = Error::ResultStands;
    return outcome;
}

}  // namespace qmds
