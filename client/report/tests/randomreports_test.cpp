// Random work on random reports: after each step every cell is what plain addition over the shop's rows gives, each
// step can be taken back and done again, and files bring back what was saved.
#include <cmath>

#include "client/formats/calculations/calculator.h"
#include "client/formats/celllooks.h"
#include "client/grid/gridstate.h"
#include "client/grid/tests/randomedits.h"
#include "client/grid/valuetext.h"
#include "client/report/tests/plaincells.h"
#include "client/report/tests/plainlines.h"
#include "client/report/tests/randomwork.h"
#include "client/report/tests/reportfixture.h"

namespace report {
namespace {

using grid::AxisId;
using Way = UndoHistory::Way;

// One seed fixes the shop, the edits and the other work, so a failure can be repeated from the
// seed that its message names. The checks share no arithmetic with the report: they compare what
// it shows with PlainCells, PlainLines and the results of its own queries.
class RandomReports : public ReportTest {
  protected:
    // An edit that leaves more cells than this is not marked as done in work(). The limit keeps
    // the checks affordable, as they look at each cell several times after each step.
    static constexpr grid::Position MostCells = 2000;

    // Ids start 137 higher with each build: the first cube of a test starts at 147, the second at
    // 284. A category therefore has another id in each cube, and remembered ids lead nowhere.
    void build(grid::RandomShop& shop, const char* name) {
        std::filesystem::remove(file(name));
        shop.build(server.client(), file(name), firstId_ += 137);
    }

    static grid::Position size(const Report& report, AxisId axis) { return report.grid().axis(axis).count(); }

    // Reads the grid in one block, then holds each cell against the same cell read singly and
    // against the plain sum.
    static void expectPlainCells(const Report& report, const grid::RandomShop& shop) {
        const grid::Position rows = size(report, AxisId::Rows), columns = size(report, AxisId::Columns);
        // With an empty axis the ranges below would run from 0 to -1.
        if (rows == 0 || columns == 0) return;
        grid::Cells& cells = report.grid().cells();
        // The block lies row by row: with 3 columns, the cell in row 2 and column 1 is at 2 * 3 +
        // 1 = 7.
        std::vector<QmdsValue> values(static_cast<std::size_t>(rows * columns));
        cells.fetch({0, rows - 1}, {0, columns - 1});
        cells.read({0, rows - 1}, {0, columns - 1}, values);
        PlainCells plain(report.grid(), report.calculations(), shop);
        PlainLines(report.grid()).expectAll();
        // The line for the others has no actual position of its own, so PlainCells gets the marker
        // OtherPosition for it.
        const auto actual = [&](AxisId axis, grid::Position position) {
            return report.grid().axis(axis).isOther(position) ? grid::OtherPosition
                                                              : report.grid().axis(axis).toActual(position);
        };
        // Once five mismatches are counted the inner loop takes no further cell, which keeps the
        // output of a broken grid readable.
        int wrong = 0;
        for (grid::Position row = 0; row < rows; ++row)
            for (grid::Position column = 0; column < columns && wrong < 5; ++column) {
                const QmdsValue& value = values[static_cast<std::size_t>(row * columns + column)];
                // The increment stands behind the comparison, so it counts only where the two ways
                // of reading differ. Both must give the same text, errors and missing values
                // included.
                if (grid::valueText(cells.value(row, column)) != grid::valueText(value) && ++wrong)
                    ADD_FAILURE() << where(report, row, column) << ": " << grid::valueText(value) << " but fetched "
                                  << grid::valueText(cells.value(row, column));
                // Stays empty where the cell should hold no number.
                std::optional<double> expected;
                try {
                    expected = plain.cell(actual(AxisId::Rows, row), actual(AxisId::Columns, column));
                } catch (PlainCells::Unknown) {
                    // Where the plain calculation cannot tell, the comparison of the two ways of
                    // reading above is the only check of the cell.
                    continue;
                }
                const bool isNumber = qmds::isPresent(value.state);
                const double number = isNumber ? qmds::unpack(value).toDouble() : 0;
                // Both sides must have a number or both none. The tolerance grows with the number:
                // about 0.001 for a million, and 1e-9 close to zero, where a relative one would
                // vanish.
                if (isNumber == expected.has_value() &&
                    std::fabs(number - expected.value_or(0)) <= 1e-9 * std::fabs(number) + 1e-9)
                    continue;
                ++wrong;
                ADD_FAILURE() << where(report, row, column) << ": " << grid::valueText(value) << ", not "
                              << (expected ? std::to_string(*expected) : "nothing") << "\n"
                              << report.grid().cells().explain(row, column);
            }
    }
    static std::string where(const Report& report, grid::Position row, grid::Position column) {
        return report.grid().axis(AxisId::Rows).fullLabel(row) + " x " +
               report.grid().axis(AxisId::Columns).fullLabel(column) + " (" + std::to_string(row) + ", " +
               std::to_string(column) + ")";
    }

    // Each subset has what it found, once, and no member is left of one that is gone.
    static void expectSubsets(const Report& report) {
        std::map<int, std::vector<QmdsId>> shown;
        for (const AxisId id : grid::allAxes) {
            const grid::Axis& axis = report.grid().axis(id);
            axis.forEachMember([&](const grid::Axis::Home& home) {
                // Set 0 means that a member belongs to no subset. Members with an expression are
                // passed over, as a query finds categories and not calculations.
                if (const int set = axis.own(home).set; set != 0 && axis.own(home).expression == 0)
                    shown[set].push_back(axis.category(home));
            });
        }
        for (const grid::CategorySet& set : report.grid().state().sets) {
            // The brackets create an empty entry for a subset without members, so that it is
            // compared too and not silently missed.
            std::vector<QmdsId>& members = shown[set.number];
            const auto& found = report.queries().find(static_cast<queries::Key>(set.query))->found;
            // Without a result to compare with, the members stand for themselves, and the check
            // only demands that there is at least one.
            std::vector<QmdsId> expected = found ? found->ids : members;
            // A subset that found nothing must still hold one member, with category 0, to keep its
            // place on the axis.
            if (expected.empty()) expected = {0};
            // Order does not count here, but number does: sorting leaves duplicates in, so a
            // category that stands twice is an error.
            std::ranges::sort(members);
            std::ranges::sort(expected);
            EXPECT_EQ(members, expected) << "subset " << set.number;
            // What remains after the loop has a number that no subset of the state bears.
            shown.erase(set.number);
        }
        EXPECT_TRUE(shown.empty()) << "members of a subset that is gone";
    }

    // Everything that a user sees.
    static std::string shown(const Report& report) {
        // Joined into one string, so that two states can be compared at once and kept in a map:
        // the text of the grid, the current places, the labels of the dimension line and a letter
        // for each cell's font.
        std::string all = text(report);
        for (const AxisId axis : grid::allAxes) {
            const grid::Place place = report.grid().current(axis);
            all += std::to_string(place.position) + "/" + std::to_string(place.level) + " ";
        }
        const cube::DimensionLine& line = report.cube().line();
        for (std::size_t place = 0; place < line.size(); ++place) all += line.shown(place).label() + ", ";
        for (grid::Position row = 0; row < size(report, AxisId::Rows); ++row)
            for (grid::Position column = 0; column < size(report, AxisId::Columns); ++column) {
                QmdsValue value;
                // The value goes to the looks along with the position, since an exception can
                // change a font because of it.
                report.grid().cells().read({row, row}, {column, column}, {&value, 1});
                const formats::Font& font = report.looks().cell(row, column, value).font;
                // Bold comes first, so a cell that is both bold and italic counts as bold.
                all += font.isBold() ? 'b' : font.italic ? 'i' : '.';
            }
        return all;
    }

    // Whatever way leads to a state, it shows the same.
    static void expectSteps(Report& report, const std::map<std::string, std::string>& states) {
        const auto expectState = [&] {
            // States are looked up by the history's own key. One that was not recorded is passed
            // over.
            if (const auto known = states.find(report.history().present()); known != states.end()) {
                EXPECT_EQ(shown(report), known->second);
            }
        };
        // Counts the steps back, so that the same number leads forward again and the report ends
        // where it began. The saving that follows in work() relies on that.
        int steps = 0;
        for (; report.history().can(Way::Undo) && !HasFailure(); ++steps) {
            report.go(Way::Undo);
            expectState();
        }
        for (; steps > 0 && !HasFailure(); --steps) {
            report.go(Way::Redo);
            expectState();
        }
    }

    void work(unsigned seed) {
        // The copy is taken before the change, so both shops come from the same seed and differ
        // only by what change() does.
        grid::RandomShop shop(seed), later = shop;
        later.change();
        build(shop, "shop.mdc");
        build(later, "later.mdc");  // before any is open
        // Far more than the 25 steps below, so that the way back reaches the first state.
        const auto report = open(file("shop.mdc"), {.undoSteps = 100});
        // RandomWork draws from this same source, so the order of draws is part of what the seed
        // repeats.
        grid::RandomEdits edits(report->grid(), seed);
        std::string made;
        RandomWork others(*report, edits);
        std::map<std::string, std::string> states;
        // Six seeds in a row give three runs in Reporter mode and three in the mode that a report
        // opens with.
        if (seed % 2 == 0) report->setMode(grid::Mode::Reporter);
        // The checks use EXPECT and go on after a failure. This asks whether one has failed, adds
        // the steps so far and the shop to the output, and tells the caller to stop.
        const auto isWrong = [&](const std::string& what) {
            if (HasFailure()) {
                ADD_FAILURE() << what << ", seed " << seed << made << "\n" << shop.text();
                ADD_FAILURE() << text(*report);
            }
            return HasFailure();
        };
        try {
            for (int step = 0; step < 25; ++step) {
                if (edits.below(4) == 0) {
                    others.make();
                    made += "\n  " + others.made();
                } else {
                    // Must exist before the edit. When it goes out of scope without done(), the
                    // edit does not count as a step.
                    grid::Change change(report->grid(), grid::UndoText::AddCategory);
                    const grid::Outcome outcome = edits.make();
                    made += "\n  " + edits.made();
                    // The product is taken in 64 bits, so that a huge grid is compared by its true
                    // size.
                    if (outcome == grid::Outcome::Done &&
                        size(*report, AxisId::Rows) * std::int64_t{size(*report, AxisId::Columns)} <= MostCells)
                        change.done();
                }
                // Recorded before the checks, under the key that expectSteps() will look for.
                states[report->history().present()] = shown(*report);
                expectPlainCells(*report, shop);
                expectSubsets(*report);
                if (isWrong("cells")) return;
            }
            expectSteps(*report, states);
            if (isWrong("steps")) return;
            for (const char* name : {"any.qmx", "any.qmr"}) {
                report->save(file(name));
                const auto again = open(file(name));
                // Subsets search again, by the values of this moment.
                if (!report->grid().state().sets.empty() && !report->queries().valueFilters().empty()) continue;
                // In an archive subsets are filled last, when the current place may have gone.
                if (name == std::string("any.qmx")) {
                    EXPECT_EQ(shown(*again), shown(*report));
                }
                EXPECT_EQ(text(*again), text(*report)) << name;
            }
            if (isWrong("files")) return;

            // The new cube takes the place of the old one under the same name, and shop follows,
            // so that PlainCells adds up the new rows. The saved files still come from the old
            // cube with its other ids.
            std::filesystem::rename(file("later.mdc"), file("shop.mdc"));
            shop = later;
            for (const char* name : {"any.qmx", "any.qmr"}) {
                const auto later = open(file(name));
                expectPlainCells(*later, shop);
            }
            if (isWrong("files on another day")) return;
            // The open report moves to the new cube as well. Its earlier states were made on the
            // old one, yet each must add up over the new rows.
            report->refreshFromCube();
            expectPlainCells(*report, shop);
            if (isWrong("another day")) return;
            while (report->history().can(Way::Undo)) {
                report->go(Way::Undo);
                expectPlainCells(*report, shop);
                if (isWrong("the day before")) return;
            }
            while (report->history().can(Way::Redo)) report->go(Way::Redo);
            expectPlainCells(*report, shop);
            if (isWrong("and back")) return;
        } catch (const std::exception& error) {
            // The step that threw is not in the list yet, as its name is added after it returns,
            // so both sources are asked here.
            ADD_FAILURE() << edits.made() << others.made() << ": " << error.what();
            isWrong("exception");
        }
    }

  private:
    QmdsId firstId_ = 10;
};

TEST_F(RandomReports, AreRight) {
    // Seed 0 covers 0 to 5, seed 1 covers 6 to 11, so different seeds of the test program never
    // repeat a run.
    const unsigned first = 6u * GTEST_FLAG_GET(random_seed);  // others: --gtest_random_seed=<number>
    for (unsigned seed = first; seed < first + 6 && !HasFailure(); ++seed) work(seed);
}

}  // namespace
}  // namespace report
