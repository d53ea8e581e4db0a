// Opens a cube as a report and prints it with the numbers as the cube formats them, then what lies below its first row.
//
//   report FILE
#include <cstdio>
#include <exception>
#include <iostream>

#include "client/cube/cube.h"
#include "client/formats/celllooks.h"
#include "client/grid/grid.h"

namespace {

void drillDown(grid::Grid& report) {
    grid::Change change(report, grid::UndoText::DrillDown);
    if (report.edit().drillDown({grid::AxisId::Rows, 0, 0}) == grid::Outcome::Done) change.done();
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) {
        std::fprintf(stderr, "usage: report FILE\n");
        return 2;
    }
    try {
        const cube::DataServer server;
        cube::Cube cube(server, {.source = arguments[1]});
        grid::Host host;
        grid::Grid report(cube, host);
        formats::FormatList formats(cube);
        formats::CellLooks looks(report, formats, support::Region::user());
        report.use(looks);
        report.fillByDefault();
        report.writeText(std::cout);
        drillDown(report);
        std::cout << '\n';
        report.writeText(std::cout);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
