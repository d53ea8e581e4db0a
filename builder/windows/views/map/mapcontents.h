// What a dimension map shows, as plain values: a column for each dimension, with its levels and drill paths. It knows
// neither a model nor a window.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include <QRgb>

namespace windows {

// A box before the name, which the user can tick.
enum class MapTick : std::uint8_t { None, Off, Some, On };

struct MapLevel {
    std::uint32_t id = 0;
    std::string name{};
    std::string suffix{};  // shown behind the name, such as counts
    bool locked = false, manual = false;
    bool italic = false;
    MapTick tick = MapTick::None;
    bool grayed = false;  // can't be chosen
    QRgb colour = 0;      // its ground; 0: the usual one
    bool operator==(const MapLevel&) const = default;
};

// The levels from the top down, by their places in the column. Paths that meet go on together.
struct MapPath {
    std::uint32_t id = 0;
    std::vector<int> levels{};
    bool operator==(const MapPath&) const = default;
};

struct MapColumn {
    std::uint32_t id = 0;
    std::string name{};
    std::string suffix{};  // can begin further lines
    bool time = false, locked = false;
    MapTick tick = MapTick::None;
    QRgb colour = 0;
    std::vector<MapLevel> levels{};  // each once
    std::vector<MapPath> paths{};
    bool operator==(const MapColumn&) const = default;
};

struct MapContents {
    std::vector<MapColumn> columns{};
    bool operator==(const MapContents&) const = default;
};

// A thing on the map, by its ids: a dimension's heading, a level, or the beginning of a drill path that has no level of
// its own. It stays the same while the map changes.
struct MapItem {
    std::uint32_t dimension = 0, level = 0, path = 0;
    explicit operator bool() const { return dimension != 0; }
    bool isHeading() const { return dimension && !level && !path; }
    bool operator==(const MapItem&) const = default;
};

}  // namespace windows
