// What calculated members of a report cost beside the data server's work: making the programs of 10,000 cells, and a
// running total over ten times the rows. An argument names a cube file, which is built when it isn't there.
#include "bench/salescube.h"
#include "client/formats/calculations/calculator.h"

namespace {

using namespace bench;
using Operation = grid::CalculationRequest::Operation;

// So many products on the rows, years on the columns.
class Report {
  public:
    // The members are set up in the order they are declared, so the grid gets a finished host_ and
    // the calculator a finished grid. The calculator is handed to the grid before the first edit,
    // and the mode is set before anything is put on the axes.
    Report(cube::Cube& cube, unsigned rows) : grid(cube, host_), calculator(grid) {
        grid.use(calculator);
        grid.fillByDefault();
        change([&](grid::Editor& editor) { return editor.setMode(grid::Mode::Reporter); });
        for (const auto& [axis, ids] : {std::pair{grid::AxisId::Rows, idsFrom(FirstProduct, rows)},
                                        {grid::AxisId::Columns, idsFrom(FirstYear, 5)}})
            change([&, axis = axis, ids = ids](grid::Editor& editor) {
                return editor.insert({axis, -1, 0}, ids, grid::Insert::Replace);
            });
    }
    // Adds one calculated column behind the last one and returns its position. The position of the
    // last column is read before the edit, as the edit moves it: with five years last is 4 and the
    // first call returns 5, the next one 6. The operands come as positions and are turned into
    // member references before the edit.
    grid::Position addColumn(Operation operation, std::vector<grid::Position> columns) {
        grid::CalculationRequest request;
        request.operation = operation;
        const grid::Axis& axis = grid.axis(grid::AxisId::Columns);
        for (const grid::Position column : columns) request.members.push_back({axis.id(), axis.at(column, 0)});
        const grid::Position last = axis.count() - 1;
        change([&](grid::Editor& editor) { return editor.addCalculated({axis.id(), last, 0}, request); });
        return last + 1;
    }

  private:
    template <class Edit>
    void change(Edit&& edit) {
        // The change is opened before the grid is asked for its editor and closed after the edit.
        // The condition passed to must is the failure: it is true for any outcome but Done.
        grid::Change change(grid, grid::UndoText::DrillDown);
        must(edit(grid.edit()) != grid::Outcome::Done, "edit");
        change.done();
    }
    // Declared ahead of the grid, which is built with it, and so also destroyed after it.
    grid::Host host_;

  public:
    grid::Grid grid;
    formats::Calculator calculator;
};

void comparePrograms(cube::Cube& cube) {
    constexpr unsigned rows = 1'000, columns = 10;
    Report report(cube, rows);
    grid::Position first = 0;
    for (unsigned i = 0; i < columns; ++i) {
        // The remainder keeps year + 1 within the five years: i = 3 divides with columns 4 and 3,
        // and i = 4 starts again with 1 and 0. Pairs therefore repeat, but each call still makes a
        // column of its own, at 5 to 14.
        const auto year = static_cast<grid::Position>(i % 4);
        const grid::Position added = report.addColumn(Operation::Divide, {year + 1, year});
        if (i == 0) first = added;
    }
    std::vector<std::uint8_t> programs;
    const auto make = [&] {
        // Clearing keeps the vector's memory, so the measured rounds need not grow it again as the
        // first one did.
        programs.clear();
        for (grid::Position row = 0; row < static_cast<grid::Position>(rows); ++row)
            for (grid::Position column = first; column < first + static_cast<grid::Position>(columns); ++column)
                must(report.calculator.program(row, column, -1, programs) != grid::CellProgram::Program, "program");
    };
    // One round goes ahead of the measuring, because the request below needs finished programs. It
    // takes a copy of them, as each later round of make empties and refills the original.
    make();
    const auto ask = [&, all = programs] { cube.values(all, rows * columns); };
    const auto [making, asking] = medianSecondsOfBoth(make, ask, 5);
    printRatio("programs of 10,000 cells", making, "the data server", asking);
}

void compareTotals(cube::Cube& cube) {
    Report few(cube, 100), many(cube, 1'000);
    const auto read = [](Report& report, grid::Position column) {
        return [&report, column] {
            // Without this a round could start from what the calculator kept of the round before,
            // and the total would not be worked out again.
            report.calculator.forget();
            // Both ends of the range are included: 1,000 rows give last = 999 and room for 1,000
            // values.
            const grid::Position last = report.grid.axis(grid::AxisId::Rows).count() - 1;
            std::vector<QmdsValue> values(static_cast<std::size_t>(last) + 1);
            report.grid.cells().read({0, last}, {column, column}, values);
        };
    };
    const grid::Position fewColumn = few.addColumn(Operation::Accumulate, {0});
    const grid::Position manyColumn = many.addColumn(Operation::Accumulate, {0});
    // The larger report goes first to match the order of the names on the left. With ten times the
    // rows, a ratio near 10 means that the cost grows in line with them, and a much higher one
    // that it grows faster.
    const auto [large, small] = medianSecondsOfBoth(read(many, manyColumn), read(few, fewColumn), 9);
    printRatio("a running total over 1,000 rows", large, "over 100 rows", small);
}

}  // namespace

int main(int argc, char** argv) {
    const CubePath file(argc, argv, "bench_calculatedcells.mdc");
    constexpr std::size_t rows = 200'000;
    // A file that is already there is taken as it is, whatever number of rows it was built with.
    if (!std::filesystem::exists(file.path)) buildSalesCube(file.path, Insertion::Single, rows);
    const cube::DataServer server;
    cube::Cube cube(server, {.source = file.path});
    comparePrograms(cube);
    compareTotals(cube);
}
