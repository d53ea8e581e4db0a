/*
 * Tests how a category gets its value from a calculation over other categories, how ordered sets
 * hold categories, where measures can be allocated and which special categories can be shared.
 * Each test starts from the fixture's dimension of two regions and three cities and calls the
 * engine, which answers MessageId::None or the reason of a refusal. calculationOf builds token
 * lists directly, so the calculations under test don't depend on reading a text. Steps within a
 * test build on each other: moving one changes what later lines expect.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/categoryset.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/expr/calculation.h"
#include "builder/engine/model/tests/testsource.h"

namespace engine {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A calculation of these tokens, as the expression reader makes it; a category stands for itself.
struct TestToken {
    // Both constructors convert implicitly, so that one braced list can mix codes and categories,
    // as {salem, Plus, dallas} does.
    TestToken(TokenCode code) : code(code) {}
    TestToken(Ref<Category> category) : code(TokenCode::Item), category(category) {}
    TokenCode code;
    Ref<Category> category;
};
// Hangs an empty expression on a new calculation, then appends one token per list entry, so the
// tokens keep the order of the list.
Ref<Calculation> calculationOf(std::initializer_list<TestToken> tokens) {
    const Ref<Calculation> calculation = CalcCreate("...");
    const Ref<Expression> expression = make<Expression>();
    edit(calculation).expression = expression;
    for (const TestToken& part : tokens) {
        const Ref<ExpressionToken> token = make<ExpressionToken>();
        // The cast takes its type from the field itself, so it still fits when the declared type
        // of the field changes.
        edit(token).code = decltype(ExpressionToken::code)(part.code);
        // An operator such as Plus or Comma brings no category, and its token is left without an
        // item.
        if (part.category) edit(token).item = itemOf(part.category);
        tokensOf.addLast(expression, token);
    }
    return calculation;
}

class CalculatedTest : public testing::Test {
  protected:
    // An empty parent code means the top, directly below the primary drill path of the root. Any
    // other parent is looked up by its code and so has to be made before its children.
    Ref<Category> add(const char* parent, const char* levelName, const char* code) {
        const Ref<Category> above = *parent ? category(places, parent) : RootPrimaryDrill(places->root);
        return makeCategory({above, level(places, levelName)}, code, code);
    }

    // Members are initialised in the order of declaration, which matters here: the model must
    // stand before the dimension, and the regions before the cities that look them up.
    TestModel model;
    Ref<Dimension> places = makeDimension("Places", {"Region", "City"});
    Ref<Category> east = add("", "Region", "East"), west = add("", "Region", "West");
    Ref<Category> salem = add("East", "City", "Salem"), dallas = add("West", "City", "Dallas");
    Ref<Category> growth = add("East", "City", "Growth");
};

TEST_F(CalculatedTest, ACalculationIsCheckedAndTellsWhatItNames) {
    using enum TokenCode;
    // east has cities below it, and a category with children can't become a calculated one.
    EXPECT_EQ(CategoryCanChangeCalculated(east), MessageId::ParentToCalculated);
    struct Case {
        std::initializer_list<TestToken> tokens;
        bool good;
    };
    // Each list is checked as the calculation of growth. PercentGrowth accepts two cities but not
    // a city and a region. Share accepts salem with its parent east, but not with dallas, which
    // lies below West. The drill path of the root is refused as an operand.
    for (const Case& one :
         {Case{{PercentGrowth, Open, salem, Comma, dallas, Close}, true},
          Case{{PercentGrowth, Open, salem, Comma, east, Close}, false},  // not in one level
          Case{{Share, Open, salem, Comma, east, Close}, true}, Case{{Share, Open, salem, Comma, dallas, Close}, false},
          Case{{salem, Plus, growth}, false},  // itself
          Case{{salem, Plus, RootPrimaryDrill(places->root)}, false}})
        EXPECT_EQ(CalcVerification(places, calculationOf(one.tokens), growth) == MessageId::None, one.good);

    const Ref<Calculation> sum = calculationOf({salem, Plus, dallas});
    // From here on growth is calculated, and salem and dallas count as named in its definition;
    // the checks below look at that link from both ends.
    ASSERT_EQ(CategorySetExpVal(growth, {}, sum), MessageId::None);
    EXPECT_TRUE(CategoryIsCalculated(growth) && CategoryCanChangeCalculation(growth));
    EXPECT_EQ(CategoryExpVal(growth), sum);
    EXPECT_EQ(CategoryRefCalcCat(dallas), growth);
    EXPECT_EQ(CategoryCanChangeCalculated(dallas), MessageId::CategoryNamedInDefinition);
    EXPECT_TRUE(canEvaluate(places, growth));
    // Suppressing dallas makes it the suppressed operand reported for the sum. Clipping it goes
    // further: growth can't be evaluated any more.
    ASSERT_EQ(CategorySetSuppressed(dallas, true), MessageId::None);
    EXPECT_EQ(CategoryRefCalcCatSuppressed(sum), dallas);
    ASSERT_EQ(CategorySetClipped(dallas, true), MessageId::None);
    EXPECT_FALSE(canEvaluate(places, growth));

    // A circle through another calculated category.
    const Ref<Category> second = add("East", "City", "Second");
    // second is growth + salem, so giving growth the calculation {second} would lead from growth
    // to second and back. That is refused, and growth keeps its sum.
    ASSERT_EQ(CategorySetExpVal(second, {}, calculationOf({growth, Plus, salem})), MessageId::None);
    EXPECT_EQ(CategorySetExpVal(growth, {}, calculationOf({second})), MessageId::CalculationDefinitionInvalid);
    EXPECT_EQ(CategoryExpVal(growth), sum);

    // What it names is free again when it has another calculation, or goes.
    ASSERT_EQ(CategoryReplaceCalculation(growth, calculationOf({salem})), MessageId::None);
    EXPECT_EQ(CategoryCanChangeCalculated(dallas), MessageId::None);
    // Here the calculation that growth already has gets new content instead of being replaced. The
    // link must follow this way too: dallas is named again.
    ASSERT_EQ(CalculationSetExpVal(CategoryNextCalculation(growth, {}), calculationOf({dallas})), MessageId::None);
    EXPECT_EQ(CategoryRefCalcCat(dallas), growth);
    // second still names growth, so it is deleted before growth.
    ASSERT_EQ(CategoryDelete(second), MessageId::None);
    ASSERT_EQ(CategoryDelete(growth), MessageId::None);
    EXPECT_EQ(CategoryCanChangeCalculated(salem), MessageId::None);
    // An empty start asks for the first record, so a false answer means that no link between an
    // object and a calculation is left behind.
    EXPECT_FALSE(recordstore::nextRecord<ObjectCalculation>({}));
}

TEST_F(CalculatedTest, SetsKeepTheirOrderAndLoseDeletedCategories) {
    const auto members = [](Ref<CategorySet> set) {
        std::vector<Ref<Category>> all;
        // Starting from an empty member gives the first one, and an empty answer ends the walk.
        for (Ref<Category> member; (member = CategorySetNextCategory(set, member));) all.push_back(member);
        return all;
    };
    const Ref<CategorySet> set = CategorySetCreate({}, "Coast", 1);
    // salem is added twice; the second time changes neither the members nor their order.
    for (const Ref<Category> member : {salem, dallas, growth, salem}) CategorySetAddCategory(set, member);
    EXPECT_THAT(members(set), ElementsAre(salem, dallas, growth));
    CategorySetMoveCategory(set, growth, 0);
    EXPECT_THAT(members(set), ElementsAre(growth, salem, dallas));
    // A place far beyond the three members puts growth at the end.
    CategorySetMoveCategory(set, growth, 31001);
    EXPECT_THAT(members(set), ElementsAre(salem, dallas, growth));
    ASSERT_EQ(CategoryDelete(dallas), MessageId::None);
    EXPECT_THAT(members(set), ElementsAre(salem, growth));
    CategorySetSetLabel(set, "Shore");
    EXPECT_EQ(ItemGetIdent(CategorySetGetItmObj(set)), "Shore");
    // Being in a set doesn't outlast the set: once it is gone, salem may become calculated.
    CategorySetDelete(set);
    EXPECT_EQ(CategoryCanChangeCalculated(salem), MessageId::None);
}

TEST_F(CalculatedTest, MeasuresAreAllocatedWhereTheirDataArrives) {
    // Sales has a City column but Plan stops at Region. So Budget arrives at Region and Revenue at
    // City, which decides all answers below.
    makeQuery("Sales", {"Region", "City", "Revenue"});
    makeQuery("Plan", {"Region", "Budget"});
    const Ref<Measure> revenue = makeMeasure("Revenue", "Revenue"), budget = makeMeasure("Budget", "Budget");
    const Ref<Level> regions = level(places, "Region"), cities = level(places, "City");
    ASSERT_EQ(MeasureLeafLevel(budget, places), regions);
    // Each measure gives 2 at the level where its data arrives; budget gives 4 at City, which lies
    // below its own level.
    EXPECT_THAT((std::array{LevelDomainHilite(regions, budget), LevelDomainHilite(cities, budget),
                            LevelDomainHilite(cities, revenue)}),
                ElementsAre(2, 4, 2));
    // budget stops at Region, so it can be spread from there, in the proportions of revenue, which
    // reaches City. revenue itself needs no spreading from Region.
    EXPECT_TRUE(LevelCanAllocateMeasure(regions, budget) && LevelCanAllocateByMeasure(regions, revenue));
    EXPECT_FALSE(LevelCanAllocateMeasure(regions, revenue) || LevelCanAllocateMeasure(cities, budget));
    EXPECT_TRUE(CategoryCanAllocate(east));
    EXPECT_FALSE(CategoryCanAllocate(salem));

    ASSERT_EQ(LevelSetAllocation(regions, budget, revenue, AllocationType::Allocate), MessageId::None);
    EXPECT_EQ(LevelAllocationAlloMeasure(regions, budget), revenue);
    EXPECT_EQ(CategoryAllocationAlloMeasure(east, budget), revenue);  // from its level
    // A setting of the category's own comes before the one of its level.
    ASSERT_EQ(CategorySetAllocation(east, budget, {}, AllocationType::Constant), MessageId::None);
    EXPECT_EQ(CategoryAllocationType(east, budget), AllocationType::Constant);
    // Default is read back as Default, not as the Allocate that the level has.
    ASSERT_EQ(CategorySetAllocation(east, budget, {}, AllocationType::Default), MessageId::None);
    EXPECT_EQ(CategoryAllocationType(east, budget), AllocationType::Default);

    // What can't be is told, and leaves things as they were.
    EXPECT_EQ(LevelSetAllocation(regions, budget, {}, AllocationType::Allocate), MessageId::AllocationMeasureNeeded);
    // This call succeeds although Region can't allocate revenue: the setting is dropped again, the
    // host is told, and the type reads None.
    EXPECT_EQ(LevelSetAllocation(regions, revenue, {}, AllocationType::Constant), MessageId::None);
    EXPECT_TRUE(model.host.saw(MessageId::ObsoleteAllocationRemoved));
    EXPECT_EQ(LevelAllocationType(regions, revenue), AllocationType::None);
    EXPECT_EQ(LevelAllocationType(regions, budget), AllocationType::Allocate);
}

TEST_F(CalculatedTest, OnlySpecialsThatAddUpCanBeShared) {
    const Ref<Category> special = SpecialCreate(0, places->root);
    // east is an ordinary category, and only a special one is accepted here.
    EXPECT_EQ(CategoryEditShareCategory(salem, places, east), MessageId::ShareCategoryInvalid);
    EXPECT_EQ(CategoryEditShareCategory(salem, places, special), MessageId::None);
    ASSERT_EQ(CategorySetShareCategory(salem, special), MessageId::None);
    SpecialSettings settings = specialSettings(special);
    settings.rollup = false;
    // While salem shares special, special can't stop rolling up.
    EXPECT_EQ(SpecialOk(special, settings), MessageId::ShareTargetNeedsRollup);
    // Sharing by level takes the place of the shared category: the share of salem is now its
    // ancestor in Region. That frees special to give up its rollup, after which it can't be chosen
    // again.
    ASSERT_EQ(CategorySetShareLevel(salem, level(places, "Region")), MessageId::None);
    EXPECT_EQ(CategoryShare(salem), east);
    EXPECT_EQ(SpecialOk(special, settings), MessageId::None);
    EXPECT_EQ(CategoryEditShareCategory(salem, places, special), MessageId::ShareCategoryWithoutRollup);
    // City lies below the level of east, so it holds no ancestor to share.
    EXPECT_EQ(CategorySetShareLevel(east, level(places, "City")), MessageId::ShareLevelNotAncestor);
}

}  // namespace
}  // namespace engine
