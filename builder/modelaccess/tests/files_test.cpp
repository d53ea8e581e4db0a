// Models as files: built here and read by another process, left behind by a dead one, in use, damaged.
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>

#include "builder/language/installation.h"
#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/filedialogs.h"
#include "builder/modelaccess/tests/checks.h"
#include "platform/settings/userconfiguration.h"

namespace modelaccess {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Gives what the other process answers, or minus the signal that killed it. No application may live here.
template <class Work>
int inOtherProcess(Work work) {
    const pid_t child = ::fork();
    // _exit ends the child at once, without the exit handlers and stream buffers it inherited from
    // the test program. The result has to fit in the eight bits of an exit status.
    if (child == 0) ::_exit(work());
    int status = 0;
    ::waitpid(child, &status, 0);
    // A signal gives a negative number and so can't be mistaken for an exit status, which is 0 to
    // 255.
    return WIFSIGNALED(status) ? -WTERMSIG(status) : WEXITSTATUS(status);
}

// Saves the model at the path and reads the file back. A file that is empty or can't be read gives
// an empty string, which a caller can take as a failure.
std::string textOf(const LwModel& model, const std::string& path) {
    model.save(path);
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

template <class T>
T named(Edit<T> edit, const std::string& name) {
    edit->name = name;
    return edit.update();
}

// Replaces the associations of the edit with a single one for the column, then leaves the name and
// the update to named(). The edit is moved on, as it is applied there.
template <class T>
T fedBy(Edit<T> edit, const std::string& name, const char* column) {
    edit->associations = {{.label = column}};
    return named(std::move(edit), name);
}

// The columns are declared here, and no sales.csv is written for the test. buildShop() refers to
// Day, Line, Product and Price by these names.
constexpr const char* Source = R"(Name "Shop"
DataSource 101 "Sales" SourceType FlatFile Source "sales.csv"
OrgName 103 "Day" Origin Source Offset 0 Class Date
OrgName 105 "Line" Origin Source Offset 1 Class Description
OrgName 107 "Product" Origin Source Offset 2 Class Description
OrgName 109 "Price" Origin Source Offset 3 Class Quantity
)";

// A shop with products in any script, two ways down to them, time, a view and a calculation.
void buildShop(const LwModel& model) {
    const LwDimension products = named(model.newDimension(), "製品");
    // A new dimension already has a primary drill path, so the first levels can go straight into
    // it.
    const LwDrillDown byLine = products.primaryDrillDown();
    const LwLevel line = fedBy(byLine.newLevel(), "Линия", "Line");
    Edit<LwLevel> edit = byLine.newLevel();
    edit->unique = true;
    // The edit is given away here and must not be used afterwards. What else it needs, like
    // unique, is set before.
    const LwLevel product = fedBy(std::move(edit), "Produkt", "Product");
    const LwDrillDown byColour = product.addDrillDown();
    named(product.newLevelBefore(byColour), "Couleur");

    // Sets a code and no label. The code then serves as the name, by which the expression below
    // and the reading test find the category.
    const auto category = [](Edit<LwCategory> fresh, const char* code) {
        fresh->code = code;
        return fresh.update();
    };
    const LwCategory notebooks = category(byLine.newCategory(line), "Hefte");
    category(notebooks.newCategory(product), "Liniert");
    const LwCategory sketchbook = category(notebooks.newCategory(product), "Sketchbook");
    products.newView().update().setStatus(sketchbook, ViewStatus::Filtered);
    // Comes after the two categories that its expression names, and makes a third child of Hefte
    // beside them.
    Edit<LwCategory> share = notebooks.newCategory(product);
    share->label = "Anteil";
    share->expression = "\"Liniert\" / \"Sketchbook\"";
    share.update();

    createDateDimension(model, {.name = "Zeit", .column = "Day", .earliestDate = 20240101, .latestDate = 20241231});
    fedBy(model.newMeasure(), "Umsatz", "Price");
}

TEST(ModelFiles, AnotherProcessReadsWhatWasBuiltHere) {
    const platform::SettingsFolder folder;
    const std::string path = folder.file("shop.lmi"), here = folder.file("here.mdl"), there = folder.file("there.mdl");
    std::ofstream(folder.file("source.mdl")) << Source;
    // The child ends with 0 when both files are written, 1 after a model error and 2 when the text
    // came out empty.
    ASSERT_EQ(inOtherProcess([&] {
                  LwHost nobody;
                  LwApplication application(nobody);
                  const LwModel model = application.openModel(folder.file("source.mdl"));
                  // Caught here because an exception that left the lambda would skip _exit, and
                  // the child would run on as a second copy of the test program.
                  try {
                      buildShop(model);
                      model.save(path);
                      return textOf(model, there).empty() ? 2 : 0;
                  } catch (const LwError& error) {
                      std::fprintf(stderr, "%s\n", error.what());
                      return 1;
                  }
              }),
              0);
    // Created after the fork, so that the child doesn't start with a copy of a living application.
    LwHost nobody;
    LwApplication application(nobody);
    const LwModel model = application.openModel(path);
    EXPECT_EQ(model.file().format, "lmi");
    EXPECT_GT(model.file().size, 0u);
    // Both processes write the model as text, one from what it built and one from what it read, so
    // a difference points to something lost in the lmi file.
    const std::string text = textOf(model, here);
    std::stringstream other;
    other << std::ifstream(there).rdbuf();
    EXPECT_EQ(text, other.str());
    const LwDimension products = model.dimensions().find("製品");
    // Couleur lies above Produkt on its own path but is listed last, after the levels of the
    // primary path.
    EXPECT_THAT(names(products.levels()), ElementsAre("Линия", "Produkt", "Couleur"));
    EXPECT_EQ(products.findCategory("Hefte").children().count(), 3u);
}

// As data and people make them: line ends in names, and a second time dimension beside measures that roll up over time.
TEST(ModelFiles, WhatWasSavedAsTextCanBeOpenedAgain) {
    TestModel test;
    const LwCategory notebooks = test.model.dimensions().find("Products").findCategory("Notebooks");
    notebooks.rename("Notebooks\nand \"more\"");
    createDateDimension(test.model, {.name = "Delivery", .column = "Day"});
    EXPECT_TRUE(test.host.find(MessageId::TimeRollupNeedsOneTimeDimension)) << "along which of the two?";
    // The id is the way back to the category after reopening, because its name doesn't survive
    // unchanged: the line end becomes a space in the text.
    const std::uint32_t id = notebooks.id();
    test.model.save(test.file("again.mdl"));
    const LwModel again = test.application.openModel(test.file("again.mdl"));
    EXPECT_EQ(again.find(id).name(), "Notebooks and \"more\"");
    // The second time dimension raises a message about the rollup, yet the setting itself has to
    // come through saving and opening.
    EXPECT_EQ(Edit<LwMeasure>(again.measures().find("Stock"))->timeRollup, TimeRollup::Average);
    // What only stands where a label is missing becomes none.
    again.find(id).rename("<<Source Value>>");
    // With the label gone, the name falls back to what the category was called before the first
    // renaming.
    EXPECT_EQ(again.find(id).name(), "Notebooks");
}

TEST(ModelFiles, CubesKeepWhatCalculatedFoldersNeed) {
    TestModel test;
    for (const char* calculation : {"\"Revenue\" * 2", "\"Cost\" * 2"}) {
        // Looked up in each round, because the model was replaced by the reopened one at the end
        // of the round before.
        Edit<LwMeasure> folder(test.model.measures().find("Figures"));
        folder->expression = calculation;
        folder.update();
        const std::string before = test.text();
        test.model.save(test.file("again.mdl"));
        test.model = test.application.openModel(test.file("again.mdl"));
        // The text is compared with the one from before saving, so whatever opening drops or adds
        // shows up here.
        EXPECT_EQ(test.text(), before);
    }
}

// The new primary path shares all categories with the old one, or leaves out the level of a cube group.
TEST(ModelFiles, PathsOrdersAndViewsStayInText) {
    for (const int joint : {0, 1}) {
        // A model for each case, so that the primary path made in the first round plays no part in
        // the second.
        TestModel test;
        test.model.findUserClass("Sellers").rename("Dealers");
        const LwDimension products = test.model.dimensions().find("Products");
        Edit<LwDrillDown> path = products.newDrillDown();
        path->joinLevel = products.levels()[joint];
        path->primary = true;
        path.update();
        const std::string before = test.text();
        test.model.save(test.file("again.mdl"));
        test.model = test.application.openModel(test.file("again.mdl"));
        EXPECT_EQ(test.text(), before);
    }
}

TEST(ModelFiles, WhatLostItsLevelOrPathCanBeOpened) {
    TestModel test;
    test.model.cubes().find("By line").remove();
    test.model.dimensions().find("Products").remove();  // "Lines" counted its categories
    const LwDimension staff = test.model.dimensions().find("Staff");
    Edit<LwLevel> shift(staff.findCategory("Night").level());  // below a category of the path that was the primary one
    shift->partition = 2;
    shift.update();
    for (const LwDrillDown& other : staff.drillDowns()) {
        Edit<LwDrillDown> path(other);
        if (path->primary) continue;
        path->primary = true;
        path.update();
        // One change is enough. Without the break each further path would become primary in turn,
        // and the last would keep the place.
        break;
    }
    test.model.save(test.file("again.mdl"));
    const LwModel again = test.application.openModel(test.file("again.mdl"));
    // The measure survives the loss of its level: it is back at the default rollup, and the file
    // still opens.
    EXPECT_EQ(Edit<LwMeasure>(again.measures().find("Lines"))->rollup, Rollup::Default);
}

TEST(ModelFiles, WhatADeadProgramLeftCanBeOpened) {
    const platform::SettingsFolder folder;
    const std::string path = folder.file("shop.lmi");
    ASSERT_EQ(inOtherProcess([&] {
                  LwHost nobody;
                  LwApplication application(nobody);
                  const LwModel model = application.newModel();
                  model.save(path);
                  named(model.newMeasure(), "Checked");
                  // What is in the model at this point is what can be found again. "Lost" is added
                  // afterwards, so that the test can tell the checkpoint from the last state.
                  model.checkpoint();
                  named(model.newMeasure(), "Lost");
                  // SIGKILL can't be caught, so no destructor runs and nothing is closed or tidied
                  // up.
                  return ::raise(SIGKILL);
              }),
              -SIGKILL);
    ScriptedHost host;
    LwApplication application(host);
    // This process has a model open too, and that one must not appear among the suspended: the
    // list has exactly one entry.
    application.newModel();
    const std::vector<SuspendedModel> suspended = application.suspendedModels();
    ASSERT_EQ(suspended.size(), 1u);
    EXPECT_EQ(suspended[0].path, path);
    EXPECT_FALSE(suspended[0].damaged);
    const LwModel model = application.openSuspended(suspended[0]);
    EXPECT_THAT(names(model.measures()), ElementsAre("Checked"));
    // The recovered model still belongs to the file it was saved as, so save() below needs no
    // path.
    EXPECT_EQ(model.path(), path);
    named(model.newMeasure(), "Next");
    EXPECT_FALSE(host.find(MessageId::LoseUnfinishedJob));  // no build was under way
    model.save();
    application.closeModel();
    // Once the model is saved and closed, nothing remains to be offered for recovery a second
    // time.
    EXPECT_THAT(application.suspendedModels(), IsEmpty());
}

TEST(ModelFiles, AModelInUseIsLeftAlone) {
    const platform::SettingsFolder folder;
    const std::string path = folder.file("shop.lmi");
    // One pipe tells the parent that the child has the file open, the other tells the child that
    // it may end. Both are made before the fork so that the processes share them.
    int toParent[2], toChild[2];
    ASSERT_EQ(::pipe(toParent), 0);
    ASSERT_EQ(::pipe(toChild), 0);
    char byte = 0;
    const pid_t child = ::fork();
    if (child == 0) {
        LwHost nobody;
        LwApplication application(nobody);
        application.newModel().save(path);
        application.openModel(path);
        // The child reports and then waits in read(), with the model still open in its
        // application, until the parent has made its attempt.
        const bool told = ::write(toParent[1], &byte, 1) == 1;
        ::_exit(told && ::read(toChild[0], &byte, 1) == 1 ? 0 : 1);
    }
    // Blocks until the child holds the file. Saving any earlier could succeed and prove nothing.
    ASSERT_EQ(::read(toParent[0], &byte, 1), 1);
    {
        // This application ends with the block, before the child is released.
        ScriptedHost host;
        LwApplication application(host);
        const LwModel model = application.newModel();
        EXPECT_THAT(failureOf([&] { model.save(path); }).text, HasSubstr("busy"));
        // A failed save must not leave the model believing that it has a file.
        EXPECT_EQ(model.path(), "");
    }
    // What the byte holds doesn't matter, its arrival is the signal.
    ASSERT_EQ(::write(toChild[1], &byte, 1), 1);
    int status = 0;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

TEST(ModelFiles, NumbersAreTypedAsTheRegionOrTheSuiteDoes) {
    const platform::SettingsFolder folder;
    LwHost nobody;
    const LwApplication application(nobody);
    EXPECT_EQ(application.separators().decimal, platform::regionSeparators().decimal);
    (void)platform::UserConfiguration(platform::SettingsRoot::User)
        .set("LocaleUsage", "SuiteCachedDecimalSeparator", "|");
    (void)platform::IniFile(language::GetLoomwrightIniFileName()).set("Loomwright Locale Mode", "LocaleMode", "0");
    // The same application object gives the new answer, so the separators must be looked up at the
    // time of the call and not kept from the start.
    EXPECT_EQ(application.separators().decimal, "|");
}

TEST(FileDialogs, TakeAFileFromOutsideWhileTheyAreOpen) {
    const platform::SettingsFolder folder;
    ::setenv("XDG_RUNTIME_DIR", folder.path().c_str(), 1);
    // Longer than a short message and with a line end inside, so that a cut or a split on the way
    // would show in the comparison.
    const ChosenFile file{std::string(3000, 'x') + ".mdl", "second\ntext"};
    // No dialog is open yet, so there is nobody to take the file and the caller is told so.
    EXPECT_FALSE(choose(FileDialog::Open, file));
    {
        const OpenFileDialog dialog(FileDialog::Open);
        EXPECT_TRUE(dialog);
        // One dialog of a kind can be open at a time: the second object converts to false while
        // the first one lives.
        EXPECT_FALSE(OpenFileDialog(FileDialog::Open));
        EXPECT_FALSE(isOpen(FileDialog::Save));
        // inOtherProcess() waits for the child to end, so the file has already been handed over
        // when chosen() looks for it.
        EXPECT_EQ(inOtherProcess([&] { return choose(FileDialog::Open, file) ? 0 : 1; }), 0);
        EXPECT_EQ(chosen(FileDialog::Open), file);
    }
    EXPECT_FALSE(isOpen(FileDialog::Open));
    // What was chosen goes with the dialog and isn't left for the next one.
    EXPECT_FALSE(chosen(FileDialog::Open));
    ::unsetenv("XDG_RUNTIME_DIR");
}

}  // namespace
}  // namespace modelaccess
