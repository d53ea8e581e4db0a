// Every function of the byte code, as programs written by hand and the values they must give.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "dataserver/util/program.h"

namespace qmds {
namespace {

// Puts a program together; operands follow their opcode.
struct Bytes : std::vector<std::uint8_t> {
    template <class T>
    Bytes& put(const T& value) {
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(&value);
        insert(end(), bytes, bytes + sizeof value);
        return *this;
    }
    Bytes& operator<<(Opcode opcode) { return put(opcode); }
    Bytes& operator<<(const QmdsValue& value) { return put(Opcode::PushNumber).put(value); }
    Bytes& operator<<(int number) { return *this << QmdsValue::int32(number); }
    Bytes& operator<<(double number) { return *this << QmdsValue::float64(number); }
    Bytes& operator<<(State state) { return *this << QmdsValue::absent(state); }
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

template <class... Parts>
Bytes code(const Parts&... parts) {
    Bytes bytes;
    (bytes << ... << parts);
    return bytes << Opcode::End;
}

Outcome run(const Bytes& bytes, const Inputs& inputs = {}) {
    const auto program = Program::decode(bytes, Kind::Expression);
    Outcome outcome;
    if (!program) {
        outcome.status = program.error();
        return outcome;
    }
    static thread_local Evaluator evaluator;
    return evaluator.run(*program, inputs);
}

std::string show(const Outcome& outcome) {
    const QmdsValue value = outcome.value;
    if (outcome.status != Error::None && outcome.status != Error::ResultStands)
        return "error " + std::to_string(static_cast<int>(outcome.status));
    if (value.state != State::Number) return "state " + std::to_string(static_cast<int>(value.state));
    char text[64];
    if (value.type == ValueType::Int32)
        std::snprintf(text, sizeof text, value.decimals == 0 ? "%d" : "%d/%d", value.asInt32(), value.decimals);
    else
        std::snprintf(text, sizeof text, "%.10gf", value.asFloat64());
    return text;
}

struct Case {
    const char* name;
    Bytes bytes;
    const char* expected;  // integers "5", with decimals "125/2", FLOAT64 "2.5f", else "state n" or "error n"
};

TEST(Evaluator, GivesTheValueOfEveryFunction) {
    using enum Opcode;
    const QmdsValue price = QmdsValue::int32(1250, 2);  // 12.50
    const QmdsValue zero{State::Zero, 0, ValueType::None, 0, 99};
    const Case cases[] = {
        {"add", code(2, 3, Add), "5"},
        {"a stored zero is 0", code(zero, 3, Add), "3"},
        {"sums keep the larger decimals", code(price, 3, Add), "1550/2"},
        {"products add their decimals", code(price, QmdsValue::int32(15, 1), Multiply), "18750/3"},
        {"mixed types", code(price, 0.5, Add), "13f"},
        {"subtract", code(2, 3, Subtract), "-1"},
        {"too large for 32 bits", code(2000000000, 2000000000, Add), "4000000000f"},
        {"divide", code(price, 5, Divide), "2.5f"},
        {"divide by zero", code(5, 0, Divide), "state 3"},
        {"divide by zero counts as missing", code(IgnoreDivideByZero, 5, 0, Divide), "state 2"},
        {"overflow", code(1e300, 1e300, Multiply), "state 4"},
    };
    for (const Case& one : cases) EXPECT_EQ(show(run(one.bytes)), one.expected) << one.name;
}

}  // namespace
}  // namespace qmds
