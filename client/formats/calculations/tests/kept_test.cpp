// Figures that were read once are kept. Whatever is done to a report, what is shown must be what the cube would say
// now.
#include <random>

#include "client/formats/calculations/calculator.h"
#include "client/grid/tests/gridfixture.h"
#include "client/grid/valuetext.h"

namespace formats {
namespace {

using grid::AxisId;
using grid::CalculationRequest;
using grid::Editor;
using grid::Grid;
using grid::Outcome;
using grid::Position;

// Makes random edits, many of them pointless or impossible, and leaves it to the returned Outcome
// to tell which were carried out.
class KeptTest : public grid::GridTest {
  protected:
    // Gives 0 to count - 1; count must be positive, since it is the divisor.
    int below(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }

    Outcome edit(Grid& grid) {
        // The third axis is picked once in eight draws, the first two share the rest.
        const AxisId axis = grid::allAxes[below(8) == 0 ? 2 : below(2)];
        const grid::Axis& there = grid.axis(axis);
        // The position may be one past the last member, and below(3) in the next line may pass the
        // end of a short axis, so edits also meet places without a member.
        const grid::Place place{axis, below(there.count() + 1), below(2)};
        const grid::MemberRef member{axis, there.at(place.position, 0)}, other{axis, there.at(below(3), 0)};
        Editor& editor = grid.edit();
        // Settings take two of the sixteen draws and calculations the last three; the other edits
        // have one each.
        switch (below(16)) {
            case 0:
                return editor.drillDown(place);
            case 1:
                return editor.drillUp(place);
            case 2:
                return editor.remove({&member, 1});
            case 3:
                return editor.hide({&member, 1});
            case 4:
                return editor.unhide(axis);
            case 5:
                return editor.swapAxes(AxisId::Rows, AxisId::Columns);
            case 6:
                // The count runs from -1 to 2, so zero and a negative count are tried too.
                return editor.rank(place, {.sortOrder = grid::SortOrder(below(3)), .count = below(4) - 1});
            case 7:
                return editor.forecast(grid::ForecastMethod::Trend, below(3));
            case 8:
                // Starts at 1, so unlike rank() above it does not draw the sort order with value
                // 0.
                return editor.sort(axis, {grid::SortBy(below(2)), grid::SortOrder(1 + below(2))});
            case 9: {
                constexpr QmdsId categories[] = {salescube::AllProducts, salescube::Drinks, salescube::AllYears,
                                                 salescube::AllMeasures};
                return editor.insert(place, {&categories[below(4)], 1}, grid::Insert(1 << below(7)));
            }
            case 10:
                return below(4) == 0 ? editor.setMode(grid.mode() == grid::Mode::Explorer ? grid::Mode::Reporter
                                                                                          : grid::Mode::Explorer)
                                     : editor.setPrecedence(member, below(2) == 0);
            case 11:
            case 12: {
                grid::Settings settings = grid.settings();
                // Modes are single bits, hence the shift. The directions below take 0 to 3:
                // neither bit, either one, or both.
                settings.valueMode = below(2) == 0 ? grid::ValueMode::Values : grid::ValueMode(1 << below(6));
                settings.shares = grid::Directions(below(4));
                settings.suppress = grid::Directions(below(4));
                grid.set(settings);
                return Outcome::Done;
            }
            default: {
                CalculationRequest request;
                request.operation = CalculationRequest::Operation(1 << below(16));
                request.members = {member, other};
                // A third of the requests have one member only, whatever the operation.
                if (below(3) == 0) request.members.pop_back();
                request.eachAlone = below(3) == 0;
                request.ofSubtotals = below(3) == 0;
                return editor.addCalculated(place, request);
            }
        }
    }

    static void fetch(Grid& grid) {
        // Ranges include both ends, so the last index is count - 1.
        grid.cells().fetch({0, grid.axis(AxisId::Rows).count() - 1}, {0, grid.axis(AxisId::Columns).count() - 1});
    }

  private:
    // Every choice comes from this one generator, so an added or removed draw changes all the
    // edits after it.
    std::mt19937 random_{7};
};

TEST_F(KeptTest, FiguresAreStillRight) {
    Calculator calculator(report());
    report().use(calculator);
    Grid& grid = report();
    pugi::xml_document start;
    grid.writeUndo(start);
    for (int round = 0; round < 4000; ++round) {
        // Rounds 0, 12, 24 and so on begin from the starting report, so at most twelve edits pile
        // up.
        if (round % 12 == 0) grid.read(start);
        // Figures must have been read before the edit, or there would be no old ones that it could
        // wrongly leave in place.
        fetch(grid);
        pugi::xml_document before;
        grid.writeUndo(before);
        // Kept only for the failure message, which shows the report before and after the edit.
        const std::string was = text(grid);
        {
            grid::Change change(grid, grid::UndoText::AddCategory);
            if (edit(grid) != Outcome::Done) continue;
            const Position rows = grid.axis(AxisId::Rows).count(), columns = grid.axis(AxisId::Columns).count();
            // Limits the work of a round: 20 by 15 cells are still compared, 19 by 16 are not.
            // These rounds leave without done().
            if (rows * columns == 0 || rows * columns > 300) continue;
            change.done();
        }
        fetch(grid);
        // Counted afresh, now that the change is closed.
        const Position rows = grid.axis(AxisId::Rows).count(), columns = grid.axis(AxisId::Columns).count();
        if (rows * columns == 0) continue;
        // Laid out row by row: with 4 columns, row 2 and column 1 are at index 9.
        std::vector<QmdsValue> values(static_cast<std::size_t>(rows) * columns);
        grid.cells().read({0, rows - 1}, {0, columns - 1}, values);
        // Compares the texts a reader would see, not the raw values, and stops at the first cell
        // that differs.
        for (Position row = 0; row < rows; ++row)
            for (Position column = 0; column < columns; ++column)
                ASSERT_EQ(grid::valueText(grid.cells().value(row, column)),
                          grid::valueText(values[row * columns + column]))
                    << "round " << round << " at " << row << " " << column << "\n"
                    << was << "\n"
                    << text(grid);
    }
}

}  // namespace
}  // namespace formats
