// The step of a commit that works out the totals of upper categories (engine/uppertotals.h) from the rows as they are
// stored by then.
#pragma once

#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;

Result<> keepUpperTotals(CubeConnection& cube);

}  // namespace local
