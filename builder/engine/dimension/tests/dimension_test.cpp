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

TEST_F(DimensionTest, ASavedModelHasTheSameCategoriesInAnotherProcess) {
    const Ref<Dimension> dimension = makeDimension("Places", {"Region", "City"});
    const Ref<Category> path = RootPrimaryDrill(dimension->root);
    for (const char* region : {"West", "East"}) {
        const Ref<Category> parent = makeCategory({path, level(dimension, "Region")}, region, region);
        for (const char* city : {"Springfield", "Salem"}) makeCategory({parent, level(dimension, "City")}, city);
    }
    const ObjectId id = DimensionFindCategoryByCatCode(dimension, "East")->id;
    const std::string tree = treeOf(dimension->root), file = model.file("places.lmi");
    EXPECT_EQ(tree, "By Places(West(Springfield Salem) East(Springfield Salem))");
    ASSERT_EQ(SaveDocument(file), MessageId::None);
    CloseModelIL();
    EXPECT_TRUE(inOtherProcess([&] {
        if (ModelFileOpenIL(file) != MessageId::None) return false;
        const Ref<Dimension> places = DimensionFindByName("Places");
        const Ref<Category> east = DimensionFindCategoryByCatCode(places, "East");
        const Ref<Category> salem = ParentFindKeyKid(east, "Salem");
        const bool same = treeOf(places->root) == tree && east->id == id && CategoryParent(salem) == east &&
                          ViewGetName(DimensionFindViewByIndex(places, 1)) == "Omit Dimension";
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
