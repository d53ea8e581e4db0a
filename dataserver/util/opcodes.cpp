/*
 * Describes the instructions of compiled calculations and reads programs one instruction at a
 * time. The rows give each opcode a name, its operands as letters and the kinds of program that
 * may hold it; they are spread at compile time into a table indexed by opcode.
 * ProgramReader::next() looks up the opcode at its position, checks it against the kind of program
 * and decodes the operands letter by letter. Its position, error and end mark carry over from call
 * to call, and programLength() simply runs it to the end.
 */
#include "dataserver/util/opcodes.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace qmds {
namespace {

// The masks below join kinds by OR, which works only while each Kind has a bit of its own.
constexpr std::uint8_t bit(Kind kind) {
    return static_cast<std::uint8_t>(kind);
}
constexpr std::uint8_t Measure = bit(Kind::MeasureCalculation) | bit(Kind::Expression);
constexpr std::uint8_t Category = bit(Kind::CategoryCalculation) | bit(Kind::Expression);
constexpr std::uint8_t Query = bit(Kind::CalculatedQuery) | bit(Kind::Expression);
// Unlike the other masks this one leaves out Kind::Expression, so instructions that carry it
// belong to category sets alone.
constexpr std::uint8_t SetOnly = bit(Kind::CategorySet);
constexpr std::uint8_t SetValue =
    bit(Kind::CategorySet) | bit(Kind::SetExpression) | bit(Kind::Filter) | bit(Kind::Expression);
constexpr std::uint8_t Everywhere = Measure | Category | Query | SetValue;

struct Row {
    std::uint8_t opcode;
    OpcodeInfo info;
};

// The second text holds one letter for each operand, in the order in which the operands follow the
// opcode; a letter is the value of an OperandKind. Changing the letters changes the length of the
// instruction, and with it where a reader finds every later one in a program. Numbers may be left
// out, as 52 and 53 are, and the order of rows doesn't matter.
constexpr Row Rows[] = {
    {0, {"noop", "", Everywhere}},
    {1, {"return", "", Everywhere}},
    {2, {"add", "", Everywhere}},
    {3, {"subtract", "", Everywhere}},
    {4, {"multiply", "", Everywhere}},
    {5, {"divide", "", Everywhere}},
    {6, {"exponentiate", "", Everywhere}},
    {7, {"modulus", "", Everywhere}},
    {8, {"min", "", Everywhere}},
    {9, {"max", "", Everywhere}},
    {10, {"int", "", Everywhere}},
    {11, {"negate", "", Everywhere}},
    {12, {"lt", "", Everywhere}},
    {13, {"le", "", Everywhere}},
    {14, {"eq", "", Everywhere}},
    {15, {"ne", "", Everywhere}},
    {16, {"ge", "", Everywhere}},
    {17, {"gt", "", Everywhere}},
    {18, {"and", "", Everywhere}},
    {19, {"or", "", Everywhere}},
    {20, {"not", "", Everywhere}},
    {21, {"push measure", "m", Measure | Query}},
    {22, {"push number", "v", Everywhere}},
    {23, {"push status", "", Everywhere}},
    {24, {"jump", "j", Everywhere}},
    {25, {"jumpne", "j", Everywhere}},
    {26, {"ABS", "", Everywhere}},
    {27, {"query", "", Query | SetValue}},
    {28, {"domain", "i", Query | SetValue}},
    {29, {"push register", "", Measure | Query | SetValue}},
    {30, {"load register", "", Measure | Query | SetValue}},
    {31, {"increment register", "", Measure | Query | SetValue}},
    {32, {"decrement register", "", Measure | Query | SetValue}},
    {33, {"zero register", "", Measure | Query | SetValue}},
    {34, {"swap", "", Measure | Query | SetValue}},
    {35, {"push measure id", "i", Measure | Query}},
    {36, {"push category id", "i", Category}},
    {37, {"rollup group", "i", Query | SetValue}},
    {38, {"push missing", "", Everywhere}},
    {39, {"condition", "b", bit(Kind::Filter)}},
    {40, {"iff", "", Everywhere}},
    {41, {"is_null", "", Everywhere}},
    {42, {"share", "", Everywhere}},
    {43, {"change", "", Everywhere}},
    {44, {"percent_growth", "", Everywhere}},
    {45, {"arguments_begin", "", Everywhere}},
    {46, {"dmin", "", Everywhere}},
    {47, {"dmax", "", Everywhere}},
    {48, {"davg", "", Everywhere}},
    {49, {"ignore_nulls", "", Everywhere}},
    {50, {"nulls_are_zero", "", Everywhere}},
    {51, {"null_prevails", "", Everywhere}},
    // Named for traces; a program that holds one of these is read, but can't be run.
    {54, {"base_group", "", Query}},
    {55, {"percent_of_base", "", Query}},
    {56, {"cumul_percent_of_base", "", Query}},
    {57, {"member_of_base_group", "", Query}},
    {58, {"cumul_percent_of_total", "", Query}},
    {59, {"rank_group", "", Query}},
    {60, {"rank", "", Query}},
    {61, {"member_of_rank_group", "", Query}},
    {62, {"accumulate", "", Query}},
    {63, {"end rollup group", "", Query | SetValue}},
    {64, {"percentile", "", Query}},
    {65, {"median", "", Everywhere}},
    {66, {"ignore_divide_by_zero", "", Everywhere}},
    {100, {"children", "i", SetOnly}},
    {101, {"descendants", "ig", SetOnly}},
    {102, {"all descendants", "ig", SetOnly}},
    {103, {"parents", "i", SetOnly}},
    {104, {"ancestors", "ig", SetOnly}},
    {105, {"set member", "i", SetOnly}},
    {106, {"named set", "b", SetOnly}},
    {107, {"named set end", "", SetOnly}},
    {108, {"store", "b", SetOnly}},
    {109, {"load", "b", SetOnly}},
    {110, {"distinct", "", SetOnly}},
    {111, {"intersection", "", SetOnly}},
    {112, {"union", "", SetOnly}},
    {113, {"difference", "", SetOnly}},
    {114, {"ancestors of set", "g", SetOnly}},
    {115, {"descendents of set", "g", SetOnly}},
    {116, {"cross product", "", SetOnly}},
    {117, {"extract members", "nn", SetOnly}},
    {118, {"replace member", "ni", SetOnly}},
    {119, {"insert member", "ni", SetOnly}},
    {120, {"delete member", "n", SetOnly}},
    {121, {"push text", "ik", SetValue}},
    {122, {"push string", "t", SetValue}},
    {124, {"match", "b", SetValue}},
    {126, {"mismatch", "b", SetValue}},
    {128, {"store value", "b", SetValue}},
    {129, {"load value", "b", SetValue}},
    {131, {"mark current value", "", SetValue}},
    {132, {"use current value", "", SetValue}},
    {133, {"count", "", SetOnly}},
    {134, {"sum", "", SetOnly}},
    {135, {"min set", "", SetOnly}},
    {136, {"max set", "", SetOnly}},
    {137, {"avg", "", SetOnly}},
    {138, {"std", "", SetOnly}},
    {139, {"any", "", SetOnly}},
    {140, {"all", "", SetOnly}},
    {141, {"filter", "", SetOnly}},
    {142, {"evaluate", "", SetOnly}},
    {143, {"top count", "b", SetOnly}},
    {144, {"bottom count", "b", SetOnly}},
    {145, {"top sum", "b", SetOnly}},
    {146, {"bottom sum", "b", SetOnly}},
    {147, {"top percentile", "b", SetOnly}},
    {148, {"bottom percentile", "b", SetOnly}},
    {149, {"sort", "b", SetOnly}},
    {150, {"step children", "i", SetOnly}},
    {151, {"full subtree", "ig", SetOnly}},
    {152, {"step parents", "i", SetOnly}},
    {153, {"find", "itnk", SetOnly}},
    {154, {"progeny", "ibb", SetOnly}},
    {155, {"all progeny", "ibb", SetOnly}},
    {156, {"all ancestors", "ig", SetOnly}},
    {157, {"progeny of set at level", "ii", SetOnly}},
    {158, {"progeny of set at depth", "bb", SetOnly}},
    {159, {"progeny plus leaves", "ibb", SetOnly}},
    {160, {"progeny of set plus leaves at depth", "bb", SetOnly}},
};

// With 256 entries every value of a byte has a place, so lookups need no range check. Opcodes
// without a row keep a value-initialized entry. Of two rows with the same opcode the later one
// would win without a message.
constexpr auto Table = [] {
    std::array<OpcodeInfo, 256> table{};
    for (const Row& row : Rows) table[row.opcode] = row.info;
    return table;
}();

// The bytes an operand takes in the program. A new OperandKind needs a case here, or it falls
// through to 0 and next() doesn't move past it.
constexpr unsigned widthOf(OperandKind kind) {
    switch (kind) {
        case OperandKind::Id:
        case OperandKind::Target:
        case OperandKind::Number:
            return 4;
        case OperandKind::TextKind:
        case OperandKind::Measure:
        case OperandKind::Jump:
            return 2;
        case OperandKind::Byte:
            return 1;
        // The value lies in the program just as it lies in memory, so the size and layout of
        // QmdsValue are part of the program format.
        case OperandKind::Value:
            return sizeof(QmdsValue);
        // A text has no fixed width; next() handles it before it asks for one.
        case OperandKind::Text:
            break;
    }
    return 0;
}

}  // namespace

const OpcodeInfo& opcodeInfo(std::uint8_t opcode) {
    return Table[opcode];
}

// Decodes the instruction at position_ and moves behind it. After the end or an error, further
// calls return false and change nothing. position_ moves only on success, so after a failure it
// still marks the instruction that was refused; instruction_ may then be half filled and should be
// used only after a true result.
bool ProgramReader::next() {
    if (ended_ || error_ != Error::None) return false;
    const auto failWith = [this](Error error) {
        error_ = error;
        return false;
    };
    // Running out of bytes is an error here, because a complete program has already set ended_
    // with its last instruction.
    if (position_ >= bytes_.size()) return failWith(Error::MalformedExpression);
    const OpcodeInfo& info = Table[bytes_[position_]];
    if (!info.allowedIn(kind_)) return failWith(Error::InvalidInstruction);

    // Clears the operands of the instruction before, which would otherwise show through where this
    // one has fewer.
    instruction_ = {};
    instruction_.opcode = static_cast<Opcode>(bytes_[position_]);
    instruction_.position = position_;
    std::size_t at = position_ + 1;
    // Counts only the operands stored in `numbers`. A text or a value has a field of its own and
    // takes no index, so the numeric operand behind it gets the next free one.
    std::size_t numbers = 0;
    for (const char* letter = info.operands; *letter != 0; ++letter) {
        const auto kind = static_cast<OperandKind>(*letter);
        const auto rest = bytes_.subspan(at);
        if (kind == OperandKind::Text) {
            // The search stays within the remaining bytes, so a text without its ending zero is
            // reported and not read beyond the program.
            const auto end = std::find(rest.begin(), rest.end(), 0);
            if (end == rest.end()) return failWith(Error::MalformedExpression);
            instruction_.text = {reinterpret_cast<const char*>(rest.data()),
                                 static_cast<std::size_t>(end - rest.begin())};
            // The ending zero is passed over but isn't part of the text: "abc" moves on by four
            // bytes.
            at += instruction_.text.size() + 1;
            continue;
        }
        const unsigned width = widthOf(kind);
        if (rest.size() < width) return failWith(Error::MalformedExpression);
        // Operands are copied, since they follow the opcode without padding and may lie at odd
        // addresses. One of one or two bytes fills only the first bytes of its element, which on a
        // little-endian machine are the low ones.
        if (kind == OperandKind::Value)
            std::memcpy(static_cast<void*>(&instruction_.value), rest.data(), width);
        else
            std::memcpy(&instruction_.numbers[numbers++], rest.data(), width);
        at += width;
    }
    // The length includes the opcode: with a single Id operand at position 10, `at` is 15, the
    // length 5 and the next instruction starts at 15.
    instruction_.length = static_cast<std::uint32_t>(at - position_);
    position_ = static_cast<std::uint32_t>(at);
    // The closing instruction is still handed out with true; the call after it returns false with
    // no error set.
    ended_ = instruction_.opcode == Opcode::End;
    return true;
}

platform::Result<std::uint32_t, Error> programLength(const std::uint8_t* program, Kind kind) {
    // The caller gives no length, so the span is made as long as a 32-bit position can count. The
    // walk therefore ends at Opcode::End or at the first instruction that `kind` doesn't allow.
    ProgramReader reader({program, std::numeric_limits<std::uint32_t>::max()}, kind);
    while (reader.next()) {
    }
    // next() returns false both at the end and on an error, so the two are told apart only here.
    if (reader.error() != Error::None) return platform::fail(reader.error());
    // The reader stands behind the closing instruction, so the length includes it.
    return reader.position();
}

}  // namespace qmds
