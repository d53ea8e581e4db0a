// Random edits of both kinds of report: values are the cube's own, undo brings everything back, and what was read is
// written as it was.
#include "client/grid/tests/gridfixture.h"
#include "client/grid/tests/randomedits.h"
#include "client/grid/valuetext.h"

namespace grid {
namespace {

class EditsTest : public GridTest {
  protected:
    // Each cell against the same question to the cube, asked on its own.
    void checkCells(Grid& grid) {
        const Axis &rows = grid.axis(AxisId::Rows), &columns = grid.axis(AxisId::Columns),
                   &layers = grid.axis(AxisId::Layers);
        if (rows.count() * columns.count() == 0 || grid.settings().valueMode != ValueMode::Values) return;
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
};

TEST_F(EditsTest, AreRightAndCanBeUndone) {
    Grid& grid = report();
    pugi::xml_document start;
    grid.writeUndo(start);
    RandomEdits edits(grid, GTEST_FLAG_GET(random_seed));  // others: --gtest_random_seed=<number>
    int done = 0;
    for (int round = 0; round < 3000; ++round) {
        SCOPED_TRACE(edits.made());
        if (round % 20 == 0) grid.read(start);
        pugi::xml_document before;
        grid.writeUndo(before);
        const std::string was = all(grid);
        host.hints.clear();
        host.changes.clear();
        {
            Change change(grid, UndoText::AddCategory);
            if (edits.make() != Outcome::Done) {
                ASSERT_THAT(host.hints, testing::IsEmpty()) << edits.made();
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
