/*
 * Sends value expressions through qmdsXQuery and compares values, ranks and ties with the figures
 * of a small shop cube. The fixture joins the expressions into one block of programs and turns the
 * answer, or the failure, into a single string. The later tests call the exported functions
 * directly, to reach a driver that handles groups differently and one that has no vector queries.
 */
#include "dataserver/api/query/tests/queryfixture.h"

namespace {

using namespace shopcube;

class CalculatedQuery : public QueryOnDriver {
  protected:
    // Expressions separated by "|".
    std::string run(const std::string& expressions, std::uint16_t order = 0, const QmdsId* context = nullptr,
                    QmdsCancelCallback cancel = nullptr) {
        std::vector<std::uint8_t> program;
        std::istringstream parts(expressions);
        std::uint32_t count = 0;
        // Each part is assembled by itself and so gets its own End, which separates it from the
        // next one; the query is told just how many there are.
        for (std::string part; std::getline(parts, part, '|'); ++count) {
            const auto bytes = assemble(part);
            program.insert(program.end(), bytes.begin(), bytes.end());
        }
        std::vector<QmdsValue> values(count);
        std::vector<std::uint32_t> positions(count);
        std::vector<std::uint8_t> ties(count);
        if (qmdsXQuery(cube, context, program.data(), count, order, values.data(), positions.data(), ties.data(),
                       cancel) != StatusOk)
            return failure();
        std::string answer;
        for (std::uint32_t i = 0; i < count; ++i) {
            answer += (i > 0 ? " " : "") + describe(values[i]);
            // With an order, a value is followed by "@" and the place of its expression in the
            // input, from 0, and by "t" for a tie.
            if (order != 0) answer += "@" + std::to_string(positions[i]) + (ties[i] != 0 ? "t" : "");
        }
        return answer;
    }
};
ON_ALL_DRIVERS(CalculatedQuery);

constexpr char ThreeCells[] =
    "domain Tea; domain Sales; query|domain Bread; domain Sales; query|domain Salt; domain Sales; query";

// Order 1 sorts upwards with the null last: "-1@1 10@0 -@2" puts the second expression first.
// Order 2 sorts downwards, and of two equal values the later one has the tie mark: Ale's 8 times 2
// ties with 16. An add without operands spoils its own value alone, while 10 / 2 beside it still
// gives 5. An expression that leaves a set fails the whole call.
TEST_P(CalculatedQuery, ComputesAndRanksExpressions) {
    const QmdsId context[] = {Y1, 0};
    EXPECT_EQ(run(ThreeCells), "10 -1 -");
    EXPECT_EQ(run(ThreeCells, 0, context), "9 -2 -");
    EXPECT_EQ(run(ThreeCells), "10 -1 -");  // the context was for that query only
    EXPECT_EQ(run(ThreeCells, 1), "-1@1 10@0 -@2");
    EXPECT_EQ(run("domain Ale; domain Sales; query; push number 2; multiply|push number 16|push number 3", 2),
              "16@0 16@1t 3@2");
    EXPECT_EQ(run("domain Tea; domain Sales; query; domain Tea; domain Costs; query; divide|add"), "5 state8");
    EXPECT_EQ(run("children Tea"), "error 48");
}

// Categories that stand for one; what they have in common counts once.
TEST_P(CalculatedQuery, AnswersRollupGroups) {
    EXPECT_EQ(run("rollup group Tea; rollup group Bread; end rollup group; domain Sales; query"), "9");
    EXPECT_EQ(run("rollup group Tea; rollup group Drinks; rollup group Tea; end rollup group; domain Sales; query"),
              "26");
    // Without an end instruction the group closes at the next domain, and 9 plus 1 gives 10.
    EXPECT_EQ(run("rollup group Tea; rollup group Bread; domain Sales; query; push number 1; add"), "10");
}

// A driver that makes no category of a group, but tells which members count.
TEST_F(QueryTest, AddsUpTheMembersThatTheDriverNames) {
    setting("Quellmark Server - Testcubes", "Library", driverPath("te"));
    const auto demo = open("Testcubes;demo");
    ASSERT_NE(demo, 0) << explain(0);
    // This cube has its own ids, so the names are mapped here instead of coming from the fixture.
    const auto program = Assembler({{"Root", 11}, {"Tea", 12}, {"Ale", 13}, {"Sales", 22}})
                             .assemble("rollup group Tea; rollup group Root; end rollup group; domain Sales; query");
    QmdsValue value;
    ASSERT_EQ(qmdsXQuery(demo, nullptr, program.data(), 1, 0, &value, nullptr, nullptr, nullptr), StatusOk);
    EXPECT_EQ(describe(value), "7");
}

TEST_F(QueryTest, VectorQueriesNeedADriverThatHasThem) {
    // Each list ends with 0 and the list of lists with null. Two products by one measure need two
    // values.
    const QmdsId products[] = {Tea, Ale, 0}, measures[] = {Sales, 0};
    const QmdsId* const lists[] = {products, measures, nullptr};
    QmdsValue values[2];
    EXPECT_EQ(qmdsVQuery(cube, lists, values), StatusFailed);
    EXPECT_EQ(error(cube), Error::VectorQueryMissing);
}

}  // namespace
