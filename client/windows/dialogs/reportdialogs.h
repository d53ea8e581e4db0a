// The commands on a report that ask something first: sort, rename, go to a layer, forecast; and the explanation.
#pragma once

#include "client/windows/registry.h"

namespace windows {

void addReportDialogs(Registry& registry);

}  // namespace windows
