/*
 * Generates years, months, weeks and days below the drill path of a time dimension and compares
 * the category codes and flags with the expected ones. The constructor sets up the levels and the
 * calendar; each test then calls generate with its own range and reads the tree through below or
 * treeOf. Two tests break the run off, one by an answer and one by an abort, and check that the
 * session wants a back out and the path is empty.
 */
#include "builder/engine/dimension/dategeneration.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/dimension/treeedit.h"

namespace engine {
namespace {

using enum DateFunction;

// Years, months, weeks and days, which want all dates; weeks start on Monday.
class DateGenerationTest : public testing::Test {
  protected:
    DateGenerationTest() {
        edit(time).time = true;
        edit(time).workDays = 0x3E;  // Monday to Friday
        // The levels are appended in this order, so weeks stand below months and a week can be
        // split between two of them.
        for (const auto& [name, function] : std::initializer_list<std::pair<const char*, DateFunction>>{
                 {"Year", Year}, {"Month", Month}, {"Week", Week}, {"Day", Day}}) {
            const Ref<Level> added = addLevel(time, name);
            edit(added).dateFunction = function;
            edit(added).dateGeneration = DateGeneration::All;
        }
        edit(drillPart(path)).yearStart = 20040101;
        edit(drillPart(path)).weekStart = 1;
    }
    Outcome generate(std::uint32_t from, std::uint32_t to) {
        return generateDates(path, level(time, "Year"), from, to, path);
    }
    static std::string below(Ref<Category> parent) {
        std::string codes;
        // A null link asks for the first kid, and the null after the last kid ends the loop.
        for (Ref<CategoryLink> link; (link = ParentNextKidRef(parent, link));)
            codes += (codes.empty() ? "" : " ") + CategoryGetCode(link->child);
        return codes;
    }

    TestModel model;
    Ref<Dimension> time = makeDimension("Time");
    Ref<Category> path = RootPrimaryDrill(time->root);
};

TEST_F(DateGenerationTest, WeeksAreSplitBetweenMonths) {
    ASSERT_EQ(generate(20040301, 20040406), MessageId::None);
    EXPECT_EQ(below(path), "2004");
    EXPECT_EQ(below(category(time, "2004")), "200403 200404");
    EXPECT_EQ(below(category(time, "200403")), "20040301 20040308 20040315 20040322 20040329");
    const Ref<Category> march = category(time, "20040329"), april = category(time, "20040401");
    EXPECT_TRUE(march->flags.splitWeek && april->flags.splitWeek);
    EXPECT_FALSE(category(time, "20040322")->flags.splitWeek);
    // The week from Monday 29 March to Sunday 4 April 2004 has 3 days in March and 4 in April.
    // Both parts take the code of their first day, so the second is 20040401.
    EXPECT_EQ(CategoryKidCount(march), 3u);
    EXPECT_EQ(CategoryKidCount(april), 4u);
    // Days off are made too, but suppressed: 0x3E sets bits 1 to 5 and lacks bit 0 for Sunday.
    EXPECT_TRUE(CategorySuppressed(ParentFindKeyKid(april, "20040404")));  // a Sunday
    EXPECT_FALSE(CategorySuppressed(ParentFindKeyKid(april, "20040402")));
}

TEST_F(DateGenerationTest, ASecondRunMakesNothingNew) {
    ASSERT_EQ(generate(20040101, 20040331), MessageId::None);
    const std::string tree = treeOf(path);
    const std::uint32_t count = DimensionCategoryCount(time);
    // The second run has to find the categories of the first; doubles would show in the tree and
    // in the count.
    ASSERT_EQ(generate(20040101, 20040331), MessageId::None);
    EXPECT_EQ(treeOf(path), tree);
    EXPECT_EQ(DimensionCategoryCount(time), count);
}

TEST_F(DateGenerationTest, TheUserCanRefuseVeryManyDates) {
    model.host.answer(MessageId::ManyDateCategories, {Answer::No});
    {
        // The counting lives until the end of the block, so it is in force for this run alone.
        const DateCounting counting(5000);
        EXPECT_EQ(generate(20040101, 20091231), MessageId::DateGenerationCancelled);
    }
    EXPECT_TRUE(session().backOut);
    EXPECT_EQ(below(path), "");
}

TEST_F(DateGenerationTest, TheUserCanStopIt) {
    model.host.abortAt(3);
    EXPECT_EQ(generate(20040101, 20091231), MessageId::Cancelled);
    EXPECT_TRUE(session().backOut);
    EXPECT_EQ(below(path), "");
}

}  // namespace
}  // namespace engine
