/*
 * Serves the places of an axis as a flat list. Row numbers are positions plus one, so 3 positions
 * give the rows 1, 2 and 3.
 */
#include "client/windows/dialogs/placelist.h"

#include <numeric>

namespace windows {

std::vector<desktop::RowId> PlaceList::children(desktop::RowId parent) {
    if (parent != desktop::Root) return {};
    std::vector<desktop::RowId> rows(axis_.count());
    std::iota(rows.begin(), rows.end(), row(0));
    return rows;
}

desktop::Look PlaceList::look(desktop::RowId row, int) {
    const grid::Position place = position(row);
    // A refused place keeps its row, so rows and positions stay in step.
    if (!canChoose(place)) return {.text = choice_.refusal, .quiet = true};
    return {.text = axis_.fullLabel(place)};
}

bool PlaceList::canChoose(grid::Position position) const {
    return position >= 0 && position < axis_.count() &&
           (choice_.canChoose == nullptr || choice_.canChoose(axis_, position));
}

}  // namespace windows
