// Calculations: a Program is byte code, read and checked once; an Evaluator runs it as often as there are cells.
//
//     auto program = Program::decode(bytes, Kind::CalculatedQuery);
//     if (!program) return program.error();
//     Evaluator evaluator;
//     for (row...) use(evaluator.run(*program, {measures, operandValues}).value);
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "dataserver/util/opcodes.h"
#include "dataserver/util/value.h"

namespace qmds {

// A coordinate that stands before a "query": Domain or RollupGroup with its id, or EndRollupGroup.
struct DomainPart {
    Opcode opcode = Opcode::Domain;
    std::uint32_t id = 0;
    bool operator==(const DomainPart&) const = default;
};

// What a program asks its caller for. The caller hands the values in, in the order of Program::operands().
struct Operand {
    Opcode opcode = Opcode::Query;   // Query, PushMeasureId, PushCategoryId or PushCategoryText
    std::uint32_t id = 0;            // of the measure or category; none for Query
    TextKind textKind{};             // for PushCategoryText
    std::vector<DomainPart> domain;  // for Query: what stands between the last "query" and this one
};

// Immutable; copies share what was decoded.
class Program {
  public:
    // Reads `bytes` up to the first End. Fails with InvalidInstruction for an opcode that such a program may not hold,
    // MalformedExpression when it doesn't end or jumps out of itself, ZeroOperand for operands out of range, or
    // PatternWrong.
    static platform::Result<Program, Error> decode(std::span<const std::uint8_t> bytes, Kind kind);
    // The same for a program kept as hexadecimal digits.
    static platform::Result<Program, Error> fromHex(std::string_view text, Kind kind);

    const std::vector<Operand>& operands() const;
    // Bytes read, End included: the next expression begins there.
    std::uint32_t length() const;
    // True when it does nothing but ask for one cell, whose value is then the result.
    bool isSingleQuery() const;
    // How many values "push measure" may reach for.
    std::uint32_t measureCount() const;

  private:
    friend class Evaluator;
    struct Code;
    class Decoder;
    explicit Program(std::shared_ptr<const Code> code) : code_(std::move(code)) {}
    std::shared_ptr<const Code> code_;
};

// Numbered values that outlive a run: what one expression stores, a later one loads. Register 0 is the current value.
class Registers {
  public:
    static constexpr std::uint8_t CurrentValue = 0;

    // `text` is the value of a record of type Text.
    void store(std::uint8_t number, const QmdsValue& value, std::string_view text = {});
    bool written(std::uint8_t number) const { return number < slots_.size() && slots_[number].written; }
    QmdsValue value(std::uint8_t number) const;  // state Unset when never written
    std::string_view text(std::uint8_t number) const;
    void clear() { slots_.clear(); }

  private:
    struct Slot {
        bool written = false;
        QmdsValue value;
        std::string text;
    };
    std::vector<Slot> slots_;
};

// The values of one run.
struct Inputs {
    std::span<const QmdsValue> measures = {};  // by the index of "push measure"
    std::span<const QmdsValue> operands = {};  // by the place in Program::operands()
    Registers* registers = nullptr;            // without, each run has registers of its own
    std::string_view texts = {};               // zero-ended texts, into which operands of type Text hold offsets
};

struct Outcome {
    // None: `value` is a number or missing. ResultStands: it is in another state, and stands. Else the run failed:
    // InvalidInstruction (can't be run, or goes on for ever), TooFewOperands, NoQueryContext (an operand that wasn't
    // handed in), OutOfMemory (too many values), ValueNotStored (a register that was never written).
    Error status = Error::None;
    QmdsValue value;
    std::string_view text;         // of a value of type Text; valid until the next run
    std::uint32_t conditions = 0;  // bit n: condition n holds
};

// Runs programs. It keeps its stack, so a run allocates nothing; each thread needs an Evaluator of its own.
class Evaluator {
  public:
    Evaluator();
    ~Evaluator();
    Evaluator(Evaluator&&) noexcept;
    Evaluator& operator=(Evaluator&&) noexcept;

    Outcome run(const Program& program, const Inputs& inputs);

  private:
    struct Machine;
    std::unique_ptr<Machine> machine_;
};

}  // namespace qmds
