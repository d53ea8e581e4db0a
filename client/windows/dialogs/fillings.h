// What displays are filled with: their background, and the pattern that marks the categories of subsets.
#pragma once

#include "client/windows/registry.h"

namespace windows {

void addFillings(Registry& registry);

}  // namespace windows
