// Adds up the rows of a piece by their places on some axes, in one pass on all cores. Places lie side by side when they
// are few, else in hash tables: so the work grows with the rows, not with the places.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>

#include "dataserver/local/engine/cellaxis.h"
#include "dataserver/local/engine/selection.h"
#include "dataserver/local/engine/total.h"
#include "dataserver/local/errors.h"

namespace local {

// Numbers the combinations of places through: the axes' strides say how. Gives how many there are; nothing when numbers
// don't reach so far.
std::optional<std::uint64_t> numberPlaces(std::span<CellAxis> axes);

// Calls use(place, total, worker) once for each combination of places that has rows; several workers at once do it.
// Those of a place 0 may come, too. Axes must be numbered; their placeOf is used up. Interrupted when `goesOn` says so.
Result<> addUpByPlace(std::span<CellAxis> axes, Fold fold, const Selection& selection, const MeasureColumns& values,
                      const std::function<bool()>& goesOn,
                      const std::function<void(std::uint64_t place, const Total& total, unsigned worker)>& use);

}  // namespace local
