// What meets in a calculated cell: coordinates, and calculations in the order in which they are worked out.
//
// Rows A + B and columns X / Y have two readings. The calculation of the higher type is worked out last, so that the
// cell is (A + B at X) / (A + B at Y); a member's precedence turns that round.
#pragma once

#include <vector>

#include "client/formats/calculations/expressiontree.h"
#include "client/grid/terms.h"

namespace formats {

struct Coordinate {
    QmdsId id = 0;
    QmdsId dimension = 0;
    grid::AxisId axis = grid::AxisId::Rows;
    std::vector<QmdsId> rollup = {};  // several categories as one, in the place of `id`
};

struct Calculation {
    const ExpressionTree* tree = nullptr;
    Type type = Type::None;
    grid::AxisId axis = grid::AxisId::Rows;
    QmdsId dimension = 0;  // of its first category
    bool isRaised = false;
    bool hasRank = false;
    bool isInnermost = true;  // stands in the innermost group of its axis
};

struct CellTerms {
    std::vector<Coordinate> coordinates;
    std::vector<Calculation> calculations;  // the one worked out last in front
    bool holdsNothing = false;              // the place of a subset without members is among them

    // Puts it in its place among those from `first` on.
    void add(const Calculation& calculation, std::size_t first = 0);
    // Two business functions have no value together, nor has one with a rank, or anything with nothing.
    bool canMeet() const;
};

}  // namespace formats
