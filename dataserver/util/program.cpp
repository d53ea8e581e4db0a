#include "dataserver/util/program.h"

#include "dataserver/util/hex.h"

#include <algorithm>

#include "dataserver/util/programcode.h"

namespace qmds {
namespace {

constexpr std::uint32_t LastPatternOption = 15;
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

}  // namespace

// Turns instructions into steps: constants unpacked, operands numbered, patterns compiled, jumps resolved.
class Program::Decoder {
  public:
    platform::Result<Program, Error> decode(std::span<const std::uint8_t> bytes, Kind kind) {
        ProgramReader reader(bytes, kind);
        while (reader.next()) {
            const Instruction& instruction = reader.instruction();
            stepAt_.resize(instruction.position, Nowhere);
            stepAt_.push_back(static_cast<std::uint32_t>(code_->steps.size()));
            if (const Error error = add(instruction); error != Error::None) return platform::fail(error);
        }
        if (reader.error() != Error::None) return platform::fail(reader.error());
        code_->length = reader.position();
        if (!resolveJumps()) return platform::fail(Error::MalformedExpression);
        const auto& steps = code_->steps;
        code_->singleQuery = steps.size() == 2 && steps.front().opcode == Opcode::Query;
        return Program(std::move(code_));
    }

  private:
    Error add(const Instruction& instruction) {
        const Opcode opcode = instruction.opcode;
        Step step{opcode, 0, instruction.numbers[0]};
        if (describesQuery(opcode)) {
            domain_.push_back({opcode, instruction.numbers[0]});
            return Error::None;
        }
        if (asksForOperand(opcode)) {
            step.index = static_cast<std::uint32_t>(code_->operands.size());
            Operand operand{opcode, instruction.numbers[0], static_cast<TextKind>(instruction.numbers[1]), {}};
            if (opcode == Opcode::Query) operand.domain.swap(domain_);
            code_->operands.push_back(std::move(operand));
        }
        switch (opcode) {
            case Opcode::Noop:
                return Error::None;
            case Opcode::PushMeasure:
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
        Step step{instruction.opcode, static_cast<std::uint8_t>(options), Code::NoPattern};
        if (!code_->steps.empty() && code_->steps.back().opcode == Opcode::PushText) {
            const std::uint32_t text = code_->steps.back().index;
            auto pattern = platform::Pattern::compile(code_->texts[text], options);
            if (!pattern) return patternError(pattern.error());
            step.index = static_cast<std::uint32_t>(code_->patterns.size());
            code_->patterns.push_back({text, std::move(*pattern)});
        }
        code_->steps.push_back(step);
        return Error::None;
    }

    bool resolveJumps() {
        for (Step& step : code_->steps) {
            if (step.opcode != Opcode::Jump && step.opcode != Opcode::JumpUnless) continue;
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
    if (number >= slots_.size()) slots_.resize(number + 1u);
    slots_[number] = {true, value, std::string(text)};
}

QmdsValue Registers::value(std::uint8_t number) const {
    return written(number) ? slots_[number].value : QmdsValue::absent(State::Unset);
}

std::string_view Registers::text(std::uint8_t number) const {
    return written(number) ? std::string_view(slots_[number].text) : std::string_view();
}

}  // namespace qmds
