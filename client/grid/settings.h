// What a report's user has chosen for the grid as a whole.
#pragma once

#include "client/grid/terms.h"

namespace grid {

struct Settings {
    ValueMode valueMode = ValueMode::Values;
    Directions suppress = Directions::None;  // rows and columns without any value
    Directions shares = Directions::None;    // 80/20
    // What counts as empty for zero suppression.
    bool zeroIsEmpty = true;
    bool divisionByZeroIsEmpty = true;
    bool missingIsEmpty = true;
    bool overflowIsEmpty = true;

    bool automaticData = true;          // else only Grid::fetchNow() asks the cube
    bool calculatedCategories = false;  // the cube's own, in Explorer groups
    bool automaticExceptions = false;
    int sensitivity = 5;  // of automatic exceptions, 1 to 10
    // Which axes end in their total, in Explorer reports: bits of ShowSummary.
    enum ShowSummary : std::uint8_t { OnColumns = 1, OnLayers = 2, OnRows = 4 };
    std::uint8_t showSummary = OnColumns | OnLayers | OnRows;

    bool operator==(const Settings&) const = default;
};

}  // namespace grid
