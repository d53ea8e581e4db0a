/*
 * Exercises the object lists and the Document class within one process, on the shop example that
 * the fixture opens anew for each test. The ScriptedHost stands in for the user: it records
 * changes and messages and gives the answers that a test has prepared. The fixture takes `model`
 * once after opening; tests that undo, start or open something else ask the document for its model
 * again. What tests save goes to the fixture's own folder, so the example stays as it is.
 */
#include "builder/document/document.h"

#include <gmock/gmock.h>

#include <fstream>

#include "builder/document/objectlists.h"
#include "builder/language/preferences.h"
#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/testhost/testmodel.h"
#include "testfiles/sourcefolder.h"

namespace document {
namespace {

using testing::ElementsAre;

template <class T>
std::vector<std::string> names(const std::vector<T>& objects) {
    std::vector<std::string> names;
    for (const T& object : objects) names.push_back(object.name());
    return names;
}

// The shop with a second source, a group of cubes and a view of its own.
struct Lists : testing::Test {
    // Comes first so that it is set up before host and document and outlives both.
    platform::SettingsFolder folder;
    ScriptedHost host;
    Document document{host};
    LwModel model;
    Lists() {
        document.open(MIRVANE_SOURCE_DIR "/examples/shop/shop.mdl");
        model = document.model();
    }
};

TEST_F(Lists, NameEachColumnOnce) {
    EXPECT_THAT(names(queryColumns(model)),
                ElementsAre("Line", "Product", "Description", "Date", "Country", "Store", "Quantity", "Revenue"));
    EXPECT_THAT(names(queryColumns(model, Columns::Dates)), ElementsAre("Date"));
    EXPECT_THAT(levelNames(model, "Date"), ElementsAre("Year", "Quarter", "Month"));
    // An empty list has two possible causes: no dimension is fed by the column, or more than one
    // is.
    EXPECT_TRUE(levelNames(model, "Product").empty());
}

TEST_F(Lists, LeaveOutTheViewsThatAllDimensionsHave) {
    const LwDimension products = model.dimensions().find("Products");
    // The dimension starts with the common views alone, so the list is empty until the test adds
    // one.
    EXPECT_TRUE(ownViews(products).empty());
    Edit<LwView> view = products.newView();
    view->name = "Notebooks only";
    view.update();
    EXPECT_THAT(names(ownViews(products)), ElementsAre("Notebooks only"));
}

TEST_F(Lists, MakeMeasuresOfColumns) {
    const LwDataSource sales = model.sources().find("Sales");
    // Frees the name Quantity, which the new measure takes from its column.
    model.measures().find("Quantity").rename("Pieces");
    const std::size_t before = host.changes.size();
    const LwMeasure made = makeMeasure(model, sales.columns().find("Quantity"), 0);
    // Making the measure and moving it to the front are two steps, yet the host may hear of one
    // change only.
    EXPECT_EQ(host.changes.size(), before + 1);
    EXPECT_EQ(model.measures()[0], made);
    EXPECT_EQ(Edit<LwMeasure>(made)->associations.at(0).label, "Quantity");
}

TEST_F(Lists, SayWhatCanBeDone) {
    EXPECT_TRUE(document.facts().localSource);
    EXPECT_TRUE(document.facts().localCube);
    EXPECT_FALSE(document.facts().updatableCube);
    EXPECT_FALSE(document.facts().checkableCube);
    EXPECT_FALSE(document.facts().server);
    EXPECT_TRUE(document.facts().dateDimension);
    EXPECT_FALSE(document.facts().category);
    // This goes past the document straight to the application, so the document has to be told
    // before its facts are asked for again.
    document.application().newModel();
    document.changed();
    EXPECT_FALSE(document.facts().source);
    EXPECT_FALSE(document.facts().cube);
}

// A period that is set by hand, by the code of its category.
TEST_F(Lists, TakeTheCurrentPeriod) {
    const LwDimension dates = model.dimensions().find("Dates");
    // Creates the categories of 2023, so that there is a year whose code can be set.
    generateDates(dates, 20230101, 20231231);
    const LwCategory year = dates.primaryDrillDown().categories()[0];
    const std::string code = Edit<LwCategory>(year)->code;
    document.setCurrentPeriod("nothing");  // the data set it, so there is nothing to do
    Edit<LwDimension> edit(dates);
    edit->calendar.manualPeriod = true;
    edit.update();
    document.setCurrentPeriod(code);
    EXPECT_EQ(currentPeriod(dates), year);
    // The same unknown code that was ignored above is an error now that the period is set by hand.
    EXPECT_THROW(document.setCurrentPeriod("nothing"), LwError);
}

TEST_F(Lists, ReadTheSameFilesFromAnotherFolder) {
    // Bundled so that the single undo further down takes back the whole renaming.
    changeInOneStep(model, [&] {
        Edit<LwMeasure> revenue(model.measures().find("Revenue"));
        revenue->name = "Turnover";
        revenue.update();
    });
    document.save(folder.file("moved.mdl"));
    EXPECT_FALSE(host.find(MessageId::ApplyPathToAllSources));  // none of them has moved
    // Saving doesn't end the history: the change made before it can still be undone.
    document.undo();
    EXPECT_TRUE(document.model().measures().find("Revenue"));
    document.generateCategories();
    document.open(folder.file("moved.mdl"));
    document.generateCategories();
    // The model now lies in another folder, but its source must still be the file beside the
    // original and not one beside the new model.
    EXPECT_EQ(Edit<LwDataSource>(document.model().sources().find("Sales"))->path,
              MIRVANE_SOURCE_DIR "/examples/shop/sales.csv");
}

// Its cubes would replace those of the model that was open before.
TEST_F(Lists, LeaveTheFolderOfTheModelBefore) {
    std::filesystem::create_directory(folder.file("shops"));
    document.save(folder.file("shops/shop.mdl"));
    EXPECT_EQ(language::GetPrefStructPtr()->dataOutputDirectory, folder.file("shops/"));
    document.startNew();
    EXPECT_NE(language::GetPrefStructPtr()->dataOutputDirectory, folder.file("shops/"));
}

TEST_F(Lists, SaveElsewhereAlsoWithASourceThatCantBeRead) {
    std::filesystem::create_directory(folder.file("old"));
    // Plain text under a workbook's name, so the source can't be read. Saving must turn its
    // relative path into a full one all the same, or the model would look for it in the new
    // folder.
    std::ofstream(folder.file("old/plan.xls")) << "no workbook";
    std::ofstream(folder.file("old/plan.mdl")) << "Name \"Plan\" DataSource \"Plan\" SourceType ExcelDatabase Source "
                                                  "\"plan.xls\" DataRange \"Plan\"";
    document.open(folder.file("old/plan.mdl"));
    document.save(folder.file("plan.mdl"));
    EXPECT_EQ(Edit<LwDataSource>(document.model().sources().find("Plan"))->path, folder.file("old/plan.xls"));
}

TEST_F(Lists, SayWhyTheModelWasNotSaved) {
    for (const char* name : {"none/shop.mdl", "none/shop.lmi"}) try {
            document.save(folder.file(name));
            ADD_FAILURE() << name;
        } catch (const LwError& error) {
            EXPECT_THAT(error.text, testing::HasSubstr("There is no folder “" + folder.file("none") + "”.")) << name;
        }
}

// Two programs have the same model open, and both save it.
TEST_F(Lists, KeepWhatAnotherProgramHasSaved) {
    const std::string file = folder.file("shop.mdl");
    document.save(file);
    // A second save right after the first must not take the program's own writing for that of
    // another.
    document.save();
    EXPECT_FALSE(host.find(MessageId::ModelFileChanged));
    // The added text makes the file longer, so its size tells which version is on disk.
    std::ofstream(file, std::ios::app) << "// changed";
    const auto size = std::filesystem::file_size(file);
    // One answer for each of the two saves below: the cancelled one throws and leaves the other
    // program's file alone, the confirmed one replaces it.
    host.answer(MessageId::ModelFileChanged, {Answer::Cancel, Answer::Ok});
    EXPECT_THROW(document.save(), LwError);
    EXPECT_EQ(std::filesystem::file_size(file), size);
    document.save();
    EXPECT_NE(std::filesystem::file_size(file), size);
}

TEST_F(Lists, SignOnToDatabases) {
    Edit<LwSignOn> edit = model.newSignOn();
    edit->name = "Warehouse";
    const LwSignOn signOn = edit.update();
    // The password contains both separators itself. Only the first "=" and the first "/" behind it
    // split the entry, the rest is password.
    document.signOn("Warehouse=ann/open=se/same");
    const Edit<LwSignOn> now(signOn);
    EXPECT_EQ(now->userId, "ann");
    EXPECT_EQ(now->password.view(), "open=se/same");
    EXPECT_FALSE(now->promptForPassword);
    // Refused are, in this order, a name in other case, one without user and password, one without
    // password, an empty user, an empty password and an empty name.
    for (const char* entry :
         {"warehouse=ann/x", "Warehouse", "Warehouse=ann", "Warehouse=/x", "Warehouse=ann/", "=a/b"})
        EXPECT_THROW(document.signOn(entry), LwError) << entry;
}

}  // namespace
}  // namespace document
