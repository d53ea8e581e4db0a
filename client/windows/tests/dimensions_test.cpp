// The dimension line and the viewer, used as a person would.
#include <QAction>
#include <QApplication>
#include <QContextMenuEvent>
#include <QMenu>
#include <QtTest/QTest>

#include "client/page/actions/adddirector.h"
#include "client/page/actions/reportactions.h"
#include "client/queries/queries.h"
#include "client/windows/dialogs/explainwindow.h"
#include "client/windows/dimensions/dimensionbar.h"
#include "client/windows/dimensions/flyout.h"
#include "client/windows/dimensions/folder.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/tests/windowfixture.h"
#include "client/windows/viewer/viewer.h"
#include "client/windows/viewer/viewercommands.h"
#include "desktop/commands/flowbar.h"
#include "desktop/frames/childwindow.h"
#include "desktop/frames/framearea.h"
#include "desktop/lists/tree.h"
#include "desktop/text.h"

namespace windows {
namespace {

using namespace desktop;

// Works the line of dimension folders, their flyouts and the viewer by clicks, keys and drags, and
// checks mostly the report's text. Choosing in a flyout filters the report, while categories from
// the viewer's tree and saved subsets go onto its axes. A flyout has to be opened before choose
// can pick from it, and a row selected in the tree before the command that uses it. Some tests
// close the report and open a file again to see what lasts.
class DimensionsTest : public WindowTest {
  protected:
    // Waits for pending events first, then looks at the active popup. The cast rejects other
    // popups, such as a menu, and the exception ends a test that could only go wrong from there
    // on.
    Flyout& flyout() {
        test::settle();
        auto* open = dynamic_cast<Flyout*>(QApplication::activePopupWidget());
        if (!open) throw std::runtime_error("no flyout is open");
        return *open;
    }
    // Joins the names with commas and no spaces, as in "All years,2024,2025", so that one
    // comparison checks entries and order.
    static std::string entries(const FlyoutList& list) {
        std::string all;
        for (int i = 0; i < list.count(); ++i) all += (i ? "," : "") + list.name(i);
        return all;
    }
    // Clicks the first entry of that name and returns. If there is none the test fails, with the
    // entries that were there, but goes on.
    void choose(const std::string& name) {
        for (int i = 0; i < flyout().count(); ++i)
            if (flyout().name(i) == name) return test::click(flyout(), flyout().placeOf(i).center());
        ADD_FAILURE() << name << " isn't among " << entries(flyout());
    }

    // Writes the names of the sales cube into the cube file as labels. The caller closes its
    // report first and opens the cube again afterwards. An assertion that fails in here leaves
    // only this helper, not the test.
    static void giveLongNames(const std::string& path) {
        const cube::DataServer server;
        const QmdsConnection cube = qmdsAlter(server.client(), path.c_str(), nullptr, qmds::CreateSubcube, nullptr,
                                              nullptr, nullptr, nullptr, nullptr, nullptr);
        for (const auto& [id, name] : salescube::names())
            qmdsInsertText(cube, static_cast<std::uint16_t>(salescube::kindOf(id)), id,
                           static_cast<std::uint16_t>(qmds::TextKind::Label), name);
        ASSERT_EQ(qmdsCommit(cube), qmds::StatusOk);
        ASSERT_EQ(qmdsClose(cube), qmds::StatusOk);
    }

    // The report must have its viewer by now; tests that stay with the fixture's report press F8
    // for it first.
    Viewer& viewer() { return *report().findChild<Viewer*>(); }
    // Selects the row with this text, opening branches on the way: "Products/Drinks".
    void select(const std::string& path) {
        Tree& tree = viewer().tree();
        // The walk begins below the tree's first row, so a path doesn't name that row. For "All
        // products/Drinks" it opens the first row, finds "All products" in it, opens that and
        // finds "Drinks".
        QModelIndex at = tree.model()->index(0, 0);
        for (const QString& name : qt(path).split('/')) {
            tree.expand(at);
            const int count = tree.model()->rowCount(at);
            int row = 0;
            while (row < count && tree.model()->index(row, 0, at).data().toString() != name) ++row;
            // A name that is missing leaves row at count. The assertion then returns from here
            // with nothing newly selected, while the calling test goes on.
            ASSERT_LT(row, count) << path;
            at = tree.model()->index(row, 0, at);
        }
        tree.setCurrentIndex(at);
        test::settle();
    }
};

TEST_F(DimensionsTest, FiltersByWhatIsChosenInAFlyout) {
    const std::string before = text();
    test::picture(window, "line");
    test::press("All years");
    EXPECT_EQ(entries(flyout()), "All years,2024,2025");
    test::picture(flyout(), "flyout");
    choose("2024");
    const std::string filtered = text();
    EXPECT_NE(filtered, before);

    test::press("2024");  // a lowest category lists its neighbours
    EXPECT_EQ(entries(flyout()), "All years,2024,2025");
    // Closing a flyout without a choice must leave the filter alone.
    test::key("Escape");
    EXPECT_EQ(text(), filtered);
    test::key("Ctrl+Z");
    EXPECT_EQ(text(), before);
    // The folder goes by the category it shows, so finding it under its old name proves that undo
    // reached the line as well as the report.
    test::find("All years");
}

TEST_F(DimensionsTest, PutsCategoriesOfTheTreeOnTheAxes) {
    test::key("F8");
    select("All products/Drinks");
    test::picture(window, "viewer");
    test::press("Add as Rows");
    EXPECT_NE(text().find("Tea"), std::string::npos) << text();
    select("All years");
    test::key("Ctrl+Shift+R");  // changes places with the products
    EXPECT_EQ(grid().axis(grid::AxisId::Rows).fullLabel(0), "2024");
    select("All products/Bread");
    // Bread is dropped on the folder that shows Drinks. The folder takes it over, so Tea leaves
    // the report and the folder is then found as Bread.
    test::drag(*viewer().tree().viewport(), viewer().tree().visualRect(viewer().tree().currentIndex()).center(),
               test::find("Drinks"), {5, 5});
    EXPECT_EQ(text().find("Tea"), std::string::npos) << text();
    test::find("Bread");
}

// Two reports that share their line follow each other; what is dragged from another cube finds no place.
TEST_F(DimensionsTest, FollowsOthersOnItsCubeAndRefusesOtherCubes) {
    test::key("Ctrl+W");
    const std::string otherPath = settings.file("other.mdc");
    {
        // The server lives only in this block, so it is gone before the reports are opened.
        const cube::DataServer server;
        salescube::build(server.client(), otherPath);
        const QmdsConnection other = qmdsAlter(server.client(), otherPath.c_str(), nullptr, qmds::CreateSubcube,
                                               nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
        // Both cubes come from the same builder, so this one is given a creation stamp explicitly.
        QmdsCubeStatus status{};
        status.creationStamp = 1;
        EXPECT_EQ(qmdsSetStatus(other, &status), qmds::StatusOk);
        EXPECT_EQ(qmdsCommit(other), qmds::StatusOk);
        EXPECT_EQ(qmdsClose(other), qmds::StatusOk);
    }
    ReportWindow& first = *window.openArgument("/E=" + path);
    test::choose(ShareDimensions);
    window.openArgument("/E=" + path);
    // Chosen once in each report. The year is then picked with the second report open, and the
    // first is asked whether it followed.
    test::choose(ShareDimensions);
    test::settle();
    test::press("All years");
    choose("2024");
    EXPECT_EQ(first.report().cube().line().shown(1).label(), "2024");

    ReportWindow& other = *window.openArgument("/E=" + otherPath);
    // A drag from one report to another needs both in sight.
    test::choose(TileWindows);
    test::settle();
    const std::string before = other.report().history().present();
    QWidget& from = *first.findChild<QWidget*>("Measures");
    EXPECT_EQ(test::drag(from, {10, 10}, *other.view().viewport(), {10, 60}), Qt::IgnoreAction);
    EXPECT_EQ(other.report().history().present(), before);
    // The counterpart: the same drag is accepted by the report's own view, so the refusal above is
    // due to the other cube and not to the way of dragging.
    EXPECT_NE(test::drag(from, {10, 10}, *first.view().viewport(), {10, 60}), Qt::IgnoreAction);
}

TEST_F(DimensionsTest, HidesFoldersAndBringsThemBackFromTheFile) {
    test::onDialog([](QWidget& dialog) {
        test::checkWindow(dialog);
        test::click(*test::find<Tree>("List of dimensions").viewport(), {20, 5});
        test::press("Hide");
    });
    test::choose(HideFolders);
    // Looks the folder up anew on each call, because reopening the report below replaces its
    // widgets.
    const auto isShown = [&] { return report().findChild<QWidget*>("Products")->isVisible(); };
    EXPECT_FALSE(isShown());
    test::key("Ctrl+Z");
    EXPECT_TRUE(isShown());
    test::key("Ctrl+Y");
    EXPECT_FALSE(isShown());
    // The second file is saved from the report that was read from the first, so the hidden folder
    // has to survive both formats in turn.
    for (const char* name : {"kept.qmx", "kept.qmr"}) {
        const std::string saved = settings.file(name);
        report().report().save(saved);
        test::key("Ctrl+W");
        ASSERT_TRUE(window.open(saved));
        test::settle();
        EXPECT_FALSE(isShown()) << name;
    }
}

TEST_F(DimensionsTest, TakesCategoriesAsLayersAndResets) {
    test::press("All years");
    choose("2024");
    test::choose(ResetDimensions);
    test::find("All years");
    test::drag(test::find("Measures"), {20, 10}, test::find("layers"), {5, 5}, [&] { test::picture(window, "drag"); });
    EXPECT_GT(grid().axis(grid::AxisId::Layers).count(), 0);
}

TEST_F(DimensionsTest, ShowsAndExplainsWhatAFolderIsAbout) {
    QWidget& folder = test::find("All years");
    // The event is sent to the folder directly, with the same spot in its own and in screen
    // coordinates. The menu is still open when sendEvent returns, so it can be found as the active
    // popup.
    QContextMenuEvent menu(QContextMenuEvent::Mouse, {5, 5}, folder.mapToGlobal(QPoint(5, 5)));
    QApplication::sendEvent(&folder, &menu);
    auto* open = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    ASSERT_TRUE(open);
    const QList<QAction*> entries = open->actions();
    EXPECT_EQ(utf8(entries.front()->objectName()), "Long Names");
    entries.back()->trigger();
    // Triggering an action from code doesn't close its menu, so that is done here before the
    // explanation is looked for.
    open->close();
    EXPECT_TRUE(isExplaining());
    closeExplanation();
}

TEST_F(DimensionsTest, StandsOnEitherSideAndFloats) {
    auto& line = *report().findChild<DimensionBar*>();
    // Measured within the main window, so that the places before and after the move can be
    // compared.
    const auto place = [&] { return line.mapTo(&window, QPoint()).y(); };
    const int above = place();
    // A spot near the right end, past the folders, so that the line itself is taken hold of.
    const QPoint empty(line.width() - 10, 10);
    test::slide(line, empty, empty + QPoint(0, paper().height()));
    EXPECT_GT(place(), above + paper().height() / 2);
    test::picture(window, "below");
    // Let go halfway up, away from either side, the line becomes a window of its own. Closing that
    // window doesn't lose the line but puts it back into the report.
    test::slide(line, empty, empty - QPoint(0, paper().height() / 2));
    EXPECT_TRUE(line.isWindow());
    line.close();
    test::settle();
    EXPECT_FALSE(line.isWindow());
}

// In a narrow window buttons lead to the folders that don't fit, or the line gets a second row.
TEST_F(DimensionsTest, ReachesFoldersThatDontFit) {
    // At this width the third folder doesn't fit, which the test requires before it goes on.
    window.resize(250, 500);
    test::settle();
    auto& line = *report().findChild<DimensionBar*>();
    const auto isShown = [&](std::size_t folder) { return line.folders()[folder]->isVisible(); };
    ASSERT_FALSE(isShown(2));
    // Stops as soon as the folder is in sight. The limit of two presses keeps a button without
    // effect from looping forever.
    for (int i = 0; i < 2 && !isShown(2); ++i) test::press("forward");
    EXPECT_TRUE(isShown(2) && !isShown(0));
    for (int i = 0; i < 2 && !isShown(0); ++i) test::press("back");
    // Takes hold of the lower edge, 2 pixels inside, and pulls it down by the line's own height.
    // That makes room for a second row, where all three folders show at once.
    const QPoint edge(line.width() / 2, line.height() - 2);
    test::slide(line, edge, edge + QPoint(0, line.height()));
    test::settle();
    for (std::size_t folder = 0; folder < 3; ++folder) EXPECT_TRUE(isShown(folder)) << folder;
    test::picture(window, "two rows");
}

TEST_F(DimensionsTest, ComesBackFloatingFromTheArchive) {
    // Called anew each time, since every reopened report has another line.
    const auto line = [&]() -> DimensionBar& { return *report().findChild<DimensionBar*>(); };
    const QPoint empty(line().width() - 10, 10);
    test::slide(line(), empty, empty + QPoint(0, paper().height() / 2));
    ASSERT_TRUE(line().isWindow());
    const std::string saved = settings.file("floats.qmr");
    // The second place begins at x = 70 + 9000 = 9070, meant to lie beyond any screen.
    const QRect place(70, 90, 500, 60), onAnotherScreen = place.translated(9000, 0);
    for (const QRect& left : {place, onAnotherScreen}) {
        line().setGeometry(left);  // where its frame was dragged
        report().report().save(saved);
        test::key("Ctrl+W");
        ASSERT_TRUE(window.open(saved));
        test::settle();
        EXPECT_TRUE(line().isWindow());
        // The first place must come back exactly. The second must not: the line has to be moved to
        // where its centre is on a screen, or the user couldn't reach it.
        EXPECT_EQ(line().geometry() == place, left == place);
        EXPECT_TRUE(QApplication::screenAt(line().geometry().center()));
    }
}

TEST_F(DimensionsTest, KeepsSearchesAsSubsets) {
    // The report is closed before its cube file is altered, and reopened to see the new labels.
    test::key("Ctrl+W");
    giveLongNames(path);
    ASSERT_TRUE(window.openArgument("/R=" + path));
    test::settle();
    test::onDialog([](QWidget& dialog) {
        test::checkWindow(dialog);
        test::enter("Text", "a");
        test::press("Find all");
        test::press("Save Subset");
        test::press("Close");
    });
    test::choose(FindInCube);
    test::settle();
    test::picture(window, "subsets");
    EXPECT_EQ(report().report().queries().size(), 1u);
    test::choose(actions::AddAsRows);
    EXPECT_FALSE(grid().sets().of(0).empty());
    const std::string with = text();

    viewer().subsets().setFocus();
    test::key("F2");
    test::type("With a");
    test::key("Return");
    EXPECT_EQ(report().report().queries().find(0)->label(), "With a");
    // The reply is set before the key, as Del asks at once. Cancel leaves the subset and the
    // report as they are; "Remove Categories" deletes the subset together with its categories in
    // the report, and one undo brings them back.
    test::answer("Cancel");
    test::key("Del");
    EXPECT_EQ(text(), with);
    test::answer("Remove Categories");
    test::key("Del");
    EXPECT_EQ(report().report().queries().size(), 0u);
    EXPECT_NE(text(), with);
    test::key("Ctrl+Z");
    EXPECT_EQ(text(), with);

    test::onDialog([](QWidget&) {
        // Of the names only "All years" contains "ears", so the changed subset leaves nothing else
        // in the report.
        test::enter("Text", "ears");
        test::press("OK");
    });
    test::click(*viewer().subsets().viewport(), {60, 30});
    test::choose(EditSubset);
    EXPECT_EQ(text(), "All years|") << "the report follows its definition";

    // Another report takes it over.
    QWidget& from = *viewer().subsets().viewport();
    // The list to drag from was fetched before this, because viewer() would now mean the newly
    // opened report.
    ReportWindow& other = *window.openArgument("/R=" + path);
    test::choose(TileWindows);
    test::settle();
    test::drag(from, {60, 30}, *other.view().viewport(), {10, 100});
    // Brings the other report to the front, since text() and report() speak of the active one.
    window.area().show(static_cast<desktop::ChildWindow&>(*other.parentWidget()));
    EXPECT_EQ(text(), "All years|");
    EXPECT_EQ(report().report().queries().size(), 1u);
    // Taking over the subset is one step of the other report's own history, so a single undo
    // removes it there.
    test::key("Ctrl+Z");
    EXPECT_EQ(report().report().queries().size(), 0u);
}

TEST_F(DimensionsTest, ShowsTheButtonsThatTheUserWants) {
    test::key("F8");
    test::find("Filter");
    test::onDialog([](QWidget&) {
        test::pick("toolbar", "Explorer Viewer menu");
        auto& shown = test::find<Tree>("shown");
        // Row 1 is the second button. Once it is removed the third moves up to index 1, which is
        // checked below.
        shown.setCurrentIndex(shown.model()->index(1, 0));
        test::press("Remove");
        test::press("OK");
    });
    test::choose(CustomizeToolbars);
    const QList<QAction*> buttons = viewer().findChild<desktop::FlowBar*>()->actions();
    EXPECT_EQ(utf8(buttons[1]->objectName()), "Add as Layers");  // no longer columns
}

TEST_F(DimensionsTest, PutsButtonsWhereTheUserWantsThem) {
    test::key("F8");
    test::choose(ButtonsRight);
    test::settle();
    // Gives a part's place in the viewer's coordinates, so that parts with different parents can
    // be compared.
    const auto place = [this](QWidget& part) { return QRect(part.mapTo(&viewer(), QPoint()), part.size()); };
    const QRect buttons = place(*viewer().findChild<desktop::FlowBar*>()), tree = place(viewer().tree());
    EXPECT_GT(buttons.left(), tree.right());
    EXPECT_GT(tree.width(), buttons.width());
    test::picture(window, "buttons at the right");
}

TEST_F(DimensionsTest, AddsOnlyWhatIsInSight) {
    test::key("F8");
    select("All products/Drinks");
    Tree& tree = viewer().tree();
    // Folding the branch hides Drinks, so its parent alone is left to be added.
    tree.collapse(tree.currentIndex().parent());
    EXPECT_EQ(report().scene().director->categories(), std::vector<QmdsId>{salescube::AllProducts});
}

// Ids may mean others then. A lost connection leaves its number to the next one.
TEST_F(DimensionsTest, ForgetsWhatIsChosenWhenTheCubeIsOpenedAnew) {
    test::key("F8");
    select("All products/Drinks");
    bool isAsked = false;
    // Both handlers are set before the command: the first serves the dialog of HideFolders, the
    // second the question that comes after it.
    test::onDialog([&](QWidget&) {
        const cube::Cube& cube = report().report().cube();
        // Closes the connection without the cube's knowledge, so that its next query fails as it
        // would with a lost server.
        qmdsClose(cube.connection());
        EXPECT_THROW(cube.run(support::SetQuery::children(salescube::AllProducts)), cube::CubeError);
        test::settle();
        // The question has to wait while this dialog is open; Cancel clears the way for it.
        EXPECT_FALSE(isAsked) << "over a dialog that may keep ids, too";
        test::press("Cancel");
    });
    test::onDialog([&](QWidget&) {
        isAsked = true;
        test::press("Reconnect");
    });
    test::choose(HideFolders);
    constexpr int longest = 30'000;  // milliseconds
    // The question comes only after choose has returned, so events are processed until then, for
    // 30 seconds at most.
    ASSERT_TRUE(QTest::qWaitFor([&] { return isAsked; }, longest));
    report().report().refreshFromCube();
    EXPECT_FALSE(report().scene().director->hasCategories());
    test::settle();
    // The tree can still be opened and searched over the new connection.
    select("All products/Drinks");
}

TEST_F(DimensionsTest, CarriesCategoriesOverTheReportByKeys) {
    test::key("F8");
    select("All products/Drinks");
    test::key("Ctrl+M");
    EXPECT_TRUE(report().view().hasFocus());
    // Read after Ctrl+M, so that any difference is the work of Return.
    const std::string before = text();
    test::key("Return");
    EXPECT_NE(text(), before);
}

// Open a cube, put years on the rows and products on the columns, filter: with the keyboard alone.
TEST_F(DimensionsTest, CanBeUsedWithoutAPointer) {
    test::key("F8");
    test::type("aa");  // the second of those that begin so
    // The years take the place of the products on the rows, and the products go to the columns.
    test::key("Ctrl+Shift+R");
    EXPECT_EQ(grid().axis(grid::AxisId::Rows).fullLabel(0), "2024");
    EXPECT_EQ(grid().axis(grid::AxisId::Columns).fullLabel(0), "Drinks");
    test::key("Tab");
    EXPECT_TRUE(viewer().subsets().hasFocus());
    test::key("Tab");
    EXPECT_TRUE(report().view().hasFocus());
    // F6 leads from the view to the dimension line, and Right to its second folder, the years.
    // Down, End and Return then open that folder and take its last entry, 2025.
    test::key("F6");
    test::key("Right");
    for (const char* key : {"Down", "End", "Return"}) test::key(key);
    test::find("2025");
}

TEST_F(DimensionsTest, BreaksNothingWhenTheReportChangesBelowAFlyout) {
    test::press("All years");
    choose("2024");
    test::press("2024");
    // Called only for its check: it throws if no flyout has opened.
    flyout();
    // Undone on the report itself, because keys would go to the open flyout. The flyout must
    // close, as its entries belong to the state that was undone.
    report().report().go(report::UndoHistory::Way::Undo);
    test::settle();
    EXPECT_EQ(QApplication::activePopupWidget(), nullptr);
    test::press("All years");
    flyout();
    // The reply is set first, since closing asks about unsaved changes before it returns. This
    // time the report goes away entirely below an open flyout.
    test::answer("Discard");
    report().parentWidget()->close();
    test::settle();
    EXPECT_FALSE(window.active());
}

}  // namespace
}  // namespace windows
