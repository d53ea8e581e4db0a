// What the filters of user classes leave of a cube's cells.
#include <gtest/gtest.h>

#include "dataserver/local/engine/tests/rowscube.h"

namespace local::testing {
namespace {

enum Class : QmdsId { NoFirstMonths = 61, NoGroup, Open };

// Class by class the categories whose rows it leaves out.
const std::map<QmdsId, std::vector<QmdsId>> Filters = {
    {NoFirstMonths, {311, 321, 205}}, {NoGroup, {120, 201}}, {Open, {}}};

// Runs while RowsCube builds the cube, so the filters are there before it is read.
void addClasses(CubeBuild& build) {
    const std::uint32_t open = qmds::RightOpen;
    for (const auto& [id, categories] : Filters) {
        build.done(qmdsmvInsertClass(build.driver(), build.connection(), id, &open));
        std::vector<QmdsId> list = categories;
        // The list ends with 0. For Open it is nothing but that 0, which sets no filter.
        list.push_back(0);
        build.done(qmdsmvSetUserClassFilters(build.driver(), build.connection(), id, list.data()));
    }
}

TEST(RowMask, ClassesSeeWhatTheirFiltersLeave) {
    // A class alone, two that both filter, one joined by a class without a filter, and no class at
    // all. With {NoGroup, Open} everything must be visible.
    const std::vector<std::vector<QmdsId>> unions = {
        {NoFirstMonths}, {NoGroup}, {NoFirstMonths, NoGroup}, {NoGroup, Open}, {}};
    for (const bool partitioned : {false, true}) {
        NewPath path;
        RowsCube source(*path, partitioned, 4000, {1101, 1105, 1108}, addClasses);
        // The full rows are kept because `source.rows` is cut down anew for each set of classes,
        // and source.expected() is asked after that.
        const auto all = source.rows;
        ReadCube cube(*path);
        for (const auto& classes : unions) {
            useClasses(*cube, classes);
            // A class leaves a row out as soon as one of the row's categories lies under one of
            // the class's filters.
            const auto leavesOut = [&](QmdsId one, const RowsCube::Row& row) {
                return std::ranges::any_of(Filters.at(one), [&](QmdsId filtered) {
                    return std::ranges::any_of(row.categories, [&](QmdsId id) { return source.isBelow(filtered, id); });
                });
            };
            source.rows = all;
            // A row goes only when every class leaves it out: with both filters in force, one
            // under 311 and 120 goes, one under 311 alone stays. The test for an empty list is
            // needed because all_of is true for no classes and would drop every row.
            std::erase_if(source.rows, [&](const RowsCube::Row& row) {
                return !classes.empty() &&
                       std::ranges::all_of(classes, [&](QmdsId one) { return leavesOut(one, row); });
            });
            for (const MeasureUnderTest& measure : source.measures)
                for (const std::vector<QmdsId>& cell :
                     {std::vector<QmdsId>{}, {110}, {112, 202}, {120, 310}, {320}, {190, 204, 312}}) {
                    // A query is the cell's categories, the measure and a closing 0, such as 112,
                    // 202, 1101, 0. The empty cell asks for the measure's total.
                    std::vector<QmdsId> asked = cell;
                    asked.insert(asked.end(), {measure.id, 0});
                    QmdsValue value;
                    ASSERT_EQ(qmdsmvQuery(&(*cube).context, (*cube).number, asked.data(), &value), 0);
                    // 120 is itself a filter of NoGroup, so with that class alone the cell is
                    // denied instead of being worked out from the rows left. Any second class here
                    // can still see it.
                    const bool shutOut = classes == std::vector<QmdsId>{NoGroup} && !cell.empty() && cell[0] == 120;
                    const QmdsValue expected =
                        shutOut ? QmdsValue::absent(State::Denied) : source.expected(measure, cell);
                    expectSame(value, expected,
                               std::to_string(measure.id) + " of " + std::to_string(asked[0]) + ", classes " +
                                   std::to_string(classes.empty() ? 0 : classes[0]) + (partitioned ? ", parts" : ""));
                    constexpr std::uint8_t ShutOut = 0x40;
                    EXPECT_EQ((value.flags & ShutOut) != 0, shutOut);
                }
        }
    }
}

// In cubes that are made so, a total tells nothing when a part of it may not be seen.
TEST(RowMask, DeniesCellsThatHaveHiddenRows) {
    for (const bool partitioned : {false, true}) {
        NewPath path;
        // The flag is what turns hidden rows from being passed over into a denial of the whole
        // cell.
        const RowsCube source(*path, partitioned, 400, {1101, 1105, 1108, 1114, 1117, 1118, 1121}, addClasses,
                              {.categories = {}, .rows = {}, .flags = qmds::CreatePropagateInaccessible});
        ReadCube cube(*path);
        ASSERT_EQ(qmdsmvSetUserClass(&(*cube).context, (*cube).number, "", NoFirstMonths), 0);
        for (const std::vector<QmdsId>& cell :
             {std::vector<QmdsId>{}, {110}, {112, 202, 312}, {190, 204, 312}, {112, 310}, {113, 203, 310}, {190, 320}})
            for (const MeasureUnderTest& measure : source.measures) {
                // A row counts when it lies under all of the cell's categories and under any one
                // filter of the class. For the empty cell the first condition is always true, so
                // one hidden row anywhere denies the total.
                const bool isHidden = std::ranges::any_of(source.rows, [&](const RowsCube::Row& row) {
                    const auto lies = [&](QmdsId id) {
                        return std::ranges::any_of(row.categories,
                                                   [&](QmdsId filed) { return source.isBelow(id, filed); });
                    };
                    return std::ranges::all_of(cell, lies) && std::ranges::any_of(Filters.at(NoFirstMonths), lies);
                });
                std::vector<QmdsId> asked = cell;
                asked.insert(asked.end(), {measure.id, 0});
                QmdsValue value;
                ASSERT_EQ(qmdsmvQuery(&(*cube).context, (*cube).number, asked.data(), &value), 0);
                expectSame(
                    value, isHidden ? QmdsValue::absent(State::Denied) : source.expected(measure, cell),
                    std::to_string(measure.id) + " of " + std::to_string(asked[0]) + (partitioned ? ", parts" : ""));
            }

        const QmdsId products[] = {100, 110, 111, 112, 113, 121, 0}, months[] = {300, 310, 311, 312, 313, 322, 0},
                     measures[] = {1101, 1105, 1114, 1117, 0};
        const QmdsId* const lists[] = {products, months, measures, nullptr};
        // 6 products, 6 months and 4 measures make 144 values; the closing zeros of the lists
        // aren't counted.
        std::vector<QmdsValue> many(std::size_t{6} * 6 * 4);
        ASSERT_EQ(qmdsmvVQuery(&(*cube).context, (*cube).number, lists, many.data()), 0);
        for (std::size_t i = 0; i < many.size(); ++i) {
            // The last list runs fastest. For i = 77, 77 / 24 is 3, 77 / 4 % 6 is 1 and 77 % 4 is
            // 1: product 112, month 310, measure 1105.
            const QmdsId cell[] = {products[i / 24], months[i / 4 % 6], measures[i % 4], 0};
            QmdsValue single;
            ASSERT_EQ(qmdsmvQuery(&(*cube).context, (*cube).number, cell, &single), 0);
            // Compares all bytes, flags and any padding included, so a query for many cells must
            // fill each value exactly as a single one does.
            EXPECT_EQ(std::memcmp(&single, &many[i], sizeof single), 0) << cell[0] << " " << cell[1] << " " << cell[2];
        }
    }
}

}  // namespace
}  // namespace local::testing
