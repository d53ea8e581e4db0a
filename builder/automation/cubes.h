// Rows of cubes that need a file of their own.
#pragma once

#include "builder/automation/rows.h"

namespace loomauto {

// What a cube shows of dimensions and measures: it changes at once.
Members cubeContent();
// The user classes that may open it.
Members removesUser();

}  // namespace loomauto
