// Splits a stretch of an axis into full products of categories, which the cube answers as vectors, and all other
// positions.
#pragma once

#include <cstdint>
#include <vector>

#include "client/grid/axis.h"
#include "client/grid/terms.h"

namespace grid {

// One list of ids for each coordinate. The positions take all their combinations, the last list varying fastest.
struct Product {
    std::vector<std::vector<QmdsId>> lists;
    std::vector<std::uint32_t> positions;  // counted from the beginning of the stretch
};

struct BlockPlan {
    std::vector<Product> products;
    std::vector<std::uint32_t> others;  // where a member is no plain category
};

BlockPlan planBlock(const Axis& axis, Span positions, List list);

// The coordinates of one position; empty where a member is no plain category.
std::vector<QmdsId> coordinatesAt(const Axis& axis, Position position, List list);

}  // namespace grid
