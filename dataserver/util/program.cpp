/*
 * Turns calculation byte code into the steps that an Evaluator runs, and keeps the numbered values
 * that pass from one run to the next. Decoder goes through the instructions once; add() appends
 * steps and files constants, texts, patterns and operands in lists, with the step holding the
 * place there. After End, jumps are turned from byte positions into step numbers and the stack
 * depth is followed. Only then may steps be joined, because joining shifts step numbers. The
 * finished Code goes to a Program, which shares it as const.
 */
#include "dataserver/util/program.h"

#include <algorithm>

#include "dataserver/util/hex.h"
#include "dataserver/util/programcode.h"

namespace qmds {
namespace {

constexpr std::uint32_t LastPatternOption = 15;
// Outcome::conditions has 32 bits, so conditions run from 0 to 31.
constexpr std::uint32_t LastCondition = 31;
constexpr std::uint32_t LastTarget = 32767;  // the field is signed
constexpr std::uint32_t Nowhere = 0xFFFFFFFF;

bool describesQuery(Opcode opcode) {
    return opcode == Opcode::Domain || opcode == Opcode::RollupGroup || opcode == Opcode::EndRollupGroup;
}

bool asksForOperand(Opcode opcode) {
    return opcode == Opcode::Query || opcode == Opcode::PushMeasureId || opcode == Opcode::PushCategoryId ||
           opcode == Opcode::PushCategoryText;
}

Way wayOf(Opcode opcode) {
    switch (opcode) {
        case Opcode::End:
            return Way::End;
        case Opcode::Jump:
            return Way::Jump;
        case Opcode::JumpUnless:
            return Way::JumpUnless;
        case Opcode::PushNumber:
            return Way::PushNumber;
        case Opcode::PushMeasure:
            return Way::PushMeasure;
        case Opcode::Add:
            return Way::Add;
        case Opcode::Subtract:
            return Way::Subtract;
        case Opcode::Multiply:
            return Way::Multiply;
        default:
            return Way::Other;
    }
}

struct StackUse {
    std::uint8_t needs = 0;  // values that must lie there
    int change = 0;
};

// The change is the depth after the step less the depth before: Choose takes three values and
// leaves one, so it needs 3 and changes by -2. The two-value opcodes from Add to Or fall to the
// range test at the end, which relies on their numbers; the one-value opcodes in that range must
// be listed above it.
StackUse stackUse(Opcode opcode) {
    switch (opcode) {
        case Opcode::PushMeasure:
        case Opcode::PushNumber:
        case Opcode::PushMissing:
        case Opcode::PushText:
        case Opcode::Query:
        case Opcode::PushMeasureId:
        case Opcode::PushCategoryId:
        case Opcode::PushCategoryText:
        case Opcode::OpenCounter:
        case Opcode::LoadCounter:
        case Opcode::LoadValue:
        case Opcode::UseCurrentValue:
            return {0, 1};
        case Opcode::PushState:
            return {1, 1};
        case Opcode::WholePart:
        case Opcode::Negate:
        case Opcode::Magnitude:
        case Opcode::Not:
        case Opcode::IsNull:
        case Opcode::MarkCurrentValue:
            return {1, 0};
        case Opcode::JumpUnless:
        case Opcode::Condition:
        case Opcode::StoreValue:
            return {1, -1};
        case Opcode::Swap:
            return {2, 0};
        case Opcode::Share:
        case Opcode::Change:
        case Opcode::PercentGrowth:
        case Opcode::Match:
        case Opcode::Mismatch:
            return {2, -1};
        case Opcode::Choose:
            return {3, -2};
        default:
            return opcode >= Opcode::Add && opcode <= Opcode::Or ? StackUse{2, -1} : StackUse{0, 0};
    }
}

// After these the depth of the stack depends on the run.
bool changesDepth(Opcode opcode) {
    return opcode == Opcode::Jump || opcode == Opcode::JumpUnless || opcode == Opcode::ArgumentsBegin;
}

// Goes by opcode numbers: whatever is numbered from PushText (122) up counts as keeping state, so
// a new opcode up there does too.
bool keepsState(Opcode opcode) {
    return (opcode >= Opcode::OpenCounter && opcode <= Opcode::ZeroCounter) || opcode == Opcode::ArgumentsBegin ||
           (opcode >= Opcode::ListMin && opcode <= Opcode::ListAverage) || opcode == Opcode::ListMedian ||
           opcode >= Opcode::PushText;
}

}  // namespace

// Turns instructions into steps: constants unpacked, operands numbered, patterns compiled, jumps resolved.
class Program::Decoder {
  public:
    platform::Result<Program, Error> decode(std::span<const std::uint8_t> bytes, Kind kind) {
        ProgramReader reader(bytes, kind);
        while (reader.next()) {
            const Instruction& instruction = reader.instruction();
            // Operand bytes are filled with Nowhere: with instructions at 0 and 5, entries 1 to 4
            // become Nowhere and entry 5 gets the step number. That number is the next free one,
            // so the position of an instruction that leaves no step, such as Noop, leads to the
            // step that follows.
            stepAt_.resize(instruction.position, Nowhere);
            stepAt_.push_back(static_cast<std::uint32_t>(code_->steps.size()));
            if (const Error error = add(instruction); error != Error::None) return platform::fail(error);
        }
        if (reader.error() != Error::None) return platform::fail(reader.error());
        code_->length = reader.position();
        if (!resolveJumps()) return platform::fail(Error::MalformedExpression);
        code_->operandCount = static_cast<std::uint32_t>(code_->operands.size());
        code_->checked = needsChecks();
        // A program with jumps is always checked, so joining can't shift a resolved target.
        if (!code_->checked) joinSteps();
        const auto& steps = code_->steps;
        // Query and End alone; coordinates and Noop leave no steps and so don't count.
        code_->singleQuery = steps.size() == 2 && steps.front().opcode == Opcode::Query;
        return Program(std::move(code_));
    }

  private:
    Error add(const Instruction& instruction) {
        const Opcode opcode = instruction.opcode;
        // The index starts as the first operand; opcodes that file something in a list replace it
        // by the place there.
        Step step{opcode, wayOf(opcode), stackUse(opcode).needs, 0, instruction.numbers[0]};
        code_->keepsState |= keepsState(opcode);
        if (describesQuery(opcode)) {
            // Coordinates wait in domain_, past other operands too, until the next Query takes
            // them.
            domain_.push_back({opcode, instruction.numbers[0]});
            return Error::None;
        }
        if (asksForOperand(opcode)) {
            step.index = static_cast<std::uint32_t>(code_->operands.size());
            Operand operand{opcode, instruction.numbers[0], static_cast<TextKind>(instruction.numbers[1]), {}};
            // Swapping also empties domain_, so the next Query starts without these coordinates.
            if (opcode == Opcode::Query) operand.domain.swap(domain_);
            code_->operands.push_back(std::move(operand));
        }
        switch (opcode) {
            case Opcode::Noop:
                return Error::None;
            case Opcode::PushMeasure:
                // The highest index decides: measures 0 and 4 make it 5.
                code_->measureCount = std::max(code_->measureCount, step.index + 1);
                break;
            case Opcode::PushNumber:
                step.index = static_cast<std::uint32_t>(code_->constants.size());
                code_->constants.push_back(unpack(instruction.value));
                break;
            case Opcode::PushText:
                step.index = static_cast<std::uint32_t>(code_->texts.size());
                code_->texts.emplace_back(instruction.text);
                break;
            case Opcode::Match:
            case Opcode::Mismatch:
                return addMatch(instruction);
            case Opcode::Condition:
                if (instruction.numbers[0] > LastCondition) return Error::ZeroOperand;
                break;
            case Opcode::StoreValue:
                // Register 0 is the current value, which StoreValue may not overwrite.
                if (instruction.numbers[0] == Registers::CurrentValue) return Error::ZeroOperand;
                break;
            default:
                break;
        }
        code_->steps.push_back(step);
        return Error::None;
    }

    // The pattern is nearly always the text pushed just before; others are compiled when they come.
    Error addMatch(const Instruction& instruction) {
        const std::uint32_t options = instruction.numbers[0];
        if (options > LastPatternOption) return Error::ZeroOperand;
        Step step{instruction.opcode, Way::Other, stackUse(instruction.opcode).needs,
                  static_cast<std::uint8_t>(options), Code::NoPattern};
        // The PushText step stays, as the match still needs both values on the stack. Without a
        // text right before it, the step keeps NoPattern.
        if (!code_->steps.empty() && code_->steps.back().opcode == Opcode::PushText) {
            const std::uint32_t text = code_->steps.back().index;
            auto pattern = platform::Pattern::compile(code_->texts[text], options);
            if (!pattern) return Error::PatternWrong;
            step.index = static_cast<std::uint32_t>(code_->patterns.size());
            code_->patterns.push_back({text, std::move(*pattern)});
        }
        code_->steps.push_back(step);
        return Error::None;
    }

    // Programs that go straight on are checked for an empty stack here, once, the others in each run.
    bool needsChecks() const {
        // PushMeasure, PushMeasure, Add, End goes through depths 1, 2, 1 and 1 and needs no
        // checks; an Add at depth 1 does. No step adds more than one value, so a program that
        // passes never holds more values than it has steps.
        int depth = 0;
        for (const Step& step : code_->steps) {
            if (changesDepth(step.opcode) || depth < step.needs) return true;
            depth += stackUse(step.opcode).change;
        }
        return false;
    }

    // In programs that go straight on, an operation takes the measure pushed just before it by itself.
    void joinSteps() {
        const auto withMeasure = [](Way way) {
            switch (way) {
                case Way::Add:
                    return Way::AddMeasure;
                case Way::Subtract:
                    return Way::SubtractMeasure;
                case Way::Multiply:
                    return Way::MultiplyMeasure;
                default:
                    return Way::Other;
            }
        };
        std::vector<Step> steps;
        for (const Step& step : code_->steps) {
            const Way way = withMeasure(step.way);
            // The list can't be empty here: needsChecks() has shown that two values lie on the
            // stack before an Add, Subtract or Multiply. Pushing measures 0 and 1 and adding them
            // becomes PushMeasure 0, AddMeasure 1; the joined step keeps the measure's index. Its
            // way is no longer PushMeasure, so an operation right behind it stays a step of its
            // own.
            if (way != Way::Other && steps.back().way == Way::PushMeasure) {
                steps.back().opcode = step.opcode;
                steps.back().way = way;
            } else {
                steps.push_back(step);
            }
        }
        code_->steps = std::move(steps);
    }

    bool resolveJumps() {
        for (Step& step : code_->steps) {
            if (step.opcode != Opcode::Jump && step.opcode != Opcode::JumpUnless) continue;
            // An operand of 0 wraps to 0xFFFFFFFF and is refused with those that are too large; 1
            // gives position 0, the first step. Nowhere refuses a jump into the middle of an
            // instruction.
            const std::uint32_t position = step.index - 1;  // counted from 1
            if (position >= LastTarget || position >= stepAt_.size() || stepAt_[position] == Nowhere) return false;
            step.index = stepAt_[position];
        }
        return true;
    }

    std::shared_ptr<Code> code_ = std::make_shared<Code>();
    std::vector<std::uint32_t> stepAt_;  // by position: the step that begins there
    std::vector<DomainPart> domain_;     // of the next "query"
};

platform::Result<Program, Error> Program::decode(std::span<const std::uint8_t> bytes, Kind kind) {
    // A Decoder serves one program only, since decode() moves its code_ away.
    return Decoder().decode(bytes, kind);
}

platform::Result<Program, Error> Program::fromHex(std::string_view text, Kind kind) {
    const auto bytes = qmds::fromHex(text);
    if (!bytes) return platform::fail(Error::MalformedExpression);
    return decode(*bytes, kind);
}

const std::vector<Operand>& Program::operands() const {
    return code_->operands;
}
std::uint32_t Program::length() const {
    return code_->length;
}
std::uint32_t Program::measureCount() const {
    return code_->measureCount;
}
bool Program::isSingleQuery() const {
    return code_->singleQuery;
}

void Registers::store(std::uint8_t number, const QmdsValue& value, std::string_view text) {
    // Storing register 3 first makes four slots, of which 0 to 2 stay unwritten.
    if (number >= slots_.size()) slots_.resize(number + 1u);
    slots_[number] = {true, value, std::string(text)};
}

QmdsValue Registers::value(std::uint8_t number) const {
    return written(number) ? slots_[number].value : QmdsValue::absent(State::Unset);
}

// The view points into the slot: a store() to that register, a store() that enlarges the slots, or
// clear() ends it.
std::string_view Registers::text(std::uint8_t number) const {
    return written(number) ? std::string_view(slots_[number].text) : std::string_view();
}

}  // namespace qmds
