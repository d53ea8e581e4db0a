/*
 * Checks how levels are ordered on a drill path, shared between paths and changed through LevelOk,
 * and what becomes of the categories when levels are moved or deleted. Results are mostly compared
 * as text: levelsOf lists the levels of a path, and treeOf its categories. A second path made from
 * a level shares that level and the ones below it, which needs the level to be unique. Some tests
 * therefore queue answers to the host's question whether source values may repeat before they make
 * the call that asks it.
 */
#include <gtest/gtest.h>

#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tests/testdimension.h"

namespace engine {
namespace {

class LevelTest : public testing::Test {
  protected:
    static std::string levelsOf(Ref<Category> path) {
        std::string names;
        // A null level asks for the first one on the path. A blank follows each name, so the
        // expected texts end in one.
        for (Ref<Level> level; (level = DrillNextLevel(path, level));) names += LevelGetName(level) + ' ';
        return names;
    }
    TestModel model;
};

TEST_F(LevelTest, LiveOnTheirDrillPath) {
    const Ref<Dimension> dimension = makeDimension("Places", {"Country", "City"});
    const Ref<Category> path = RootPrimaryDrill(dimension->root);
    const Ref<Level> country = level(dimension, "Country"), city = level(dimension, "City");
    const Ref<Level> region = LevelCreateBefore(0, city);
    LevelSetName(region, "Region");
    EXPECT_EQ(levelsOf(path), "Country Region City ");
    // The distance is one more than the level's place on the path: City is third here, which gives
    // 4, and second once Region is gone, which gives 3.
    EXPECT_EQ(LevelDistance(city), 4u);
    EXPECT_EQ(LevelPreviousLevel(city), region);
    // Region was made without a source column, so it isn't a key level.
    EXPECT_FALSE(LevelKeyLevel(region));

    // Without a source, a level only groups: what lies below keeps its key mom and outlives it.
    const Ref<Category> france = makeCategory({path, country}, "France");
    const Ref<Category> south = makeCategory({france, region}, "", "south");
    const Ref<Category> nice = makeCategory({south, city}, "Nice");
    // Nice's parent is south, but its key is looked up from France, the nearest parent on a level
    // with a source. For the same reason a second Nice directly below France is refused.
    EXPECT_EQ(ParentFindKeyKid(france, "Nice"), nice);
    EXPECT_FALSE(makeCategory({france, city}, "Nice"));
    // Above Country, Region can no longer group what lies below France. So south goes, and Nice
    // hangs on France directly.
    ASSERT_EQ(LevelMoveBefore(region, country), MessageId::None);
    EXPECT_EQ(levelsOf(path), "Region Country City ");
    EXPECT_EQ(treeOf(path), "France(Nice)");
    EXPECT_EQ(ParentFindKeyKid(france, "Nice"), nice);
    ASSERT_EQ(LevelDelete(region), MessageId::None);
    EXPECT_EQ(levelsOf(path), "Country City ");
    EXPECT_EQ(LevelDistance(city), 3u);

    // Country does have a source: with it goes the key mom of Nice, and so Nice goes too, unlike
    // when Region was deleted.
    ASSERT_EQ(LevelDelete(country), MessageId::None);
    EXPECT_EQ(treeOf(path), "");
    EXPECT_EQ(LevelDelete(city), MessageId::None);  // also the only one
}

TEST_F(LevelTest, AlternatePathsMeetAtAUniqueLevel) {
    const Ref<Dimension> dimension = makeDimension("Places", {"Country", "City", "Shop"});
    const Ref<Category> main = RootPrimaryDrill(dimension->root);
    const Ref<Level> country = level(dimension, "Country"), city = level(dimension, "City"),
                     shop = level(dimension, "Shop");
    const Ref<Category> france = makeCategory({main, country}, "France");
    const Ref<Category> nice = makeCategory({france, city}, "Nice");
    makeCategory({nice, shop}, "1");

    // The answers are used up in turn. Yes means City can't be unique, so the first DrillCreate is
    // cancelled; No lets the second one make it unique.
    model.host.answer(MessageId::SourceValuesMayRepeat, {Answer::Yes, Answer::No});
    EXPECT_FALSE(DrillCreate(0, dimension->root, city));
    EXPECT_EQ(session().error, MessageId::SilentCancel);
    // The cancelled attempt has left no second path behind.
    EXPECT_EQ(RootDrillCount(dimension->root), 1u);
    const Ref<Category> alternate = DrillCreate(0, dimension->root, city);
    ASSERT_TRUE(alternate);
    EXPECT_EQ(CategoryGetLabel(alternate), "By City");
    EXPECT_TRUE(LevelUnique(city));
    const Ref<Level> climate = LevelCreateBeforeInDrill(0, alternate);
    LevelSetName(climate, "Climate");
    // Climate belongs to the new path alone, while City and Shop are the same levels on both.
    EXPECT_EQ(levelsOf(alternate), "Climate City Shop ");
    EXPECT_EQ(levelsOf(main), "Country City Shop ");
    EXPECT_EQ(DrillJoiningLevel(main), city);
    EXPECT_EQ(RootCommonLevel(dimension->root), city);
    // The paths meet at City, so it has to stay unique as long as they do.
    EXPECT_EQ(LevelSetUnique(city, false), MessageId::ConvergenceLevelNotUnique);

    const Ref<Category> warm = makeCategory({alternate, climate}, "", "warm");
    // Gives Nice a second parent, on the other path. Another link below that same path is refused.
    ASSERT_EQ(ParentAddCategory(warm, nice), MessageId::None);
    EXPECT_EQ(ParentAddCategory(warm, nice), MessageId::CategoryTwiceBelowPath);
    // Which mom a category has depends on the path that is asked for; the primary parent is the
    // one on the main path.
    EXPECT_EQ(CategoryMom(nice, alternate), warm);
    EXPECT_EQ(CategoryPrimaryParent(nice), france);
    EXPECT_EQ(treeOf(alternate), "warm(Nice(1))");
    // The six are By Places, By City, France, Nice, its shop and warm; the root isn't counted.
    // Nice and its shop can be reached on both paths, but the walk meets them once.
    int categories = 0;
    TreeWalk walk(dimension->root);
    while (walk.next()) ++categories;
    EXPECT_EQ(categories, 6);  // each once

    // Deleting on one path leaves what hangs on the other too.
    ASSERT_EQ(CategoryDelete(france), MessageId::None);
    EXPECT_EQ(treeOf(dimension->root), "By Places By City(warm(Nice(1)))");
    // City can't go while both paths meet at it.
    EXPECT_EQ(LevelDelete(city), MessageId::ConvergenceLevelNeeded);
    // The main path takes Country along, which is on no other path. City and Shop live on below
    // the alternate path, which becomes the primary one.
    EXPECT_EQ(CategoryDelete(main), MessageId::None);
    EXPECT_TRUE(DrillPrimary(alternate));
    EXPECT_EQ(levelsOf(alternate), "Climate City Shop ");
    EXPECT_FALSE(level(dimension, "Country"));
    EXPECT_EQ(CategoryDelete(alternate), MessageId::CannotDeleteOnlyDrillPath);
}

TEST_F(LevelTest, PathsMeetOnlyAtUniqueLevels) {
    const Ref<Dimension> dimension = makeDimension("Places", {"City", "Shop"});
    const Ref<Level> city = level(dimension, "City"), shop = level(dimension, "Shop");
    const Ref<Category> main = RootPrimaryDrill(dimension->root);
    // Both cities get a shop with the source value 1, which is allowed while Shop isn't unique.
    for (const char* name : {"Nice", "Rome"}) makeCategory({makeCategory({main, city}, name), shop}, "1");
    const Ref<Category> alternate = DrillCreate(0, dimension->root, city);
    ASSERT_TRUE(alternate);
    // The shops take the cities' place. Those that the source named twice have gone with them.
    model.host.answer(MessageId::SourceValuesMayRepeat, {Answer::Yes, Answer::No});
    // Without City the paths have to meet at Shop, so Shop must become unique. Yes cancels the
    // deletion and leaves City in place for the second call; No lets it go through.
    EXPECT_EQ(LevelDelete(city), MessageId::SilentCancel);
    ASSERT_EQ(LevelDelete(city), MessageId::None);
    EXPECT_EQ(DrillJoiningLevel(alternate), shop);
    EXPECT_TRUE(LevelUnique(shop));
}

TEST_F(LevelTest, LabelsFromTheOrderColumnAreItsValues) {
    const Ref<Dimension> dimension = makeDimension("Places", {"City"});
    const Ref<Level> city = level(dimension, "City");
    const Ref<Category> path = RootPrimaryDrill(dimension->root);
    const auto addColumn = [city](AssociationRole role, Ref<Object> context) {
        const Ref<Association> column = AssociationCreate(0, city, AssociationType::Column, role);
        AssociationSetContext(column, context);
        AssociationSetObjectReferenceName(column, "Rank");
    };
    // The order column gets the path as its context, and the order value below is set for that
    // path too. The label column has no context.
    addColumn(AssociationRole::OrderBy, path);
    const Ref<Category> nice = makeCategory({path, city}, "Nice");
    CategorySetOrderValue(nice, path, "7");
    addColumn(AssociationRole::Label, {});
    // The settings are unchanged, yet this call is what gives Nice its label. Both roles name the
    // column Rank, so the order value 7 can serve as the label.
    ASSERT_EQ(LevelOk(city, levelSettings(city)), MessageId::None);
    EXPECT_EQ(CategoryGetLabel(nice), "7");
}

TEST_F(LevelTest, CategoriesWithoutAParentGoToTheOrphanageOfTheirPath) {
    const Ref<Dimension> dimension = makeDimension("Places", {"Country", "City"});
    const Ref<Level> country = level(dimension, "Country"), city = level(dimension, "City");
    const Ref<Category> main = RootPrimaryDrill(dimension->root);
    const Ref<Category> france = makeCategory({main, country}, "France");
    const Ref<Category> alternate = DrillCreate(0, dimension->root, city);
    const Ref<Level> climate = LevelCreateBeforeInDrill(0, alternate);
    const Ref<Category> warm = makeCategory({alternate, climate}, "", "warm");
    // Nice gets no parent on the alternate path, so it hangs directly on the path there. Paris is
    // linked below warm.
    ASSERT_TRUE(CategoryCreate({.code = "Nice", .parent = france, .level = city}));
    const Ref<Category> paris = makeCategory({france, city}, "Paris");
    ASSERT_EQ(ParentAddCategory(warm, paris), MessageId::None);
    const Ref<Category> unknown = makeCategory({alternate, climate}, "", "unknown");
    // Marking the orphanage doesn't move Nice into it yet; LevelOk does that further down.
    ParentMarkOrphanage(alternate, unknown, true);
    ASSERT_EQ(treeOf(alternate), "warm(Paris) Nice unknown");

    LevelSettings settings = levelSettings(city);
    settings.dateGeneration = DateGeneration::All;
    ASSERT_EQ(LevelOk(city, settings), MessageId::None);
    // Just Nice has moved: Paris has a parent on this path and keeps it, and the main path is as
    // it was.
    EXPECT_EQ(treeOf(alternate), "warm(Paris) unknown(Nice)");
    EXPECT_EQ(treeOf(main), "France(Nice Paris)");
}

TEST_F(LevelTest, RefusesSettingsThatDontFit) {
    const Ref<Dimension> dimension = makeDimension("Time", {"Year", "Month"});
    const Ref<Level> year = level(dimension, "Year"), month = level(dimension, "Month");
    DimensionSettings time = dimensionSettings(dimension);
    time.time = true;
    ASSERT_EQ(DimensionOk(dimension, time), MessageId::None);
    // A rank of 0 asks for the date function's own rank, which is 30 for Month and 10 for Year.
    const auto set = [](Ref<Level> level, DateFunction function, std::uint16_t rank = 0) {
        LevelSettings settings = levelSettings(level);
        settings.dateFunction = function;
        settings.timeRank = rank;
        return LevelOk(level, settings);
    };
    ASSERT_EQ(set(month, DateFunction::Month), MessageId::None);
    EXPECT_EQ(LevelTimeRank(month), 30);
    // This level stands above Month, so a finer function such as Day doesn't fit here.
    EXPECT_EQ(set(year, DateFunction::Day), MessageId::DateLevelsOutOfOrder);
    // Month has rank 30, and the level above it needs a smaller one; an equal rank is refused.
    EXPECT_EQ(set(year, DateFunction::Year, 30), MessageId::TimeRankOutOfRange);
    // The two refused calls have changed nothing.
    EXPECT_EQ(LevelSpecialFunction(year), DateFunction::None);
    ASSERT_EQ(set(year, DateFunction::Year), MessageId::None);
    EXPECT_EQ(LevelTimeRank(year), 10);
    EXPECT_EQ(LevelGetCatLabFormat(year), "YYYY");

    // A rank between its neighbours, where the date function's own doesn't fit.
    for (const auto& [above, below, expected] :
         {std::tuple(20, 40, 30), std::tuple(20, 25, 22), std::tuple(31, 60, 41)}) {
        // edit writes the rank directly and so goes past the checks of LevelOk, which allows
        // awkward neighbours to be set up.
        edit(year).timeRank = static_cast<std::uint16_t>(above);
        const Ref<Level> last = LevelCreateAfter(0, month);
        edit(last).timeRank = static_cast<std::uint16_t>(below);
        std::uint16_t rank = 0;
        EXPECT_EQ(LevelCheckTimeRank(month, rank, DateFunction::Month, {}), MessageId::None);
        // Between 20 and 40 the 30 of Month fits. Between 20 and 25 it doesn't, and the rank is
        // 22, halfway and rounded down. Between 31 and 60 it is too small, and the rank is 41, ten
        // more than the level above.
        EXPECT_EQ(rank, expected);
        // Removed again, so that in the next round Month has just the new level below it.
        ASSERT_EQ(LevelDelete(last), MessageId::None);
    }

    LevelSettings settings = levelSettings(year);
    settings.partition = 16;
    EXPECT_EQ(LevelOk(year, settings), MessageId::PartitionOutOfRange);
    // Set back to a valid value, so that the share is what gets refused next.
    settings.partition = 0;
    settings.share = 4711;
    EXPECT_EQ(LevelOk(year, settings), MessageId::ShareObjectInvalid);
    // A level doesn't count as its own ancestor.
    settings.share = year->id;
    EXPECT_EQ(LevelOk(year, settings), MessageId::ShareLevelNotAncestor);
    const Ref<Dimension> regular = makeDimension("Products", {"Line", "Product"});
    const Ref<Level> line = level(regular, "Line"), product = level(regular, "Product");
    EXPECT_EQ(set(line, DateFunction::Year), MessageId::DateFunctionInRegularDimension);
    settings = levelSettings(product);
    settings.share = line->id;
    ASSERT_EQ(LevelOk(product, settings), MessageId::None);
    // Product shares with Line, which has to be above it. A move that turned the two round would
    // break that and is refused.
    EXPECT_EQ(LevelMoveBefore(product, line), MessageId::ShareLevelNotAncestor);
}

TEST_F(LevelTest, ItsFirstSourceColumnReplacesTypedCategories) {
    const Ref<Dimension> dimension = makeDimension("Places");
    const Ref<Category> path = RootPrimaryDrill(dimension->root);
    const Ref<Level> typed = LevelCreateAfterInDrill(0, path);
    SpecialCreate(0, dimension->root);
    ASSERT_TRUE(CategoryCreate({.code = "typed", .parent = path}));
    const auto addColumn = [typed](std::string_view name) {
        const Ref<Association> column = AssociationCreate(0, typed, AssociationType::Column, AssociationRole::Source);
        AssociationSetObjectReferenceName(column, name);
        return LevelAddSourceAssociation(typed, column, AssociationType::Column, true);
    };
    // The level had no source until now, so the category typed into it goes.
    ASSERT_EQ(addColumn("City"), MessageId::None);
    EXPECT_EQ(treeOf(path), "");
    makeCategory({path, typed}, "Nice");
    ASSERT_EQ(addColumn("Town"), MessageId::None);  // the same level in another source
    EXPECT_EQ(treeOf(path), "Nice");
    model.host.answer(MessageId::SourceValuesMayRepeat, {Answer::No});
    // Below a root, CategoryCreate makes a drill path, and here the new path meets the first one
    // at the level with the source.
    const Ref<Category> second = CategoryCreate({.code = "other way", .parent = dimension->root});
    ASSERT_TRUE(second);
    EXPECT_EQ(DrillJoiningLevel(second), typed);
}

TEST_F(LevelTest, NamesTellLevelsApart) {
    const Ref<Dimension> dimension = makeDimension("Places", {"Group", "Place"});
    const Ref<Level> group = level(dimension, "Group");
    LevelSetName(group, "");
    EXPECT_EQ(LevelGetEffectiveName(group), "Group");  // its column's
    // A new level has neither a name nor a column to borrow one from, so a fixed text stands in.
    EXPECT_EQ(LevelGetNonBlankName(LevelCreateBefore(0, group)), "( Blank )");
    model.host.answer(MessageId::SourceValuesMayRepeat, {Answer::No});
    const Ref<Category> other = DrillCreate(0, dimension->root, level(dimension, "Place"));
    const Ref<Level> second = LevelCreateBeforeInDrill(0, other);
    LevelSetName(second, "Group");
    EXPECT_EQ(LevelGetQualifiedName(second), "Group (OF By Place)");
    // Without a path the search gives the level on the first path; with a path it gives the one
    // there. Outside such a search the path's label, put in brackets, tells them apart.
    EXPECT_EQ(DimensionFindLevelByName(dimension, "Group"), group);
    EXPECT_EQ(DimensionFindLevelByName(dimension, "Group", other), second);
    EXPECT_EQ(LevelFindByItmObjName(dimension, "Group (OF By Place)"), second);
    // Also where two paths have the same name.
    const Ref<Level> third = LevelCreateBeforeInDrill(0, DrillCreate(0, dimension->root, level(dimension, "Place")));
    LevelSetName(third, "Group");
    // Both added paths are called By Place, so the qualified name alone would fit two levels. The
    // number is added for the later one, and the plain text still leads to the earlier.
    EXPECT_EQ(LevelGetItmObjName(third), "Group (OF By Place) (2)");
    EXPECT_EQ(LevelFindByItmObjName(dimension, "Group (OF By Place)"), second);
}

}  // namespace
}  // namespace engine
