// Putting dimensions on the axes of an Explorer report, and drilling in it. A dimension stands in one group.
#include <algorithm>

#include "client/grid/editor.h"
#include "client/grid/explorerfill.h"
#include "client/grid/gridstate.h"

namespace grid {

// The first hit is the answer, as a dimension has one group at most. The result holds places and
// not references, so it is good only as long as no group before it comes or goes; the methods
// below look it up before they change their copies.
std::optional<Editor::Standing> Editor::find(QmdsId dimension) const {
    for (const Axis& axis : state_.axes) {
        const auto& blocks = axis.content().blocks;
        for (std::size_t block = 0; block < blocks.size(); ++block)
            for (std::size_t group = 0; group < blocks[block].size(); ++group)
                if (blocks[block][group].dimension == dimension)
                    return Standing{axis.id(), static_cast<int>(block), static_cast<int>(group)};
    }
    return {};
}

// Cells need a measure, so a folder of measures stands for its first one.
void Editor::follow(QmdsId category) {
    cube::Category shown = state_.cube.category(category);
    cube::DimensionLine& line = state_.cube.line();
    // For measures this place is replaced below by that of the active measure. If there is no
    // place on the line or no category to show, the line stays as it is and no failure is
    // reported.
    std::size_t place = line.find(shown.dimension());
    if (shown.dimension().isMeasures()) {
        place = line.activeMeasurePlace();
        shown = state_.cube.firstMeasure(category);
    }
    if (place != cube::DimensionLine::None && shown) line.choose(place, shown);
}

// ---- What may be put where

Inserts Editor::allowedInExplorer(Place place, QmdsId category) const {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    // Replacing is allowed even at an empty place. There, and on members without a category such
    // as calculations, it is the only choice.
    Inserts allowed = Insert::Replace;
    if (!home || axis.category(home) == 0) return allowed;
    const Group& group = axis.group(home);
    const QmdsId dimension = state_.cube.category(category).dimension().id();
    // Another dimension can go around or inside the groups that are here, but it can't add a level
    // to this one.
    if (dimension != group.dimension) {
        const auto standing = find(dimension);
        // Moving the only group away would leave rows or columns empty, which layers may be.
        // Replacing stays allowed, since an exchange puts something in its stead.
        const auto isOnlyGroup = [&] {
            const auto& blocks = state_.axis(standing->axis).content().blocks;
            return standing->axis != AxisId::Layers && blocks.size() == 1 && blocks[0].size() == 1;
        };
        // The lambda reads standing, so the test for a missing group has to come first.
        if (!standing || !isOnlyGroup()) allowed |= Inserts(Insert::OutsideAll) | Insert::InsideAll;
        return allowed;
    }
    // A level above is made from the owner's parent, which addLevel takes without asking again.
    if (state_.cube.category(group.owner).hasParents()) allowed |= Insert::OutsideHere;
    const MemberTree& tree = *group.tree;
    // A level below makes sense if one plain member at the innermost level has children, and the
    // first such leaf settles it. With two levels, leaves at depth 1 don't count, nor do summaries
    // and calculations.
    for (Position leaf = 0; leaf < tree.leaves(); ++leaf)
        if (const Axis::Home each{home.block, home.group, tree.leaf(leaf)};
            axis.category(each) != 0 && !axis.isSummary(each) && tree.depthOf(each.node) == group.levelCount() &&
            state_.cube.category(axis.category(each)).hasChildren())
            return allowed | Insert::InsideHere;
    return allowed;
}

// Asks allowedInExplorer again, so the helpers called below can count on its conditions. An empty
// place allows only Replace, which is why a missing home leads straight to replaceAxis.
Outcome Editor::insertInExplorer(Place place, QmdsId category, Insert how) {
    if (!allowedInExplorer(place, category).has(how)) return Outcome::Refused;
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    if (!home) return replaceAxis(place.axis, category);
    if (how == Insert::OutsideAll || how == Insert::InsideAll) return addGroup(place, category, how);
    if (how != Insert::Replace) return addLevel(place, how);
    // Within one dimension only the owner changes and the group keeps its levels. Another
    // dimension brings a group of its own.
    const QmdsId dimension = state_.cube.category(category).dimension().id();
    if (dimension == axis.group(home).dimension) return setOwner(axis, home, category, Path::Main, {});
    return replaceGroup(place, category);
}

// ---- Owners and levels

Outcome Editor::setOwner(const Axis& axis, const Axis::Home& home, QmdsId owner, Path path, Effects more) {
    // Changes a copy of the content; the group on the axis stays as it is until put takes the copy
    // over.
    AxisContent content = axis.content();
    Group& group = content.blocks[home.block][home.group];
    group.show(owner);
    group.path = path;
    // What was removed comes back.
    std::vector<MemberId> removed;
    for (const Remembered& each : rememberedOf(group, state_.members))
        if (state_.members[each.member].removed) removed.push_back(each.member);
    // Has to happen before the filling, which is given the state and should find these members no
    // longer removed.
    state_.members.edit(removed, [](Member& own) { own.removed = false; });
    fill(group, state_, axis.id());
    const Outcome outcome = put(axis.id(), std::move(content), more | Effect::Filter);
    // The dimension line goes along only if the axis has taken the change, so the two don't drift
    // apart.
    if (outcome == Outcome::Done) follow(owner);
    return outcome;
}

// One level more above: the owner's parent with all its children. Or one more below.
Outcome Editor::addLevel(Place place, Insert how) {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    AxisContent content = axis.content();
    Group& group = content.blocks[home.block][home.group];
    // Levels are stored from the innermost outwards. From levels a and b, one more inside gives
    // new, a, b and one more outside gives a, b, new.
    if (how == Insert::InsideHere) {
        group.levels.emplace(group.levels.begin());
    } else {
        group.levels.emplace_back();
        // A category may have several parents, and the first one becomes the owner. That there is
        // one was established by allowedInExplorer.
        group.show(state_.cube.category(group.owner).parents().front().id());
    }
    fill(group, state_, place.axis);
    // Copied now, because group refers into content, which is moved away on the next line.
    const QmdsId owner = group.owner;
    const Outcome outcome = put(place.axis, std::move(content), Effect::Filter);
    if (outcome == Outcome::Done) follow(owner);
    return outcome;
}

// ---- Dimensions that come, go and change places

Outcome Editor::replaceGroup(Place place, QmdsId category) {
    // If the dimension that comes already stands somewhere, the two groups change places. If not,
    // a new group is made and the one that stood here is dropped.
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    const QmdsId dimension = state_.cube.category(category).dimension().id();
    const auto standing = find(dimension);
    AxisContent content = axis.content();
    Group& here = content.blocks[home.block][home.group];
    // A group that stands somewhere is copied with all it has, such as its levels, and only its
    // owner is set anew.
    Group coming = standing ? state_.axis(standing->axis).content().blocks[standing->block][standing->group]
                            : explorerGroup(dimension, category);
    coming.show(category);
    const Group going = std::exchange(here, std::move(coming));
    fill(here, state_, place.axis);
    // On the same axis the group that goes was already filled for this axis, so it only needs its
    // new place. On another axis it is filled again for that one.
    if (standing && standing->axis == place.axis) {
        content.blocks[standing->block][standing->group] = going;
    } else if (standing) {
        AxisContent there = state_.axis(standing->axis).content();
        Group& group = there.blocks[standing->block][standing->group] = going;
        fill(group, state_, standing->axis);
        // Counted before the other axis is put, so that a report too large is turned down while
        // both axes are still unchanged.
        if (countPositions(content.blocks) > MostPositions) return Outcome::TooLarge;
        if (const Outcome outcome = put(standing->axis, std::move(there)); outcome != Outcome::Done) return outcome;
    }
    const Outcome outcome = put(place.axis, std::move(content), Effect::Filter);
    if (outcome == Outcome::Done) follow(category);
    return outcome;
}

// Puts a dimension around or inside the group at this place, taking it from where it stood before.
// The other axis gives up its group first, then this one takes it in.
Outcome Editor::addGroup(Place place, QmdsId category, Insert how) {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    const QmdsId dimension = state_.cube.category(category).dimension().id();
    const auto standing = find(dimension);
    AxisContent content = axis.content();
    Group coming = standing ? state_.axis(standing->axis).content().blocks[standing->block][standing->group]
                            : explorerGroup(dimension, category);
    coming.show(category);
    fill(coming, state_, place.axis);
    Block& block = content.blocks[home.block];
    // Groups run from the innermost outwards, like levels. At group 1, outside means index 2 and
    // inside means index 1, which pushes the present group outwards.
    std::ptrdiff_t target = home.group + (how == Insert::OutsideAll ? 1 : 0);
    if (standing && standing->axis == place.axis) {
        block.erase(block.begin() + standing->group);
        // Taking out a group before the target moves the rest down by one. If group 0 goes and the
        // target was 2, the place is now 1.
        if (standing->group < target) --target;
    }
    block.insert(block.begin() + target, std::move(coming));
    if (countPositions(content.blocks) > MostPositions) return Outcome::TooLarge;
    if (standing && standing->axis != place.axis) {
        AxisContent there = state_.axis(standing->axis).content();
        Block& left = there.blocks[standing->block];
        left.erase(left.begin() + standing->group);
        // Taking the group out may leave its block without any, and an empty block is not kept.
        if (left.empty()) there.blocks.clear();
        if (const Outcome outcome = put(standing->axis, std::move(there)); outcome != Outcome::Done) return outcome;
    }
    const Outcome outcome = put(place.axis, std::move(content), Effect::Filter);
    if (outcome == Outcome::Done) follow(category);
    return outcome;
}

// The whole axis shows one dimension. If that stood on another axis, what stood here goes there.
Outcome Editor::replaceAxis(AxisId axis, QmdsId category) {
    const QmdsId dimension = state_.cube.category(category).dimension().id();
    const auto standing = find(dimension);
    // The copy is emptied, not the axis, so a group that stands on this same axis can still be
    // read from the state below.
    AxisContent content = state_.axis(axis).content();
    const std::vector<Block> stoodHere = std::exchange(content.blocks, {});
    Group coming = standing ? state_.axis(standing->axis).content().blocks[standing->block][standing->group]
                            : explorerGroup(dimension, category);
    coming.show(category);
    fill(coming, state_, axis);
    content.blocks.push_back({std::move(coming)});
    if (countPositions(content.blocks) > MostPositions) return Outcome::TooLarge;
    // If the dimension stood on this axis, its neighbours simply drop out. If it stood on another,
    // all groups from here, whatever their block, go into the block it left, at the place it left.
    if (standing && standing->axis != axis) {
        AxisContent there = state_.axis(standing->axis).content();
        Block& block = there.blocks[standing->block];
        auto place = block.erase(block.begin() + standing->group);
        for (const Block& each : stoodHere) place = block.insert(place, each.begin(), each.end());
        if (block.empty() && standing->axis != AxisId::Layers) return Outcome::Refused;  // nothing would be left there
        // All groups of that block are filled for their axis, because some of them come from this
        // one.
        for (Group& group : block) fill(group, state_, standing->axis);
        if (block.empty()) there.blocks.clear();
        if (const Outcome outcome = put(standing->axis, std::move(there)); outcome != Outcome::Done) return outcome;
    }
    const Outcome outcome = put(axis, std::move(content), Effect::Filter);
    if (outcome == Outcome::Done) follow(category);
    return outcome;
}

}  // namespace grid
