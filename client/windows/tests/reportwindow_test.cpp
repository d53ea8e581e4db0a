/*
 * Works a whole client window on a small sales cube by keys, pointer, menus and dialogs, and
 * judges the outcome by the report's text, its undo history or the state of widgets. Steps and
 * answers for a dialog are handed over before the action that opens it. Many cases keep the text
 * or state of one moment and compare it with what a later undo, redo or second way brings back.
 * Towards the end, a kind of display and a registry with additions of the tests' own show that the
 * window takes in parts it doesn't know.
 */
#include <QApplication>
#include <QClipboard>
#include <QLineEdit>
#include <QToolButton>

#include "client/page/actions/reportactions.h"
#include "client/queries/queries.h"
#include "client/report/preferences.h"
#include "client/report/reporterror.h"
#include "client/windows/charts/chartcommands.h"
#include "client/windows/report/contextmenu.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/tests/windowfixture.h"
#include "desktop/sheets/binder.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

using namespace desktop;

TEST_F(WindowTest, DrillsUndoesAndSaves) {
    const std::string first = text();
    test::picture(window, "first");
    test::doubleClick(paper(), heading("Drinks"));
    const std::string drilled = text();
    EXPECT_NE(drilled.find("Tea"), std::string::npos) << drilled;
    test::picture(window, "drilled");

    test::key("Ctrl+Z");
    EXPECT_EQ(text(), first);
    test::key("Ctrl+Y");
    EXPECT_EQ(text(), drilled);

    // What is saved is the drilled state that the redo brought back. The report is then closed, so
    // the text after opening can come only from the file.
    const std::string saved = settings.file("drinks.qmx");
    report().report().save(saved);
    test::key("Ctrl+W");
    EXPECT_FALSE(window.active());
    ASSERT_TRUE(window.open(saved));
    test::settle();
    EXPECT_EQ(text(), drilled);
}

// From a cube to a nested, sorted, hidden and renamed report, by keys and menus, and the whole way back.
TEST_F(WindowTest, ReachesEachStationAgainByUndoAndRedo) {
    // A station is the whole state as the history holds it, not just the visible text, so widths
    // and labels count as well.
    const auto all = [this] { return report().report().history().present(); };
    std::vector<std::string> stations{all()};
    // Each step must change the state. The loops at the end press Ctrl+Z and Ctrl+Y once for each
    // station, so an action that left no entry in the history, or two, would put them out of step.
    const auto step = [&] {
        stations.push_back(all());
        EXPECT_NE(stations.back(), stations[stations.size() - 2]);
    };
    test::key("Ctrl+Home");
    test::key("Alt+Down");  // into drinks, and into 2024, which has nothing below it
    step();
    test::choose(actions::SwapRowsAndColumns);
    step();
    // Ale can be clicked because the drill above brought up what is below Drinks; the swap only
    // moved it to the other axis.
    test::click(paper(), heading("Ale"));
    test::onDialog([](QWidget&) {
        test::pick("Sorting", "By value");
        test::pick("Row sort order", "Descending");
        test::press("OK");
    });
    test::choose(SortReport);
    step();
    test::click(paper(), heading("2024"));
    test::choose(actions::HideSelected);
    step();
    test::choose(actions::ShowRowTotals);
    step();
    test::click(paper(), heading("Tea"));
    test::onDialog([](QWidget& dialog) {
        test::checkWindow(dialog);
        test::enter("New category label", "Green tea");
        test::press("OK");
    });
    test::key("F2");
    step();
    EXPECT_NE(text().find("Green tea"), std::string::npos);
    // The border of a column is looked for by the cursor it shows, since its place depends on how
    // the labels are laid out.
    const QPoint edge = find([](const page::Hit& hit) { return hit.cursor == page::Cursor::ColumnWidth; });
    test::slide(paper(), edge - QPoint(5, 5), edge + QPoint(40, 0));
    step();
    const QmdsId measures = salescube::AllMeasures;
    // Drops the measures on the layers directly, with no movement of the pointer. The step after
    // it needs this one, as it moves on to another layer.
    page().dropOnLayers({.what = grid().unpack(grid().pack({&measures, 1}, {}))});
    step();
    test::choose(actions::NextLayer);
    step();

    // The index is unsigned, so it is tested before it is lowered. With ten stations, the body
    // runs for 8 down to 0, which makes nine undos.
    for (std::size_t i = stations.size() - 1; i-- > 0;) {
        test::key("Ctrl+Z");
        EXPECT_EQ(all(), stations[i]) << i;
    }
    // Starts at 1, because the undos have ended at station 0.
    for (std::size_t i = 1; i < stations.size(); ++i) {
        test::key("Ctrl+Y");
        EXPECT_EQ(all(), stations[i]) << i;
    }
}

// The measures go from the layers into the rows, by the pointer and then, from the first report again, by keys.
TEST_F(WindowTest, NestsByDragAndByKeys) {
    const QmdsId measures = salescube::AllMeasures;
    page().dropOnLayers({.what = grid().unpack(grid().pack({&measures, 1}, {}))});
    const std::string first = text();
    // The place is searched again at each call, because nesting and undoing lay the page out anew.
    const auto layer = [this] {
        return find([](const page::Hit& hit) { return hit.what == page::Hit::What::Content; });
    };
    test::click(paper(), layer());
    const QPoint end = heading("Drinks") + QPoint(85, 10);  // near its end, so inside
    // Ignoring is what a drag returns when nothing took the drop. The last argument takes a
    // picture while the drag is still under way.
    EXPECT_NE(test::drag(paper(), layer(), paper(), end, [this] { test::picture(window, "drag"); }), Qt::IgnoreAction);
    test::settle();
    const std::string nested = text();
    // Rows had one level, the products; the measures have joined as a second.
    EXPECT_EQ(grid().axis(grid::AxisId::Rows).levels(0), 2) << nested;
    test::key("Ctrl+Z");
    EXPECT_EQ(text(), first);

    // How many presses of Down lead to the place used by the pointer isn't known here, so the
    // places are tried in turn: none, one, two and so on. A wrong one is undone first, but only if
    // it changed the text, as an undo would otherwise take back the drop on the layers. Thirty
    // tries are the limit.
    for (int place = 0; place < 30 && text() != nested; ++place) {
        if (text() != first) test::key("Ctrl+Z");
        test::click(paper(), layer());
        test::key("Ctrl+M");
        for (int step = 0; step < place; ++step) test::key("Down");
        test::key("Return");
    }
    // The loop also ends when its tries run out, so this tells whether the place was found.
    EXPECT_EQ(text(), nested);
}

TEST_F(WindowTest, SortsByTheSelectedColumnAndBack) {
    test::doubleClick(paper(), heading("Drinks"));
    test::click(paper(), heading("2024"));
    test::choose(SortBySelection);
    const std::string upwards = text();
    // The same command on the same column turns the order round, and a third time brings back the
    // first order.
    test::choose(SortBySelection);
    EXPECT_NE(text(), upwards);
    test::choose(SortBySelection);
    EXPECT_EQ(text(), upwards);

    // Several levels can't be sorted by value: the dialog tells it.
    for (int i = 0; i < 4; ++i) test::key("Ctrl+Z");
    // The four undos took back three sorts and one drill, so the mode changes on the report as it
    // was first shown. Drilling in the new mode then gives the several levels.
    test::choose(actions::ChangeMode);
    test::doubleClick(paper(), heading("Drinks"));
    test::click(paper(), heading("2024"));
    // Steps handed over for a dialog say nothing if it never opens, so the flag records that it
    // did.
    bool isAsked = false;
    test::onDialog([&](QWidget&) {
        isAsked = true;
        test::press("Cancel");
    });
    test::choose(SortBySelection);
    EXPECT_TRUE(isAsked);
}

TEST_F(WindowTest, ShowsWholeTotalsAfterDrillingAsAReporterReport) {
    test::doubleClick(paper(), heading("Drinks"));
    const std::string drilled = text();
    test::choose(actions::ChangeMode);
    // Changing the mode must not alter what is shown.
    EXPECT_EQ(text(), drilled);
    test::doubleClick(paper(), heading("Drinks"));
    // The totals take in Bread, which the drilled report didn't list: 6 + 6 is 12, 60 + 60 is 120
    // and 66 + 66 is 132.
    EXPECT_EQ(text(), " 2024 2025 All years|All products 12 120 132|");
}

TEST_F(WindowTest, RenamesByTypingOnAHeading) {
    test::click(paper(), heading("Bread"));
    // The first letter goes to the report and opens the field, the others go into the field. The
    // first must not get lost on the way.
    test::type("R");
    test::type("olls");
    test::key("Return");
    EXPECT_NE(text().find("Rolls"), std::string::npos) << text();
}

TEST_F(WindowTest, OffersInAMenuWhereDrillingLeads) {
    test::click(paper(), heading("Drinks"));
    const auto below = drillDownEntries(report().scene());
    // The entries are read by index below, so the test stops here if their number is wrong. Only
    // the first one drills; Tea and Ale are listed but can't be chosen.
    ASSERT_EQ(below.size(), 3u);  // itself, and its children to look at
    EXPECT_EQ(below[0].caption, "Drinks");
    EXPECT_FALSE(below[1].state.enabled);
    below[0].run();
    // The entries are made for the current category, so a row of the new list is chosen before
    // asking for the way up.
    test::click(paper(), heading("Tea"));
    const auto above = drillUpEntries(report().scene());
    ASSERT_EQ(above.size(), 1u);
    // With the children of Drinks on show, the way up leads to the list that Drinks stands in, and
    // it is named after the parent there.
    EXPECT_EQ(above[0].caption, "All products");
    above[0].run();
    EXPECT_NE(text().find("Bread"), std::string::npos);
}

TEST_F(WindowTest, CopiesFiguresForSpreadsheets) {
    // Row 0 and column 1 meet at Drinks in 2025, which is 60. A single figure is copied bare,
    // without headings or a line end.
    grid().setCurrent({grid::AxisId::Rows, 0, 0});
    grid().setCurrent({grid::AxisId::Columns, 1, 0});
    test::choose(Copy);
    EXPECT_EQ(desktop::utf8(QApplication::clipboard()->text()), "60");
    test::click(paper(), heading("Drinks"));
    test::key("Ctrl+C");
    // A chosen heading copies its row together with the column headings. The leading tab keeps the
    // corner above the row labels free, so that the columns line up when pasted.
    EXPECT_EQ(desktop::utf8(QApplication::clipboard()->text()), "\t2024\t2025\tAll years\nDrinks\t6\t60\t66\n");
    // Copies all rows although only Drinks is selected.
    report().copyReport();
    EXPECT_EQ(desktop::utf8(QApplication::clipboard()->text()),
              "\t2024\t2025\tAll years\nDrinks\t6\t60\t66\nBread\t6\t60\t66\nAll products\t12\t120\t132\n");
}

TEST_F(WindowTest, ShowsScrollBarsAsSoonAsTheyAreNeeded) {
    ASSERT_TRUE(window.open(path, grid::Mode::Reporter));
    // Taken after the opening above, because `report()` would have given the earlier report before
    // it.
    const ReportView& view = report().view();
    // Makes one undoable change of each edit. `done` keeps it, and the events are handled before
    // the caller looks at the scroll bars, which follow the new layout.
    const auto change = [&](auto&& edit) {
        grid::Change change(grid(), grid::UndoText::InsertBlanks);
        EXPECT_EQ(edit(grid().edit()), grid::Outcome::Done);
        change.done();
        test::settle();
    };
    for (const auto& [axis, top] :
         {std::pair{grid::AxisId::Rows, salescube::Drinks}, {grid::AxisId::Columns, salescube::AllYears}})
        change([&](grid::Editor& edit) {
            return edit.insert({axis, -1, 0}, std::vector<QmdsId>{top}, grid::Insert::After);
        });
    EXPECT_FALSE(view.verticalScrollBar()->isVisible());
    // Names the first row once, for all sixty insertions: the member is meant, not the position,
    // which may shift as blanks come in.
    const std::vector member{grid::MemberRef{grid::AxisId::Rows, grid().axis(grid::AxisId::Rows).at(0, 0)}};
    for (int i = 0; i < 60; ++i) change([&](grid::Editor& edit) { return edit.insertBlanks(member); });
    EXPECT_TRUE(view.verticalScrollBar()->isVisible());
    test::picture(window, "scrollbars");
    // Sixty more rows need the vertical bar only; the width is still enough.
    EXPECT_FALSE(view.horizontalScrollBar()->isVisible());
    const std::vector years(30, salescube::AllYears);
    change([&](grid::Editor& edit) {
        return edit.insert({grid::AxisId::Columns, 0, 0}, std::vector<QmdsId>(years.begin(), years.end()),
                           grid::Insert::After);
    });
    EXPECT_TRUE(view.horizontalScrollBar()->isVisible());
    test::picture(window, "both scrollbars");
    // The thirty columns were a single change, so one undo removes them all and the bar goes with
    // them.
    test::key("Ctrl+Z");
    test::settle();
    EXPECT_FALSE(view.horizontalScrollBar()->isVisible());
}

TEST_F(WindowTest, LooksRight) {
    test::onDialog([](QWidget& dialog) {
        test::checkWindow(dialog);
        test::press("Cancel");
    });
    test::choose(SortReport);
    test::key("Ctrl+Home");
    test::choose(FindInReport);
    // This dialog doesn't hold up the command that opens it, so its window is found through one of
    // its fields and not by steps handed over before.
    test::checkWindow(*test::find("Text").window());
    test::key("Escape");
    test::checkWindow(window);
    test::onDialog([](QWidget& dialog) {
        test::enter("Text", "ea");
        test::press("Find all");
        test::checkWindow(dialog);
        // Saves what was found as a query of the report, which is counted below.
        test::press("Save Subset");
        test::press("Close");
    });
    test::choose(FindInCube);
    EXPECT_EQ(report().report().queries().size(), 1u);
    test::choose(ViewPageWidth);
    test::doubleClick(paper(), heading("Drinks"));  // what is under the pointer is the same on the page
    EXPECT_NE(text().find("Tea"), std::string::npos);
    test::picture(window, "page");

    test::choose(AddDisplay);
    test::settle();
    // A display just added is the active one. The pointer is kept to recognise it, as the commands
    // below change the order of the frames but not the frames themselves.
    const page::Frame* const added = page().active();
    test::choose(actions::SendToBack);
    // The frames are held from the rearmost to the foremost, so sending one to the back puts it
    // first.
    EXPECT_EQ(page().frames().front().get(), added);
    test::settle();
    // Moving on reaches the rearmost display, makes it active and brings it to the front, which is
    // the end of the list.
    test::choose(actions::NextDisplay);
    EXPECT_EQ(page().frames().back().get(), added);
    EXPECT_EQ(page().active(), added);
}

TEST_F(WindowTest, NeverDeletesWhatTheUserHid) {
    test::choose(actions::ChangeMode);
    const std::string whole = text();
    test::click(paper(), heading("Bread"));
    test::choose(actions::HideSelected);
    test::onDialog([](QWidget& dialog) {
        test::checkWindow(dialog);
        // No kind of hidden row is chosen yet, so there is nothing to delete.
        EXPECT_FALSE(test::find("OK").isEnabled());
        test::press("Hidden by ranking");
        test::press("OK");
    });
    test::choose(DeleteHidden);
    // Bread was hidden by hand, not by ranking, so the deletion has passed it over and it can
    // still be brought back.
    test::choose(actions::Unhide);
    EXPECT_EQ(text(), whole);
}

TEST_F(WindowTest, FillsTheBackground) {
    const auto fill = [](const char* color, bool isForAll) {
        test::onDialog([=](QWidget& dialog) {
            test::pick("Pattern", "Solid");
            test::pick("Foreground color", color);
            // With this pressed, the colour goes to the ground of the page instead of to the
            // active display alone.
            if (isForAll) test::press("Set as default");
            test::checkWindow(dialog);
            test::picture(dialog, "background");
            test::press("OK");
        });
        test::choose(SetBackground);
    };
    fill("Yellow", false);
    const page::FrameProperties& display = page().active()->properties();
    EXPECT_EQ(display.pattern, (formats::Pattern{.style = 1, .foreground = formats::rgb(255, 255, 0)}));
    test::picture(window, "background of a display");
    fill("Aqua", true);
    // A default for all takes away the display's own pattern, or the yellow would go on covering
    // the new ground.
    EXPECT_FALSE(display.hasOwnPattern);
    EXPECT_EQ(page().ground().foreground, formats::rgb(0, 255, 255));
    // The first undo takes back the default and returns the display's own pattern. The second
    // takes back that pattern as well, and leaves the page with no visible ground, as at the
    // start.
    test::key("Ctrl+Z");
    EXPECT_TRUE(display.hasOwnPattern);
    test::key("Ctrl+Z");
    EXPECT_FALSE(display.hasOwnPattern);
    EXPECT_FALSE(page().ground().isVisible());
}

TEST_F(WindowTest, RenamesWhenTheDisplayIsGoneMeanwhile) {
    test::choose(AddDisplay);
    test::settle();
    test::click(paper(), heading("Drinks"));
    // The field opens on the added display, which is the active one. After its deletion, Return
    // still has to bring the new name into the report, and the remaining display shows it.
    test::choose(actions::EditLabel);
    test::type("Beverages");
    window.commands().run(actions::DeleteDisplay);  // a menu leaves the field open
    test::key("Return");
    EXPECT_NE(text().find("Beverages"), std::string::npos);
}

// As a pie will.
class OneRow : public page::Frame {
  public:
    using Frame::Frame;
    // Giving a name here makes the window offer a way through the rows one at a time, with this
    // word in its caption.
    const char* shownOneByOne() const override { return "Display"; }
    // Draws nothing: the test is about the buttons and the current row, so an empty drawing is
    // enough.
    std::unique_ptr<page::Drawing> layOut(const page::Surface&, page::Rect, const page::PagePart&) override {
        struct Nothing : page::Drawing {
            void draw(page::Surface&) const override {}
        };
        return std::make_unique<Nothing>();
    }
};

TEST_F(WindowTest, LeadsThroughDisplaysOfOneRow) {
    // The kind has to be known before the page can add a display by its name.
    page::kinds().add({.name = "OneRow", .make = [](page::Page& page) { return std::make_unique<OneRow>(page); }});
    page().add("OneRow");
    grid().setCurrent({grid::AxisId::Rows, 1, 0});
    const auto& place = test::find<QToolButton>("display");
    // Positions count from 0 and the caption from 1, so row 1 of Drinks, Bread and All products is
    // the second of three.
    EXPECT_EQ(utf8(place.text()), "Display 2 of 3");
    test::press("Previous display");
    test::press("Previous display");
    // Two steps back from the second go to the first and then round to the last. One step forward
    // from there comes round to position 0.
    EXPECT_EQ(utf8(place.text()), "Display 3 of 3");
    test::press("Next display");
    EXPECT_EQ(grid().current(grid::AxisId::Rows).position, 0);
}

// What others add needs no change of the window, and what goes wrong in it leaves the window and the report as they
// were.
TEST(Registry, TakesActionsPanesAndPreferences) {
    // This one number ties together the action, its caption and its entry in the menu.
    enum : int { Fail = 900 };
    constexpr actions::Action added[] = {{Fail,
                                          [](const actions::Scene& scene) {
                                              grid::Change change(scene.report.grid(), grid::UndoText::Swap);
                                              scene.report.grid().edit().swapAxes(grid::AxisId::Rows,
                                                                                  grid::AxisId::Columns);
                                              // Thrown after the axes are swapped but before the
                                              // change is declared done, so the change has to take
                                              // the swap back as it goes out of scope.
                                              throw report::ReportError(support::TextId::DriveFull, "No room.");
                                          },
                                          [](const actions::Scene&) { return actions::ActionState(); }}};
    constexpr desktop::Command commands[] = {{Fail, "Fail"}};
    constexpr int entries[] = {Fail};
    Registry registry = allParts();
    registry.add(added, commands);
    registry.add(ExploreMenu, entries);
    registry.add(Pane{"notes", Side::Below, [](const actions::Scene&) { return new QLineEdit; }});
    registry.add(PreferencePage{"Notes", [](desktop::Form& form, desktop::Binder& bind, report::Preferences& all) {
                                    // Binds the field to a preference that exists already, so that
                                    // what is entered can be read back at the end.
                                    bind(form.edit("Place of notes:"), all.macroFolder);
                                }});

    const platform::SettingsFolder settings;
    const std::string path = settings.file("sales.mdc");
    salescube::build(cube::DataServer().client(), path);
    // The registry is complete by now: the window gets its panes and menus from it while it is
    // built.
    ClientWindow window(registry);
    test::open(window, 900, 600);
    ReportWindow* report = window.openArgument("/E=" + path);
    ASSERT_TRUE(report);
    test::settle();
    EXPECT_TRUE(test::find("notes").isVisible());
    const std::string before = report->report().history().present();
    // Answers the message that tells of the thrown error.
    test::answer("OK");
    test::chooseEntry("Explore/Fail");
    // The history gained nothing, and the first row is still Drinks and not a year, so the swap
    // left no trace.
    EXPECT_EQ(report->report().history().present(), before);
    EXPECT_EQ(report->report()
                  .grid()
                  .axis(grid::AxisId::Rows)
                  .label(report->report().grid().axis(grid::AxisId::Rows).at(0, 0)),
              "Drinks");
    test::onDialog([&](QWidget&) {
        // The added page is the last, and the dialog opens on the first. With four pages, for
        // instance, three presses lead to it.
        for (std::size_t page = 1; page < registry.preferencePages().size(); ++page) test::key("Ctrl+PgDown");
        test::enter("Place of notes", "here");
        test::press("OK");
    });
    test::choose(ShowPreferences);
    // Reads the stored preferences again, so this shows that OK has saved them.
    EXPECT_EQ(report::Preferences::read().macroFolder, "here");
}

}  // namespace
}  // namespace windows
