// The builder's window, used as a person would use it.
#include "builder/windows/tests/builderfixture.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include <gmock/gmock.h>
#include <QApplication>
#include <QPointer>
#include <QTimer>

#include "builder/language/installation.h"
#include "builder/language/trace.h"
#include "builder/windows/dialogs/modelfiles/modelfiles.h"
#include "builder/windows/shell/crash.h"
#include "builder/windows/shell/objectsheet.h"
#include "builder/windows/shell/splash.h"
#include "desktop/dialogs/busy.h"
#include "desktop/frames/childwindow.h"
#include "desktop/frames/framearea.h"
#include "desktop/lists/tree.h"
#include "desktop/sheets/form.h"

namespace windows {
namespace {

using namespace desktop;

// Goes the whole way once: rename on the sheet, undo, build, save, and then read the files from
// outside.
TEST(Builder, ChangesBuildsAndSavesAModel) {
    Builder builder;
    test::checkWindow(builder.window);
    ASSERT_TRUE(builder.openShop());
    // The shop opens with four views, a number that later tests compare with as well.
    EXPECT_EQ(builder.window.views().size(), 4u);
    builder.select(MeasuresView, builder.model().measures().find("Revenue"));
    test::checkWindow(builder.window);
    // What is to be done on a dialog is set before the command that opens it, because choose()
    // comes back only when the sheet is closed.
    test::onDialog([](QWidget& sheet) {
        test::checkWindow(sheet);
        test::enter("Measure name", "Turnover");
        test::press("OK");
    });
    test::choose(Properties);
    EXPECT_TRUE(builder.model().measures().find("Turnover"));
    test::choose(Undo);
    EXPECT_TRUE(builder.model().measures().find("Revenue"));

    test::choose(CreateCubes);
    EXPECT_TRUE(std::filesystem::exists(builder.file("shop.mdc")));
    // The build alone doesn't save the model. It has to be saved before the programs below read it
    // from its file.
    EXPECT_TRUE(builder.document.isChanged());
    test::choose(SaveModel);
    EXPECT_FALSE(builder.document.isChanged());

    // Other processes read the model and its cube.
    const auto run = [&](const std::string& program, const std::string& arguments) {
        // The command goes through the shell, so file names are quoted and a pipe can be used. The
        // programs are taken from the test program's own directory.
        return std::system((platform::joinPath(platform::programDirectory(), program) + " " + arguments).c_str());
    };
    EXPECT_EQ(run("loomwright", "-n -ox '" + builder.file("shop.mdl") + "'"), 0);
    // The status of a pipe is that of its last command, so 0 means that grep found the Products
    // row with this total.
    EXPECT_EQ(run("showcube", "'" + builder.file("shop.mdc") + "' | grep -q 'Products.* 1481627.20'"), 0);
}

// Rows that take long enough for the window of the build to be seen and used.
TEST(Builder, PausesABuild) {
    Builder builder;
    // This replaces the shop's own sales file in the copy that the fixture made.
    std::ofstream sales(builder.file("sales.csv"));
    sales << "Date,Product,Country,Store,Quantity,Revenue\n";
    std::string rows;
    // A block of 10,000 rows of 44 bytes, written 500 times, gives five million rows or about 220
    // MB. Writing whole blocks keeps the preparation short.
    for (int i = 0; i < 10'000; ++i) rows += "2023-01-01,Lined notebook,Italy,Milan,1,2.5\n";
    for (int i = 0; i < 500; ++i) sales << rows;
    sales.close();
    ASSERT_TRUE(builder.openShop());
    // choose() doesn't return during the build, so a timer has to find the window and press its
    // button from within.
    QTimer watch;
    bool paused = false;
    QObject::connect(&watch, &QTimer::timeout, [&] {
        const QWidget* window = QApplication::activeModalWidget();
        // The timer goes on ticking while the question is open. The flag keeps it from pressing
        // again, and the name keeps it off other modal windows.
        if (paused || !window || window->objectName() != "busy") return;
        paused = true;
        test::checkWindow(*QApplication::activeModalWidget());
        // The answer must be ready before Pause is pressed, since that is what brings up the
        // question.
        test::onDialog([](QWidget& question) {
            test::checkWindow(question);
            test::press("Cancel");
        });
        test::press("Pause");
    });
    watch.start(10);
    test::choose(CreateCubes);
    // Shows that the window was met at all, and that the results below don't come from a build
    // that failed by itself.
    EXPECT_TRUE(paused);
    EXPECT_FALSE(desktop::Busy::running());
    // The build was given up: no categories are left in the model, and no cube file is left
    // behind.
    EXPECT_EQ(builder.model().dimensions().find("Products").categoryCount(), 0u);
    EXPECT_FALSE(std::filesystem::exists(builder.file("shop.mdc")));
}

// Three ways to lose a changed model are tried with Cancel: a new model, quitting, and opening
// another. Then "No" lets the last one through.
TEST(Builder, AsksBeforeChangesAreLost) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    // The rename goes straight to the model, past the window's commands, and must still count as a
    // change.
    builder.model().measures().find("Revenue").rename("Turnover");
    // The views themselves are compared, not just their number, so closing and reopening them
    // would be noticed.
    const auto views = builder.window.views();
    for (const int command : {NewModel, Quit}) {
        test::answer("Cancel");
        test::choose(command);
        EXPECT_TRUE(builder.window.isVisible());
        EXPECT_EQ(builder.window.views(), views);
    }
    test::answer("Cancel");
    EXPECT_FALSE(builder.window.open(builder.file("shop.mdl")));
    EXPECT_EQ(builder.window.views(), views);
    EXPECT_TRUE(builder.model().measures().find("Turnover"));
    test::answer("No");
    EXPECT_TRUE(builder.window.open(builder.file("shop.mdl")));
    // The rename was thrown away, and the name comes from the file again.
    EXPECT_TRUE(builder.model().measures().find("Revenue"));
}

// The two failures end differently. A missing file leaves the open model and its views alone,
// while a damaged one leaves the window without views. Both must allow a new start.
TEST(Builder, GoesOnAfterAFailedOpen) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    test::answer("OK");
    EXPECT_FALSE(builder.window.open("nowhere.mdl"));
    EXPECT_EQ(builder.window.views().size(), 4u);  // nothing was closed for it
    // The stream is a temporary, so the file is written and closed at the end of this statement,
    // before it is opened below.
    std::ofstream(builder.file("damaged.mdl")) << "Dimension Dimension";
    test::onDialog([](QWidget& message) {
        test::checkWindow(message);
        test::press("OK");
    });
    EXPECT_FALSE(builder.window.open(builder.file("damaged.mdl")));
    test::settle();
    EXPECT_TRUE(builder.window.views().empty());
    test::answer("Cancel");  // the wizard; the new model stays
    test::choose(NewModel);
    EXPECT_EQ(builder.window.views().size(), 4u);
    // After both failures and a new model, the shop can still be opened normally.
    EXPECT_TRUE(builder.openShop());
}

// The caption of the command, the sheet and the deletion all follow the selected object.
TEST(Builder, InsertsAndDeletesByTheKindOfObject) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    builder.select(CubesView, builder.model().cubes()[0]);
    EXPECT_EQ(builder.window.commands().state(InsertItem).caption, "&Insert Dimvault...");
    test::onDialog([](QWidget&) {
        test::enter("Dimvault name", "Shop");
        // The first name is refused while OK is being pressed, so the handler for the refusal is
        // set inside the sheet's own. The sheet stays open and takes the second name.
        test::onDialog([](QWidget& refusal) {
            test::checkWindow(refusal);
            test::press("OK");
        });
        test::press("OK");
        test::enter("Dimvault name", "Second");
        test::press("OK");
    });
    test::choose(InsertItem);
    ASSERT_EQ(builder.model().cubes().count(), 2u);
    // The new object is selected at once, so DeleteItem below removes this one: the count goes
    // from 2 to 1, and Undo brings it back to 2.
    EXPECT_EQ(builder.window.activeView()->selectedObject().name(), "Second");
    test::choose(DeleteItem);
    EXPECT_EQ(builder.model().cubes().count(), 1u);
    test::choose(Undo);
    EXPECT_EQ(builder.model().cubes().count(), 2u);
}

TEST(Builder, TellsEachOpenViewOnce) {
    // Static, because a local class can't use the ordinary variables of the function around it.
    static int refreshed;
    class Counter : public ModelView {
        using ModelView::ModelView;
        void refresh(const Changes&) override { ++refreshed; }
    };
    constexpr int Own = OwnCommands + 1;
    Registry registry = allKinds();
    registry.add(ViewKind{.open = Own, .title = "Counter", .icon = "", .make = [](Document& document) -> ModelView* {
                              return new Counter(document);
                          }});
    Builder builder(std::move(registry));
    ASSERT_TRUE(builder.openShop());
    test::chooseEntry("View/Counter");
    // Opens a second window of the same view, so that two counters are listening.
    builder.window.showAnother(Own);
    // Opening the views may have refreshed them already, so counting starts here.
    refreshed = 0;
    {
        // Holds the changes back until the block ends. However many measures are renamed, each of
        // the two views is told once.
        const ChangeGuard together;
        for (const LwMeasure& measure : builder.model().measures().all()) measure.rename("New " + measure.name());
    }
    EXPECT_EQ(refreshed, 2);
    builder.window.area().active()->close();
    builder.model().measures()[0].rename("Revenue");
    // One view is closed by now, so a single rename adds one: 2 + 1 = 3.
    EXPECT_EQ(refreshed, 3);
}

// All that a folder of views or sheets does, without a change of the shell.
TEST(Builder, TakesViewsKindsAndCommandsFromOutside) {
    // Static, so that the handler below, a lambda without captures, can write to it.
    static LwObject asked;
    struct SignPage : ObjectPage<LwMeasure> {
        void build() override {
            Form form(*this);
            bind(form.check("&Reverse sign"), edit->reverseSign);
        }
    };
    // Stands in for the measures' usual kind with a name, an icon, one page and one command of its
    // own.
    struct Kind : EditedKind<LwMeasure> {
        std::string name(const LwObject&) const override { return "Figure"; }
        const char* icon(const LwObject&) const override { return "measure"; }
        std::vector<PageMaker> pages(const LwObject&) const override { return {page<SignPage>("Sign")}; }
        std::span<const ObjectHandler> commands() const override { return handlers; }
        const ObjectHandler handlers[1] = {
            {ShowReference, [](const LwObject& object, BuilderWindow&) { asked = object; }}};
    };
    // commands() hands out a view of an array inside this object, so the object has to outlive its
    // users.
    static const Kind kind;
    constexpr int Audit = OwnCommands + 2;
    // The "&" marks the key for the menu and isn't part of the name by which the entry is chosen
    // below.
    constexpr desktop::Command table[] = {{Audit, "A&udit", "Looks at everything."}};
    static bool audited = false;
    Registry registry = allKinds();
    // allKinds() is taken first, so this kind replaces the one for measures; the title "Figure -
    // Revenue" below proves it.
    registry.add(ObjectType::Measure, kind);
    registry.add(table, ToolsMenu);
    registry.add(ModelCommand{.id = Audit, .run = [](BuilderWindow&) { audited = true; }});

    Builder builder(std::move(registry));
    ASSERT_TRUE(builder.openShop());
    const LwMeasure revenue = builder.model().measures().find("Revenue");
    builder.select(MeasuresView, revenue);
    test::choose(ShowReference);
    // The command was answered by the kind, and with the selected object.
    EXPECT_EQ(asked, revenue);
    test::chooseEntry("Tools/Audit");
    EXPECT_TRUE(audited);
    test::onDialog([](QWidget& sheet) {
        EXPECT_EQ(sheet.windowTitle(), "Figure - Revenue");
        test::press("Reverse sign");
        test::press("OK");
    });
    test::choose(Properties);
    // A fresh Edit reads the value back from the model, not from the sheet that is gone.
    EXPECT_TRUE(Edit<LwMeasure>(revenue)->reverseSign);
    // The box is on now. Pressing it turns it off on the sheet only, and Cancel must leave the
    // model's value on.
    test::onDialog([](QWidget&) {
        test::press("Reverse sign");
        test::press("Cancel");
    });
    test::choose(Properties);
    EXPECT_TRUE(Edit<LwMeasure>(revenue)->reverseSign);
}

// Calls the host directly, as the engine would, without opening a model.
TEST(Builder, AsksForPasswords) {
    Builder builder;
    SignOn signOn;
    signOn.database = "Warehouse";
    signOn.user = "ann";
    test::onDialog([](QWidget& dialog) {
        test::checkWindow(dialog);
        test::enter("Password", "secret");
        test::press("Log On");
    });
    EXPECT_TRUE(builder.host.askSignOn(signOn));
    EXPECT_EQ(signOn.password.view(), "secret");
    // A cancelled dialog must come back as false, so that the caller doesn't take the old password
    // for a new one.
    test::answer("Cancel");
    EXPECT_FALSE(builder.host.askSignOn(signOn));
}

// Its settings name a macro for the dialog that asks for a model, and nothing can run it.
TEST(Builder, FallsBackToItsOwnFileDialogs) {
    Builder builder;
    using language::LwRegistry;
    const std::string macro = builder.file("products.csv"), setting = "CustomFileOpenDlg";
    const LwRegistry::Root machine = LwRegistry::Root::Machine;
    // This switch makes the product count as customized, which the assertion checks, since the
    // messages below depend on it.
    LwRegistry(machine, language::GetRenditionName(), {}, language::GetCompanyName())
        .SetBool("Customize", "CustomDialogs");
    ASSERT_TRUE(language::IsProductCustomized());
    // The first round runs before a macro is named, the second with one that can't be run. Each
    // has its own message, and after it the ordinary file dialog comes, where Cancel gives no
    // path.
    for (const char* message : {"Unable to open FileOpen Dialog.", "The FileOpen dialog can not be opened."}) {
        test::onDialog([&](QWidget&) {
            EXPECT_TRUE(test::find(message).isVisible());
            test::press("OK");
        });
        test::answer("Cancel");
        EXPECT_FALSE(chooseModel(builder.window));
        // Set at the end of the round, so it takes effect from the second one on. It points to a
        // data file that exists but is no macro.
        LwRegistry(machine, language::GetProductCustomTitle()).SetString("Customize", &setting, &macro);
    }
}

TEST(Builder, GreetsUntilTheFirstKey) {
    Builder builder;
    // The splash deletes itself after closing, and the QPointer then becomes null instead of
    // dangling.
    QPointer<Splash> splash = new Splash(builder.window);
    splash->show();
    test::picture(*splash, "splash");
    test::key("Down");
    test::settle();
    // Either is right here: already deleted, or closed and still waiting for its deletion.
    EXPECT_FALSE(splash && splash->isVisible());
}

// The last line of its trace says where it crashed.
TEST(Builder, TracesCrashes) {
    const platform::SettingsFolder folder;
    const std::string trace = folder.file("trace.log");
    // The crash happens in a child process, so that the test itself lives on to read the trace.
    const pid_t child = fork();
    if (child == 0) {
        language::lwlog_TraceStart(trace);
        traceCrashes();
        kill(getpid(), SIGSEGV);
        // Reached only if the signal didn't end the child. It leaves without the destructors and
        // exit handlers inherited from the parent, and the check for a signal then fails.
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    // Writing the trace must not hide the crash: the process still has to end by the same signal.
    EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGSEGV);
    // The address differs from run to run, so the comparison stops at its prefix.
    EXPECT_THAT(platform::readFile(trace).value_or(""), testing::HasSubstr("EXCEPTION: Access Violation: ADDRESS: 0x"));
}

TEST(Builder, ShowsTheDataSourceViewer) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    test::choose(SourceViewer);
    test::settle();
    test::checkWindow(builder.window);
    EXPECT_TRUE(builder.window.commands().state(SourceViewer).checked.value_or(false));
    // The pane shows its message exactly when no page could show the object, as is the case right
    // after opening.
    EXPECT_EQ(test::find("viewer message").isVisible(), true);
    // The same command switches the viewer off again.
    test::choose(SourceViewer);
}

}  // namespace
}  // namespace windows
