// What readers of a cube see of its structure.
#include <gtest/gtest.h>

#include <functional>

#include "dataserver/local/read/tests/readscube.h"

namespace local::testing {
namespace {

using Ids = std::vector<QmdsId>;
using List = std::function<QmdsStatus(void*, QmdsConnection, QmdsId*, std::uint16_t, std::uint16_t*)>;

// Binds the category and the kind of link, so that calls with different parameters fit the one
// List signature and can share a table of cases. 1 follows main links, 0 alternate ones.
List childrenOf(QmdsId id, std::uint8_t mainLinks) {
    return [=](void* driver, QmdsConnection cube, QmdsId* ids, std::uint16_t capacity, std::uint16_t* count) {
        return qmdsmvGetChildren(driver, cube, id, ids, capacity, mainLinks, count);
    };
}
List parentsOf(QmdsId id, std::uint8_t mainLinks) {
    return [=](void* driver, QmdsConnection cube, QmdsId* ids, std::uint16_t capacity, std::uint16_t* count) {
        return qmdsmvGetParents(driver, cube, id, ids, capacity, mainLinks, count);
    };
}
// The closure holds its own copy of the categories, so the pointer passed to the read stays valid
// for as long as the List exists.
template <class Read>
List levelsOf(Read read, Ids categories) {
    return [=](void* driver, QmdsConnection cube, QmdsId* ids, std::uint16_t capacity, std::uint16_t* count) {
        return read(driver, cube, categories.data(), static_cast<std::uint16_t>(categories.size()), ids, capacity,
                    count);
    };
}

TEST(Reads, ListsKeepOrderCountsAndCapacity) {
    ReadsCube cube;
    const auto measureDimensions = [](void* driver, QmdsConnection number, QmdsId* ids, std::uint16_t capacity,
                                      std::uint16_t* count) {
        return qmdsmvGetMeasureDimensionList(driver, number, Sales, ids, capacity, count);
    };
    // Levels come in the order of insertion, Item before Group, whereas the levels below a
    // category run from the top down. Margin is missing among the measures because it hangs in a
    // hidden folder.
    const struct {
        const char* name;
        List read;
        Ids expected;
    } cases[] = {
        {"dimensions", qmdsmvGetDimensionList, {Products, Years, CubeBuild::Measures}},
        {"all dimensions", qmdsmvRealDimensionList, {Products, Years, CubeBuild::Measures}},
        {"dimensions of a measure", measureDimensions, {Products, Years, CubeBuild::Measures}},
        {"levels", qmdsmvGetLevelList, {Item, Group}},
        {"measures", qmdsmvGetMeasureList, {Sales, Costs}},
        {"children", childrenOf(AllProducts, 1), {Drinks, Food}},
        {"alternate children", childrenOf(Liked, 0), {Tea, Bread}},
        {"no children", childrenOf(Tea, 1), {}},
        {"parents", parentsOf(Tea, 1), {Drinks}},
        {"alternate parents", parentsOf(Tea, 0), {Liked}},
        {"levels below", levelsOf(qmdsmvGetChildLevels, {AllProducts}), {Group, Item}},
        {"levels above", levelsOf(qmdsmvGetParentLevels, {Ale, Food}), {Item, Group}},
    };
    for (const auto& [name, read, expected] : cases)
        for (std::size_t capacity = 0; capacity <= expected.size() + 1; ++capacity) {
            // For {Drinks, Food} and capacity 1 the buffer must become {Drinks, 77, 77, 77}, for 2
            // {Drinks, Food, 77, 77}, and for 3 {Drinks, Food, 0, 77}. So the closing zero is
            // written only where there is room, and the count is 2 each time, even when the list
            // is cut short.
            constexpr QmdsId Untouched = 77;
            // The buffer is one longer than the largest capacity tried, so a write past the
            // capacity shows up as a changed 77.
            Ids ids(expected.size() + 2, Untouched);
            Ids wanted = ids;
            std::copy_n(expected.begin(), std::min(capacity, expected.size()), wanted.begin());
            if (capacity > expected.size()) wanted[expected.size()] = 0;
            std::uint16_t count = Untouched;
            EXPECT_EQ(read(cube.driver(), cube.number(), ids.data(), static_cast<std::uint16_t>(capacity), &count),
                      qmds::StatusOk);
            EXPECT_EQ(count, expected.size()) << name;
            EXPECT_EQ(ids, wanted) << name << " " << capacity;
        }
}

// Shelves hold products, too, one step lower than their groups do.
TEST(Reads, NameLevelsBelowAllThatLieAboveThem) {
    constexpr QmdsId Aisle = 33, Shelf = 34;
    // Ale now lies two links below AllProducts by way of Drinks, but three by way of 110 and 111.
    // Its level must follow the deepest of these ways, or Item would be named before Shelf. The
    // new levels are inserted after Item, so the order of insertion alone would not give the right
    // answer.
    ReadsCube cube([](CubeBuild& build) {
        void* const driver = build.driver();
        for (const QmdsLevel& level : {QmdsLevel{Aisle, Products, 0}, QmdsLevel{Shelf, Products, 0}})
            build.done(qmdsmvInsertLevel(driver, build.connection(), &level));
        build.done(qmdsmvInsertText(driver, build.connection(), static_cast<std::uint16_t>(qmds::ObjectKind::Level),
                                    Shelf, 0, "Level 9"));
        build.category(110, Products, 0, 0, Aisle);
        build.category(111, Products, 110, 0, Shelf);
        // 110 was made without a parent and is reached from AllProducts by this alternate link
        // alone, so the levels below must be gathered over both kinds of link.
        build.done(qmdsmvInsertDrill(driver, build.connection(), AllProducts, 110, 1));
        build.done(qmdsmvInsertDrill(driver, build.connection(), 111, Ale, 0));
    });
    QmdsId levels[5];
    const QmdsId top[] = {AllProducts};
    std::uint16_t count = 0;
    ASSERT_EQ(cube.errorOf(qmdsmvGetChildLevels, top, 1, levels, 5, &count), Error::None);
    ASSERT_EQ(count, 4);
    EXPECT_EQ(levels[2], Shelf);
    // The order of Group and Aisle is left open, as both lie one step below the top.
    EXPECT_EQ(levels[3], Item);
}

TEST(Reads, EndTextsOnlyWhereTheBufferHasRoom) {
    ReadsCube cube;
    // "Tea" has three letters: size 2 cuts it, size 3 holds it without an end, and only size 4 has
    // room for the closing zero. The array's own zero behind the four question marks keeps the
    // comparison within bounds.
    for (const auto& [size, expected] : {std::pair{2, "Te??"}, {3, "Tea?"}, {4, "Tea"}}) {
        char text[] = "????";
        EXPECT_EQ(qmdsmvGetText(cube.driver(), cube.number(), Tea, 0, text, static_cast<std::uint16_t>(size)), 0);
        EXPECT_STREQ(text, expected);
    }
}

TEST(Reads, TellWhatIsNotThere) {
    ReadsCube cube;
    constexpr QmdsId Nowhere = 999;
    QmdsDimension dimension;
    QmdsLevel level;
    QmdsCategory category;
    QmdsMeasure measure;
    QmdsExchangeRate rate;
    QmdsCurrency currency;
    // Starts at 1, so the 0 expected further down must have been written by a call that failed.
    std::uint16_t count = 1;
    char text[8];
    EXPECT_EQ(cube.errorOf(qmdsmvGetDimension, Nowhere, &dimension), Error::NotFound);
    EXPECT_EQ(cube.errorOf(qmdsmvGetLevel, Nowhere, &level), Error::NotFound);
    EXPECT_EQ(cube.errorOf(qmdsmvGetCategory, Nowhere, &category), Error::NotFound);
    // Tea exists, but as a category: an id counts only for the kind of object that is asked for.
    EXPECT_EQ(cube.errorOf(qmdsmvGetMeasure, Tea, &measure), Error::NotFound);
    EXPECT_EQ(cube.errorOf(qmdsmvFindMeasure, "Tea", &measure), Error::NotFound);
    EXPECT_EQ(cube.errorOf(qmdsmvGetChildren, Nowhere, nullptr, 0, 1, &count), Error::NotFound);
    // Names of dimensions are matched with their case, unlike the codes of currencies. A name that
    // is missing also has another error than an id that is missing.
    EXPECT_EQ(cube.errorOf(qmdsmvFindDimension, "years", &dimension), Error::NameNotFound);
    EXPECT_EQ(cube.errorOf(qmdsmvGetCurrency, "EUR", &currency), Error::NameNotFound);
    // The name exists in Products, but the search is confined to Years. This call and those for
    // texts report a status of their own, so the status is compared and not the error number.
    EXPECT_EQ(qmdsmvFindCategory(cube.driver(), cube.number(), Years, "Tea", &category), qmds::StatusNotFound);
    EXPECT_EQ(qmdsmvGetText(cube.driver(), cube.number(), Tea, 4, text, sizeof text), qmds::StatusNotFound);
    EXPECT_EQ(qmdsmvGetText(cube.driver(), cube.number(), Tea, 99, text, sizeof text), qmds::StatusNotFound);
    EXPECT_EQ(qmdsmvGetTextLength(cube.driver(), cube.number(), Tea, 4, &count), qmds::StatusNotFound);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(qmdsmvGetExchangeRate(cube.driver(), cube.number(), Year2024, 7, &rate), qmds::StatusFailed);
    EXPECT_EQ(cube.errorOf(qmdsmvFindDimension, "Years", &dimension), Error::None);  // behind one without a name
    EXPECT_EQ(dimension.id, Years);
}

TEST(Reads, CategoryClassesChooseWhatListsShow) {
    ReadsCube cube;
    enum : std::uint32_t { Regular = 1, Special = 2 };
    // The result joins the bits of the category and of what lies below it down to the stop, which
    // may be a category or a level; 0 goes all the way. Liked alone is special, but down to Item
    // it takes in Tea and Bread, which are regular. A stop in another dimension gives 0.
    const struct {
        QmdsId category, stop;
        std::uint32_t classes;
    } cases[] = {{AllProducts, 0, Regular | Special},
                 {AllProducts, AllProducts, Regular},
                 {Drinks, 0, Regular},
                 {Liked, Liked, Special},
                 {Liked, Item, Regular | Special},
                 {Drinks, Year2024, 0}};
    for (const auto& [category, stop, expected] : cases) {
        std::uint32_t classes = 77;
        EXPECT_EQ(cube.errorOf(qmdsmvGetCategoryClass, category, stop, &classes), Error::None);
        EXPECT_EQ(classes, expected) << category << " " << stop;
    }
    std::uint16_t count = 0;
    // From here on lists show special categories only: the main children Drinks and Food drop out,
    // which leaves 0, while Liked remains as the one alternate child.
    EXPECT_EQ(cube.errorOf(qmdsmvSetCategoryClass, Special), Error::None);
    EXPECT_EQ(cube.errorOf(qmdsmvGetChildren, AllProducts, nullptr, 0, 1, &count), Error::None);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(cube.errorOf(qmdsmvGetChildren, AllProducts, nullptr, 0, 0, &count), Error::None);
    EXPECT_EQ(count, 1);
}

}  // namespace
}  // namespace local::testing
