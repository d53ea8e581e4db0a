// From an Explorer report to a Reporter report and back.
#include <algorithm>
#include <optional>
#include <unordered_set>

#include "client/grid/editor.h"
#include "client/grid/explorerfill.h"
#include "client/grid/gridstate.h"

namespace grid {

namespace {

// What members gain or lose, once it is sure that the mode changes.
struct Consequences {
    std::vector<MemberId> totals;  // that repeat no heading, and so must be marked
    std::vector<MemberId> kept;    // with what an Explorer report knows
    std::vector<QmdsId> owners;    // to which the dimension line goes
};

// The members that are there become the user's.
Group reporterGroup(const Group& group, const Axis& axis, int block, int place, Consequences& consequences) {
    Outline outline = group.tree->outline();
    for (MemberTree::Node node = 0; node < outline.size(); ++node) {
        const Axis::Home home{block, place, node};
        if (outline[node].depth == 1 && axis.isSummary(home))
            consequences.totals.push_back(outline[node].member = axis.member(home));
    }
    Group result;
    result.levels = group.levels;
    setOutline(result, std::move(outline));
    return result;
}

// The owner stood on the dimension line, too, where it would go on as a filter that nobody set: a total above it would
// show the owner's figures.
void liftFilter(const cube::Category& owner, Consequences& consequences) {
    if (owner && !owner.dimension().isMeasures() && !owner.isSpecial())
        consequences.owners.push_back(owner.dimension().root().id());
}

// The lowest category that all plain members of a group's first dimension are or lie below.
cube::Category commonOwner(const MemberTree& tree, const cube::Cube& cube) {
    std::vector<QmdsId> common;  // from the lowest candidate up
    QmdsId dimension = 0;
    std::unordered_set<QmdsId> seen;
    for (const QmdsId category : tree.categories()) {
        if (category == 0 || !seen.insert(category).second) continue;
        const QmdsId here = cube.category(category).dimension().id();
        if (dimension != 0 && here != dimension) continue;
        std::vector<QmdsId> path = cube.path(category);
        path.insert(path.begin(), category);
        if (dimension == 0) {
            common = std::move(path);
        } else {
            const std::unordered_set<QmdsId> above(path.begin(), path.end());
            std::erase_if(common, [&](QmdsId each) { return !above.contains(each); });
        }
        dimension = here;
    }
    return cube.category(common.empty() ? 0 : common.front());
}

std::vector<Remembered> rememberedFrom(const Group& group, const Axis& axis, int block, int place,
                                       const MemberTable& members, Consequences& consequences) {
    std::vector<Remembered> remembered;
    for (MemberTree::Node node = 0; node < group.tree->size(); ++node) {
        const MemberId member = group.tree->member(node);
        if (group.tree->category(node) == 0 || !members.hasOwn(member)) continue;
        remembered.push_back({group.tree->category(node), member, axis.isSummary(Axis::Home{block, place, node})});
        consequences.kept.push_back(member);
    }
    std::ranges::stable_sort(remembered, {},
                             [](const Remembered& each) { return std::pair(each.category, each.isSummary); });
    return remembered;
}

// The dimension of the group's first member stays, unless it stands in another group already.
std::optional<Group> explorerGroupFrom(const Axis& axis, int block, int place, const GridState& state,
                                       Consequences& consequences) {
    const Group& group = axis.content().blocks[block][place];
    const cube::Category owner = commonOwner(*group.tree, state.cube);
    const auto standsAlready = [&](QmdsId each) { return state.cube.category(each).dimension() == owner.dimension(); };
    if (!owner || std::ranges::any_of(consequences.owners, standsAlready)) return {};
    Group result = explorerGroup(owner.dimension().id(), owner.id());
    result.levels = group.levels;
    result.remembered = std::make_shared<std::vector<Remembered>>(
        rememberedFrom(group, axis, block, place, state.members, consequences));
    fill(result, state, axis.id());
    consequences.owners.push_back(owner.id());
    return result;
}

}  // namespace

Outcome Editor::setMode(Mode mode) {
    if (mode == state_.mode) return Outcome::Done;
    std::array<AxisContent, 3> contents;
    Consequences consequences;
    for (const Axis& axis : state_.axes) {
        AxisContent& content = contents[static_cast<std::size_t>(axis.id())] = axis.content();
        const std::vector<Block> before = std::exchange(content.blocks, {});
        for (int block = 0; block < static_cast<int>(before.size()); ++block) {
            Block converted;
            for (int place = 0; place < static_cast<int>(before[block].size()); ++place) {
                if (mode == Mode::Reporter) {
                    converted.push_back(reporterGroup(before[block][place], axis, block, place, consequences));
                    liftFilter(state_.cube.category(before[block][place].owner), consequences);
                } else if (auto group = explorerGroupFrom(axis, block, place, state_, consequences))
                    converted.push_back(std::move(*group));
            }
            if (!converted.empty()) content.blocks.push_back(std::move(converted));
        }
        if (content.blocks.empty() && !before.empty() && axis.id() != AxisId::Layers) return Outcome::Refused;
        if (countPositions(content.blocks) > MostPositions) return Outcome::TooLarge;
    }
    state_.about(Effects(Effect::Mode) | anyMembers | Effect::Filter);
    state_.members.edit(consequences.totals, [](Member& own) { own.summary = true; });
    state_.members.edit(consequences.kept, [](Member& own) {
        own.blanks.clear();
        own.summary = false;
        own.set = 0;
    });
    state_.mode = mode;
    state_.sets.clear();  // Explorer reports have none
    for (const QmdsId owner : consequences.owners) follow(owner);
    for (const AxisId axis : allAxes)
        if (const Outcome outcome = put(axis, std::move(contents[static_cast<std::size_t>(axis)]));
            outcome != Outcome::Done)
            return outcome;
    return Outcome::Done;
}

}  // namespace grid
