// Each action says truly whether it can be done, and each step can be taken back, on reports as nobody would make them.
#include <map>
#include <memory>
#include <random>
#include <sstream>

#include <gtest/gtest.h>

#include "client/grid/grid.h"
#include "client/page/actions/copytext.h"
#include "client/page/actions/finder.h"
#include "client/page/actions/reportactions.h"
#include "client/page/page.h"
#include "client/queries/queries.h"
#include "client/report/report.h"
#include "dataserver/api/tests/salescube.h"
#include "platform/tests/settingsfolder.h"

namespace actions {
namespace {

using grid::AxisId;
using report::UndoHistory;

// A cube file, a server and a random sequence that starts from a fixed seed, so a failing run can
// be repeated. A test calls open before it uses scene, grid or axis, and may call it again for a
// new report on the same file.
class ActionsTest : public testing::Test {
  protected:
    void SetUp() override { salescube::build(server.client(), path); }

    void open(grid::Mode mode = grid::Mode::Explorer) {
        // An earlier page and report have to go first, since the page is still registered with its
        // report.
        close();
        report::ReportOptions options;
        options.mode = mode;
        report_ = std::make_unique<report::Report>(report::Program{server, user, reports, options}, path);
        page_ = std::make_unique<page::Page>(report_->grid(), host_);
        page_->use(report_->looks(), report_->formats());
        report_->add(*page_);
    }
    void close() {
        // The page is taken out of the report while both exist, then goes before the report whose
        // grid it was built on.
        if (page_) report_->remove(*page_);
        page_.reset();
        report_.reset();
    }
    void TearDown() override { close(); }

    // It refers to the present report and page, so a scene kept from before another open would
    // point to objects that are gone.
    Scene scene() { return {*report_, *page_}; }
    grid::Grid& grid() { return report_->grid(); }
    const grid::Axis& axis(AxisId id) { return grid().axis(id); }

    // Searches the three tables by number. An action that is disabled counts as a failure but is
    // still run, and a number found in no table fails as well.
    void run(int id) {
        for (const auto some : {editActions(), exploreActions(), displayActions()})
            for (const Action& action : some)
                if (action.id == id) {
                    EXPECT_TRUE(action.state(scene()).isEnabled) << id;
                    return action.run(scene());
                }
        ADD_FAILURE() << "no action " << id;
    }

    // All that an action can change.
    std::string state() {
        std::string state = report_->history().present();
        for (const grid::MemberRef& each : page_->selection().members())
            state += std::to_string(each.member) + "." + std::to_string(each.blank) + " ";
        for (const AxisId axis : grid::allAxes)
            state += std::to_string(grid().current(axis).position) + "/" + std::to_string(grid().current(axis).level);
        return state;
    }

    void put(AxisId axis, QmdsId category, grid::Insert how, grid::Place place) {
        grid::Change change(grid(), grid::UndoText::InsertCategories);
        // The axis argument wins over the one in the place.
        place.axis = axis;
        if (grid().edit().insert(place, {&category, 1}, how) == grid::Outcome::Done) change.done();
    }
    void putAnything() {
        constexpr QmdsId categories[] = {salescube::AllProducts, salescube::Drinks,      salescube::AllYears,
                                         salescube::Year2024,    salescube::AllMeasures, salescube::Ale};
        constexpr grid::Insert ways[] = {grid::Insert::Replace, grid::Insert::After, grid::Insert::InsideAll,
                                         grid::Insert::OutsideAll};
        const AxisId axis = grid::allAxes[pick(3)];
        // One call in three makes something ordered instead of inserting a category.
        if (pick(3) == 0) return putOrdered(axis);
        // The position runs from -1 to the last one: on an axis with two members it is -1, 0 or 1.
        put(axis, categories[pick(6)], ways[pick(4)], {axis, pick(grid().axis(axis).count() + 1) - 1, 0});
    }
    // A calculation, a rank or an order.
    void putOrdered(AxisId id) {
        grid::Change change(grid(), grid::UndoText::AddCategory);
        grid::Editor& edit = grid().edit();
        const grid::Place place{id, pick(axis(id).count()), 0};
        grid::CalculationRequest request;
        request.operation = grid::CalculationRequest::Operation::Add;
        // The second operand is the first member of the axis, so both are the same member when
        // position 0 is drawn.
        request.members = {{id, axis(id).at(place.position, 0)}, {id, axis(id).at(0, 0)}};
        // Anything but Done leaves the change incomplete, and with it the undo history without a
        // step.
        grid::Outcome outcome = grid::Outcome::Refused;
        switch (pick(3)) {
            case 0:
                outcome = edit.addCalculated(place, request);
                break;
            case 1:
                outcome = edit.rank(place, {});
                break;
            case 2:
                outcome = edit.sort(id, {.by = grid::SortBy::Label, .order = grid::SortOrder::Descending});
                break;
        }
        if (outcome == grid::Outcome::Done) change.done();
    }
    void pointAnywhere() {
        for (const AxisId id : grid::allAxes) {
            // As in putAnything, -1 is among the draws, but the layers axis is never given it as
            // its current position.
            const grid::Position position = pick(axis(id).count() + 1) - 1;
            if (position < 0 && id == AxisId::Layers) continue;
            const int level = pick(axis(id).levels(position));
            grid().setCurrent({id, position, level});
            if (position >= 0 && pick(3) == 0) page_->selection().toggle({id, axis(id).at(position, level)});
        }
        if (pick(4) == 0) page_->selection().clear();
        // Half of the calls keep the mixed selection that has grown up over the steps; the other
        // half replace it by a single member.
        if (pick(2) == 0) return;
        const AxisId only = grid::allAxes[pick(3)];  // one member, such as a calculation
        page_->selection().clear();
        // A member of 0 means that there is none, and then the selection stays empty.
        if (const grid::MemberId member = axis(only).at(pick(axis(only).count()), 0))
            page_->selection().select({only, member});
    }
    // Gives 0 to count - 1. A count of 0 is treated as 1 and gives 0, so an empty axis needs no
    // test before the call.
    int pick(int count) { return std::uniform_int_distribution(0, std::max(count, 1) - 1)(random_); }

    // The path is made from this folder when the fixture is built, so the folder has to be
    // declared before it.
    platform::SettingsFolder settings;
    const std::string path = settings.file("sales.mdc");
    cube::DataServer server;
    report::ReportUser user;
    report::OpenReports reports;

  private:
    page::PageHost host_;
    std::unique_ptr<report::Report> report_;
    std::unique_ptr<page::Page> page_;
    std::mt19937 random_{7};
};

TEST_F(ActionsTest, AreEnabledWhenTheyDoSomething) {
    std::vector<Action> all;
    for (const auto some : {editActions(), exploreActions(), displayActions()})
        all.insert(all.end(), some.begin(), some.end());
    // The first two change nothing that lasts; subsets have a test of their own; the last four need a page in sight.
    const auto isLeftOut = [](const Action& each) {
        return each.id == EditLabel || each.id == GetDataNow || (each.id >= SelectSubset && each.id <= DeleteSubset) ||
               (each.id >= NextDisplay && each.id <= SendToBack);
    };
    std::erase_if(all, isLeftOut);
    std::map<int, int> idle, busy;
    constexpr int Rounds = 30, MostRounds = 2000;  // more while some action never had its chance
    // At least 30 rounds of 40 steps each. Further rounds follow only while some action has not
    // yet changed anything, and 2000 is the end in any case.
    for (int round = 0; round < Rounds || (busy.size() < all.size() && round < MostRounds); ++round) {
        open();
        {
            grid::Change change(grid(), grid::UndoText::AddCategory);
            scene().page.add("Crosstab");
            change.done();
        }
        for (int step = 0; step < 40; ++step) {
            if (pick(3) == 0) putAnything();
            pointAnywhere();
            // A redo is possible only after an undo, which a plain draw would seldom hit. Where it
            // is possible, one step in three takes it on purpose; all[1] has to be Redo for this,
            // so the order of the edit table matters.
            const bool canRedo = pick(3) == 0 && scene().report.history().can(UndoHistory::Way::Redo);
            const Action& action = canRedo ? all[1] : all[pick(static_cast<int>(all.size()))];
            const ActionState can = action.state(scene());
            if (!can.isEnabled) continue;
            // Taken after the random edits and pointing, so that a difference comes from the
            // action alone.
            const std::string before = state();
            action.run(scene());
            const bool isChanged = state() != before;
            if (isChanged)
                ++busy[action.id];
            else if (!can.isChecked.value_or(false))
                ++idle[action.id];
            // Outside Reporter mode, no action may leave the rows or the columns without a member.
            for (const AxisId id : {AxisId::Rows, AxisId::Columns})
                ASSERT_TRUE(grid().mode() == grid::Mode::Reporter || axis(id).count(grid::List::Actual) > 0)
                    << "after action " << action.id << "\n"
                    << before;
        }
    }
    // Some look only as far as is quick: whether anything is selected, not whether all is.
    constexpr int Rare = 3;
    for (const auto& [id, count] : idle)
        if (count * Rare > busy[id])
            ADD_FAILURE() << "action " << id << " was enabled for nothing " << count << " times, did something "
                          << busy[id];
    for (const Action& action : all) EXPECT_TRUE(busy.contains(action.id)) << "never did anything: " << action.id;
}

TEST_F(ActionsTest, HideWhatIsSelectedAndLeaveNothingSelected) {
    open(grid::Mode::Reporter);
    // Position -1 puts Bread at the front, and the next call puts Drinks behind position 0, which
    // gives Bread at 0 and Drinks at 1.
    put(AxisId::Rows, salescube::Bread, grid::Insert::After, {AxisId::Rows, -1, 0});
    put(AxisId::Rows, salescube::Drinks, grid::Insert::After, {AxisId::Rows, 0, 0});
    const grid::MemberId bread = axis(AxisId::Rows).at(0, 0), drinks = axis(AxisId::Rows).at(1, 0);
    grid::Selection& selection = scene().page.selection();
    selection.select({AxisId::Rows, bread});
    run(InsertBlanks);
    selection.clear();
    // The third value picks the blank; without it the member itself would be selected and hidden.
    selection.select({AxisId::Rows, bread, 1});  // only the blank behind it
    selection.select({AxisId::Rows, drinks});
    run(HideSelected);
    EXPECT_EQ(axis(AxisId::Rows).next(bread), 0);
    // Of the two members only Drinks was selected as such, so one is left, and Unhide brings the
    // count back to 2.
    EXPECT_EQ(axis(AxisId::Rows).count(), 1);
    EXPECT_TRUE(selection.isEmpty());
    run(Unhide);
    EXPECT_EQ(axis(AxisId::Rows).count(), 2);
}

TEST_F(ActionsTest, WorkOnASubsetAsAWhole) {
    open(grid::Mode::Reporter);
    put(AxisId::Columns, salescube::AllYears, grid::Insert::After, {AxisId::Columns, -1, 0});
    const auto key = scene().report.queries().add(queries::ParentageQuery{salescube::AllProducts});
    {
        // The query was only added to the report's list so far; this puts its members on the rows
        // as a set, which the three subset actions need.
        grid::Change change(grid(), grid::UndoText::AddSubset);
        ASSERT_EQ(grid().sets().insert({AxisId::Rows, -1, 0}, *key, grid::Insert::After), grid::Outcome::Done);
        change.done();
    }
    // The current place has to lie in the subset, for the actions have no other way here to know
    // which one is meant.
    grid().setCurrent({AxisId::Rows, 0, 0});
    const grid::Position count = axis(AxisId::Rows).count();
    run(SelectSubset);
    EXPECT_EQ(scene().page.selection().count(AxisId::Rows), count);
    run(BreakSubset);
    // Breaking the subset up keeps its members, so the count stays as it was.
    EXPECT_EQ(axis(AxisId::Rows).count(), count);
    run(Undo);
    // The undo brings the set back. The place is set again so that the next action starts inside
    // it.
    grid().setCurrent({AxisId::Rows, 0, 0});
    run(DeleteSubset);
    // The rows held nothing but the subset, so deleting it as a whole empties them.
    EXPECT_EQ(axis(AxisId::Rows).count(), 0);
}

TEST_F(ActionsTest, FindsLabelsOneAfterTheOther) {
    open();
    Finder finder(scene());
    FindSettings settings{.text = "all"};  // "All products", "All years"
    using Result = Finder::Result;
    EXPECT_EQ(finder.step(settings), Result::Found);
    const grid::Place first = grid().current(AxisId::Columns);
    EXPECT_EQ(finder.step(settings), Result::Found);
    // Two labels match because case is ignored, so the third step comes round to the first one.
    EXPECT_EQ(finder.step(settings), Result::Finished);
    EXPECT_EQ(grid().current(AxisId::Columns), first);
    // Changed settings start a new search, and with case regarded the small "all" matches neither
    // label.
    settings.matchCase = true;
    EXPECT_EQ(finder.step(settings), Result::NotFound);
    // The settings are replaced as a whole, which also turns matchCase off again.
    settings = {.text = "Costs", .layers = true, .allLayers = true};
    put(AxisId::Layers, salescube::AllMeasures, grid::Insert::Replace, {AxisId::Layers, -1, 0});
    EXPECT_EQ(finder.step(settings), Result::Found);
    // A match in another layer has to bring that layer into sight, so the current layer is the one
    // found.
    EXPECT_EQ(axis(AxisId::Layers).fullLabel(grid().current(AxisId::Layers).position), "Costs");
}

TEST_F(ActionsTest, CopyNumbersAsTheRegionWritesThem) {
    open();
    {
        grid::Change change(grid());
        grid::Settings shares = grid().settings();
        // As shares of the column total the figures become fractions: Drinks and Bread make up
        // half each and the total is 1.
        shares.valueMode = grid::ValueMode::ColumnTotal;
        grid().set(shares);
        change.done();
    }
    page::Page& page = scene().page;
    page.selection().select({AxisId::Columns, axis(AxisId::Columns).at(0, 0)});
    const support::Region german = *support::Region::find("de-DE");
    // One selected column brings its heading and the labels of the rows along. The German region
    // writes a half as 0,5 with a comma.
    EXPECT_EQ(copyText(grid(), page.selection(), german), "\t2024\nDrinks\t0,5\nBread\t0,5\nAll products\t1\n");
}

}  // namespace
}  // namespace actions
