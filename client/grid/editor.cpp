/*
 * Decides which edits of an axis are possible and carries them out, with separate ways for
 * Explorer and Reporter reports. An edit looks up the heading's home first, returns an outcome
 * other than Done when a rule forbids it, and only then touches the state. Edits of whole axes
 * work on copies of the content, which put() hands to the state. Where two axes change, the second
 * is put only if the first was accepted, so the Change around the call has to take back a
 * half-finished edit.
 */
#include "client/grid/editor.h"

#include <algorithm>

#include "client/grid/explorerfill.h"
#include "client/grid/gridstate.h"
#include "client/grid/newmembers.h"

namespace grid {

// The one reason for which the state turns content down is passed on as TooLarge.
Outcome Editor::put(AxisId axis, AxisContent content, Effects more) {
    return state_.replace(axis, std::move(content), more) ? Outcome::Done : Outcome::TooLarge;
}

// ---- Inserting

Inserts Editor::allowed(Place place, Categories categories) const {
    if (categories.empty()) return {};
    if (state_.mode == Mode::Explorer) return allowedInExplorer(place, categories[0]);
    const Axis& axis = state_.axis(place.axis);
    const Position count = axis.count();
    // The order of these tests matters: on an empty axis the position behind the last is 0 as
    // well, and it has to answer After, not Before.
    if (count == 0) return Insert::After;
    if (place.position == NoPosition) return Inserts(Insert::Replace) | Insert::Before | Insert::After;
    if (place.position == count) return Insert::Before;
    const MemberId member = axis.at(place.position, place.level);
    if (member == 0) return {};
    // Replace is for the whole axis only, at position -1; at a single member the categories join
    // what is there. A rank can't have anything inside it.
    const Inserts all = Inserts::ofWord(0x7F) - Insert::Replace;
    return axis.kind(member) == MemberKind::Rank ? all - (Inserts(Insert::InsideHere) | Insert::InsideAll) : all;
}

Outcome Editor::insert(Place place, Categories categories, Insert how, AddOptions options) {
    if (categories.empty()) return Outcome::NoTarget;
    // Asked again here, so callers needn't call allowed() first, and members are made only for an
    // insert that will be tried.
    if (!allowed(place, categories).has(how)) return Outcome::Refused;
    if (state_.mode == Mode::Explorer) return insertInExplorer(place, categories[0], how);
    return insertInReporter(place, makeMembers(state_, categories, options), how);
}

// ---- Drilling

bool Editor::canDrillDown(Place place, Path path) const {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    // The home is tested first, since the other questions need one. Headings without a category
    // and summaries can't be drilled.
    return home && axis.category(home) != 0 && !axis.isSummary(home) &&
           state_.cube.category(axis.category(home)).hasChildren(path);
}

std::vector<QmdsId> Editor::targets(Place place) const {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    if (!home) return {};
    // In an Explorer report the group shows what belongs to its owner, so the way up starts from
    // the owner whichever heading was picked. In a Reporter report it starts from the heading's
    // own category.
    const QmdsId from = state_.mode == Mode::Explorer ? axis.group(home).owner : axis.category(home);
    if (from == 0) return {};
    const auto parents = state_.cube.category(from).allParents();
    return {parents.ids().begin(), parents.ids().end()};
}

Outcome Editor::drillDown(Place place, Path path) {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    // Tested apart from canDrillDown(), which would answer false here too, to tell a missing
    // member from one that can't be drilled.
    if (!home) return Outcome::NoMember;
    if (!canDrillDown(place, path)) return Outcome::Refused;
    if (state_.mode == Mode::Reporter) return drillDownInReporter(place, path);
    return setOwner(axis, home, axis.category(home), path, Effect::Drilled);
}

Outcome Editor::drillUp(Place place, QmdsId target) {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    if (!home) return Outcome::NoMember;
    const std::vector<QmdsId> parents = targets(place);
    if (parents.empty()) return Outcome::Refused;
    if (target == 0) {
        // The way on which the user came; else the first main parent.
        const MemberTree::Node above = axis.group(home).tree->parent(home.node);
        // A heading without one above it gives 0. With parents 7 and 9, a heading 9 above leads to
        // 9, while 0 or a category that is no parent leads to 7.
        const QmdsId heading = above == MemberTree::NoNode ? 0 : axis.group(home).tree->category(above);
        target = std::ranges::find(parents, heading) != parents.end() ? heading : parents.front();
    }
    // Matters for a target the caller chose; one worked out above is a parent already.
    if (std::ranges::find(parents, target) == parents.end()) return Outcome::NoTarget;
    if (state_.mode == Mode::Reporter) return drillUpInReporter(place, target);
    return setOwner(axis, home, target, Path::Main, Effect::Drilled);
}

// ---- Whole axes

Outcome Editor::swapAxes(AxisId a, AxisId b) {
    if (a == b) return Outcome::Done;
    // One empty axis is fine in a Reporter report, where the swap just moves the content over. An
    // Explorer report needs content on both.
    const bool isEmptyA = state_.axis(a).count(List::Actual) == 0, isEmptyB = state_.axis(b).count(List::Actual) == 0;
    if (isEmptyA && isEmptyB) return Outcome::EmptyAxis;
    if (state_.mode == Mode::Explorer && (isEmptyA || isEmptyB)) return Outcome::EmptyAxis;
    // Both copies are taken before the first put(), which replaces what the second one is read
    // from.
    AxisContent first = state_.axis(b).content(), second = state_.axis(a).content();
    if (state_.mode == Mode::Explorer)  // an axis may show its total where the other one doesn't
        for (const auto& [content, axis] : {std::pair{&first, a}, {&second, b}})
            for (Block& block : content->blocks)
                for (Group& group : block) fill(group, state_, axis);
    state_.about(Effects(membersOf(a)) | membersOf(b));
    // The current position and level go along with the content they point into.
    std::swap(state_.currentOn(a).position, state_.currentOn(b).position);
    std::swap(state_.currentOn(a).level, state_.currentOn(b).level);
    const Outcome outcome = put(a, std::move(first));
    return outcome == Outcome::Done ? put(b, std::move(second)) : outcome;
}

Outcome Editor::moveGroup(Place from, Place to) {
    const Axis::Home source = state_.axis(from.axis).home(from.position, from.level);
    if (!source) return Outcome::NoGroup;
    const Axis::Home target = state_.axis(to.axis).home(to.position, to.level);
    // Only position -1 may lack a target, and it means a block of its own. Any other place without
    // a heading is a mistake of the caller.
    if (!target && to.position != NoPosition) return Outcome::NoGroup;
    AxisContent left = state_.axis(from.axis).content();
    AxisContent joined = from.axis == to.axis ? left : state_.axis(to.axis).content();
    Block& block = left.blocks[source.block];
    // A copy, since the group is erased from its old block later on.
    Group moving = block[source.group];
    if (moving.owner != 0) fill(moving, state_, to.axis);  // which may show its total where the other one doesn't
    // True when the last group of an axis leaves for another one. In an Explorer report only the
    // layers may be emptied like this, and a block of its own may go only to an empty axis.
    const bool wouldBeEmpty = block.size() == 1 && left.blocks.size() == 1 && from.axis != to.axis;
    if (state_.mode == Mode::Explorer &&
        ((wouldBeEmpty && from.axis != AxisId::Layers) || (!target && state_.axis(to.axis).count(List::Actual) > 0)))
        return Outcome::Refused;
    // Removes the group at its old indices, and its block too when nothing is left in it, so that
    // no empty block remains.
    const auto take = [&](AxisContent& content) {
        Block& block = content.blocks[source.block];
        block.erase(block.begin() + source.group);
        if (block.empty()) content.blocks.erase(content.blocks.begin() + source.block);
    };
    if (!target) {
        joined.blocks.push_back({moving});
    } else {
        // A group dropped on itself stays where it is, and nothing is put.
        if (from.axis == to.axis && source.block == target.block && source.group == target.group) return Outcome::Done;
        Block& there = joined.blocks[target.block];
        there.insert(there.begin() + target.group + 1, moving);
        // Taken away below from the same content: its place has moved when it stood behind.
        if (from.axis == to.axis && source.block == target.block && source.group > target.group) {
            // Moving C behind A in A, B, C gives A, C, B, C; the old C is now at 3 instead of 2,
            // and erasing it leaves A, C, B.
            there.erase(there.begin() + source.group + 1);
            return put(to.axis, std::move(joined));
        }
    }
    // Here the old indices still hold: the group went into another block, into a new one at the
    // end, or behind its old place in the same block.
    if (from.axis == to.axis) {
        take(joined);
        return put(to.axis, std::move(joined));
    }
    take(left);
    // Checked before either axis is put, so a target that would grow too large is refused while
    // both are still unchanged.
    if (countPositions(joined.blocks) > MostPositions) return Outcome::TooLarge;
    // The source goes first, so the group never stands on both axes at once.
    const Outcome outcome = put(from.axis, std::move(left));
    return outcome == Outcome::Done ? put(to.axis, std::move(joined)) : outcome;
}

}  // namespace grid
