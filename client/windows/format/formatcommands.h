// The menu "Format": looks of headings and values, and figures that stand out.
#pragma once

#include "client/windows/registry.h"

namespace windows {

enum FormatCommand : int {
    ToggleBold = 5000,
    ToggleItalic,
    ShowAsMoney,
    StylesMenu,
    StyleList,
    EditStyles,
    FormatLabels,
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

// The report's styles; each gives its looks to what is selected.
std::vector<desktop::MenuEntry> styleEntries(const actions::Scene& scene);

}  // namespace windows
