// "Print": the report on paper or into a PDF file, over as many sheets as its rows and columns need.
#pragma once

#include "client/windows/registry.h"

namespace windows {

void addPrinting(Registry& registry);

}  // namespace windows
