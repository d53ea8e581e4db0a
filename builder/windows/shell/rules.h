// Which commands on the whole model can be used now.
#pragma once

#include "builder/document/facts.h"

namespace windows {

bool isPossible(int command, const document::Facts& facts);

}  // namespace windows
