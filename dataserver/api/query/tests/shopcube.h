// A small cube with what makes rankings and walks hard, built by functions that know only qmds.h:
//
//   Products   All > Drinks > Tea, Ale, Cola;  Food > Bread, Cheese, Salt      level Group: Drinks, Food; level Item
//   below
//              All > Gifts (by an alternate link) > Tea, Cheese
//   Years      Ever > Y1, Y2
//   Measures   Totals > Sales, Costs
//
//              Tea  Ale  Cola  Bread  Cheese  Salt
//   Sales Y1     9    7     7     -2       0     -
//   Sales Y2     1    1     1      1       1     -
//   Costs        1    2     3      4       5     -    in each year
//
// Codes and labels are the names here; Tea and Ale have the alias "hot" and "cold".
#pragma once

#include <map>
#include <string>

#include <gtest/gtest.h>

#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace shopcube {

// Ids run on from three explicit starts, so Totals is 3, All is 11, Tea is 15, Gifts is 22 and Y1
// is 42. Dimensions, levels, categories and measures share this one number space. None may be 0,
// which build uses for no parent and no level. A name put in the middle moves those behind it, up
// to the next explicit start.
enum Id : QmdsId {
    Measures = 2,
    Totals,
    Sales,
    Costs,
    Products = 10,
    All,
    Group,
    Item,
    Drinks,
    Tea,
    Ale,
    Cola,
    Food,
    Bread,
    Cheese,
    Salt,
    Gifts,
    Years = 40,
    Ever,
    Y1,
    Y2,
};

// The map is built at the first call and shared afterwards. Measures and Years are not in it, so
// build gives these two dimensions no texts.
inline const std::map<std::string, QmdsId>& names() {
    static const std::map<std::string, QmdsId> all = {
        {"Totals", Totals}, {"Sales", Sales},   {"Costs", Costs}, {"Products", Products},
        {"All", All},       {"Group", Group},   {"Item", Item},   {"Drinks", Drinks},
        {"Tea", Tea},       {"Ale", Ale},       {"Cola", Cola},   {"Food", Food},
        {"Bread", Bread},   {"Cheese", Cheese}, {"Salt", Salt},   {"Gifts", Gifts},
        {"Ever", Ever},     {"Y1", Y1},         {"Y2", Y2}};
    return all;
}

// Returns nothing because the ASSERT macros leave the function at the first failure, and then
// neither the commit nor the close is reached. A test should check for a fatal failure before it
// opens the cube at `path`.
inline void build(QmdsClient client, const std::string& path) {
    // Turns a status into an assertion result, so that a failed ASSERT_TRUE prints the
    // explanation. The buffer starts as zeros and can be streamed even when nothing is written to
    // it.
    const auto done = [](QmdsStatus status) {
        char text[512] = "";
        if (status != qmds::StatusOk) qmdsExplain(1, text, sizeof text);
        return status == qmds::StatusOk ? testing::AssertionSuccess() : testing::AssertionFailure() << text;
    };
    const auto cube = qmdsCreate(client, path.c_str(), ("Local;" + path).c_str(), "Shop", nullptr, qmds::CreateSubcube,
                                 nullptr, nullptr, nullptr, nullptr);
    // The new connection must get the number 1, which is also the number that done passes to
    // qmdsExplain.
    ASSERT_EQ(cube, 1) << qmdsGetError(0);
    // The third field names the root category by id before that category is inserted; the member
    // table below supplies all three.
    const QmdsDimension dimensions[] = {
        {Products, 0, All, 0}, {Years, qmds::FlagTimeDimension, Ever, 0}, {Measures, qmds::FlagMeasure, Totals, 0}};
    for (const auto& dimension : dimensions) ASSERT_TRUE(done(qmdsInsertDimension(cube, &dimension)));
    for (const QmdsId id : {Group, Item}) {
        const QmdsLevel level{id, Products, 0};
        ASSERT_TRUE(done(qmdsInsertLevel(cube, &level)));
    }

    // A parent of 0 marks a root, which gets no drill, and a level of 0 means none. The link kind
    // goes to the drill from the parent and is 1 for Gifts alone.
    struct Member {
        QmdsId id, dimension, parent, level;
        std::uint8_t linkKind;
    };
    // Parents stand before their children, so both ends of a drill exist when it is inserted.
    // Totals is a category here, while Sales and Costs follow as measures.
    const Member members[] = {{All, Products, 0, 0, 0},         {Drinks, Products, All, Group, 0},
                              {Food, Products, All, Group, 0},  {Tea, Products, Drinks, Item, 0},
                              {Ale, Products, Drinks, Item, 0}, {Cola, Products, Drinks, Item, 0},
                              {Bread, Products, Food, Item, 0}, {Cheese, Products, Food, Item, 0},
                              {Salt, Products, Food, Item, 0},  {Gifts, Products, All, 0, 1},
                              {Ever, Years, 0, 0, 0},           {Y1, Years, Ever, 0, 0},
                              {Y2, Years, Ever, 0, 0},          {Totals, Measures, 0, 0, 0}};
    for (const auto& [id, dimension, parent, level, linkKind] : members) {
        const QmdsCategory record{id, level, dimension, 0, 0, 0, 0, 0, 0};
        ASSERT_TRUE(done(qmdsInsertCategory(cube, &record)));
        if (parent != 0) {
            ASSERT_TRUE(done(qmdsInsertDrill(cube, parent, id, linkKind)));
        }
    }
    // Second parents: a walk down from All meets Tea under Drinks and again under Gifts, and
    // Cheese under Food and under Gifts.
    for (const QmdsId gift : {Tea, Cheese}) ASSERT_TRUE(done(qmdsInsertDrill(cube, Gifts, gift, 0)));
    for (const QmdsId id : {Sales, Costs}) {
        const auto sum = static_cast<std::uint16_t>(qmds::RollupKind::Sum);
        const auto likeMeasure = static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure);
        const QmdsMeasure record{id, qmds::FlagMissing, 0, 0, sum, likeMeasure, 0};
        ASSERT_TRUE(done(qmdsInsertMeasure(cube, &record)));
        ASSERT_TRUE(done(qmdsInsertDrill(cube, Totals, id, 0)));
    }
    enum : std::uint16_t { Code = 0, Label = 2, Alias = 3 };
    // Finds the object kind from the id. Whatever is not listed counts as a category, as Totals
    // does, so a new level, measure or named dimension has to be added here.
    const auto addText = [&](QmdsId id, std::uint16_t kind, const char* text) {
        const auto object = id == Products               ? qmds::ObjectKind::Dimension
                            : id == Group || id == Item  ? qmds::ObjectKind::Level
                            : id == Sales || id == Costs ? qmds::ObjectKind::Measure
                                                         : qmds::ObjectKind::Category;
        return done(qmdsInsertText(cube, static_cast<std::uint16_t>(object), id, kind, text));
    };
    for (const auto& [name, id] : names())
        for (const std::uint16_t kind : {Code, Label}) ASSERT_TRUE(addText(id, kind, name.c_str()));
    ASSERT_TRUE(addText(Tea, Alias, "hot"));
    ASSERT_TRUE(addText(Ale, Alias, "cold"));

    // Runs parallel to `sold`. Ale and Cola tie at 7, Bread is negative and Cheese is a true zero,
    // while Salt gets no data at all and so differs from Cheese.
    const int firstSales[] = {9, 7, 7, -2, 0};
    const QmdsId sold[] = {Tea, Ale, Cola, Bread, Cheese};
    for (int i = 0; i < 5; ++i)
        for (const QmdsId year : {Y1, Y2}) {
            // The zero ends the list of categories. No measure is named: the values stand in the
            // order Sales, Costs. Bread has i = 3, so Y1 gets -2 and 4, and Y2 gets 1 and 4.
            const QmdsId categories[] = {sold[i], year, 0};
            const QmdsValue values[] = {QmdsValue::int32(year == Y1 ? firstSales[i] : 1), QmdsValue::int32(i + 1)};
            ASSERT_TRUE(done(qmdsInsertData(cube, categories, values)));
        }
    ASSERT_TRUE(done(qmdsCommit(cube)));
    ASSERT_TRUE(done(qmdsClose(cube)));
}

}  // namespace shopcube
