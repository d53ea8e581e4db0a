/*
 * Checks a dimension as a whole: what a new one holds, how categories are found by code and by
 * source value, and whether a model survives saving and backing out. The look-up tests compare
 * handles and not texts, because two categories can have the same source value. The test for
 * saving starts its own program a second time and compares two descriptions of the model. The
 * tests share a fixture that holds just the model.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/testhost/modelcheck.h"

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
    // Days run from 0 to 6, like the bits of 0x7F, so day 7 is refused.
    EXPECT_FALSE(DimSetWeekDay(dimension, 7, true));
    const Ref<Category> root = DimensionRoot(dimension), path = RootPrimaryDrill(root);
    EXPECT_EQ(CategoryType(root), CategoryKind::Root);
    EXPECT_EQ(CategoryGetLabelOrCode(root), "Products");
    EXPECT_TRUE(CategorySuppressed(path));
    EXPECT_EQ(CategoryGetLabel(path), "By Products");
    ASSERT_EQ(ViewGetName(DimensionFindViewByIndex(dimension, 0)), "All Categories");
    ASSERT_EQ(ViewGetName(DimensionFindViewByIndex(dimension, 1)), "Omit Dimension");
    EXPECT_FALSE(DimensionFindViewByIndex(dimension, 2));
    // The last argument is the index of the view: view 0 shows the root, while view 1 leaves it
    // out.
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
    // A source value need only be unique among the kids of one parent as long as the level isn't
    // marked unique. So both Springfields exist, and the look-up needs the right region.
    EXPECT_EQ(ParentFindKeyKid(east, "Springfield"), here);
    EXPECT_EQ(ParentFindKeyKid(west, "Springfield"), there);
    EXPECT_FALSE(ParentFindKeyKid(path, "Springfield"));
    // The code stays with the category that had it first. The later one was still made, under
    // another code by which it can be found.
    EXPECT_EQ(DimensionFindCategoryByCatCode(dimension, "SP1"), here);
    EXPECT_NE(CategoryGetCode(there), "SP1");
    EXPECT_EQ(DimensionFindCategoryByCatCode(dimension, CategoryGetCode(there)), there);
    // A category made without a code gets its id as one.
    EXPECT_EQ(CategoryGetCode(east), std::to_string(east->id));
    // Two regions and two cities; the root and the path aren't counted.
    EXPECT_EQ(DimensionCategoryCount(dimension), 4u);

    // A refused category comes back null, with the reason in the session's error, and the count
    // stays at 4.
    EXPECT_FALSE(makeCategory({east, cities}, "Springfield"));
    EXPECT_EQ(session().error, MessageId::SourceValueNotUnique);
    EXPECT_EQ(DimensionCategoryCount(dimension), 4u);
    // In a unique level a source value may occur once, whatever the parent. The two Springfields
    // rule that out until one of them is renamed.
    EXPECT_EQ(LevelSetUnique(cities, true), MessageId::SourceValueNotUnique);
    EXPECT_FALSE(LevelUnique(cities));
    ASSERT_EQ(CategorySetKeyName(there, "Shelbyville"), MessageId::None);
    EXPECT_EQ(LevelSetUnique(cities, true), MessageId::None);
    EXPECT_EQ(findInUniqueLevel(cities, "Shelbyville"), there);
    // Shelbyville lies below West, and now that the level is unique it is refused below East as
    // well.
    EXPECT_FALSE(makeCategory({east, cities}, "Shelbyville"));
    EXPECT_EQ(CategorySetKeyName(there, "Springfield"), MessageId::SourceValueNotUnique);
    // The refused rename has left the old source value in place.
    EXPECT_EQ(CategoryGetKeyName(there), "Shelbyville");
}

// The other process runs this test too. Nothing is left there of the model but its file.
TEST_F(DimensionTest, ASavedModelIsTheSameInAnotherProcess) {
    constexpr const char* File = "DIMENSION_TEST_MODEL";
    // The command further down sets the variable for the second process alone. This branch is that
    // process's part: open the file, check the model and write its description beside the file.
    if (const char* file = std::getenv(File)) {
        ASSERT_EQ(ModelFileOpenIL(file), MessageId::None);
        EXPECT_EQ(faultsOfModel(), "");
        // The stream is a temporary, so it is closed at the end of the statement and the text is
        // complete before the process ends.
        std::ofstream(std::string(file) + ".txt") << describeModel();
        return;
    }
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
    // Puts East2 on both paths, so the file also has to carry a category with two parents.
    ASSERT_EQ(ParentLinkCategory(alternate, ParentFindKeyKid(category(dimension, "East"), "East2")), MessageId::None);
    const Ref<Dimension> products = makeDimension("Products", {"Line", "Product"});
    const Ref<Category> line =
        makeCategory({RootPrimaryDrill(products->root), level(products, "Line")}, "Notebooks", "T");
    makeCategory({line, level(products, "Product")}, "Small notebook");
    ASSERT_TRUE(CategoryChangeToRoot(line));
    const Ref<View> view = ViewCreate(0, dimension, ViewKind::Custom);
    ViewSetName(view, "Some");
    ViewListLink(view);
    ViewCloakCategory(view, category(dimension, "West"));

    const Ref<Dimension> years = makeDimension("Years");
    edit(years).time = true;
    const Ref<Association> date = AssociationCreate(0, years, AssociationType::Column, AssociationRole::Source);
    AssociationSetObjectReferenceName(date, "Date");
    // Slot 0 makes years and slot 2 months; slot 1 between them stays empty.
    const DatePattern months{
        {DateGeneration::All, DateGeneration::None, DateGeneration::All, DateGeneration::None, DateGeneration::None},
        {DateFunction::Year, DateFunction::None, DateFunction::Month}};
    ASSERT_EQ(DimensionDateLevels(years, date, 20190101, 20201231, months, {}, true), MessageId::None);
    ASSERT_EQ(DimensionSetCurrentPeriod(years, category(years, "202003")), MessageId::None);
    // The current period is March 2020, so the year to date runs from January to March.
    EXPECT_THAT(treeOf(years->root), testing::HasSubstr("YTD(2020/Jan 2020/Feb 2020/Mar)"));

    // The description has to be taken before CloseModelIL, because the model is gone afterwards.
    const std::string before = describeModel(), file = model.file("places.lmi");
    ASSERT_EQ(SaveDocument(file), MessageId::None);
    CloseModelIL();
    // On Linux this link leads to the running program, so the second process runs the same build.
    const std::string program = std::filesystem::read_symlink("/proc/self/exe").string();
    // The filter has to follow the name of this test. With another name the second process
    // wouldn't write the text that is read below.
    const std::string command = std::string(File) + "='" + file + "' '" + program +
                                "' --gtest_filter=DimensionTest.ASavedModelIsTheSameInAnotherProcess";
    // A failed check in the second process gives an exit code other than 0 and so fails this test
    // too.
    ASSERT_EQ(std::system(command.c_str()), 0);
    std::ifstream after(file + ".txt");
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(after), {}), before);
}

TEST_F(DimensionTest, ABackOutTakesEveryLookUpAlong) {
    const Ref<Dimension> dimension = makeDimension("Places", {"Region", "City"});
    const Ref<Level> cities = level(dimension, "City");
    const Ref<Category> path = RootPrimaryDrill(dimension->root);
    const Ref<Category> east = makeCategory({path, level(dimension, "Region")}, "East", "E");
    const Ref<Category> salem = makeCategory({east, cities}, "Salem", "S");
    ASSERT_EQ(LevelSetUnique(cities, true), MessageId::None);
    // The back out returns to this checkpoint, so what has been set up so far is kept.
    ASSERT_EQ(Checkpoint(), MessageId::None);
    const std::string tree = treeOf(dimension->root);

    // Salem is replaced by a double with the same source value and code, and East gets new ones.
    // The look-ups then have to drop the new entries and bring back the old.
    ASSERT_EQ(CategoryDelete(salem), MessageId::None);
    ASSERT_TRUE(makeCategory({east, cities}, "Salem", "S"));
    CategorySetKeyName(east, "West");
    CategorySetCode(east, "W");
    ASSERT_EQ(DoBackout(), MessageId::None);
    EXPECT_EQ(treeOf(dimension->root), tree);
    // Comparing with the old handle shows that the deleted category itself is back and not its
    // double.
    EXPECT_EQ(DimensionFindCategoryByCatCode(dimension, "S"), salem);
    EXPECT_EQ(ParentFindKeyKid(east, "Salem"), salem);
    EXPECT_EQ(findInUniqueLevel(cities, "Salem"), salem);
    EXPECT_EQ(ParentFindKeyKid(path, "East"), east);
    EXPECT_FALSE(ParentFindKeyKid(path, "West") || DimensionFindCategoryByCatCode(dimension, "W"));
}

}  // namespace
}  // namespace engine
