// Models that scripts make from nothing, and what they move, find and count in them.
#include <gmock/gmock.h>

#include <fstream>

#include "builder/automation/tests/callers.h"
#include "builder/modelaccess/tests/shop.h"

namespace loomauto {
namespace {

using automation::Value;
using automation::Values;
using testing::ElementsAre;

// An object as scripts use it.
struct Item {
    // Not owned: the caller has to outlive its items.
    Caller* caller;
    std::string path;

    Item call(const std::string& method, const Values& arguments = {}) const {
        const Value result = caller->call(path, method, arguments);
        // A result that is no object gives an item with an empty path, so methods without a result
        // can be called in the same way.
        return {caller, result.as<Object>() ? result.as<Object>()->path : ""};
    }
    Value get(const std::string& property) const { return caller->read(path, property); }
    // The property must hold an object, as the pointer is used unchecked.
    Item item(const std::string& property) const { return {caller, get(property).as<Object>()->path}; }
    void set(const std::string& property, const Value& value) const { caller->write(path, property, value); }
    // Lets items stand among the arguments of a call. Only the path goes along; the caller finds
    // the object by it.
    operator Value() const { return Object{.path = path}; }
    friend bool operator==(const Item& a, const Item& b) { return a.path == b.path; }

    // What Add made of a list, with a name.
    Item add(const std::string& list, const std::string& name, const Values& type = {}) const {
        const Item made = item(list).call("Add", type);
        made.set("Name", name);
        return made;
    }
    std::vector<std::string> names(const std::string& list) const {
        std::vector<std::string> names;
        const std::int64_t count = *item(list).get("Count").as<std::int64_t>();
        // Scripts count from 1, so the last index is the count itself.
        for (int i = 1; i <= count; ++i) names.push_back(*item(list).call("Item", {i}).get("Name").as<std::string>());
        return names;
    }
};

struct Models : testing::Test {
    // The order of these members matters: the folder is there before the session and outlasts it,
    // the caller refers to the session, and NewModel already runs through both.
    platform::SettingsFolder folder;
    Session session;
    LocalCaller caller{session};
    Item application{&caller, "/Application"};
    Item model = application.call("NewModel");
};

TEST_F(Models, AreMadeFromNothing) {
    std::ofstream(folder.file("sales.csv")) << "Day,Line,Product,Revenue\n20240102,Notebooks,Lined,10\n"
                                               "20240103,Notebooks,Sketchbook,20\n20240203,Paper,Letter,5\n";
    const Item source = model.add("DataSources", "Sales");
    source.set("LocalPath", folder.file("sales.csv"));
    source.call("Update");
    // Looks the column up by name at each use, after Update has read the columns from the file.
    const auto column = [&](const char* name) { return source.item("Columns").call("Item", {name}); };
    constexpr int ForSource = 1;
    const Item products = model.add("Dimensions", "Products");
    products.call("Update");
    // Both levels go into the first drill-down, Line above Product, each tied to the column of its
    // own name.
    for (const char* name : {"Line", "Product"}) {
        const Item level = products.item("DrillDowns").call("Item", {1}).add("Levels", name);
        level.call("AssociateWith", {column(name), ForSource});
        level.call("Update");
    }
    const Item wizard = model.item("DateWizard");
    // The wizard's properties are set first, as CreateDateDimension takes no arguments. Dates are
    // whole numbers of year, month and day; the file's three days, from 20240102 to 20240203, lie
    // within the range.
    wizard.set("DimensionName", "Dates");
    wizard.set("EarliestDate", 20240101);
    wizard.set("LatestDate", 20241231);
    wizard.call("DimensionAssociateWith", {column("Day"), ForSource});
    wizard.call("CreateDateDimension");
    const Item revenue = model.add("Measures", "Revenue");
    revenue.call("AssociateWith", {column("Revenue"), ForSource});
    revenue.call("Update");
    const Item cube = model.add("Cubes", "Sales");
    cube.set("MDCFile", folder.file("sales.mdc"));
    cube.call("Update");

    cube.call("CreateMDCFile");
    // Read from the finished cube file, not from the model: 10 + 20 + 5 = 35 in all, and 10 + 20 =
    // 30 for the two rows of Notebooks.
    EXPECT_EQ(modelaccess::total(folder.file("sales.mdc"), "Revenue"), "35");
    EXPECT_EQ(modelaccess::total(folder.file("sales.mdc"), "Revenue", "Products", "Notebooks"), "30");
    // In the order of their making, with the name given to the wizard.
    EXPECT_THAT(model.names("Dimensions"), ElementsAre("Products", "Dates"));
}

// Nobody has cancelled anything, although the engine calls it so.
TEST_F(Models, SayWhatNobodyWasThereToAnswer) {
    std::ofstream(folder.file("sales.rqd")) << "MIRVANE QUERY\nSTRUCTURE,1,3\nTITLE,Sales\nDATABASE,1\n"
                                               "Shop=x;y;ODBC;Driver=None;UID=%s;PWD=%s\n"
                                               "BEGIN SQL\nselect 1\nEND SQL\n";
    constexpr int DefinitionSource = 9;
    const Item source = model.add("DataSources", "Sales", {DefinitionSource});
    source.set("LocalPath", folder.file("sales.rqd"));
    try {
        // Has to throw: the query needs a user name and password, and a script has nobody to ask.
        // Returning normally is a failure. The text must name the database, which comes from the
        // connection line in the file.
        source.call("Update");
        ADD_FAILURE() << "without a user";
    } catch (const automation::Error& error) {
        EXPECT_THAT(error.text, testing::HasSubstr("Nobody is there to sign on to the database 'Shop'"));
    }
}

TEST_F(Models, OrderTheirObjects) {
    for (const char* name : {"A", "B", "C", "D"}) model.add("Measures", name).call("Update");
    const Item list = model.item("Measures"), first = list.call("Item", {"A"});
    // A leaves the first place and goes before C, which was third: B, A, C, D.
    first.call("Move", {3});  // before the one that stands there now
    EXPECT_THAT(model.names("Measures"), ElementsAre("B", "A", "C", "D"));
    // With the first argument left out, the second names the one to go after. C is third, so A
    // lands behind it.
    first.call("Move", {{}, 3});
    EXPECT_THAT(model.names("Measures"), ElementsAre("B", "C", "A", "D"));
    // Now A itself is third, and moving it after itself changes nothing.
    first.call("Move", {{}, 3});
    EXPECT_THAT(model.names("Measures"), ElementsAre("B", "C", "A", "D"));
    // The place can also be given as an object instead of a number.
    first.call("Move", {list.call("Item", {"B"})});
    EXPECT_THAT(model.names("Measures"), ElementsAre("A", "B", "C", "D"));

    const Item folder = list.call("Item", {"D"});
    folder.set("IsFolder", true);
    folder.call("AddToFolder", {first});
    EXPECT_THAT(folder.names("ChildMeasures"), ElementsAre("A"));
    folder.call("RemoveFromFolder", {first});
    EXPECT_THAT(folder.names("ChildMeasures"), ElementsAre());
}

// A new object has its path before it belongs to the list, where the count is still 0. Update puts
// it there, and the list must then give the same path, or scripts would lose what they hold.
TEST_F(Models, KeepThePathsOfNewObjects) {
    const Item made = model.add("Measures", "New");
    EXPECT_EQ(model.item("Measures").get("Count"), Value(0));
    made.call("Update");
    EXPECT_EQ(model.item("Measures").call("Item", {"New"}), made);
}

TEST_F(Models, ListTheirObjectsPieceByPiece) {
    for (const char* name : {"A", "B", "C", "D", "E"}) model.add("Measures", name).call("Update");
    const Item each = model.item("Measures").item("_NewEnum");
    // Next returns a list of objects, shorter than asked when the end is reached.
    const auto next = [](const Item& enumerator, int count) {
        std::vector<std::string> names;
        const Value found = enumerator.caller->call(enumerator.path, "Next", {count});
        for (const Value& one : *found.as<Values>())
            names.push_back(*enumerator.caller->read(one.as<Object>()->path, "Name").as<std::string>());
        return names;
    };
    EXPECT_THAT(next(each, 2), ElementsAre("A", "B"));
    // The copy starts where the original stands, before C, and moves on its own from there.
    // Skipping C in the original leaves D and E, though five are asked for, while the copy still
    // gives C.
    const Item copy = each.call("Clone");
    each.call("Skip", {1});
    EXPECT_THAT(next(each, 5), ElementsAre("D", "E"));
    EXPECT_THAT(next(copy, 1), ElementsAre("C"));
    each.call("Reset");
    EXPECT_THAT(next(each, 1), ElementsAre("A"));
}

}  // namespace
}  // namespace loomauto
