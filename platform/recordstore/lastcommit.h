// For a commit that marked the beginning of a change which was then given up.
#pragma once

namespace recordstore {

// The current store's backOut() leads to the commit before the last one again; the file stays as it is. False, without
// effect, when records have changed since the last commit and weren't undone, or when no way back to the one before is
// left.
bool forgetLastCommit();

}  // namespace recordstore
