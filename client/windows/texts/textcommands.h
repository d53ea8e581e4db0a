// Title, header and footer: the commands that open their window, and the page of the preferences with those of new
// reports.
#pragma once

#include "client/windows/registry.h"

namespace windows {

enum TextCommand : int {
    EditTitle = 6000,
    ShowTitle,
    EditHeader,
    EditFooter,
};

void addTexts(Registry& registry);

}  // namespace windows
