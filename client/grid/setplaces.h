// Where the members of a category set stand on an axis. An order may have parted them, so that others stand between.
#pragma once

#include <vector>

#include "client/grid/gridstate.h"
#include "client/grid/outlineedits.h"

namespace grid {

struct SetPlaces {
    // Members side by side with all below them; the set's calculations are among them.
    struct Stretch {
        MemberTree::Node first, end;
    };
    AxisId axis = AxisId::Rows;
    int block = -1, group = -1;
    std::uint32_t depth = 0;
    std::vector<Stretch> stretches;

    explicit operator bool() const { return block >= 0; }
};
SetPlaces placesOf(const GridState& state, int set);
const MemberTree& treeOf(const GridState& state, const SetPlaces& places);

// Its categories as they stand there now.
SetOrder orderOf(const GridState& state, const SetPlaces& places);

// Puts members in the place of all that a set has in an outline. With an order each one goes back to where it stood,
// and what is new comes last; else all go to the first place, as they are given.
void replaceSet(Outline& outline, const SetPlaces& places, const Outline& members, const SetOrder& order);

}  // namespace grid
