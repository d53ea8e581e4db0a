// Everything that introspection tells works as told, for each class and member. Nothing here knows a single member but
// the tables of told.cpp.
#include <gmock/gmock.h>

#include "builder/automation/classes.h"
#include "builder/automation/packages.h"
#include "builder/automation/tests/told.h"
#include "builder/modelaccess/testhost/scriptedpackages.h"
#include "builder/modelaccess/tests/directory.h"
#include "platform/tests/settingsfolder.h"

namespace loomauto {
namespace {

using testing::IsEmpty;

// Members are built from top to bottom, and the order matters: the session takes the address of
// packages, the caller holds on to the session, and the walk needs both the caller and the folder.
// They are destroyed the other way round, so nothing outlives what it was built on.
struct Members : testing::Test, InMemory {
    // The folder exists before this body runs, so its path can be put in the environment. The
    // variable belongs to the whole process; the destructor removes it and doesn't bring back an
    // earlier value.
    Members() { ::setenv("ModelSaveDirectory", folder.path().c_str(), 1); }
    ~Members() override { ::unsetenv("ModelSaveDirectory"); }
    platform::SettingsFolder folder;
    ScriptedPackages packages;
    Session session{&packages};
    LocalCaller caller{session};
    Walk walk{caller, folder.path()};
};

TEST_F(Members, AreThereForEachClass) {
    walk.open();
    // Classes that the plain walk needn't reach. Those in OfPackages are left out below as well,
    // so any other class that allClasses() gains fails here until the walk reaches it.
    const std::set<std::string> apart{"lwSuspendedModel", "lwName", "lwNames", "lwFolder", "lwFolders"};
    for (const ClassOf type : allClasses()) {
        const std::string& name = type().name();
        if (apart.contains(name) || std::ranges::find(OfPackages, name) != OfPackages.end()) continue;
        EXPECT_TRUE(walk.things.contains(name)) << name;
    }
}

TEST_F(Members, ChangeWithUpdate) {
    walk.open();
    // The walk collects what went wrong, so one run tells all failures together.
    EXPECT_THAT(walk.changeAll(), IsEmpty());
    EXPECT_THAT(walk.reopen(), IsEmpty());
}
TEST_F(Members, CanBeCalled) {
    walk.open();
    EXPECT_THAT(walk.callAll(), IsEmpty());
}
TEST_F(Members, RefuseWrongArguments) {
    walk.open();
    EXPECT_THAT(walk.refuseAll(), IsEmpty());
}
TEST_F(Members, TellWhatIsGone) {
    walk.open();
    EXPECT_THAT(walk.deleteAll(), IsEmpty());
}

// A package that works, with a query and a filter.
class PackageWalk : public Walk {
  public:
    PackageWalk(Session& session, Caller& caller, const std::string& folder)
        : Walk(caller, folder), session_(session) {}

    void open() override {
        // Every call makes a new model, so a test can open again to get rid of what the former
        // step changed.
        model_ = caller().call("/Application", "NewModel", {}).as<Object>()->path;
        caller().call(model_, "Login", {"ann", UserPassword, ""});
        makePackage();
        // Of all that can be reached only the classes of packages are kept. The filter and the
        // folder are described by hand further down, since each takes a call with arguments to
        // get.
        for (const auto& [type, thing] : reach("/Application"))
            if (std::ranges::find(OfPackages, type) != OfPackages.end()) things[type] = thing;
        const std::string filters = things.at("lwBIFramewellQuery").path + "/Filters";
        const std::string filter = caller().call(filters, "Add", {}).as<Object>()->path;
        caller().write(filter, "Name", "Notebooks");
        caller().write(filter, "ExpressionText", "line = 'Notebooks'");
        // The filter is described only after its name and expression have been written and
        // updated.
        caller().call(filter, "Update", {});
        things["lwFilter"] = describe(filter);
        const std::string source = things.at("lwBIFramewellSource").path;
        things["lwFolder"] = describe(caller().call(source, "RootFolder", {0}).as<Object>()->path);
    }

  private:
    // Making a package takes long.
    void refresh() override {
        // Builds anew only if at least one thing has gone. With no things at all, all_of is true
        // and nothing is opened, so open() has to come first.
        if (!std::ranges::all_of(things, [&](const auto& each) { return isThere(each.second); })) open();
    }
    void makePackage() {
        Edit<LwDataSource> edit = session_.model().newSource(SourceType::Package);
        edit->name = "Package";
        edit->packageModel = "Shop";
        edit->package = "Sales";
        // update() returns the finished source, which the browser then works on. design() precedes
        // the choice of measures and dimensions, and apply() comes last.
        PackageBrowser browser(edit.update());
        browser.design();
        for (MeasureCandidate& measure : browser.measures()) toggle(measure);
        choose(browser.dimensions()[0], Choice::Included);
        browser.apply();
    }
    Session& session_;
};

TEST_F(Members, OfPackagesWork) {
    makeDirectory();
    // The database has to be in place before open(), which designs the package.
    packages.useDatabase(folder.file("shop.db"));
    PackageWalk packaged(session, caller, folder.path());
    packaged.open();
    EXPECT_THAT(packaged.changeAll(), IsEmpty());
    packaged.open();
    EXPECT_THAT(packaged.callAll(), IsEmpty());

    // Sources can stand anywhere.
    packaged.open();
    const std::string model = session.currentModel().path, package = packaged.things.at("lwBIFramewellSource").path;
    const std::string file = caller.call(model + "/DataSources", "Add", {}).as<Object>()->path;
    caller.write(file, "Name", "File");
    caller.call(file, "Update", {});
    caller.call(package, "Move", {{}, 2});
    // The path got before the move is compared with that of the second item, so this checks both
    // the new position and that a moved source keeps its path.
    EXPECT_EQ(caller.call(model + "/DataSources", "Item", {2}).as<Object>()->path, package);
    const std::string queries = package + "/FramewellQueries";
    const std::string first = caller.call(queries, "Item", {1}).as<Object>()->path;
    caller.call(first, "Move", {{}, 2});
    EXPECT_EQ(caller.call(queries, "Item", {2}).as<Object>()->path, first);
}

}  // namespace
}  // namespace loomauto
