/*
 * Marks the root category of a dimension once rows may have several owners there, and reads that
 * mark back.
 */
#include "dataserver/local/records/sharedrows.h"

#include "dataserver/local/context.h"

namespace local {
namespace {

constexpr std::uint32_t SharesRows = 0x40000;  // among the link flags of a dimension's root

}  // namespace

Result<> noteSharedRows(CubeConnection& cube, std::uint32_t category) {
    const auto record = TRY(cube.categories.get(category));
    const DimensionEntry* dimension = cube.dimensions.find(record.dimension);
    // With one parent at most and no children, the rows pass to a single owner and no mark is
    // needed. One parent and three children do set it.
    if ((record.parents < 2 && record.children == 0) || !dimension || dimension->root == 0) return {};
    auto root = TRY(cube.categories.get(dimension->root));
    root.linkFlags |= SharesRows;
    return cube.categories.update(root);
}

Result<bool> sharesRows(CubeConnection& cube, const DimensionRecord& dimension) {
    if (dimension.root == 0) return false;
    const auto root = TRY(cube.categories.get(dimension.root));
    return (root.linkFlags & SharesRows) != 0;
}

}  // namespace local
