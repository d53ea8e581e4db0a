// One function for each folder of views, sheets or dialogs: it tells the registry what the folder brings. Add yours
// here and call it in kinds.cpp, behind those whose place it takes.
#pragma once

#include "builder/windows/shell/registry.h"

namespace windows {

void addPlainKinds(Registry& registry);
void addPlainViews(Registry& registry);

}  // namespace windows
