// What some rows of a measure add up to. Totals of parts merge in any order: sums of integers are exact, so the result
// never depends on who added what, or on how many threads there were.
#pragma once

#include <cstdint>
#include <limits>

#include "dataserver/local/engine/column.h"
#include "dataserver/util/value.h"

namespace local {

// Which part of a total is asked for; the others aren't worked out.
enum class Fold : std::uint8_t { Sum, Smallest, Largest };

struct Total {
    __int128 sum = 0;
    std::int64_t smallest = std::numeric_limits<std::int64_t>::max();
    std::int64_t largest = std::numeric_limits<std::int64_t>::min();
    std::uint64_t rows = 0;   // with a number
    std::uint8_t failed = 0;  // the highest state of a row that failed

    void merge(const Total& other);
    // Overflows and errors beat every number, a division by zero shows only when there is none, missing comes last.
    qmds::Number number(Fold fold, std::uint16_t decimals) const;
};

// Adds the given rows of a block, which are used up.
void addRows(const MeasureColumns::Block& block, RowSet& rows, Fold fold, Total& total);

}  // namespace local
