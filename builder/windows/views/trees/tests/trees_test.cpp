// The trees of model objects, used as a person would use them.
#include <iomanip>
#include <sstream>

#include <gmock/gmock.h>

#include "builder/modelaccess/tests/shop.h"
#include "builder/windows/tests/drags.h"
#include "builder/windows/views/trees/objecttree.h"

namespace windows {
namespace {

using namespace desktop;
using testing::ElementsAre;

// Keeps the order of the list, so that ElementsAre on the result checks the places of the objects
// as well as their names.
std::vector<std::string> names(const auto& objects) {
    std::vector<std::string> names;
    for (const LwObject& object : objects) names.push_back(object.name());
    return names;
}

// Each test builds its own and so starts from a shop that no other test has changed. The check is
// an EXPECT because a fatal assertion returns from its function, which a constructor can't do.
struct Trees : Drags {
    Trees() { EXPECT_TRUE(openShop()); }
    LwMeasure measure(const char* name) { return model().measures().find(name); }
    LwColumn column(const char* name) { return model().sources().find("Sales").columns().find(name); }
    // The measure gets its name and its folder mark before update() puts it into the model. What
    // update() returns is the object to drop on and to ask for its members.
    LwMeasure folder(const char* name) {
        Edit<LwMeasure> edit = model().newMeasure();
        edit->name = name;
        edit->folder = true;
        return edit.update();
    }
};

TEST(ObjectTrees, PutMeasuresWhereTheyAreDropped) {
    Trees shop;
    // Without this the column "Quantity" would be refused below, just as "Revenue" is: a column
    // that is a measure already isn't taken again.
    shop.model().measures().find("Quantity").remove();
    EXPECT_EQ(shop.drag(SourcesView, shop.column("Revenue"), MeasuresView, {}), Qt::IgnoreAction);  // is one already
    // Dropped on a measure, the new one goes before it, hence "Quantity" ahead of "Revenue". The
    // next checks also want it selected in the view that took it.
    EXPECT_NE(shop.drag(SourcesView, shop.column("Quantity"), MeasuresView, shop.measure("Revenue")), Qt::IgnoreAction);
    EXPECT_THAT(names(shop.model().measures()), ElementsAre("Quantity", "Revenue"));
    EXPECT_EQ(shop.window.showView(MeasuresView)->selectedObject(), shop.measure("Quantity"));

    const LwMeasure money = shop.folder("Money");
    // Dropping on a folder puts the measure into it; dropping on a measure puts it before that
    // one, in whatever folder that stands. So "Quantity" gets into the folder by way of "Revenue".
    shop.drag(MeasuresView, shop.measure("Revenue"), MeasuresView, money);
    EXPECT_THAT(names(money.measures()), ElementsAre("Revenue"));
    shop.drag(MeasuresView, shop.measure("Quantity"), MeasuresView, shop.measure("Revenue"));
    EXPECT_THAT(names(money.measures()), ElementsAre("Quantity", "Revenue"));
    // A folder can't go below its own member, or it would contain itself.
    EXPECT_EQ(shop.drag(MeasuresView, money, MeasuresView, shop.measure("Revenue")), Qt::IgnoreAction);
    test::picture(shop.window, "measure folder");
    // With no row as the target, the measure leaves its folder for the top of the tree. One Undo
    // then takes back the whole move, place in the folder included.
    shop.drag(MeasuresView, shop.measure("Quantity"), MeasuresView, {});
    EXPECT_THAT(names(money.measures()), ElementsAre("Revenue"));
    test::choose(Undo);
    EXPECT_THAT(names(money.measures()), ElementsAre("Quantity", "Revenue"));
}

TEST(ObjectTrees, ChangePlacesWithinTheirLists) {
    Trees shop;
    const LwDataSource products = shop.model().sources().find("Products"), sales = shop.model().sources().find("Sales");
    // The same drag is done twice, with opposite results: first "Products" ends up behind "Sales",
    // then it comes to stand before it again. A row can thus be moved down as well as up by
    // dropping it on its neighbour.
    shop.drag(SourcesView, products, SourcesView, sales);
    EXPECT_THAT(names(shop.model().sources()), ElementsAre("Sales", "Products"));
    shop.drag(SourcesView, products, SourcesView, sales);
    EXPECT_THAT(names(shop.model().sources()), ElementsAre("Products", "Sales"));
    shop.drag(SourcesView, shop.column("Store"), SourcesView, shop.column("Date"));
    EXPECT_EQ(sales.columns()[0], shop.column("Store"));
    // Here the target is the source itself and not one of its columns, which puts the column first
    // in the list.
    shop.drag(SourcesView, shop.column("Date"), SourcesView, sales);
    EXPECT_EQ(sales.columns()[0], shop.column("Date"));
    // Columns stay with their source, and a source isn't a measure.
    EXPECT_EQ(shop.drag(SourcesView, shop.column("Date"), SourcesView, products), Qt::IgnoreAction);
    EXPECT_EQ(shop.drag(SourcesView, sales, MeasuresView, {}), Qt::IgnoreAction);
}

TEST(ObjectTrees, RenameInPlace) {
    Trees shop;
    // F2 works on the selected row. It's pressed a second time below without selecting again, so
    // the row has to stay selected through the renaming.
    shop.select(MeasuresView, shop.measure("Revenue"));
    test::key("F2");
    test::type("Turnover");
    test::key("Return");
    EXPECT_THAT(names(shop.model().measures()), ElementsAre("Turnover", "Quantity"));
    test::key("F2");
    test::type("Quantity");
    // The answer is laid ready before Return is pressed, because the message comes up while that
    // key is still being handled.
    test::answer("OK");  // another measure has it
    test::key("Return");
    EXPECT_THAT(names(shop.model().measures()), ElementsAre("Turnover", "Quantity"));
    // Leaves the editor with the refused name, so that Undo goes to the model and not to the text
    // being typed.
    test::key("Escape");
    test::choose(Undo);  // what was refused is no step
    EXPECT_THAT(names(shop.model().measures()), ElementsAre("Revenue", "Quantity"));
}

// A model that has everything: cubes with users, groups with members, queries of a package.
struct Everything : Drags {
    Everything() { EXPECT_TRUE(openEverything()); }
    LwUserClass userClass(const char* name) { return model().findUserClass(name); }
    // All rows that are open, from the top down.
    std::vector<std::string> rows(int view) {
        // The tree stays expanded afterwards. Tests rely on this when they call it only to bring
        // deeper rows into reach of a drag.
        Tree& shown = tree(view);
        shown.expandAll();
        std::vector<std::string> texts;
        // indexBelow() goes to the next visible row at whatever depth and gives an invalid index
        // after the last one, so children follow their parent in the list.
        for (QModelIndex row = shown.model()->index(0, 0); row.isValid(); row = shown.indexBelow(row))
            texts.push_back(row.data().toString().toStdString());
        return texts;
    }
};

TEST(ObjectTrees, GiveCubesToUserClasses) {
    Everything builder;
    const LwCube cube = builder.model().cubes().find("All");
    const LwUserClass below = builder.userClass("New sellers");
    // With no users left the cube shows no classes, and the first check sees nothing but cubes.
    // Whatever appears later comes from the drag.
    Edit<LwCube> edit(cube);
    edit->users.clear();
    edit.update();
    EXPECT_THAT(builder.rows(CubesView), ElementsAre("All", "By line", "Notebooks only"));
    // Called to open the rows, not for its result: "New sellers" stands below another class and
    // must be visible to be dragged.
    builder.rows(UserClassesView);
    EXPECT_NE(builder.drag(UserClassesView, below, CubesView, cube), Qt::IgnoreAction);
    EXPECT_THAT(cube.users().all(), ElementsAre(below));
    // It stands below the class that it belongs to. One that has the cube already isn't taken again.
    EXPECT_THAT(builder.rows(CubesView), ElementsAre("All", "Sellers", "New sellers", "By line", "Notebooks only"));
    EXPECT_EQ(builder.drag(UserClassesView, below, CubesView, cube), Qt::IgnoreAction);
    // Deleted there it leaves the cube, not the model.
    builder.tree(CubesView).setFocus();
    // Two rows down from "All", past "Sellers", which is shown only because it leads to the user
    // below it.
    test::key("Down");
    test::key("Down");
    test::choose(DeleteItem);
    EXPECT_TRUE(cube.users().empty());
    EXPECT_TRUE(below.exists());
}

// Added up by hand, in all rows or in those of one country.
std::string sumOf(const std::string& path, const std::string& column, const std::string& country = {}) {
    // Cuts at every comma and knows no quotes, so the fields of the file must not contain commas
    // themselves.
    const auto cut = [](const std::string& line) {
        std::vector<std::string> fields;
        std::istringstream rest(line);
        for (std::string field; std::getline(rest, field, ',');) fields.push_back(field);
        return fields;
    };
    std::ifstream rows(path);
    std::string line;
    std::getline(rows, line);
    const std::vector<std::string> headings = cut(line);
    // Gives the number of a column by its heading. The name has to be in the first line: for an
    // unknown one the result is the number of headings, which is no field of any row.
    const auto place = [&](const std::string& name) { return std::ranges::find(headings, name) - headings.begin(); };
    double sum = 0;
    while (std::getline(rows, line))
        if (const auto fields = cut(line); country.empty() || fields[place("Country")] == country)
            sum += std::stod(fields[place(column)]);
    // The sums are compared as texts. With the usual six digits 1234567.5 would come out as
    // 1.23457e+06; with ten it stays 1234567.5.
    std::ostringstream text;
    text << std::setprecision(10) << sum;
    return text.str();
}

// From a source alone to a cube, by hand.
TEST(ObjectTrees, MakeAModelByDrags) {
    Drags builder;
    ASSERT_TRUE(builder.window.startNew());
    Edit<LwDataSource> edit = builder.model().newSource();
    edit->name = "Sales";
    edit->path = builder.file("sales.csv");
    const LwDataSource sales = edit.update();
    const auto column = [&](const char* name) { return sales.columns().find(name); };

    // Half the height of the headings is a point in the middle of that strip. A column dropped
    // there becomes a dimension of its own.
    const int heading = builder.map().layout().headings / 2;
    builder.drag(SourcesView, column("Country"), QPoint(300, heading));
    // The place is asked for only after the first drop, since the dimension doesn't exist before.
    // "Store" then lands in the same column of the map but below the headings, and so becomes a
    // level under "Country".
    const QRect countries = builder.map().placeOf({.dimension = builder.model().dimensions()[0].id()});
    builder.drag(SourcesView, column("Store"), QPoint(countries.center().x(), 200));
    builder.drag(SourcesView, column("Product"), QPoint(300, heading));
    builder.drag(SourcesView, column("Revenue"), MeasuresView, {});
    builder.drag(SourcesView, column("Quantity"), MeasuresView, {});
    builder.window.showView(CubesView);
    // Must be set before Ins is pressed: the key opens the dialog, and this fills it in and closes
    // it.
    test::onDialog([&](QWidget&) {
        test::enter("Dimvault name", "Shop");
        test::press("OK");
    });
    test::key("Ins");
    // The file is set before the cubes are created, so that the checks know where to find the
    // result.
    Edit<LwCube> cube(builder.model().cubes()[0]);
    cube->file = builder.file("made.mdc");
    cube.update();
    EXPECT_THAT(names(builder.model().dimensions()), ElementsAre("Country", "Product"));
    EXPECT_THAT(names(builder.model().dimensions()[0].levels()), ElementsAre("Country", "Store"));
    test::choose(CreateCubes);
    EXPECT_TRUE(std::filesystem::exists(builder.file("made.mdc")));
    // The cube's totals must agree with the sums taken straight from the source file, once over
    // everything and once for a single country.
    EXPECT_EQ(total(builder.file("made.mdc"), "Revenue"), sumOf(builder.file("sales.csv"), "Revenue"));
    EXPECT_EQ(total(builder.file("made.mdc"), "Quantity", "Country", "Italy"),
              sumOf(builder.file("sales.csv"), "Quantity", "Italy"));
}

}  // namespace
}  // namespace windows
