// Measures that are known down to some category only. Allocation records say what they give below it:
//
//   at the category itself   no source, kind SameValue. Its allocation measure says what the records below are like:
//                            none: SameValue, the measure itself: AlwaysMissing, another one: SharedValue by it
//   at each one below        the category as source, and its own kind
#pragma once

#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;

// Writes the records below the categories, where these or the tree have changed.
Result<> spreadAllocations(CubeConnection& cube);

}  // namespace local
