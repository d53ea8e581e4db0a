/*
 * Checks how special categories are built, linked, walked and deleted, how their relative time
 * settings are validated, and how they take part in marking and cube inclusion. The tests share a
 * small tree, one year with two months, and an empty special beside it. Links add regular
 * categories to a special without taking them out of their hierarchy, while a special can itself
 * hold other specials. Refused operations are recognised by the answer they return, or by the
 * session's error where only a null reference comes back.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/expr/calculation.h"

namespace engine {
namespace {

using enum TimeAggregate;

// The members are built in the order of their declaration, and each needs those above it: the
// model comes first, then the dimension, its path, the year and its months. Moving one up would
// use an object that isn't there yet.
class SpecialTest : public testing::Test {
  protected:
    // A refused creation gives a null reference; the reason has to be fetched from the session's
    // error.
    Outcome refusal(Ref<Category> parent) { return SpecialCreate(0, parent) ? MessageId::None : session().error; }
    // Starts from the current settings and replaces just the relative time, so the special's other
    // settings are handed back unchanged.
    static Outcome setTime(Ref<Category> special, const RelativeTimeSettings& time) {
        SpecialSettings settings = specialSettings(special);
        settings.time = time;
        return SpecialOk(special, settings);
    }

    TestModel model;
    Ref<Dimension> time = makeDimension("Time", {"Year", "Month"});
    Ref<Category> path = RootPrimaryDrill(time->root);
    Ref<Category> year = makeCategory({path, level(time, "Year")}, "2024", "2024");
    Ref<Category> may = makeCategory({year, level(time, "Month")}, "May", "May");
    Ref<Category> june = makeCategory({year, level(time, "Month")}, "June", "June");
    Ref<Category> special = SpecialCreate(0, time->root);
};

TEST_F(SpecialTest, GathersRegularCategoriesAndOtherSpecials) {
    ASSERT_EQ(SpecialLinkPrimary(special, june), MessageId::None);
    // The third argument is the member to link before: June was linked first, yet May comes to
    // stand ahead of it.
    ASSERT_EQ(SpecialLinkPrimary(special, may, june), MessageId::None);
    EXPECT_EQ(treeOf(special), "May June");
    EXPECT_EQ(CategoryPrimaryParent(may), year);
    const Ref<Category> inner = SpecialCreate(0, special);
    EXPECT_TRUE(SpecialRollup(inner));
    EXPECT_EQ(SpecialMovePrimary(special, inner, june), MessageId::None);
    CategorySetLabel(inner, "Inner");
    EXPECT_EQ(treeOf(special), "May Inner(June)");
    // The first argument would go below the second. As inner already lies in special, the link
    // would close a loop.
    EXPECT_EQ(SpecialLinkSpecial(special, inner), MessageId::ConnectOnlyToAncestor);

    EXPECT_EQ(refusal(year), MessageId::RegularParentOfSpecial);
    // A calculated category and one with a relative time can't take specials below them; the
    // latter is refused for creating and for linking alike.
    ASSERT_EQ(CategorySetExpVal(may, {}, CalcCreate("1")), MessageId::None);
    EXPECT_EQ(refusal(may), MessageId::CalculatedWithRegularDescendants);
    ASSERT_EQ(setTime(inner, {.aggregate = Single}), MessageId::None);
    EXPECT_EQ(refusal(inner), MessageId::RelativeTimeParentOfSpecial);
    EXPECT_EQ(SpecialLinkSpecial(SpecialCreate(0, time->root), inner), MessageId::RelativeTimeParentOfSpecial);

    // What it held moves up; regular categories stay in their hierarchy.
    ASSERT_EQ(SpecialDelete(special), MessageId::None);
    EXPECT_EQ(CategoryParent(inner), time->root);
    EXPECT_EQ(treeOf(path), "2024(May June)");
}

TEST_F(SpecialTest, ComeOnceEachInTheirDimension) {
    const Ref<Category> inner = SpecialCreate(0, special), last = SpecialCreate(0, special),
                        other = SpecialCreate(0, time->root);
    // Now inner hangs below two parents, but the walk must still meet it once. The limit of 9 ends
    // the loop should the walk go round in circles.
    ASSERT_EQ(SpecialLinkSpecial(inner, other), MessageId::None);
    std::vector<Ref<Category>> all;
    for (Ref<Category> one; all.size() < 9 && (one = DimensionNextSpecial(time, one));) all.push_back(one);
    EXPECT_THAT(all, testing::ElementsAre(special, inner, last, other));
}

TEST_F(SpecialTest, RelativeTimesAreChecked) {
    // The lower rank belongs to the longer period. That is why Month as the context of a Year
    // target is refused below.
    LevelSetTimeRank(level(time, "Year"), 10);
    LevelSetTimeRank(level(time, "Month"), 30);
    struct Case {
        RelativeTimeSettings time;
        Outcome answer;
    };
    using enum MessageId;
    for (const Case& one : std::initializer_list<Case>{
             {{.runningPeriods = 1}, RelativeTimeWithoutType},
             {{.aggregate = Single, .targetLevel = "Day"}, TargetLevelInvalid},
             {{.aggregate = ToDate, .toDateLevel = "Day"}, ToDateLevelInvalid},
             {{.aggregate = Single, .contextLevel = "Day"}, ContextLevelInvalid},
             {{.aggregate = Single, .targetLevel = "Year", .contextLevel = "Month"}, ContextLevelInvalid},
             {{.aggregate = ToDate, .runningPeriods = 2}, RunningPeriodsNotAllowed},
             {{.aggregate = ToDate, .toDateLevel = "All Time"}, MessageId::None}})
        EXPECT_EQ(setTime(special, one.time), one.answer);
    // The last case was accepted and is still set. It also shows that a to-date period needn't be
    // a level of the dimension.
    EXPECT_EQ(SpecialGetToDateLevelName(special), "All Time");

    // A context without an offset means nothing; without any setting there is no relative time.
    ASSERT_EQ(setTime(special, {.aggregate = Single, .targetLevel = "Month", .contextLevel = "Year"}), MessageId::None);
    EXPECT_EQ(SpecialTargetLevel(special), level(time, "Month"));
    EXPECT_FALSE(SpecialContextLevel(special));
    ASSERT_EQ(setTime(special, {}), MessageId::None);
    EXPECT_EQ(SpecialAggregate(special), TimeAggregate::None);
    // With its only relative time cleared, the dimension drops its mark as well.
    EXPECT_FALSE(time->relativeTimes);
}

TEST_F(SpecialTest, BuildsTakeInWhatIsUsedAndShown) {
    ASSERT_EQ(SpecialLinkPrimary(special, may), MessageId::None);
    EXPECT_EQ(SpecialMarkUsed(SpecialCreate(0, time->root)), 4);  // empty
    EXPECT_EQ(SpecialMarkUsed(special), 1);
    edit(may).flags.cubeInclusion = 0;
    constexpr int NoOptimizing = 1;
    EXPECT_EQ(SpecialSetCubeInclusion(special, 0, NoOptimizing, false), 2);  // itself and its member
    EXPECT_EQ(SpecialSetCubeInclusion(special, 1, NoOptimizing, false), 0);
    EXPECT_EQ(special->flags.cubeInclusion, 4u);
}

}  // namespace
}  // namespace engine
