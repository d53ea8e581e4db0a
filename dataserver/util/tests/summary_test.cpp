/*
 * Checks how values are folded into totals, which rollups go together with a time state, and how
 * values are ranked. Summary takes values one at a time and gives its result at any point, while
 * rank sorts a whole list in place and reports where each value came from and whether it ties with
 * the one before. Both must keep numbers apart from states such as Missing or Denied, which never
 * count as numbers.
 */
#include "dataserver/util/summary.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "dataserver/util/qmdsut32.h"

namespace qmds {
namespace {

using testing::ElementsAre;

TEST(Summary, FoldsValuesByKind) {
    const QmdsValue missing = QmdsValue::absent(State::Missing);
    const QmdsValue skipped = QmdsValue::absent(State::Skipped);
    const QmdsValue denied = QmdsValue::absent(State::Denied);
    const QmdsValue overflow = QmdsValue::absent(State::Overflow);
    const QmdsValue zero{State::Zero, 0, ValueType::None, 0, 0};
    const auto number = [](std::int32_t value) { return QmdsValue::int32(value); };
    struct Case {
        const char* name;
        RollupKind kind;
        std::vector<QmdsValue> values;
        QmdsValue expected;
    };
    // Missing values are passed over: 5 + 2.50 is "750" with 2 decimals. The sum is kept exact
    // until it is asked for, so two times 2000000000 is a FLOAT64, but taking 2000000000 off again
    // gives an INT32. An error stays whatever follows, and Denied replaces Overflow because its
    // state is higher.
    const Case cases[] = {
        {"sum", RollupKind::Sum, {number(5), missing, QmdsValue::int32(250, 2)}, QmdsValue::int32(750, 2)},
        {"sum beyond INT32", RollupKind::Sum, {number(2000000000), number(2000000000)}, QmdsValue::float64(4e9)},
        {"exact before it is too large",
         RollupKind::Sum,
         {number(2000000000), number(2000000000), number(-2000000000)},
         number(2000000000)},
        {"smallest", RollupKind::Minimum, {number(5), zero, number(7)}, number(0)},
        {"largest", RollupKind::Maximum, {number(-5), number(-7)}, number(-5)},
        {"any", RollupKind::Any, {number(0), number(1), number(0)}, number(1)},
        {"all", RollupKind::All, {number(1), number(0), number(1)}, number(0)},
        {"last category", RollupKind::CategoryCount, {number(4), number(3)}, number(3)},
        {"nothing counted", RollupKind::Sum, {missing, skipped}, missing},
        {"the highest state stays", RollupKind::Sum, {number(5), denied, overflow, number(5)}, denied},
    };
    for (const Case& one : cases) {
        Summary summary(one.kind);
        for (const QmdsValue& value : one.values) summary.add(value);
        // compare looks at the value alone, for which 7.5 and 7.50 are the same; the type has to
        // be checked separately.
        EXPECT_EQ(compare(unpack(summary.value()), unpack(one.expected)), 0) << one.name;
        EXPECT_EQ(summary.value().type, one.expected.type) << one.name;
    }
    QmdsValue total = number(5);
    // A missing value is reported with 4 and leaves the total at 5. The next call passes the total
    // as its own addend and must read it before writing: 5 + 5 = 10.
    EXPECT_EQ(qmeIncrementSummaryValue(nullptr, &total, &missing, 1), 4);
    EXPECT_EQ(qmeIncrementSummaryValue(nullptr, &total, &total, 1), 1);
    EXPECT_EQ(total.asInt32(), 10);
    const QmdsValue missingAsZero{State::Number, ValueFromMissing, ValueType::Int32, 0, 0};
    EXPECT_EQ(qmeIncrementSummaryValue(nullptr, &total, &missingAsZero, 1), 1);
    EXPECT_EQ(total.flags, ValueFromMissing) << "a total tells that it lacks a value, even if its number is the same";
}

TEST(Rollups, CombineWithTime) {
    struct Case {
        std::uint16_t timeState, rollup;
        std::int16_t expected;
        int same = 1;
    };
    // An expected -1 means that the two can't be combined. Otherwise the result is the rollup to
    // use, which may be either side: 23 with 17 gives 17, while 21 with 1 gives 21.
    for (const Case& one : {Case{1, 2, 1, 0},
                            {1, 1, 1},
                            {0, 2, -1},
                            {0, 1, 1},
                            {23, 17, 17},
                            {1, 17, -1},
                            {3, 3, 3},
                            {3, 4, -1},
                            {21, 1, 21},
                            {23, 4, 4},
                            {10, 8, -1}}) {
        // 9 is neither of the two answers, so an accepted pair passes only if the function has
        // really written to same.
        std::uint8_t same = 9;
        EXPECT_EQ(qmeCheckTimeRollup(one.timeState, one.rollup, &same), one.expected)
            << one.timeState << ' ' << one.rollup;
        if (one.expected >= 0) {
            EXPECT_EQ(same, one.same) << one.timeState << ' ' << one.rollup;
        }
    }
    for (std::uint16_t kind = 0; kind < 24; ++kind) {
        // The numbers 7 to 9 and 16 are gaps between valid kinds, and the loop goes on to 23 to
        // check the refusals past 17.
        const bool valid = kind <= 6 || (kind >= 10 && kind <= 15) || kind == 17;
        EXPECT_EQ(qmeCheckRollup(kind), valid ? kind : -1);
    }
}

TEST(Ranking, KeepsTiesInOrderAndMissingLast) {
    const QmdsValue sint64{State::Number, 0, ValueType::Sint64, 0, QmeI64::of(-5).bits};
    // Positions 1 and 4 both hold 5, once as 50 with 1 decimal and once as a FLOAT64, so they tie
    // across types.
    const std::vector<QmdsValue> values = {
        QmdsValue::absent(State::Denied),  QmdsValue::int32(50, 1), QmdsValue::int32(7),
        QmdsValue::absent(State::Missing), QmdsValue::float64(5),   sint64};
    struct Case {
        Order order;
        std::vector<std::uint32_t> positions;
        std::vector<std::uint8_t> ties;
    };
    // Descending isn't the ascending order reversed: the tie stays 1 before 4, and Missing and
    // Denied remain at the end. A tie is marked at the second of the two, here the third place.
    for (const Case& one : {Case{Order::Ascending, {5, 1, 4, 2, 3, 0}, {0, 0, 1, 0, 0, 0}},
                            {Order::Descending, {2, 1, 4, 5, 3, 0}, {0, 0, 1, 0, 0, 0}}}) {
        std::vector<QmdsValue> ranked = values;
        std::vector<std::uint32_t> positions(values.size());
        std::vector<std::uint8_t> ties(values.size(), 9);
        rank(ranked, one.order, positions, ties);
        EXPECT_EQ(positions, one.positions);
        EXPECT_EQ(ties, one.ties);
        // The values move unchanged, byte for byte; 50 with 1 decimal must not come back as a
        // plain 5.
        for (std::size_t i = 0; i < ranked.size(); ++i)
            EXPECT_EQ(std::memcmp(&ranked[i], &values[positions[i]], sizeof(QmdsValue)), 0) << i;
    }
}

}  // namespace
}  // namespace qmds
