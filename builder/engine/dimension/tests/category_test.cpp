/*
 * Tests how categories in a dimension's tree are created, set, ordered, moved, turned into
 * sub-dimensions and deleted, and what has to follow them through these changes. The fixture
 * builds a small tree of regions and cities, and many tests compare it as text, such as
 * East(Boston Albany) West(Reno). Beside the text they look categories up by code and by source
 * value, since these indexes must change together with the tree. Refused and cancelled calls are
 * expected to leave both as they were. Calls that return a category give an empty one on failure
 * and put the reason in session().error.
 */
#include <gtest/gtest.h>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/session/changescope.h"
#include "builder/engine/session/progress.h"

namespace engine {
namespace {

class CategoryTest : public testing::Test {
  protected:
    // Boston is made before Albany, so the children begin in an order that isn't alphabetical, and
    // a sort becomes visible. The regions have codes that differ from their source values: "E"
    // finds east in the dimension, "East" finds it below its parent.
    CategoryTest() {
        dimension = makeDimension("Places", {"Region", "City"});
        path = RootPrimaryDrill(dimension->root);
        regions = level(dimension, "Region");
        cities = level(dimension, "City");
        east = makeCategory({path, regions}, "East", "E");
        west = makeCategory({path, regions}, "West", "W");
        for (const char* name : {"Boston", "Albany"}) makeCategory({east, cities}, name, name);
        makeCategory({west, cities}, "Reno", "Reno");
    }
    Ref<Category> city(std::string_view code) const { return DimensionFindCategoryByCatCode(dimension, code); }
    std::string tree() const { return treeOf(path); }

    // Declared first, so that the model exists before the constructor body makes the dimension and
    // is destroyed after the references to it.
    TestModel model;
    Ref<Dimension> dimension;
    Ref<Category> path, east, west;
    Ref<Level> regions, cities;
};

TEST_F(CategoryTest, LastUseIsADayNumber) {
    // Within 1990 the number is month * 31 + day: 32 is 1 * 31 + 1, and 403 is 12 * 31 + 31. The
    // edge is 372, which has to be read as 11 * 31 + 31, the 31st of month 11, and not as day 0 of
    // month 12.
    for (const auto& [number, date] :
         {std::pair(32, 19900101u), std::pair(403, 19901231u), std::pair(372, 19901131u)}) {
        edit(east).lastUse = static_cast<std::uint16_t>(number);
        EXPECT_EQ(CategoryLastUsedDate(east), date);
    }
}

TEST_F(CategoryTest, AreMadeOneByOne) {
    // The sibling is the one the new category goes in front of, so Salem lands between Boston and
    // Albany. No level is given; it follows from the parent.
    const Ref<Category> salem = CategoryCreate({.code = "Salem", .parent = east, .sibling = city("Albany")});
    ASSERT_TRUE(salem);
    EXPECT_EQ(salem->level, cities);
    EXPECT_EQ(tree(), "East(Boston Salem Albany) West(Reno)");
    // Without a code, a category takes its own id as its code.
    const Ref<Category> numbered = CategoryCreate({.parent = west});
    EXPECT_EQ(CategoryGetCode(numbered), std::to_string(numbered->id));

    // Below the lowest level, a new one begins.
    const Ref<Category> shop = CategoryCreate({.id = 5001, .code = "shop", .parent = salem});
    ASSERT_TRUE(shop);
    EXPECT_EQ(shop->id, 5001u);
    EXPECT_EQ(CategoryType(salem), CategoryKind::Parent);
    EXPECT_EQ(LevelPreviousLevel(shop->level), cities);
    // The id 5001 belongs to shop by now. The refusal comes without a trace: salem still has one
    // child.
    EXPECT_FALSE(CategoryCreate({.id = 5001, .parent = salem}));
    EXPECT_EQ(session().error, MessageId::IdNotAllocated);
    EXPECT_EQ(CategoryKidCount(salem), 1u);

    // A region can't hang below another region.
    EXPECT_FALSE(CategoryCreate({.parent = east, .level = regions}));
    EXPECT_EQ(session().error, MessageId::CannotConnectWithinLevel);
}

TEST_F(CategoryTest, SingleSettingsAreCheckedToo) {
    // other is a special category, but one of another dimension, and can't be shared from here.
    const Ref<Category> boston = city("Boston"), other = SpecialCreate(0, makeDimension("Time")->root);
    EXPECT_EQ(CategorySetCode(boston, " "), MessageId::CategoryCodeNeeded);
    EXPECT_EQ(city("Boston"), boston);
    EXPECT_EQ(CategorySetShareCategory(boston, other), MessageId::ShareCategoryInvalid);
    SpecialSettings settings = specialSettings(SpecialCreate(0, dimension->root));
    // The share is a bare number in these settings, so it may lead to no category at all; that is
    // refused like a wrong one.
    settings.share = 424242;
    EXPECT_EQ(SpecialOk(category(dimension, settings.code), settings), MessageId::ShareCategoryInvalid);
    // The partition is written straight into the level. After that a direct request to suppress
    // east is refused, while the retention of the level suppresses it all the same.
    edit(regions).partition = 3;
    EXPECT_EQ(CategorySetSuppressed(east, true), MessageId::SuppressedWithPartition);
    LevelSetRetention(regions, Inclusion::Suppress);  // what the data doesn't use
    EXPECT_TRUE(CategorySuppressed(east));
}

TEST_F(CategoryTest, RefusedSettingsChangeNothing) {
    const Ref<Category> boston = city("Boston");
    // Codes must be unique in the whole dimension, so Reno is taken although it lies below West.
    // Source values must be unique below one parent, where Albany is a sibling of Boston. A code
    // of blanks counts as none.
    struct Case {
        std::function<void(CategorySettings&)> change;
        Outcome error;
    } const cases[] = {
        {[](auto& s) { s.code = "Reno"; }, MessageId::CategoryCodeTaken},
        {[](auto& s) { s.code = "  "; }, MessageId::CategoryCodeNeeded},
        {[](auto& s) { s.sourceValue = "Albany"; }, MessageId::SourceValueNotUnique},
        {[](auto& s) { s.partition = 1; }, MessageId::PartitionNotForKind},
        {[](auto& s) { s.share = 1; }, MessageId::ShareCategoryInvalid},
    };
    for (const Case& c : cases) {
        CategorySettings settings = categorySettings(boston);
        // The label would be a valid change by itself. That it still reads Boston afterwards shows
        // that one bad setting holds back all the others.
        settings.label = "changed";
        c.change(settings);
        EXPECT_EQ(CategoryOk(boston, settings), c.error) << c.error.text();
        EXPECT_EQ(CategoryGetLabelOrCode(boston), "Boston");
    }
    CategorySettings settings = categorySettings(boston);
    // Too long on purpose: the code is cut to 255 characters rather than refused.
    settings.code = std::string(400, 'x');
    settings.sourceValue = "Boston, MA";
    settings.shortName = "BO";
    settings.reverseSign = true;
    ASSERT_EQ(CategoryOk(boston, settings), MessageId::None);
    EXPECT_EQ(CategoryGetCode(boston).size(), 255u);
    // The index of the parent has to follow the new source value.
    EXPECT_EQ(ParentFindKeyKid(east, "Boston, MA"), boston);
    EXPECT_EQ(CategoryGetTag(boston), "BO");
    // A second one with that code gets room for its number.
    const Ref<Category> other = makeCategory({west, cities}, "x", std::string(400, 'x'));
    // Cut at 255 characters, both codes would be the same. The other category lies below West, so
    // siblings alone aren't the measure here.
    EXPECT_EQ(CategoryGetCode(other).size(), 255u);
    EXPECT_NE(CategoryGetCode(other), CategoryGetCode(boston));
}

TEST_F(CategoryTest, KeepTheirOrder) {
    // Cities are now ordered by a column's value, set for each category and for this drill path.
    const Ref<Association> order = AssociationCreate(0, cities, AssociationType::Column, AssociationRole::OrderBy);
    AssociationSetObjectReferenceName(order, "Size");
    AssociationSetContext(order, path);
    CategorySetOrderValue(city("Boston"), path, "9");
    CategorySetOrderValue(city("Albany"), path, "10");
    EXPECT_EQ(tree(), "East(Albany Boston) West(Reno)");  // as texts
    constexpr std::uint8_t Whole = 3;
    // Compared as numbers, 9 comes before 10, so Boston goes first again. Changing the store type
    // is enough to sort the children anew.
    LevelSetStoreType(cities, path, Whole);
    EXPECT_EQ(tree(), "East(Boston Albany) West(Reno)");
    ASSERT_EQ(LevelSetSortFlag(cities, path, SortDirection::Descending), MessageId::None);
    EXPECT_EQ(tree(), "East(Albany Boston) West(Reno)");
    {
        // The three categories are made and get their values inside one scope, and the order is
        // looked at after it has finished.
        ChangeScope import;
        // 9007199254740992 is 2 to the power of 53; a double can't hold the next whole number, so
        // comparing as doubles would take the first two for equal. 9.5 belongs between Albany with
        // 10 and Boston with 9.
        for (const char* size : {"9007199254740993", "9007199254740992", "9.5"})
            CategorySetOrderValue(makeCategory({east, cities}, size), path, size);
        ASSERT_EQ(import.finish(), MessageId::None);
    }
    EXPECT_EQ(tree(), "East(9007199254740993 9007199254740992 Albany 9.5 Boston) West(Reno)");
    // Where values decide the order, a place chosen by hand is refused.
    EXPECT_EQ(CategoryMoveWithinLevel(city("Boston"), east, city("Albany")), MessageId::PositionSetByOrderValue);
}

TEST_F(CategoryTest, OrderedByLabelWhenTheModelSaysSo) {
    ApplicationSetOrderDefault(OrderDefault::Yes);
    // The default of the model reaches the levels that exist already through this call.
    LevelSetDefaultOrdering();
    EXPECT_EQ(tree(), "East(Albany Boston) West(Reno)");
    // A new label moves the category at once: "New Albany" sorts behind "Boston" without a further
    // call.
    CategorySetLabel(city("Albany"), "New Albany");
    EXPECT_EQ(tree(), "East(Boston New Albany) West(Reno)");
}

TEST_F(CategoryTest, MoveWithWhatTheyHave) {
    const Ref<Category> boston = city("Boston");
    const ObjectId id = boston->id;
    // Without a sibling the category goes to the end of the children, even below the parent it
    // already has.
    ASSERT_EQ(CategoryMoveWithinLevel(boston, east), MessageId::None);
    EXPECT_EQ(tree(), "East(Albany Boston) West(Reno)");
    ASSERT_EQ(CategoryMoveWithinLevel(boston, west, city("Reno")), MessageId::None);
    EXPECT_EQ(tree(), "East(Albany) West(Boston Reno)");
    // The same object has moved, not a copy, so its id stays. The indexes of both parents have to
    // change: West finds it, East no longer does.
    EXPECT_EQ(boston->id, id);
    EXPECT_EQ(ParentFindKeyKid(west, "Boston"), boston);
    EXPECT_FALSE(ParentFindKeyKid(east, "Boston"));

    // Its code Reno2 is unique, but its source value Reno is already found below West, so it can't
    // move there.
    makeCategory({east, cities}, "Reno", "Reno2");
    const std::string before = tree();
    EXPECT_EQ(CategoryMoveWithinLevel(city("Reno2"), west), MessageId::SourceValueNotUnique);
    EXPECT_EQ(CategoryMoveWithinLevel(east, west), MessageId::CannotConnectWithinLevel);
    // boston is a city, so a region can't go below it either.
    EXPECT_EQ(CategoryMoveWithinLevel(east, boston), MessageId::CannotConnectWithinLevel);
    Outcome error;
    // This call reports through its last argument. City already has categories, so the region
    // can't be turned into one of that level.
    EXPECT_FALSE(CategoryChangeLevel(east, cities, error));
    EXPECT_EQ(error, MessageId::DestinationOccupied);
    EXPECT_EQ(tree(), before);
    // After all the refusals East must still find its child by source value, which the tree's text
    // alone wouldn't show.
    EXPECT_EQ(ParentFindKeyKid(east, "Reno"), city("Reno2"));
}

TEST_F(CategoryTest, BecomeSubDimensionsAndBack) {
    const Ref<Category> boston = city("Boston");
    // A drill path can't become the root of a sub-dimension.
    EXPECT_FALSE(CategoryChangeToRoot(path));
    // The same object is returned, changed in place. East gets a drill path of its own, By East,
    // which stands between it and its former children.
    ASSERT_EQ(CategoryChangeToRoot(east), east) << session().error.text();
    EXPECT_EQ(CategoryType(east), CategoryKind::Root);
    EXPECT_EQ(tree(), "East(By East(Boston Albany)) West(Reno)");
    const Ref<Category> own = RootPrimaryDrill(east);
    // The children leave City for a new level with the same name. Boston now lies four steps below
    // the root: drill path, East, By East, Boston.
    EXPECT_NE(boston->level, cities);
    EXPECT_EQ(boston->level->distance, 4);
    EXPECT_EQ(LevelGetEffectiveName(boston->level), "City");
    EXPECT_EQ(ParentFindKeyKid(path, "East"), east);
    EXPECT_EQ(ParentFindKeyKid(own, "Boston"), boston);
    EXPECT_TRUE(LevelHasSubdimension(regions) && LevelBelowSubDim(boston->level));
    // The cities below By East no longer count for the dimension, which leaves East, West and
    // Reno. After the change back it is five again.
    EXPECT_EQ(DimensionCategoryCount(dimension), 3u);

    ASSERT_EQ(RootChangeToCategory(east), east) << session().error.text();
    EXPECT_EQ(tree(), "East(Boston Albany) West(Reno)");
    EXPECT_EQ(boston->level, cities);
    EXPECT_EQ(ParentFindKeyKid(east, "Boston"), boston);
    EXPECT_EQ(DimensionCategoryCount(dimension), 5u);
    // No level follows City any more: the one made for the sub-dimension went with it.
    EXPECT_EQ(DimensionNextLevel(dimension, cities), Ref<Level>());
    // The root of the whole dimension isn't a sub-dimension's root and can't be changed into a
    // category.
    EXPECT_FALSE(RootChangeToCategory(dimension->root));
    EXPECT_EQ(session().error, MessageId::NotSubdimensionRoot);
}

TEST_F(CategoryTest, MoveBetweenADimensionAndItsSubDimension) {
    const Ref<Category> reno = city("Reno"), boston = city("Boston");
    ASSERT_TRUE(CategoryChangeToRoot(east));
    const Ref<Category> own = RootPrimaryDrill(east);
    EXPECT_EQ(CategoryMoveWithinLevel(reno, east), MessageId::MoveOnlyWithinLevel);  // below a root are drill paths
    // Given the drill path as the new parent, the move across the border works. The city takes the
    // level of its new siblings.
    ASSERT_EQ(ParentMoveKid(own, reno, boston, false), MessageId::None);
    EXPECT_EQ(tree(), "East(By East(Reno Boston Albany)) West");
    EXPECT_EQ(reno->level, boston->level);
    EXPECT_EQ(ParentFindKeyKid(own, "Reno"), reno);
    // Moving out works the same way: below West, Boston belongs to the dimension's own City level
    // again.
    ASSERT_EQ(ParentMoveKid(west, boston, {}, false), MessageId::None);
    EXPECT_EQ(boston->level, cities);
    EXPECT_EQ(ParentFindKeyKid(west, "Boston"), boston);
    EXPECT_EQ(ParentMoveKid(own, west, {}, true), MessageId::InternalError);  // nothing there lies beside its level
    EXPECT_EQ(tree(), "East(By East(Reno Albany)) West(Boston)");
}

TEST_F(CategoryTest, ChildrenAreFoundByTheirPlace) {
    // With Reno this makes 51 children, with places 0 to 50.
    for (int i = 0; i < 50; ++i) makeCategory({west, cities}, std::to_string(i));
    const auto expectPlaces = [this] {
        // The expected order comes from walking the links, independent of the lookup by place
        // under test. The places asked for jump forwards and backwards, to the start and near the
        // end, so a lookup that counts on from the previous answer would be caught out.
        std::vector<Ref<Category>> children;
        for (Ref<CategoryLink> link; (link = ParentNextKidRef(west, link));) children.push_back(link->child);
        for (const int index : {0, 30, 29, 49, 1, 20, 21, 48, 0})
            EXPECT_EQ(ParentGetKidByIndex(west, index), children[static_cast<std::size_t>(index)]) << index;
    };
    expectPlaces();
    {
        // The move happens within a savepoint, and the places are compared inside it and again
        // after its end. Both times the lookup has to agree with the links as they are then.
        Savepoint trial;
        CategoryMoveWithinLevel(ParentGetKidByIndex(west, 40), west, ParentGetKidByIndex(west, 3));
        expectPlaces();
    }
    expectPlaces();
    // 51 is just past the last place.
    EXPECT_FALSE(ParentGetKidByIndex(west, 51) || ParentGetKidByIndex(west, -1));
}

TEST_F(CategoryTest, AnOrphanageTakesOnlyWhatMissesAParent) {
    const Ref<Category> orphanage = makeCategory({path, regions}, "Orphans");
    ParentMarkOrphanage(path, orphanage, true);
    EXPECT_EQ(ParentOrphanage(path), orphanage);
    // late is a city, and once unlinked it has no region. Adding it to the drill path puts it
    // below the orphanage instead, which is a region.
    const Ref<Category> orphan = makeCategory({west, cities}, "late");
    CategoryUnlinkParent(orphan, west);
    EXPECT_EQ(ParentAddCategory(path, orphan), MessageId::None);
    EXPECT_EQ(CategoryParent(orphan), orphanage);
    // North is a region and belongs directly below the path, so the orphanage isn't used for it.
    const Ref<Category> sibling = makeCategory({path, regions}, "North");
    CategoryUnlinkParent(sibling, path);
    EXPECT_EQ(ParentAddCategory(path, sibling), MessageId::None);
    EXPECT_EQ(CategoryParent(sibling), path);
    // The mark goes with the category: the path has no orphanage afterwards.
    EXPECT_EQ(CategoryDelete(orphanage), MessageId::None);
    EXPECT_FALSE(ParentOrphanage(path));
}

TEST_F(CategoryTest, WhatAGroupHidStaysHiddenWithoutIt) {
    // A level without a column only groups the one below.
    const Ref<Level> areas = LevelCreateBeforeInDrill(0, path, cities);
    ASSERT_TRUE(areas);
    const Ref<Category> area = makeCategory({east, areas}, "", "Coast");
    for (const char* name : {"Boston", "Albany"}) ASSERT_EQ(CategoryMoveWithinLevel(city(name), area), MessageId::None);
    ASSERT_EQ(tree(), "East(Coast(Boston Albany)) West(Reno)");
    // Four views differ in what they do to the group: nothing, cloak, summarize, clip.
    std::vector<Ref<View>> views;
    for (int i = 0; i < 4; ++i) {
        views.push_back(ViewCreate(0, dimension, ViewKind::Custom));
        ViewListLink(views.back());
    }
    ASSERT_EQ(ViewCloakCategory(views[1], area), MessageId::None);
    ASSERT_EQ(ViewSummarizeCategory(views[2], area), MessageId::None);
    ASSERT_EQ(ViewClipCategory(views[3], area), MessageId::None);
    // The cities aren't deleted with the group but move up to East. What a view said about the
    // group has to pass to them at this moment, as nothing else would hide them later.
    ASSERT_EQ(CategoryDelete(area), MessageId::None);
    EXPECT_EQ(tree(), "East(Boston Albany) West(Reno)");
    // Summarizing the group hid the cities below it, so they end up cloaked just as in the view
    // that cloaked the group.
    const ViewStatus expected[] = {ViewStatus::Shown, ViewStatus::Cloaked, ViewStatus::Cloaked, ViewStatus::Filtered};
    for (std::size_t i = 0; i < views.size(); ++i) {
        EXPECT_EQ(ViewCategoryStatus(views[i], city("Boston")), expected[i]) << i;
        // Inheriting again from the root must not bring the cities back.
        ViewInheritCategoryStatus(views[i], dimension->root);
        EXPECT_EQ(ViewCategoryStatus(views[i], city("Boston")), expected[i]) << i;
    }
}

TEST_F(CategoryTest, ChildrenCanBeReplacedAndRearranged) {
    const Ref<Category> boston = city("Boston"), albany = city("Albany"), reno = city("Reno");
    // These are the links to Boston and Albany. The test moves the links themselves, and the
    // second one is used again after it has been taken out.
    const Ref<CategoryLink> first = ParentNextKidRef(east, {}), second = ParentNextKidRef(east, first);
    ASSERT_EQ(ParentLinkKidRefFirst(east, second), MessageId::None);
    EXPECT_EQ(tree(), "East(Albany Boston) West(Reno)");
    // An unlinked child has no parent and is gone from the index, but the link can still be put
    // below another parent.
    ParentUnlinkKidRef(east, second);
    EXPECT_FALSE(ParentFindKeyKid(east, "Albany") || CategoryParent(albany));
    ASSERT_EQ(ParentLinkKidRefAfter(west, ParentNextKidRef(west, {}), second), MessageId::None);
    EXPECT_EQ(tree(), "East(Boston) West(Reno Albany)");
    EXPECT_EQ(ParentFindKeyKid(west, "Albany"), albany);

    // What was replaced goes, unless it hangs below another parent too.
    EXPECT_EQ(ParentReplaceKid(west, reno, albany), MessageId::CategoryTwiceBelowPath);
    // Albany was already below West, so it couldn't replace Reno there. It is taken out first, and
    // then it can replace Boston below East.
    CategoryUnlinkParent(albany, west);
    ASSERT_EQ(ParentReplaceKid(east, boston, albany), MessageId::None);
    EXPECT_EQ(tree(), "East(Albany) West(Reno)");
    EXPECT_FALSE(city("Boston") || ParentFindKeyKid(east, "Boston"));
    EXPECT_EQ(ParentFindKeyKid(east, "Albany"), albany);

    // The index can be dropped and built again from the children; the tree isn't touched, but
    // lookups by source value find nothing in between.
    ParentDestroyKeyIndex(east);
    EXPECT_FALSE(ParentFindKeyKid(east, "Albany"));
    ASSERT_EQ(ParentRebuildKeyIndex(path, east), MessageId::None);
    EXPECT_EQ(ParentFindKeyKid(east, "Albany"), albany);
    // East goes together with the child it still has.
    ASSERT_EQ(ParentDeleteParent(east), MessageId::None);
    EXPECT_EQ(tree(), "West(Reno)");
}

TEST_F(CategoryTest, ANewCategoryHangsInTheOrphanageOfOtherPaths) {
    // Making a second way to City below brings up this question, so an answer is set beforehand.
    model.host.answer(MessageId::SourceValuesMayRepeat, {Answer::No});
    // A second drill path that also leads to City, so each city has one parent per path.
    // CategoryMom asks for the parent along a given path.
    const Ref<Category> sizes = DrillCreate(0, dimension->root, cities);
    ASSERT_TRUE(sizes);
    const Ref<Level> size = LevelCreateBeforeInDrill(0, sizes, cities);
    const Ref<Category> unsized = makeCategory({sizes, size}, "unknown", "unknown");
    // Only the parent in the first path is given. As long as sizes has no orphanage, the city
    // hangs directly below that drill path.
    ASSERT_TRUE(CategoryCreate({.code = "Salem", .parent = east, .level = cities}));
    EXPECT_EQ(CategoryMom(city("Salem"), sizes), sizes);
    ParentMarkOrphanage(sizes, unsized, true);
    ASSERT_TRUE(CategoryCreate({.code = "Lynn", .parent = east, .level = cities}));
    EXPECT_EQ(CategoryMom(city("Lynn"), sizes), unsized);
}

TEST_F(CategoryTest, KeepWhatLiesBesideThemThroughAllChanges) {
    const Ref<View> view = ViewCreate(0, dimension, ViewKind::Custom);
    ViewListLink(view);
    ViewSummarizeCategory(view, east);
    const Ref<CubeGroup> group = createObject<CubeGroup>(ObjectType::CubeDefinition, 0, "By region");
    modelCubes.addLast(session().application, group);
    const Ref<Cube> cube = createObject<Cube>(ObjectType::CubeDefinition, 0, "East");
    // The index finds a cube by its group and the number of its category, so both are set before
    // the cube is added to it.
    edit(cube).category = east;
    edit(cube).group = group;
    cubesOf.addLast(group, cube);
    cubesByCategory.add(cube);
    const Ref<Category> special = SpecialCreate(0, dimension->root);
    ASSERT_EQ(CategorySetShareCategory(east, special), MessageId::None);
    UniqueSetDescription(east->id, "the sunny side");
    const ObjectId id = east->id;
    // All of these hang on the id, the number or the code of east. They would be lost if a change
    // made a new category in place of the old one.
    const auto expectSame = [&] {
        EXPECT_EQ(UniqueObject(id), Ref<Object>(east));
        EXPECT_EQ(DimensionFindCategoryByCatCode(dimension, "E"), east);
        EXPECT_EQ(CategoryShare(east), special);
        EXPECT_EQ(UniqueDescription(id), "the sunny side");
        EXPECT_EQ(ViewCategoryStatus(view, east), ViewStatus::Summarized);
        // east is summarized, so what lies below it is hidden in this view.
        EXPECT_EQ(ViewCategoryStatus(view, city("Boston")), ViewStatus::Hidden);
        EXPECT_EQ(cubesByCategory.find({group, east.number}), cube);
    };
    ASSERT_TRUE(CategoryChangeToRoot(east));
    expectSame();
    ASSERT_TRUE(RootChangeToCategory(east));
    expectSame();
    ASSERT_EQ(CategoryMoveWithinLevel(east, path), MessageId::None);
    expectSame();

    // A cube goes with its category, when the user agrees.
    model.host.answer(MessageId::DeleteCubesOfGroup, {Answer::No, Answer::Yes});
    // The first answer is No, which cancels the whole deletion and must leave everything in place.
    // The second call gets the Yes.
    EXPECT_EQ(CategoryDelete(east), MessageId::Cancelled);
    expectSame();
    EXPECT_EQ(CategoryDelete(east), MessageId::None);
    EXPECT_TRUE(cubesOf.empty(group));
    // These records are looked up by id, which still works as a question after the category is
    // gone.
    EXPECT_FALSE(sideRecordOf<Share>(id) || sideRecordOf<Description>(id));
}

TEST_F(CategoryTest, ADeletionCanBeCancelled) {
    // Enough children that the host can stop the deletion on its way.
    for (int i = 0; i < 200; ++i) makeCategory({east, cities}, std::to_string(i));
    const std::string before = tree();
    model.host.abortAt(2);
    EXPECT_EQ(CategoryDelete(east), MessageId::Cancelled);
    EXPECT_EQ(tree(), before);
    // Taking the deletion back has to restore the index and the level of each child, not just the
    // tree.
    EXPECT_EQ(ParentFindKeyKid(east, "199")->level, cities);
    EXPECT_EQ(CategoryDelete(east), MessageId::None);
    EXPECT_EQ(tree(), "West(Reno)");
    EXPECT_EQ(LevelCategoryCount(cities), 1u);
    // This count includes the root and the drill path: with West and Reno that makes four.
    EXPECT_EQ(ApplicationCategoryCount(), 4u);
    // A root can't be deleted as a category; it goes with its dimension.
    EXPECT_EQ(CategoryDelete(dimension->root), MessageId::CannotDeleteRootCategory);
    EXPECT_EQ(DimensionDelete(dimension), MessageId::None);
    EXPECT_EQ(ApplicationCategoryCount(), 0u);
}

TEST_F(CategoryTest, ManyDeletionsAreCountedInABoxThatStopsThem) {
    for (int i = 0; i < 600; ++i) makeCategory({east, cities}, std::to_string(i));
    const std::string before = tree();
    std::string step, label;
    bool stop = true;
    host().progress = [](ProgressEvent) { return true; };
    host().stepName = [&step](std::string_view name) { step = name; };
    // Called to ask whether to stop. The text is read here because the box shows it while the work
    // is running.
    host().progressAborted = [&] {
        label = GetAnimationDetails().label1 + std::to_string(GetAnimationDetails().counterData);
        return stop;
    };
    EXPECT_EQ(LevelPurge(cities, false), MessageId::Cancelled);
    EXPECT_EQ(tree(), before);
    EXPECT_EQ(step, "Deleting categories...");
    // The first question already stops the work, so the counter still stands at the full number:
    // 600 new cities and the three of the fixture.
    EXPECT_EQ(label, "Number of categories to be deleted: " + std::to_string(LevelCategoryCount(cities)));
    stop = false;
    EXPECT_EQ(LevelPurge(cities, false), MessageId::None);
    EXPECT_EQ(LevelCategoryCount(cities), 0u);
}

TEST_F(CategoryTest, FilteringTakesWhatLiesBelow) {
    ASSERT_EQ(CategorySetClipped(east, true), MessageId::None);
    EXPECT_EQ(CategoryViewStatus(east, 0), ViewStatus::Filtered);
    // The child has no filter of its own; it is out because east is.
    EXPECT_EQ(CategoryViewStatus(city("Boston"), 0), ViewStatus::Excluded);
    // The call succeeds, but Boston stays clipped as long as its parent is.
    ASSERT_EQ(CategorySetClipped(city("Boston"), false), MessageId::None);
    EXPECT_TRUE(CategoryClipped(city("Boston")));
    ASSERT_EQ(CategorySetClipped(east, false), MessageId::None);
    EXPECT_EQ(CategoryViewStatus(city("Boston"), 0), ViewStatus::Shown);
    // Suppressing is different from filtering: it affects east alone, and Boston is still shown.
    ASSERT_EQ(CategorySetSuppressed(east, true), MessageId::None);
    EXPECT_EQ(CategoryViewStatus(east, 0), ViewStatus::Suppressed);
    EXPECT_EQ(CategoryViewStatus(city("Boston"), 0), ViewStatus::Shown);
    EXPECT_EQ(CategorySetClipped(dimension->root, true), MessageId::RootCannotLeaveView);
}

}  // namespace
}  // namespace engine
