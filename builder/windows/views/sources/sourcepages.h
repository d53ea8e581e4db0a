// What the data source viewer shows of sources and their columns: the first rows, and the SQL of a query.
#pragma once

#include "builder/windows/shell/objectkind.h"

namespace windows {

// For ObjectKind::viewerPages().
std::vector<ViewerPageMaker> sourcePages(const LwObject& object);

}  // namespace windows
