// The result of a saved query that lives on an axis of a Reporter report. Its members are found anew when the report is
// opened on another cube or the query runs again; they keep their place, what they have of their own, and the
// calculations over all of them. A set whose members the user changes by hand is broken: they stay, as plain
// categories.
#pragma once

#include <vector>

#include "client/grid/calculations.h"
#include "client/grid/member.h"
#include "client/grid/terms.h"

namespace grid {

// The categories of a set in the order that the user gave them, for each stretch of them on the axis.
using SetOrder = std::vector<std::vector<QmdsId>>;

struct CategorySet {
    int number = 0;  // what its members have in Member::set
    int query = 0;   // the key of its saved query

    struct Calculation {
        CalculationRequest request;  // without its members, which are those of the set
        MemberId member = 0;
    };
    std::vector<Calculation> calculations;

    // Of a set that was read and isn't filled yet: what its members had, all of them or one category.
    Member common;
    struct Kept {
        PoolNumber category = 0;
        MemberId member = 0;
    };
    std::vector<Kept> kept;
};

}  // namespace grid
