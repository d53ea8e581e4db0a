// Lists of plain texts: what a check of the model found, the names that a directory or package has.
#pragma once

#include "builder/automation/lists.h"

namespace loomauto {

using ReadNames = std::function<std::vector<std::string>()>;

// The list reads its texts now, and with `anew` each time when one of them is asked for.
Object namesOf(const Object& owner, ReadNames read, bool anew = true);

}  // namespace loomauto
