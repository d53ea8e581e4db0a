// What the context menus of a report hold.
#pragma once

#include <vector>

#include "client/page/actions/action.h"
#include "client/page/frame.h"
#include "desktop/commands/command.h"

namespace desktop {
class Commands;
}

namespace windows {

// The commands for what was hit.
std::vector<int> contextMenu(const page::Hit& hit, const desktop::Commands& commands);

// Entries of the menus "Drill Up" and "Drill Down" for what is current: the categories that can be reached, by name.
std::vector<desktop::MenuEntry> drillUpEntries(const actions::Scene& scene);
// Below each stand its first children, to be looked at only.
std::vector<desktop::MenuEntry> drillDownEntries(const actions::Scene& scene);

}  // namespace windows
