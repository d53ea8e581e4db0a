// What category sets get from the driver: children and descendants of a category.
#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>

#include "dataserver/local/read/tests/readscube.h"

namespace local::testing {
namespace {

using Ids = std::vector<QmdsId>;

// Holds arrays that the driver allocates and the caller must release. The pointers start as null,
// so a call that returns nothing gives an empty list and a harmless free. A copy of this struct
// would free the same arrays twice.
struct Lists {
    QmdsId *ids = nullptr, *parents = nullptr;
    std::uint32_t capacity = 0, count = 0;

    ~Lists() {
        std::free(ids);
        std::free(parents);
    }
    Ids idList() const { return {ids, ids + count}; }
    Ids parentList() const { return {parents, parents + count}; }
};

// A result other than 0 asks the driver to stop, which the tests see as Interrupted.
std::uint8_t stop() {
    return 1;
}

// The targets are the categories of the wanted level, or the leaves for level 0, while the full
// list also holds the start and what lies between. Parents stand at the same index as their
// category, with 0 for the start: in the first case Tea at index 2 has Drinks. An unknown start,
// 999, gives empty lists and no error.
TEST(CategorySets, DescendantsAreThoseOfALevelTheLeavesOrAll) {
    ReadsCube cube;
    const struct {
        QmdsId start, level;
        Ids targets, all, parentsOfAll;
    } cases[] = {
        {AllProducts,
         0,
         {Tea, Ale, Bread},
         {AllProducts, Drinks, Tea, Ale, Food, Bread},
         {0, AllProducts, Drinks, Drinks, AllProducts, Food}},
        {AllProducts, Group, {Drinks, Food}, {AllProducts, Drinks, Food}, {0, AllProducts, AllProducts}},
        {Tea, 0, {Tea}, {Tea}, {0}},
        {Tea, Group, {}, {Tea}, {0}},
        {999, 0, {}, {}, {}},
    };
    for (const auto& [start, level, targets, all, parentsOfAll] : cases) {
        Lists some, every;
        EXPECT_EQ(cube.errorOf(qmdsmvCSGetDescendants, start, nullptr, 0, level, 0, &some.ids, nullptr, &some.capacity,
                               &some.count),
                  Error::None);
        EXPECT_EQ(some.idList(), targets) << start << " " << level;
        EXPECT_EQ(cube.errorOf(qmdsmvCSGetAllDescendants, start, nullptr, 0, level, 0, &every.ids, &every.parents,
                               &every.capacity, &every.count),
                  Error::None);
        EXPECT_EQ(every.idList(), all) << start << " " << level;
        EXPECT_EQ(every.parentList(), parentsOfAll) << start << " " << level;
    }
}

TEST(CategorySets, ChildrenFollowLinksClassesAndTheCallback) {
    ReadsCube cube;
    const auto children = [&](QmdsId category, std::uint8_t mainLinks) {
        Lists found;
        EXPECT_EQ(cube.errorOf(qmdsmvCSGetChildren, category, nullptr, 0, 0, mainLinks, &found.ids, &found.capacity,
                               &found.count),
                  Error::None);
        // The ids are copied into the result before found frees the driver's array.
        return found.idList();
    };
    EXPECT_EQ(children(AllProducts, 1), (Ids{Drinks, Food}));
    EXPECT_EQ(children(Liked, 0), (Ids{Tea, Bread}));
    EXPECT_EQ(children(999, 1), Ids{});
    Lists none;
    EXPECT_EQ(cube.errorOf(qmdsmvCSGetChildren, AllProducts, stop, 0, 0, 1, &none.ids, &none.capacity, &none.count),
              Error::Interrupted);
    EXPECT_EQ(cube.errorOf(qmdsmvCSGetDescendants, AllProducts, stop, 0, 0, 0, &none.ids, nullptr, &none.capacity,
                           &none.count),
              Error::Interrupted);

    // Even Drinks, which this class may see, is not listed, because AllProducts itself is denied
    // to it. This comes last since the class stays set on the connection.
    EXPECT_EQ(cube.errorOf(qmdsmvSetUserClass, "", Drinkers), Error::None) << "a class that may not see food";
    EXPECT_EQ(children(AllProducts, 1), Ids());  // isn't there for the class
}

}  // namespace
}  // namespace local::testing
