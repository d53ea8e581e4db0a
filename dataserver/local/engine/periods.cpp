#include "dataserver/local/engine/periods.h"

#include <algorithm>

#include "dataserver/local/access/rowmask.h"
#include "dataserver/local/context.h"
#include "dataserver/local/engine/allocations.h"
#include "dataserver/local/engine/storedcells.h"

namespace local {

using qmds::RollupKind;

Result<std::shared_ptr<const Periods::Found>> Periods::of(const CellRequest& request, std::size_t time, Use use) {
    const std::uint32_t measure =
        use == Use::Order || cube_.main.storedAllocations == 0 ? 0 : cube_.measures[request.measure].id;
    std::vector<Coordinate> asked;
    std::vector<std::uint32_t> key{measure, static_cast<std::uint32_t>(use)};
    for (const Coordinate& one : request.coordinates) {
        if (one.dimension != time) continue;
        asked.push_back(one);
        key.push_back(one.id());
    }
    std::shared_ptr<const Found>& known = known_[key];
    if (!known) {
        auto found = TRY(find(measure, asked, use));
        known = std::make_shared<const Found>(std::move(found));
    }
    return known;
}

// `measure` 0: any. One that is known down to some period only ends there, unless those below have values all the same.
Result<Periods::Found> Periods::find(std::uint32_t measure, const std::vector<Coordinate>& asked, Use use) {
    Found found;
    if (asked.empty()) return found;
    const auto add = [&](std::vector<Coordinate>& to, const Coordinate& period) -> Result<> {
        for (std::size_t i = 1; i < asked.size(); ++i) {
            auto covered = TRY(covers(cube_, asked[i], period));
            if (!covered) return {};
        }
        to.push_back(period);
        return {};
    };
    std::unordered_set<std::uint32_t> seen;
    auto members = TRY(asked[0].isGroup ? membersOf(cube_, asked[0]) : std::vector{asked[0].id()});
    std::vector<std::uint32_t> open(members.rbegin(), members.rend());
    while (!open.empty()) {
        const std::uint32_t id = open.back();
        open.pop_back();
        if (!seen.insert(id).second) continue;
        auto period = TRY(coordinateOf(cube_, id));
        if (period.isCalculated()) continue;
        auto hidden = TRY(use == Use::Values ? isLeftOut(period.category) : false);
        if (hidden) continue;
        auto below = TRY(period.isLeaf() || measure == 0 ? Below::Own : valuesBelow(cube_, measure, id));
        auto children = TRY(cube_.links.children(period.category, Link::Main));
        // Rows of a removed period belong to none, and those above it may be left without any below.
        const bool isLeaf = !isRemnant(id) && std::ranges::all_of(children, isRemnant);
        if (children.empty() && isSpecial(period.category)) continue;  // it has lost its members
        if (isLeaf || below == Below::Missing || (below == Below::Same && use == Use::Amounts)) {
            period.ownRows = isLeaf && !children.empty();
            TRY(add(found.leaves, period));
            if (!period.ownRows) continue;
            if (!found.leaves.empty() && found.leaves.back().id() == id)
                found.ofLeaves.insert(children.begin(), children.end());
        }
        open.insert(open.end(), children.rbegin(), children.rend());
        if (isLeaf) continue;
        auto filed = TRY(below == Below::Own && use != Use::Order ? hasRows(period) : false);
        period.ownRows = true;
        if (filed) TRY(add(found.summaries, period));
    }
    return found;
}

// What a user may not see is no part of an average, not even as a period without value, and no last period. But where
// hidden rows deny a total, hidden periods do so, too.
Result<bool> Periods::isLeftOut(const CategoryRecord& period) {
    if (cube_.main.format & Format::CheckSelectedRows) return false;
    return hiddenRows(cube_).hides(period);
}

Result<bool> Periods::hasRows(const Coordinate& period) {
    if (!withRows_) {
        withRows_ = TRY(stored_.categoriesWithRows(period.category.dimension));
    }
    return std::ranges::binary_search(*withRows_, period.id());
}

Result<bool> Periods::replace(CellRequest& request, std::size_t time, RollupKind kind) {
    Coordinate* const asked = request.on(time);
    if (!asked) return fail(Error::InvalidTimeRollup, Location::Query);
    if (asked->isLeaf()) return true;
    const CategoryRecord& category = asked->category;
    std::uint32_t period = kind == RollupKind::FirstPeriod  ? category.firstPeriod()
                           : kind == RollupKind::LastPeriod ? category.lastPeriod
                                                            : category.currentPeriod;
    bool isKnown = !asked->isGroup && std::ranges::count(request.coordinates, time, &Coordinate::dimension) == 1;
    if (isKnown && period != 0) {
        auto record = TRY(cube_.categories.get(period));
        auto leftOut = TRY(isLeftOut(record));
        isKnown = !leftOut;
    }
    if (!isKnown) {
        period = TRY(periodOfGroup(request, time, kind));
    }
    if (period == 0) return false;
    auto found = TRY(coordinateOf(cube_, period));
    std::erase_if(request.coordinates, [time](const Coordinate& one) { return one.dimension == time; });
    request.coordinates.push_back(std::move(found));
    return true;
}

// What the members of a group, or several coordinates, have in common has no order of its own; the whole time dimension
// has. So with what a user may see of a period.
Result<std::uint32_t> Periods::periodOfGroup(const CellRequest& request, std::size_t time, RollupKind kind) {
    auto asked = TRY(of(request, time, Use::Order));
    std::unordered_set<std::uint32_t> members;
    for (const Coordinate& one : asked->leaves) {
        auto leftOut = TRY(isLeftOut(one.category));
        if (!leftOut) members.insert(one.id());
    }
    const auto isMember = [&members](std::uint32_t id) { return members.contains(id); };
    if (kind == RollupKind::CurrentPeriod) return isMember(cube_.main.currentPeriod) ? cube_.main.currentPeriod : 0;
    auto root = TRY(coordinateOf(cube_, cube_.dimensions[time].root));
    CellRequest whole;
    whole.coordinates.push_back(root);
    auto all = TRY(of(whole, time, Use::Order));
    std::vector<std::uint32_t> ids;
    for (const Coordinate& one : all->leaves) ids.push_back(one.id());
    if (kind == RollupKind::LastPeriod) std::ranges::reverse(ids);
    const auto found = std::ranges::find_if(ids, isMember);
    return found == ids.end() ? 0 : *found;
}

}  // namespace local
