// Models whose program died. Their paths name the work copy, as they have no id.
#pragma once

#include "builder/automation/lists.h"

namespace loomauto {

// Throws when its work copy is no more.
SuspendedModel suspendedAt(const Object& item);

}  // namespace loomauto
