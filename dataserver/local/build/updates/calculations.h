// Measures and categories whose values are calculated from others. A measure's text is compiled when it is set; a
// category's waits for the commit, when all categories are there that it may name.
#pragma once

#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;

// Compiles the calculations of categories that were set since the last commit.
Result<> compileCalculations(CubeConnection& cube);

// Forgets them.
void dropCalculations(CubeConnection& cube);

}  // namespace local
