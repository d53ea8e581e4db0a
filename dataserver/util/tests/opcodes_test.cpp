/*
 * Checks the reader of compiled programs: how long each instruction is, which opcodes it refuses,
 * what operands it delivers and how it ends on cut input. The last test goes through the exported
 * functions that measure and evaluate expressions.
 */
#include "dataserver/util/opcodes.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "dataserver/util/qmdsut32.h"
#include "dataserver/util/tests/programbytes.h"

namespace qmds {
namespace {

// The operand lengths by which clients write category-set programs.
TEST(Opcodes, AreAsLongAsClientsWriteThem) {
    // Keys are operand bytes without the opcode itself. Opcodes that are neither listed nor
    // refused have no operands.
    const std::map<unsigned, std::vector<int>> byLength = {
        {2, {24, 25, 158, 160}},
        {14, {22}},
        {4, {28, 37, 100, 103, 105, 114, 115, 120, 150, 152}},
        {8, {101, 102, 104, 117, 118, 119, 151, 156, 157}},
        {1, {106, 108, 109, 124, 126, 128, 129, 143, 144, 145, 146, 147, 148, 149}},
        {6, {121, 154, 155, 159}},
    };
    std::map<int, unsigned> lengths;
    for (const auto& [length, opcodes] : byLength)
        for (const int opcode : opcodes) lengths[opcode] = length;
    const std::set<int> refused = {21, 35, 36, 39, 52, 53, 54, 55, 56, 57, 58, 59, 60, 61, 62, 64, 123, 125, 127, 130};
    for (int opcode = 0; opcode < 256; ++opcode) {
        if (opcode == 122 || opcode == 153) continue;  // hold texts, see below
        // 20 bytes exceed the longest instruction tested here, 1 + 14, so a refusal comes from the
        // opcode and not from the end of the data.
        std::vector<std::uint8_t> bytes(20, 1);
        bytes[0] = static_cast<std::uint8_t>(opcode);
        ProgramReader reader(bytes, Kind::CategorySet);
        // Besides the listed ones, 67 to 99 and everything above 160 are refused.
        const bool allowed = !refused.contains(opcode) && (opcode < 67 || opcode > 99) && opcode <= 160;
        ASSERT_EQ(reader.next(), allowed) << opcode;
        if (allowed) {
            // For an opcode without operands the map's [] yields 0, and the expected length is 1.
            EXPECT_EQ(reader.instruction().length, 1 + lengths[opcode]) << opcode;
        }
    }
}

TEST(Opcodes, GiveTheirOperands) {
    // The operands are a number, a text closed by a zero, a second number and a text kind. The
    // reader puts the text apart and the numbers in order, so 7, 5 and 2 (Label) are followed by
    // an unused 0.
    const Bytes find =
        with(Opcode::Find, std::uint32_t{7}).put('N').put('Y').put('\0').put(std::uint32_t{5}).put(TextKind::Label);
    const Bytes bytes = code(find, QmdsValue::int32(-3, 2));
    ProgramReader reader(bytes, Kind::CategorySet);
    ASSERT_TRUE(reader.next());
    EXPECT_EQ(reader.instruction().numbers, (std::array<std::uint32_t, 4>{7, 5, 2, 0}));
    EXPECT_EQ(reader.instruction().text, "NY");
    ASSERT_TRUE(reader.next());
    EXPECT_EQ(reader.instruction().position, find.size());
    EXPECT_EQ(reader.instruction().value.asInt32(), -3);
    // The third instruction is the end that code() appends; only after it does next() return false
    // without an error.
    ASSERT_TRUE(reader.next());
    EXPECT_FALSE(reader.next());
    EXPECT_EQ(reader.error(), Error::None);
    EXPECT_EQ(reader.position(), bytes.size());

    // However a program is cut, reading ends within it.
    for (std::size_t length = 0; length < bytes.size(); ++length) {
        // A copy of just the cut length, so that reading past the cut would leave the vector's
        // memory. Length 0 counts as malformed as well.
        const std::vector<std::uint8_t> cut(bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(length));
        ProgramReader part(cut, Kind::CategorySet);
        while (part.next()) {
        }
        EXPECT_EQ(part.error(), Error::MalformedExpression) << length;
    }
}

TEST(Opcodes, MeasureExpressions) {
    EXPECT_EQ(qmeGetExpressionLength(code().data()), 1u);
    EXPECT_EQ(qmeGetExpressionLength(code(measure(1), 5, Opcode::Add, with(Opcode::PushMeasureId, 9)).data()), 25u);
    // A length of 0 means that this is no measure expression, here for a category opcode and a
    // rollup group's end.
    EXPECT_EQ(qmeGetExpressionLength(code(with(Opcode::PushCategoryId, 9)).data()), 0u);
    EXPECT_EQ(qmeGetExpressionLength(code(Opcode::EndRollupGroup).data()), 0u);

    // By name, one expression after another takes its cells from the same list.
    const QmdsValue cells[] = {QmdsValue::int32(1), QmdsValue::int32(20), QmdsValue::int32(300)};
    QmeEvaluateContext context{};
    QmdsValue result;
    // Carried from call to call: the sum takes cells 0 and 1, 1 + 20 = 21, and leaves `next` at 2,
    // so the single query after it gets 300.
    std::uint32_t next = 0;
    const Bytes sum = code(Opcode::Query, Opcode::Query, Opcode::Add);
    EXPECT_EQ(qmeEvaluate(nullptr, sum.data(), nullptr, &result, &context, cells, &next, nullptr), 0);
    EXPECT_EQ(result.asInt32(), 21);
    EXPECT_EQ(qmeEvaluate(nullptr, code(Opcode::Query).data(), nullptr, &result, &context, cells, &next, nullptr), 0);
    EXPECT_EQ(result.asInt32(), 300);
    // The same program without a list of cells fails with 57.
    EXPECT_EQ(qmeEvaluate(nullptr, sum.data(), nullptr, &result, &context, nullptr, nullptr, nullptr), 57);
    // One context serves all the evaluations, so it is freed only after the last.
    qmeFreeEvaluateContext(&context);
}

}  // namespace
}  // namespace qmds
