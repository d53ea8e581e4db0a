// Random edits of both kinds of report: values are the cube's own, undo brings everything back, and what was read is
// written as it was.
#include <random>

#include "client/grid/tests/gridfixture.h"
#include "client/grid/valuetext.h"

namespace grid {
namespace {

class EditsTest : public GridTest {
  protected:
    int below(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }
    AxisId anyAxis() { return allAxes[below(3)]; }
    Place anyPlace(const Grid& grid) {
        const AxisId axis = anyAxis();
        const Position position = below(grid.axis(axis).count() + 2) - 1;
        return {axis, position, below(std::max(1, grid.axis(axis).levels(position)))};
    }
    MemberRef anyMember(const Grid& grid) {
        const Place place = anyPlace(grid);
        return {place.axis, grid.axis(place.axis).at(place.position, place.level)};
    }

    Outcome edit(Grid& grid) {
        constexpr QmdsId categories[] = {salescube::AllProducts, salescube::Drinks,   salescube::Tea,
                                         salescube::Bread,       salescube::AllYears, salescube::Year2024,
                                         salescube::Sales,       salescube::Costs};
        Editor& editor = grid.edit();
        const MemberRef member = anyMember(grid);
        const Place place = anyPlace(grid);
        switch (below(26)) {
            case 0:
            case 1:
            case 2: {
                const std::vector<QmdsId> some = {categories[below(8)], categories[below(8)]};
                return editor.insert(
                    place, std::span(some).first(1 + below(2)), Insert(1 << below(7)),
                    {AddOptions::Which(below(3)), below(4) == 0 ? AddOptions::How::Levels : AddOptions::How::Each});
            }
            case 3:
            case 4:
                return editor.drillDown(place);
            case 5:
                return editor.drillUp(place);
            case 6:
                return editor.remove({&member, 1});
            case 7:
                return editor.removeLevel(place.axis, place.level);
            case 8:
                return editor.swapAxes(anyAxis(), anyAxis());
            case 9:
                return editor.moveGroup(place, anyPlace(grid));
            case 10:
                return editor.setMode(grid.mode() == Mode::Explorer ? Mode::Reporter : Mode::Explorer);
            case 11:
                return editor.hide({&member, 1});
            case 12:
                return editor.unhide(place.axis);
            case 13:
                return editor.showSummary(place.axis, place.level, below(2) == 0);
            case 14:
                return editor.rename(member, "Name " + std::to_string(below(9)));
            case 15:
                return editor.setFormat({&member, 1}, FormatBit | static_cast<FormatId>(below(9)));
            case 16:
                return editor.setExtent({&member, 1}, below(99));
            case 17:
                return editor.insertBlanks({&member, 1});
            case 18:
                return editor.move({&member, 1}, place, Insert(1 << below(7)));
            case 19:
            case 20: {
                const Axis& other = grid.axis(place.axis == AxisId::Rows ? AxisId::Columns : AxisId::Rows);
                const PoolNumber decider = other.expression(other.at(below(other.count() + 1), 0));
                return editor.sort(place.axis, {SortBy(below(3)), SortOrder(1 + below(2)), decider, below(2) == 0});
            }
            case 21:
                return editor.rank(place, {.sortOrder = SortOrder(below(3)), .count = below(4) - 1});
            case 22:
                return editor.forecast(ForecastMethod::Trend, below(3));
            case 23:
                return editor.choose(categories[below(8)]);
            default: {
                Settings settings = grid.settings();
                settings.suppress = Directions(below(4));
                settings.shares = below(3) == 0 ? Directions(below(4)) : Directions::None;
                settings.showSummary = static_cast<std::uint8_t>(below(8));
                grid.set(settings);
                return Outcome::Done;
            }
        }
    }

    // Each cell against the same question to the cube, asked on its own.
    void checkCells(Grid& grid) {
        const Axis &rows = grid.axis(AxisId::Rows), &columns = grid.axis(AxisId::Columns),
                   &layers = grid.axis(AxisId::Layers);
        if (rows.count() * columns.count() == 0) return;
        std::vector<QmdsValue> values(rows.count() * columns.count());
        grid.cells().read({0, rows.count() - 1}, {0, columns.count() - 1}, values);
        auto value = values.begin();
        for (Position row = 0; row < rows.count(); ++row)
            for (Position column = 0; column < columns.count(); ++column, ++value) {
                std::vector<QmdsId> ids;
                for (const auto& [axis, position] :
                     {std::pair{&layers, grid.current(AxisId::Layers).position}, {&rows, row}, {&columns, column}})
                    for (int level = axis->outermost(position); level >= 0; --level)
                        ids.push_back(axis->category(axis->at(position, level)));
                if (std::ranges::find(ids, 0u) != ids.end()) continue;  // a rank, a forecast or "Other"
                cube::Cube::Lists lists;
                for (const QmdsId& id : ids) lists.push_back({&id, 1});
                ASSERT_EQ(valueText(*value), valueText(sales().values(lists)[0])) << row << " " << column;
            }
    }

    // Everything that a user sees or that a file keeps.
    std::string all(Grid& grid) { return text(grid) + stored(grid); }

  private:
    std::mt19937 random_{5};
};

TEST_F(EditsTest, AreRightAndCanBeUndone) {
    Grid& grid = report();
    pugi::xml_document start;
    grid.writeUndo(start);
    int done = 0;
    for (int round = 0; round < 3000; ++round) {
        SCOPED_TRACE(round);
        if (round % 20 == 0) grid.read(start);
        pugi::xml_document before;
        grid.writeUndo(before);
        const std::string was = all(grid);
        host.hints.clear();
        host.changes.clear();
        {
            Change change(grid, UndoText::AddCategory);
            if (edit(grid) != Outcome::Done) {
                ASSERT_THAT(host.hints, testing::IsEmpty());
            } else if (grid.axis(AxisId::Rows).count() * grid.axis(AxisId::Columns).count() <= 400) {
                change.done();
                ++done;
                ASSERT_EQ(host.changes.size(), 1);
            }
        }
        if (host.changes.empty()) {
            ASSERT_EQ(all(grid), was);
            continue;
        }
        ASSERT_NO_FATAL_FAILURE(checkCells(grid));
        const std::string is = all(grid);
        pugi::xml_document after;
        grid.writeUndo(after);
        grid.read(before);
        ASSERT_EQ(all(grid), was);
        grid.read(after);
        ASSERT_EQ(all(grid), is);
    }
    EXPECT_GT(done, 500);
}

}  // namespace
}  // namespace grid
