// User classes: nothing that one may not see shows up anywhere, and nothing passes from one to the next.
#include <gtest/gtest.h>

#include <tuple>

#include "dataserver/local/read/tests/readscube.h"

namespace local::testing {
namespace {

using qmds::State;

// What is seen of some objects, dimension by dimension.
struct Sight {
    // Kept in the order of the answers, the categories in the order in which look() asks for them,
    // because the comparison heeds order.
    std::vector<QmdsId> dimensions, levels, measures, categories;
    QmdsId root = 0;  // of the products
    bool operator==(const Sight&) const = default;
};
// GoogleTest finds this by its name and the type's namespace, and shows the lists when two sights
// differ.
void PrintTo(const Sight& seen, std::ostream* out) {
    *out << ::testing::PrintToString(std::tie(seen.dimensions, seen.levels, seen.measures, seen.categories, seen.root));
}

// Gathers what the cube shows at the moment, and checks for each category that its record, its
// text, a context and a cell all agree on whether it may be seen.
Sight look(ReadsCube& cube) {
    Sight seen;
    const auto list = [&](auto read, std::vector<QmdsId>& ids) {
        std::uint16_t count = 0;
        // Room for 20 ids, cut to the number that came.
        ids.resize(20);
        EXPECT_EQ(cube.errorOf(read, ids.data(), 20, &count), Error::None);
        ids.resize(count);
    };
    list(qmdsmvGetDimensionList, seen.dimensions);
    list(qmdsmvGetLevelList, seen.levels);
    list(qmdsmvGetMeasureList, seen.measures);
    QmdsDimension products;
    EXPECT_EQ(cube.errorOf(qmdsmvGetDimension, Products, &products), Error::None);
    seen.root = products.rootCategory;
    for (const QmdsId id : {AllProducts, Drinks, Tea, Ale, Food, Bread, Liked, Year2024}) {
        QmdsCategory category;
        // This error is the measure for the calls below: a category hidden here must be hidden
        // there with the same error.
        const Error error = cube.errorOf(qmdsmvGetCategory, id, &category);
        if (error == Error::None) seen.categories.push_back(id);
        char text[20] = "";
        EXPECT_EQ(cube.errorOf(qmdsmvGetText, id, 0, text, sizeof text), error) << id;
        const QmdsId cell[] = {id, Sales, 0};
        EXPECT_EQ(cube.errorOf(qmdsmvSetQueryContext, cell), error) << id;
        // Takes the context away again, or the cell below and the next category would be read
        // within it.
        EXPECT_EQ(cube.errorOf(qmdsmvSetQueryContext, nullptr), Error::None);
        // Denied if and only if the category is hidden. This needs a measure that is itself
        // visible, and Sales is for each class that look() is used with.
        EXPECT_EQ(cube.cell({id, Sales}).state == State::Denied, error == Error::NotVisible) << id;
    }
    return seen;
}

TEST(Visibility, EachClassSeesItsOwn) {
    ReadsCube cube;
    constexpr QmdsId Measures = CubeBuild::Measures;
    const Sight all{{Products, Years, Measures},
                    {Item, Group},
                    {Sales, Costs},
                    {AllProducts, Drinks, Tea, Ale, Food, Bread, Liked, Year2024},
                    AllProducts};
    // All products that Drinkers see lie at or below Drinks, so Drinks takes the place of
    // AllProducts as the root.
    const Sight drinkers{{Products, Years, Measures}, {Item, Group}, {Sales}, {Drinks, Tea, Ale, Year2024}, Drinks};
    // Year2024 is missing because the whole dimension Years is.
    const Sight eaters{{Products, Measures}, {Item}, {Sales, Costs}, {AllProducts, Food, Bread, Liked}, AllProducts};
    EXPECT_EQ(look(cube), all);
    EXPECT_EQ(cube.errorOf(qmdsmvSetUserClass, "Drinkers", Drinkers), Error::None);
    EXPECT_EQ(look(cube), drinkers);
    EXPECT_EQ(qmds::unpack(cube.cell({Sales})).toDouble(), 33);  // what isn't named stands for what is seen
    EXPECT_EQ(cube.cell({Costs}).state, State::Denied);

    // Those that are refused change nothing.
    EXPECT_EQ(cube.errorOf(qmdsmvSetUserClass, "", 999u), Error::UserClassMissing);
    // Locked fails for want of the right to open, Blind because no dimension and no measure would
    // be left. Both are found out before the cube is changed, so Drinkers stay in force.
    EXPECT_EQ(cube.errorOf(qmdsmvSetUserClass, "Locked", Locked), Error::UseRefused);
    EXPECT_EQ(cube.errorOf(qmdsmvSetUserClass, "Blind", Blind), Error::NothingVisible);
    EXPECT_EQ(look(cube), drinkers);

    EXPECT_EQ(cube.errorOf(qmdsmvSetUserClass, "Eaters", Eaters), Error::None);
    EXPECT_EQ(look(cube), eaters);
    const QmdsId ids[] = {Drinkers, Eaters};
    const char* const names[] = {"Drinkers", "Eaters"};
    const QmdsClassUnion both{2, ids, names};
    // A union sees what at least one of its classes sees. Costs come from Eaters, Years from
    // Drinkers, and together they miss nothing that look() asks for.
    EXPECT_EQ(cube.errorOf(qmdsmvSetUserClassUnion, &both), Error::None);
    EXPECT_EQ(look(cube), all);
    // The union already saw everything, so a narrower class has to come first to show that class 0
    // lifts the limits.
    EXPECT_EQ(cube.errorOf(qmdsmvSetUserClass, "Eaters", Eaters), Error::None);
    EXPECT_EQ(cube.errorOf(qmdsmvSetUserClass, nullptr, 0u), Error::None);
    EXPECT_EQ(look(cube), all);
}

// As in a cube that lacks what the class may not see.
TEST(Visibility, HoldsForStructure) {
    ReadsCube cube;
    EXPECT_EQ(cube.errorOf(qmdsmvSetUserClass, "Eaters", Eaters), Error::None);
    // What a category says of its number of relatives has to match the lists of them, or a reader
    // could tell that some are hidden. For a hidden category all calls give the same error.
    for (const QmdsId id : {AllProducts, Drinks, Tea, Ale, Food, Bread, Liked}) {
        QmdsCategory category;
        const Error error = cube.errorOf(qmdsmvGetCategory, id, &category);
        QmdsId ids[20];
        std::uint16_t count = 0;
        for (const std::uint8_t mainLinks : {1, 0}) {
            EXPECT_EQ(cube.errorOf(qmdsmvGetChildren, id, ids, 20, mainLinks, &count), error) << id;
            // Main and alternate links are counted apart: 1 asks for the main ones, 0 for the
            // others. The counts are compared only when the category is visible, as the record
            // isn't filled otherwise.
            EXPECT_TRUE(error != Error::None || count == (mainLinks ? category.children : category.alternateChildren));
            EXPECT_EQ(cube.errorOf(qmdsmvGetParents, id, ids, 20, mainLinks, &count), error) << id;
            EXPECT_TRUE(error != Error::None || count == (mainLinks ? category.parents : category.alternateParents));
        }
        EXPECT_EQ(cube.errorOf(qmdsmvGetParentLevels, &id, 1, ids, 20, &count), error) << id;
        EXPECT_EQ(cube.errorOf(qmdsmvGetChildLevels, &id, 1, ids, 20, &count), error) << id;
    }
    QmdsCategory root;
    EXPECT_EQ(cube.errorOf(qmdsmvGetCategory, AllProducts, &root), Error::None);
    EXPECT_EQ(root.children, 1) << "the drinks are hidden";
}

TEST(Visibility, MeasuresThatOnlyOthersNeedArentFound) {
    constexpr QmdsId Amount = 1300, Average = 1301;
    ReadsCube cube([](CubeBuild& build) {
        // Hidden, yet needed as the weight of Average. It has to be left out of lists and searches
        // but still be there for the calculation.
        build.measure(Amount, qmds::RollupKind::Sum, 0, 0, qmds::FlagHidden);
        build.measure(Average, qmds::RollupKind::WeightedAverage, 0, Amount);
        for (const int value : {2, 3}) {
            const QmdsValue some = QmdsValue::int32(value), none = QmdsValue::int32(0);
            // The last two values are Amount and Average, 2 and 2 in the first row, 3 and 3 in the
            // second. The weighted average is (2 * 2 + 3 * 3) / (2 + 3) = 13 / 5.
            build.row({Tea, Year2024}, {none, none, none, some, some});
        }
    });
    QmdsId ids[20];
    std::uint16_t count = 0;
    QmdsCategory all, amount;
    EXPECT_EQ(cube.errorOf(qmdsmvGetChildren, CubeBuild::AllMeasures, ids, 20, 1, &count), Error::None);
    EXPECT_EQ(std::count(ids, ids + count, Amount), 0);
    EXPECT_EQ(std::count(ids, ids + count, Average), 1);
    EXPECT_EQ(cube.errorOf(qmdsmvGetCategory, CubeBuild::AllMeasures, &all), Error::None);
    EXPECT_EQ(all.children, count);
    // Hidden although no user class is set, since this depends on the measure's flag alone.
    EXPECT_EQ(cube.errorOf(qmdsmvGetCategory, Amount, &amount), Error::NotVisible);
    EXPECT_EQ(cube.errorOf(qmdsmvGetMeasureList, ids, 20, &count), Error::None);
    EXPECT_EQ(std::count(ids, ids + count, Amount), 0);
    EXPECT_DOUBLE_EQ(qmds::unpack(cube.cell({Tea, Year2024, Average})).toDouble(), 13.0 / 5);
}

// Leaves a context, a value, a running search and a category made of two others behind, then
// changes the class and tries to reach Bread through each of them.
TEST(Visibility, NothingOfAnEarlierClassStaysBehind) {
    ReadsCube cube;
    const QmdsId context[] = {Bread, 0}, start[] = {AllProducts, 0}, group[] = {Tea, Bread, 0};
    QmdsId match = 0, *members = nullptr, *dimensions = nullptr, *hierarchies = nullptr;
    std::uint8_t state = 0;
    EXPECT_EQ(cube.errorOf(qmdsmvSetQueryContext, context), Error::None);
    EXPECT_EQ(qmds::unpack(cube.cell({Sales})).toDouble(), 300);
    EXPECT_EQ(cube.errorOf(qmdsmvFindFirst, "", 0, 1, start, 3, &match), Error::None);
    EXPECT_EQ(match, AllProducts);
    EXPECT_EQ(
        cube.errorOf(qmdsmvConvertRollupGroupIntoDynCategory, group, 2, &state, &members, &dimensions, &hierarchies),
        Error::None);
    ASSERT_EQ(state, 1);
    // Taken out before the lists are freed; they belong to the caller.
    const QmdsId both = members[0];
    for (QmdsId* list : {members, dimensions, hierarchies}) std::free(list);

    EXPECT_EQ(cube.errorOf(qmdsmvSetUserClass, "Drinkers", Drinkers), Error::None);
    // The context with Bread is still set, but 300 must not come out of it again.
    EXPECT_EQ(cube.cell({Sales}).state, State::Denied);
    // The search was dropped with the class, so going on with it is no error and finds nothing.
    EXPECT_EQ(cube.errorOf(qmdsmvFindNext, &match), Error::None);
    EXPECT_EQ(match, 0u);
    EXPECT_EQ(cube.errorOf(qmdsmvSetQueryContext, nullptr), Error::None);
    // Made of Tea and Bread. Tea alone would be visible, but a sum with Bread in it would give
    // Bread away. The context is cleared first, so that only this category can be the cause.
    EXPECT_EQ(cube.cell({both, Sales}).state, State::Denied);

    // Several cells in one call.
    const QmdsId products[] = {Bread, Tea, 0}, measures[] = {Sales, 0};
    // Each axis ends with 0 and the list of axes with a null pointer. Two products by one measure
    // make two values, and the one that is denied spoils neither the call nor the other.
    const QmdsId* const axes[] = {products, measures, nullptr};
    QmdsValue values[2];
    EXPECT_EQ(cube.errorOf(qmdsmvVQuery, axes, values), Error::None);
    EXPECT_EQ(values[0].state, State::Denied);
    EXPECT_EQ(qmds::unpack(values[1]).toDouble(), 3);
}

}  // namespace
}  // namespace local::testing
