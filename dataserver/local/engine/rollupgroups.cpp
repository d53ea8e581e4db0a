#include "dataserver/local/engine/rollupgroups.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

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

namespace {

// Whether some categories lie below others of a list. Each category on the ways up is looked at once.
class CoverTest {
  public:
    CoverTest(CubeConnection& cube, const std::vector<std::uint32_t>& members)
        : cube_(cube), members_(members.begin(), members.end()) {}

    Result<bool> isCovered(std::uint32_t id) {
        const auto [known, isNew] = known_.try_emplace(id, false);
        if (!isNew) return known->second;
        auto category = cube_.categories.get(id);
        if (!category) return failed(category);
        // Alternate links count where there is no main one.
        auto parents = cube_.links.parents(*category, category->parents > 0 ? Link::Main : Link::Alternate);
        if (!parents) return failed(parents);
        for (const std::uint32_t parent : *parents) {
            auto covered = members_.contains(parent) ? Result<bool>(true) : isCovered(parent);
            if (!covered) return covered;
            if (*covered) return known_[id] = true;
        }
        return false;
    }

  private:
    CubeConnection& cube_;
    std::unordered_set<std::uint32_t> members_;
    std::unordered_map<std::uint32_t, bool> known_;
};

}  // namespace

Result<> keepUpper(CubeConnection& cube, std::vector<std::uint32_t>& members) {
    CoverTest test(cube, members);
    std::vector<std::uint32_t> upper;
    for (const std::uint32_t member : members) {
        auto covered = test.isCovered(member);
        if (!covered) return failed(covered);
        if (!*covered) upper.push_back(member);
    }
    members = std::move(upper);
    return {};
}

}  // namespace local
