#include "dataserver/local/engine/cellaxis.h"

#include <algorithm>
#include <cassert>
#include <functional>
#include <map>
#include <utility>

#include "dataserver/local/engine/rollupgroups.h"

namespace local {

// Owners that lie in the same categories of the axis share a place. Nearly all of a large dimension lie in one of them
// or none, beside those that have all rows; nothing is looked up for these.
void CellAxis::findPlaces(const RollupGroups& groups, bool ownRows) {
    assert(std::ranges::adjacent_find(categories, std::greater_equal()) == categories.end());
    std::vector<std::uint32_t> everywhere, common;               // common: have all owners but 0
    std::vector<std::pair<std::uint32_t, std::uint32_t>> asked;  // a category with rows, and where it counts
    for (std::uint32_t i = 0; i < categories.size(); ++i) {
        const RollupGroup* group = categories[i] == 0 ? nullptr : groups.find(categories[i]);
        if (categories[i] == 0) {
            everywhere.push_back(i);
            common.push_back(i);
        } else if (group) {
            for (const std::uint32_t member : group->members) asked.emplace_back(member, i);
        } else {
            asked.emplace_back(categories[i], i);
        }
    }
    std::ranges::sort(asked);

    constexpr std::uint32_t None = ~0u, Several = None - 1;
    std::vector<std::uint32_t> only(owners->owners(), None);    // the one that an owner counts in
    std::vector<std::pair<std::uint32_t, std::uint32_t>> more;  // owners that count in several, with each of them
    const auto forEachOwner = [&](const auto& use) {
        auto rest = owners->below();
        for (const auto& [category, i] : asked) {
            const auto its = RowOwners::belowIn(rest, category);
            if (!ownRows && its.size() + 1 == owners->owners()) {
                use(None, i);
                continue;
            }
            for (const auto& [_, owner] : its)
                if (!ownRows || owners->category(owner) == category) use(owner, i);
        }
    };
    forEachOwner([&](std::uint32_t owner, std::uint32_t i) {
        if (owner == None)
            common.push_back(i);
        else
            only[owner] = only[owner] == None || only[owner] == i ? i : Several;
    });
    forEachOwner([&](std::uint32_t owner, std::uint32_t i) {
        if (owner != None && only[owner] == Several) more.emplace_back(owner, i);
    });
    std::ranges::sort(more);
    std::ranges::sort(common);
    common.erase(std::ranges::unique(common).begin(), common.end());

    places = 1;
    std::vector<std::pair<std::uint32_t, std::uint32_t>> parts;  // a category, and a place of it
    const auto newPlace = [&](std::span<const std::uint32_t> in) {
        for (const std::uint32_t i : in) parts.emplace_back(i, static_cast<std::uint32_t>(places));
        return in.empty() ? 0 : static_cast<std::uint32_t>(places++);
    };
    const std::uint32_t commonPlace = newPlace(common);
    placeOf.assign(owners->owners(), commonPlace);
    placeOf[0] = everywhere == common ? commonPlace : newPlace(everywhere);
    std::vector<std::uint32_t> alone(categories.size());  // places of owners that only this one has, beside the common
    std::vector<std::uint32_t> in;
    for (std::uint32_t owner = 1; owner < only.size(); ++owner) {
        const std::uint32_t i = only[owner];
        if (i == None || i == Several || std::ranges::binary_search(common, i)) continue;
        if (alone[i] == 0) {
            in = common;
            in.push_back(i);
            alone[i] = newPlace(in);
        }
        placeOf[owner] = alone[i];
    }
    std::map<std::vector<std::uint32_t>, std::uint32_t> shared;
    for (auto next = more.begin(); next != more.end();) {
        const std::uint32_t owner = next->first;
        in = common;
        for (; next != more.end() && next->first == owner; ++next) in.push_back(next->second);
        std::ranges::sort(in);
        in.erase(std::ranges::unique(in).begin(), in.end());
        const auto [place, isNew] = shared.try_emplace(in);
        if (isNew) place->second = newPlace(in);
        placeOf[owner] = place->second;
    }
    placesOf = Lists<std::uint32_t>(categories.size(), parts);
}

}  // namespace local
