// A cell value as text, where nobody formats it.
#pragma once

#include <string>

#include "dataserver/util/value.h"

namespace grid {

// Its digits, or the word for what is no number: "na", "/0", "overflow" ...
std::string valueText(const QmdsValue& value);

}  // namespace grid
