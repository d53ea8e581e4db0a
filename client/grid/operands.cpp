// What a command works on when members of several levels and groups are selected.
#include <algorithm>
#include <map>

#include "client/grid/grid.h"
#include "client/grid/selection.h"

namespace grid {

namespace {

using Members = std::vector<MemberRef>;
using Lists = std::vector<Members>;

class Operands {
  public:
    Operands(const Selection& selection, const Axis& axis) : selection_(selection), axis_(axis) {}

    Lists lists() {
        // The lowest selected ones of each group; by block, from the outermost group.
        std::map<int, std::map<int, Members, std::greater<>>> blocks;
        const Members members = selection_.members(axis_.id());
        std::vector<MemberId> above;
        for (const MemberRef& member : members)
            for (const MemberRef& each : selectedAbove(member)) above.push_back(each.member);
        std::ranges::sort(above);
        for (const MemberRef& member : members) {
            const Axis::Home home = axis_.home(member.member);
            if (!home || member.blank != 0 || std::ranges::binary_search(above, member.member)) continue;
            blocks[home.block][home.group].push_back(member);
        }
        Lists lists;
        for (const auto& [block, groups] : blocks) {
            if (groups.size() == 1) {
                for (const MemberRef& member : groups.begin()->second) lists.push_back(alone(member));
                continue;
            }
            Lists combined{{}};
            for (const auto& [group, here] : groups) combined = crossed(combined, here);
            lists.insert(lists.end(), combined.begin(), combined.end());
        }
        return lists;
    }

  private:
    bool countsUp(const MemberRef& member) const {
        const ExpressionFacts facts = axis_.facts(member.member);
        return facts.isPlain() || facts.isCalculation();
    }

    // From the nearest one outwards.
    Members selectedAbove(const MemberRef& member) const {
        Members above;
        const Axis::Home home = axis_.home(member.member);
        if (!home) return above;
        const MemberTree& tree = *axis_.group(home).tree;
        for (MemberTree::Node node = tree.parent(home.node); node != MemberTree::NoNode; node = tree.parent(node)) {
            const MemberRef each{axis_.id(), tree.member(node)};
            if (each.member != 0 && selection_.has(each)) above.push_back(each);
        }
        return above;
    }

    Members alone(const MemberRef& member) const {
        Members list{member};
        if (!countsUp(member)) return list;
        std::ranges::copy_if(selectedAbove(member), std::back_inserter(list),
                             [this](const MemberRef& above) { return countsUp(above); });
        return list;
    }

    // Each list so far with each member of the next group, which is further inside and comes first. What stands above a
    // plain member goes with it, up to the first one that isn't plain.
    Lists crossed(const Lists& outer, const Members& inner) const {
        Lists lists;
        for (const Members& list : outer)
            for (const MemberRef& member : inner) {
                Members& next = lists.emplace_back(Members{member});
                bool goesOn = true;
                if (axis_.facts(member.member).isPlain())
                    for (const MemberRef& above : selectedAbove(member)) {
                        goesOn = axis_.facts(above.member).isPlain();
                        if (!goesOn) break;
                        next.push_back(above);
                    }
                if (goesOn) next.insert(next.end(), list.begin(), list.end());
            }
        return lists;
    }

    const Selection& selection_;
    const Axis& axis_;
};

}  // namespace

Lists Selection::operands(AxisId axis) const {
    return Operands(*this, grid_.axis(axis)).lists();
}

}  // namespace grid
