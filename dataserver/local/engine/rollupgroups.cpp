#include "dataserver/local/engine/rollupgroups.h"

#include <algorithm>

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

}  // namespace local
