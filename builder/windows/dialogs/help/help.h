// Help pages and documents of the suite, shown by the desktop's browser.
#pragma once

namespace windows {

// The page for this number, as windows, pages and messages have it; 0: the beginning.
void showHelp(int page = 0);

}  // namespace windows
