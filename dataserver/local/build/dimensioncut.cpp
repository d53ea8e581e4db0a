/*
 * Finds how far below its root a dimension can be cut, and which categories then own rows. A walk
 * from the root builds one list of categories per step and keeps the children it met. The caller
 * first goes down to the cut it wants and then leaves categories out, since leaveOutThoseBelow
 * works on the current step and its marks aren't taken back. From that state owners() derives the
 * numbered owners, and above() turns them round.
 */
#include "dataserver/local/build/dimensioncut.h"

#include <algorithm>
#include <numeric>

#include "dataserver/local/context.h"

namespace local {

Result<DimensionCut> DimensionCut::make(CubeConnection& cube, const DimensionRecord& dimension, std::size_t most) {
    constexpr std::size_t MostSteps = 32;
    DimensionCut made;
    made.dimension_ = dimension.id;
    made.cuts_ = {{dimension.root}};
    while (made.cuts_.size() < MostSteps) {
        std::vector<std::uint32_t> next;
        std::unordered_set<std::uint32_t> seen;
        const auto add = [&](std::uint32_t id) {
            if (seen.insert(id).second) next.push_back(id);
        };
        bool isLower = false;
        for (const std::uint32_t id : made.cuts_.back()) {
            const auto record = TRY(cube.categories.get(id));
            // Children are counted before doubles are dropped: with 98 found, a limit of 100 and 3
            // more children, the walk ends here. The unfinished step is thrown away, so cuts_
            // holds whole steps.
            if (next.size() + record.children > most) return made;
            if (record.children == 0) {
                add(id);
                continue;
            }
            auto children = TRY(cube.links.children(record, Link::Main));
            std::ranges::for_each(children, add);
            made.children_[id] = std::move(children);
            isLower = true;
        }
        if (!isLower) break;
        made.cuts_.push_back(std::move(next));
    }
    return made;
}

Result<> DimensionCut::leaveOutThoseBelow(CubeConnection& cube) {
    const std::unordered_set<std::uint32_t> cut(cuts_[steps_].begin(), cuts_[steps_].end());
    for (std::size_t steps = 1; steps < steps_; ++steps)
        for (const std::uint32_t id : cuts_[steps]) {
            if (cut.contains(id)) continue;
            // The list grows while it is walked, up through all parents, so the loop goes by
            // index. It stops once a category of the cut is found above id.
            std::vector<std::uint32_t> above{id};
            for (std::size_t next = 0; next < above.size() && !leftOut_.contains(id); ++next) {
                const auto record = TRY(cube.categories.get(above[next]));
                const auto parents = TRY(cube.links.parents(record, Link::Main));
                for (const std::uint32_t parent : parents) {
                    if (cut.contains(parent)) leaveOut(id);
                    if (std::ranges::find(above, parent) == above.end()) above.push_back(parent);
                }
            }
        }
    return {};
}

OwnerCategories DimensionCut::owners() const {
    OwnerCategories owners{cuts_[steps_], 0, true};
    // Leaves of the cut turn up in the steps above it too. Being seen already, they aren't added
    // twice, nor looked up in children_, where they have no entry.
    std::unordered_set<std::uint32_t> seen(owners.ids.begin(), owners.ids.end()), leftOut = leftOut_;
    std::erase_if(owners.ids, [&](std::uint32_t id) { return leftOut.contains(id); });
    owners.lowest = owners.ids.size();
    // From the lowest up, so children come before their parents.
    for (std::size_t steps = steps_; steps-- > 0;)
        for (const std::uint32_t id : cuts_[steps]) {
            if (!seen.insert(id).second) continue;
            const auto isLeftOut = [&](std::uint32_t child) { return leftOut.contains(child); };
            if (steps > 0 && (isLeftOut(id) || std::ranges::any_of(children_.at(id), isLeftOut)))
                leftOut.insert(id);
            else
                owners.ids.push_back(id);
        }
    return owners;
}

// Owner numbers count from 1. With A and B in the cut below root R, the owners are A 1, B 2 and R
// 3, and the result is nothing for 0, A and R for 1, B and R for 2, and R for 3.
std::vector<std::vector<std::uint32_t>> DimensionCut::above() const {
    const OwnerCategories owners = this->owners();
    std::unordered_map<std::uint32_t, std::vector<std::uint32_t>> below;  // of each category, its owners
    std::vector<std::vector<std::uint32_t>> above(owners.ids.size() + 1);
    for (std::uint32_t owner = 1; owner <= owners.ids.size(); ++owner) {
        const std::uint32_t id = owners.ids[owner - 1];
        std::vector<std::uint32_t> its{owner};
        if (owner == owners.ids.size()) {  // the root
            its.resize(owner);
            std::iota(its.begin(), its.end(), 1u);
        } else if (owner > owners.lowest) {
            for (const std::uint32_t child : children_.at(id))
                its.insert(its.end(), below[child].begin(), below[child].end());
        }
        // Two children can share an owner, which must count once.
        std::ranges::sort(its);
        its.erase(std::ranges::unique(its).begin(), its.end());
        for (const std::uint32_t one : its) above[one].push_back(id);
        below[id] = std::move(its);
    }
    return above;
}

}  // namespace local
