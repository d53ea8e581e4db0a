/*
 * Opens diagrams on a small tree of regions and cities and checks that nodes and breadths follow
 * the changes made to categories and levels. The text that drawn makes of a diagram is compared
 * after a change. Nodes come into being as parts of the tree are opened, so a category that hasn't
 * been shown yet has none.
 */
#include <gtest/gtest.h>

#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tests/testdimension.h"

namespace engine {
namespace {

// "Places:2 [By Places:1 [East West]]": categories with their breadth, where it isn't 1, and what they show.
std::string drawn(const ShownCategory& place) {
    std::string text = CategoryGetLabelOrCode(place.category);
    if (const std::uint32_t breadth = breadthOf(place); breadth != 1) text += ':' + std::to_string(breadth);
    // A collapsed place ends here, and so does one without a node, because visitShown needs a node
    // to start from.
    if (kindOf(place) == NodeKind::Collapsed || !place.node || CategoryKidCount(place.category) == 0) return text;
    text += " [";
    // The walk visits the next depth, and drawn calls itself for what lies deeper. The text ends
    // in '[' just before the first child, so that one gets no blank in front.
    visitShown(place.node, 0, ~0u, 1,
               [&](const ShownCategory& child) { text += (text.back() == '[' ? "" : " ") + drawn(child); });
    return text + ']';
}

class DiagramTest : public testing::Test {
  protected:
    Ref<Category> add(Ref<Category> parent, const char* levelName, const char* code) {
        return CategoryCreate({.code = code, .parent = parent, .level = level(places, levelName)});
    }

    // The members are built in this order: the model has to exist before the dimension, and a
    // parent before its kids.
    TestModel model;
    Ref<Dimension> places = makeDimension("Places", {"Region", "City"});
    Ref<Category> path = RootPrimaryDrill(places->root);
    Ref<Category> east = add(path, "Region", "East"), west = add(path, "Region", "West");
    Ref<Category> salem = add(east, "City", "Salem");
};

TEST_F(DiagramTest, NodesAreMadeWhenTheyAreShownAndFollowTheTree) {
    const Ref<Diagram> diagram = DiagramCreate(places->root, {});
    const Ref<CategoryNode> root = DiagramBaseCategoryNode(diagram);
    EXPECT_EQ(drawn(placeOf(root)), "Places");
    bool more = false;
    // At depth 1 there is just the drill path; more tells that it has kids of its own.
    EXPECT_EQ(CategoryNodeCountKidsAtDepth(root, 1, more), 1u);
    EXPECT_TRUE(more);
    CategoryNodeUnhideKidsToDepth(root, 1);
    EXPECT_EQ(drawn(placeOf(root)), "Places:3 [By Places:3 [East West]]");  // with the row of the path's levels
    EXPECT_FALSE(CategoryNextCategoryNode(east, {}));
    const Ref<CategoryNode> path = CategoryNextCategoryNode(RootPrimaryDrill(places->root), {});
    // nodeFor makes the node for East that the check above found missing, so that its kids can be
    // shown.
    CategoryNodeSetHideKids(nodeFor(findShown(path, east)), 0);

    // Reset first, so that the paint seen afterwards comes from adding Boston.
    VisualSetPaint(diagram, Paint::Unchanged);
    add(east, "City", "Boston");
    EXPECT_EQ(VisualPaint(diagram), Paint::StructureChanged);
    const Ref<Category> dallas = add(west, "City", "Dallas");  // not shown
    // The breadth of 4 counts Salem, Boston, West and the row of levels. Dallas adds nothing, as
    // West hasn't been opened.
    EXPECT_EQ(drawn(placeOf(root)), "Places:4 [By Places:4 [East:2 [Salem Boston] West]]");
    ASSERT_EQ(CategoryMoveWithinLevel(dallas, east, salem), MessageId::None);
    EXPECT_EQ(drawn(placeOf(root)), "Places:5 [By Places:5 [East:3 [Dallas Salem Boston] West]]");
    ASSERT_EQ(CategorySetClipped(salem, true), MessageId::None);
    // A clipped category keeps its place in the diagram, but with another kind.
    EXPECT_EQ(kindOf(findShown(CategoryNextCategoryNode(east, {}), salem)), NodeKind::Filtered);
    ASSERT_EQ(CategoryDelete(east), MessageId::None);
    EXPECT_EQ(drawn(placeOf(root)), "Places:2 [By Places:2 [West]]");

    // No diagram is named, and still the one made above goes with its nodes. Whoever wants a
    // single diagram deleted must check for null first.
    DiagramDelete({});
    EXPECT_FALSE(recordstore::nextRecord<CategoryNode>({}) || recordstore::nextRecord<LevelNode>({}) ||
                 recordstore::nextRecord<CategoryNodes>({}));
}

TEST_F(DiagramTest, LevelsHeadADiagramAndHideWhatLiesBelow) {
    const Ref<Diagram> diagram = DiagramCreate(east, {});
    const Ref<CategoryNode> base = DiagramBaseCategoryNode(diagram);
    // Reads the level nodes afresh on each call, so it also sees the level added at the end.
    const auto levels = [diagram] {
        std::string names;
        for (Ref<LevelNode> node; (node = DiagramNextLevelNode(diagram, node));)
            names += LevelGetName(LevelNodeLevel(node)) + ' ';
        return names;
    };
    EXPECT_EQ(levels(), "Region City ");
    // The first level node is that of Region. With 0 the cities below East show; with 1 East
    // itself is collapsed.
    LevelNodeSetHideLevel(DiagramNextLevelNode(diagram, {}), 0);
    EXPECT_EQ(drawn(placeOf(base)), "East [Salem]");
    LevelNodeSetHideLevel(DiagramNextLevelNode(diagram, {}), 1);
    EXPECT_EQ(kindOf(placeOf(base)), NodeKind::Collapsed);
    ASSERT_TRUE(addLevel(places, "Street"));
    EXPECT_EQ(levels(), "Region City Street ");
}

TEST_F(DiagramTest, SpecialsShowTheirMembers) {
    const Ref<Category> special = SpecialCreate(0, places->root);
    CategorySetLabel(special, "Best");
    const Ref<Diagram> diagram = DiagramCreate(special, {});
    EXPECT_FALSE(DiagramShowsLevelNodes(diagram));
    ASSERT_EQ(SpecialLinkPrimary(special, salem), MessageId::None);
    const Ref<CategoryNode> base = DiagramBaseCategoryNode(diagram);
    EXPECT_EQ(drawn(placeOf(base)), "Best [Salem]");
    SpecialRemovePrimary(special, salem);
    EXPECT_EQ(drawn(placeOf(base)), "Best");
    ASSERT_EQ(SpecialDelete(special), MessageId::None);
    // The diagram can still be asked after its special is deleted, but has no base node any more.
    EXPECT_FALSE(DiagramBaseCategoryNode(diagram));
}

}  // namespace
}  // namespace engine
