// How a report's cells and headings came about, in words, for the window that explains them; and what the status bar
// says of the current place.
#pragma once

#include <optional>
#include <string>

#include "client/grid/terms.h"

namespace report {

class Report;

struct Explanation {
    std::string title, text;
};

// Positions of the current lists. Nothing for a place that isn't there. They throw what the cube throws.
std::optional<Explanation> explainCell(const Report& report, grid::Position row, grid::Position column,
                                       grid::Position layer = grid::NoPosition);
std::optional<Explanation> explainCategory(const Report& report, grid::Place place);
// The cell at the current place, else the current row's or column's heading.
std::optional<Explanation> explainCurrent(const Report& report);

// "1,234.50  (Notebooks.2024)"; empty when nothing is current.
std::string currentPlaceText(const Report& report);

}  // namespace report
