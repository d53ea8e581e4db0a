// How large the user made the tiles of charts, by the depth of their headings. Legends and headings of charts read it.
#pragma once

#include <cstdint>
#include <map>

#include <pugixml.hpp>

namespace page {

struct TileExtents {
    using Extents = std::map<std::uint32_t, std::uint32_t>;
    Extents rows, columns, squareColumns;

    // As "CompoundExtentList" elements, none for an empty one.
    void write(pugi::xml_node layout) const;
    void read(pugi::xml_node layout);
    bool operator==(const TileExtents&) const = default;
};

}  // namespace page
