// The check for empty rows and columns against a loop over single queries.
#include <gtest/gtest.h>

#include "dataserver/local/engine/tests/rowscube.h"

namespace local::testing {
namespace {

using Items = std::vector<std::vector<QmdsId>>;
using Answer = std::vector<std::uint8_t>;

// Lays out items as the call takes them: one offset more than there are items, then all ids in the
// same array. Items {101} and {102, 103} become 0, 1, 3, 101, 102, 103.
std::vector<std::uint32_t> packed(const Items& items) {
    std::vector<std::uint32_t> offsets{0}, ids;
    for (const auto& item : items) {
        ids.insert(ids.end(), item.begin(), item.end());
        offsets.push_back(static_cast<std::uint32_t>(ids.size()));
    }
    offsets.insert(offsets.end(), ids.begin(), ids.end());
    return offsets;
}

// One request that can be run with several options. first holds the columns and second the rows;
// context and fixed are lists with nothing but the closing 0.
struct Check {
    CubeConnection& cube;
    Items first, second;
    std::vector<QmdsId> context{0}, fixed{0};

    QmdsStatus run(const QmdsZeroCheckOptions& options, std::uint32_t axes, Answer& columns, Answer& rows) const {
        const QmdsZeroCheckCount firstCount{static_cast<std::uint32_t>(first.size()), 0},
            secondCount{static_cast<std::uint32_t>(second.size()), 0};
        columns.assign(first.size(), 2);  // whatever was in them doesn't count
        rows.assign(second.size(), 3);
        QmdsZeroCheckResult result{columns.data(), rows.data()};
        // The packed arrays are temporaries that live until the whole call has returned, so
        // nothing may keep pointers to them afterwards.
        return qmdsmvZeroCheck(&cube.context, cube.number, &options, axes, context.data(), fixed.data(), &firstCount,
                               packed(first).data(), &secondCount, packed(second).data(), &result);
    }
};

// The rule that the cube's answers are held against. A zero may come as its own state or as the
// number 0, and not applicable counts as missing. Any state not listed, such as an error, is not
// empty and keeps its row and column.
bool isEmpty(const QmdsValue& value, const QmdsZeroCheckOptions& options) {
    const qmds::Number number = qmds::unpack(value);
    switch (value.state) {
        case State::Zero:
            return options.zero != 0;
        case State::Number:
            return options.zero != 0 && number.toDouble() == 0;
        case State::Missing:
        case State::NotApplicable:
            return options.missing != 0;
        case State::DivisionByZero:
            return options.divisionByZero != 0;
        case State::Overflow:
            return options.overflow != 0;
        default:
            return false;
    }
}

TEST(ZeroCheck, GivesWhatALoopOverQueriesGives) {
    NewPath path;
    constexpr std::size_t FewRows = 25;  // most cells are empty
    const RowsCube source(*path, false, FewRows);
    ReadCube cube(*path);
    Check check{*cube, {}, {}};
    for (QmdsId product = 111; product < 118; ++product)
        for (const QmdsId measure : {1101u, 1103u, 1110u}) check.first.push_back({product, measure});
    // The items before it combine each of 7 products with each of 3 measures. This one fits no
    // such pattern, so the columns as a whole are not the combinations of a few lists.
    check.first.push_back({100, 1102});
    for (QmdsId place = 201; place <= 206; ++place)
        for (const QmdsId month : {310u, 311u, 312u}) check.second.push_back({place, month});

    // Each cell is queried once, and the values then serve all 15 * 3 = 45 checks below, as the
    // options don't change them.
    std::vector<std::vector<QmdsValue>> cells(check.first.size());
    for (std::size_t column = 0; column < cells.size(); ++column)
        for (const auto& row : check.second) {
            std::vector<QmdsId> ids = check.first[column];
            ids.insert(ids.end(), row.begin(), row.end());
            ids.push_back(0);
            ASSERT_EQ(qmdsmvQuery(&(*cube).context, (*cube).number, ids.data(), &cells[column].emplace_back()), 0);
        }

    std::size_t suppressed = 0;
    // Starts at 1 because a check with no kind of empty cell chosen is refused. Any nonzero option
    // counts as chosen, so the bare bits 2, 4 and 8 will do. Bit 1 of axes asks for columns, bit 2
    // for rows.
    for (std::uint32_t switches = 1; switches < 16; ++switches)
        for (std::uint32_t axes = 1; axes <= 3; ++axes) {
            const QmdsZeroCheckOptions options{switches & 1, switches & 2, switches & 4, switches & 8};
            Answer columns, rows;
            ASSERT_EQ(check.run(options, axes, columns, rows), 0) << (*cube).context.error.text;
            // An axis that wasn't asked for is expected to be 0 throughout, even where all its
            // cells are empty. An asked one starts as empty, and a single filled cell clears both
            // its column and its row.
            Answer expectedColumns(columns.size(), axes & 1 ? 2 : 0), expectedRows(rows.size(), axes & 2 ? 2 : 0);
            for (std::size_t column = 0; column < cells.size(); ++column)
                for (std::size_t row = 0; row < rows.size(); ++row)
                    if (!isEmpty(cells[column][row], options)) expectedColumns[column] = expectedRows[row] = 0;
            EXPECT_EQ(columns, expectedColumns) << switches << " " << axes;
            EXPECT_EQ(rows, expectedRows) << switches << " " << axes;
            suppressed += static_cast<std::size_t>(std::ranges::count(columns, 2) + std::ranges::count(rows, 2));
        }
    // Makes sure that something was found empty; otherwise answers of 0 everywhere would match as
    // well.
    EXPECT_GT(suppressed, 0u);
}

TEST(ZeroCheck, TakesNumbersThatAddUpToZeroForEmptyUnlessTold) {
    NewPath path;
    CubeBuild build(*path);
    build.dimension(10, 100);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    for (const QmdsId id : {101, 102}) build.category(id, 10, 100);
    build.measure(1101, qmds::RollupKind::Sum);
    // The rows of 101 cancel out to 0, while the single row of 102 is itself 0. Both cells show
    // the same value, and only the rows behind them differ.
    for (const int amount : {5, -5}) build.row({101}, {QmdsValue::int32(amount)});
    build.row({102}, {QmdsValue::int32(0)});
    build.commit();
    build.close();

    ReadCube cube(*path);
    const Check check{*cube, {{101}, {102}}, {{1101}}};
    const QmdsZeroCheckOptions zero{0, 0, 0, 1};
    Answer columns, rows;
    EXPECT_EQ(check.run(zero, 1, columns, rows), 0);
    EXPECT_EQ(columns, (Answer{2, 2}));
    (*cube).options |= Option::DisableMaxZeroSuppress;
    EXPECT_EQ(check.run(zero, 1, columns, rows), 0);
    // With the option set, 101 is kept since its rows hold 5 and -5; 102 has nothing but a zero
    // and stays empty.
    EXPECT_EQ(columns, (Answer{0, 2}));

    EXPECT_EQ(check.run({}, 1, columns, rows), 3) << "nothing to leave out";
    EXPECT_EQ((*cube).context.error.number, Error::InvalidArgument);
    // An unknown id in an item fails the whole check instead of counting as an empty cell.
    EXPECT_EQ((Check{*cube, {{101}, {77}}, {{1101}}}.run(zero, 1, columns, rows)), 3);
    EXPECT_EQ((*cube).context.error.number, Error::NotFound);
    (*cube).callbacks.push_back([](std::uint32_t, void*) -> std::uint8_t { return 0; });
    EXPECT_EQ(check.run(zero, 1, columns, rows), 3);
    EXPECT_EQ((*cube).context.error.number, Error::Interrupted);
    (*cube).callbacks.clear();
    (*cube).options |= Option::DisableZeroCheck;
    // The callback was removed first, so that an interruption can't be the reason. A check that is
    // switched off answers with its own status, not with the failure status 3.
    EXPECT_EQ(check.run(zero, 1, columns, rows), qmds::StatusNotSupported);
}

}  // namespace
}  // namespace local::testing
