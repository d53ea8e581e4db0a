// Taking members, levels and hidden members away.
#include <algorithm>
#include <functional>
#include <map>
#include <set>
#include <unordered_set>

#include "client/grid/categorysets.h"
#include "client/grid/editor.h"
#include "client/grid/explorerfill.h"
#include "client/grid/gridstate.h"

namespace grid {

namespace {

// Blocks and groups that consist of one of the members alone, the last one first.
std::set<std::pair<int, int>, std::greater<>> loneGroups(const Axis& axis, std::span<const MemberId> members) {
    // Erasing in this order keeps the remaining indexes right: with groups 0 and 2 of a block, 2
    // goes first and 0 still means the same group. A member given twice yields one pair.
    std::set<std::pair<int, int>, std::greater<>> lone;
    for (const MemberId member : members) {
        const Axis::Home home = axis.home(member);
        // Entries without a category, such as calculations, don't count here, as removing one
        // takes away a follower and not the group.
        if (axis.category(home) != 0 && axis.group(home).tree->size() == 1) lone.emplace(home.block, home.group);
    }
    return lone;
}

// Rows and columns of Explorer reports keep a dimension.
bool mustStay(const Axis& axis, std::span<const MemberId> members) {
    std::size_t groups = 0;
    for (const Block& block : axis.content().blocks) groups += block.size();
    // The pairs are distinct, so equal counts mean that no group would be left. With two groups of
    // one member each, giving both members makes 2 == 2 and is refused; giving one makes 1 and 2
    // and goes on.
    return axis.id() != AxisId::Layers && loneGroups(axis, members).size() == groups;
}

}  // namespace

Outcome Editor::remove(Members members) {
    std::map<AxisId, std::vector<MemberId>> byAxis;
    // Members that no longer stand on their axis are dropped here. Blanks are left out as well and
    // matter only when nothing else remains.
    for (const MemberRef& each : members)
        if (each.blank == 0 && state_.axis(each.axis).home(each.member)) byAxis[each.axis].push_back(each.member);
    const bool anyBlank = std::ranges::any_of(members, [](const MemberRef& each) { return each.blank > 0; });
    if (byAxis.empty()) return anyBlank ? removeBlanks(members) : Outcome::NoMember;
    // A loop of its own, ahead of the removal, so that a refusal for the columns comes before the
    // rows have changed.
    for (const auto& [axis, ids] : byAxis)
        if (state_.mode == Mode::Explorer && mustStay(state_.axis(axis), ids)) return Outcome::Refused;
    for (const auto& [axis, ids] : byAxis) {
        const Outcome outcome =
            state_.mode == Mode::Explorer ? removeInExplorer(axis, ids) : removeInReporter(axis, ids);
        if (outcome != Outcome::Done) return outcome;
    }
    return Outcome::Done;
}

// A set of which all members go isn't broken. Calculations in it may always go.
std::map<int, bool> Editor::setsLeft(const Axis& axis, const std::unordered_set<MemberId>& going) const {
    // For each set with members on this axis, tells whether it would be torn. With A, B and C in
    // set 3, taking A gives {3: true}, taking all three gives {3: false}, and taking none leaves 3
    // out of the result.
    std::map<int, std::pair<bool, bool>> sets;  // whether one goes, whether one stays
    axis.forEachMember([&](const Axis::Home& home) {
        const int set = axis.own(home).set;
        // Calculations are skipped on both sides: one that stays behind doesn't make its set torn,
        // and one that goes doesn't break it.
        if (set == 0 || axis.own(home).expression != 0) return;
        auto& [goes, stays] = sets[set];
        (going.contains(axis.group(home).tree->member(home.node)) ? goes : stays) = true;
    });
    std::map<int, bool> left;
    for (const auto& [set, state] : sets)
        if (state.first) left[set] = state.second;
    return left;
}

bool Editor::mayBreakSets(const std::map<int, bool>& left) {
    // Sets that go as a whole are not put to the user, just the torn ones.
    std::vector<int> broken;
    for (const auto& [set, isTorn] : left)
        if (isTorn) broken.push_back(set);
    return CategorySets(state_).mayChange(broken);
}

// Takes the members from the sets that they belong to. False, and nothing has changed, when the user wants to keep one.
bool Editor::leaveSets(AxisId axis, const std::unordered_set<MemberId>& going) {
    const std::map<int, bool> left = setsLeft(state_.axis(axis), going);
    if (!mayBreakSets(left)) return false;
    // This runs over all sets, also those that setsLeft() didn't name: a set that loses nothing
    // but a calculation stays, but must not list that calculation any longer.
    for (CategorySet& set : state_.sets)
        std::erase_if(set.calculations, [&](const auto& each) { return going.contains(each.member); });
    // Being named counts here, not the value: a set that goes whole is dropped just like a torn
    // one.
    std::erase_if(state_.sets, [&](const CategorySet& set) { return left.contains(set.number); });
    // Other calculations that stood among its members stay, as the user's own.
    std::vector<MemberId> staying;
    // The axis still holds its old content, so this finds the members that go as well. Without
    // clearing their number, those that stay would point to a set that has just been erased.
    state_.axis(axis).forEachMember([&](const Axis::Home& home) {
        const int set = state_.axis(axis).own(home).set;
        if (set != 0 && left.contains(set)) staying.push_back(state_.axis(axis).member(home));
    });
    if (!staying.empty()) state_.about(membersOf(axis));
    state_.members.edit(staying, [](Member& own) { own.set = 0; });
    return true;
}

// They become the user's own.
void Editor::leaveSets(const std::vector<MemberId>& calculations) {
    // The sets themselves stay. Both sides of the link are cut: the entry in the set's list and
    // the set number that the member carries.
    for (CategorySet& set : state_.sets)
        std::erase_if(set.calculations, [&](const CategorySet::Calculation& each) {
            return std::ranges::find(calculations, each.member) != calculations.end();
        });
    state_.members.edit(calculations, [](Member& own) { own.set = 0; });
}

Outcome Editor::removeInReporter(AxisId id, std::span<const MemberId> members) {
    const std::unordered_set<MemberId> going(members.begin(), members.end());
    // The sets come first because leaveSets() finds its members on the axis, where takeOut() would
    // already have removed them.
    return leaveSets(id, going) ? takeOut(id, going) : Outcome::Refused;
}

Outcome Editor::takeOut(AxisId id, const std::unordered_set<MemberId>& going) {
    AxisContent content = state_.axis(id).content();
    for (Block& block : content.blocks) {
        for (Group& group : block) {
            // The outline is flat, with each heading directly in front of what lies below it.
            const Outline outline = group.tree->outline();
            Outline left;
            // The header doesn't advance the place, as the body steps by one entry or past a whole
            // subtree. In A(1) B(2) C(2) D(1), taking A jumps from 0 to 3, so B and C go with it
            // and D is left.
            for (std::size_t place = 0; place < outline.size();) {
                if (outline[place].member != 0 && going.contains(outline[place].member))
                    place = subtreeEnd(outline, place);
                else
                    left.push_back(outline[place++]);
            }
            // Entries are dropped but not altered, so an equal size means that this group lost
            // nothing and can keep its tree.
            if (left.size() != outline.size()) setOutline(group, std::move(left));
        }
    }
    dropEmptyGroups(content);
    return put(id, std::move(content));
}

// Categories are marked as removed and stay away until their group gets an owner anew; a total is switched off.
Outcome Editor::removeInExplorer(AxisId id, std::span<const MemberId> members) {
    const Axis& axis = state_.axis(id);
    AxisContent content = axis.content();
    std::vector<MemberId> removed;
    for (const MemberId member : members) {
        const Axis::Home home = axis.home(member);
        Group& group = content.blocks[home.block][home.group];
        // Without a category it is a calculation: it leaves the followers, and so do those that
        // follow it directly. For a total, levels are stored from the innermost outwards: depth 1
        // in a group of three levels is levels[2].
        if (group.tree->category(home.node) == 0)
            std::erase_if(group.followers,
                          [&](const Follower& each) { return each.member == member || each.calculation == member; });
        else if (group.tree->size() == 1)
            continue;  // the group goes with it
        else if (axis.isSummary(home))
            group.levels[group.levelCount() - group.tree->depthOf(home.node)].summaryHidden = true;
        else
            removed.push_back(member);
    }
    const auto lone = loneGroups(axis, members);
    state_.about(membersOf(id));
    // This has to come before fill(), which reads the mark to leave these categories out of the
    // new tree.
    state_.members.edit(removed, [](Member& own) { own.removed = true; });
    // Blocks that become empty keep their place for now, since the pairs still name blocks by
    // number.
    for (const auto& [block, group] : lone) content.blocks[block].erase(content.blocks[block].begin() + group);
    for (Block& block : content.blocks)
        for (Group& group : block) fill(group, state_, id);
    std::erase_if(content.blocks, [](const Block& block) { return block.empty(); });
    return put(id, std::move(content));
}

// A whole dimension where that has one level; else its headings of that level. What lies below those stays.
Outcome Editor::removeLevel(AxisId id, int level) {
    const Axis& axis = state_.axis(id);
    // The first position stands for the whole level: it tells which block and group the level
    // belongs to.
    const Axis::Home home = axis.home(0, level, List::Actual);
    if (!home) return Outcome::NoMember;
    AxisContent content = axis.content();
    Block& block = content.blocks[home.block];
    Group& group = block[home.group];
    const bool isExplorer = state_.mode == Mode::Explorer;
    // Levels count outwards, depths inwards. In a group of three levels whose innermost is level 2
    // of the axis, level 4 gives 3 - (4 - 2) = 1, its outermost headings, and level 2 gives 3.
    const int depth = group.levelCount() - (level - axis.innermostLevel(home.block, home.group));
    if (!isExplorer) {
        // Only the entries of that depth go, so just their sets are concerned. The question comes
        // before any change to the content.
        std::unordered_set<MemberId> going;
        for (const MemberTree::Entry& entry : group.tree->outline())
            if (entry.depth == static_cast<std::uint32_t>(depth)) going.insert(entry.member);
        if (!leaveSets(id, going)) return Outcome::Refused;
    }
    if (group.levelCount() == 1) {
        if (isExplorer && block.size() == 1 && id != AxisId::Layers) return Outcome::Refused;
        block.erase(block.begin() + home.group);
        if (block.empty()) content.blocks.erase(content.blocks.begin() + home.block);
    } else if (isExplorer) {
        // Depth counts from the end of this list: of three levels, depth 1 erases index 2 and
        // depth 3 erases index 0. fill() then builds the tree anew with one level less.
        group.levels.erase(group.levels.end() - depth);
        fill(group, state_, id);
    } else {
        Outline left;
        for (const MemberTree::Entry& entry : group.tree->outline()) {
            // Deeper entries move up by one to close the gap. When depth 2 goes, those at 3 become
            // 2 and those at 1 stay as they are.
            const auto above = static_cast<std::uint32_t>(depth);
            if (entry.depth != above)
                left.push_back({entry.category, entry.member, entry.depth - (entry.depth > above)});
        }
        setOutline(group, std::move(left));
        if (group.tree->size() == 0) block.erase(block.begin() + home.group);
    }
    return put(id, std::move(content));
}

Outcome Editor::removeHidden(HideReasons reasons) {
    std::vector<MemberRef> hidden;
    for (const Axis& axis : state_.axes)
        axis.forEachMember([&](const Axis::Home& home) {
            // One of the given reasons is enough, but the member counts only when next() has no
            // position for it either.
            const MemberId member = axis.member(home);
            if ((axis.hiddenFor(member) & reasons) && axis.next(member) == NoPosition)
                hidden.push_back({axis.id(), member});
        });
    // The hidden ones are gathered from all axes before anything goes, as remove() changes the
    // axes that are walked here. It also applies the same refusals and questions about sets.
    return hidden.empty() ? Outcome::NoMember : remove(hidden);
}

}  // namespace grid
