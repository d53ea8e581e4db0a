// What a drop on the dimension map does. The outline during a drag and the change of the model both follow from it.
#pragma once

#include <optional>

#include "builder/windows/views/map/maplayout.h"

namespace windows {

// What is dragged over the map. A column of a source becomes a new dimension or level, an offered dimension a new one
// behind the others; all else moves.
struct Dragged {
    enum Kind { Column, Dimension, Level, Offered };
    Kind kind = Column;
    std::uint32_t id = 0;
    std::string name{};
};

struct MapDrop {
    enum class Path { Given, First, Last };

    bool dimension = false;  // it takes its place among the columns, and is else a level
    int column = -1;      // the place that the dimension takes, or where the level lies; all by places in the contents
    bool behind = false;  // a level: below `level`, not above it; a dimension: it comes from the left
    int level = -1;       // -1: the level comes below all others of the first drill path
    int path = -1;        // on this drill path alone; -1: on all that pass `level`
    // A drill path of its own, beside all others, which it meets at `level`.
    Path own = Path::Given;
    bool operator==(const MapDrop&) const = default;
};

// None: it is refused there, or nothing would change.
std::optional<MapDrop> dropFor(const MapContents& contents, const MapPlace& place, const Dragged& dragged);

// Where it would land: a frame, or a bar between two places.
struct MapOutline {
    QRect place{};
    bool bar = false;
    bool operator==(const MapOutline&) const = default;
};
MapOutline outlineOf(const MapLayout& layout, const MapDrop& drop);

}  // namespace windows
