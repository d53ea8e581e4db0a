// From a metadata package to a model, as a person goes the way: wizard, explorer, Dimvault.
#include "builder/windows/views/explorer/explorer.h"

#include <QTabBar>

#include "builder/document/objectlists.h"
#include "builder/modelaccess/packages.h"
#include "builder/modelaccess/testhost/scriptedpackages.h"
#include "builder/modelaccess/tests/directory.h"
#include "builder/modelaccess/tests/shop.h"
#include "builder/windows/dialogs/modelwizard/modelwizard.h"
#include "builder/windows/tests/drags.h"
#include "desktop/text.h"

namespace windows {
namespace {

using namespace desktop;

// Only prepares the answers, so it has to be called before the wizard runs. The handlers copy what
// they need because they run after this function has returned. The count is how often Next is
// pressed before the press that brings up the log-on: the callers pass 3 with NewSource(false,
// ...) and 1 with NewSource(true, ...).
void choosePackage(int pagesBeforeSecurity) {
    test::onDialog([=](QWidget& wizard) {
        for (int page = 0; page < pagesBeforeSecurity; ++page) test::press("Next");
        // Has to be in place before the Next that follows it, as that press is what brings up the
        // log-on.
        test::onDialog([](QWidget&) {
            test::enter("User ID", "ann");
            test::enter("Password", UserPassword);
            test::press("Log On");
        });
        test::press("Next");
        test::checkWindow(wizard);  // models and packages
        test::press("Next");
        test::checkWindow(wizard);
        test::press("Next");  // with AutoDesign
    });
}

// A builder whose new document already has a package as its source. The order counts: the service
// gets its database first, the answers wait before the wizard runs, and the views open once the
// wizard has filled the document. Only a pointer to the service is handed on, so each test
// declares the service first and lets it outlive the builder.
struct Packaged : Builder {
    explicit Packaged(ScriptedPackages& service) : Builder(allKinds(), &service) {
        service.useDatabase(file("package.db"));
        makeDirectory();
        document.startNew();
        choosePackage(3);
        ModelWizard wizard(window, NewSource(false, SourceType::None, {&PackageKindRow}));
        EXPECT_TRUE(wizard.run());
        window.showStandardViews();
    }
    // A cast to a reference throws when the widget found is of another type, so a test can't go on
    // with a wrong one.
    DimensionMap& map() { return dynamic_cast<DimensionMap&>(test::find("candidate hierarchies")); }
    CheckList& measures() { return test::find<CheckList>("candidate measures"); }
    // The heading's box of the first candidate.
    void tickFirst() {
        // Space ticks what is selected, so focus and selection come first. An item with a
        // dimension alone stands for the heading. There has to be at least one candidate, as
        // columns[0] isn't checked here.
        map().setFocus();
        map().select({.dimension = map().contents().columns[0].id});
        test::key("Space");
    }
    // Places count from 0 and row ids from 1, so place 0 selects row 1.
    void tickMeasure(int place) {
        measures().setFocus();
        measures().select(static_cast<RowId>(place) + 1);
        test::key("Space");
    }
};

// Its user classes go with it.
TEST(PackageSource, IsTakenBackInOneStep) {
    ScriptedPackages service;
    Builder builder(allKinds(), &service);
    makeDirectory();
    builder.document.startNew();
    // The whole text is kept, so whatever a single Undo left behind, a user class for instance,
    // would show in the comparison at the end.
    const std::string before = builder.text();
    choosePackage(1);
    ModelWizard wizard(builder.window, NewSource(true, SourceType::None, {&PackageKindRow}));
    ASSERT_TRUE(wizard.run());
    // Shows that the wizard did bring in something to undo; without it the comparison would also
    // hold if nothing had happened.
    ASSERT_TRUE(builder.model().findUserClass("Clerks"));
    test::choose(Undo);
    EXPECT_EQ(builder.text(), before);
}

// Goes all the way: candidates are ticked, Finish turns them into a dimension and measures, and a
// cube built from these has to give the right totals.
TEST(Explorer, LeadsFromThePackageToTotals) {
    ScriptedPackages service;
    Packaged builder(service);
    explorePackage(builder.window, true);
    test::settle();
    test::checkWindow(builder.window);
    // An ASSERT, since the steps below use columns[0] and can't go on without it.
    ASSERT_EQ(builder.map().contents().columns.size(), 2u);
    builder.tickFirst();
    EXPECT_EQ(builder.map().contents().columns[0].tick, MapTick::On);
    for (const int measure : {0, 1}) builder.tickMeasure(measure);
    test::checkWindow(builder.window);
    test::press("Finish");
    // Finish closes the explorer, whereas Apply leaves it open, as the next test shows.
    EXPECT_FALSE(builder.window.area().find(ExplorerView));
    const LwModel model = builder.model();
    ASSERT_EQ(model.dimensions().count(), 1u);
    ASSERT_EQ(model.measures().count(), 2u);
    Edit<LwCube> cube = model.newCube();
    cube->name = "Sales";
    cube->file = builder.file("sales.mdc");
    cube.update();
    builder.document.createCubes();
    EXPECT_EQ(total(cube->file, "Revenue"), "35.75");
    // The total of a single category shows that the dimension really divides the measure: 30.75 of
    // the 35.75 belong to Notebooks.
    EXPECT_EQ(total(cube->file, "Revenue", "Line", "Notebooks"), "30.75");
}

TEST(Explorer, MakesNothingWhenThePackageFails) {
    ScriptedPackages service;
    Packaged builder(service);
    builder.window.commands().run(ExplorerView);
    test::settle();
    test::checkWindow(builder.window);
    // Nothing is ticked yet, so there is nothing to confirm.
    EXPECT_FALSE(test::find("OK").isEnabled());
    ASSERT_FALSE(builder.map().contents().columns.empty());
    builder.tickFirst();
    const std::string before = builder.text();
    service.failure = "out of order";
    // The answer to the failure message is prepared before Apply, because the message comes up
    // during that press.
    test::answer("OK");
    test::press("Apply");
    EXPECT_EQ(builder.text(), before);
    EXPECT_TRUE(test::find("Apply").isEnabled());  // still to be done, with what was chosen
    EXPECT_EQ(builder.map().contents().columns[0].tick, MapTick::On);
    // Nothing is ticked again before the second Apply, so the dimension it makes can only come
    // from the choice that outlived the failure.
    service.failure.clear();
    test::press("Apply");
    EXPECT_EQ(builder.model().dimensions().count(), 1u);
    EXPECT_EQ(builder.map().contents().columns[0].tick, MapTick::None);  // the model has it
    test::press("Cancel");
    EXPECT_FALSE(builder.window.area().find(ExplorerView));
    // Cancel closes the explorer but takes back neither the package nor what was applied before.
    EXPECT_TRUE(document::packageSource(builder.model()));
}

TEST(Explorer, GivesWhatIsDraggedIntoTheModel) {
    ScriptedPackages service;
    Packaged builder(service);
    explorePackage(builder.window);
    test::settle();
    DimensionMap& candidates = builder.map();
    CheckList& measures = builder.measures();
    const QPoint heading = candidates.placeOf({.dimension = candidates.contents().columns[0].id}).center();
    // The view hands its focus to the widget inside it, and that widget is the one to drop on.
    QWidget& map = *builder.window.showView(DimensionMapView)->focusProxy();
    // IgnoreAction means that nothing took the drop, so any other action will do here.
    EXPECT_NE(test::drag(*candidates.viewport(), heading, map, map.rect().center()), Qt::IgnoreAction);
    EXPECT_EQ(names(builder.model().dimensions()), std::vector<std::string>{"Line"});
    QWidget& list = *builder.window.showView(MeasuresView)->focusProxy();
    const QPoint first = measures.visualRect(measures.model()->index(0, 0)).center();
    EXPECT_EQ(test::drag(*measures.viewport(), first, map, map.rect().center()), Qt::IgnoreAction);  // no dimension
    // The same measure that the dimension map refused is taken by the list of measures.
    EXPECT_NE(test::drag(*measures.viewport(), first, list, list.rect().center()), Qt::IgnoreAction);
    EXPECT_EQ(names(builder.model().measures()), std::vector<std::string>{"Revenue"});
}

TEST(PackageSheets, ShowThePackageItsQueriesAndItems) {
    ScriptedPackages service;
    Packaged builder(service);
    const WindowHost::Quiet advice(builder.host);  // given once in a process
    const LwDataSource package = document::packageSource(builder.model());
    PackageBrowser browser(package);
    browser.design();
    for (MeasureCandidate& measure : browser.measures()) toggle(measure);
    choose(browser.dimensions()[0], Choice::Included);
    browser.apply();
    // Taken after apply, so that it holds the queries too. Closing a sheet with OK when nothing
    // was edited must leave this text as it is.
    const std::string before = builder.text();
    const LwDataSource query = package.queries()[0];
    for (const LwDataSource& source : {package, query}) {
        test::onDialog([](QWidget& sheet) {
            for (int page = 0; page < test::find<QTabBar>("tabs").count(); ++page) {
                test::checkWindow(sheet);
                test::key("Ctrl+PgDown");
            }
            test::press("OK");
        });
        EXPECT_TRUE(builder.window.showProperties(source));
        EXPECT_EQ(builder.text(), before);
    }
    // Dialogs open one within the other: the outer handler prepares the answer for the filter's
    // dialog before Add brings that up, and only then confirms the sheet.
    test::onDialog([](QWidget&) {
        test::key("Ctrl+PgDown");
        test::onDialog([](QWidget& dialog) {
            test::checkWindow(dialog);
            test::type("line = 'Notebooks'");
            test::press("OK");
        });
        test::press("Add");
        test::press("OK");
    });
    EXPECT_TRUE(builder.window.showProperties(query));
    EXPECT_EQ(Edit<LwDataSource>(query)->filters.at(0).name, "line = 'Notebooks'");

    EXPECT_FALSE(builder.window.showProperties(query.columns()[0]));  // the package's own
}

// Its SQL is the package's, so it has to be made anew with them.
TEST(PackageSheets, AddCalculatedItemsToQueries) {
    ScriptedPackages service;
    Packaged builder(service);
    const WindowHost::Quiet advice(builder.host);  // given once in a process
    const LwModel model = builder.model();
    const LwDataSource package = document::packageSource(model);
    PackageBrowser browser(package);
    browser.design();
    toggle(browser.measures()[0]);
    choose(browser.dimensions()[0], Choice::Included);
    browser.apply();
    // The query bears the name of the measure ticked above.
    const LwDataSource query = package.queries().find("Revenue");
    builder.select(SourcesView, query);
    test::onDialog([](QWidget& sheet) {
        test::enter("Attribute name", "Part");
        test::onDialog([](QWidget&) {
            test::type("revenue / 2");
            test::press("OK");
        });
        test::press("Calculation");
        test::checkWindow(sheet);
        test::press("OK");
    });
    // The command opens the sheet, so the handlers above have to be waiting by now.
    test::choose(InsertColumn);
    const LwColumn item = query.columns().find("Part");
    ASSERT_TRUE(item);
    document::makeMeasure(model, item);
    test::onDialog([](QWidget& sheet) {
        test::checkWindow(sheet);
        test::onDialog([](QWidget&) {
            test::key("Ctrl+A");
            test::type("revenue * 2");
            test::press("OK");
        });
        test::press("Calculation");
        test::press("OK");
    });
    // Changes the calculation from revenue / 2 to revenue * 2 after the measure has been made from
    // the item, so the cube has to follow the later one.
    EXPECT_TRUE(builder.window.showProperties(item));
    generateQueries(package);
    Edit<LwCube> cube = model.newCube();
    cube->name = "Parts";
    cube->file = builder.file("parts.mdc");
    cube.update();
    builder.document.createCubes();
    EXPECT_EQ(total(builder.file("parts.mdc"), "Revenue"), "35.75");
    // 35.75 * 2 = 71.5; with the first calculation it would be 17.875.
    EXPECT_EQ(total(builder.file("parts.mdc"), "Part"), "71.5");
    // The measure goes before the column it was made from. The cube is then built again without a
    // call of generateQueries, and Revenue must come out the same.
    model.measures().find("Part").remove();
    item.remove();
    builder.document.createCubes();
    EXPECT_EQ(total(builder.file("parts.mdc"), "Revenue"), "35.75");
    EXPECT_EQ(query.columns().count(), 2u);
}

}  // namespace
}  // namespace windows
