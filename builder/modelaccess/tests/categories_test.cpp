// Categories as programs make, move, calculate and find them.
#include "builder/modelaccess/allocation.h"
#include "builder/modelaccess/search.h"
#include "builder/modelaccess/tests/checks.h"

namespace modelaccess {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Each test gets a fixture of its own, so a category moved or suppressed in one test is back in
// place for the next.
class Categories : public testing::Test {
  protected:
    LwCategory category(const char* code) const { return products.findCategory(code); }

    // The order of these members matters: they are initialised from top to bottom, products is
    // read from test.model, and category() looks in products. Moving products below the handles
    // would make them use it before it exists.
    TestModel test;
    LwDimension products = test.model.dimensions().find("Products");
    LwCategory notebooks = category("Notebooks"), lined = category("Lined"), pens = category("Pens");
};

TEST_F(Categories, AreMadeWithWhatWasChosen) {
    // newCategory() returns an Edit to be filled in. The category handle comes from update(), and
    // only then can the checks below look for Pocket among the children of notebooks.
    Edit<LwCategory> edit = notebooks.newCategory(products.levels().find("Product"), category("Sketchbook"));
    edit->label = "Pocket";
    edit->shortName = "I";
    edit->statuses = {{products.views().find("Only notebooks"), ViewStatus::Suppressed}};
    const LwCategory pocket = edit.update();
    EXPECT_THAT(names(notebooks.children()), testing::Contains("Pocket"));
    EXPECT_EQ(pocket.level().name(), "Product");
    EXPECT_EQ(pocket.dimension(), products);
    EXPECT_EQ(products.views().find("Only notebooks").status(pocket), ViewStatus::Suppressed);
    // No code was chosen above, so this one was supplied by update(), which writes what it settled
    // back into the edit.
    EXPECT_FALSE(edit->code.empty());

    Edit<LwCategory> twin = notebooks.newCategory(products.levels().find("Product"));
    twin->code = "Lined";
    // The text is taken after newCategory() and just before update(), so the comparison below
    // covers the refused update alone. The code Lined already belongs to a sibling, and the
    // refusal has to leave the model's text unchanged.
    const std::string before = test.text();
    const LwError refused = failureOf([&] { twin.update(); });
    EXPECT_EQ(refused.number, MessageId::CategoryCodeTaken);
    EXPECT_EQ(test.text(), before);
}

TEST_F(Categories, MoveAsAWhole) {
    lined.moveBelow(pens);
    EXPECT_EQ(lined.parent(), pens);
    lined.moveBelow(notebooks, category("Sketchbook"));
    EXPECT_EQ(lined.parent(), notebooks);
    // canMoveBelow() answers with the message that stands in the way, and None means that the move
    // is allowed.
    EXPECT_NE(lined.canMoveBelow(category("Sketchbook")), MessageId::None);
    EXPECT_EQ(lined.canMoveBelow(pens), MessageId::None);
    EXPECT_THAT(failureOf([&] { notebooks.moveToLevel(products.levels().find("Colour")); }).text, HasSubstr("LW"));

    const LwCategory favourites = products.specials()[0];
    // Connecting adds a member to the special category, from two children to three, and
    // removeMember() takes the same one out again.
    favourites.connect(category("Sketchbook"));
    EXPECT_EQ(favourites.children().count(), 3u);
    favourites.removeMember(category("Sketchbook"));
    EXPECT_EQ(favourites.children().count(), 2u);
}

TEST_F(Categories, SpecialsMoveAmongThemselves) {
    // Takes the Edit by value, so the temporary that newSpecial() returns can be handed straight
    // in.
    const auto special = [](Edit<LwCategory> edit, const char* code) {
        edit->code = code;
        return edit.update();
    };
    // Declarators are initialised from left to right, so one exists by the time inner is made
    // below it.
    const LwCategory one = special(products.newSpecial(), "One"), two = special(products.newSpecial(), "Two"),
                     inner = special(one.newSpecial(), "Inner");
    inner.moveBelow(two);
    // The only parent is now two: moving a special category replaces its old parent one instead of
    // adding a second.
    EXPECT_EQ(inner.parents().all(), std::vector{two});
    // Since inner now lies below two, this move would close a circle.
    EXPECT_EQ(failureOf([&] { two.moveBelow(inner); }).number, MessageId::ConnectOnlyToAncestor);
    EXPECT_EQ(failureOf([&] { two.moveBelow(notebooks); }).number, MessageId::OperationNotAllowed);
    inner.moveBelow(products.root(), one);
    EXPECT_EQ(inner.parents().all(), std::vector{products.root()});
    // An ordinary category moved below a special one is only connected there: lined becomes a
    // child of two, while parent() still gives notebooks.
    lined.moveBelow(two);
    EXPECT_EQ(lined.parent(), notebooks);
    EXPECT_EQ(two.children().all(), std::vector{lined});
}

TEST_F(Categories, HaveStatesThatHoldInAllCubes) {
    const LwCategory fountain = category("Fountain");
    fountain.setSuppressed(true);
    EXPECT_TRUE(fountain.isSuppressed());
    // Suppressing worked for fountain, but notebooks is refused, so the answer depends on the
    // category and not just on the call.
    EXPECT_EQ(failureOf([&] { notebooks.setSuppressed(true); }).number, MessageId::SuppressedWithPartition);
    fountain.setFiltered(true);
    EXPECT_TRUE(fountain.isFiltered());

    const LwCategory works = test.model.dimensions().find("Staff").findCategory("Works");
    EXPECT_TRUE(works.canChangeSubdimension());
    // Ending the subdimension leaves the category in place as an ordinary parent.
    works.endSubdimension();
    EXPECT_EQ(works.categoryKind(), CategoryKind::Parent);
    EXPECT_FALSE(notebooks.canChangeSubdimension());  // drill paths meet below it
    EXPECT_EQ(lined.depth(products.primaryDrillDown()), 3u);
}

TEST_F(Categories, CalculationsSayWhatIsWrong) {
    Edit<LwCategory> edit = notebooks.newCategory(products.levels().find("Product"));
    edit->label = "Ratio";
    // The division has no right-hand side. verify() reports that without creating anything, so the
    // same edit can be corrected and then updated.
    edit->expression = "\"Lined\" / ";
    EXPECT_FALSE(failureOf([&] { edit.verify(); }).text.empty());
    edit->expression = "\"Lined\" / \"Sketchbook\"";
    const LwCategory ratio = edit.update();
    EXPECT_TRUE(ratio.isCalculated());
    EXPECT_TRUE(ratio.canChangeCalculation());
    EXPECT_EQ(edit->expression, "\"Lined\" / \"Sketchbook\"");
    EXPECT_FALSE(edit->format.empty());  // the one that fits the calculation

    // The edit stays usable after update(): this second call changes the existing Ratio. A format
    // set by hand is kept over the one that was picked for it.
    edit->format = "0.0";
    edit->formatDecimals = 2;
    edit.update();
    EXPECT_EQ(edit->format, "0.0");
    EXPECT_EQ(edit->formatDecimals, 2u);
    // A calculated category can't lose its expression this way. The refusal names the category,
    // and ratio is still calculated afterwards.
    edit->expression.clear();
    const LwError refused = failureOf([&] { edit.update(); });
    EXPECT_EQ(refused.number, MessageId::CalculationDefinitionInvalid);
    EXPECT_THAT(refused.text, HasSubstr("Ratio"));
    EXPECT_TRUE(ratio.isCalculated());
}

TEST_F(Categories, DefinitionsMakeThemFromSets) {
    const std::string before = test.text();
    {
        // Leaving the block destroys the savepoint, which undoes the calculation, its sets and the
        // category made from them. The closing comparison must therefore stand outside the braces.
        const Savepoint savepoint(test.model);
        const LwCalcDef mean = products.addCalculation("Mean");
        // A set made without a name is numbered, and the named set beside it doesn't count: the
        // result is Set 1, not Set 2.
        const LwCategorySet set = mean.addSet("Both"), unused = mean.addSet();
        EXPECT_EQ(unused.name(), "Set 1");
        Edit<LwCalcDef> edit(mean);
        edit->expression = "average ( catset ( \"Both\" ) )";
        // The expression refers to Both, which has no categories yet. The edit keeps its
        // expression, so the later update() succeeds once the set is filled.
        EXPECT_EQ(failureOf([&] { edit.update(); }).number, MessageId::CategorySetEmpty);
        set.addCategory(lined);
        set.addCategory(category("Sketchbook"));
        // Positions count from 0, so Lined, Sketchbook becomes Sketchbook, Lined.
        set.moveCategory(category("Sketchbook"), 0);
        EXPECT_THAT(names(set.categories()), ElementsAre("Sketchbook", "Lined"));
        // With a member in it, this set is removed below because no expression refers to it, not
        // because it is empty.
        unused.addCategory(lined);
        edit.update();
        mean.removeUnreferencedSets();
        EXPECT_THAT(names(mean.sets()), ElementsAre("Both"));
        std::size_t made = 0;
        // The condition adds 1 or 0 per row, which counts the generated categories that belong to
        // mean. Two categories in the set still give a single average.
        for (const CategoryRow& row : products.walk()) made += row.generated && row.category.calculation() == mean;
        EXPECT_EQ(made, 1u);
    }
    EXPECT_EQ(test.text(), before);
}

TEST_F(Categories, WalksTellTheTree) {
    std::string tree;
    // The walk starts with the children, at depth 1, so each line is indented by one space and
    // notebooks itself doesn't appear.
    for (const CategoryRow& row : notebooks.walk())
        tree += std::string(row.depth, ' ') + std::string(row.name()) + (row.calculated ? " *\n" : "\n");
    EXPECT_EQ(tree, " Lined\n Sketchbook\n Share of notebooks *\n");
    std::vector<std::string> from;
    // The argument is the index of the first row wanted: 1 skips Lined.
    for (const CategoryRow& row : notebooks.rows(1)) from.emplace_back(row.code);
    EXPECT_THAT(from, ElementsAre("Sketchbook", "Share of notebooks"));
}

TEST_F(Categories, AreFoundForthAndBack) {
    CategorySearch search({.text = "t", .dimension = products});
    // Nothing has been found yet, so there is no match to step back to.
    EXPECT_EQ(failureOf([&] { search.previous(); }).number, MessageId::NoPreviousMatch);
    const LwCategory first = search.next(), second = search.next();
    EXPECT_NE(first, second);
    EXPECT_EQ(search.previous(), first);
    const LwError end = failureOf([&] {
        // Only the exception from next() ends this loop, and failureOf() hands it back as the
        // result.
        for (;;) search.next();
    });
    EXPECT_EQ(end.number, MessageId::SearchFinished);
    EXPECT_THAT(end.text, HasSubstr("'t'"));
    // Matching whole names, notebook doesn't find Notebooks. A search without a single match ends
    // in SearchFoundNothing, one that has used up its matches in SearchFinished.
    CategorySearch whole({.text = "notebook", .match = CategorySearch::Match::Whole});
    EXPECT_EQ(failureOf([&] { whole.next(); }).number, MessageId::SearchFoundNothing);
    // Case is ignored and the star stands for the middle: Sk, etchboo, k.
    CategorySearch wildcards({.text = "sk*k", .match = CategorySearch::Match::Wildcards, .dimension = products});
    EXPECT_EQ(wildcards.next().name(), "Sketchbook");
    EXPECT_EQ(failureOf([&] { wildcards.next(); }).number, MessageId::SearchFinished);
}

TEST_F(Categories, AllocationsChangeOnlyWhereTheyDiffer) {
    const LwMeasure cost = test.model.measures().find("Cost"), revenue = test.model.measures().find("Revenue");
    EXPECT_EQ(allocation(notebooks, cost), (Allocation{cost, AllocationType::Allocate, revenue}));
    EXPECT_EQ(allocationText(notebooks, allocation(notebooks, cost)), "Revenue");
    // An allocation given just a measure has the default type, and the text says so.
    EXPECT_EQ(allocationText(products, {cost}), "Constant (default)");
    // A measure isn't offered as the basis for allocating itself.
    EXPECT_THAT(allocationChoices(notebooks, cost), testing::Not(testing::Contains(cost)));
    // Cleared here so that the list holds only what the next call reports. Writing back the
    // allocations just read must report no change.
    test.host.changes.clear();
    setAllocations(notebooks, allocations(notebooks));
    EXPECT_THAT(test.host.changes, IsEmpty());
    const Allocation wanted{cost, AllocationType::Allocate, revenue};
    setAllocation(products, wanted);
    EXPECT_EQ(allocation(products, cost), wanted);
    // Taken after products was changed, so it shows that the refused call on lined altered
    // nothing.
    const std::string before = test.text();
    EXPECT_EQ(failureOf([&] { setAllocation(lined, wanted); }).number, MessageId::OperationNotAllowed);
    EXPECT_EQ(test.text(), before);
}

}  // namespace
}  // namespace modelaccess
