// Makes what was built permanent, or drops it.
//
// A commit is a list of steps: each works out or checks what changes have left to do, the last ones write records and
// commit storage. A step that fails ends it; nothing is permanent then, and the caller may mend and commit again, or
// roll back.
#pragma once

#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;

Result<> commitBuild(CubeConnection& cube);
Result<> rollbackBuild(CubeConnection& cube);

// Brings all rows that were inserted to storage and to the categories above them.
Result<> finishRows(CubeConnection& cube);

// Makes the cells of a cube that is being built those of its rows and tree as they are now.
Result<> prepareCells(CubeConnection& cube);

// To be called before a main link between the two is added or removed: what rows are filed at the parent itself can't
// be told afterwards. A child without rows makes no difference.
Result<> beforeChildrenChange(CubeConnection& cube, std::uint32_t parent, std::uint32_t child);

// To be called before a category without children is removed: another one, if any, takes its rows.
Result<> passRowsOn(CubeConnection& cube, std::uint32_t category, std::uint32_t heir);

}  // namespace local
