// The user's menu entry for the program, and the file types that it opens: reports and cubes.
#pragma once

#include <string>

#include "platform/result.h"

namespace windows {

// Below the user's data folder ($XDG_DATA_HOME).
platform::Result<void> writeDesktopEntry(const std::string& program);
platform::Result<void> removeDesktopEntry();
// Whether it is there and starts this program.
bool hasDesktopEntry(const std::string& program);

}  // namespace windows
