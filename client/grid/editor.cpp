#include "client/grid/editor.h"

#include <algorithm>

#include "client/grid/explorerfill.h"
#include "client/grid/gridstate.h"

namespace grid {

bool Editor::canDrillDown(Place place, Path path) const {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    return home && axis.category(home) != 0 && !axis.isSummary(home) &&
           state_.cube.category(axis.category(home)).hasChildren(path);
}

bool Editor::canDrillUp(Place place) const {
    return !targets(place).empty();
}

std::vector<QmdsId> Editor::targets(Place place) const {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    if (!home) return {};
    const auto parents = state_.cube.category(axis.group(home).owner).allParents();
    return {parents.ids().begin(), parents.ids().end()};
}

Outcome Editor::drillDown(Place place, Path path) {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    if (!home) return Outcome::NoMember;
    if (!canDrillDown(place, path)) return Outcome::Refused;
    return setOwner(place, axis.category(home), path);
}

Outcome Editor::drillUp(Place place, QmdsId target) {
    const std::vector<QmdsId> parents = targets(place);
    if (parents.empty())
        return state_.axis(place.axis).home(place.position, place.level) ? Outcome::Refused : Outcome::NoMember;
    if (target == 0) target = parents.front();
    if (std::ranges::find(parents, target) == parents.end()) return Outcome::NoTarget;
    return setOwner(place, target, Path::Main);
}

Outcome Editor::setOwner(Place place, QmdsId owner, Path path) {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    AxisContent content = axis.content();
    Group& group = content.blocks[home.block][home.group];
    group.owner = owner;
    group.path = path;
    fill(group, state_, place.axis);
    const cube::Category shown = state_.cube.category(owner);
    if (!state_.replace(place.axis, std::move(content), Effects(Effect::Filter) | Effect::Drilled))
        return Outcome::TooLarge;
    state_.cube.line().choose(state_.cube.line().find(shown.dimension()), shown);
    return Outcome::Done;
}

}  // namespace grid
