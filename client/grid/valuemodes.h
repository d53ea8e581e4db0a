// What each value mode divides a cell by: the same cell with other places replaced by their totals.
#pragma once

#include "client/grid/terms.h"
#include "client/grid/totals.h"

namespace grid {

struct Replaced {
    ValueMode mode;
    bool rows, columns, layer;
    TotalOf which;

    bool on(AxisId axis) const { return axis == AxisId::Rows ? rows : axis == AxisId::Columns ? columns : layer; }
};
const Replaced& replacedBy(ValueMode mode);  // any but Values

}  // namespace grid
