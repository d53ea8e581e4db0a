// What a member of a report has of its own. Most have nothing: they are a category in its group, and no more.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/grid/rankinfo.h"
#include "client/grid/terms.h"

namespace grid {

// An empty row or column behind a member, in Reporter reports.
struct Blank {
    FormatId format = NoFormat;
    int extent = NoExtent;
    bool operator==(const Blank&) const = default;
};

struct Member {
    std::string label;  // the user's; empty: the one below, or the cube's name
    std::string name;   // that a calculation, rank or forecast was given when it was made
    FormatId format = NoFormat;
    int rowExtent = NoExtent;  // its height where it stands on the rows
    int columnExtent = NoExtent;
    bool hidden = false;      // by the user
    bool removed = false;     // from an Explorer group, whose owner has it
    bool precedence = false;  // raised: where calculations meet, this one is worked out last
    bool summary = false;     // placed as one, though it repeats nothing
    std::vector<Blank> blanks;
    PoolNumber expression = 0;  // of a calculation, rank or forecast; 0: the member is its category
    std::shared_ptr<const RankInfo> rank;
    int set = 0;  // the number of the category set that it came with or, of calculations, was made in

    bool operator==(const Member&) const;
};

}  // namespace grid
