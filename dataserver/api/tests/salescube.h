// A small cube, built and read by functions that know only qmds.h, so that every driver can be asked for it:
//
//   Products   All products > Drinks > Tea, Ale; Bread       Years   All years > 2024, 2025       Sales, Costs
//
// Costs of one product are its place (Tea 1, Ale 2, Bread 3) in 2024 and ten times that in 2025; sales are twice the
// costs.
#pragma once

#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace salescube {

// The ids fix the order that other functions here rely on: Drinks to Bread are 12 to 15 without a
// gap, which lets build() pick out the products by range. 0 must stay unused, because it stands
// for "no parent" and "no level" in the records and ends the category lists.
enum Id : QmdsId {
    CubeItself = 1,
    Measures = 2,
    AllMeasures = 4,
    Sales,
    Costs,
    Products = 10,
    AllProducts,
    Drinks,
    Tea,
    Ale,
    Bread,
    ProductGroup,
    Years = 20,
    AllYears,
    Year2024,
    Year2025,
};

// One list serves both sides: build() writes each name from it and checkStructure() expects each
// name back. An id added here must therefore also be created in build(), or its text has no object
// to belong to.
inline const std::vector<std::pair<QmdsId, const char*>>& names() {
    static const std::vector<std::pair<QmdsId, const char*>> all = {
        {Measures, "Measures"}, {AllMeasures, "All measures"},
        {Sales, "Sales"},       {Costs, "Costs"},
        {Products, "Products"}, {AllProducts, "All products"},
        {Drinks, "Drinks"},     {Tea, "Tea"},
        {Ale, "Ale"},           {Bread, "Bread"},
        {Years, "Years"},       {AllYears, "All years"},
        {Year2024, "2024"},     {Year2025, "2025"},
        {ProductGroup, "Group"}};
    return all;
}

// Tells qmdsInsertText what sort of object an id names. Whatever isn't listed falls through to
// Category, so a new dimension, level or measure has to be added here.
inline qmds::ObjectKind kindOf(QmdsId id) {
    if (id == Measures || id == Products || id == Years) return qmds::ObjectKind::Dimension;
    if (id == ProductGroup) return qmds::ObjectKind::Level;
    return id == Sales || id == Costs ? qmds::ObjectKind::Measure : qmds::ObjectKind::Category;
}

// Builds the cube at `path` and closes it. The control cube of one that is made of others has neither products nor
// rows.
inline void build(QmdsClient client, const std::string& path, bool isControl = false) {
    // Turns a status into a gtest result and asks for the explanation only after a failure.
    // ASSERT_TRUE can then print the cause and leave build(), which has to return void for that.
    const auto done = [](QmdsStatus status) {
        char text[512] = "";
        if (status != qmds::StatusOk) qmdsExplain(1, text, sizeof text);
        return status == qmds::StatusOk ? testing::AssertionSuccess() : testing::AssertionFailure() << text;
    };
    // Covers 12 to 15, that is Drinks, Tea, Ale and Bread. AllProducts (11) and ProductGroup (16)
    // lie outside, so a control cube still has its product dimension, with a root and a level.
    const auto isMissing = [isControl](QmdsId id) { return isControl && Drinks <= id && id <= Bread; };
    const std::uint32_t flags = qmds::CreateSubcube | (isControl ? qmds::CreateVirtualControl : 0u);
    const auto cube = qmdsCreate(client, path.c_str(), ("Local;" + path).c_str(), "Sales cube", nullptr, flags, nullptr,
                                 nullptr, nullptr, nullptr);
    // Building goes on only if the new cube gets connection number 1, so a test has to call this
    // while that number is free.
    ASSERT_EQ(cube, 1) << qmdsGetError(0);

    // Each dimension names its root category before that category is inserted further down.
    // checkStructure() expects the dimensions back in just this order.
    const QmdsDimension dimensions[] = {{Products, 0, AllProducts, 0},
                                        {Years, qmds::FlagTimeDimension, AllYears, 0},
                                        {Measures, qmds::FlagMeasure, AllMeasures, 0}};
    for (const auto& dimension : dimensions) ASSERT_TRUE(done(qmdsInsertDimension(cube, &dimension)));
    // The level comes before the categories because the record of Drinks refers to it.
    const QmdsLevel level{ProductGroup, Products, 0};
    ASSERT_TRUE(done(qmdsInsertLevel(cube, &level)));

    struct Member {
        QmdsId id, dimension, parent;
    };
    // Parents stand before their children, since each drill joins a parent to a category that has
    // just been inserted. The order of siblings counts too: checkStructure() expects Drinks before
    // Bread and Tea before Ale.
    const Member members[] = {{AllProducts, Products, 0},  {Drinks, Products, AllProducts}, {Tea, Products, Drinks},
                              {Ale, Products, Drinks},     {Bread, Products, AllProducts},  {AllYears, Years, 0},
                              {Year2024, Years, AllYears}, {Year2025, Years, AllYears},     {AllMeasures, Measures, 0}};
    for (const auto& [id, dimension, parent] : members) {
        if (isMissing(id)) continue;
        const QmdsCategory record{id, id == Drinks ? ProductGroup : 0u, dimension, 0, 0, 0, 0, 0, 0};
        ASSERT_TRUE(done(qmdsInsertCategory(cube, &record)));
        // The three roots have parent 0 and get no drill.
        if (parent != 0) {
            ASSERT_TRUE(done(qmdsInsertDrill(cube, parent, id, 0)));
        }
    }
    // Measures have a record of their own but hang below AllMeasures by a drill like categories.
    // Sales goes in first, and both the values of a row and checkStructure() follow that order.
    for (const QmdsId id : {Sales, Costs}) {
        const QmdsMeasure record{id,
                                 0,
                                 0,
                                 0,
                                 static_cast<std::uint16_t>(qmds::RollupKind::Sum),
                                 static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure),
                                 0};
        ASSERT_TRUE(done(qmdsInsertMeasure(cube, &record)));
        ASSERT_TRUE(done(qmdsInsertDrill(cube, AllMeasures, id, 0)));
    }
    // Names come last, when every object that they belong to has been inserted.
    for (const auto& [id, name] : names()) {
        if (isMissing(id)) continue;
        ASSERT_TRUE(done(qmdsInsertText(cube, static_cast<std::uint16_t>(kindOf(id)), id, 0, name)));
    }

    // Makes six rows, one for each product and year. Ale in 2025 has amount 2 and factor 10, which
    // gives costs of 20 and sales of 40.
    const std::pair<QmdsId, int> products[] = {{Tea, 1}, {Ale, 2}, {Bread, 3}};
    for (const auto& [product, amount] : products)
        for (const auto& [year, factor] : {std::pair{Year2024, 1}, {Year2025, 10}}) {
            if (isControl) continue;
            // A row names one category of each dimension except the measures and ends with 0. Its
            // values follow in the order of the measures, Sales and then Costs.
            const QmdsId categories[] = {product, year, 0};
            const QmdsValue values[] = {QmdsValue::int32(amount * factor * 2), QmdsValue::int32(amount * factor)};
            ASSERT_TRUE(done(qmdsInsertData(cube, categories, values)));
        }
    ASSERT_TRUE(done(qmdsCommit(cube)));
    ASSERT_TRUE(done(qmdsClose(cube)));
}

// Asks for one cell and returns it as a number. The list is taken by value so that the closing 0
// can be added to it. The value is read only after the flush, because the query alone need not
// have filled it.
inline double cell(QmdsConnection cube, std::vector<QmdsId> categories) {
    categories.push_back(0);
    QmdsValue value;
    EXPECT_EQ(qmdsQuery(cube, categories.data(), &value), qmds::StatusOk);
    EXPECT_EQ(qmdsFlushQueries(cube), qmds::StatusOk);
    EXPECT_TRUE(qmds::isPresent(value.state));
    return qmds::unpack(value).toDouble();
}

// Asks twice: first without a buffer to learn the count, then with a vector of just that size.
inline std::vector<QmdsId> children(QmdsConnection cube, QmdsId category) {
    std::uint16_t count = 0;
    EXPECT_EQ(qmdsGetChildren(cube, category, nullptr, 0, 1, &count), qmds::StatusOk);
    std::vector<QmdsId> ids(count);
    EXPECT_EQ(qmdsGetChildren(cube, category, ids.data(), count, 1, &count), qmds::StatusOk);
    return ids;
}

// A failed call gives "(none)", which no object of the cube is called, so a comparison with the
// expected name fails visibly.
inline std::string text(QmdsConnection cube, QmdsId object, std::uint16_t kind = 0) {
    char buffer[256] = "";
    return qmdsGetText(cube, object, kind, buffer, sizeof buffer) == qmds::StatusOk ? buffer : "(none)";
}

// Reads back what the dimensions hold.
inline void checkStructure(QmdsConnection cube) {
    // There is room for four ids but only three dimensions, so the last element is expected to be
    // 0.
    std::vector<QmdsId> ids(4);
    std::uint16_t count = 0;
    ASSERT_EQ(qmdsGetDimensionList(cube, ids.data(), 4, &count), qmds::StatusOk);
    EXPECT_EQ(ids, (std::vector<QmdsId>{Products, Years, Measures, 0}));
    // Uses the same vector again. Only the first two elements are compared, as the others may
    // still hold dimensions.
    ASSERT_EQ(qmdsGetMeasureList(cube, ids.data(), 4, &count), qmds::StatusOk);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(ids[0], Sales);
    EXPECT_EQ(ids[1], Costs);
    EXPECT_EQ(children(cube, AllProducts), (std::vector<QmdsId>{Drinks, Bread}));
    EXPECT_EQ(children(cube, Drinks), (std::vector<QmdsId>{Tea, Ale}));
    for (const auto& [id, name] : names()) EXPECT_EQ(text(cube, id), name);

    QmdsCategory drinks;
    ASSERT_EQ(qmdsGetCategory(cube, Drinks, &drinks), qmds::StatusOk);
    EXPECT_EQ(drinks.level, ProductGroup);
    EXPECT_EQ(drinks.children, 2);
    EXPECT_EQ(drinks.parents, 1);
    QmdsCategory ale;
    // Searches by name within one dimension, which shows that the texts can be used for a lookup
    // as well as read.
    ASSERT_EQ(qmdsFindCategory(cube, Products, "Ale", &ale), qmds::StatusOk);
    EXPECT_EQ(ale.id, Ale);
}

// Checks sums that the cube has to roll up itself. Drinks over all years are (1 + 2) * (1 + 10) *
// 2 = 66 in sales, and all products in 2025 cost (1 + 2 + 3) * 10 = 60. The last query names only
// the measure, so products and years count in full: 6 * 11 * 2 = 132.
inline void checkCells(QmdsConnection cube) {
    EXPECT_EQ(cell(cube, {Tea, Year2024, Sales}), 2);
    EXPECT_EQ(cell(cube, {Drinks, AllYears, Sales}), 66);
    EXPECT_EQ(cell(cube, {AllProducts, Year2025, Costs}), 60);
    EXPECT_EQ(cell(cube, {Sales}), 132);
}

}  // namespace salescube
