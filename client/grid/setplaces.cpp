/*
 * Finds the members of a category set as stretches of neighbouring siblings in a tree, notes the
 * order of their categories, and replaces them in an outline. `placesOf` comes first, and its
 * result goes to the other functions. The stretches are node numbers that `replaceSet` uses as
 * indexes into the outline, so tree and outline must still agree when it is called.
 */
#include "client/grid/setplaces.h"

#include <algorithm>
#include <unordered_map>

namespace grid {

namespace {

using Node = MemberTree::Node;

// Where each category stood: its rank among all, and the stretch.
struct Before {
    std::size_t rank, stretch;
};
using Known = std::unordered_map<QmdsId, Before>;

// Sorts the siblings between `first` and `end` by their old rank and does the same below each one,
// so subtrees move as a whole. Unknown categories all get `known.size()`, which is behind every
// rank, and the stable sort keeps them as given: with A and B known, C, B, A becomes A, B, C.
void arrange(const Outline& members, std::size_t first, std::size_t end, const Known& known, Outline& arranged) {
    std::vector<std::size_t> siblings;
    for (std::size_t place = first; place < end; place = subtreeEnd(members, place)) siblings.push_back(place);
    std::ranges::stable_sort(siblings, {}, [&](std::size_t place) {
        const auto before = known.find(members[place].category);
        return before == known.end() ? known.size() : before->second.rank;
    });
    for (const std::size_t place : siblings) {
        arranged.push_back(members[place]);
        arrange(members, place + 1, subtreeEnd(members, place), known, arranged);
    }
}

}  // namespace

SetPlaces placesOf(const GridState& state, int set) {
    SetPlaces places;
    for (const Axis& axis : state.axes)
        axis.forEachMember([&](const Axis::Home& home) {
            const MemberTree& tree = *axis.group(home).tree;
            // The first member of the set that is met decides block, group and depth; later ones
            // are passed over.
            if (places || state.members[tree.member(home.node)].set != set) return;
            const int depth = tree.depthOf(home.node);
            places = {axis.id(), home.block, home.group, static_cast<std::uint32_t>(depth), {}};
            for (Node node = home.node; node < tree.size() && tree.depthOf(node) == depth; node = tree.end(node)) {
                if (state.members[tree.member(node)].set != set) continue;
                // Siblings join a stretch if they begin where it ends. Set members at 3 to 5 and 5
                // to 6, a foreign one at 6 to 8, and another of the set at 8 to 9 give 3 to 6 and
                // 8 to 9.
                if (places.stretches.empty() || places.stretches.back().end != node)
                    places.stretches.push_back({node, node});
                places.stretches.back().end = tree.end(node);
            }
        });
    return places;
}

const MemberTree& treeOf(const GridState& state, const SetPlaces& places) {
    return *state.axis(places.axis).content().blocks[places.block][places.group].tree;
}

SetOrder orderOf(const GridState& state, const SetPlaces& places) {
    SetOrder order;
    for (const auto& [first, end] : places.stretches) {
        // One list for each stretch, even an empty one, so that the indexes of both match.
        std::vector<QmdsId>& categories = order.emplace_back();
        for (Node node = first; node < end; ++node)
            if (const QmdsId category = treeOf(state, places).category(node); category != 0)
                categories.push_back(category);
    }
    return order;
}

// Needs at least one stretch. Without an order nothing is known, so `last` stays 0 and all members
// go to the first stretch.
void replaceSet(Outline& outline, const SetPlaces& places, const Outline& members, const SetOrder& order) {
    const std::size_t count = places.stretches.size();
    std::vector<Outline> parts(count);
    Known known;
    std::size_t last = 0;  // which isn't one of calculations only
    for (std::size_t i = 0; i < order.size(); ++i) {
        // What stood between two stretches may have left the cube.
        if (!order[i].empty()) last = std::min(i, count - 1);
        // A category that occurs twice keeps its first rank and stretch.
        for (const QmdsId category : order[i]) known.try_emplace(category, Before{known.size(), last});
    }
    Outline arranged;
    arrange(members, 0, members.size(), known, arranged);
    for (std::size_t place = 0; place < arranged.size();) {
        const auto before = known.find(arranged[place].category);
        Outline& part = parts[before == known.end() ? last : before->second.stretch];
        for (const std::size_t end = subtreeEnd(arranged, place); place < end; ++place) part.push_back(arranged[place]);
    }
    // From the back, so that the indexes of the stretches still to come remain valid.
    for (std::size_t i = count; i-- > 0;) {
        const auto [first, end] = places.stretches[i];
        outline.erase(outline.begin() + first, outline.begin() + end);
        insertEntries(outline, first, places.depth, parts[i]);
    }
}

}  // namespace grid
