// Categories as programs make, move, calculate and find them.
#include "builder/modelaccess/allocation.h"
#include "builder/modelaccess/search.h"
#include "builder/modelaccess/tests/checks.h"

namespace modelaccess {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class Categories : public testing::Test {
  protected:
    LwCategory category(const char* code) const { return products.findCategory(code); }

    TestModel test;
    LwDimension products = test.model.dimensions().find("Products");
    LwCategory tents = category("Tents"), dome = category("Dome"), bags = category("Bags");
};

TEST_F(Categories, AreMadeWithWhatWasChosen) {
    Edit<LwCategory> edit = tents.newCategory(products.levels().find("Product"), category("Tunnel"));
    edit->label = "Igloo";
    edit->shortName = "I";
    edit->statuses = {{products.views().find("Only tents"), ViewStatus::Suppressed}};
    const LwCategory igloo = edit.update();
    EXPECT_THAT(names(tents.children()), testing::Contains("Igloo"));
    EXPECT_EQ(igloo.level().name(), "Product");
    EXPECT_EQ(igloo.dimension(), products);
    EXPECT_EQ(products.views().find("Only tents").status(igloo), ViewStatus::Suppressed);
    EXPECT_FALSE(edit->code.empty());

    Edit<LwCategory> twin = tents.newCategory(products.levels().find("Product"));
    twin->code = "Dome";
    const std::string before = test.text();
    const LwError refused = failureOf([&] { twin.update(); });
    EXPECT_EQ(refused.number, MessageId::CategoryCodeTaken);
    EXPECT_EQ(test.text(), before);
}

TEST_F(Categories, MoveAsAWhole) {
    dome.moveBelow(bags);
    EXPECT_EQ(dome.parent(), bags);
    dome.moveBelow(tents, category("Tunnel"));
    EXPECT_EQ(dome.parent(), tents);
    EXPECT_NE(dome.canMoveBelow(category("Tunnel")), MessageId::None);
    EXPECT_EQ(dome.canMoveBelow(bags), MessageId::None);
    EXPECT_THAT(failureOf([&] { tents.moveToLevel(products.levels().find("Colour")); }).text, HasSubstr("LW"));

    const LwCategory favourites = products.specials()[0];
    favourites.connect(category("Tunnel"));
    EXPECT_EQ(favourites.children().count(), 3u);
    favourites.removeMember(category("Tunnel"));
    EXPECT_EQ(favourites.children().count(), 2u);
}

TEST_F(Categories, SpecialsMoveAmongThemselves) {
    const auto special = [](Edit<LwCategory> edit, const char* code) {
        edit->code = code;
        return edit.update();
    };
    const LwCategory one = special(products.newSpecial(), "One"), two = special(products.newSpecial(), "Two"),
                     inner = special(one.newSpecial(), "Inner");
    inner.moveBelow(two);
    EXPECT_EQ(inner.parents().all(), std::vector{two});
    EXPECT_EQ(failureOf([&] { two.moveBelow(inner); }).number, MessageId::ConnectOnlyToAncestor);
    EXPECT_EQ(failureOf([&] { two.moveBelow(tents); }).number, MessageId::OperationNotAllowed);
    inner.moveBelow(products.root(), one);
    EXPECT_EQ(inner.parents().all(), std::vector{products.root()});
    dome.moveBelow(two);
    EXPECT_EQ(dome.parent(), tents);
    EXPECT_EQ(two.children().all(), std::vector{dome});
}

TEST_F(Categories, HaveStatesThatHoldInAllCubes) {
    const LwCategory summer = category("Summer");
    summer.setSuppressed(true);
    EXPECT_TRUE(summer.isSuppressed());
    EXPECT_EQ(failureOf([&] { tents.setSuppressed(true); }).number, MessageId::SuppressedWithPartition);
    summer.setFiltered(true);
    EXPECT_TRUE(summer.isFiltered());

    const LwCategory works = test.model.dimensions().find("Staff").findCategory("Works");
    EXPECT_TRUE(works.canChangeSubdimension());
    works.endSubdimension();
    EXPECT_EQ(works.categoryKind(), CategoryKind::Parent);
    EXPECT_FALSE(tents.canChangeSubdimension());  // drill paths meet below it
    EXPECT_EQ(dome.depth(products.primaryDrillDown()), 3u);
}

TEST_F(Categories, CalculationsSayWhatIsWrong) {
    Edit<LwCategory> edit = tents.newCategory(products.levels().find("Product"));
    edit->label = "Ratio";
    edit->expression = "\"Dome\" / ";
    EXPECT_FALSE(failureOf([&] { edit.verify(); }).text.empty());
    edit->expression = "\"Dome\" / \"Tunnel\"";
    const LwCategory ratio = edit.update();
    EXPECT_TRUE(ratio.isCalculated());
    EXPECT_TRUE(ratio.canChangeCalculation());
    EXPECT_EQ(edit->expression, "\"Dome\" / \"Tunnel\"");
    EXPECT_FALSE(edit->format.empty());  // the one that fits the calculation

    edit->format = "0.0";
    edit->formatDecimals = 2;
    edit.update();
    EXPECT_EQ(edit->format, "0.0");
    EXPECT_EQ(edit->formatDecimals, 2u);
    edit->expression.clear();
    const LwError refused = failureOf([&] { edit.update(); });
    EXPECT_EQ(refused.number, MessageId::CalculationDefinitionInvalid);
    EXPECT_THAT(refused.text, HasSubstr("Ratio"));
    EXPECT_TRUE(ratio.isCalculated());
}

TEST_F(Categories, DefinitionsMakeThemFromSets) {
    const std::string before = test.text();
    {
        const Savepoint savepoint(test.model);
        const LwCalcDef mean = products.addCalculation("Mean");
        const LwCategorySet set = mean.addSet("Both"), unused = mean.addSet();
        EXPECT_EQ(unused.name(), "Set 1");
        Edit<LwCalcDef> edit(mean);
        edit->expression = "average ( catset ( \"Both\" ) )";
        EXPECT_EQ(failureOf([&] { edit.update(); }).number, MessageId::CategorySetEmpty);
        set.addCategory(dome);
        set.addCategory(category("Tunnel"));
        set.moveCategory(category("Tunnel"), 0);
        EXPECT_THAT(names(set.categories()), ElementsAre("Tunnel", "Dome"));
        unused.addCategory(dome);
        edit.update();
        mean.removeUnreferencedSets();
        EXPECT_THAT(names(mean.sets()), ElementsAre("Both"));
        std::size_t made = 0;
        for (const CategoryRow& row : products.walk()) made += row.generated && row.category.calculation() == mean;
        EXPECT_EQ(made, 1u);
    }
    EXPECT_EQ(test.text(), before);
}

TEST_F(Categories, WalksTellTheTree) {
    std::string tree;
    for (const CategoryRow& row : tents.walk())
        tree += std::string(row.depth, ' ') + std::string(row.name()) + (row.calculated ? " *\n" : "\n");
    EXPECT_EQ(tree, " Dome\n Tunnel\n Share of tents *\n");
    std::vector<std::string> from;
    for (const CategoryRow& row : tents.rows(1)) from.emplace_back(row.code);
    EXPECT_THAT(from, ElementsAre("Tunnel", "Share of tents"));
}

TEST_F(Categories, AreFoundForthAndBack) {
    CategorySearch search({.text = "t", .dimension = products});
    EXPECT_EQ(failureOf([&] { search.previous(); }).number, MessageId::NoPreviousMatch);
    const LwCategory first = search.next(), second = search.next();
    EXPECT_NE(first, second);
    EXPECT_EQ(search.previous(), first);
    const LwError end = failureOf([&] {
        for (;;) search.next();
    });
    EXPECT_EQ(end.number, MessageId::SearchFinished);
    EXPECT_THAT(end.text, HasSubstr("'t'"));
    CategorySearch whole({.text = "tent", .match = CategorySearch::Match::Whole});
    EXPECT_EQ(failureOf([&] { whole.next(); }).number, MessageId::SearchFoundNothing);
    CategorySearch wildcards({.text = "tu*l", .match = CategorySearch::Match::Wildcards, .dimension = products});
    EXPECT_EQ(wildcards.next().name(), "Tunnel");
    EXPECT_EQ(failureOf([&] { wildcards.next(); }).number, MessageId::SearchFinished);
}

TEST_F(Categories, AllocationsChangeOnlyWhereTheyDiffer) {
    const LwMeasure cost = test.model.measures().find("Cost"), revenue = test.model.measures().find("Revenue");
    EXPECT_EQ(allocation(tents, cost), (Allocation{cost, AllocationType::Allocate, revenue}));
    EXPECT_EQ(allocationText(tents, allocation(tents, cost)), "Revenue");
    EXPECT_EQ(allocationText(products, {cost}), "Constant (default)");
    EXPECT_THAT(allocationChoices(tents, cost), testing::Not(testing::Contains(cost)));
    test.host.changes.clear();
    setAllocations(tents, allocations(tents));
    EXPECT_THAT(test.host.changes, IsEmpty());
    const Allocation wanted{cost, AllocationType::Allocate, revenue};
    setAllocation(products, wanted);
    EXPECT_EQ(allocation(products, cost), wanted);
    const std::string before = test.text();
    EXPECT_EQ(failureOf([&] { setAllocation(dome, wanted); }).number, MessageId::OperationNotAllowed);
    EXPECT_EQ(test.text(), before);
}

}  // namespace
}  // namespace modelaccess
