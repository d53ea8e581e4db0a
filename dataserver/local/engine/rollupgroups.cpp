#include "dataserver/local/engine/rollupgroups.h"

#include <algorithm>

#include "dataserver/local/context.h"

namespace local {

std::uint32_t RollupGroups::idOf(RollupGroup group) {
    std::ranges::sort(group.members);
    const auto [first, last] = std::ranges::unique(group.members);
    group.members.erase(first, last);
    const auto found = std::ranges::find(groups_, group);
    const auto place = static_cast<std::uint32_t>(found - groups_.begin());
    if (found == groups_.end()) groups_.push_back(std::move(group));
    return FirstId + place;
}

Result<> keepUpper(CubeConnection& cube, std::vector<std::uint32_t>& members) {
    const std::vector<std::uint32_t> all = members;
    members.clear();
    for (const std::uint32_t member : all) {
        bool covered = false;
        for (std::size_t i = 0; i < all.size() && !covered; ++i) {
            if (all[i] == member) continue;
            auto below = cube.links.isBelowByAnyLink(all[i], member);
            if (!below) return failed(below);
            covered = *below;
        }
        if (!covered) members.push_back(member);
    }
    return {};
}

}  // namespace local
