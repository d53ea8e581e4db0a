// The grid's own attributes of `ReportSettings`. Each is written only where it differs from a new report.
#pragma once

#include <pugixml.hpp>

#include "client/grid/settings.h"
#include "client/grid/terms.h"

namespace grid {

void writeSettings(pugi::xml_node element, const Settings& settings);
// Throws support::ReadError.
Settings readSettings(pugi::xml_node element);

// "row", "col", "layer"
const char* identifierOf(AxisId axis);

}  // namespace grid
