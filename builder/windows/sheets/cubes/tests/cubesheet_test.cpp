// The sheet of a Dimvault, used as a person would use it, and the rules behind it.
#include "builder/windows/tests/builderfixture.h"

#include <random>

#include <QLabel>
#include <QMenu>

#include "builder/modelaccess/directoryclasses.h"
#include "builder/modelaccess/plannedfile.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/modelaccess/tests/directory.h"
#include "builder/windows/dialogs/cubestatus/cubestatus.h"
#include "builder/windows/sheets/cubes/cubesheet.h"
#include "builder/windows/sheets/cubes/partitionsize.h"
#include "desktop/lists/tree.h"
#include "desktop/text.h"

namespace windows {
namespace {

using namespace desktop;

// The model must use the directory and be updated from it before the sheet opens. The first entry
// of the sheet's menu then fills in the name, here "Sales", as both the planned file and the
// finished Dimvault show.
TEST(CubeSheet, OffersTheNamesOfTheSecurityDirectory) {
    Builder builder;
    modelaccess::makeDirectory();
    ASSERT_TRUE(builder.openShop());
    logOn(builder.model(), {.login = "ann", .userClass = "", .password = modelaccess::UserPassword});
    Edit<LwModel> model(builder.model());
    model->useDirectory = true;
    model.update();
    updateFromDirectory(builder.model());
    builder.select(CubesView, builder.model().cubes()[0]);
    // Set before the command that opens the sheet, because the handler has to be waiting when the
    // dialog appears.
    test::onDialog([&](QWidget& sheet) {
        test::checkWindow(sheet);
        sheet.findChild<QMenu*>()->actions().front()->trigger();
        EXPECT_EQ(utf8(test::find<QLabel>("planned file").text()), builder.file("Sales.mdc"));
        test::press("OK");
    });
    test::choose(InsertItem);
    EXPECT_TRUE(builder.model().cubes().find("Sales"));
}

// The keyboard alone leads from two sources to a measure of a column and a built Dimvault.
TEST(CubeSheet, MakesADimvaultFromItsNameAlone) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    builder.select(MeasuresView, builder.model().measures()[0]);
    test::onDialog([](QWidget& sheet) {
        test::type("Turnover");
        test::key("Ctrl+PgDown");
        test::find("associations").setFocus();
        // Nested for the same reason: Return on the associations opens a second dialog while the
        // sheet is still open.
        test::onDialog([](QWidget&) {
            test::type("Revenue");
            test::key("Return");
        });
        test::key("Return");
        test::checkWindow(sheet);
        test::find("OK").setFocus();
        test::key("Return");
    });
    test::choose(InsertItem);
    const LwMeasure made = builder.model().measures().find("Turnover");
    ASSERT_TRUE(made);
    // Its column has cents, which whole numbers would lose.
    EXPECT_EQ(Edit<LwMeasure>(made)->storage, MeasureStorage::Float64);

    builder.select(CubesView, builder.model().cubes()[0]);
    test::onDialog([&](QWidget& sheet) {
        test::type("Second");
        EXPECT_EQ(utf8(test::find<QLabel>("planned file").text()), builder.file("Second.mdc"));
        test::checkWindow(sheet);
        test::key("Return");
    });
    test::choose(InsertItem);
    // The new Dimvault is expected to be the selected object after the insertion, and
    // CreateSelectedCube below relies on that.
    const LwCube cube(builder.window.activeView()->selectedObject());
    ASSERT_EQ(cube.name(), "Second");
    EXPECT_EQ(statusText(cube), "New");
    test::choose(CreateSelectedCube);
    EXPECT_EQ(statusText(cube), "OK");
    // Only the selected Dimvault may be built, so no shop.mdc may have appeared beside Second.mdc.
    EXPECT_FALSE(std::filesystem::exists(builder.file("shop.mdc")));
    // The finished file is read back by a separate program. A pipeline ends with the status of its
    // last command, so 0 means that grep found a line with "Products" and the total, cents
    // included. The single quotes keep a path with blanks in one piece.
    const std::string show = platform::joinPath(platform::programDirectory(), "showcube") + " '" +
                             builder.file("Second.mdc") + "' Turnover | grep -q 'Products.* 1481627.20'";
    EXPECT_EQ(std::system(show.c_str()), 0);
}

// Walks through the same pages three times: unchanged with OK, changed with Cancel, changed with
// OK. The first two must leave the text of the model as it was, so they come before the one that
// really alters it.
TEST(CubeSheet, LeavesNoTraceOfACancelledOrUnchangedVisit) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    const LwCube shop = builder.model().cubes()[0];
    const std::string before = builder.text();
    // Gives back what showProperties() says of the visit: true after OK, even if nothing was
    // changed, and false after Cancel.
    const auto visit = [&](bool changes, const char* end) {
        test::onDialog([=](QWidget& sheet) {
            // These must stand in the order in which the sheet turns its pages: Ctrl+PgDown at the
            // end of each round moves on by one, and the name only tells which changes to make
            // there.
            for (const char* page : {"Output", "General", "Processing", "Drill Through", "Dimensions", "Auto-Partition",
                                     "Measures", "Description"}) {
                test::checkWindow(sheet);
                const std::string name = page;
                if (changes && name == "Output") {
                    test::enter("Dimvault file name", "other");
                    test::enter("Password", "hidden words");
                    test::onDialog([](QWidget& again) {  // asked once, when the page is left
                        test::checkWindow(again);
                        test::type("hidden words");
                        test::press("OK");
                    });
                }
                if (changes && name == "General") test::pick("Consolidate", "No");
                if (changes && name == "Processing") test::pick("Optimization", "Auto-partition");
                if (changes && name == "Dimensions") {
                    // Selects the model's second dimension, the one that the check of the subset
                    // below expects as dimensions()[1].
                    test::find<Tree>("dimensions").select(2);
                    test::pick("View", "Omit Dimension");
                }
                if (changes && name == "Auto-Partition") test::enter("Desired partition size", "20000000");
                test::key("Ctrl+PgDown");
            }
            test::press(end);
        });
        return builder.window.showProperties(shop);
    };
    EXPECT_TRUE(visit(false, "OK"));
    EXPECT_EQ(builder.text(), before);
    EXPECT_FALSE(visit(true, "Cancel"));
    EXPECT_EQ(builder.text(), before);
    EXPECT_TRUE(visit(true, "OK"));
    const Edit<LwCube> changed(shop);
    EXPECT_EQ(changed->file, "other.mdc");
    EXPECT_EQ(changed->password.view(), "hidden words");
    // The password can be read from the edited copy, but the text of the model must not show it in
    // clear.
    EXPECT_EQ(builder.text().find("hidden words"), std::string::npos);
    EXPECT_EQ(changed->consolidate, Consolidate::No);
    // The 20'000'000 typed above are cut down to the estimated rows. By the rule of PartitionSize
    // that bound is the full number only below 10'000'001 rows; from there on it would be a
    // quarter.
    EXPECT_EQ(changed->desiredPartitionSize, changed->estimatedRows);  // no partition is larger than all
    ASSERT_EQ(changed->subset.dimensions.size(), 1u);
    EXPECT_EQ(changed->subset.dimensions[0].dimension, builder.model().dimensions()[1]);
    // One Undo must take back everything that the sheet changed, on whichever page.
    test::choose(Undo);
    EXPECT_EQ(builder.text(), before);
}

// Each line of products gets a Dimvault of its own, and the window of states shows what became of them.
TEST(CubeSheet, MakesAGroupWhoseMembersAreSwitchedOff) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    // The members of the group stand for categories of Products, so the categories have to exist
    // before the group is made.
    builder.document.generateCategories();
    builder.select(CubesView, builder.model().cubes()[0]);
    test::onDialog([&](QWidget& sheet) {
        test::type("Lines");
        // Seven pages on from the first lies the one where the dimension of the group is picked.
        for (int page = 0; page < 7; ++page) test::key("Ctrl+PgDown");
        test::pick("Dimension", "Products");
        test::checkWindow(sheet);
        test::press("OK");
    });
    test::choose(InsertItem);
    const LwCube group = builder.model().cubes().find("Lines");
    ASSERT_TRUE(group.isGroup());
    const LwCube first = group.cubes()[0];
    test::onDialog([&](QWidget& status) {
        auto& tree = test::find<Tree>("Dimvaults");
        tree.setOpen(group.id(), true);
        tree.select(first.id());
        EXPECT_FALSE(test::find("Enabled").isEnabled());  // that is the group's to say
        test::press("Disabled");
        test::checkWindow(status);
        test::pick("Cube creation", "Disabled");
        // The list now holds only what is disabled: the first member can still be selected, its
        // sibling, which follows the group, no longer.
        EXPECT_TRUE(tree.select(first.id()));
        EXPECT_FALSE(tree.select(group.cubes()[1].id()));
        test::press("Close");
    });
    test::choose(CubeStatusList);
    EXPECT_EQ(creationText(first), "Disabled");
    EXPECT_EQ(creationText(group.cubes()[1]), "Default(Enabled)");
    // A member that is switched off is passed over and stays "New", while the one that follows its
    // group is built.
    test::choose(CreateCubes);
    EXPECT_EQ(statusText(first), "New");
    EXPECT_EQ(statusText(group.cubes()[1]), "OK");
    builder.select(CubesView, builder.model().cubes()[0]);
    test::onDialog([](QWidget& partitions) {
        test::checkWindow(partitions);
        test::press("Close");
    });
    test::choose(PartitionStatus);
}

// plannedFile() is asked before the update and has to foretell exactly the file that the update
// then gives the Dimvault, whether nothing, a bare name, a folder or a full file name was typed.
TEST(CubeSheet, TellsWhereAFileWillLie) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    const struct {
        const char *name, *typed;
    } names[] = {{"A", ""}, {"A", "b"}, {"A", "sub/"}, {"A: B", ""}, {"A", "c.mdc"}, {"", ""}, {"Shop", "b"}};
    for (const auto& [name, typed] : names) {
        Edit<LwCube> edit = builder.model().newCube();
        edit->name = name;
        edit->file = typed;
        const std::string planned = plannedFile(edit);
        // Never kept, so each round's Dimvault is gone again at its end. Without this the second
        // "A" would meet the first.
        const Savepoint savepoint(builder.model());
        if (edit->name.empty() || edit->name == "Shop") continue;  // refused, but shown while it is typed
        // Waits for the one name that brings up a question; the other names must pass without any.
        if (edit->name == "A: B") test::answer("OK");              // a warning
        EXPECT_EQ(edit.update().file(), planned) << name << ", " << typed;
    }
    const LwCube shop = builder.model().cubes()[0];
    EXPECT_EQ(plannedFile(Edit<LwCube>(shop)), shop.file());
}

// Takes 500 random walks of 40 steps through the settings of a new Dimvault. Each step changes at
// most one setting, most of them only where choicesFor() allows it, and lets settle() adjust the
// rest. Whatever comes out must be accepted by update().
TEST(CubeChoices, NeverEndInWhatTheModelRefuses) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    builder.document.generateCategories();
    const LwModel model = builder.model();
    // The fixed seed makes every run take the same walks, so that the number of a failed walk is
    // enough to find it again.
    std::mt19937 random(1);
    const auto any = [&](std::size_t count) { return random() % count; };
    const CubeFacts facts = factsOf(model, {});
    const std::vector<LwDimension> dimensions = model.dimensions().all();
    for (int walk = 0; walk < 500; ++walk) {
        Edit<LwCube> edit = model.newCube();
        edit->name = "Walk";
        for (int step = 0; step < 40; ++step) {
            // Asked anew at each step, as the step before may have opened or closed a choice.
            const CubeChoices can = choicesFor(*edit, facts);
            switch (any(6)) {
                case 0:
                    edit->optimize = static_cast<Optimize>(can.optimize.values[any(can.optimize.values.size())]);
                    break;
                case 1:
                    if (can.dimension.enabled) edit->group.dimension = dimensions[any(dimensions.size())];
                    break;
                case 2:
                    if (can.timePartitioned.enabled) edit->group.timePartitioned = !edit->group.timePartitioned;
                    break;
                case 3:
                    if (can.incremental.enabled) edit->incrementalUpdate = !edit->incrementalUpdate;
                    break;
                case 4:
                    // Not guarded by the choices: a level may be picked whenever there is a
                    // dimension. It comes from the list for the present dimension and time
                    // setting, and a later step can change either, after which settle() has to
                    // deal with the old level.
                    if (edit->group.dimension) {
                        const auto levels = groupLevels(edit->group.dimension, edit->group.timePartitioned);
                        edit->group.level = levels[any(levels.size())];
                    }
                    break;
                case 5:
                    if (can.limits.enabled) edit->group.detailLevel = levelsFrom(edit->group.level).back();
                    break;
            }
            settle(*edit, facts);
        }
        // Takes the Dimvault back after each walk, which lets all of them use the name "Walk".
        const Savepoint savepoint(model);
        EXPECT_NO_THROW(edit.update()) << "walk " << walk;
    }
}

// 100'000 of 1'000'000 rows are 10 percent, and 50 percent of them are 500'000. With 4'000'000'000
// rows the largest share is 25 percent, so limit() brings the size down from all rows to
// 1'000'000'000.
TEST(PartitionSize, FollowsItsRowsAndItsShare) {
    std::uint32_t rows = 1'000'000, size = 100'000;
    PartitionSize partition(rows, size);
    EXPECT_EQ(partition.share(), 10);
    partition.setShare(50);
    EXPECT_EQ(size, 500'000u);
    // The object refers to these variables, so it sees the new values without being told.
    rows = 4'000'000'000;
    size = rows;
    partition.limit();
    EXPECT_EQ(size, 1'000'000'000u);
    EXPECT_EQ(partition.share(), 25);
}

}  // namespace
}  // namespace windows
