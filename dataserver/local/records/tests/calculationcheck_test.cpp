/*
 * Builds small dimensions of categories that refer to each other by their programs, and checks
 * which error the calculation check gives and which category it names.
 */
#include "dataserver/local/records/calculationcheck.h"

#include <gtest/gtest.h>

#include "dataserver/local/tests/testcube.h"

namespace local::testing {
namespace {

TEST(CalculationCheck, FindsCyclesOnAPathOnly) {
    // Programs of the categories 1, 2 ...; 24 pushes the category whose id follows, 02 adds, 01 ends.
    const struct {
        // Program n belongs to category n, counted from 1. Ids take four bytes, lowest first, so
        // 2403000000 pushes category 3.
        std::vector<std::string> programs;
        Error error;
        // The category that the error names. In the second case 1 leads into the circle of 2 and 3
        // but isn't part of it, so 2 is named. In the third, 3 is reached by two ways, which is no
        // cycle.
        std::uint32_t detail;
    } cases[] = {
        {{"240100000001"}, Error::Cycle, 1},
        {{"240200000001", "240300000001", "240200000001"}, Error::Cycle, 2},
        {{"240200000024030000000201", "240300000001", "240400000001", ""}, Error::None, 0},
        {{"240200000024020000000201", ""}, Error::None, 0},
        {{"2402000000", ""}, Error::InvalidInstruction, 1},
        {{"ff01"}, Error::InvalidInstruction, 1},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.programs.front());
        DynamicCube cube;
        for (std::uint32_t id = 1; id <= test.programs.size(); ++id) {
            CategoryRecord category;
            category.id = id;
            category.dimension = 1;
            // An empty program makes an ordinary category, with neither flag nor code.
            if (!test.programs[id - 1].empty()) {
                category.flags = qmds::FlagCalculated;
                ASSERT_DONE(cube->texts.insert(id, TextKind::ByteCode, test.programs[id - 1]));
            }
            ASSERT_DONE(cube->categories.insert(category));
        }
        const auto checked = checkCalculation(*cube, 1);
        EXPECT_EQ(errorOf(checked), test.error);
        EXPECT_EQ(checked ? 0 : checked.error().detail, test.detail);
    }
}

}  // namespace
}  // namespace local::testing
