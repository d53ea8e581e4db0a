// What Program::decode makes of the bytes and Evaluator runs. Private to the library.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "dataserver/util/program.h"
#include "dataserver/util/value.h"
#include "platform/pattern/pattern.h"

namespace qmds {

// How the evaluator's loop does a step. The most frequent ones go a short way of their own.
enum class Way : std::uint8_t {
    Other,
    End,
    Jump,
    JumpUnless,
    PushNumber,
    PushMeasure,
    Add,
    Subtract,
    Multiply,
    AddMeasure,  // "push measure" and the "add" right behind it
    SubtractMeasure,
    MultiplyMeasure,
};

struct Step {
    Opcode opcode = Opcode::Noop;
    Way way = Way::Other;
    std::uint8_t needs = 0;    // values that must lie on the stack
    std::uint8_t options = 0;  // of a match
    std::uint32_t index = 0;   // what the opcode's operand says, or the place in one of the lists below
};

struct Program::Code {
    static constexpr std::uint32_t NoPattern = 0xFFFFFFFF;
    struct CompiledPattern {
        std::uint32_t text;  // the constant that it was made from
        platform::Pattern pattern;
    };

    std::vector<Step> steps;  // the last one is End
    std::vector<Number> constants;
    std::vector<std::string> texts;
    std::vector<CompiledPattern> patterns;
    std::vector<Operand> operands;
    std::uint32_t length = 0;
    std::uint32_t measureCount = 0;
    std::uint32_t operandCount = 0;
    bool singleQuery = false;
    bool checked = false;     // the stack may run empty, or hold more values than there are steps
    bool keepsState = false;  // counters, lists, texts or registers
};

}  // namespace qmds
