// One cell: a measure and its coordinates. Sub-cells, which calculations and rollups need, are changed copies.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "dataserver/local/errors.h"
#include "dataserver/local/records/categories.h"
#include "dataserver/local/records/storedrecords.h"

namespace local {

class CubeConnection;

struct Coordinate {
    CategoryRecord category;    // of a rollup group: id, dimension and partition
    std::size_t dimension = 0;  // place in the cube's table
    bool isGroup = false;
    bool spansPartitions = false;
    bool ownRows = false;  // only the rows filed at the category itself, not those below

    std::uint32_t id() const { return category.id; }
    bool isCalculated() const;
    bool isSpecial() const { return isGroup || local::isSpecial(category); }
    bool isLeaf() const { return ownRows || (!isGroup && category.children == 0); }
};

struct CellRequest {
    static constexpr std::size_t NoMeasure = SIZE_MAX;

    std::size_t measure = NoMeasure;  // place in the cube's table
    std::vector<Coordinate> coordinates;
    std::uint32_t currency = 0;  // in which amounts of money are shown; 0: as they are stored

    // The coordinate on a dimension; null when it isn't named. With two of them, the first.
    Coordinate* on(std::size_t dimension);
};

// Looks up a category or rollup group.
Result<Coordinate> coordinateOf(CubeConnection& cube, std::uint32_t id);

// Whether everything at `lower` is at `upper`, too.
Result<bool> covers(CubeConnection& cube, const Coordinate& upper, const Coordinate& lower);

// Makes a request fit to be computed. Of two coordinates on a dimension that lie above one another the lower one stays;
// each dimension that isn't named gets its root as the user class sees it. False: the cell is missing.
Result<bool> prepare(CubeConnection& cube, CellRequest& request);

// Which partition holds the rows of the coordinates, or RowQuery::AllDetails; nothing when no row can lie at all of
// them.
std::optional<std::uint16_t> partitionOf(std::span<const Coordinate> coordinates);

}  // namespace local
