// How long single cells and whole crosstabs of the benchmark rows take, with everything in memory: run it with
// bench/compare. An argument names a cube file, which is built when it isn't there and kept.
#include "bench/salescube.h"

int main(int count, char** arguments) {
    using namespace bench;
    const CubePath file(count, arguments, "bench_cells.mdc");
    SalesCube cube(file.path);
    const double value = cube.cell({FirstMonth + 26, FirstLine + 4, FirstRegion + 2, Revenue, 0});
    // Each cell is new, or its value would only be looked up; its categories were all asked for before.
    const auto newCells = [&cube](QmdsId date, QmdsId product, QmdsId store) {
        const unsigned dates = date == FirstYear ? 5 : 10;
        const auto cell = [&](unsigned i, unsigned j, unsigned k) {
            cube.cell({date + i % dates, product + j, store + k, Revenue, 0});
        };
        for (unsigned i = 0; i < 10; ++i) cell(i, i, i);
        return medianSeconds(
            [&, next = 0u]() mutable {
                ++next;
                cell(next % 10, next / 10 % 10, (next + 1) % 10);
            },
            85);
    };
    tell("cell", newCells(FirstMonth, FirstLine, FirstRegion), value);
    tell("top-cell", newCells(FirstYear, FirstLine, FirstRegion));
    tell("deep-cell", newCells(FirstDay + 800, FirstProduct, FirstStore));
    cube.tellCrosstabs();
}
