// What a spreadsheet program gets when a part of a report is copied: headings, and plain numbers with the region's
// decimal sign, so that it can go on calculating. Tabs stand between cells.
#pragma once

#include <string>

#include "client/grid/terms.h"

namespace grid {
class Grid;
class Selection;
}  // namespace grid
namespace support {
class Region;
}

namespace actions {

struct Cell {
    grid::Position row, column;
};
std::string copyText(const grid::Grid& grid, Cell cell, const support::Region& region);
// The selected rows and columns; all of them on an axis on which none is selected. It throws what the cube throws.
std::string copyText(const grid::Grid& grid, const grid::Selection& selection, const support::Region& region);

}  // namespace actions
