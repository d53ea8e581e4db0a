// The one table of the calculation byte code: what each opcode is called, which operands follow it, and which programs
// may hold it. ProgramReader walks bytes by this table; nothing else knows an opcode's length.
//
// A program is a sequence of instructions, each an opcode byte and its operands, little-endian and not aligned. Opcode
// End closes it.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "dataserver/messages/messages.h"
#include "dataserver/util/value.h"
#include "platform/result.h"

namespace qmds {

enum class Opcode : std::uint8_t {
    Noop = 0,
    End = 1,
    Add = 2,
    Subtract = 3,
    Multiply = 4,
    Divide = 5,
    Power = 6,
    Modulus = 7,
    Min = 8,
    Max = 9,
    WholePart = 10,
    Negate = 11,
    Less = 12,
    LessOrEqual = 13,
    Equal = 14,
    NotEqual = 15,
    GreaterOrEqual = 16,
    Greater = 17,
    And = 18,
    Or = 19,
    Not = 20,
    PushMeasure = 21,
    PushNumber = 22,
    PushState = 23,
    Jump = 24,
    JumpUnless = 25,
    Magnitude = 26,
    Query = 27,
    Domain = 28,
    OpenCounter = 29,
    LoadCounter = 30,
    IncrementCounter = 31,
    DecrementCounter = 32,
    ZeroCounter = 33,
    Swap = 34,
    PushMeasureId = 35,
    PushCategoryId = 36,
    RollupGroup = 37,
    PushMissing = 38,
    Condition = 39,
    Choose = 40,
    IsNull = 41,
    Share = 42,
    Change = 43,
    PercentGrowth = 44,
    ArgumentsBegin = 45,
    ListMin = 46,
    ListMax = 47,
    ListAverage = 48,
    IgnoreNulls = 49,
    NullsAreZero = 50,
    NullPrevails = 51,
    EndRollupGroup = 63,
    ListMedian = 65,
    IgnoreDivideByZero = 66,
    Children = 100,
    Descendants = 101,
    AllDescendants = 102,
    Parents = 103,
    Ancestors = 104,
    SetMember = 105,
    NamedSet = 106,
    NamedSetEnd = 107,
    StoreSet = 108,
    LoadSet = 109,
    Distinct = 110,
    Intersection = 111,
    Union = 112,
    Difference = 113,
    AncestorsOfSet = 114,
    DescendantsOfSet = 115,
    CrossProduct = 116,
    ExtractMembers = 117,
    ReplaceMember = 118,
    InsertMember = 119,
    DeleteMember = 120,
    PushCategoryText = 121,
    PushText = 122,
    Match = 124,
    Mismatch = 126,
    StoreValue = 128,
    LoadValue = 129,
    MarkCurrentValue = 131,
    UseCurrentValue = 132,
    Count = 133,
    Sum = 134,
    SetMin = 135,
    SetMax = 136,
    SetAverage = 137,
    SetDeviation = 138,
    Any = 139,
    All = 140,
    Filter = 141,
    Evaluate = 142,
    TopCount = 143,
    BottomCount = 144,
    TopSum = 145,
    BottomSum = 146,
    TopPercentile = 147,
    BottomPercentile = 148,
    Sort = 149,
    StepChildren = 150,
    FullSubtree = 151,
    StepParents = 152,
    Find = 153,
    Progeny = 154,
    AllProgeny = 155,
    AllAncestors = 156,
    ProgenyOfSetAtLevel = 157,
    ProgenyOfSetAtDepth = 158,
    ProgenyPlusLeaves = 159,
    ProgenyOfSetPlusLeaves = 160,
};

// The kinds of program. Each opcode lists those that may hold it.
enum class Kind : std::uint8_t {
    MeasureCalculation = 0x01,   // stored with a calculated measure, or the program of a measure's rollup
    CategoryCalculation = 0x02,  // stored with a calculated category
    CalculatedQuery = 0x04,      // one expression over cells of the cube
    CategorySet = 0x08,          // a whole category-set program, its value expressions included
    SetExpression = 0x10,        // one value expression out of a category-set program
    Filter = 0x20,               // conditions on a cell, which is the current value
    Expression = 0x40,           // whatever the evaluator can run
};

// What one letter of OpcodeInfo::operands stands for.
enum class OperandKind : char {
    Id = 'i',        // 4 bytes: category, measure, dimension or level
    Target = 'g',    // 4 bytes: level id, 0 for the ends of the hierarchy, -2 for its ends over all drill paths
    Number = 'n',    // 4 bytes
    TextKind = 'k',  // 2 bytes
    Measure = 'm',   // 2 bytes: index of a measure
    Jump = 'j',      // 2 bytes, signed: position to go on at, 1 for the program's first byte
    Byte = 'b',      // 1 byte
    Value = 'v',     // 14 bytes: QmdsValue
    Text = 't',      // bytes up to and including a zero byte
};

struct OpcodeInfo {
    const char* name = nullptr;  // as traces write it; null: no such opcode
    const char* operands = "";   // one OperandKind each
    std::uint8_t kinds = 0;      // bits of Kind

    bool allowedIn(Kind kind) const { return (kinds & static_cast<std::uint8_t>(kind)) != 0; }
};
const OpcodeInfo& opcodeInfo(std::uint8_t opcode);
inline const OpcodeInfo& opcodeInfo(Opcode opcode) {
    return opcodeInfo(static_cast<std::uint8_t>(opcode));
}

// One instruction as it stands in the bytes, which must outlive it.
struct Instruction {
    Opcode opcode = Opcode::Noop;
    std::uint32_t position = 0;              // of the opcode, from the program's first byte
    std::uint32_t length = 0;                // opcode and operands
    std::array<std::uint32_t, 4> numbers{};  // the operands in order, text and value left out
    std::string_view text;                   // without its zero byte
    QmdsValue value;

    const OpcodeInfo& info() const { return opcodeInfo(opcode); }
};

// Reads a program instruction by instruction, never beyond `bytes`:
//
//     ProgramReader reader(bytes, Kind::CalculatedQuery);
//     while (reader.next()) use(reader.instruction());
//     if (reader.error() != Error::None) return reader.error();
//
// The last instruction is End; reader.position() is then the program's length. To read several expressions that follow
// one another, give each a reader of its own over the remaining bytes.
class ProgramReader {
  public:
    ProgramReader(std::span<const std::uint8_t> bytes, Kind kind) : bytes_(bytes), kind_(kind) {}

    bool next();
    const Instruction& instruction() const { return instruction_; }
    std::uint32_t position() const { return position_; }
    // None, InvalidInstruction (an opcode that this kind of program may not hold), or MalformedExpression (no End).
    Error error() const { return error_; }

  private:
    std::span<const std::uint8_t> bytes_;
    Kind kind_;
    Instruction instruction_;
    std::uint32_t position_ = 0;
    Error error_ = Error::None;
    bool ended_ = false;
};

// For callers that hold a program without its length: bytes up to and including End, read by the same table.
platform::Result<std::uint32_t, Error> programLength(const std::uint8_t* program, Kind kind);

}  // namespace qmds
