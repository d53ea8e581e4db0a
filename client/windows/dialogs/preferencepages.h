// The pages of the preferences that are about reports and the program as a whole.
#pragma once

#include "client/windows/registry.h"

namespace windows {

void addPreferencePages(Registry& registry);

}  // namespace windows
