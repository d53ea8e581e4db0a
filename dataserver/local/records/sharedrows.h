// Rows that are filed at several categories of a dimension. A category that is removed leaves its rows to all of its
// parents, and those below it keep theirs: one owner for each row doesn't tell the whole truth any more. Totals by
// owner aren't used along such a dimension; selecting the rows of each category stays right.
#pragma once

#include <cstdint>

#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;
struct DimensionRecord;

// To be called before the rows of a category are passed on.
Result<> noteSharedRows(CubeConnection& cube, std::uint32_t category);
Result<bool> sharesRows(CubeConnection& cube, const DimensionRecord& dimension);

}  // namespace local
