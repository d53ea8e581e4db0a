#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "builder/engine/dimension/tests/testdimension.h"

namespace engine {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class DimensionTest : public testing::Test {
  protected:
    TestModel model;
};

TEST_F(DimensionTest, ANewOneHasARootAPathAndTheTwoPredefinedViews) {
    const Ref<Dimension> dimension = makeDimension("Products");
    EXPECT_EQ(DimensionFindByName("Products"), dimension);
    EXPECT_EQ(DimensionLowValue(dimension), 19000101u);
    EXPECT_EQ(DimensionHighValue(dimension), 99991231u);
    EXPECT_EQ(DimWeekDays(dimension), 0x7Fu);
    EXPECT_FALSE(DimSetWeekDay(dimension, 7, true));
    const Ref<Category> root = DimensionRoot(dimension), path = RootPrimaryDrill(root);
    EXPECT_EQ(CategoryType(root), CategoryKind::Root);
    EXPECT_EQ(CategoryGetLabelOrCode(root), "Products");
    EXPECT_TRUE(CategorySuppressed(path));
    EXPECT_EQ(CategoryGetLabel(path), "By Products");
    ASSERT_EQ(ViewGetName(DimensionFindViewByIndex(dimension, 0)), "All Categories");
    ASSERT_EQ(ViewGetName(DimensionFindViewByIndex(dimension, 1)), "Omit Dimension");
    EXPECT_FALSE(DimensionFindViewByIndex(dimension, 2));
    EXPECT_EQ(CategoryViewStatus(root, 0), ViewStatus::Shown);
    EXPECT_EQ(CategoryViewStatus(root, 1), ViewStatus::Excluded);
}

TEST_F(DimensionTest, CategoriesAreFoundByCodeAndSourceValue) {
    const Ref<Dimension> dimension = makeDimension("Places", {"Region", "City"});
    const Ref<Level> regions = level(dimension, "Region"), cities = level(dimension, "City");
    const Ref<Category> path = RootPrimaryDrill(dimension->root);
    const Ref<Category> east = makeCategory({path, regions}, "East"), west = makeCategory({path, regions}, "West");
    const Ref<Category> here = makeCategory({east, cities}, "Springfield", "SP1");
    const Ref<Category> there = makeCategory({west, cities}, "Springfield", "SP1");  // a code is given once
    ASSERT_TRUE(here && there);
    EXPECT_EQ(CategoryType(east), CategoryKind::Parent);
    EXPECT_EQ(CategoryType(here), CategoryKind::Leaf);
    EXPECT_EQ(ParentFindKeyKid(path, "East"), east);
    EXPECT_EQ(ParentFindKeyKid(east, "Springfield"), here);
    EXPECT_EQ(ParentFindKeyKid(west, "Springfield"), there);
    EXPECT_FALSE(ParentFindKeyKid(path, "Springfield"));
    EXPECT_EQ(DimensionFindCategoryByCatCode(dimension, "SP1"), here);
    EXPECT_NE(CategoryGetCode(there), "SP1");
    EXPECT_EQ(DimensionFindCategoryByCatCode(dimension, CategoryGetCode(there)), there);
    EXPECT_EQ(CategoryGetCode(east), std::to_string(east->id));
    EXPECT_EQ(DimensionCategoryCount(dimension), 4u);

    EXPECT_FALSE(makeCategory({east, cities}, "Springfield"));
    EXPECT_EQ(session().error, MessageId::SourceValueNotUnique);
    EXPECT_EQ(DimensionCategoryCount(dimension), 4u);
    EXPECT_EQ(LevelSetUnique(cities, true), MessageId::SourceValueNotUnique);
    EXPECT_FALSE(LevelUnique(cities));
    ASSERT_EQ(CategorySetKeyName(there, "Shelbyville"), MessageId::None);
    EXPECT_EQ(LevelSetUnique(cities, true), MessageId::None);
    EXPECT_EQ(findInUniqueLevel(cities, "Shelbyville"), there);
    EXPECT_FALSE(makeCategory({east, cities}, "Shelbyville"));
    EXPECT_EQ(CategorySetKeyName(there, "Springfield"), MessageId::SourceValueNotUnique);
    EXPECT_EQ(CategoryGetKeyName(there), "Shelbyville");
}

// Runs a check in a process of its own; true when it went well.
template <class Check>
bool inOtherProcess(Check check) {
    const pid_t child = ::fork();
    if (child == 0) ::_exit(check() ? 0 : 1);
    int status = 0;
    ::waitpid(child, &status, 0);
    return status == 0;
}

// All that is known of a dimension's categories: place, id, code, source value, order value and statuses in all views.
std::string describe(Ref<Dimension> dimension) {
    std::string text = treeOf(dimension->root) + '\n';
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));)
        text += LevelGetQualifiedName(level) + ' ' + std::to_string(LevelDistance(level)) + '\n';
    TreeWalk walk(dimension->root);
    while (const Ref<Category> category = walk.next()) {
        text += std::to_string(category->id) + ' ' + CategoryGetCode(category) + ' ' + CategoryGetKeyName(category);
        text += ' ' + CategoryGetOrderValue(category);
        for (Ref<View> view; (view = DimensionNextView(dimension, view));)
            text += static_cast<char>('0' + static_cast<int>(ViewCategoryStatus(view, category)));
        const Ref<Category> keyMom = keyMomOf(CategoryParent(category));
        if (CategoryIsKeyKid(category) && ParentFindKeyKid(keyMom, CategoryGetKeyName(category)) != category)
            text += " isn't found";
        text += '\n';
    }
    return text;
}

TEST_F(DimensionTest, ASavedModelIsTheSameInAnotherProcess) {
    ApplicationSetOrderDefault(OrderDefault::Yes);
    const Ref<Dimension> dimension = makeDimension("Places", {"Region", "City", "Shop"});
    const Ref<Category> path = RootPrimaryDrill(dimension->root);
    for (const char* region : {"West", "East"}) {
        const Ref<Category> parent = makeCategory({path, level(dimension, "Region")}, region, region);
        for (const char* city : {"1", "2"}) {
            const Ref<Category> place = makeCategory({parent, level(dimension, "City")}, region + std::string(city));
            makeCategory({place, level(dimension, "Shop")}, "shop");
        }
    }
    model.host.answer(MessageId::SourceValuesMayRepeat, {Answer::No});
    const Ref<Category> alternate = DrillCreate(0, dimension->root, level(dimension, "City"));
    ASSERT_EQ(ParentLinkCategory(alternate, ParentFindKeyKid(category(dimension, "East"), "East2")), MessageId::None);
    const Ref<Dimension> products = makeDimension("Products", {"Line", "Product"});
    const Ref<Category> line = makeCategory({RootPrimaryDrill(products->root), level(products, "Line")}, "Tents", "T");
    makeCategory({line, level(products, "Product")}, "Small tent");
    ASSERT_TRUE(CategoryChangeToRoot(line));
    const Ref<View> view = ViewCreate(0, dimension, ViewKind::Custom);
    ViewSetName(view, "Some");
    ViewListLink(view);
    ViewCloakCategory(view, category(dimension, "West"));

    const std::string places = describe(dimension), file = model.file("places.lmi");
    const std::string others = describe(products);
    EXPECT_EQ(places.find("isn't found"), std::string::npos) << places;
    ASSERT_EQ(SaveDocument(file), MessageId::None);
    CloseModelIL();
    EXPECT_TRUE(inOtherProcess([&] {
        if (ModelFileOpenIL(file) != MessageId::None) return false;
        const bool same =
            describe(DimensionFindByName("Places")) == places && describe(DimensionFindByName("Products")) == others;
        CloseModelIL();
        return same;
    }));
}

TEST_F(DimensionTest, ABackOutTakesEveryLookUpAlong) {
    const Ref<Dimension> dimension = makeDimension("Places", {"Region", "City"});
    const Ref<Level> cities = level(dimension, "City");
    const Ref<Category> path = RootPrimaryDrill(dimension->root);
    const Ref<Category> east = makeCategory({path, level(dimension, "Region")}, "East", "E");
    const Ref<Category> salem = makeCategory({east, cities}, "Salem", "S");
    ASSERT_EQ(LevelSetUnique(cities, true), MessageId::None);
    ASSERT_EQ(Checkpoint(), MessageId::None);
    const std::string tree = treeOf(dimension->root);

    ASSERT_EQ(CategoryDelete(salem), MessageId::None);
    ASSERT_TRUE(makeCategory({east, cities}, "Salem", "S"));
    CategorySetKeyName(east, "West");
    CategorySetCode(east, "W");
    ASSERT_EQ(DoBackout(), MessageId::None);
    EXPECT_EQ(treeOf(dimension->root), tree);
    EXPECT_EQ(DimensionFindCategoryByCatCode(dimension, "S"), salem);
    EXPECT_EQ(ParentFindKeyKid(east, "Salem"), salem);
    EXPECT_EQ(findInUniqueLevel(cities, "Salem"), salem);
    EXPECT_EQ(ParentFindKeyKid(path, "East"), east);
    EXPECT_FALSE(ParentFindKeyKid(path, "West") || DimensionFindCategoryByCatCode(dimension, "W"));
}

}  // namespace
}  // namespace engine
