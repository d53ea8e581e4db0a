// The tree views of the window, and the commands that only they have.
#pragma once

namespace windows {

enum TreeCommand : int { InsertMeasureFolder = 3760 };

}  // namespace windows
