/*
 * Gives equal sets of categories one id, and thins out lists by the links between categories.
 */
#include "dataserver/local/engine/rollupgroups.h"

#include <algorithm>

#include "dataserver/local/context.h"
#include "dataserver/util/uppermost.h"

namespace local {

std::uint32_t RollupGroups::idOf(RollupGroup group) {
    // Sorted and without repeats, {7, 3, 7} and {3, 7} compare equal and share an id.
    std::ranges::sort(group.members);
    const auto [first, last] = std::ranges::unique(group.members);
    group.members.erase(first, last);
    const auto found = std::ranges::find(groups_, group);
    // Taken before push_back, which may invalidate the iterator. For a new group it is the old
    // size, so the third one gets 0xE0000002.
    const auto place = static_cast<std::uint32_t>(found - groups_.begin());
    if (found == groups_.end()) groups_.push_back(std::move(group));
    return FirstId + place;
}

Result<> keepUpper(CubeConnection& cube, std::vector<std::uint32_t>& members) {
    return qmds::keepUppermost(members, [&](std::uint32_t id) -> Result<std::vector<std::uint32_t>> {
        const auto category = TRY(cube.categories.get(id));
        // Alternate links count where there is no main one.
        return cube.links.parents(category, category.parents > 0 ? Link::Main : Link::Alternate);
    });
}

}  // namespace local
