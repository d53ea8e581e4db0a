/*
 * Tests the ordered lists of children and parents that links form between categories, for main and
 * alternate links. The tests insert nine categories, add links between them and compare what the
 * cube then reads back. The ordering test is driven by a table of steps: apply runs a row, then
 * the helpers children and parents read both lists and hold their lengths against the counters in
 * the category records. The other tests cover rollback, reachability, hidden links and categories,
 * and walks over links that were overwritten at random.
 */
#include <gmock/gmock.h>

#include <random>

#include "dataserver/local/tests/testcube.h"

namespace local::testing {
namespace {

using Ids = std::vector<std::uint32_t>;
using ::testing::ElementsAre;

constexpr std::uint32_t Root = 1;
constexpr std::uint32_t Categories = 9;  // ids from Root on

// Leaves categories 1 to 9 without links, all in dimension 1, so that each test builds its own
// graph.
void makeCategories(CubeConnection& cube) {
    for (std::uint32_t id = Root; id <= Categories; ++id) {
        CategoryRecord category;
        category.id = id;
        category.dimension = 1;
        ASSERT_DONE(cube.categories.insert(category));
    }
    DimensionEntry dimension;
    dimension.id = 1;
    dimension.root = Root;
    cube.dimensions.append(dimension);
    // The table was changed directly, so the flag has to tell the cube that its dimensions need
    // writing.
    cube.pending |= Pending::Dimensions;
}

// Fetches the category anew for each call, because its counters change with every link added or
// removed. The size check catches a counter that no longer agrees with the list itself.
Ids children(CubeConnection& cube, std::uint32_t id, Link link = Link::Main) {
    auto category = cube.categories.get(id);
    EXPECT_TRUE(category);
    auto ids = cube.links.children(*category, link);
    EXPECT_TRUE(ids);
    EXPECT_EQ(ids->size(), link == Link::Main ? category->children : category->alternateChildren);
    return *ids;
}

Ids parents(CubeConnection& cube, std::uint32_t id, Link link = Link::Main) {
    auto category = cube.categories.get(id);
    EXPECT_TRUE(category);
    auto ids = cube.links.parents(*category, link);
    EXPECT_TRUE(ids);
    EXPECT_EQ(ids->size(), link == Link::Main ? category->parents : category->alternateParents);
    return *ids;
}

// Each row changes the links that the rows before have left.
struct Step {
    // Detach uses only first; its second merely names the child whose parents are compared
    // afterwards.
    enum Action { Add, MoveChild, MoveParent, Remove, Detach } action;
    std::uint32_t first, second;  // parent and child; for MoveParent child and parent
    std::uint32_t next;           // the entry before which the link goes
    Ids children, parents;        // afterwards: of the parent, of the child
    Error error = Error::None;
};

// A next of 0 puts the link at the end. With {2, 3} below 1, adding 4 before 2 gives {4, 2, 3},
// and adding 5 before 3 then gives {4, 2, 5, 3}. Rows with an error expect the lists as they were,
// and moving an entry before itself succeeds without changing anything.
const Step steps[] = {
    {Step::Add, 1, 2, 0, {2}, {1}},
    {Step::Add, 1, 3, 0, {2, 3}, {1}},
    {Step::Add, 1, 4, 2, {4, 2, 3}, {1}},
    {Step::Add, 1, 5, 3, {4, 2, 5, 3}, {1}},
    {Step::Add, 1, 5, 0, {4, 2, 5, 3}, {1}, Error::AlreadyPresent},
    {Step::Add, 1, 6, 7, {4, 2, 5, 3}, {}, Error::NotFound},
    {Step::Add, 1, 1, 0, {4, 2, 5, 3}, {}, Error::SpecialCategoryRefused},
    {Step::MoveChild, 1, 4, 0, {2, 5, 3, 4}, {1}},
    {Step::MoveChild, 1, 4, 2, {4, 2, 5, 3}, {1}},
    {Step::MoveChild, 1, 2, 3, {4, 5, 2, 3}, {1}},
    {Step::MoveChild, 1, 2, 2, {4, 5, 2, 3}, {1}},
    {Step::MoveChild, 1, 6, 0, {4, 5, 2, 3}, {}, Error::NotFound},
    {Step::MoveChild, 1, 5, 7, {4, 5, 2, 3}, {1}, Error::NotFound},
    {Step::Add, 2, 6, 0, {6}, {2}},
    {Step::Add, 3, 6, 0, {6}, {2, 3}},
    {Step::Add, 4, 6, 0, {6}, {2, 3, 4}},
    {Step::MoveParent, 6, 4, 2, {6}, {4, 2, 3}},
    {Step::MoveParent, 6, 4, 0, {6}, {2, 3, 4}},
    {Step::Remove, 3, 6, 0, {}, {2, 4}},
    {Step::Remove, 3, 6, 0, {}, {2, 4}, Error::NotFound},
    {Step::Remove, 1, 4, 0, {5, 2, 3}, {}},
    {Step::Remove, 1, 3, 0, {5, 2}, {}},
    {Step::Detach, 2, 6, 0, {}, {4}},
};

// Remove and Detach take no next, and Detach no link kind either.
Result<> apply(Links& links, const Step& step, Link link) {
    switch (step.action) {
        case Step::Add:
            return links.add(step.first, step.second, link, step.next);
        case Step::MoveChild:
            return links.moveChild(step.first, step.second, link, step.next);
        case Step::MoveParent:
            return links.moveParent(step.first, step.second, link, step.next);
        case Step::Remove:
            return links.remove(step.first, step.second, link);
        case Step::Detach:
            return links.detach(step.first);
    }
    return {};
}

TEST(Links, KeepBothListsInOrder) {
    for (const Link link : {Link::Main, Link::Alternate}) {
        // Each link kind starts with a new cube, since the expected lists of the table begin with
        // no links at all.
        const CubePath path;
        OpenedCube cube(*path);
        makeCategories(*cube);
        for (const Step& step : steps) {
            SCOPED_TRACE("step " + std::to_string(&step - steps));
            EXPECT_EQ(errorOf(apply(cube->links, step, link)), step.error);
            // Every other step is read back from storage.
            if ((&step - steps) % 2) {
                // Odd steps are committed and the loaded state is dropped, so the lists come from
                // what was written. Even steps are read while their changes are still uncommitted.
                cube.commit();
                cube.forget();
            }
            // MoveParent rows name the child first, so the two ids trade places to read the
            // parent's children and the child's parents.
            const bool swapped = step.action == Step::MoveParent;
            EXPECT_EQ(children(*cube, swapped ? step.second : step.first, link), step.children);
            EXPECT_EQ(parents(*cube, swapped ? step.first : step.second, link), step.parents);
        }
        // The last row detached 2 from its parent as well as from its child, which turns {5, 2}
        // below the root into {5}.
        EXPECT_THAT(children(*cube, Root, link), ElementsAre(5));
    }
}

TEST(Links, AreOldAgainAfterRollback) {
    const CubePath path;
    OpenedCube cube(*path);
    makeCategories(*cube);
    ASSERT_DONE(cube->links.add(1, 2, Link::Main));
    ASSERT_DONE(cube->links.add(1, 3, Link::Main));
    cube.commit();
    ASSERT_DONE(cube->links.add(1, 4, Link::Main, 2));
    ASSERT_DONE(cube->links.remove(1, 3, Link::Main));
    // Pushes the uncommitted links out of the cache first, so that the rollback has to undo
    // written records too, not just forget cached ones.
    ASSERT_DONE(cube->writeRecords());
    cube.rollback();
    EXPECT_THAT(children(*cube, 1), ElementsAre(2, 3));
    EXPECT_THAT(parents(*cube, 4), ElementsAre());
}

TEST(Links, TellWhatLiesBelow) {
    DynamicCube cube;
    makeCategories(*cube);
    // 4 hangs below both 2 and 3, so there are two ways from 1 down to 5.
    for (const auto& [parent, child] : {std::pair(1u, 2u), {1u, 3u}, {2u, 4u}, {3u, 4u}, {4u, 5u}})
        ASSERT_DONE(cube->links.add(parent, child, Link::Main));
    ASSERT_DONE(cube->links.add(3, 6, Link::Alternate));
    EXPECT_EQ(cube->links.isBelow(3, 5), true);
    // A category counts as lying below itself.
    EXPECT_EQ(cube->links.isBelow(5, 5), true);
    EXPECT_EQ(cube->links.isBelow(5, 3), false);
    // The way from 1 to 6 goes over 3 and ends in an alternate link, which only isBelowByAnyLink
    // follows.
    EXPECT_EQ(cube->links.isBelow(1, 6), false);
    EXPECT_EQ(cube->links.isBelowByAnyLink(1, 6), true);
    EXPECT_EQ(cube->links.overlap(2, 3), true);
    EXPECT_EQ(cube->links.overlap(5, 1), true);
    EXPECT_EQ(cube->links.overlap(6, 1), false);
}

TEST(Links, ThatAreHiddenAreLeftOutWhenTheCubeSaysSo) {
    constexpr std::uint32_t Virtual = 0x80000001;
    DynamicCube cube;
    makeCategories(*cube);
    CategoryRecord category;
    category.id = Virtual;
    category.dimension = 1;
    ASSERT_DONE(cube->categories.insert(category));
    ASSERT_DONE(cube->links.add(1, 2, Link::Main));
    ASSERT_DONE(cube->links.add(1, 3, Link::Main));
    ASSERT_DONE(cube->links.add(Virtual, 3, Link::Main));
    // Link 1 is the first one added, from 1 to 2. A negated parent marks it as hidden: 1 becomes
    // 0xffffffff. The record goes straight into the cache as changed, past the calls that keep
    // lists and counters.
    LinkRecord hidden = *cube->links.get(1);
    hidden.parent = 0u - hidden.parent;
    ASSERT_TRUE(cube.context.cache.put(CacheKind::Link, *cube, &hidden, {}, RecordCache::Origin::Changed));

    EXPECT_THAT(children(*cube, 1), ElementsAre(2, 3));
    EXPECT_THAT(parents(*cube, 2), ElementsAre(1));
    cube->main.content |= Content::SkipHiddenLinks;
    // Calls links directly, because the helper would compare the one child left with the counter,
    // which still says 2.
    EXPECT_THAT(*cube->links.children(*cube->categories.get(1), Link::Main), ElementsAre(3));
    // Virtual has its top bit set just as a negated parent does, yet it must not be taken for a
    // hidden link.
    EXPECT_THAT(parents(*cube, 3), ElementsAre(1, Virtual));
}

TEST(Links, HideWhatHangsBelowAHiddenCategory) {
    DynamicCube cube;
    makeCategories(*cube);
    // Only adds bits, so flags that a category already has are kept.
    const auto change = [&](std::uint32_t id, std::uint32_t flags, std::uint32_t linkFlags) {
        auto category = *cube->categories.get(id);
        category.flags |= flags;
        category.linkFlags |= linkFlags;
        ASSERT_DONE(cube->categories.update(category));
    };
    change(2, qmds::FlagHidden, LinkFlag::Regular);
    change(3, 0, LinkFlag::Regular);
    change(4, 0, LinkFlag::Special);
    // The flags have to be in place before this, as the test is about what adding a link does to
    // the child. 5 got no link flag of its own and is hidden all the same.
    for (const std::uint32_t child : {3, 4, 5}) ASSERT_DONE(cube->links.add(2, child, Link::Main));
    ASSERT_DONE(cube->links.add(2, 6, Link::Alternate));
    const auto isHidden = [&](std::uint32_t id) { return (cube->categories.get(id)->flags & qmds::FlagHidden) != 0; };
    EXPECT_TRUE(isHidden(3));
    EXPECT_FALSE(isHidden(4)) << "a special category below a regular one";
    EXPECT_TRUE(isHidden(5)) << "not committed yet";
    EXPECT_FALSE(isHidden(6));
}

// Links and heads of a sound cube are overwritten at random. Every walk has to end, whatever it then says.
TEST(Links, OfDamagedCubesNeverHang) {
    // The fixed seed makes each run damage the same records, so a hanging round can be repeated.
    std::mt19937 random(5);
    for (int round = 0; round < 200; ++round) {
        DynamicCube cube;
        makeCategories(*cube);
        // Builds a binary tree, 9 below 4 below 2 below 1, where 3, 6 and 9 hang by alternate
        // links.
        for (std::uint32_t child = 2; child <= Categories; ++child)
            ASSERT_DONE(cube->links.add(child / 2, child, child % 3 ? Link::Main : Link::Alternate));
        for (int damage = 0; damage < 6; ++damage) {
            // The eight links are numbered from 1. New successors range from 0 to lastLink + 1, so
            // a chain may end early, run in a circle or lead to a link that doesn't exist.
            LinkRecord link = *cube->links.get(random() % cube->main.lastLink + 1);
            (random() % 2 ? link.nextChild : link.nextParent) = random() % (cube->main.lastLink + 2);
            link.child = random() % 2 ? link.child : random() % (Categories + 1);
            ASSERT_TRUE(cube.context.cache.put(CacheKind::Link, *cube, &link, {}, RecordCache::Origin::Changed));
            CategoryRecord category = *cube->categories.get(random() % Categories + 1);
            // The counter can be any 16-bit value, so a walk can't rely on it to match the chain.
            category.children = static_cast<std::uint16_t>(random());
            category.firstParent = random() % (cube->main.lastLink + 2);
            category.partitionList = random() % (cube->main.lastLink + 2);
            ASSERT_DONE(cube->categories.update(category));
        }
        // Results are ignored, since errors are as good as lists here. moveChild and detach also
        // change the damaged chains, so later categories meet what earlier ones left behind.
        for (std::uint32_t id = Root; id <= Categories; ++id) {
            const CategoryRecord category = *cube->categories.get(id);
            (void)cube->links.children(category, Link::Main);
            (void)cube->links.partitions(category);
            (void)cube->links.isBelowByAnyLink(Root, id);
            (void)cube->links.moveChild(id, random() % Categories + 1, Link::Main, 0);
            (void)cube->links.detach(id);
        }
    }
}

}  // namespace
}  // namespace local::testing
