// Rows of expressions over cells.
#include <random>

#include "dataserver/local/engine/tests/salescube.h"

using namespace local;
using namespace local::testing;
using namespace local::testing::sales;

namespace {

// Builds the byte program that the query call reads. An id is written as the Domain opcode and
// four bytes, lowest first; Query turns the ids before it into a value, and End closes an
// expression. The number of End instructions is also the number of results, so each expression
// needs exactly one.
class Expressions {
  public:
    Expressions& cell(std::initializer_list<QmdsId> ids) {
        for (const QmdsId id : ids) {
            bytes_.push_back(static_cast<std::uint8_t>(qmds::Opcode::Domain));
            for (int shift = 0; shift < 32; shift += 8) bytes_.push_back(static_cast<std::uint8_t>(id >> shift));
        }
        return then(qmds::Opcode::Query);
    }
    Expressions& then(qmds::Opcode opcode) {
        bytes_.push_back(static_cast<std::uint8_t>(opcode));
        return *this;
    }
    Expressions& end() {
        ++count_;
        return then(qmds::Opcode::End);
    }
    QmdsStatus run(SalesCube& cube, std::vector<QmdsValue>& values, std::uint16_t order = 0,
                   const QmdsId* context = nullptr, QmdsCancelCallback cancel = nullptr) {
        // The results are filled beforehand with marks that a test can recognise, so that entries
        // the call leaves alone show up.
        values.assign(count_, QmdsValue::absent(State::Skipped));
        positions.assign(count_, 77);
        ties.assign(count_, 77);
        return qmdsmvXQuery(cube.driver(), cube.connection(), context, bytes_.data(), count_, order, values.data(),
                            positions.data(), ties.data(), cancel);
    }

    std::vector<std::uint32_t> positions;
    std::vector<std::uint8_t> ties;

  private:
    std::vector<std::uint8_t> bytes_;
    std::uint32_t count_ = 0;
};

}  // namespace

TEST(CalculatedQuery, EvaluatesAndRanksItsExpressions) {
    SalesCube cube;
    Expressions all;
    all.cell({Tea}).end();
    // Within the quarter Ale has 80 and Tea 40, so the difference is 40 and ties with the first
    // expression.
    all.cell({Ale}).cell({Tea}).then(qmds::Opcode::Subtract).end();
    all.cell({Bread}).end();
    // Both cells name a measure of their own in place of the context's Sales: 10 in stock times 3
    // pieces make 30.
    all.cell({Tea, January, Stock}).cell({Tea, February, Pieces}).then(qmds::Opcode::Multiply).end();
    all.cell({77}).end();
    const QmdsId context[] = {Sales, Quarter, 0};
    std::vector<QmdsValue> values;
    ASSERT_EQ(all.run(cube, values, 2, context), 0) << cube.driver().error();
    const std::vector<double> sorted = {40, 40, 30, -9};
    for (std::size_t i = 0; i < sorted.size(); ++i) EXPECT_EQ(qmds::unpack(values[i]).toDouble(), sorted[i]);
    EXPECT_EQ(values[4].state, State::Error) << "a cell that isn't there";
    // The fourth expression, 30, comes before the third, -9, and the one that failed goes last. A
    // tie is marked at the second of two equal values.
    EXPECT_EQ(all.positions, (std::vector<std::uint32_t>{0, 1, 3, 2, 4}));
    EXPECT_EQ(all.ties, (std::vector<std::uint8_t>{0, 1, 0, 0, 0}));

    QmdsValue value;
    const QmdsId tea[] = {Tea, 0};
    EXPECT_EQ(qmdsmvQuery(cube.driver(), cube.connection(), tea, &value), 3) << "the context was for one query only";
}

TEST(CalculatedQuery, LeavesToOthersWhatItCantDoAndStopsWhenAsked) {
    SalesCube cube;
    std::vector<QmdsValue> values;
    // The first expression could be computed, yet one that can't be turns down the whole call
    // before any value is written.
    EXPECT_EQ(Expressions().cell({Sales}).end().cell({0xD0000001}).end().run(cube, values), 4);
    EXPECT_EQ(values[0].state, State::Skipped) << "nothing is written";
    EXPECT_EQ(Expressions()
                  .then(qmds::Opcode::RollupGroup)
                  .then({})
                  .then({})
                  .then({})
                  .then({})
                  .then(qmds::Opcode::Query)
                  .end()
                  .run(cube, values),
              4);
    EXPECT_EQ(Expressions().then(static_cast<qmds::Opcode>(200)).end().run(cube, values), 3);
    EXPECT_EQ(cube.driver().errorNumber(), Error::InvalidInstruction);
    // The callback asks to stop the first time it is called. Unlike a refused call, an interrupted
    // one does touch the values: they end up Unset rather than Skipped.
    EXPECT_EQ(Expressions().cell({Price}).end().run(cube, values, 0, nullptr, [] { return std::uint8_t{1}; }), 3);
    EXPECT_EQ(cube.driver().errorNumber(), Error::Interrupted);
    EXPECT_EQ(values[0].state, State::Unset);
}

// Random instructions run or are refused; behind them stands what ends any program.
TEST(CalculatedQuery, SurvivesRandomPrograms) {
    SalesCube cube;
    // The seed moves with the random seed of the test run, so repeated runs can try other
    // programs, and a failure can be repeated with the same seed.
    std::mt19937 random(11 + GTEST_FLAG_GET(random_seed));
    for (int i = 0; i < 3000; ++i) {
        std::vector<std::uint8_t> program;
        for (unsigned length = random() % 40; length > 0; --length) {
            // About a quarter of the instructions get a whole id behind them, mostly one that
            // exists, so that programs reach real cells instead of failing at their first lookup.
            const bool domain = random() % 4 == 0;
            program.push_back(static_cast<std::uint8_t>(domain ? 28 : random() % 70));
            if (!domain) continue;
            const QmdsId id = std::vector<QmdsId>{Tea, Sales, Quarter, Price, 0, 77}[random() % 6];
            for (int shift = 0; shift < 32; shift += 8) program.push_back(static_cast<std::uint8_t>(id >> shift));
        }
        // The call is told the number of expressions but not of bytes, so this tail also has to
        // supply the operands of an instruction that stands last.
        for (int end = 0; end < 64; ++end) program.push_back(static_cast<std::uint8_t>(end < 32 ? 0 : 1));
        QmdsValue values[2];
        const QmdsStatus status = qmdsmvXQuery(cube.driver(), cube.connection(), nullptr, program.data(), 2, 0, values,
                                               nullptr, nullptr, nullptr);
        // What a program computes is left open; it only has to come back with one of the known
        // results.
        EXPECT_TRUE(status == 0 || status == 3 || status == 4);
    }
}
