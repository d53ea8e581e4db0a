// What all data sources have.
#pragma once

#include "builder/automation/rows.h"

namespace loomauto {

// `types`: the kinds of sources that one of this class can be.
Members sourceRows(std::initializer_list<SourceType> types);

}  // namespace loomauto
