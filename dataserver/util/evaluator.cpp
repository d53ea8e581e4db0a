/*
 * Runs compiled programs on a stack of numbers. Evaluator::run() checks that enough measures and
 * operands were given, begin() resets the state, and Machine::run() walks the steps: frequent ones
 * in its own loop, the others through perform(), which hands counters, lists, registers and
 * patterns on. They pass each other the place behind the last value; null instead of it ends the
 * run, with the reason in `error`. Stack and containers keep their memory between runs, so an
 * evaluator can do only one run at a time.
 */
#include <algorithm>
#include <bit>
#include <cstring>
#include <deque>

#include "dataserver/util/arithmetic.h"
#include "dataserver/util/functions.h"
#include "dataserver/util/program.h"
#include "dataserver/util/programcode.h"

namespace qmds {
namespace {

constexpr int MostJumpsBack = 100000;
// A jump back over 1000 steps reaches this at the 33,555th time, long before MostJumpsBack; short
// loops meet the other limit first.
constexpr std::ptrdiff_t MostStepsBack = 1 << 25;  // of all jumps together: long loops must end soon, too
constexpr std::size_t MostValues = 65520;
constexpr std::size_t MostTextBytes = std::size_t{1} << 26;  // copied out of registers

// Writes a number as whole words. One that is written field by field and soon read as a whole makes the machine wait.
inline void put(Number& place, const Number& number) {
    // bit_cast compiles only while Number is trivially copyable and exactly as big as these two
    // words, 16 bytes.
    struct Words {
        std::uint64_t value, form;
    };
    const auto words = std::bit_cast<Words>(number);
    std::memcpy(static_cast<void*>(&place), &words, sizeof words);
}

// Puts a result in the place of its first operand. Whatever was a counter there is one no more, even if its number is
// the result.
inline void replace(Number& place, const Number& result) {
    put(place, result);
    place.openCounter = false;
}

// Whether a value is an INT32, the most frequent one in cubes. Its first four bytes tell: state, flags and type.
inline bool isInt32(const QmdsValue& value) {
    // The mask drops the second lowest byte, so flags don't keep a value from the short way. This
    // counts on the lowest byte coming first in memory. Decimals aren't part of these bytes; the
    // callers have them tested.
    constexpr std::uint32_t WithoutFlags = 0xFFFF00FF;
    constexpr std::uint32_t Wanted =
        static_cast<std::uint32_t>(State::Number) | static_cast<std::uint32_t>(ValueType::Int32) << 16;
    std::uint32_t head = 0;
    std::memcpy(&head, &value, sizeof head);
    return (head & WithoutFlags) == Wanted;
}

// Decimals, state and kind of a number as one word, so that one comparison tells whether two are alike.
inline std::uint32_t formOf(const Number& value) {
    // Decimals take the low 16 bits, the state the next 8, the kind the top ones. openCounter is
    // left out, so a counter still passes for a plain integer.
    return value.decimals | static_cast<std::uint32_t>(value.state) << 16 |
           static_cast<std::uint32_t>(value.kind) << 24;
}
inline std::uint32_t integerForm(std::uint16_t decimals) {
    return formOf(Number::ofInteger(0, decimals));
}

// Combines an integer of the given decimals into `a`; false when the result isn't an integer that fits.
template <Opcode operation>
inline bool combineInteger(Number& a, std::int64_t b, std::uint16_t decimals) {
    std::int64_t result = 0;
    if constexpr (operation == Opcode::Multiply) {
        // Decimals add up in a product: 1.5 is 15 with one, 0.25 is 25 with two, which gives 375
        // with three, 0.375. Above MaxDecimals the caller must take the long way.
        const unsigned sum = a.decimals + decimals;
        if (formOf(a) != integerForm(a.decimals) || sum > MaxDecimals || __builtin_mul_overflow(a.integer, b, &result))
            return false;
        put(a, Number::ofInteger(result, static_cast<std::uint16_t>(sum)));
        return true;
    }
    // Sums need the same decimals on both sides, so 1.50 + 0.5 is refused here. Whenever the
    // answer is false `a` is still untouched, and the caller can compute from it again.
    if (formOf(a) != integerForm(decimals)) return false;
    if (operation == Opcode::Add ? __builtin_add_overflow(a.integer, b, &result)
                                 : __builtin_sub_overflow(a.integer, b, &result))
        return false;
    // The form was found right above, so the integer alone is written. The mark goes because the
    // place now holds a result.
    a.integer = result;
    a.openCounter = false;
    return true;
}

}  // namespace

// The stack and what else a run needs, kept from run to run.
struct Evaluator::Machine {
    // Growing may move it, so pointers into it end with makeRoom(). That is why counters and lists
    // are kept as indexes.
    std::vector<Number> stack;
    std::vector<std::uint32_t> counters;  // places of the counters opened; some are gone
    std::vector<std::uint32_t> lists;     // where the lists begin that are open
    // Numbers point to these characters. A deque leaves its strings where they are when one is
    // added; a vector would move them, and short strings carry their characters along.
    std::deque<std::string> texts;        // out of registers, which may change
    std::size_t textBytes = 0;
    Registers ownRegisters;

    const Program::Code* code = nullptr;
    const Inputs* inputs = nullptr;
    Registers* registers = nullptr;
    Modes modes;
    std::uint32_t conditions = 0;
    Error error = Error::None;

    void begin(const Program::Code& program, const Inputs& given);

    // The functions below take the place behind the last value and give the new one; null after an error.
    template <bool Checked>
    Number* run();
    Number* perform(const Step& step, Number* top);
    Number input(const QmdsValue& value) const;
    Number* pushMeasure(const QmdsValue& value, Number* top) const;
    template <Opcode operation>
    Number* combine(Number* top) const;
    template <Opcode operation>
    void combineWith(const QmdsValue& value, Number* top) const;
    Number* useCounter(Opcode opcode, Number* top);
    Number* useRegister(Opcode opcode, std::uint8_t number, Number* top);
    Number* closeList(Opcode opcode, Number* top);
    Number* match(const Step& step, Number* top);
    Number* makeRoom(Number* top);

    Number* fail(Error what) {
        error = what;
        return nullptr;
    }
};

inline void Evaluator::Machine::begin(const Program::Code& program, const Inputs& given) {
    code = &program;
    inputs = &given;
    registers = given.registers;
    modes = {};
    conditions = 0;
    error = Error::None;
    // Only programs that keep state pay for the clearing. For others the leftovers of an earlier
    // run remain, so keepsState has to be set for whatever uses counters, lists or registers.
    if (!program.keepsState) return;
    counters.clear();
    lists.clear();
    texts.clear();
    textBytes = 0;
    // Registers of the caller aren't cleared: what one run stores there, the next can load. The
    // evaluator's own start empty each time.
    if (registers != nullptr) return;
    ownRegisters.clear();
    registers = &ownRegisters;
}

// Room for another pass over the steps, each of which pushes one value at most.
Number* Evaluator::Machine::makeRoom(Number* top) {
    // Counted before the resize, which may move the stack. The caller gets a place in the new one
    // and must renew its other pointers.
    const auto values = static_cast<std::size_t>(top - stack.data());
    // Stops a short loop that leaves a value behind on each pass, before MostJumpsBack would.
    if (values > MostValues) return fail(Error::OutOfMemory);
    const std::size_t needed = values + code->steps.size();
    if (stack.size() < needed) stack.resize(needed);
    return stack.data() + values;
}

// A value from outside; a text becomes a pointer into the buffer that came with it.
Number Evaluator::Machine::input(const QmdsValue& value) const {
    if (value.type != ValueType::Text || value.state != State::Number) return unpack(value);
    const std::string_view given = inputs->texts;
    // The offset must lie within the buffer and the buffer must end with a zero, so that a text
    // starting anywhere in it ends there, too. For an empty buffer the first test fails, and
    // back() isn't called.
    const bool inside = value.bits < given.size() && given.back() == 0;
    return inside ? Number::ofText(given.data() + value.bits) : Number::absent(State::Error);
}

inline Number* Evaluator::Machine::pushMeasure(const QmdsValue& value, Number* top) const {
    // An INT32 with more decimals than MaxDecimals may not become an integer here, so it goes
    // through input() like the other types.
    if (isInt32(value) && value.decimals <= MaxDecimals)
        put(*top, Number::ofInteger(value.asInt32(), value.decimals));
    else
        put(*top, input(value));
    return top + 1;
}

// The top value and the one below it.
template <Opcode operation>
inline Number* Evaluator::Machine::combine(Number* top) const {
    // combineInteger() looks at the form of its first operand only, so that of the top value is
    // tested here. What either refuses goes to twoOperands() with the modes set so far.
    if (formOf(top[-1]) != integerForm(top[-1].decimals) ||
        !combineInteger<operation>(top[-2], top[-1].integer, top[-1].decimals))
        replace(top[-2], twoOperands(operation, top[-2], top[-1], modes));
    // The result took the lower place: with 7 below 3, Subtract leaves 4, and the stack is one
    // shorter.
    return top - 1;
}

// The top value and a measure that needn't be pushed.
template <Opcode operation>
inline void Evaluator::Machine::combineWith(const QmdsValue& value, Number* top) const {
    // The decimals are tested within combineInteger(): a product limits their sum, and the others
    // want those of the value on the stack.
    if (!isInt32(value) || !combineInteger<operation>(top[-1], value.asInt32(), value.decimals))
        replace(top[-1], twoOperands(operation, top[-1], input(value), modes));
}

// Part of Evaluator::run(): a call would cost as much as a step.
template <bool Checked>
__attribute__((always_inline)) inline Number* Evaluator::Machine::run() {
    // Without jumps back a step runs once at most and pushes one value at most, so this is room
    // enough. Jumps back ask makeRoom() for more.
    if (stack.size() < code->steps.size()) stack.resize(code->steps.size());
    Number* bottom = stack.data();
    Number* top = bottom;
    int jumpsBack = 0;
    std::ptrdiff_t stepsBack = 0;
    const Step* const steps = code->steps.data();
    const QmdsValue* const measures = inputs->measures.data();
    // Nothing here looks at the number of steps: a run ends at an End step or with an error, so
    // the steps have to lead to one of them.
    for (const Step* step = steps; top != nullptr; ++step) {
        // Without this test nothing in the loop guards the lower end of the stack. Code may go
        // unchecked only if its steps are sure to find their operands.
        if (Checked && top - bottom < step->needs) return fail(Error::TooFewOperands);
        // The most frequent steps go a short way, the others through perform().
        switch (step->way) {
            case Way::End:
                return top;
            case Way::PushMeasure:
                top = pushMeasure(measures[step->index], top);
                break;
            case Way::PushNumber:
                put(*top++, code->constants[step->index]);
                break;
            case Way::Add:
                top = combine<Opcode::Add>(top);
                break;
            case Way::Subtract:
                top = combine<Opcode::Subtract>(top);
                break;
            case Way::Multiply:
                top = combine<Opcode::Multiply>(top);
                break;
            case Way::AddMeasure:
                combineWith<Opcode::Add>(measures[step->index], top);
                break;
            case Way::SubtractMeasure:
                combineWith<Opcode::Subtract>(measures[step->index], top);
                break;
            case Way::MultiplyMeasure:
                combineWith<Opcode::Multiply>(measures[step->index], top);
                break;
            case Way::JumpUnless:
                // The condition is taken off the stack either way. If true, the next step follows;
                // otherwise this goes on as a plain jump.
                if (isTrue(*--top)) break;
                [[fallthrough]];
            case Way::Jump: {
                const Step* const target = steps + step->index;
                // Only a jump to an earlier step, or to itself, can repeat steps. One that goes
                // forward needs neither limits nor more room.
                if (target <= step) {
                    stepsBack += step - target;
                    if (++jumpsBack > MostJumpsBack || stepsBack > MostStepsBack)
                        return fail(Error::InvalidInstruction);
                    top = makeRoom(top);
                    // The stack may have moved. If makeRoom() failed, `top` is null and the loop
                    // ends before another step.
                    bottom = stack.data();
                }
                // The loop's own ++step then arrives at the target.
                step = target - 1;
                break;
            }
            case Way::Other:
                top = perform(*step, top);
        }
    }
    return nullptr;
}

// Everything that isn't worth a short way in the loop above.
Number* Evaluator::Machine::perform(const Step& step, Number* top) {
    const Opcode opcode = step.opcode;
    switch (opcode) {
        case Opcode::Query:
        case Opcode::PushMeasureId:
        case Opcode::PushCategoryId:
        case Opcode::PushCategoryText:
            *top = input(inputs->operands[step.index]);
            return top + 1;
        case Opcode::PushMissing:
            *top = Number::absent(State::Missing);
            return top + 1;
        case Opcode::PushText:
            *top = Number::ofText(code->texts[step.index].c_str());
            return top + 1;
        // The value stays on the stack, and its state goes above it as an integer.
        case Opcode::PushState:
            *top = Number::ofInteger(static_cast<std::int64_t>(top[-1].state));
            return top + 1;
        case Opcode::WholePart:
        case Opcode::Negate:
        case Opcode::Magnitude:
        case Opcode::Not:
        case Opcode::IsNull:
            replace(top[-1], oneOperand(opcode, top[-1], modes));
            return top;
        case Opcode::Choose:
            // From below lie the condition, the value if it is true and the other one: 1, 5, 8
            // leaves 5.
            replace(top[-3], isTrue(top[-3]) ? top[-2] : top[-1]);
            return top - 2;
        case Opcode::Swap:
            std::swap(top[-1], top[-2]);
            // Counters are known by their place, so one that was moved is closed, and the value
            // that came into its place must not pass for it.
            top[-1].openCounter = top[-2].openCounter = false;
            return top;
        case Opcode::Condition:
            // Each condition has a bit of its own, so the index must be below 32. The bits are
            // handed out even if a later step fails.
            if (isTrue(top[-1])) conditions |= 1u << step.index;
            return top - 1;
        // This and the next three change how the steps after them compute, until the run ends;
        // begin() sets the modes back.
        case Opcode::IgnoreNulls:
            modes.nulls = Nulls::Ignored;
            return top;
        case Opcode::NullsAreZero:
            modes.nulls = Nulls::Zero;
            return top;
        case Opcode::NullPrevails:
            modes.nulls = Nulls::Prevail;
            return top;
        case Opcode::IgnoreDivideByZero:
            modes.zeroDivisionIsMissing = true;
            return top;
        case Opcode::OpenCounter:
        case Opcode::LoadCounter:
        case Opcode::IncrementCounter:
        case Opcode::DecrementCounter:
        case Opcode::ZeroCounter:
            return useCounter(opcode, top);
        case Opcode::ArgumentsBegin:
            // Opening a list pushes no value, so the limit in makeRoom() wouldn't stop a loop that
            // does only this.
            if (lists.size() == MostValues) return fail(Error::OutOfMemory);
            lists.push_back(static_cast<std::uint32_t>(top - stack.data()));
            return top;
        case Opcode::ListMin:
        case Opcode::ListMax:
        case Opcode::ListAverage:
        case Opcode::ListMedian:
            return closeList(opcode, top);
        case Opcode::Match:
        case Opcode::Mismatch:
            return match(step, top);
        case Opcode::StoreValue:
        case Opcode::LoadValue:
            return useRegister(opcode, static_cast<std::uint8_t>(step.index), top);
        case Opcode::MarkCurrentValue:
        case Opcode::UseCurrentValue:
            return useRegister(opcode, Registers::CurrentValue, top);
        default:
            // What has no case above is taken for an operation on two values; one with another
            // need isn't known here.
            if (step.needs != 2) return fail(Error::InvalidInstruction);
            replace(top[-2], twoOperands(opcode, top[-2], top[-1], modes));
            return top - 1;
    }
}

Number* Evaluator::Machine::useCounter(Opcode opcode, Number* top) {
    // Other steps leave `counters` alone, so entries outlive their counters. They are dropped here
    // from the end, and the last one left is the innermost counter still open.
    const auto depth = static_cast<std::uint32_t>(top - stack.data());
    // Counters that were taken off the stack, moved or computed with are closed.
    while (!counters.empty() && (counters.back() >= depth || !stack[counters.back()].openCounter)) counters.pop_back();
    if (opcode == Opcode::OpenCounter) {
        counters.push_back(depth);
        *top = Number();
        top->openCounter = true;
        return top + 1;
    }
    if (counters.empty()) return fail(Error::TooFewOperands);
    // Refers to the stack itself, so the counter changes where it lies, whatever has been pushed
    // above it.
    std::int64_t& counter = stack[counters.back()].integer;
    switch (opcode) {
        case Opcode::IncrementCounter:
            ++counter;
            return top;
        case Opcode::DecrementCounter:
            --counter;
            return top;
        case Opcode::ZeroCounter:
            counter = 0;
            return top;
        // LoadCounter pushes a copy. Computing with that leaves the counter open, while computing
        // with its own place would close it.
        default:
            *top = Number::ofInteger(counter);
            return top + 1;
    }
}

Number* Evaluator::Machine::useRegister(Opcode opcode, std::uint8_t number, Number* top) {
    if (opcode == Opcode::StoreValue || opcode == Opcode::MarkCurrentValue) {
        const Number& value = top[-1];
        registers->store(number, pack(value), isText(value) ? std::string_view(value.text) : std::string_view());
        // MarkCurrentValue leaves the value on the stack for the steps that follow; StoreValue
        // takes it off.
        return opcode == Opcode::StoreValue ? top - 1 : top;
    }
    if (!registers->written(number)) return fail(Error::ValueNotStored);
    const QmdsValue value = registers->value(number);
    if (value.type == ValueType::Text && value.state == State::Number) {
        const std::string_view text = registers->text(number);
        // Each load makes its own copy, as a later store may change the register while the stack
        // still points to the text. The string object counts as well, so even empty texts loaded
        // in a loop reach the limit.
        textBytes += sizeof(std::string) + text.size();
        if (textBytes > MostTextBytes) return fail(Error::OutOfMemory);
        *top = Number::ofText(texts.emplace_back(text).c_str());
    } else {
        *top = unpack(value);
    }
    return top + 1;
}

Number* Evaluator::Machine::closeList(Opcode opcode, Number* top) {
    // Steps since ArgumentsBegin may have taken more values than they pushed; the list would then
    // end before it begins.
    if (lists.empty() || stack.data() + lists.back() > top) return fail(Error::TooFewOperands);
    Number* const begin = stack.data() + lists.back();
    lists.pop_back();
    // Three values shrink to one, in the place of the first. For an empty list `begin` is `top`,
    // so the result is a new value and the stack grows by one.
    replace(*begin, listOfOperands(opcode, {begin, top}, modes));
    return begin + 1;
}

Number* Evaluator::Machine::match(const Step& step, Number* top) {
    const Number& pattern = top[-1];
    Number& text = top[-2];
    if (!text.present() || !pattern.present()) {
        // If both are absent, the greater state is kept.
        text = Number::absent(std::max(text.state, pattern.state));
        return top - 1;
    }
    if (!isText(text) || !isText(pattern)) {
        text = Number::absent(State::Error);
        return top - 1;
    }
    // Nearly always the pattern is the constant for which one was compiled.
    const auto matches = [&](const platform::Pattern& compiled) {
        // A hit is compared with whether one was wanted: a text that fits gives 1 for Match and 0
        // for Mismatch.
        text = Number::ofInteger(compiled.matches(text.text) == (step.opcode == Opcode::Match));
        return top - 1;
    };
    if (step.index != Program::Code::NoPattern) {
        const auto& prepared = code->patterns[step.index];
        // Compares the pointers, not the characters: PushText pushes this very c_str(), so the
        // same pointer means the same constant. An equal text from elsewhere is just compiled
        // anew.
        if (code->texts[prepared.text].c_str() == pattern.text) return matches(prepared.pattern);
    }
    // A pattern from a register or from outside is compiled at each step that uses it, which costs
    // time in a loop.
    const auto compiled = platform::Pattern::compile(pattern.text, step.options);
    return compiled ? matches(*compiled) : fail(Error::PatternWrong);
}

Evaluator::Evaluator() : machine_(std::make_unique<Machine>()) {}
// Destructor and moves are defined here because they need the complete Machine. An evaluator that
// was moved from has none and can't run until another is assigned to it.
Evaluator::~Evaluator() = default;
Evaluator::Evaluator(Evaluator&&) noexcept = default;
Evaluator& Evaluator::operator=(Evaluator&&) noexcept = default;

Outcome Evaluator::run(const Program& program, const Inputs& inputs) {
    Machine& machine = *machine_;
    const Program::Code& code = *program.code_;
    // The steps read measures and operands by index without looking at the sizes, so too few must
    // be turned away before the first step.
    if (inputs.measures.size() < code.measureCount || inputs.operands.size() < code.operandCount)
        return {Error::NoQueryContext, QmdsValue::absent(State::Error), {}, 0};
    machine.begin(code, inputs);
    const Number* const top = code.checked ? machine.run<true>() : machine.run<false>();
    if (top == nullptr) return {machine.error, QmdsValue::absent(State::Error), {}, machine.conditions};
    // No value was left, as when a program only sets conditions; those are then all it gives.
    if (top == machine.stack.data())
        return {Error::ResultStands, QmdsValue::absent(State::Skipped), {}, machine.conditions};
    // A text result isn't copied. It may lie in the inputs, the program or this machine, so it
    // must be read while they live and before the next run.
    const Number& result = top[-1];
    return {result.state > State::Missing ? Error::ResultStands : Error::None, pack(result),
            isText(result) ? std::string_view(result.text) : std::string_view(), machine.conditions};
}

}  // namespace qmds
