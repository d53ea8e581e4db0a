// Puts byte code together for tests: code(2, 3, Opcode::Add) pushes two numbers, adds them and ends.
#pragma once

#include <vector>

#include "dataserver/util/opcodes.h"

namespace qmds {

// A vector of bytes in which put writes a value raw, as it lies in memory, while << writes an
// instruction. The type given to put therefore sets the width of an operand: a std::uint16_t takes
// 2 bytes.
struct Bytes : std::vector<std::uint8_t> {
    template <class T>
    Bytes& put(const T& value) {
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(&value);
        for (std::size_t i = 0; i < sizeof value; ++i) push_back(bytes[i]);
        return *this;
    }
    Bytes& operator<<(Opcode opcode) { return put(opcode); }
    Bytes& operator<<(const QmdsValue& value) { return put(Opcode::PushNumber).put(value); }
    Bytes& operator<<(int number) { return *this << QmdsValue::int32(number); }
    Bytes& operator<<(double number) { return *this << QmdsValue::float64(number); }
    Bytes& operator<<(State state) { return *this << QmdsValue::absent(state); }
    // The characters follow the opcode without a length; the zero byte at the end is what closes
    // the text.
    Bytes& operator<<(const char* text) {
        put(Opcode::PushText);
        for (; *text != 0; ++text) put(*text);
        return put('\0');
    }
    Bytes& operator<<(const Bytes& other) {
        insert(end(), other.begin(), other.end());
        return *this;
    }
};

// An opcode with its operand.
template <class T>
Bytes with(Opcode opcode, T operand) {
    // The operand goes through put, because << would turn a small integer into a PushNumber of its
    // own.
    return Bytes().put(opcode).put(operand);
}
inline Bytes measure(std::uint16_t index) {
    return with(Opcode::PushMeasure, index);
}

template <class... Parts>
Bytes part(const Parts&... parts) {
    // The fold appends from left to right; without parts the result is empty.
    Bytes bytes;
    (bytes << ... << parts);
    return bytes;
}
template <class... Parts>
Bytes code(const Parts&... parts) {
    return part(parts..., Opcode::End);
}

}  // namespace qmds
