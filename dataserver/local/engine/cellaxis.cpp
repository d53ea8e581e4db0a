#include "dataserver/local/engine/cellaxis.h"

#include <algorithm>
#include <cassert>
#include <functional>
#include <string>
#include <unordered_map>

#include "dataserver/local/engine/rollupgroups.h"

namespace local {

// Owners that lie in the same categories of the axis share a place. Nearly all of a large dimension lie in none of
// them, or only in one that has all rows; these aren't looked at one by one.
void CellAxis::findPlaces(const RollupGroups& groups, bool ownRows) {
    assert(std::ranges::adjacent_find(categories, std::greater_equal()) == categories.end());
    std::unordered_map<std::uint32_t, std::vector<std::uint32_t>> membersOf;  // a category and where it counts
    std::vector<std::uint32_t> everywhere, common;                            // common: of all owners but 0
    const auto add = [&](std::uint32_t category, std::uint32_t i) {
        const bool hasAll = !ownRows && owners->below(category).size() + 1 == owners->owners();
        (hasAll ? common : membersOf[category]).push_back(i);
    };
    for (std::uint32_t i = 0; i < categories.size(); ++i) {
        if (categories[i] == 0) {
            everywhere.push_back(i);
            common.push_back(i);
        } else if (const RollupGroup* group = groups.find(categories[i])) {
            for (const std::uint32_t member : group->members) add(member, i);
        } else {
            add(categories[i], i);
        }
    }
    placesOf.assign(categories.size(), {});
    places = 1;
    std::vector<std::uint32_t> alone(categories.size());  // places of owners that lie in one category only
    std::unordered_map<std::string, std::uint32_t> shared;
    const auto placeFor = [&](std::vector<std::uint32_t>& in) {
        if (in.empty()) return std::uint32_t{0};
        std::ranges::sort(in);
        in.erase(std::ranges::unique(in).begin(), in.end());
        std::uint32_t& place = in.size() == 1
                                   ? alone[in[0]]
                                   : shared[{reinterpret_cast<const char*>(in.data()), in.size() * sizeof in[0]}];
        if (place == 0) {
            place = static_cast<std::uint32_t>(places++);
            for (const std::uint32_t category : in) placesOf[category].push_back(place);
        }
        return place;
    };
    const std::uint32_t commonPlace = placeFor(common);
    placeOf.assign(owners->owners(), commonPlace);
    placeOf[0] = placeFor(everywhere);
    std::vector<std::uint32_t> in;
    for (const auto& [asked, members] : membersOf)
        for (const auto& [_, owner] : owners->below(asked)) {
            if (placeOf[owner] != commonPlace) continue;  // it was found below another one
            in = common;
            for (const std::uint32_t category : owners->above(owner)) {
                const auto found = membersOf.find(category);
                if (found != membersOf.end()) in.insert(in.end(), found->second.begin(), found->second.end());
                if (ownRows) break;  // the owner itself comes first
            }
            placeOf[owner] = placeFor(in);
        }
}

}  // namespace local
