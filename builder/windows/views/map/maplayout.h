// Where everything stands on a dimension map.
//
// Each dimension is a column as wide as it needs. Its levels stand below each other, drill paths side by side; where
// paths meet, the level spans all of them. Coordinates begin below the headings: these have negative ones.
#pragma once

#include <functional>

#include <QRect>

#include "builder/windows/views/map/mapcontents.h"

namespace windows {

// All sizes follow from the font. They are told for lines that are 17 pixels high.
struct MapMeasures {
    enum class Text { Heading, Level, Italic };
    int line = 17;
    std::function<int(const std::string& text, Text font)> width{};  // of one line
    std::function<int(std::uint32_t dimension)> columnWidth{};       // that the user has chosen; 0: none

    int scaled(int pixels) const { return (pixels * line + 8) / 17; }
};

struct MapBox {
    QRect place{};
    int level = -1;  // -1: a path that begins at a level of other paths
    int path = -1;   // the first one that passes here
    int below = -1;  // the box below
    bool top = false;
};

struct MapLayout {
    struct Column {
        int left = 0, width = 0, bottom = 0;
        std::vector<MapBox> boxes{};
        const MapBox* boxOf(int level) const;
    };
    int line = 17;
    int headings = 0, row = 0;  // heights
    int width = 0, height = 0;
    std::vector<Column> columns{};

    QRect heading(int column) const { return {columns[column].left, -headings, columns[column].width, headings}; }
    int scaled(int pixels) const { return MapMeasures{.line = line}.scaled(pixels); }
};

MapLayout layOut(const MapContents& contents, const MapMeasures& measures);

// A place on the map, as precisely as drops need it: the edges and corners of a level's box mean something else than
// its middle.
struct MapPlace {
    enum Zone { Outside, Heading, BehindHeadings, Space, Inside, TopLeft, TopRight, Left, Right, Top, Bottom };
    Zone zone = Outside;
    int column = -1;
    int box = -1;               // in the column's layout; all below: in the column's contents
    int level = -1, path = -1;  // without a level: where a path begins that has none of its own
    int next = -1;              // the level below
};
MapPlace placeAt(const MapLayout& layout, QPoint where);

// The box of an item, by places: without a box the heading.
struct MapSpot {
    int column = -1, box = -1;
    explicit operator bool() const { return column >= 0; }
    bool operator==(const MapSpot&) const = default;
};
MapSpot spotOf(const MapContents& contents, const MapLayout& layout, const MapItem& item);
MapItem itemAt(const MapContents& contents, const MapLayout& layout, MapSpot spot);
QRect rectOf(const MapLayout& layout, MapSpot spot);

}  // namespace windows
