/*
 * Builds, checks, stores and runs programs for a stack of typed values. Loading ends in make, and
 * make hands out a program only after check has followed its types through the stack, so the
 * running loop repeats none of those tests. The evaluator walks the instructions once for a whole
 * block of rows, and each operator replaces its arguments by one result. Values on the stack are
 * pointers: to the caller's columns or to buffers that the evaluator owns and reuses in the next
 * run.
 */
#include "builder/engine/expr/calc/program.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstring>

namespace calc {
namespace {

// A saved program, little-endian:
//
//   "LWCP"  version u32  number of instructions u32  number of constants u32
//   for each instruction  code u8  type u8  operand u16
//   for each constant     type u8  number f64  |  type u8  length u16  bytes   (a text)
constexpr std::uint32_t Signature = 0x5043574C;
constexpr std::uint32_t Version = 1;
// Limits the memory of an evaluator too, which keeps up to two buffers for each place of the
// stack.
constexpr std::size_t DeepestStack = 1000;

// Appends values just as they lie in memory. How many bytes are written depends on the type of the
// argument, so callers cast sizes to the width that the format wants.
class Writer {
  public:
    template <class T>
    void put(T value) {
        const auto* bytes = reinterpret_cast<const std::byte*>(&value);
        bytes_.insert(bytes_.end(), bytes, bytes + sizeof value);
    }
    // Chosen for a string_view only. A std::string would match the template better and have its
    // object copied instead of its characters, which is why save converts first.
    void put(std::string_view text) {
        put(static_cast<std::uint16_t>(text.size()));
        const auto* bytes = reinterpret_cast<const std::byte*>(text.data());
        bytes_.insert(bytes_.end(), bytes, bytes + text.size());
    }
    std::vector<std::byte> take() { return std::move(bytes_); }

  private:
    std::vector<std::byte> bytes_;
};

// Takes values from the front of bytes that it doesn't own. Each get tells whether enough was
// left; what the value means is for the caller to check.
class Reader {
  public:
    explicit Reader(std::span<const std::byte> bytes) : rest_(bytes) {}

    template <class T>
    bool get(T& value) {
        if (rest_.size() < sizeof value) return false;
        // Copied rather than cast, as a number may start at any address here.
        std::memcpy(&value, rest_.data(), sizeof value);
        rest_ = rest_.subspan(sizeof value);
        return true;
    }
    bool get(std::string& text) {
        std::uint16_t length = 0;
        // By now the length itself has been taken off, so it is compared with the bytes that
        // follow it.
        if (!get(length) || length > rest_.size()) return false;
        text.assign(reinterpret_cast<const char*>(rest_.data()), length);
        rest_ = rest_.subspan(length);
        return true;
    }
    std::size_t left() const { return rest_.size(); }

  private:
    std::span<const std::byte> rest_;
};

// The form of an instruction that computes; null for an unknown one.
const Form* formOf(const Instruction& instruction) {
    // The type serves as index into the forms of the word. A form without a function to run counts
    // as none.
    const auto& forms = word(instruction.code).forms;
    const auto type = static_cast<std::size_t>(instruction.type);
    return type < forms.size() && forms[type].run ? &forms[type] : nullptr;
}

}  // namespace

std::optional<Program> Program::make(std::vector<Instruction> instructions, std::vector<Constant> constants) {
    Program program;
    program.instructions_ = std::move(instructions);
    program.constants_ = std::move(constants);
    if (!program.check()) return {};
    return program;
}

// Follows the types on the stack.
bool Program::check() {
    std::vector<ValueType> stack;
    constexpr double LastDate = 99991231;
    for (const Constant& constant : constants_) {
        if (constant.type > ValueType::Date || constant.text.size() > LongestText) return false;
        // Written as a negation so that NaN is refused as well. The bound also lets fill convert
        // the number to 32 bits.
        if (constant.type == ValueType::Date && !(std::abs(constant.number) <= LastDate)) return false;
    }
    for (const Instruction& instruction : instructions_) {
        switch (instruction.code) {
            case TokenCode::Constant:
                // The types must agree: the instruction's type is what later operators are checked
                // against, but the constant's type decides what fill writes. If they differed, an
                // operator could read numbers as texts.
                if (instruction.operand >= constants_.size() ||
                    constants_[instruction.operand].type != instruction.type)
                    return false;
                [[fallthrough]];
            case TokenCode::Item:
            case TokenCode::Null:
                if (instruction.type > ValueType::Date) return false;
                stack.push_back(instruction.type);
                break;
            default: {
                const Form* const form = formOf(instruction);
                if (!form) return false;
                const bool isList = form->count == Form::List;
                // A list brings its number of arguments in the operand; other forms have a fixed
                // one.
                const std::size_t count = isList ? instruction.operand : form->count;
                if (count > stack.size() || (isList && count == 0)) return false;
                // The arguments are the topmost values, the first one deepest. With Number, Text,
                // Text on the stack, a comparison of two texts looks at the second and third. All
                // arguments of a list share the one type at index 0.
                for (std::size_t i = 0; i < count; ++i)
                    if (stack[stack.size() - count + i] != form->arguments[isList ? 0 : i]) return false;
                stack.resize(stack.size() - count);
                stack.push_back(form->result);
            }
        }
        // The peak, not the final height: the evaluator makes its places from it and indexes them
        // without a test.
        depth_ = std::max(depth_, stack.size());
        if (depth_ > DeepestStack) return false;
    }
    // Just one value may remain, which also refuses an empty program. A truth value can be used on
    // the way but can't be the result.
    if (stack.size() != 1 || stack[0] == ValueType::Truth) return false;
    result_ = stack[0];
    return true;
}

// The order and widths here must match what load reads.
std::vector<std::byte> Program::save() const {
    Writer writer;
    writer.put(Signature);
    writer.put(Version);
    writer.put(static_cast<std::uint32_t>(instructions_.size()));
    writer.put(static_cast<std::uint32_t>(constants_.size()));
    for (const Instruction& instruction : instructions_) {
        writer.put(instruction.code);
        writer.put(instruction.type);
        writer.put(instruction.operand);
    }
    for (const Constant& constant : constants_) {
        writer.put(constant.type);
        constant.type == ValueType::Text ? writer.put(std::string_view(constant.text)) : writer.put(constant.number);
    }
    return writer.take();
}

std::optional<Program> Program::load(std::span<const std::byte> bytes) {
    Reader reader(bytes);
    std::uint32_t signature = 0, version = 0, instructions = 0, constants = 0;
    if (!reader.get(signature) || !reader.get(version) || !reader.get(instructions) || !reader.get(constants))
        return {};
    // Each takes at least so many bytes: a wrong number can't make room for more than came.
    constexpr std::size_t InstructionBytes = 4, ConstantBytes = 3;
    // Tested before the vectors are made. An instruction takes 1 + 1 + 2 bytes; the shortest
    // constant is an empty text with 1 + 2. With 20 bytes left, 6 instructions are refused at
    // once. Dividing what is left avoids the overflow that multiplying the numbers could bring.
    if (signature != Signature || version != Version || instructions > reader.left() / InstructionBytes ||
        constants > reader.left() / ConstantBytes)
        return {};
    std::vector<Instruction> code(instructions);
    for (Instruction& instruction : code)
        if (!reader.get(instruction.code) || !reader.get(instruction.type) || !reader.get(instruction.operand))
            return {};
    std::vector<Constant> values(constants);
    for (Constant& constant : values)
        if (!reader.get(constant.type) ||
            !(constant.type == ValueType::Text ? reader.get(constant.text) : reader.get(constant.number)))
            return {};
    // Bytes left over mean that the counts and the contents disagree.
    if (reader.left() != 0) return {};
    // Codes and types were read as plain bytes and may hold any value until make has checked them.
    return make(std::move(code), std::move(values));
}

// ---- Running

namespace {

// The size of the largest type that a row can hold, so that one buffer fits values of each type.
constexpr std::size_t LargestValue = sizeof(std::string_view);

template <class T>
void fill(const Values& values, std::size_t rows, T value) {
    std::fill_n(values.as<T>(), rows, value);
}

void fill(const Values& values, std::size_t rows, const Constant& constant) {
    if (constant.type == ValueType::Number) fill(values, rows, constant.number);
    if (constant.type == ValueType::Text) fill(values, rows, std::string_view(constant.text));
    if (constant.type == ValueType::Date) fill(values, rows, Date(static_cast<std::int32_t>(constant.number)));
}

}  // namespace

// The depth is asked of the member, as the parameter has been moved from. This works because
// program_ is declared before places_. With the stack reserved to its full depth, a run never has
// to enlarge it.
Evaluator::Evaluator(Program program) : program_(std::move(program)), places_(program_.depth()) {
    stack_.reserve(program_.depth());
}

// Switches between the two buffers of a place. When an operator's first argument was computed at
// the same index, it lies in the buffer used last, and the result goes to the other one. Buffers
// are allocated on first use and stay uninitialised. Values start at the front, where they are
// aligned; the marks follow, one byte a row.
Values Evaluator::placeFor(std::size_t index) {
    Place& place = places_[index];
    place.last ^= 1;
    std::unique_ptr<std::byte[]>& memory = place.memory[place.last];
    if (!memory) memory = std::make_unique_for_overwrite<std::byte[]>(BlockRows * (LargestValue + 1));
    return {memory.get(), reinterpret_cast<std::uint8_t*>(memory.get() + BlockRows * LargestValue)};
}

// Both spans must reach as far as the column numbers in the program, which are used here as they
// are. A program that is a single Item returns the caller's own column, not a copy.
Values Evaluator::run(std::span<const Values> columns, std::span<const Values> calculated, std::size_t rows,
                      Surroundings& around) {
    assert(rows <= BlockRows);
    stack_.clear();
    for (const Instruction& instruction : program_.instructions()) {
        if (instruction.code == TokenCode::Item) {
            // The top bit tells the two kinds apart: 0x8002 is calculated column 2.
            const bool isCalculated = instruction.operand & CalculatedColumn;
            stack_.push_back(isCalculated ? calculated[instruction.operand - CalculatedColumn]
                                          : columns[instruction.operand]);
            continue;
        }
        if (instruction.code == TokenCode::Constant || instruction.code == TokenCode::Null) {
            const bool known = instruction.code == TokenCode::Constant;
            // Loops such as arithmetic compute all rows whatever their marks say, so missing
            // numbers need a defined value beneath them.
            const Constant missing{instruction.type, 0, {}};
            const Values values = placeFor(stack_.size());
            fill(values, rows, known ? program_.constants()[instruction.operand] : missing);
            std::fill_n(values.marks, rows, known ? Good : Missing);
            stack_.push_back(values);
            continue;
        }
        // Not null, since check has found a form for this instruction.
        const Form& form = *formOf(instruction);
        const std::size_t first = stack_.size() - (form.count == Form::List ? instruction.operand : form.count);
        // The result takes the place of the first argument. For an operator without arguments that
        // is the next free place.
        const Values result = placeFor(first);
        form.run(std::span(stack_).subspan(first), result, rows, around);
        stack_.resize(first);
        stack_.push_back(result);
    }
    return stack_.front();
}

}  // namespace calc
