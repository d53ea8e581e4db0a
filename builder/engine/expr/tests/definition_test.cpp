/*
 * Runs expressions over a small dimension and compares the categories that come of them. Most
 * tests go through define, which types and checks a text, stores it in the definition and applies
 * it to the dimension; tree then writes the whole hierarchy as one string. Sets have to exist in
 * the definition before a text names them, as names are looked up while the text is typed.
 */
#include "builder/engine/expr/calculationdefinition.h"

#include <gtest/gtest.h>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/expr/tests/typed.h"

namespace engine {
namespace {

// Places: East (Boston, Salem) and West (Dallas, Reno).
class CalculationDefinitions : public testing::Test {
  protected:
    // The members are already made when this runs, so the dimension has its levels and only the
    // categories are added.
    CalculationDefinitions() {
        const Ref<Category> path = RootPrimaryDrill(places->root);
        for (const auto& [region, cities] : std::initializer_list<std::pair<const char*, std::array<const char*, 2>>>{
                 {"East", {"Boston", "Salem"}}, {"West", {"Dallas", "Reno"}}}) {
            const Ref<Category> parent = makeCategory({path, level(places, "Region")}, region, region);
            for (const char* city : cities) makeCategory({parent, level(places, "City")}, city, city);
        }
    }

    Ref<Object> object(std::string_view name) const {
        // An empty set asks for the first one, and an empty answer ends the loop. Sets come before
        // levels and levels before categories, so a set hides a level of the same name.
        for (Ref<CategorySet> set; (set = CalcDefNextCategorySet(definition, set));)
            if (CategorySetGetLabel(set) == name) return set;
        if (const Ref<Level> found = level(places, name)) return found;
        return category(places, name);
    }
    Outcome define(std::string_view text) const {
        const Ref<Calculation> calculation =
            typed::calculation(text, [this](std::string_view name) { return object(name); });
        // Only notes a failure and goes on, so the outcome of storing or applying is still
        // returned to the test.
        EXPECT_NE(CalculationCheck(calculation, ObjectType::Dimension), ValueKind::Null) << text;
        const Outcome error = CalcDefSetExpVal(definition, calculation);
        return error == MessageId::None ? DimensionApplyCalcDef(places, definition) : error;
    }
    std::string tree() const { return treeOf(RootPrimaryDrill(places->root)); }

    // Must stay the first member: it is built before the dimension and the definition and outlives
    // both.
    TestModel model;
    Ref<Dimension> places = makeDimension("Places", {"Region", "City"});
    Ref<CalculationDefinition> definition = DimensionAddCalcDef(0, places);
};

// The tree as the constructor builds it; equality shows that no calculated category is left.
constexpr std::string_view Untouched = "East(Boston Salem) West(Dallas Reno)";

TEST_F(CalculationDefinitions, MakeCalculatedCategories) {
    const Ref<CategorySet> set = CalcDefAddCategorySet(definition, "Set");
    for (const char* city : {"Boston", "Salem"}) CategorySetAddCategory(set, category(places, city));
    struct Case {
        std::string_view text, tree;
    };
    // A difference lands beside its two operands, under East. A set or level gives several
    // categories: "change" makes one for each region, and the last "share" pairs each of the four
    // cities with its own region.
    for (const auto& [text, expected] : std::initializer_list<Case>{
             {"Boston - Salem", "East(Boston Salem \"Boston\" - \"Salem\") West(Dallas Reno)"},
             {"average ( catset ( Set ) )", "East(Boston Salem average ( \"Boston\" , \"Salem\" )) West(Dallas Reno)"},
             {"change ( level ( City ) )",
              "East(Boston Salem change ( \"Boston\" , \"Salem\" )) West(Dallas Reno change ( \"Dallas\" , \"Reno\" "
              "))"},
             {"share ( catset ( Set ) , East )",
              "East(Boston Salem) West(Dallas Reno) share ( \"Boston\" , \"East\" ) share ( \"Salem\" , \"East\" )"},
             {"share ( level ( City ) , level ( Region ) )",
              "East(Boston Salem) West(Dallas Reno) share ( \"Boston\" , \"East\" ) share ( \"Salem\" , \"East\" ) "
              "share ( \"Dallas\" , \"West\" ) share ( \"Reno\" , \"West\" )"}}) {
        EXPECT_EQ(define(text), MessageId::None) << text;
        EXPECT_EQ(tree(), expected);
    }
    // The next definition takes the categories of the one before; without one, none are left.
    EXPECT_FALSE(CalcDefCanGroup(definition));
    EXPECT_EQ(CalcDefSetExpVal(definition, {}), MessageId::None);
    EXPECT_EQ(tree(), Untouched);
    EXPECT_TRUE(CalcDefCanGroup(definition));
}

TEST_F(CalculationDefinitions, FollowTheirSets) {
    const Ref<CategorySet> set = CalcDefAddCategorySet(definition, "Set");
    CategorySetAddCategory(set, category(places, "Boston"));
    ASSERT_EQ(define("share ( catset ( Set ) , East )"), MessageId::None);
    const auto share = [this](const char* city) {
        return category(places, "share ( \"" + std::string(city) + "\" , \"East\" )");
    };
    // Kept to compare by identity later: a share that was removed and made again under the same
    // name would not pass.
    const Ref<Category> boston = share("Boston");
    ASSERT_TRUE(boston);
    CategorySetAddCategory(set, category(places, "Salem"));
    // Each change of the set is closed with this call before the shares are looked at.
    EXPECT_EQ(ApplicationFinishUserAct(), MessageId::None);
    EXPECT_EQ(share("Boston"), boston);  // stays as it was
    EXPECT_TRUE(share("Salem"));
    CategorySetRemoveCategory(set, category(places, "Boston"));
    EXPECT_EQ(ApplicationFinishUserAct(), MessageId::None);
    EXPECT_FALSE(share("Boston"));
    ASSERT_EQ(DimensionRemoveCalcDef(definition), MessageId::None);
    EXPECT_EQ(tree(), Untouched);
    // Starting from nothing, this asks for the first token in the store. None may be left once the
    // definition is gone.
    EXPECT_FALSE(recordstore::nextRecord<ExpressionToken>({}));
}

TEST_F(CalculationDefinitions, ThatCantWorkAreRefused) {
    EXPECT_EQ(define("Boston + Dallas"), MessageId::CalculationDefinitionInvalid);  // no common parent
    // Unlike the case above, this one is stored and applied without an error. That it can't work
    // shows only in the message to the host and in the unchanged tree.
    EXPECT_EQ(define("share ( East , Boston )"), MessageId::None);
    EXPECT_TRUE(model.host.saw(MessageId::CalculationCategoryUnrelated));
    EXPECT_EQ(tree(), Untouched);
}

TEST_F(CalculationDefinitions, HaveNamesOfTheirOwn) {
    const Ref<CalculationDefinition> other = DimensionAddCalcDef(0, places);
    EXPECT_EQ(CalcDefOk(definition, "Shares", true), MessageId::None);
    // A blank at the end doesn't make a name different, and a name of blanks alone counts as none.
    EXPECT_EQ(CalcDefOk(other, "Shares ", false), MessageId::CalculationNameTaken);
    EXPECT_EQ(CalcDefOk(other, " ", false), MessageId::CalculationNameNeeded);
    EXPECT_FALSE(CalcDefGroup(other));
    // A definition may keep its own name; only another one's is taken.
    EXPECT_EQ(CalcDefOk(definition, "Shares", true), MessageId::None);

    const Ref<CategorySet> first = CalcDefAddCategorySet(definition), second = CalcDefAddCategorySet(definition);
    EXPECT_EQ(CategorySetGetLabel(second), "Set 2");
    CalcDefRemoveCategorySet(definition, first);
    // The lowest free number is used again: with "Set 1" removed and "Set 2" still there, the new
    // set is 1, not 3.
    EXPECT_EQ(CategorySetGetLabel(CalcDefAddCategorySet(definition)), "Set 1");
}

}  // namespace
}  // namespace engine
