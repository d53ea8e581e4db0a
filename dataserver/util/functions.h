// What the functions of the byte code give for their operands, numbers or not. Private to the library.
//
// A present operand is a number or a text. Of two operands that are neither, the higher state is the result; how a
// missing one is treated, a program can choose.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "dataserver/util/opcodes.h"
#include "dataserver/util/value.h"

namespace qmds {

// What a missing operand does.
enum class Nulls : std::uint8_t {
    Default,  // makes the result missing; lists pass over it
    Ignored,  // is left out
    Zero,     // counts as 0
    Prevail,  // makes the result missing, also in lists
};

struct Modes {
    Nulls nulls = Nulls::Default;
    bool zeroDivisionIsMissing = false;
};

inline bool isText(const Number& value) {
    return value.kind == Number::Kind::Text;
}
// Only a number other than 0 is true.
bool isTrue(const Number& value);

// Add to Or, Share, Change and PercentGrowth.
Number twoOperands(Opcode opcode, const Number& a, const Number& b, const Modes& modes);
// WholePart, Negate, Magnitude, Not and IsNull.
Number oneOperand(Opcode opcode, const Number& a, const Modes& modes);
// ListMin, ListMax, ListAverage and ListMedian of the values that count; these move to the front of `values`.
Number listOfOperands(Opcode opcode, std::span<Number> values, const Modes& modes);

}  // namespace qmds
