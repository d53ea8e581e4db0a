// Putting members on the axes of a Reporter report, and drilling in it.
#include <algorithm>
#include <unordered_set>

#include "client/grid/categorysets.h"
#include "client/grid/editor.h"
#include "client/grid/gridstate.h"

namespace grid {

namespace {

// Whether categories lie below one. Most are its children, which are known at once.
class BelowTest {
  public:
    BelowTest(const cube::Cube& cube, QmdsId above) : cube_(cube), above_(above) {
        // Looking up a child here spares a call of relation(), which is left for categories that
        // aren't direct children.
        for (const cube::Category child : cube.children(above)) children_.insert(child.id());
    }
    bool operator()(QmdsId category) const {
        // Id 0 stands for entries without a category, such as calculations. They don't lie below
        // anything, so drilling up leaves them where they are.
        return category != 0 && above_ != 0 &&
               (children_.contains(category) || cube_.relation(above_, category) == cube::Relation::Above);
    }

  private:
    const cube::Cube& cube_;
    QmdsId above_;
    std::unordered_set<QmdsId> children_;
};

}  // namespace

Outcome Editor::insertMembers(Place place, const Outline& members, Insert how) {
    // The check concerns the place and the way of inserting: it gets a single id of 0 in place of
    // the real categories.
    const QmdsId any = 0;
    if (state_.mode != Mode::Reporter || !allowed(place, {&any, 1}).has(how)) return Outcome::Refused;
    return insertInReporter(place, members, how);
}

// A set stays whole when something is put in front of it or behind it. All else breaks it, if the user agrees.
bool Editor::mayChangeSet(const Axis& axis, const Axis::Home& home, Insert how) const {
    const int set = axis.own(home).set;
    if (set == 0) return true;
    const MemberTree& tree = *axis.group(home).tree;
    // The end of the last subtree is one past the last node, so the size is tested before the
    // member is looked up.
    const auto isInSet = [&](MemberTree::Node node) {
        return node < tree.size() && state_.members[tree.member(node)].set == set;
    };
    // Nodes are numbered in outline order. If nodes 4 to 6 make up a set, Before at 4 and After at
    // 6 pass without a question, while Before at 5 finds node 4 in the set and asks.
    if (how == Insert::Before && (home.node == 0 || !isInSet(home.node - 1))) return true;
    if (how == Insert::After && !isInSet(tree.end(home.node))) return true;
    return CategorySets(state_).mayChange({&set, 1});
}

Outcome Editor::insertInReporter(Place place, const Outline& members, Insert how) {
    if (members.empty()) return Outcome::Refused;
    const Axis& axis = state_.axis(place.axis);
    // A position equal to the count is the place behind the last member; on an empty axis it is
    // not taken as such.
    const bool isBehindLast = place.position == axis.count() && place.position > 0;
    if (place.position == NoPosition || axis.count() == 0 || isBehindLast)
        return insertAtEnds(place.axis, members, how, isBehindLast);
    const Axis::Home home = axis.home(place.position, place.level);
    if (!home) return Outcome::NoMember;
    if (how == Insert::Replace) return Outcome::Refused;
    if (how != Insert::OutsideAll && how != Insert::InsideAll) return insertBeside(axis, place, members, how);
    AxisContent content = axis.content();
    // These two don't touch the tree that stands there: the members become a group of their own,
    // nested with the others of the block.
    Group group;
    setOutline(group, members);
    Block& block = content.blocks[home.block];
    // Groups are stored from the innermost outwards, so the next index lies outside this group and
    // its own index inside it.
    block.insert(block.begin() + home.group + (how == Insert::OutsideAll ? 1 : 0), std::move(group));
    return put(place.axis, std::move(content));
}

// The whole axis: in the place of all that stands there, in front of it, or behind it in the outermost group.
Outcome Editor::insertAtEnds(AxisId axis, const Outline& members, Insert how, bool append) {
    AxisContent content = state_.axis(axis).content();
    // Behind the last member, Replace has nothing to take the place of and merely appends.
    if (how == Insert::Replace && !append) {
        std::unordered_set<MemberId> going;
        state_.axis(axis).forEachMember([&](const Axis::Home& home) { going.insert(state_.axis(axis).member(home)); });
        // All members of the axis go, so no set on it is torn. The call is still needed to drop
        // these sets from the state.
        if (!leaveSets(axis, going)) return Outcome::Refused;
        content.blocks.clear();
    }
    // Also reached after Replace has cleared the blocks.
    if (content.blocks.empty()) {
        Group group;
        setOutline(group, members);
        content.blocks.push_back({std::move(group)});
        return put(axis, std::move(content));
    }
    if (how != Insert::Replace && how != Insert::Before && how != Insert::After) return Outcome::Refused;
    // The last group of a block is its outermost one. Appending uses the last block, everything
    // else the first.
    Group& group = append ? content.blocks.back().back() : content.blocks.front().back();
    Outline outline = group.tree->outline();
    insertEntries(outline, append ? outline.size() : 0, 1, members);
    setOutline(group, std::move(outline));
    return put(axis, std::move(content));
}

Outcome Editor::insertBeside(const Axis& axis, Place place, const Outline& members, Insert how) {
    const Axis::Home home = axis.home(place.position, place.level);
    const bool isJoined = axis.joined(place.position, place.level);  // then the new ones stand below it
    const bool isBeside = !isJoined && (how == Insert::Before || how == Insert::After);
    // Anything that isn't plainly beside the member is checked as InsideHere, for which
    // mayChangeSet() knows no exception at the edge of a set.
    if (!mayChangeSet(axis, home, isBeside ? how : Insert::InsideHere)) return Outcome::Refused;
    AxisContent content = axis.content();
    Group& group = content.blocks[home.block][home.group];
    Outline outline = group.tree->outline();
    const std::size_t here = home.node, end = subtreeEnd(outline, here);
    const std::uint32_t depth = outline[here].depth;
    // A second entry for the same category, with a number of its own, as it may stand in the tree
    // together with the first. Its depth is 1 as in other lists for insertEntries(), which gets
    // the real depth.
    const MemberTree::Entry itself{outline[here].category, state_.members.addLike(outline[here].member), 1};
    LevelSide side = LevelSide::Innermost;
    const bool isEmpty = itself.category == 0 && state_.members[itself.member].expression == 0;
    if (isEmpty && !isBeside) {
        // The place of a set that found nothing, and is broken now.
        removeSubtree(outline, here);
        insertEntries(outline, here, depth, members);
    } else if (how == Insert::InsideHere) {
        // The member closes its new children as their summary when it is above them in the cube.
        const BelowTest isBelow(state_.cube, itself.category);
        // Only the top entries are tested; deeper ones come with the heading above them.
        const auto belongs = [&](const MemberTree::Entry& entry) { return entry.depth > 1 || isBelow(entry.category); };
        const bool hasSummary = end > here + 1 && outline[end - 1].category == itself.category;
        // The summary goes in first, and the members then at the same index, which pushes it
        // behind them. Europe without children becomes Europe, Europe and then Europe, Spain,
        // France, Europe.
        if (!hasSummary && std::ranges::all_of(members, belongs)) insertEntries(outline, end, depth + 1, {itself});
        // A summary that is there already keeps its place at the end.
        insertEntries(outline, hasSummary ? end - 1 : end, depth + 1, members);
    } else if (how == Insert::OutsideHere) {
        const Outline below = subtree(outline, here);
        removeSubtree(outline, here);
        std::size_t next = here;
        // Each top entry of the new members, with all that it brings along, becomes a heading over
        // one copy of the old subtree. Putting A and B outside M gives A, M, B, M.
        for (std::size_t i = 0; i < members.size(); i = subtreeEnd(members, i)) {
            const Outline above = subtree(members, i);
            insertEntries(outline, next, depth, above);
            next += above.size();
            insertEntries(outline, next, depth + 1, below);
            // The first copy is the member itself, the others are members like it.
            for (std::size_t copy = next; i > 0 && copy < next + below.size(); ++copy) {
                // A number has to stand for one entry, as members are looked up by it.
                outline[copy].member = state_.members.addLike(outline[copy].member);
                if (state_.members[outline[copy].member].set != 0)  // a set stands at one place
                    state_.members.edit(outline[copy].member, [](Member& own) { own.set = 0; });
            }
            next += below.size();
        }
        side = LevelSide::Outermost;
    } else if (isJoined) {
        // The heading stays, and the member goes on as its first child. The new ones stand in
        // front of that child or behind it, not beside the heading.
        insertEntries(outline, here + 1, depth + 1, {itself});
        insertEntries(outline, how == Insert::Before ? here + 1 : here + 2, depth + 1, members);
    } else {
        // After uses the end of the subtree, so that the member isn't parted from its children.
        insertEntries(outline, how == Insert::Before ? here : end, depth, members);
    }
    setOutline(group, std::move(outline), side);
    return put(place.axis, std::move(content));
}

// ---- Drilling

Outcome Editor::drillDownInReporter(Place place, Path path) {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    Outline children;
    for (const cube::Category child : state_.cube.children(axis.category(home), path))
        children.push_back({child.id(), 0, 1});
    // insertBeside() puts the content without naming this effect, so it is told here.
    state_.about(Effect::Drilled);
    return insertBeside(axis, place, children, Insert::InsideHere);
}

// The category above takes the place of the member and of its neighbours that lie below it. Where it is their heading
// already, they go.
Outcome Editor::drillUpInReporter(Place place, QmdsId target) {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    // The member is replaced and its neighbours may go too, so a set is asked about wherever in it
    // the member stands.
    if (!mayChangeSet(axis, home, Insert::InsideHere)) return Outcome::Refused;
    AxisContent content = axis.content();
    Group& group = content.blocks[home.block][home.group];
    const MemberTree::Node above = group.tree->parent(home.node);
    Outline outline = group.tree->outline();
    if (above != MemberTree::NoNode && outline[above].category == target) {
        // The heading itself stays and everything below it goes, whether related to the target or
        // not.
        outline.erase(outline.begin() + above + 1, outline.begin() + group.tree->end(above));
    } else {
        const std::uint32_t depth = outline[home.node].depth;
        const BelowTest isBelow(state_.cube, target);
        // The neighbours are the entries under the same heading, or the whole outline when there
        // is none.
        const std::size_t first = above == MemberTree::NoNode ? 0 : above + 1;
        std::size_t end = above == MemberTree::NoNode ? outline.size() : group.tree->end(above), here = home.node;
        for (std::size_t each = first; each < end;) {
            if (!isBelow(outline[each].category)) {
                each = subtreeEnd(outline, each);
                continue;
            }
            // What goes shifts the end, and the insertion point too if it stood in front of that.
            // With Q1, Q2, X and the member Q2, removing Q1 moves here from 1 to 0; Q2 then goes
            // from 0, X stays, and the target lands in front of X.
            const std::size_t before = outline.size();
            removeSubtree(outline, each);
            end -= before - outline.size();
            if (each < here) here -= before - outline.size();
        }
        insertEntries(outline, here, depth, {{target, 0, 1}});
    }
    setOutline(group, std::move(outline));
    return put(place.axis, std::move(content), Effect::Drilled);
}

}  // namespace grid
