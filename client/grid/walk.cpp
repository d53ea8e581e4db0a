// Walks over the members of an axis.
#include <algorithm>

#include "client/grid/axis.h"
#include "client/grid/selection.h"

namespace grid {

// The visitor ends the walk by returning false. Without a selection the two selected walks visit
// nothing, while Unselected passes no member over.
void Axis::walk(Walk which, const std::function<bool(MemberRef)>& visit, const Selection* selection) const {
    if (which == Walk::Selected || which == Walk::SelectedByFormat) {
        std::vector<MemberRef> selected = selection == nullptr ? std::vector<MemberRef>() : selection->members(id_);
        // The sort is stable, so members with equal formats keep the order in which the selection
        // gave them.
        if (which == Walk::SelectedByFormat)
            std::ranges::stable_sort(selected, {}, [this](const MemberRef& each) { return format(each.member); });
        (void)std::ranges::all_of(selected, visit);
        return;
    }
    bool goesOn = true;
    forEachMember([&](const Home& home) {
        // The callback can't stop forEachMember, so after a refusal the remaining members run
        // through here without being visited.
        if (!goesOn) return;
        const MemberTree& tree = *group(home).tree;
        if (which == Walk::Leaves && !tree.isLeaf(home.node)) return;
        // Depth is compared with the level count of the member's own group, as groups may differ
        // in depth.
        if (which == Walk::AboveLowest && tree.depthOf(home.node) == group(home).levelCount()) return;
        const MemberRef member{id_, this->member(home)};
        if (which == Walk::Unselected && selection != nullptr && selection->has(member)) return;
        goesOn = visit(member);
    });
}

}  // namespace grid
