// A small cube with one of everything that can be read, opened to be read. Each object's code is its name here;
// products have none.
//
//   Products   All > Drinks > Tea, Ale;  Food > Bread        by alternate links: All > Liked (special) > Tea, Bread
//   Years      Always > 2024, 2025
//   Measures   All > Sales;  Folder > Costs;  Secret (hidden) > Margin
//
// Sales of a product are 1 for Tea, 10 for Ale, 100 for Bread in 2024, and twice that in 2025.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "dataserver/local/build/tests/buildcube.h"

namespace local::testing {

// Names without a number take the next one, so Tea is 102, Liked 106, Year2025 202 and Secret
// 1201. Tests add objects of their own at 110, 111, 203, 1110 and 1111 and rely on 999 being
// absent, so new entries must keep clear of those.
enum Id : QmdsId {
    Products = 10,
    Years = 20,
    Group = 31,
    Item = 32,
    Drinkers = 41,
    Eaters,
    Locked,
    Blind,
    AllProducts = 100,
    Drinks,
    Tea,
    Ale,
    Food,
    Bread,
    Liked,
    Always = 200,
    Year2024,
    Year2025,
    Sales = 1100,
    Costs,
    Margin,
    Folder = 1200,
    Secret,
};

// `more` adds what a test needs beside it.
inline void buildReadsCube(const std::string& path, const std::function<void(CubeBuild&)>& more) {
    using qmds::ObjectKind;
    CubeBuild build(path);
    const auto done = [&](QmdsStatus status) { build.done(status); };
    void* const driver = build.driver();
    const QmdsConnection cube = build.connection();
    // Falls back to an update when the insert fails, so an object that already has a code gets
    // this one instead. Only a failure of the update is reported.
    const auto name = [&](ObjectKind kind, QmdsId id, const char* code) {
        const auto objectKind = static_cast<std::uint16_t>(kind);
        if (qmdsmvInsertText(driver, cube, objectKind, id, 0, code) != qmds::StatusOk)
            done(qmdsmvUpdateText(driver, cube, objectKind, id, 0, code));
    };

    build.dimension(Products, AllProducts);
    build.dimension(Years, Always, qmds::FlagTimeDimension);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    // Item goes in before Group although it lies deeper, which lets tests tell the order of
    // insertion from the order in the tree.
    for (const QmdsLevel& level : {QmdsLevel{Item, Products, qmds::FlagUnique}, QmdsLevel{Group, Products, 0}})
        done(qmdsmvInsertLevel(driver, cube, &level));
    build.category(Drinks, Products, AllProducts, 0, Group);
    build.category(Tea, Products, Drinks, 0, Item);
    build.category(Ale, Products, Drinks, 0, Item);
    build.category(Food, Products, AllProducts, 0, Group);
    build.category(Bread, Products, Food, 0, Item);
    build.category(Liked, Products, 0);
    // The 1 makes these links alternate. Tea thus has two parents, Drinks by its main link and
    // Liked by an alternate one, and is met by both ways.
    for (const auto& [parent, child] : {std::pair{AllProducts, Liked}, {Liked, Tea}, {Liked, Bread}})
        done(qmdsmvInsertDrill(driver, cube, parent, child, 1));
    build.category(Year2024, Years, Always);
    build.category(Year2025, Years, Always);
    // The order matters: each row below gives its values in the order in which the measures were
    // built.
    for (const QmdsId measure : {Sales, Costs, Margin}) build.measure(measure, qmds::RollupKind::Sum);
    build.category(Folder, CubeBuild::Measures, CubeBuild::AllMeasures);
    build.category(Secret, CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagHidden);
    // Measures start out directly below AllMeasures, so that link is deleted before they are hung
    // into their folder. Sales stays where it is.
    for (const auto& [folder, measure] : {std::pair{Folder, Costs}, {Secret, Margin}}) {
        done(qmdsmvDeleteDrill(driver, cube, CubeBuild::AllMeasures, measure, 0));
        done(qmdsmvInsertDrill(driver, cube, folder, measure, 0));
    }

    // Folder and Secret are left without a code, as is the measure Margin further down.
    const std::pair<QmdsId, const char*> categories[] = {{AllProducts, "All products"},
                                                         {Drinks, "Drinks"},
                                                         {Tea, "Tea"},
                                                         {Ale, "Ale"},
                                                         {Food, "Food"},
                                                         {Bread, "Bread"},
                                                         {Liked, "Liked"},
                                                         {Always, "Always"},
                                                         {Year2024, "2024"},
                                                         {Year2025, "2025"}};
    for (const auto& [id, code] : categories) name(ObjectKind::Category, id, code);
    name(ObjectKind::Dimension, Years, "Years");
    name(ObjectKind::Dimension, CubeBuild::Measures, "Measures");
    name(ObjectKind::Level, Group, "Level 1");
    name(ObjectKind::Level, Item, "Level 2");
    name(ObjectKind::Measure, Sales, "Sales");
    name(ObjectKind::Measure, Costs, "Costs");

    // Ale in 2025, for example, is 10 * 2 = 20, and all products over both years make 111 * 3 =
    // 333. As powers of ten, the amounts show in a total which products went into it: 11 is Tea
    // and Ale.
    const std::pair<QmdsId, int> sales[] = {{Tea, 1}, {Ale, 10}, {Bread, 100}};
    for (const auto& [product, amount] : sales)
        for (const auto& [year, factor] : {std::pair{Year2024, 1}, {Year2025, 2}}) {
            const QmdsValue sold = QmdsValue::int32(amount * factor);
            // All three measures get the same amount, so a cell differs between them only by what
            // a class may see or how it is shown.
            build.row({product, year}, {sold, sold, sold});
        }

    const std::uint32_t open = qmds::RightOpen, none = 0;
    // Locked gets no rights at all, so it can't open the cube, and nothing needs to be revoked
    // from it below.
    for (const QmdsId userClass : {Drinkers, Eaters, Locked, Blind})
        done(qmdsmvInsertClass(driver, cube, userClass, userClass == Locked ? &none : &open));
    const auto deny = [&](QmdsId userClass, ObjectKind kind, std::initializer_list<QmdsId> ids) {
        for (const QmdsId id : ids)
            done(qmdsmvRevokeAccess(driver, cube, userClass, id, static_cast<std::uint16_t>(kind)));
    };
    // Drinkers lose the root but keep Drinks, Tea and Ale, so they have visible categories below
    // one that is denied. Eaters are the counterpart: they keep the root and Food, and lose a
    // dimension and a level as well. Blind may open the cube but is denied each dimension and
    // measure.
    deny(Drinkers, ObjectKind::Category, {AllProducts, Food, Bread, Liked});
    deny(Drinkers, ObjectKind::Measure, {Costs});
    deny(Eaters, ObjectKind::Category, {Drinks, Tea, Ale});
    deny(Eaters, ObjectKind::Dimension, {Years});
    deny(Eaters, ObjectKind::Level, {Group});
    deny(Blind, ObjectKind::Dimension, {Products, Years, CubeBuild::Measures});
    deny(Blind, ObjectKind::Measure, {Sales, Costs, Margin});
    // Runs when the standard content is complete but not yet committed, so an addition can link to
    // the objects above and is stored along with them.
    if (more) more(build);
    build.commit();
    build.close();
}

// Builds the cube, closes it and opens it again for reading, so tests work on what was stored and
// not on the state of the builder. Each object has a path and a connection of its own, so a user
// class or a filter set in one test doesn't reach another.
class ReadsCube {
  public:
    explicit ReadsCube(const std::function<void(CubeBuild&)>& more = nullptr) {
        buildReadsCube(*path_, more);
        cube_ = std::make_unique<ReadCube>(*path_);
    }

    // For calls such as qmdsmvGetLevel(cube.driver(), cube.number(), ...).
    void* driver() { return &(**cube_).context; }
    QmdsConnection number() { return (**cube_).number; }
    // The first star reaches through the pointer to the ReadCube, the second through that to its
    // connection.
    CubeConnection& operator*() { return **cube_; }
    Error error() { return (**cube_).context.error.number; }

    // What a failed read says; None when it succeeds.
    template <class Read, class... Arguments>
    Error errorOf(Read read, Arguments... arguments) {
        // A status other than StatusOk counts as a failure, and the number then comes from the
        // context of the connection. Tests that expect StatusNotFound compare the status directly.
        return read(driver(), number(), arguments...) == qmds::StatusOk ? Error::None : error();
    }

    // The list is taken by value because the closing 0 is appended to it: {Sales, Tea} is passed
    // on as {1100, 102, 0}. A 0 among the ids would end the cell early. If the query fails, the
    // test is marked as failed and goes on with the value as it stands.
    QmdsValue cell(std::vector<QmdsId> ids) {
        ids.push_back(0);
        QmdsValue value{};
        EXPECT_EQ(qmdsmvQuery(driver(), number(), ids.data(), &value), qmds::StatusOk);
        return value;
    }

  private:
    // Declared before the cube so that it exists when the cube is opened and is destroyed only
    // after the cube is gone.
    NewPath path_;
    std::unique_ptr<ReadCube> cube_;
};

}  // namespace local::testing
