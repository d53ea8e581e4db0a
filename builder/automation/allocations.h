// Rows of all that measures can be allocated to: dimensions, levels and categories.
#pragma once

#include "builder/automation/rows.h"

namespace loomauto {

Members allocation();

}  // namespace loomauto
