// What the filters of user classes leave of a cube's cells.
#include <gtest/gtest.h>

#include "dataserver/local/engine/tests/rowscube.h"

namespace local::testing {
namespace {

enum Class : QmdsId { NoFirstMonths = 61, NoGroup, Open };

// Class by class the categories whose rows it leaves out.
const std::map<QmdsId, std::vector<QmdsId>> Filters = {
    {NoFirstMonths, {311, 321, 205}}, {NoGroup, {120, 201}}, {Open, {}}};

void addClasses(CubeBuild& build) {
    const std::uint32_t open = qmds::RightOpen;
    for (const auto& [id, categories] : Filters) {
        build.done(qmdsmvInsertClass(build.driver(), build.connection(), id, &open));
        std::vector<QmdsId> list = categories;
        list.push_back(0);
        build.done(qmdsmvSetUserClassFilters(build.driver(), build.connection(), id, list.data()));
    }
}

TEST(RowMask, ClassesSeeWhatTheirFiltersLeave) {
    const std::vector<std::vector<QmdsId>> unions = {
        {NoFirstMonths}, {NoGroup}, {NoFirstMonths, NoGroup}, {NoGroup, Open}, {}};
    for (const bool partitioned : {false, true}) {
        NewPath path;
        RowsCube source(*path, partitioned, 4000, {1101, 1105, 1108}, addClasses);
        const auto all = source.rows;
        ReadCube cube(*path);
        for (const auto& classes : unions) {
            std::vector<QmdsId> ids = classes;
            const QmdsClassUnion inForce{static_cast<std::uint16_t>(ids.size()), ids.data(), nullptr};
            ASSERT_EQ(qmdsmvSetUserClassUnion(&(*cube).context, (*cube).number, &inForce), 0);
            const auto leavesOut = [&](QmdsId one, const RowsCube::Row& row) {
                return std::ranges::any_of(Filters.at(one), [&](QmdsId filtered) {
                    return std::ranges::any_of(row.categories, [&](QmdsId id) { return source.isBelow(filtered, id); });
                });
            };
            source.rows = all;
            std::erase_if(source.rows, [&](const RowsCube::Row& row) {
                return !classes.empty() &&
                       std::ranges::all_of(classes, [&](QmdsId one) { return leavesOut(one, row); });
            });
            for (const MeasureUnderTest& measure : source.measures)
                for (const std::vector<QmdsId>& cell :
                     {std::vector<QmdsId>{}, {110}, {112, 202}, {120, 310}, {320}, {190, 204, 312}}) {
                    std::vector<QmdsId> asked = cell;
                    asked.insert(asked.end(), {measure.id, 0});
                    QmdsValue value;
                    ASSERT_EQ(qmdsmvQuery(&(*cube).context, (*cube).number, asked.data(), &value), 0);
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

}  // namespace
}  // namespace local::testing
