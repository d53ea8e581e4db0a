// The menu "Format": looks of headings and values, and figures that stand out.
#pragma once

#include "client/windows/registry.h"

namespace windows {

enum FormatCommand : int {
    FormatLabels = 5000,
    FormatValues,
    FormatLabelsAndValues,
    FormatDefaults,
    HighlightExceptions,
    SetSensitivity,
    EditExceptions,
    ExceptionsMenu,
    ConvertCurrency,
};

void addFormats(Registry& registry);

}  // namespace windows
