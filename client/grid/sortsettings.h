// How the members of an axis are ordered, and what its gathered "Other" looks like.
#pragma once

#include "client/grid/terms.h"

namespace grid {

struct SortSettings {
    SortBy by = SortBy::Nothing;
    SortOrder order = SortOrder::Ascending;
    PoolNumber decider = 0;  // the member of the other axis by whose values it is ordered
    bool repeats = false;    // whenever members or values change

    bool operator==(const SortSettings&) const = default;
};

struct OtherSettings {
    FormatId format = NoFormat;
    bool hidden = false;
    bool select = false;  // when it appears next
    int extent = NoExtent;
    bool operator==(const OtherSettings&) const = default;
};

}  // namespace grid
