// Programs come from outside: whatever they hold, a query ends, and either answers or says what is wrong.
#include <random>

#include "dataserver/api/query/tests/queryfixture.h"

namespace {

class RandomPrograms : public QueryOnDriver {
  protected:
    using Bytes = std::vector<std::uint8_t>;

    std::uint32_t below(std::uint32_t limit) {
        return std::uniform_int_distribution<std::uint32_t>(0, limit - 1)(random);
    }

    Bytes anyBytes() {
        Bytes program(below(40));
        for (auto& byte : program) byte = static_cast<std::uint8_t>(below(256));
        return program;
    }

    // Instructions that may stand in such a program, mostly with operands that mean something, among sound pieces.
    Bytes anyInstructions(Kind kind) {
        static const char* const setPieces[] = {"children Drinks",
                                                "full subtree All 0",
                                                "descendants All Item",
                                                "domain Sales; query; evaluate",
                                                "domain Sales; query; sort 1",
                                                "domain Sales; query; push number 1; gt; filter",
                                                "push number 2; store value 1",
                                                "domain Sales; query; top count 1",
                                                "union",
                                                "distinct",
                                                "count",
                                                "children Ever; cross product",
                                                "store 3; load 3",
                                                "push text 0 0; push string a; match 0; filter"};
        static const char* const cellPieces[] = {"domain Tea; domain Sales; query", "push number 3; add", "is_null",
                                                 "rollup group Tea; rollup group Drinks; end rollup group; query"};
        const auto pieces = kind == Kind::CategorySet ? std::span<const char* const>(setPieces) : cellPieces;
        Bytes program;
        for (std::uint32_t i = below(9); i > 0; --i) {
            if (below(3) != 0) {
                const auto piece = assemble(pieces[below(static_cast<std::uint32_t>(pieces.size()))]);
                program.insert(program.end(), piece.begin(), piece.end() - 1);
                continue;
            }
            std::uint8_t opcode = 0;
            do opcode = static_cast<std::uint8_t>(below(161));
            while (!opcodeInfo(opcode).allowedIn(kind) || Opcode(opcode) == Opcode::End);
            program.push_back(opcode);
            for (const char* letter = opcodeInfo(opcode).operands; *letter != 0; ++letter) addOperand(*letter, program);
        }
        return program;
    }

    void addOperand(char letter, Bytes& program) {
        const auto put = [&](const auto& item) {
            const auto* first = reinterpret_cast<const std::uint8_t*>(&item);
            program.insert(program.end(), first, first + sizeof item);
        };
        const std::uint32_t ids[] = {0,
                                     shopcube::All,
                                     shopcube::Drinks,
                                     shopcube::Tea,
                                     shopcube::Gifts,
                                     shopcube::Sales,
                                     shopcube::Y1,
                                     shopcube::Item,
                                     0xFFFFFFFE,
                                     0xD0000001,
                                     below(UINT32_MAX)};
        switch (static_cast<OperandKind>(letter)) {
            case OperandKind::Byte:
                return put(static_cast<std::uint8_t>(below(10) == 0 ? below(256) : below(4)));
            case OperandKind::Text:
                return put(std::array<char, 3>{static_cast<char>('a' + below(26)), '*', 0});
            case OperandKind::Value:
                return put(QmdsValue{State(below(13)), static_cast<std::uint8_t>(below(256)), ValueType(below(6)),
                                     static_cast<std::uint16_t>(below(12)), below(1000)});
            case OperandKind::TextKind:
            case OperandKind::Measure:
            case OperandKind::Jump:
                return put(static_cast<std::uint16_t>(below(30)));
            case OperandKind::Number:
                return put(below(8));
            default:
                return put(ids[below(std::size(ids))]);
        }
    }

    // An operand that runs over the end finds one all the same.
    static Bytes closed(Bytes program) {
        program.insert(program.end(), 1, static_cast<std::uint8_t>(Opcode::End));
        program.insert(program.end(), 8, 0);
        program.insert(program.end(), 32, static_cast<std::uint8_t>(Opcode::End));
        return program;
    }

    static inline int steps;
    static std::uint8_t cancel() { return ++steps > 2000; }

    std::mt19937 random{20260107u + GTEST_FLAG_GET(random_seed)};
};
ON_ALL_DRIVERS(RandomPrograms);

TEST_P(RandomPrograms, EndWithAnAnswerOrAnError) {
    const int rounds = kind == DriverKind::Plain ? 6000 : 1500;
    int answers = 0;
    for (int i = 0; i < rounds; ++i) {
        steps = 0;
        const auto sets = closed(i % 4 == 0 ? anyBytes() : anyInstructions(Kind::CategorySet));
        QmdsCategorySet set;
        if (qmdsGetCategorySet(cube, sets.data(), below(128), cancel, &set) == StatusOk)
            ++answers;
        else
            ASSERT_NE(error(cube), Error::None);
        ASSERT_EQ(qmdsDestroyAllocatedObject(cube, 1, &set), StatusOk);

        QmdsQueryExResult result;
        const QmdsId measures[] = {shopcube::Sales, 0};
        qmdsQueryEx(cube, nullptr, sets.data(), below(UINT32_MAX), i % 2 == 0 ? measures : nullptr, &result);
        ASSERT_EQ(qmdsDestroyAllocatedObject(cube, 2, &result), StatusOk);

        const auto expression = closed(i % 4 == 0 ? anyBytes() : anyInstructions(Kind::CalculatedQuery));
        QmdsValue value;
        qmdsXQuery(cube, nullptr, expression.data(), 1, 0, &value, nullptr, nullptr, cancel);
    }
    EXPECT_GT(answers, rounds / 50);
}

}  // namespace
