// Styles and exceptions that a user shares among all his reports. They lie in settings files of his, so every report
// that is opened finds them.
#pragma once

#include <string_view>

#include "client/formats/formatlist.h"
#include "client/grid/grid.h"
#include "platform/result.h"

namespace formats {

// Adds them to a report's own. A shared style goes before the report's one of that name, its own exceptions before
// shared ones.
void readShared(FormatList& formats, grid::Grid& report);

platform::Result<void> shareStyle(std::string_view name, const StyleDefinition& definition);
platform::Result<void> stopSharingStyle(std::string_view name);

bool isSharedException(std::string_view name);
// In place of the one of this name. Its driver is found again by name, in reports on a cube that has it.
platform::Result<void> shareException(const ExceptionRule& rule, const grid::Grid& report);
platform::Result<void> stopSharingException(std::string_view name);

}  // namespace formats
