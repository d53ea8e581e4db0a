// Which of the source's rows a subcube takes its values from.
//
// Measures come in lanes: those of a lane take their values from the same categories' rows. Most share one lane. A
// measure that is known only above a new root has a lane of its own, and so have measures that aren't rolled up, since
// any kept category may hold their values.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "dataserver/local/engine/detailrows.h"
#include "dataserver/local/subcube/subcubeplan.h"

namespace local {

struct Lane {
    bool ownRows = false;             // rows count at the category at which they are filed, nowhere else
    std::vector<std::uint32_t> from;  // for each dimension the category whose rows are taken; 0: all

    bool operator==(const Lane&) const = default;
};

struct Lanes {
    std::vector<Lane> lanes;
    std::vector<DetailQuery> queries;  // one for each; their columns are numbered as the subcube's
    std::size_t columns = 0;           // of the subcube
};

Result<Lanes> lanesOf(CubeConnection& source, const SubcubePlan& plan);

// Calls use() for each piece of the source that has rows for the subcube.
Result<> forEachPiece(CubeConnection& source, const SubcubePlan& plan, const Lanes& lanes,
                      const std::function<Result<>(const DetailPiece& piece)>& use);

}  // namespace local
