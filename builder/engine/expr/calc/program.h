// A compiled calculation: instructions for a stack of values, each of one known type. It is made by the engine's
// compiler, travels as bytes to the process that reads a source, and is checked when it is loaded there: a program that
// exists can always be run.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "builder/engine/expr/calc/functions.h"

namespace calc {

// Columns are numbered from 0, calculated ones from here.
inline constexpr std::uint16_t CalculatedColumn = 0x8000;

struct Instruction {
    // Constant, Item and Null put a value on the stack; all others take their arguments from it.
    TokenCode code = TokenCode::None;
    ValueType type{};           // the form of an operator, or the type of what is put on the stack
    std::uint16_t operand = 0;  // number of a constant or column; of the arguments of a list
};

struct Constant {
    ValueType type{};
    double number = 0;  // or a date
    std::string text;
};

class Program {
  public:
    // Nothing when the instructions don't fit together.
    static std::optional<Program> make(std::vector<Instruction> instructions, std::vector<Constant> constants);
    static std::optional<Program> load(std::span<const std::byte> bytes);
    std::vector<std::byte> save() const;

    std::span<const Instruction> instructions() const { return instructions_; }
    std::span<const Constant> constants() const { return constants_; }
    ValueType result() const { return result_; }
    std::size_t depth() const { return depth_; }  // that the stack reaches

  private:
    Program() = default;
    bool check();

    std::vector<Instruction> instructions_;
    std::vector<Constant> constants_;
    ValueType result_{};
    std::size_t depth_ = 0;
};

// Runs one program over blocks of at most BlockRows rows.
class Evaluator {
  public:
    explicit Evaluator(Program program);
    const Program& program() const { return program_; }

    // The columns' values for these rows. The result is good until the next run.
    Values run(std::span<const Values> columns, std::span<const Values> calculated, std::size_t rows,
               Surroundings& around);

  private:
    // Where a result is written while its arguments, which may lie in the same place of the stack, are still read.
    struct Place {
        std::array<std::unique_ptr<std::byte[]>, 2> memory;
        std::size_t last = 0;
    };
    Values placeFor(std::size_t place);

    Program program_;
    std::vector<Place> places_;
    std::vector<Values> stack_;
};

}  // namespace calc
