// Menu files of earlier releases. Of these stay the items with which users started programs of their own.
//
//   file   1000 (2 bytes), then a list
//   list   the count of its items (2), then each: whether it is visible (1), number (2), first name, kind (2); then
//            line             nothing
//            launch item      command, name, key
//            group            name, key, a list of its own
//            any other        name, key
//   key    0 (2), or another number and 3 bytes
//
// Texts are those of archives.
#pragma once

#include <cstdint>
#include <deque>
#include <span>

#include "desktop/commands/toolbars.h"

namespace windows {

// Throws support::BytesError.
std::deque<desktop::LaunchItem> launchItemsOf(std::span<const std::uint8_t> menuFile);
// Once, from the file that the user's settings name.
void takeOldMenu(desktop::Toolbars& toolbars);

}  // namespace windows
